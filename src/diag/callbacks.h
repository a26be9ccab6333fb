#pragma once

#include <atomic>
#include <deque>

#include "diag/caller_file.h"
#include "diag/messages.h"
#include "qvx/clsd_service.h"

namespace qvx {

/// The functions with which the caller serves outputs himself, those for files among them.
class Callbacks {
 public:
  Callbacks() { set({}); }

  void begin_run(const clsdusrcbk* callbacks);
  /// Adds functions where there are none yet.
  void add(const clsdusrcbk& more);

  const clsdusrcbk* operator->() const { return current_.load(std::memory_order_acquire); }

  /// Whether a function of the caller serves an output (CLSD_OUTPUT_...).
  bool serve(uint32_t output) const;

  // The file functions can be used only after the settings are made.
  void begin_files();
  void end_files();
  bool files_are_ready() const;
  CallerFunctions files() const;
  void* files_context() const { return files_context_; }

 private:
  void set(const clsdusrcbk& callbacks);

  std::atomic<const clsdusrcbk*> current_;  // never null
  std::deque<clsdusrcbk> kept_;             // of all runs: a late log call may still look at its own
  std::atomic<void*> files_context_{nullptr};
  std::atomic<bool> files_began_{false};
};

/// Gives each message to the function of the caller that serves an output (CLSD_OUTPUT_...) and ends the line
/// itself. Returns how many it took.
size_t give_each(clsdlinefn function, Messages messages, uint32_t output);

}  // namespace qvx
