#pragma once

#include <chrono>
#include <mutex>
#include <thread>

#include "platform/clock.h"

namespace qvx {

/// Locks a mutex that others hold for moments only: going to sleep and being woken costs more than trying for
/// a while.
inline std::unique_lock<std::mutex> patient_lock(std::mutex& mutex) {
  for (int tries = 0; tries < 300; ++tries) {
    if (mutex.try_lock()) return {mutex, std::adopt_lock};
  }
  return std::unique_lock(mutex);
}

/// The same for whoever may hold it himself, as a thread that a signal has interrupted. After the deadline he
/// goes without.
inline std::unique_lock<std::mutex> lock_until(std::mutex& mutex, const Deadline& deadline) {
  std::unique_lock lock(mutex, std::defer_lock);
  while (!lock.try_lock() && !deadline.passed()) std::this_thread::sleep_for(std::chrono::milliseconds(1));
  return lock;
}

}  // namespace qvx
