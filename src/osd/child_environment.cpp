#include "osd/child_environment.h"

#include <algorithm>

#include "platform/text.h"

namespace qvx {
namespace {

/// Whether two entries agree up to the first "=". One without "=" has the name of all that begin with it.
template <class Equal>
bool have_same_name(std::string_view a, std::string_view b, Equal equal) {
  for (size_t i = 0; i < std::min(a.size(), b.size()); ++i) {
    if (!equal(a[i], b[i])) return false;
    if (a[i] == '=') return true;
  }
  return true;
}

bool comes_before(std::string_view a, std::string_view b) {
  return std::lexicographical_compare(a.begin(), a.end(), b.begin(), b.end(),
                                      [](char left, char right) { return upper(left) < upper(right); });
}

}  // namespace

std::vector<std::string> child_environment(std::vector<std::string> inherited, const char* const* entries) {
  std::vector<std::string> variables = std::move(inherited);
  const auto count = std::ptrdiff_t(variables.size());
  const auto find = [&](std::string_view entry, auto equal) {
    return std::find_if(variables.begin(), variables.begin() + count,
                        [&](const std::string& other) { return have_same_name(entry, other, equal); });
  };
  for (; entries && *entries; ++entries) {
    auto same = find(*entries, std::equal_to<char>());
    if (same == variables.begin() + count) {
      same = find(*entries, [](char a, char b) { return lower(a) == lower(b); });
    }
    if (same == variables.begin() + count) {
      variables.emplace_back(*entries);
    } else {
      *same = *entries;
    }
  }
  std::stable_sort(variables.begin(), variables.end(), comes_before);
  return variables;
}

}  // namespace qvx
