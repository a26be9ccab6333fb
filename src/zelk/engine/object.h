#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "platform/fork.h"
#include "zelk/core/work.h"
#include "zelk/engine/object_lock.h"

namespace qvx::zelk {

class Context;

/// What a kind of object is called.
struct ObjectKind {
  const char* name;   ///< "zelkEndpoint"
  const char* magic;  ///< eight letters
  uint32_t type;      ///< zelktype
};

/// What a handle leads to.
///
/// An object is entered into the table and its context when it is whole, and retired once, by whoever
/// destroys it. Then no lookup finds it any more; whoever leaves it last takes it out of the table.
class Object : public std::enable_shared_from_this<Object> {
 public:
  static constexpr const char* kName = "zelkObject";

  enum Flag : uint32_t {
    kEnded = 1,  ///< nothing is on its way any more: the object may leave the table
    kDying = 2,
    kForced = 8,
  };

  Object(const Object&) = delete;
  virtual ~Object() = default;

  virtual const ObjectKind& kind() const = 0;
  Context& context() const { return *context_; }

  /// Gives the object its handle. Refused when the context is dying.
  void enter(const Work& work);

  /// With the lock held; a second time does nothing.
  void retire(Work& work, uint32_t destroy_flags);

  bool is_dying() const { return flags & kDying; }

  /// The container that holds it, for dumps.
  virtual std::string holder_text() const { return "null"; }

  /// One line for traces. Takes no object's lock.
  virtual std::string text() const;

  /// For a forked process, at once: the callers of its parent's threads are gone, and so are their buffers.
  /// Only changes memory. `was_locked`: one of them was still at work on it.
  virtual void forget_callers(bool) {}

  /// Writes all there is to know to the trace, with the lock held.
  virtual void dump(Work& work, uint32_t dump_flags);

  // What happens before the lock is given back (`Locked`).

  /// Does what is left to do. Called by whoever has the lock, when it is to be given back.
  virtual void settle(Work&) noexcept {}

  /// False when something came up meanwhile: then the lock is still held.
  virtual bool unlock_if_settled() {
    lock.unlock();
    return true;
  }

  /// Whether more is left to do than whoever has the lock can keep up with.
  virtual bool is_overrun() const { return false; }

  const uint64_t id;  ///< the handle; never used twice
  const Site made_at;
  ObjectLock lock;
  std::atomic<uint32_t> flags{0};

  /// Who is at the other end of an accepted connection; set before the object is entered.
  Stranger stranger;

 protected:
  /// A context belongs to itself: it passes null.
  Object(std::shared_ptr<Context> context, const Site& site);

  /// The object's own part of the end. True when nothing is on its way any more; else the object sets kEnded
  /// itself, later.
  virtual bool end(Work& work, uint32_t destroy_flags) = 0;

  Context* context_;

 private:
  friend class Context;
  friend class ObjectTable;
  friend class Use;

  const std::shared_ptr<Context> keeps_context_;
  std::atomic<uint32_t> users_{0};  ///< from 0 upwards only with the table's lock

  friend class Errands;
  Object* next_errand_ = nullptr;
  std::shared_ptr<Object> itself_;  ///< as long as it's an errand
  std::atomic<bool> is_errand_{false};
};

/// Work on an object: as long as it lasts, the object stays in the table.
class Use {
 public:
  Use() = default;
  explicit Use(std::shared_ptr<Object> object);
  Use(Use&& other) = default;
  Use& operator=(Use&& other) {
    leave();
    object_ = std::move(other.object_);
    process_ = other.process_;
    return *this;
  }
  ~Use() { leave(); }

  void leave();
  Object* get() const { return object_.get(); }
  const std::shared_ptr<Object>& object() const { return object_; }
  explicit operator bool() const { return bool(object_); }

 private:
  friend class ObjectTable;
  struct Counted {};
  Use(std::shared_ptr<Object> object, Counted) : object_(std::move(object)) {}

  std::shared_ptr<Object> object_;
  uint32_t process_ = fork_depth();  ///< in which it counts
};

/// All objects of the process by their handles. It's never destroyed.
class ObjectTable {
 public:
  /// Empty when there is none.
  static Use find(uint64_t id);
  static size_t size();
  static uint32_t users(const Object& object);

  /// An object of that type that isn't dying and was made after one.
  static Use find_living(uint32_t type, uint64_t after);

  static void add(std::shared_ptr<Object> object);

  /// Takes out an object that has ended and is not in use. True for whoever did it.
  static bool remove_unused(Object& object);

  /// For the only thread of a forked process: what others did with its parent's objects doesn't count.
  static void leave_users_to_parent();

 private:
  static bool was_at_work_on(const Object& object);
};

/// Objects that a thread visits once it holds no object's lock: never earlier, since under another object's
/// lock such work would change lists that a caller is going through, or wait against the order of locks. The
/// thread tries their locks (whoever has one finds what there is to do before giving it back), lets them
/// settle, and ends those that are dying and unused. Who serves the network waits for the lock of an object
/// that is overrun: as long as he brings more, nobody else could give it back.
class Errands {
 public:
  static void visit(std::shared_ptr<Object> object) noexcept;
  static void run() noexcept;

 private:
  static bool take_lock(const Work& work, Object& object);
};

/// Holds the lock of an object; what came up meanwhile is done before it is given back.
class Locked {
 public:
  Locked(Work& work, Object& object, const Site& site = Site::here())
      : work_(work), object_(object), outer_stranger_(work.stranger) {
    object.lock.lock(work, site);
    if (object.stranger) work.stranger = &object.stranger;
  }
  Locked(const Locked&) = delete;
  ~Locked() {
    release(work_, object_);
    work_.stranger = outer_stranger_;
  }

  static void release(Work& work, Object& object) noexcept;

 private:
  Work& work_;
  Object& object_;
  const Stranger* const outer_stranger_;
};

/// Gives the lock of an object back whole for a while: for whoever waits.
class Released {
 public:
  Released(Work& work, Object& object, const Site& site = Site::here());
  Released(const Released&) = delete;
  ~Released();

 private:
  Work& work_;
  Object& object_;
  const Site site_;
  const uint32_t depth_;
};

}  // namespace qvx::zelk
