#include <sys/timex.h>

#include <cerrno>
#include <ctime>

#include "osd/clock_slew.h"
#include "osd/error.h"
#include "platform/time_service.h"
#include "qvx/clsd.h"
#include "qvx/sclsctss.h"

using namespace qvx;

namespace {

constexpr int kNoArgument = 9;
constexpr int64_t kMicroseconds = 1'000'000;

int refused(slosError* error, const char* operation, const char* location) {
  const int number = errno;
  return fail(error, kSystemCall, number, operation, location, "%s", system_message(uint32_t(number)));
}

int no_argument(slosError* error, const char* location, const char* name) {
  fail(error, kMisuse, 0, "badarg", location, "Parameter [%s] passed was NULL", name);
  return kNoArgument;
}

/// The kernel's tick in microseconds, 0 when it refuses.
long read_tick() {
  timex clock{};
  return ::adjtimex(&clock) < 0 ? 0 : clock.tick;
}

bool set_tick(long tick) {
  timex clock{};
  clock.modes = ADJ_TICK;
  clock.tick = tick;
  return ::adjtimex(&clock) >= 0;
}

void sleep(int64_t microseconds) {
  timespec end{};
  ::clock_gettime(CLOCK_MONOTONIC, &end);
  const int64_t nanoseconds = end.tv_nsec + microseconds % kMicroseconds * 1000;
  end = {end.tv_sec + microseconds / kMicroseconds + nanoseconds / 1'000'000'000,
         nanoseconds % 1'000'000'000};
  while (::clock_nanosleep(CLOCK_MONOTONIC, TIMER_ABSTIME, &end, nullptr) == EINTR) continue;
}

int64_t in_microseconds(sclsctss_time time) { return time.seconds * kMicroseconds + time.microseconds; }

}  // namespace

int sclsctss_get_vendor_sw_status(slosError* error, clsdcid* component, scls_meta_ctx* context,
                                  uint32_t* status) try {
  if (!error || !component || !context || !status) {
    clsdprintft(
        component, 1,
        "sclsctss_gvss0: NULL parameter passed : slos [%p] compid [%p] sclsctx [%p] sclsctssswstat [%p]",
        static_cast<void*>(error), static_cast<void*>(component), static_cast<void*>(context),
        static_cast<void*>(status));
    return kNoArgument;
  }
  constexpr int kStopped = 1, kRunning = 4;
  *status = SCLSCTSS_NO_SERVICE;
  const bool runs = time_service_runs();
  clsdprintft(component, 3, "sclsctss_gvss9: NTP Service state [%d].", runs ? kRunning : kStopped);
  if (runs) {
    clsdprintft(component, 3, "sclsctss_gvss10: NTP Service is active.");
    *status = SCLSCTSS_OTHER_SERVICE;
  }
  clsdprintft(component, 4, "sclsctss_gvss14: Return [%d] and vendor status [%u].", 0, *status);
  return SCLS_SUCCESS;
} catch (const std::system_error& failure) {
  fail(error, failure, "OpenSCManager", "sclsctss_gvss1");
  clsdprintft(component, 1, "sclsctss_gvss1: Failed to open SC Manager [%d] [%s].", failure.code().value(),
              failure.what());
  clsdprintft(component, 4, "sclsctss_gvss14: Return [%d] and vendor status [%u].", 1, *status);
  return SCLS_FAILURE;
} catch (const std::bad_alloc&) {
  return no_memory(error);
}

int sclsctss_set_time_adj(slosError* error, sclsctss_time amount) {
  if (!error) {
    clsdprintft(nullptr, 1, "sclsctss_sta.0: Null SLOS");
    return kNoArgument;
  }
  constexpr int64_t kMost = INT32_MAX / 10;  // callers of other platforms count in 100 nanoseconds
  const int64_t microseconds = in_microseconds(amount);
  if (microseconds < -kMost || microseconds > kMost) {
    return fail(error, kMisuse, 0, "badarg", "sctss_sta.0", "the amount is too large");
  }
  const long now = read_tick();
  if (now == 0) return refused(error, "GetSystemTimeAdjustment", "sctss_sta.1");
  const long usual = usual_tick(now);
  const Slew slew = plan_slew(microseconds, usual);
  clsdprintft(
      nullptr, 4,
      "sclsctss_sta.2: Starting time adjustment: Time Increment [%ld 100ns unit] Time Adjustment [%ld "
      "100ns unit] Number of intervals [%ld] Sleep Time [%ldmsec].",
      10 * usual, 10 * slew.tick, long(slew.duration / slew.tick), long(slew.duration / 1000));
  if (!set_tick(slew.tick)) return refused(error, "SetSystemTimeAdjustment", "sctss_sta.3");
  sleep(slew.duration);
  if (!set_tick(usual)) return refused(error, "SetSystemTimeAdjustment", "sctss_sta.4");
  return SCLS_SUCCESS;
}

int sclsctss_get_adj_limit(slosError* error, uint32_t* limit) {
  if (!error) {
    clsdprintft(nullptr, 1, "sclsctss_gal.0: Null SLOS");
    return kNoArgument;
  }
  if (!limit) return no_argument(error, "sctss_gal.1", "limit");
  const long tick = read_tick();
  if (tick == 0) return refused(error, "GetSystemTimeAdjustment", "sctss_gal.2");
  *limit = slew_limit(tick);
  clsdprintft(nullptr, 1, "sclsctss_gal.3: The limit returned is [%ldus]", long(*limit));
  return SCLS_SUCCESS;
}

int sclsctss_set_timeofday(slosError* error, const sclsctss_time* time) {
  if (!error) return kNoArgument;
  if (!time) return no_argument(error, "sctss_std.1", "intime");
  const int64_t microseconds = in_microseconds(*time);
  const timespec now{microseconds / kMicroseconds, microseconds % kMicroseconds * 1000};
  if (::clock_settime(CLOCK_REALTIME, &now) == 0) return SCLS_SUCCESS;
  return refused(error, "SetSystemTime", "sctss_std.2");
}

int sclsctss_get_timeofday(slosError* error, sclsctss_time* time) {
  if (!error) return kNoArgument;
  if (!time) return no_argument(error, "sctss_gtd.1", "outtime");
  timespec now{};
  ::clock_gettime(CLOCK_REALTIME, &now);
  *time = {int32_t(now.tv_sec), int32_t(now.tv_nsec / 1000)};
  return SCLS_SUCCESS;
}
