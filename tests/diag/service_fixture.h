#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <functional>
#include <regex>
#include <string>
#include <vector>

#include "qvx/clsd.h"
#include "qvx/clsd_service.h"
#include "qvx/clsd_settings.h"
#include "support/temp_dir.h"

namespace qvx {

/// A service that writes "test.log" in a directory of its own.
class ServiceTest : public testing::Test {
 protected:
  ~ServiceTest() override { clsdfinalize(0); }

  /// Starts the service; `settings` are made after the log has its place.
  int32_t start(
      uint32_t flags = 0, std::function<void()> settings = [] {}, const clsdusrcbk* callbacks = nullptr) {
    settings_ = std::move(settings);
    const auto configure = [](void* context, uint32_t, uint32_t) -> int32_t {
      auto& test = *static_cast<ServiceTest*>(context);
      const int32_t result = clsdset_logloc(test.dir_.path().c_str(), "test", 1);
      test.settings_();
      return result;
    };
    return clsdinit(configure, this, callbacks, flags, 0, &status_);
  }

  std::string file(const std::string& name) const { return dir_.file(name); }

  /// The log with its copies, the oldest first.
  std::vector<std::string> logs() const {
    std::vector<std::string> result;
    for (const auto& entry : std::filesystem::directory_iterator(dir_.path())) {
      if (std::regex_match(entry.path().extension().string(), std::regex("\\.l[0-9]+"))) {
        result.push_back(entry.path());
      }
    }
    std::sort(result.rbegin(), result.rend());
    result.push_back(file("test.log"));
    return result;
  }

  TempDir dir_;
  uint32_t status_ = 0;

 private:
  std::function<void()> settings_;
};

}  // namespace qvx
