#pragma once

#include <memory>
#include <mutex>
#include <vector>

#include "msg/block.h"

namespace qvx {

/// What a user of the message layer starts with: owns blocks.
struct Context {
  explicit Context(bool is_threaded) : is_threaded(is_threaded) {}

  const bool is_threaded;
  std::mutex mutex;
  std::vector<clscugblm*> blocks;
};

HandleTable<clscctx, Context>& contexts();

}  // namespace qvx
