#include <algorithm>
#include <array>
#include <bit>
#include <memory_resource>
#include <new>

#include "msg/listener.h"
#include "msg/trace.h"
#include "qvx/clsc_select.h"

using namespace qvx;

namespace {

constexpr uint32_t bit(uint32_t event) { return 1u << event; }

/// What there is to tell of a connection's handle, one bit for each event.
uint32_t events_of(const Handle& handle) {
  const Connection& connection = *handle.connection;
  const bool is_going_on = !handle.is_closing && !handle.is_quiesced;
  if (is_going_on && connection.flags & CLSC_CON_ASYNC_CONNECT && !connection.is_reported) {
    const bool has_end = connection.is_introduced || connection.has_ended();
    return has_end ? bit(CLSC_EVENT_CONNECTED) : 0;
  }
  if (connection.authentication && !connection.authentication->is_collected)
    return handle.id == 1 && !handle.is_closing ? bit(CLSC_EVENT_AUTHENTICATED) : 0;
  const uint32_t sent = handle.completed.empty() ? 0 : bit(CLSC_EVENT_SENT);
  if (!handle.is_open || handle.is_quiesced) return sent;
  const bool has_end = handle.is_active && !connection.is_usable();
  return has_end || !handle.messages.empty() ? sent | bit(CLSC_EVENT_MESSAGE) : sent;
}

/// The same of what waits for clscanswer.
uint32_t events_of_pending(const Handle& entry) {
  return bit(is_further(entry) ? CLSC_EVENT_SHARED : CLSC_EVENT_CONNECTION);
}

bool has_event(const Handle& handle) {
  if (handle.connection->kind != Connection::Kind::listener) return events_of(handle) != 0;
  return !handle.is_closing && !static_cast<const Listener&>(*handle.connection).pending().empty();
}

/// Those that are visited next. A few need no memory: also without it they must hear what has come for them.
struct Visits {
  static constexpr size_t kFew = 32;

  Visits() { handles.reserve(kFew); }
  Visits(const Visits&) = delete;

  alignas(std::shared_ptr<Handle>) std::array<std::byte, kFew * sizeof(std::shared_ptr<Handle>)> place;
  std::pmr::monotonic_buffer_resource memory{place.data(), place.size()};
  std::pmr::vector<std::shared_ptr<Handle>> handles{&memory};
};

/// Serves everybody once before it serves anybody twice.
class Pass {
 public:
  Pass(Lock& lock, Block& block, clscugblm* number, clscselectfn callback, bool one_each)
      : lock_(lock), block_(block), number_(number), callback_(callback), one_each_(one_each) {}

  /// Tells what there is, and again for each message that waits by now: what peers send meanwhile is no
  /// reason to stay. Ends earlier, but not before everybody was served, when it `is_over`. Says whether there
  /// was an event.
  template <class Over>
  bool run(const Over& is_over) {
    Visits next;
    Handles& visited = next.handles;
    find_events(visited);
    if (!callback_ || visited.empty()) return !visited.empty();
    for (size_t rounds = one_each_ ? 1 : most_events(visited); !visited.empty(); find_events(visited)) {
      told_any_ = false;
      for (const auto& handle : visited) {
        if (const auto listener = listener_of(*handle)) {
          visit_listener(*handle, *listener);
        } else if (const uint32_t event = next_event(*handle, events_of(*handle))) {
          tell_own(*handle, event);
        }
      }
      is_first_round_ = false;
      if (--rounds == 0 || !told_any_ || is_over()) break;
      look_at_network();
    }
    return true;
  }

 private:
  using Handles = decltype(Visits::handles);

  void find_events(Handles& found) const {
    found.clear();
    if (block_.is_ending()) return;  // its handles go with it, wherever they are listed
    for (auto next = block_.eventful.begin(); next != block_.eventful.end();) {
      Handle& handle = **next++;
      if (has_event(handle)) {
        found.push_back(handle.shared_from_this());
      } else {
        forget(handle);
      }
    }
  }

  static size_t most_events(const Handles& handles) {
    constexpr size_t kBeginningAndEnd = 2;
    size_t most = 0;
    for (const auto& handle : handles)
      most = std::max(most, handle->messages.size() + handle->completed.size());
    return most + kBeginningAndEnd;
  }

  /// The next of these events that its callback hasn't left yet, 0 when there is none. What one select leaves
  /// is for the next one.
  uint32_t next_event(Handle& handle, uint32_t events) const {
    if (handle.left.taken != handle.taken) handle.left = {0, handle.taken};
    if (is_first_round_ && (events & ~handle.left.events) == 0) handle.left.events = 0;
    events &= ~handle.left.events;
    return events == 0 ? 0 : std::bit_width(events) - 1;
  }

  void tell(Handle& handle, uint32_t event, void* user_pointer) {
    told_any_ = true;
    const Unlocked unlocked(lock_);
    callback_(handle.number, event, number_, user_pointer);
  }

  void tell_own(Handle& handle, uint32_t event) {
    if (event == CLSC_EVENT_CONNECTED) handle.connection->is_reported = true;
    tell(handle, event, handle.user_pointer);
    if (handle.left.taken == handle.taken) handle.left.events |= bit(event);
  }

