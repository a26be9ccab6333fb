/*
 * Converts the daemon's heartbeats into this process's own clock, so that the age of the last one
 * can be measured locally. The first heartbeat fills the caller's record; each further one is
 * compared with it to see how far time of day and forward clock went here and in the daemon. If
 * the two clocks of one side disagree, its time of day was changed, and the moment of sending may
 * have to be worked out from the forward clocks instead. The record carries what the next call
 * needs, so begin_heartbeats must have filled it before clssgsHBProcess runs.
 */
#include "css/groups/heartbeat.h"

#include <algorithm>
#include <chrono>
#include <cstddef>
#include <cstdlib>

#include "css/daemon/link.h"
#include "css/daemon/trace.h"

using namespace qvx;
using namespace qvx::css;

// The record lies in the caller's memory, so its fields must keep their places and its size.
static_assert(offsetof(clssgsheartbeat, local_clock) == 16 && offsetof(clssgsheartbeat, limit) == 64 &&
              sizeof(clssgsheartbeat) == 72);

namespace qvx::css {
namespace {

// Differences below kQuiet are taken for ordinary jitter between two readings, not for a changed
// clock.
constexpr int64_t kSecond = 1000, kQuiet = 50;  // milliseconds

// The constant is 64 bits wide, so the seconds are widened before they are multiplied.
int64_t to_ms(const clssgstime& time) { return time.seconds * kSecond + time.milliseconds; }

// Splits 1,234,567 ms into 1234 s and 567 ms. The argument must not be negative, as both fields
// are unsigned.
clssgstime to_time(int64_t milliseconds) {
  return {uint32_t(milliseconds / kSecond), uint32_t(milliseconds % kSecond)};
}

/// How a time of day went since the last heartbeat, beside a clock that only runs forward.
struct Course {
  // The forward clocks are subtracted in 32 bits before they are widened, which stays right when
  // the counter wraps: from 4294967290 to 5 gives 11. If the time of day went 1500 ms while the
  // clock went 1000 ms, the shift is 500; had it gone 400 ms, the shift would be -600.
  Course(const clssgstime& now, const clssgstime& last, uint32_t clock_now, uint32_t clock_last)
      : time(to_ms(now) - to_ms(last)), clock(clock_now - clock_last), shift(time - clock) {}

  uint32_t shown_time() const { return uint32_t(std::abs(time)); }

