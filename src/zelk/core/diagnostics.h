#pragma once

#include <memory>

#include "qvx/clscb.h"
#include "zelk/core/library_context.h"
#include "zelk/core/settings.h"

namespace qvx::zelk {

/// The library's part of the diagnostic service, as long as the library is started. Without a home for logs
/// the service doesn't run, and lines are dropped.
class Diagnostics {
 public:
  /// `callbacks` may bring a trace writer; null for none.
  Diagnostics(const Settings& settings, const clscb* callbacks);
  Diagnostics(const Diagnostics&) = delete;
  ~Diagnostics();

  /// What contexts begin with.
  const std::shared_ptr<LibraryContext>& library_context() const { return context_; }

 private:
  bool is_started_ = false;
  std::shared_ptr<LibraryContext> context_;
};

}  // namespace qvx::zelk
