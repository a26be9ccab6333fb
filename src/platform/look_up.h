#pragma once

#include <cstdint>

namespace qvx {

/// Stands around a call that looks up a host, an account or a library, and nothing else: the C library has
/// locks for that, which a forked process would find taken for ever. A fork waits until such calls are over,
/// and lets none begin. One that takes more than 50 ms waits for a server and holds no lock: forks wait for
/// it once.
class LookUp {
 public:
  LookUp();
  LookUp(const LookUp&) = delete;
  ~LookUp();

 private:
  const uint32_t forks_;  ///< that had been when it began
};

}  // namespace qvx
