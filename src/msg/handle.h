#pragma once

#include <deque>
#include <list>
#include <memory>
#include <string>
#include <vector>

#include "msg/block.h"
#include "msg/frame.h"
#include "qvx/clsc_send.h"

namespace qvx {

class Connection;
class Listener;

/// A message on its way out that the caller doesn't wait for.
struct SendRequest {
  enum State : uint32_t { fresh = 0, started = 1, complete = 2 };

  std::weak_ptr<Handle> handle;
  std::string own;  ///< bytes of the layer itself, which no handle waits for
  char* message;
  uint32_t length;
  uint32_t written = 0;
  State state = fresh;
  uint32_t status = CLSC_DONE;
  Deadline deadline = Deadline::never();
  clscsendrqh* number = nullptr;  ///< what the caller holds
  void* user_pointer = nullptr;   ///< of its handle, which has ended
};

/// Requests go from one queue to the next without new memory: a message that has begun must go on.
using SendQueue = std::list<std::shared_ptr<SendRequest>>;

inline SendQueue take_out(SendQueue& queue, SendQueue::iterator request) {
  SendQueue taken;
  taken.splice(taken.end(), queue, request);
  return taken;
}

/// A numbered channel on a connection: what callers hold. Everything is guarded by the block's lock.
struct Handle : std::enable_shared_from_this<Handle> {
  Handle(std::shared_ptr<Connection> connection, uint16_t id, void* user_pointer)
      : connection(std::move(connection)), id(id), user_pointer(user_pointer) {}
  ~Handle();

  const std::shared_ptr<Connection> connection;
  const uint16_t id;
  void* user_pointer;
  clsccon* number = nullptr;

  bool is_active = false;    ///< traffic is possible
  bool is_open = false;      ///< the caller may use it
  bool is_closing = false;   ///< given up by the caller
  bool is_given_up = false;  ///< that has ended: only requests to collect keep it
  bool is_quiesced = false;  ///< no new traffic
  uint32_t posts = 0;        ///< by clscpostcon; each ends one wait

  /// Its node of the block's list of eventful handles, here while it is not there.
  std::list<Handle*> seat{this};
  const std::list<Handle*>::iterator place = seat.begin();
  bool is_listed() const { return seat.empty(); }

  /// The queue of its listener in which it waits for the server, and its place there.
  std::list<std::shared_ptr<Handle>>* queue = nullptr;
  std::list<std::shared_ptr<Handle>>::iterator place_in_queue;

  /// Lets the caller use it.
  void open();

  uint32_t sequence = 0;  ///< of the last message sent
  uint32_t taken = 0;     ///< how often the caller took something

  /// The events, a bit for each, that callbacks were told of without taking anything.
  struct {
    uint32_t events = 0, taken = 0;  ///< since this was `taken`
  } left;

  std::deque<Frame> messages;
  SendQueue completed;                 ///< not collected yet
  std::vector<clscsendrqh*> requests;  ///< all that the caller did not free; they end with the handle
};

/// Whether somebody has the handle's connection already. Its number doesn't tell: a peer may open handle 1
/// anew.
bool is_further(const Handle& handle);

/// Puts a handle on the list of those that select looks at, and wakes who waits.
void notice(Handle& handle);

/// Takes it off that list.
void forget(Handle& handle);

/// Ends a handle that was given up and has nothing left to collect.
void end_if_collected(Handle& handle);

/// Ends a handle that no caller has.
void turn_away(Handle& handle);

/// Gives up a handle and, with the last one, its connection. What the caller did not collect yet stays.
void disconnect(Lock& lock, const std::shared_ptr<Handle>& handle);

/// Stops traffic on one handle.
void quiesce(Handle& handle);

/// What callers hold of handles and requests.
HandleTable<clsccon, Handle>& handles();
HandleTable<clscsendrqh, SendRequest>& send_requests();

}  // namespace qvx
