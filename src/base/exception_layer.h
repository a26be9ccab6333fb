#pragma once

#include "qvx/clsk.h"

namespace qvx {

/// A reference to the exception layer, for as long as the object lives.
class ExceptionLayer {
 public:
  explicit ExceptionLayer(const clscb* callbacks = nullptr, void* user_pointer = nullptr,
                          uint32_t flags = 0) {
    clskInit(flags, callbacks, user_pointer);
  }
  ExceptionLayer(const ExceptionLayer&) = delete;
  ~ExceptionLayer() { clskTerm(); }
};

}  // namespace qvx