  void visit_listener(Handle& listening, const Listener& listener) {
    Visits next;
    next.handles.assign(listener.pending().begin(), listener.pending().end());
    for (const auto& entry : next.handles) {
      // Callbacks may have taken the entry, or closed the listener.
      if (listening.is_closing || entry->queue != &listener.pending()) continue;
      const uint32_t event = next_event(*entry, events_of_pending(*entry));
      if (event == 0) continue;
      const Listener::Told told(listener, *entry);
      tell(listening, event, told.is_new() ? listening.user_pointer : entry->connection->user_pointer);
      entry->left.events |= bit(event);
    }
  }

  /// In a block without a thread nobody else does.
  void look_at_network() {
    constexpr auto kPause = std::chrono::milliseconds(1);
    if (block_.is_threaded() || Clock::now() - last_look_ < kPause) return;
    block_.look(lock_);
    last_look_ = Clock::now();
  }

  Lock& lock_;
  Block& block_;
  clscugblm* number_;
  clscselectfn callback_;
  const bool one_each_;
  bool is_first_round_ = true, told_any_ = false;
  Clock::time_point last_look_ = Clock::now();
};

Deadline select_deadline(const Block& block, uint32_t limit, bool blocks) {
  constexpr uint32_t kNothingToWaitFor = 3;
  if (blocks && (limit == 0 || !block.is_threaded())) return Deadline::never();
  const bool is_empty = block.is_threaded() && !block.has_connections();
  return Deadline::after(std::chrono::milliseconds(is_empty ? kNothingToWaitFor : limit));
}

}  // namespace

uint32_t clscselect(clscugblm* number, clscselectfn callback, uint32_t limit, uint32_t, uint32_t flags) try {
  const auto block = blocks().find(number);
  if (!block) return CLSC_BAD_ARGUMENT;
  Lock lock = block->lock();
  const auto has_events = [&] {
    const auto& eventful = block->eventful;
    return !block->is_ending() && std::any_of(eventful.begin(), eventful.end(),
                                              [](const Handle* handle) { return has_event(*handle); });
  };
  const bool had_connections = block->has_connections();
  if (!block->is_threaded() && !had_connections && !has_events()) {
    MSG_TRACE(0, "clscselect: (%p) No active connections\n", static_cast<void*>(number));
    return CLSC_BAD_ARGUMENT;
  }
  block->use();
  const bool only_asks = block->is_threaded() && !callback;
  if (only_asks) limit = 0;
  const bool blocks = flags & CLSC_SELECT_BLOCK && !only_asks;
  const Deadline deadline = select_deadline(*block, limit, blocks);
  // In a threaded block a post is for those who wait.
  const bool heeds_posts = !block->is_threaded() || blocks || limit > 0;
  const auto is_posted = [&] { return heeds_posts && block->posts > 0; };
  const auto lost_all = [&] { return had_connections && !block->has_connections(); };
  const auto is_over = [&] { return is_posted() || block->is_ending() || (limit > 0 && deadline.passed()); };
  const auto report_post = [&] {
    --block->posts;
    block->is_post_due = false;
    return CLSC_NO_EVENT;
  };
  Pass pass(lock, *block, number, callback, flags & CLSC_SELECT_ONE);
  // Events that nobody takes must not keep the network from being read.
  if (!block->is_threaded() && (is_posted() || has_events())) block->look(lock);
  if (is_posted() && block->is_post_due) return report_post();
  for (;;) {
    const bool in_time = block->wait(
        lock, deadline, [&] { return is_posted() || block->is_ending() || lost_all() || has_events(); });
    if (pass.run(is_over)) {
      block->is_post_due |= is_posted();
      return CLSC_DONE;
    }
    if (is_posted()) return report_post();
    if (block->is_ending()) return CLSC_NO_EVENT;
    if (lost_all() && !block->is_threaded()) return CLSC_BAD_ARGUMENT;
    if (!in_time || lost_all()) return limit > 0 ? CLSC_TIMEOUT : CLSC_NO_EVENT;
  }
} catch (const std::bad_alloc&) {
  return CLSC_MEMORY;
}

uint32_t clscpost(clscugblm* number) {
  const auto block = blocks().find(number);
  if (!block) return CLSC_BAD_ARGUMENT;
  const Lock lock = block->lock();
  block->add_post(block->posts);
  block->changed();
  return CLSC_DONE;
}

uint32_t clscpostcon(clsccon* connection) {
  const auto handle = handles().find(connection);
  if (!handle) return CLSC_BAD_ARGUMENT;
  Block& block = *handle->connection->block;
  if (!block.is_in_threaded_context()) {
    MSG_TRACE(0, "clscpostcon: Operation not supported, CLSC not initialized as threaded\n");
    return CLSC_BAD_ARGUMENT;
  }
  const Lock lock = block.lock();
  block.add_post(handle->posts);
  block.changed();
  return CLSC_DONE;
}

/// Whoever forks after this has the whole connection in both processes: no thread is still reading there.
uint32_t clscmute(clsccon* number, int mute) try {
  const auto handle = handles().find(number);
  if (!handle) return CLSC_BAD_ARGUMENT;
  Connection& connection = *handle->connection;
  Lock lock = connection.block->lock();
  connection.is_muted = mute != 0;
  connection.update_interest();
  const auto is_silent = [&] { return !connection.is_muted || !connection.is_being_read(); };
  if (!is_silent()) connection.block->wait(lock, Deadline::never(), is_silent);
  return CLSC_DONE;
} catch (const std::bad_alloc&) {
  return CLSC_MEMORY;
}
