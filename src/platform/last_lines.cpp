#include "platform/last_lines.h"

#include <atomic>
#include <cstdlib>

namespace qvx {
namespace {

constinit std::atomic<void (*)()> writer{nullptr};

}  // namespace

void set_last_lines_writer(void (*write)()) { writer = write; }

void write_last_lines() {
  if (const auto write = writer.load()) write();
}

void abort_process() {
  write_last_lines();
  std::abort();
}

}  // namespace qvx
