#pragma once

#include <mutex>
#include <string>
#include <utility>

#include "support/profile_daemon.h"

namespace qvx::profile_test {

inline uint32_t sequence_of(const std::string& text) {
  constexpr std::string_view kName = "ProfileSequence=\"";
  return uint32_t(std::stoul(text.substr(text.find(kName) + kName.size())));
}

/// What a node's daemon does with the first profile that it's given, or with all.
enum class Manner { takes, takes_and_fails, cannot_save, refuses, refuses_all };

/// The profile daemon of another node.
class Node {
 public:
  Node(std::string profile, Manner manner, const char* address = "tcp://127.0.0.1")
      : profile_(std::move(profile)),
        manner_(manner),
        daemon_(ProfileDaemon::play([this](clskiveocx* context, const clskiveom_msgparts& request) {
                  return answer(context, request);
                }),
                address) {}

  int port() const { return daemon_.port(); }
  std::string profile() const {
    const std::lock_guard lock(mutex_);
    return profile_;
  }

 private:
  std::pair<uint32_t, std::string> answer(clskiveocx* context, const clskiveom_msgparts& request) {
    const std::lock_guard lock(mutex_);
    if (request.type == CLSKIVEOM_GET_PROFILE) return {CLSKIVEOM_OK, profile_};
    const std::string offered = text_of(context, request.profile);
    if (manner_ == Manner::refuses_all) return {CLSKIVEOM_NOT_MEMBER, ""};
    const Manner manner = std::exchange(manner_, Manner::takes);
    if (manner == Manner::refuses) return {CLSKIVEOM_NOT_MEMBER, ""};
    if (manner == Manner::cannot_save) return {CLSKIVEOM_NOT_SAVED, ""};
    const auto distance = int32_t(sequence_of(offered) - sequence_of(profile_));
    if (distance <= 0) return {distance < 0 ? CLSKIVEOM_TOO_OLD : CLSKIVEOM_DUPLICATE, ""};
    profile_ = offered;
    return {manner == Manner::takes ? CLSKIVEOM_OK : CLSKIVEOM_ERROR, ""};
  }

  static std::string text_of(clskiveocx* context, const qvx_xml_node* element) {
    clskiveop* profile = nullptr;
    const char* text = nullptr;
    uint32_t length = 0;
    clskiveo_makeProfile(context, &profile);
    clskiveo_profileSetXmlDom(profile, element);
    clskiveo_profileGetXmlTextRef(profile, &text, &length);
    const std::string copy(text, length);
    clskiveo_profileDestroy(profile);
    return copy;
  }

  mutable std::mutex mutex_;
  std::string profile_;
  Manner manner_;
  const ProfileDaemon daemon_;
};

}  // namespace qvx::profile_test