  // These two must stay declared before shift, which is computed from them in the constructor.
  const int64_t time, clock;  ///< milliseconds that passed
  const int64_t shift;        ///< by which the time of day was changed
};

void trace_courses(const clssgsheartbeat& last, const Heartbeat& heartbeat, const Clocks& now,
                   const Course& local, const Course& daemon) {
  // Even a shift of 1 ms is traced, far below what changes the result.
  if (local.shift != 0) {
    CSS_TRACE(2,
              "clssgsHBProcess: Local timeoftheday difference %u Local invariant clock difference %u local "
              "invariant clock %u last local invariant clock %u",
              local.shown_time(), uint32_t(local.clock), now.tick, last.local_clock);
    CSS_TRACE(2, "clssgsHBProcess: current local TOD %u.%03u last TOD %u.%03u", now.time.seconds,
              now.time.milliseconds, last.local_time.seconds, last.local_time.milliseconds);
  }
  if (daemon.shift != 0) {
    CSS_TRACE(2,
              "clssgsHBProcess: CSSD clock shift %s %d ms CSSD current TimeOfDay epoch seconds %u.%03u last "
              "CSSD TOD epoch seconds %u.%03u CSS ITC %u last ITC %u",
              daemon.shift > 0 ? "forward" : "backwards", int(daemon.shift), heartbeat.time.seconds,
              heartbeat.time.milliseconds, last.daemon_time.seconds, last.daemon_time.milliseconds,
              heartbeat.clock, last.daemon_clock);
  }
}

/// When the daemon sent the heartbeat, in the local time of day: its own says nothing while one of the two is
/// being changed.
clssgstime adjust_time(const clssgsheartbeat& last, const Heartbeat& heartbeat, const Clocks& now,
                       const Course& local, const Course& daemon) {
  const char* const direction = local.shift < 0 ? "backward" : "forward";
  const clssgstime &sent = heartbeat.time, &sent_last = last.daemon_time, &here = now.time,
                   &here_last = last.local_time;
  // The daemon's progress on the scale of the local clock; it goes into the traces and not into
  // the result.
  const uint32_t relative = last.local_clock + uint32_t(daemon.clock);
  CSS_TRACE(0,
            "clssgsHBProcess: Clock shift %s: CSSD TimeOfDay difference %u, last CSSD TOD epoch seconds "
            "%u.%03u, current CSSD TOD epoch seconds %u.%03u ",
            direction, daemon.shown_time(), sent_last.seconds, sent_last.milliseconds, sent.seconds,
            sent.milliseconds);
  CSS_TRACE(0,
            "clssgsHBProcess: Clock shift %s: CSSD invariant clock difference %u, last CSSD invariant clock "
            "%u current CSSD invariant clock %u CSS shift %d, ms agent shift %d ms",
            direction, uint32_t(daemon.clock), last.daemon_clock, heartbeat.clock, int(daemon.shift),
            int(local.shift));
  CSS_TRACE(
      0,
      "clssgsHBProcess: Local clock shift %d ms current TimeOfDay epoch seconds %u.%03u, last TOD epoch "
      "seconds %u.%03u, current Invariant Time Clock %u, last ITC %u",
      int(local.shift), here.seconds, here.milliseconds, here_last.seconds, here_last.milliseconds, now.tick,
      last.local_clock);
  CSS_TRACE(0,
            "clssgsHBProcess: clock shift %d ms my_slg %urelative CSS ITC %u last relative CSS ITC %u "
            "difference between relative CSS ITC %u",
            int(local.shift), now.tick, relative, last.local_clock, uint32_t(daemon.clock));
  // Both clocks started from the last heartbeat. If 1300 ms passed here but 1000 ms in the daemon
  // before it sent this one, the message took 300 ms longer than the last, and the sending is put
  // 300 ms before the local time of day.
  if (local.clock > daemon.clock) {
    const clssgstime adjusted = to_time(to_ms(here) - (local.clock - daemon.clock));
    CSS_TRACE(0,
              "clssgsHBProcess: Adjusted CSSD TimeOfDay clock %d ms, from epoch time %u.%03u to %u.%03u "
              "relative CSS ITC %u",
              int(local.shift), sent.seconds, sent.milliseconds, adjusted.seconds, adjusted.milliseconds,
              relative);
    return adjusted;
  }
  CSS_TRACE(0,
            "clssgsHBProcess: Adjusted CSSD TimeOfDay clock to local TOD clock from epoch time %u.%03u to "
            "%u.%03u becasue clock shift %d ms produced a CSSD TOD clock %u ms ahead of local TOD, relative "
            "CSS ITC %u",
            sent.seconds, sent.milliseconds, here.seconds, here.milliseconds, int(local.shift), 0, relative);
  // The daemon's clock went as far as the local one or further, so no delay can be seen and the
  // heartbeat counts as sent right now.
  return here;
}

/// While the voting files are offline the daemon has no new disk timeout, and the last one runs out.
uint32_t disk_timeout(const clssgsheartbeat& last, uint32_t given, uint32_t sent) {
  if (given != Heartbeat::kNoDiskTimeout) return given;
  // The signed cast turns a sending time before the last one into a negative number, which counts
  // as 0 instead of as weeks. With 27000 ms left and 1000 ms between the two sendings, 26000
  // remain; the value stops at 0.
  const int64_t passed = std::max(int32_t(sent - last.sent), 0);
  const auto left = uint32_t(std::max(last.disk_timeout - passed, int64_t(0)));
  CSS_TRACE(0,
            "clssgsHBProcess: keep current short disk timeout, VD's offline, value of SIOT before %d and now "
            "%d",
            int(last.disk_timeout), int(left));
  return left;
}

// The part that first and further heartbeats share. The callers set sent, daemon_time and
// disk_timeout themselves beforehand.
void take_clocks(clssgsheartbeat& last, const Heartbeat& heartbeat, const Clocks& now) {
  last.local_clock = now.tick;
  last.local_time = now.time;
  last.daemon_clock = heartbeat.clock;
  last.network_timeout = heartbeat.network_timeout;
  last.limit = heartbeat.limit;
  std::ranges::copy(heartbeat.words, last.words);
  // The longer of the two timeouts counts, so disk_timeout must already hold its new value here.
  last.timeout = std::max(last.disk_timeout, last.network_timeout);
}

}  // namespace

Clocks Clocks::now() {
  const auto time = std::chrono::system_clock::now().time_since_epoch();
  return {surroundings.tick(), to_time(std::chrono::floor<std::chrono::milliseconds>(time).count())};
}

Heartbeat::Heartbeat(const Reply& message)
    : time{message.u32(68), message.u32(72)},
      clock(message.u32(76)),
      words{message.u32(84), message.u32(88)},
      network_timeout(message.u32(92)),
      disk_timeout(message.u32(96)),
      limit(message.u32(100)) {}

// There is nothing to compare the first heartbeat with, so its time is taken as it is and the
// local tick stands for the moment of sending.
void begin_heartbeats(clssgsheartbeat& last, const Heartbeat& heartbeat, const Clocks& now) {
  last.sent = now.tick;
  last.daemon_time = heartbeat.time;
  // No earlier timeout exists that could go on, so 0 is stored and the network timeout alone
  // decides the common one.
  last.disk_timeout = heartbeat.disk_timeout == Heartbeat::kNoDiskTimeout ? 0 : heartbeat.disk_timeout;
  take_clocks(last, heartbeat, now);
}

// Measures both courses against the record, settles on a sending time, converts it to a local tick
// and then overwrites the record. The record is updated even when CLSSRET_24 is returned.
uint32_t clssgsHBProcess(clssgsheartbeat& last, const Heartbeat& heartbeat, const Clocks& now) {
  const Course local(now.time, last.local_time, now.tick, last.local_clock);
  const Course daemon(heartbeat.time, last.daemon_time, heartbeat.clock, last.daemon_clock);
  trace_courses(last, heartbeat, now, local, daemon);
  // If both times of day moved alike, the daemon's can still be compared with the local one:
  // shifts of 3000 and 2980 ms differ by 20 and pass. A time later than the local one is refused,
  // since the transit time would be negative.
  const bool is_credible =
      std::abs(local.shift - daemon.shift) < kQuiet && to_ms(heartbeat.time) <= to_ms(now.time);
  const clssgstime time = is_credible ? heartbeat.time : adjust_time(last, heartbeat, now, local, daemon);

  // The chosen time is at or before the local one in both cases. With 200 ms between them and a
  // local tick of 5000, the heartbeat counts as sent at tick 4800.
  const auto transit = uint32_t(to_ms(now.time) - to_ms(time));
  const uint32_t sent = now.tick - transit;
  // Has to come before last.sent is overwritten, because the remaining disk timeout is counted
  // from the previous sending.
  last.disk_timeout = disk_timeout(last, heartbeat.disk_timeout, sent);
  last.sent = sent;
  last.daemon_time = time;
  take_clocks(last, heartbeat, now);
  CSS_TRACE(2,
            "clssgsHBProcess: Set my CSSD ITC to %u, based on LITC %u, transit time %u, local TODC %u.%03u, "
            "CSSD TODC %u.%03u",
            sent, now.tick, transit, now.time.seconds, now.time.milliseconds, time.seconds,
            time.milliseconds);
  CSS_TRACE(2, "clssgsHBProcess: local TimeOfDay %u.%03u CSSD TOD %u.%03u", now.time.seconds,
            now.time.milliseconds, time.seconds, time.milliseconds);
  CSS_TRACE(2,
            "clssgsHBProcess: CSSD invariant clock local %u local invariant clock %u CSSD invariant clock %u "
            "NTO %u DTO %u",
            sent, now.tick, heartbeat.clock, last.network_timeout, last.disk_timeout);
  // A shift back of 50 ms still passes, one of 51 ms is reported. A shift forward, however large,
  // isn't.
  if (local.shift >= -kQuiet) return CLSSRET_SUCCESS;
  CSS_TRACE(0, "clssgsHBProcess: posting oprocd shift amt %d", int(local.shift));
  return CLSSRET_24;
}

}  // namespace qvx::css

uint32_t clssgsHBStuck(clsssctx*, const clssgsheartbeat* last) {
  if (!last) return 0;
  // The unsigned difference stays right when the tick counter wraps between the two values.
  const uint32_t silence = surroundings.tick() - last->daemon_clock;
  // The limit came with the last heartbeat. A silence exactly as long is still accepted: with
  // 30000 it takes 30001 ms to answer 1.
  if (silence <= last->limit) return 0;
  CSS_TRACE(0, "clssgsHBStuck: no HB for %d\n", int(silence));
  return 1;
}
