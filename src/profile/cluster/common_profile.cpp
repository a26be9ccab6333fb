#include "profile/cluster/common_profile.h"

#include <algorithm>
#include <iterator>
#include <set>

#include "profile/document/profile_call.h"
#include "xml/identifiers.h"

namespace qvx::profile {
namespace {

/// All that a profile says, but for its version and its signature.
std::multiset<std::string> contents_of(Profile& profile) {
  std::multiset<std::string> contents;
  const xml::Node& root = profile.root();
  for (const xml::Node* node = &root; node;) {
    const bool is_signature = node->is_element(kSignatureUri, "Signature");
    for (const xml::Node* value = is_signature ? nullptr : node->first_attribute(); value;
         value = value->next()) {
      const std::string& name = *value->name()->qualified;
      if (name != "ProfileSequence")
        contents.insert(*node->name()->local + ' ' + name + '=' + value->value());
    }
    node = is_signature ? node->next_behind(&root) : node->next_below(&root);
  }
  return contents;
}

/// Whether a profile can have been made of an older one: mostly each version changes one value, or adds
/// something, such as a network, and then nothing of the older one is lost.
bool can_come_from(Profile& newer, Profile& older) {
  const std::multiset<std::string> after = contents_of(newer), before = contents_of(older);
  std::vector<std::string> added, removed;
  std::ranges::set_difference(after, before, std::back_inserter(added));
  std::ranges::set_difference(before, after, std::back_inserter(removed));
  const int32_t steps = compare_sequences(newer.sequence().value, older.sequence().value);
  return steps > 0 && (removed.empty() || std::max(added.size(), removed.size()) <= size_t(steps));
}

}  // namespace

size_t common_profile(std::span<const RemoteHosts::Answer> answers) {
  const auto count = [&](const RemoteHosts::Answer& answer) {
    return std::ranges::count(answers, answer.digest, &RemoteHosts::Answer::digest);
  };
  const auto is_newer = [&](const RemoteHosts::Answer& a, const RemoteHosts::Answer& b) {
    if (a.sequence != b.sequence) return newer_sequence(a.sequence, b.sequence) == a.sequence;
    return count(a) > count(b);
  };
  const auto newest = std::ranges::min_element(answers, is_newer);
  const auto usual = std::ranges::find_if(
      answers, [&](const RemoteHosts::Answer& answer) { return 2 * count(answer) > std::ssize(answers); });
  const auto profile_of = [](const auto& answer) { return look_up<Profile>(answer->profile.get()); };
  const bool is_usual = usual != answers.end() && usual->digest != newest->digest &&
                        !can_come_from(*profile_of(newest), *profile_of(usual));
  return size_t((is_usual ? usual : newest) - answers.begin());
}

}  // namespace qvx::profile
