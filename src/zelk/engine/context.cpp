/*
 * Keeps a client's objects in a map ordered by id, ends them in stages, and does the waiting,
 * reminding and sending for them. Whoever waits on the network gets events through serve() and due
 * times through expire(), which give the plain lock back before they call endpoints. While no
 * caller waits and data is unsent, the thread in send_on() takes that part. A separate set of ids,
 * shared by all contexts, is what end_all() watches until it is empty.
 */
#include "zelk/engine/context.h"

#include <algorithm>
#include <set>
#include <thread>

#include "platform/fork.h"
#include "platform/immortal.h"
#include "platform/thread.h"
#include "platform/thread_id.h"
#include "zelk/core/names.h"
#include "zelk/core/trace.h"
#include "zelk/engine/attempt.h"
#include "zelk/engine/endpoint.h"

namespace qvx::zelk {
namespace {

constexpr auto kRetryPause = std::chrono::milliseconds(10);
constexpr auto kInheritedPause = std::chrono::seconds(1);
constexpr auto kBetweenLooks = std::chrono::milliseconds(1);

/// The context whose events this thread works on: the waiting room wakes its other threads afterwards.
thread_local const Context* served = nullptr;

/// Contexts that are in the table.
struct Living {
  std::mutex mutex;
  std::condition_variable changed;
  std::set<uint64_t> contexts;
  bool is_open = false;
};

Living& living() {
  static Immortal<Living> living;
  return *living;
}

const bool is_held_over_forks = hold_over_forks([]() -> auto& { return living().mutex; });

/// After the others: what a caller got from a listener in between.
constexpr int kLeftOver = 5;

/// When an object goes with its context: containers first, since they take what they hold with them, then
/// what callers know before what works for somebody else.
int stage_of_end(const Object& object) {
  if (object.kind().type == zelktypeContainer) return 0;
  if (object.kind().type != zelktypeEndpoint) return 4;
  const auto& endpoint = static_cast<const Endpoint&>(object);
  // An endpoint with both flags ends in stage 3, since kAcceptPending is asked first; with
  // kCallback alone it is 2, with neither 1.
  if (endpoint.is(Endpoint::kAcceptPending)) return 3;
  return endpoint.is(Endpoint::kCallback) ? 2 : 1;
}

}  // namespace

Context::Context(Work& work, const Site& site, const Settings& settings,
                 std::shared_ptr<LibraryContext> library)
    : ModuleObject(nullptr, site),
      library(std::move(library)),
      wait_num(settings.wait_num),
      wait_growth(settings.wait_growth),
      most_packet_infos(settings.most_packet_infos) {
  context_ = this;
  start_stack(work, ModuleType::context);
}

Context::~Context() = default;

std::shared_ptr<Context> Context::make(Work& work, const Site& site, const Settings& settings,
                                       const Context* first, uint32_t creation_flags) {
  auto made =
      std::make_shared<Context>(work, site, settings, (first ? *first->library : *work.library).clone());
  const LibraryContext& library = *made->library;
  uint32_t flags = 0;
  if (creation_flags & ZELK_CONTEXT_CHECKED) flags |= kChecksThreads;

  if (creation_flags & kWithoutWaits) {
    flags |= kNoWaits;
  } else if (library.trace_level() == INT32_MAX || library.field_mask() & kAsksForReadyLists) {
    flags |= kReadyListWaits;
  } else {
    flags |= library.field_mask() & kAsksForOtherWaits ? kOtherWaits : kOrdinaryWaits;
  }

  const bool may_be_safe = !first || first->context_flags & kThreadSafe;
  const bool must_be_safe = creation_flags & ZELK_CONTEXT_THREADED;
  if (must_be_safe && !may_be_safe) {
    refuse(work, zelkretFail,
           "cannot initialize thread safe context when process was not initialized as thread safe");
  }
  // The first context has nothing to inherit and is thread-safe only with ZELK_CONTEXT_THREADED.
  // Later ones take over its safety unless ZELK_CONTEXT_UNTHREADED is given; with both flags the
  // context is thread-safe, since must_be_safe is enough.
  const bool inherits = first && !(creation_flags & ZELK_CONTEXT_UNTHREADED);
  if (must_be_safe || (inherits && may_be_safe)) flags |= kThreadSafe;
  made->context_flags = flags;
  made->build_stack(work, nullptr, 0);
  try {
    // Context::enter() takes two arguments and hides the inherited function of that name, hence
    // the qualified call.
    made->Object::enter(work);
  } catch (...) {
    // The modules are built by now and need their destroy. attempt() keeps a second failure in, so
    // the caller gets the first one.
    attempt([&] { run<&Operations::destroy>(work, *made); });
    throw;
  }
  return made;
}

// A context goes into the shared set, any other object into objects_. Check and insertion share
// one lock, so nothing slips in after allow_new(false) or after end() has set kDying.
void Context::enter(const Work& work, Object& object) {
  if (&object == this) {
    {
      const std::lock_guard guard(living().mutex);
      if (living().is_open) {
        living().contexts.insert(id);
        return;
      }
    }
    refuse(work, zelkretInitialization, "the library is ending");
  }
  {
    const Lock guard = this->guard();
    if (!is_dying()) {
      objects_.emplace(object.id, &object);
      return;
    }
  }
  refuse(work, zelkretInvalidObject, "cannot create object on dying ctx %p", static_cast<const void*>(this));
}

void Context::leave(Object& object) {
  if (&object == this) {
    const std::lock_guard guard(living().mutex);
    living().contexts.erase(id);
    living().changed.notify_all();
    return;
  }
  const Lock guard = this->guard();
  objects_.erase(object.id);
  // end() returns false while objects are left, so the last one to leave a dying context marks it
  // ended and asks for a visit. With two left, the first leave() stops here and the second goes
  // on.
  if (!is_dying() || !objects_.empty()) return;
  flags |= kEnded;
  Errands::visit(shared());
}

void Context::allow_new(bool is_allowed) {
  const std::lock_guard guard(living().mutex);
  living().is_open = is_allowed;
}

void Context::leave_all_to_parent() {
  leave_to_parent(living().changed);  // its threads may wait there
  living().contexts.clear();
  living().is_open = false;
}

void Context::end_all(Work& work, Context& first, const std::function<void()>& each_second) {
  const auto end = [&](Object& context) {
    const Locked hold(work, context);
    context.retire(work, ZELK_DESTROY_FORCED);
  };
  // A thread of the parent may have been between taking an object out of the table and out of its context.
  const auto forget_those_of_parent = [] {
    std::unique_lock guard(living().mutex);
    const std::set<uint64_t> contexts = living().contexts;
    guard.unlock();
    for (const uint64_t id : contexts) {
      if (const Use use = ObjectTable::find(id)) {
        auto& context = static_cast<Context&>(*use.get());
        for (const auto& object : context.objects()) {
          if (!ObjectTable::find(object->id)) context.leave(*object);
        }
      } else {
        guard.lock();
        living().contexts.erase(id);
        guard.unlock();
      }
    }
  };
  while (const Use other = ObjectTable::find_living(zelktypeContext, first.id)) end(*other.get());
  end(first);

  // Context::leave() empties the set. After each second without that the mutex is given back, so
  // `each_second` runs without it; a forked process then also drops what threads of its parent
  // left half done, and tries again a second later if that fails.
  std::unique_lock guard(living().mutex);
  while (
      !living().changed.wait_for(guard, std::chrono::seconds(1), [] { return living().contexts.empty(); })) {
    guard.unlock();
    each_second();
    if (fork_depth() > 0) attempt(forget_those_of_parent);
    guard.lock();
  }
}

std::vector<std::shared_ptr<Object>> Context::objects() {
  std::vector<std::shared_ptr<Object>> all;
  const Lock guard = this->guard();
  for (auto next = objects_.rbegin(); next != objects_.rend(); ++next)
    all.push_back(next->second->shared_from_this());
  return all;
}

/// The newest object of that stage that is older than `id`. The end of a context needs no memory.
std::shared_ptr<Object> Context::object_before(uint64_t id, int stage) {
  const Lock guard = this->guard();
  // lower_bound() finds the first id not below `id`, and the loop steps back before it looks. With
  // ids 3, 5 and 8, `id` 8 starts at 5 and UINT64_MAX starts at 8.
  for (auto next = objects_.lower_bound(id); next != objects_.begin();) {
    --next;
    if (!next->second->is_dying() && (stage == kLeftOver || stage_of_end(*next->second) == stage))
      return next->second->shared_from_this();
  }
  return nullptr;
}

bool Context::end(Work& work, uint32_t) {
  {
    const Lock guard = this->guard();
    flags |= kDying;  // nothing new comes in
  }
  ZELK_TRACE(work, kFieldGeneral, 4, "destroying ctx %s", text().c_str());

  // Going on by id gets past an object that stays in the map after retire(), and lets the plain
  // lock go while objects end. The last stage takes whatever isn't dying yet, of any kind.
  for (int stage = 0; stage <= kLeftOver; ++stage) {
    for (auto object = object_before(UINT64_MAX, stage); object; object = object_before(object->id, stage)) {
      const Locked hold(work, *object);
      object->retire(work, ZELK_DESTROY_FORCED);
    }
  }
  {
    const Lock guard = this->guard();
    // A resting sender holds a Use of this context and sees kDying only once it is woken.
    wake_sender();
  }

  const Outcome outcome = attempt([&] { run<&Operations::destroy>(work, *this); });
  if (outcome.code)
    ZELK_TRACE_CODE(work, kFieldException, 2, outcome.code, "fail to destroy ctx %s", text().c_str());
  const Lock guard = this->guard();
  return objects_.empty();
}

void Context::tell_waiters() {
  if (served != this) changed();
}

bool Context::is_served_here() { return served; }

void Context::look_at_times(Lock& lock) {
  // A thread in the kernel watches the network already. Otherwise the wait below, with a deadline
  // of now and a condition that is never met, is a look without sleep, at most once per
  // millisecond.
  if (is_in_kernel() || !next_look_.passed()) return;
  next_look_ = Deadline::after(kBetweenLooks);
  wait(lock, Deadline::after({}), [] { return false; });
}

Context::Counts Context::counts() const {
  const Lock guard = this->guard();
  return {uint32_t(objects_.size()), waiting_, uint32_t(threads_inside_)};
}

void Context::check_waits(const Work& work) const {
  if (!(context_flags & kNoWaits)) return;
  refuse(work, zelkretFail, "failure waiting sret %s", transport_code_text(17).c_str());
}

void Context::enter_thread(const Work& work, bool is_post) {
  if (!(context_flags & kChecksThreads)) return;
  const pid_t me = thread_id();
  int count;
  pid_t other;
  {
    const Lock guard = this->guard();
    count = threads_inside_;
    other = thread_inside_;
    // Thread 7 may enter again while it is inside, which makes the count 2; thread 9 is refused
    // until the count is back at 0, unless the context is thread-safe. A post is neither counted
    // nor refused, only traced when it comes from the wrong thread.
    const bool may_enter = count == 0 || context_flags & kThreadSafe || other == me;
    if (may_enter && !is_post) {
      if (threads_inside_++ == 0) thread_inside_ = me;
    }
    if (may_enter) return;
  }
  if (is_post) {
    ZELK_TRACE(work, kFieldGeneral, 5, "check from post valid, ctx %p, cnt %d, lastTid %d, postTid %d",
               static_cast<const void*>(this), count, other, me);
    return;
  }
  refuse(work, zelkretFail, "check failed for ctx %p, cnt %d, lastTid %d, tid %d",
         static_cast<const void*>(this), count, other, me);
}

void Context::leave_thread(bool is_post) {
  if (!(context_flags & kChecksThreads) || is_post) return;
  const Lock guard = this->guard();
  // forget_threads() may have set the count to 0 while a call was inside; the end of that call
  // must not take it below.
  if (threads_inside_ > 0 && --threads_inside_ == 0) thread_inside_ = 0;
}

void Context::remind(const Endpoint& endpoint, Deadline deadline, Action action) {
  std::list<Reminder> reminder;
  // The memory is taken here, that of the inner list for the action included, so that the reminder
  // can later be moved and entrusted by splicing alone.
  reminder.push_back({endpoint.id, deadline, {}});
  reminder.front().action.push_back(std::move(action));
  insert(reminder);
}

/// Needs no memory. `reminder`: one.
void Context::insert(std::list<Reminder>& reminder) noexcept {
  const Lock guard = this->guard();
  const Deadline deadline = reminder.front().deadline;
  // Searches from the back and stops behind equal deadlines, so reminders for the same time keep
  // their order: a new 20 goes into 10, 20, 30 just before the 30.
  auto place = reminders_.end();
  while (place != reminders_.begin() && std::prev(place)->deadline > deadline) --place;
  reminders_.splice(place, reminder);
  WaitingRoom::remind(deadline);
}

void Context::retry_later(Endpoint& endpoint) noexcept {
  const Lock guard = this->guard();
  endpoint.looks_again_ = has_retries_ = true;
  WaitingRoom::remind(Deadline::after(kRetryPause));
}

/// Called with the lock held, like `serve`.
void Context::expire(Lock& lock) {
  std::list<Reminder> due;
  while (!reminders_.empty() && reminders_.front().deadline.passed())
    due.splice(due.end(), reminders_, reminders_.begin());
  if (!reminders_.empty()) WaitingRoom::remind(reminders_.front().deadline);
  // Cleared first, and set again by the loop while an endpoint still has looks_again_; once none
  // has, the walk over all objects isn't repeated.
  if (std::exchange(has_retries_, false)) {
    for (const auto& [id, object] : objects_) {
      if (object->kind().type != zelktypeEndpoint || !static_cast<Endpoint*>(object)->looks_again_) continue;
      Errands::visit(object->shared_from_this());
      has_retries_ = true;  // until none is left: somebody else may be giving its lock back just now
    }
    if (has_retries_) WaitingRoom::remind(Deadline::after(kRetryPause));
  }
  // From here on endpoints are called, and insert() takes the plain lock itself, so it must not be
  // held.
  const Unlocked unlocked(lock);
  Errands::run();
  while (!due.empty()) {
    std::list<Reminder> next;
    next.splice(next.end(), due, due.begin());
    const Use use = ObjectTable::find(next.front().endpoint);
    if (!use) continue;
    auto& endpoint = static_cast<Endpoint&>(*use.get());
    if (endpoint.is_inherited()) {  // the parent sees to it, until somebody here does
      next.front().deadline = Deadline::after(kInheritedPause);
      insert(next);
    } else {
      endpoint.entrust(next.front().action);
    }
  }
}

void Context::serve(Lock& lock, std::span<const Poller::Event> events, void* own) {
  // Most callers wait alone, for an answer to one endpoint: they read it themselves, which is quicker.
  Reader* const reader = static_cast<Reader*>(own);
  if (reader && events.size() == 1 && events[0].number == reader->endpoint && !events[0].writable &&
      !has_sleepers()) {
    reader->has_to_look = true;
    return;
  }
  const Unlocked unlocked(lock);
  // While this is set, tell_waiters() keeps quiet for this context, but still wakes the waiters of
  // others. The earlier value is put back at the end, so a nested serve() doesn't clear it for the
  // outer one.
  const Context* const outer = std::exchange(served, this);
  Work work(*library);
  for (const Poller::Event& event : events) {
    const Use use = ObjectTable::find(event.number);
    if (!use) continue;
    auto& endpoint = static_cast<Endpoint&>(*use.get());
    const Locked hold(work, endpoint);
    Module* const transport = endpoint.transport();
    if (!transport) continue;
    const Outcome outcome = attempt(
        [&] { transport->row.operations.socket_ready(work, *transport, event.readable, event.writable); });
    if (!outcome.code) continue;
    ZELK_TRACE_CODE(work, kFieldNetwork, 2, outcome.code, "[network]  failed to process endp %s",
                    endpoint.text().c_str());
    if (endpoint.is(Endpoint::kFailureDisconnects)) zelkInternalDisconnectF(work, endpoint);
  }
  served = outer;
}

void Context::set_unsent(bool has_unsent, bool is_awaited) {
  const Lock guard = this->guard();
  // Counts endpoints, so each has to report a change once and not repeat it. Adding -1 to the
  // unsigned count wraps as intended: 3 becomes 2.
  unsent_ += has_unsent ? 1 : -1;
  if (has_unsent && waiting_ == 0 && !is_awaited) call_sender();
}

void Context::leave_unsent() {
  const Lock guard = this->guard();
  if (unsent_ > 0 && waiting_ == 0) call_sender();
}

void Context::vacant() {
  if (unsent_ > 0) call_sender();
}

void Context::forget_threads() noexcept {
  // Built anew in place, without destroying the old one: that may still count waiters among
  // threads which a forked process doesn't have.
  new (&sender_wake_) std::condition_variable;
  has_sender_ = sender_rests_ = has_retries_ = false;
  waiting_ = is_in_kernel();
  unsent_ = 0;  // that is the parent's to send
  threads_inside_ = 0;
}

void Context::call_sender() {
  if (!has_sender_ && !is_dying()) {
    // Without it the rest goes out when somebody waits; a part has gone already, so nothing may fail here.
    const Outcome made = attempt([&] {
      // The Use goes with the thread and keeps the context there until send_on() returns.
      start_thread([use = Use(shared())] { static_cast<Context&>(*use.get()).send_on(); }).detach();
    });
    has_sender_ = !made.code;
  }
  wake_sender();
}

void Context::wake_sender() {
  if (!std::exchange(sender_rests_, false)) return;
  sender_wake_.notify_one();
}

/// What a socket doesn't take at once goes out while nobody waits, too: this thread takes the place in the
/// kernel then, and stands aside for callers.
void Context::send_on() {
  Lock lock = guard();
  while (!is_dying()) {
    if (unsent_ > 0 && waiting_ == 0) {
      // Goes past Context::wait(), which would count this thread in waiting_ and so make its own
      // condition true at once.
      WaitingRoom::wait(lock, Deadline::never(), [&] { return unsent_ == 0 || waiting_ > 0 || is_dying(); });
    } else {
      sender_rests_ = true;
      // The flag decides, not the signal: a wake-up without wake_sender() sends the thread back to
      // sleep.
      sender_wake_.wait(lock, [&] { return !sender_rests_; });
    }
  }
}

}  // namespace qvx::zelk
