#include "osd/child_environment.h"

#include <algorithm>

#include "platform/text.h"

namespace qvx {
namespace {

/// With the "=", so that an entry without one has no name.
std::string_view name_in(std::string_view entry) { return entry.substr(0, entry.find('=') + 1); }

bool comes_before(std::string_view a, std::string_view b) {
  return std::lexicographical_compare(a.begin(), a.end(), b.begin(), b.end(),
                                      [](char left, char right) { return upper(left) < upper(right); });
}

}  // namespace

std::vector<std::string> child_environment(std::vector<std::string> inherited, const char* const* entries) {
  std::vector<std::string> variables = std::move(inherited);
  const auto count = std::ptrdiff_t(variables.size());
  const auto find = [&](std::string_view entry, auto equal) {
    return std::find_if(variables.begin(), variables.begin() + count, [&](const std::string& other) {
      return std::ranges::equal(name_in(entry), name_in(other), equal);
    });
  };
  for (; entries && *entries; ++entries) {
    if (name_in(*entries).empty()) continue;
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
