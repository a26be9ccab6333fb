#include <atomic>
#include <cstdio>

#include "platform/last_lines.h"
#include "qvx/scls_attribute.h"

uint32_t sscoreserverflag = 0;

namespace {

std::atomic<int> state_per_thread{0};
std::atomic<bool> locked{false};

void insist(bool correct_use) {
  if (correct_use) return;
  std::fflush(nullptr);
  qvx::abort_process();
}

}  // namespace

void sclsProcessGetAttr(int attribute, uint32_t* value) {
  insist(attribute == 1 && value);
  *value = uint32_t(state_per_thread.load());
}

void sclsProcessSetAttr(int attribute, int value) {
  insist(attribute == 1);
  if (value == state_per_thread) return;
  insist(!locked);
  state_per_thread = value;
}

void sclsProcessLockAttr(int attribute) {
  insist(attribute == 1);
  locked = true;
}
