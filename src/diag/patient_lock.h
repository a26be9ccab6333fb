#pragma once

#include <mutex>

namespace qvx {

/// Locks a mutex that others hold for moments only: going to sleep and being woken costs more than trying for
/// a while.
inline std::unique_lock<std::mutex> patient_lock(std::mutex& mutex) {
  for (int tries = 0; tries < 300; ++tries) {
    if (mutex.try_lock()) return {mutex, std::adopt_lock};
  }
  return std::unique_lock(mutex);
}

}  // namespace qvx
