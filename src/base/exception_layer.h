#pragma once

#include "qvx/clscb.h"
#include "qvx/clsk.h"

namespace qvx {

/// A reference to the exception layer, for as long as the object lives. Others may use the layer for longer
/// than the caller's memory functions last, so it never gets these.
class ExceptionLayer {
 public:
  explicit ExceptionLayer(const clscb* callbacks = nullptr, void* user_pointer = nullptr,
                          uint32_t flags = 0) {
    clscb lasting = callbacks ? *callbacks : *clskgcbGetDefaultCallbacks();
    lasting.allocf = nullptr;
    clskInit(flags, &lasting, user_pointer);
  }
  ExceptionLayer(const ExceptionLayer&) = delete;
  ~ExceptionLayer() { clskTerm(); }
};

/// Makes what the started layer keeps of the calling thread. Without memory it throws std::bad_alloc, where
/// the thread's first try statement would end the process.
void prepare_thread();

/// The same if somebody has started the layer, else nothing. It may be ending at the same time.
class StartedLayer {
 public:
  StartedLayer() : is_started_(join()) {}
  StartedLayer(const StartedLayer&) = delete;
  ~StartedLayer() {
    if (is_started_) clskTerm();
  }
  explicit operator bool() const { return is_started_; }

 private:
  static bool join();

  const bool is_started_;
};

}  // namespace qvx
