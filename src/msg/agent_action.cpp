/*
 * Decides from the daemon and the environment whether this process runs an agent action, and keeps
 * one flag for the whole process on which threads sleep until the first check is told.
 */
#include "msg/agent_action.h"

#include <atomic>

#include "platform/environment.h"
#include "qvx/clsdm.h"

namespace qvx {
namespace {

constinit std::atomic<bool> was_checked{false};

}  // namespace

bool is_agent_action(uint32_t daemon) {
  const bool excluded = daemon == CLSDM_LOGD || daemon == CLSDM_PROXY || daemon == CLSDM_HOVRAD;
  return !excluded && env("_QVX_AGENT_ACTION", 255) == "TRUE";
}

void forget_first_check() { was_checked = false; }

void tell_first_check() {
  was_checked = true;
  was_checked.notify_all();
}

void wait_for_first_check() { was_checked.wait(false); }

}  // namespace qvx
