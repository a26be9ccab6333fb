#include "platform/text.h"
#include "zelk/core/names.h"
#include "zelk/core/trace.h"
#include "zelk/engine/entries.h"

namespace qvx::zelk {
namespace {

constexpr uint32_t kAllKinds = ZELK_WAIT_SENDS | ZELK_WAIT_RECEIVES | ZELK_WAIT_CONNECTS | ZELK_WAIT_ACCEPTS;

uint32_t collect(Work& work, Waitable& on, zelkreqinfo* records, uint32_t room, uint32_t& count,
                 Deadline deadline, uint32_t kinds) {
  Context& context = on.context();
  on.watch(work);
  Lock lock = context.guard();
  const auto is_posted = [&] { return on.posts > 0 && !(kinds & ZELK_WAIT_IGNORE_POSTS); };
  const auto report_post = [&] {
    --on.posts;
    on.is_post_due = false;
    return zelkretPosted;
  };
  if (on.has(kinds)) context.look_at_times(lock);
  if (is_posted() && on.is_post_due) return report_post();
  uint32_t seen = 0;  // records before the last look at the network
  context.wait_num = std::max(context.wait_num.load(), uint32_t(on.count_endpoints()));
  for (;;) {
    while (count < room) {
      const auto endpoint = on.next(kinds);
      if (!endpoint) break;
      const uint32_t before = count;
      {
        const Unlocked unlocked(lock);
        const Locked hold(work, *endpoint);
        endpoint->report(work, records, room, count, kinds);
      }
      if (count == before) break;  // another thread was faster, or all of it has been looked at
    }
    if (on.is_dying()) {
      lock.unlock();
      refuse(work, zelkretInvalidObject, "wait object has been deleted obj %s", on.text().c_str());
    }
    if (count == room || (count > 0 && count == seen)) {
      on.is_post_due |= is_posted();
      return zelkretSuccess;
    }
    if (count > 0) {  // there may be more
      seen = count;
      context.wait(lock, Deadline::after({}), [] { return false; });
      continue;
    }
    if (is_posted()) return report_post();
    const bool has_something =
        context.wait(lock, deadline, [&] { return on.has(kinds) || is_posted() || on.is_dying(); });
    if (!has_something) return zelkretTimeout;
  }
}

}  // namespace

uint32_t zelkInternalWait(Work& work, Object& object, zelkreqinfo* records, uint32_t room, uint32_t* count,
                          uint32_t timeout, uint32_t flags) {
  const auto on = dynamic_cast<Waitable*>(&object);
  if (!on) {
    refuse(work, zelkretInvalidObject, "attempt to wait on invalid type %s",
           type_text(object.kind().type).c_str());
  }
  if (!records || room == 0 || !count) {
    refuse(work, zelkretFail, "invalid wait parameters reqList %p, nreq %u, creq %p",
           static_cast<void*>(records), room, static_cast<void*>(count));
  }
  if (room > 1 && !(flags & ZELK_WAIT_MANY)) {
    ZELK_TRACE(work, kFieldWait, 5, "forcing nreq %u to 1 to avoid possible client problems", room);
    room = 1;
  }
  on->context().check_waits(work);
  if (!(flags & kAllKinds)) flags |= kAllKinds;

  *count = 0;
  try {
    const uint32_t code = collect(work, *on, records, room, *count, deadline_after(timeout), flags);
    if (code != zelkretSuccess) return code;
  } catch (const std::exception&) {
    if (*count == 0) throw;  // else the caller gets what has been taken out for him
  }
  ZELK_TRACE(work, kFieldWait, 4, "[wait]  Completing %u reqs for obj %s", *count, on->text().c_str());
  for (uint32_t i = 0; i < *count; ++i) {
    ZELK_TRACE(work, kFieldWait, 4, "[wait]  [%2u]  %s", i, zelkreqinfoToString(work, records[i]).c_str());
  }
  return zelkretSuccess;
}

}  // namespace qvx::zelk
