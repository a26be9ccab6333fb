#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <new>
#include <unordered_map>
#include <utility>

#include "platform/fork.h"
#include "platform/immortal.h"

namespace qvx {

/// One row of numbers for all tables. They are odd, so none is ever the address of an object.
inline uintptr_t next_handle_number() {
  static std::atomic<uintptr_t> last{0x1001};
  return last.fetch_add(2, std::memory_order_relaxed);
}

/// What callers hold of an object: `Handle*` is a number that is never used twice, in the shape of a pointer,
/// so a stale one finds nothing, and one of another kind neither.
template <class Handle, class Object>
class HandleTable {
 public:
  /// The process's table for this kind. It's never destroyed, as other threads may still ask while the
  /// process exits, and needs no memory before something is added.
  static HandleTable& only() {
    static_cast<void>(learns_of_forks_);
    static Immortal<HandleTable> table;
    return *table;
  }

  Handle* add(std::shared_ptr<Object> object) {
    const uintptr_t number = next_handle_number();
    const std::lock_guard lock(mutex_);
    objects_.emplace(number, object);  // a copy, so that one without room ends without the lock
    return reinterpret_cast<Handle*>(number);
  }

  /// From now on a forked process finds none of its parent's objects here. They are not destroyed in it.
  void keep_from_children() {
    if (!learns_of_forks_) throw std::bad_alloc();
    const std::lock_guard lock(mutex_);
    is_kept_from_children_ = true;
  }

  /// For an object that a caller has storage for: the storage's address is its handle.
  void add_at(Handle* storage, std::shared_ptr<Object> object) {
    const std::lock_guard lock(mutex_);
    objects_[reinterpret_cast<uintptr_t>(storage)].swap(object);  // the old one ends without the lock
  }

  /// The object, kept alive while the caller works on it; null when there is none.
  std::shared_ptr<Object> find(const Handle* handle) const {
    const std::lock_guard lock(mutex_);
    const auto found = objects_.find(reinterpret_cast<uintptr_t>(handle));
    return found == objects_.end() ? nullptr : found->second;
  }

  /// For who has a lock: an object that was found may end with who found it, and take others.
  bool contains(const Handle* handle) const {
    const std::lock_guard lock(mutex_);
    return objects_.contains(reinterpret_cast<uintptr_t>(handle));
  }

  /// Ends the handle and gives back what it led to.
  std::shared_ptr<Object> remove(const Handle* handle) {
    const std::lock_guard lock(mutex_);
    const auto node = objects_.extract(reinterpret_cast<uintptr_t>(handle));
    return node ? std::move(node.mapped()) : nullptr;
  }

 private:
  static void after_fork_in_child() {
    only().mutex_.unlock();
    if (!only().is_kept_from_children_) return;
    leave_to_parent(only());
    only().is_kept_from_children_ = true;
  }

  /// A fork waits until no other thread has the lock: in the child nobody would give it back.
  static inline constinit ForkHandler at_fork_{[] { only().mutex_.lock(); }, [] { only().mutex_.unlock(); },
                                               after_fork_in_child};
  static inline const bool learns_of_forks_ = add_fork_handler(at_fork_);

  mutable std::mutex mutex_;
  std::unordered_map<uintptr_t, std::shared_ptr<Object>> objects_;
  bool is_kept_from_children_ = false;
};

}  // namespace qvx
