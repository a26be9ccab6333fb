// Driving the providers.

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "platform/environment.h"
#include "rd/context.h"
#include "rd/provider.h"

using namespace qvx;
using namespace qvx::rd;

namespace {

constexpr uint32_t kLongestWait = 500;  // so that stops are seen soon
constexpr uint32_t kNoProviderWorked = 55;

uint32_t work(Context& context, uint32_t remaining) {
  constexpr char kFunction[] = "rd_cxWork";
  const bool limited = remaining != RD_NO_LIMIT;
  if (limited) {
    context.trace(kFunction, 6, "Maximum time: %u ms.\n", remaining);
  } else {
    context.trace(kFunction, 6, "Unlimited work time.\n");
  }
  uint32_t next = limited ? 0 : RD_NO_LIMIT;
  bool found_any = false;
  uint32_t result = RDRET_OK;
  do {
    const uint32_t start = context.clock();
    bool found = false;
    result = rdp_Work(context, found, next);
    if (result != RDRET_OK) break;
    found_any |= found;
    if (!found) {
      context.trace(kFunction, 6, "no provider was found.\n");
      next = kLongestWait;
    }
    if (next == 0) {
      context.trace(kFunction, 6, "a provider wants to be called again immediately.\n");
    } else {
      context.trace(kFunction, 6, "next call to be made in %u ms.\n", next);
      if (context.stopped) {
        context.trace(kFunction, 6, "user called stop function.\n");
        result = RDRET_INTR;
        break;
      }
      uint32_t wait = std::min(next, kLongestWait);
      const bool last = limited && remaining < kLongestWait && next > remaining;
      if (last) {
        if (remaining < next / 10) break;
        wait = remaining;
      }
      context.wait(wait);
      if (last) break;
      if (context.stopped) {
        result = RDRET_INTR;
        break;
      }
    }
    if (limited) {
      const uint32_t duration = context.clock() - start;
      context.trace(kFunction, 6, "Duration: %u ms. Time remaining: %u ms.\n", duration, remaining);
      if (duration >= remaining) {
        context.trace(kFunction, 6, "Operation exceeded time limit - quitting.\n");
        break;
      }
      remaining -= duration;
      context.trace(kFunction, 6, "Duration: %u ms. Time to wait now %u ms.\n", duration, remaining);
    }
    if (context.stopped) result = RDRET_INTR;
  } while (result == RDRET_OK);
  return found_any || (result != RDRET_OK && result != RDRET_INTR)
             ? result
             : context.record(kFunction, kNoProviderWorked);
}

uint32_t work_until_stopped(Context& context) {
  if (context.looping.exchange(true)) return RDRET_INUSE;
  struct Looping {  // ends also when a callback throws
    ~Looping() { context.loop_stopped = context.looping = false; }
    Context& context;
  } const looping{context};
  uint32_t next = 0;
  while (!context.loop_stopped) {
    rdp_Call(context, next);
    context.wait(std::min(next, kLongestWait));
  }
  return RDRET_OK;
}

}  // namespace

uint32_t rd_cxWork(rd_cx* handle, uint32_t limit) {
  return entry(handle, 63, true, nullptr, [&](Context& context) {
    struct Working {  // ends also when a callback throws
      ~Working() { context.working = before; }
      Context& context;
      const bool before = std::exchange(context.working, true);
    } const working{context};
    return work(context, limit);
  });
}

uint32_t rd_cxWorkloop(rd_cx* handle) { return entry(handle, 63, true, nullptr, work_until_stopped); }

uint32_t rd_cxStoploop(rd_cx* handle) {
  look_up<Context>(handle)->loop_stopped = true;
  return RDRET_OK;
}

uint32_t rd_cxStop(rd_cx* handle) {
  look_up<Context>(handle)->stopped = true;
  return RDRET_OK;
}

uint32_t rd_cxWait(rd_cx* handle, uint32_t milliseconds) {
  look_up<Context>(handle)->wait(milliseconds);
  return RDRET_OK;
}

uint32_t rd_cxGetGatherDelay(rd_cx* handle) {
  constexpr char kVariable[] = "_QVX_RD_GATHER_DELAY_SECS";
  constexpr int kDefault = 3, kMost = 60;
  const auto context = HandleTable<rd_cx, Context>::only().find(handle);
  const auto text = env(kVariable, 7);
  long seconds = text ? std::strtol(text->c_str(), nullptr, 10) : kDefault;
  if (seconds < 1 || seconds > kMost) {
    if (context) {
      context->trace(__func__, 0, "%s in %s environment.%29sExpected range [1-%d], using default : %d\n",
                     seconds < 0 ? "Invalid value set" : "Value out of range", kVariable, "", kMost,
                     kDefault);
    }
    seconds = kDefault;
  }
  if (context) context->trace(__func__, 6, "RD Recommended Delay secs: %d \n", int(seconds));
  return static_cast<uint32_t>(seconds);
}
