#include <unistd.h>

#include <array>
#include <atomic>
#include <cstdlib>

#include "platform/environment.h"
#include "platform/last_lines.h"
#include "qvx/scls_node.h"

namespace {

using Callback = void (*)();

std::array<std::atomic<Callback>, 20> callbacks;
std::atomic<size_t> count = 0;

/// Each runs once, also when one of them ends the process in its turn.
void run_callbacks() {
  for (auto next = callbacks.rbegin(); next != callbacks.rend(); ++next) {
    if (const Callback callback = next->exchange(nullptr)) callback();
  }
}

}  // namespace

int scls_exit_set(Callback callback) {
  if (!callback) return SCLS_FAILURE;
  size_t place = count;
  do {
    if (place == callbacks.size()) return SCLS_FAILURE;
  } while (!count.compare_exchange_weak(place, place + 1));
  callbacks[place] = callback;
  return SCLS_SUCCESS;
}

void scls_exit(int status) {
  run_callbacks();
  std::exit(status);
}

void scls_exit_fast(int status) {
  run_callbacks();
  qvx::write_last_lines();
  ::_exit(status);
}

void scls_abort() {
  qvx::set_env("scls_fatal_exit", "1");
  run_callbacks();
  qvx::abort_process();
}
