#include "zelk/engine/object.h"

#include <algorithm>
#include <array>
#include <mutex>
#include <new>
#include <thread>
#include <unordered_map>

#include "platform/fork.h"
#include "platform/immortal.h"
#include "platform/text.h"
#include "qvx/zelk.h"
#include "zelk/core/names.h"
#include "zelk/core/trace.h"
#include "zelk/engine/attempt.h"
#include "zelk/engine/context.h"

namespace qvx::zelk {
namespace {

/// Handles of one process are numbered in one row, so a stale one never finds a new object, also not after
/// the library was ended and started again.
uint64_t next_id() {
  static std::atomic<uint64_t> last{0};
  return ++last;
}

struct Shard {
  std::mutex mutex;
  std::unordered_map<uint64_t, std::shared_ptr<Object>> objects;
};

constexpr uint64_t kShards = 16;

struct Shards : std::array<Shard, kShards> {
  void lock() {
    for (Shard& shard : *this) shard.mutex.lock();
  }
  void unlock() {
    for (Shard& shard : *this) shard.mutex.unlock();
  }
};

Shards& shards() {
  static Immortal<Shards> shards;
  return *shards;
}

Shard& shard_of(uint64_t id) { return shards()[id % kShards]; }

constinit ForkHandler table_at_fork{[] { shards().lock(); }, [] { shards().unlock(); },
                                    [] {
                                      shards().unlock();
                                      ObjectTable::leave_users_to_parent();
                                    }};
const bool is_held_over_forks = add_fork_handler(table_at_fork);

constinit thread_local Object* first_errand = nullptr;  // a plain pointer: others need memory for their end
constinit thread_local bool runs_errands = false;

bool are_all_at_rest() {
  return std::ranges::all_of(shards(), [](Shard& shard) {
    const std::lock_guard guard(shard.mutex);
    return std::ranges::all_of(shard.objects,
                               [](const auto& entry) { return entry.second->lock.is_at_rest(); });
  });
}

/// Looks are counted, not time: on a busy machine those who have the locks get their turns between them.
bool wait_until_all_rest(int most_looks) {
  constexpr auto kPause = std::chrono::microseconds(50);
  for (int i = 0; i < most_looks; ++i) {
    if (are_all_at_rest()) return true;
    std::this_thread::sleep_for(kPause);
  }
  return false;
}

/// Objects are changed by whoever has their locks, so a fork waits until nobody has one. But a caller's
/// function may run with it, or the end of a context: after a moment, whoever still has one is stopped as he
/// takes the next.
void wait_for_objects() {
  if (ObjectLock::holds_any()) return;  // such a function forks itself
  ObjectLock::keep_others_out();
  if (wait_until_all_rest(300)) return;
  ObjectLock::stop_others();
  wait_until_all_rest(100);
}

constinit ForkHandler locks_at_fork{wait_for_objects, ObjectLock::let_others_in, ObjectLock::let_others_in};
const bool are_free_at_forks = add_fork_handler(locks_at_fork, ForkOrder::objects);

}  // namespace

Object::Object(std::shared_ptr<Context> context, const Site& site)
    : id(next_id()), made_at(site), lock(site), context_(context.get()), keeps_context_(std::move(context)) {}

void Object::enter(const Work& work) {
  ObjectTable::add(shared_from_this());
  try {
    context_->enter(work, *this);
  } catch (...) {
    flags |= kDying | kEnded;
    Errands::visit(shared_from_this());
    Errands::run();
    throw;
  }
}

void Object::retire(Work& work, uint32_t destroy_flags) {
  if (destroy_flags & ZELK_DESTROY_FORCED) flags |= kForced;
  if (is_dying()) return;
  const bool has_ended = end(work, destroy_flags);
  const Lock guard = context_->guard();
  flags |= has_ended ? kDying | kEnded : kDying;
  context_->tell_waiters();
}

std::string Object::text() const {
  return format("%p [%s] { %s : objFlags 0x%x }", static_cast<const void*>(this), oid_text(id).c_str(),
                kind().name, flags.load());
}

Use::Use(std::shared_ptr<Object> object) : object_(std::move(object)) {
  Shard& shard = shard_of(object_->id);
  const std::lock_guard guard(shard.mutex);
  ++object_->users_;
}

void Use::leave() {
  if (!object_) return;
  if (process_ == fork_depth() && --object_->users_ == 0 && object_->is_dying()) {
    Errands::visit(std::move(object_));
    Errands::run();
  }
  object_.reset();
}

Use ObjectTable::find(uint64_t id) {
  Shard& shard = shard_of(id);
  const std::lock_guard guard(shard.mutex);
  const auto found = shard.objects.find(id);
  if (found == shard.objects.end()) return {};
  ++found->second->users_;
  return {found->second, Use::Counted()};
}

Use ObjectTable::find_living(uint32_t type, uint64_t after) {
  for (uint64_t i = 0; i < kShards; ++i) {
    Shard& shard = shard_of(i);
    const std::lock_guard guard(shard.mutex);
    for (const auto& [id, object] : shard.objects) {
      if (object->kind().type != type || id <= after || object->is_dying()) continue;
      ++object->users_;
      return {object, Use::Counted()};
    }
  }
  return {};
}

uint32_t ObjectTable::users(const Object& object) { return object.users_; }

size_t ObjectTable::size() {
  size_t size = 0;
  for (uint64_t i = 0; i < kShards; ++i) {
    Shard& shard = shard_of(i);
    const std::lock_guard guard(shard.mutex);
    size += shard.objects.size();
  }
  return size;
}

void ObjectTable::add(std::shared_ptr<Object> object) {
  Shard& shard = shard_of(object->id);
  const std::lock_guard guard(shard.mutex);
  shard.objects.emplace(object->id, std::move(object));
}

bool ObjectTable::remove_unused(Object& object) {
  Shard& shard = shard_of(object.id);
  const std::lock_guard guard(shard.mutex);
  if (object.users_ > 0 || !(object.flags & Object::kEnded)) return false;
  // The caller still holds the object, so nothing is destroyed under the table's lock.
  return shard.objects.erase(object.id) > 0;
}

/// Whether a thread of a forked process's parent was at work on it. Whoever waits for an object uses it.
bool ObjectTable::was_at_work_on(const Object& object) {
  return object.users_ > 0 || object.is_errand_ || object.is_dying() || !object.lock.is_untouched();
}

/// The objects are linked to each other meanwhile, so this needs no memory. The others aren't written to: the
/// kernel would copy them all, also for a child that only starts a program.
void ObjectTable::leave_users_to_parent() {
  if (ObjectLock::holds_any()) return;  // this thread is one of them
  Object* first = nullptr;
  for (const Shard& shard : shards()) {
    for (const auto& [id, object] : shard.objects) {
      if (!was_at_work_on(*object)) continue;
      object->itself_ = object;
      object->next_errand_ = std::exchange(first, object.get());
    }
  }
  first_errand = nullptr;
  while (first) {
    auto object = std::move(first->itself_);
    first = std::exchange(object->next_errand_, nullptr);
    const bool was_locked = !object->lock.is_free();
    new (&object->lock) ObjectLock(object->made_at);  // whoever has it isn't here
    object->users_ = 0;
    const bool was_errand = object->is_errand_.exchange(false);
    attempt([&] { object->forget_callers(was_locked); });
    if (was_errand || object->is_dying()) Errands::visit(std::move(object));
  }
}

/// The objects are linked to each other, so this needs no memory.
void Errands::visit(std::shared_ptr<Object> object) noexcept {
  if (object->is_errand_.exchange(true)) return;  // of another thread, which sees all that was done until now
  object->next_errand_ = std::exchange(first_errand, object.get());
  Object& errand = *object;
  errand.itself_ = std::move(object);
}

bool Errands::take_lock(const Work& work, Object& object) {
  if (!object.is_overrun() || !Context::is_served_here()) return object.lock.try_lock(Site::here());
  object.lock.lock(work, Site::here());
  return true;
}

void Errands::run() noexcept {
  if (runs_errands || ObjectLock::holds_any()) return;
  runs_errands = true;
  while (first_errand) {
    const auto object = std::move(first_errand->itself_);
    first_errand = object->next_errand_;
    object->is_errand_ = false;
    Work work(*object->context().library);
    if (object->stranger) work.stranger = &object->stranger;
    if (take_lock(work, *object)) {
      do object->settle(work);
      while (!object->unlock_if_settled());
    }
    if (!(object->flags & Object::kEnded) || !ObjectTable::remove_unused(*object)) continue;
    ZELK_TRACE(work, kFieldGeneral, 5, "final free of obj %p, oid %s", static_cast<const void*>(object.get()),
               oid_text(object->id).c_str());
    object->context().leave(*object);
  }
  runs_errands = false;
}

void Locked::release(Work& work, Object& object) noexcept {
  if (object.lock.depth() > 1) return object.lock.unlock();
  do object.settle(work);
  while (!object.unlock_if_settled());
  if (object.is_dying()) Errands::visit(object.shared_from_this());
  Errands::run();
}

Released::Released(Work& work, Object& object, const Site& site)
    : work_(work), object_(object), site_(site), depth_(object.lock.depth()) {
  for (uint32_t i = 0; i < depth_; ++i) Locked::release(work, object);
}

Released::~Released() {
  for (uint32_t i = 0; i < depth_; ++i) object_.lock.lock(work_, site_);
}

}  // namespace qvx::zelk
