#pragma once

#include <unistd.h>

#include <filesystem>
#include <string>

namespace qvx {

/// Where this account prepares changes of the cluster's registry below a state directory.
inline std::string own_work_folder(const std::string& state_dir) {
  return state_dir + "/registry/cluster/.work-" + std::to_string(::geteuid());
}

/// Whether no change of the cluster's registry left anything behind.
inline bool nothing_is_left(const std::string& state_dir) {
  return std::filesystem::is_empty(state_dir + "/registry/cluster/.work") &&
         std::filesystem::is_empty(own_work_folder(state_dir));
}

}  // namespace qvx
