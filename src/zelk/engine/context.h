#pragma once

#include <condition_variable>
#include <functional>
#include <list>
#include <map>
#include <thread>

#include "platform/waiting_room.h"
#include "zelk/core/settings.h"
#include "zelk/engine/request.h"

namespace qvx::zelk {

/// The time limit of a call: milliseconds, or UINT32_MAX for none.
inline Deadline deadline_after(uint32_t limit) {
  return limit == UINT32_MAX ? Deadline::never() : Deadline::after(std::chrono::milliseconds(limit));
}

/// Owns all other objects of one client. Its plain lock, that of the waiting room, guards what several
/// objects share; nothing is called with it held.
class Context final : public ModuleObject, private WaitingRoom {
 public:
  static constexpr const char* kName = "zelkContext";

  enum Flag : uint32_t {
    kChecksThreads = 0x1,
    kThreadSafe = 0x2,

    // One way to wait serves all. Which one was asked for is kept for dumps; with the last one nobody may
    // wait.
    kOrdinaryWaits = 0x10,
    kReadyListWaits = 0x20,
    kOtherWaits = 0x40,
    kNoWaits = 0x80,
  };

  /// Flag of `make`, beside those that callers have: the context is no place to wait.
  static constexpr uint32_t kWithoutWaits = 0x10000000;

  /// `first`: the library's own context; null for that one itself.
  static std::shared_ptr<Context> make(Work& work, const Site& site, const Settings& settings,
                                       const Context* first, uint32_t creation_flags);
  Context(Work& work, const Site& site, const Settings& settings, std::shared_ptr<LibraryContext> library);
  ~Context() override;

  const ObjectKind& kind() const override;
  std::string text() const override;
  void dump(Work& work, uint32_t dump_flags) override;

  Lock guard() const { return const_cast<Context*>(this)->WaitingRoom::lock(); }

  /// Taking the lock gives a forked process a poller of its own.
  Poller& poller() {
    const Lock guard = this->guard();
    return WaitingRoom::poller();
  }

  /// Waits for `ready` with the plain lock, which is given back meanwhile. False when the deadline passed
  /// first. `reader`: what comes for nobody else is left to him.
  template <class Ready>
  bool wait(Lock& lock, Deadline deadline, const Ready& ready, Reader* reader = nullptr) {
    struct Count {
      explicit Count(uint32_t& count) : count(count) { ++count; }
      ~Count() { --count; }
      uint32_t& count;
    } const counted(waiting_);
    return WaitingRoom::wait(lock, deadline, ready, reader);
  }

  using WaitingRoom::add_post;

  /// For who finds something to report at once, and so need not wait: has him look at the network as well,
  /// but so rarely that it costs nothing.
  void look_at_times(Lock& lock);

  std::shared_ptr<Context> shared() { return std::static_pointer_cast<Context>(shared_from_this()); }

  /// After a change of what endpoints have to report, with the plain lock held. The thread that serves the
  /// network wakes the others once, at the end.
  void tell_waiters();

  /// Whether this thread works on what the network has reported, to any context.
  static bool is_served_here();

  /// Has the endpoint do something at that time, when it still exists.
  void remind(const Endpoint& endpoint, Deadline deadline, Action action);

  /// Has the endpoint look again soon what there is to do: memory or descriptors were short. Needs none.
  void retry_later(Endpoint& endpoint) noexcept;

  /// Sends that the network hasn't taken must go on while nobody waits. `is_awaited`: somebody is about to.
  void set_unsent(bool has_unsent, bool is_awaited = false);

  /// Somebody who was about to wait for a send gives up.
  void leave_unsent();

  /// Counts a thread into a context that checks who is inside; refused when it belongs to another thread.
  void enter_thread(const Work& work, bool is_post);
  void leave_thread(bool is_post);

  /// For texts.
  struct Counts {
    uint32_t objects, waiting, threads;
  };
  Counts counts() const;

  /// The library's first context is no place to wait.
  void check_waits(const Work& work) const;

  /// The newest first.
  std::vector<std::shared_ptr<Object>> objects();

  /// Lets contexts be made, or no more.
  static void allow_new(bool is_allowed);

  /// For the only thread of a forked process: its parent's contexts don't count here.
  static void leave_all_to_parent();

  /// Ends all contexts, `first` after those that came later, and waits until everybody has left them.
  static void end_all(Work& work, Context& first, const std::function<void()>& each_second);

  const std::shared_ptr<LibraryContext> library;  ///< its trace settings
  std::atomic<uint32_t> context_flags{0};
  std::atomic<uint64_t> ha_group{0};  ///< its endpoints in the high-availability layer; 0: there is none
  std::atomic<uint32_t> wait_num, wait_growth;
  const uint32_t most_packet_infos;

 private:
  friend class Object;
  friend class Errands;

  struct Reminder {
    uint64_t endpoint;
    Deadline deadline;
    std::list<Action> action;  ///< one, so that it can be entrusted without memory
  };

  bool end(Work& work, uint32_t destroy_flags) override;
  void enter(const Work& work, Object& object);
  void leave(Object& object);
  void insert(std::list<Reminder>& reminder) noexcept;
  std::shared_ptr<Object> object_before(uint64_t id, int stage);

  void serve(Lock& lock, std::span<const Poller::Event> events, void* own) override;
  void expire(Lock& lock) override;
  void vacant() override;
  void forget_threads() noexcept override;
  void call_sender();
  void wake_sender();
  void send_on();

  // Guarded by the plain lock.
  std::map<uint64_t, Object*> objects_;
  Deadline next_look_ = Deadline::after({});
  std::list<Reminder> reminders_;  ///< the next one first
  bool has_retries_ = false;
  uint32_t waiting_ = 0;  ///< callers
  uint32_t unsent_ = 0;   ///< endpoints with unsent data
  bool has_sender_ = false, sender_rests_ = false;
  std::condition_variable sender_wake_;
  int threads_inside_ = 0;
  pid_t thread_inside_ = 0;
};

}  // namespace qvx::zelk
