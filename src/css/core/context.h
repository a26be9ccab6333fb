#pragma once

#include <algorithm>
#include <list>
#include <memory>
#include <mutex>

#include "css/core/config_lock.h"
#include "css/core/global.h"
#include "css/core/registration.h"

namespace qvx::css {

/// What contexts of the library's own are made with; memory comes from malloc(). The functions must live as
/// long as the record.
clsssinitrec own_record(const clsssfunctions* functions = nullptr, void* functions_context = nullptr);

/// What stands behind a clsssctx.
class Context {
 public:
  using Handle = clsssctx;

  /// Throws Failure.
  Context(const clsssinitrec& record, uint32_t flags);
  Context(const Context&) = delete;
  ~Context();

  /// Connects the process to the daemon unless that is done. Throws Failure.
  void connect() const { global->connect(working_for); }

  /// Ends all registrations and shares. Answers a code.
  uint32_t end();
  bool has_ended() { return !leave_by().is_never(); }
  /// How long leaving a group or a lock may wait for the daemon: without end, unless the context ends.
  Deadline leave_by();

  // Memory for callers. Throws std::bad_alloc.
  void* allocate(size_t size) const;
  void release(void* memory) const;
  /// A copy that belongs to the caller, with a zero byte behind it.
  char* copy(std::string_view bytes) const;

  /// Shorthand for requests of the context: sends one and waits for the reply. Throws Failure.
  Reply call(Request request) const { return global->daemon().call(std::move(request)); }

  const std::string working_for;  ///< the id of another process, or empty
  const std::shared_ptr<Global> global;
  const clsssinitrec record;
  const clsssfunctions functions;  ///< the two writers are always there

  // What the context takes part in, newest first. The mutex guards the lists only.
  std::mutex mutex;
  std::list<std::shared_ptr<Registration>> registrations;
  std::list<std::shared_ptr<Membership>> shares;

  ConfigLock config_lock;

  /// Enters something into its list. Throws Failure when the context ends.
  template <class Object>
  void add(std::list<std::shared_ptr<Object>>& list, std::shared_ptr<Object> object) {
    const std::lock_guard lock(mutex);
    if (!leave_by_.is_never()) throw Failure(CLSSRET_BADARG);
    list.push_front(std::move(object));
  }
  /// Takes it out again; null when it's gone already. It may leave when it's destroyed: not with the mutex.
  template <class Object>
  std::shared_ptr<Object> remove(std::list<std::shared_ptr<Object>>& list, const Object& object) {
    const std::lock_guard lock(mutex);
    const auto found = std::ranges::find(list, &object, &std::shared_ptr<Object>::get);
    if (found == list.end()) return nullptr;
    const std::shared_ptr<Object> removed = std::move(*found);
    list.erase(found);
    return removed;
  }

  /// The newest registration of that kind and name that the calling thread has made; null when it has none.
  std::shared_ptr<Registration> find_own(Registration::Kind kind, std::string_view name);

 private:
  Deadline leave_by_ = Deadline::never();
};

}  // namespace qvx::css
