#include <algorithm>
#include <new>

#include "msg/listener.h"
#include "msg/trace.h"
#include "qvx/clsc_select.h"

using namespace qvx;

namespace {

/// The event of a connection's handle, 0 when there is none.
uint32_t event_of(const Handle& handle) {
  const Connection& connection = *handle.connection;
  const bool is_going_on = !handle.is_closing && !handle.is_quiesced;
  if (is_going_on && connection.flags & CLSC_CON_ASYNC_CONNECT && !connection.is_reported) {
    const bool has_end = connection.is_introduced || connection.has_ended();
    return has_end ? CLSC_EVENT_CONNECTED : 0;
  }
  if (connection.authentication && !connection.authentication->is_collected)
    return handle.id == 1 && !handle.is_closing ? CLSC_EVENT_AUTHENTICATED : 0;
  if (!handle.completed.empty()) return CLSC_EVENT_SENT;
  if (!handle.is_open || handle.is_quiesced) return 0;
  return !handle.messages.empty() || (handle.is_active && !connection.is_usable()) ? CLSC_EVENT_MESSAGE : 0;
}

bool has_event(const Handle& handle) {
  if (handle.connection->kind != Connection::Kind::listener) return event_of(handle) != 0;
  const auto& listener = static_cast<const Listener&>(*handle.connection);
  return !handle.is_closing && !listener.pending().empty();
}

/// One visit to all handles that have events.
class Pass {
 public:
  Pass(Lock& lock, Block& block, clscugblm* number, clscselectfn callback, bool one_each)
      : lock_(lock), block_(block), number_(number), callback_(callback), one_each_(one_each) {}

  /// Whether there was an event.
  bool run() {
    std::vector<std::shared_ptr<Handle>> visited;
    for (auto next = block_.eventful.begin(); next != block_.eventful.end();) {
      Handle& handle = **next++;
      if (has_event(handle)) {
        visited.push_back(handle.shared_from_this());
      } else {
        forget(handle);
      }
    }
    if (!callback_) return !visited.empty();
    for (const auto& handle : visited) {
      if (const auto listener = listener_of(*handle)) {
        visit_listener(*handle, *listener);
      } else {
        visit(*handle);
      }
    }
    return !visited.empty();
  }

 private:
  void tell(Handle& handle, uint32_t event, void* user_pointer) {
    const Unlocked unlocked(lock_);
    callback_(handle.number, event, number_, user_pointer);
  }

  /// A handle whose callback took nothing is left for the next select.
  void visit(Handle& handle) {
    for (uint32_t event; (event = event_of(handle)) != 0;) {
      const uint32_t taken = handle.taken;
      if (event == CLSC_EVENT_CONNECTED) report_connect(handle);
      tell(handle, event, handle.user_pointer);
      if (one_each_ || (handle.taken == taken && event != CLSC_EVENT_CONNECTED)) return;
    }
  }

  static void report_connect(Handle& handle) {
    handle.connection->is_reported = true;
    if (!(handle.connection->flags & CLSC_CON_AUTHENTICATE)) handle.connection->open();
  }

  void visit_listener(Handle& listening, const Listener& listener) {
    for (const auto& entry : Listener::Queue(listener.pending())) {
      // Callbacks may have taken the entry, or closed the listener.
      if (listening.is_closing || entry->queue != &listener.pending()) continue;
      const Listener::Told told(listener, *entry);
      tell(listening, told.is_new() ? CLSC_EVENT_CONNECTION : CLSC_EVENT_SHARED,
           told.is_new() ? listening.user_pointer : entry->connection->user_pointer);
    }
  }

  Lock& lock_;
  Block& block_;
  clscugblm* number_;
  clscselectfn callback_;
  const bool one_each_;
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
  if (!block->is_threaded() && !block->has_connections()) {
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
  const auto has_end = [&] {
    const auto& eventful = block->eventful;
    return (heeds_posts && block->posted) || block->is_ending() ||
           std::any_of(eventful.begin(), eventful.end(),
                       [](const Handle* handle) { return has_event(*handle); });
  };
  Pass pass(lock, *block, number, callback, flags & CLSC_SELECT_ONE);
  // Events that nobody takes must not keep the network from being read.
  if (!block->is_threaded() && has_end()) {
    block->wait(lock, Deadline::after(std::chrono::milliseconds(0)), [] { return false; });
  }
  for (;;) {
    const bool in_time = block->wait(lock, deadline, has_end);
    const bool was_posted = heeds_posts && std::exchange(block->posted, false);
    if (pass.run()) return CLSC_DONE;
    if (was_posted || block->is_ending()) return CLSC_NO_EVENT;
    if (!in_time) return limit > 0 ? CLSC_TIMEOUT : CLSC_NO_EVENT;
  }
} catch (const std::bad_alloc&) {
  return CLSC_MEMORY;
}

uint32_t clscpost(clscugblm* number) {
  const auto block = blocks().find(number);
  if (!block) return CLSC_BAD_ARGUMENT;
  const Lock lock = block->lock();
  block->posted = true;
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
  handle->is_posted = true;
  block.changed();
  return CLSC_DONE;
}

uint32_t clscmute(clsccon* connection, int mute) {
  const auto handle = handles().find(connection);
  if (!handle) return CLSC_BAD_ARGUMENT;
  const Lock lock = handle->connection->block->lock();
  handle->connection->is_muted = mute != 0;
  handle->connection->update_interest();
  return CLSC_DONE;
}
