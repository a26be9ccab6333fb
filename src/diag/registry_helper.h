#pragma once

#include <exception>
#include <new>
#include <string>

#include "platform/registry/key_store.h"
#include "platform/text.h"
#include "qvx/clsd.h"

namespace qvx {

/// Ends a helper on the registries with a result and the line that tells why.
struct HelperFailure {
  uint32_t code;
  std::string line;
  std::string registry_line = {};  // what the registry had to say
};

inline constexpr uint32_t kRegistryFailed = 6;

inline HelperFailure registry_failure(const std::string& line, const KeyStoreError& error) {
  return {kRegistryFailed, line, format("errorbuf: [%s], error: %d", error.what(), int(error.code()))};
}

/// Runs the body of an exported helper, with its traces, and answers its result. `work` is given the
/// component to write lines to and throws HelperFailure.
template <class Work>
uint32_t run_helper(const char* function, Work work) {
  constexpr uint32_t kNoMemory = 3;
  clsdcid* const log = clsdcompreg("CLSO component", "CLSO", 1024, 1, 1, 0);
  if (log) {
    clsdprintft(log, 2, "[INFO] successfully registered comp [%s] in clsd.", "CLSO");
  } else {
    clsdprintft(log, 1, "[ERR] unable to register comp [%s] in clsd.", "CLSO");
  }
  clsdprintft(log, 2, "[INFO] %s: Start", function);
  uint32_t result = 0;
  try {
    work(log);
  } catch (const HelperFailure& failure) {
    result = failure.code;
    clsdprintft(log, 0, "[ERR] %s", failure.line.c_str());
    if (!failure.registry_line.empty()) clsdprintft(log, 0, "[ERR] %s", failure.registry_line.c_str());
  } catch (const std::bad_alloc&) {
    result = kNoMemory;
  }
  if (result != 0) clsdprintft(log, 0, "[ERR] %s() failed, rc=%d", function, int(result));
  clsdprintft(log, 2, "[INFO] %s: End", function);
  clsdcompunreg(log);
  return result;
}

}  // namespace qvx
