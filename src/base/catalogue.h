#pragma once

#include <atomic>
#include <mutex>
#include <string>

#include "platform/handle_table.h"
#include "qvx/clsem.h"

namespace qvx {

// Without memory the process ends, as it does in the exception layer.

/// What the headers of messages show of the process. One for all users.
struct Catalogue {
  /// One of the texts; any thread may ask.
  std::string text(const std::string Catalogue::*field) const noexcept {
    const std::lock_guard lock(mutex);
    return this->*field;
  }

  static inline constinit std::mutex mutex;  ///< of the two texts that can change; held over forks
  std::string prefix, process_name;
  std::string host;
  bool is_threaded = false;
  clscb callbacks;
  std::atomic<uint32_t> trace_level{0};
  uint32_t users = 0;  // under the lock of the catalogue's slot
};

/// The catalogue behind a caller's pointer; throws the fatal error of the catalogue when there is none.
std::shared_ptr<Catalogue> catalogue_of(clsemcx* context, const char* function);

/// Throws the same error unless language and territory are given together or not at all.
void check_language(const char* language, const char* territory);

/// Throws code 220 of ruvo:clsu with this text.
[[noreturn]] void catalogue_fatal(const std::string& text);

}  // namespace qvx
