#pragma once

#include <memory>
#include <mutex>
#include <vector>

#include "msg/block.h"
#include "msg/global.h"

namespace qvx {

/// What a user of the message layer starts with: owns blocks.
struct Context {
  explicit Context(bool is_threaded) : is_threaded(is_threaded) {}

  const bool is_threaded;
  const uint32_t counted_in = message_global().process;
  static inline constinit std::mutex mutex;  ///< of the blocks of all contexts; held over forks
  std::vector<clscugblm*> blocks;
};

HandleTable<clscctx, Context>& contexts();

}  // namespace qvx
