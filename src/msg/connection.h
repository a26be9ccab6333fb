#pragma once

#include <sys/types.h>

#include <array>
#include <deque>
#include <map>
#include <memory>
#include <optional>
#include <string>

#include "msg/block.h"
#include "msg/inbound.h"
#include "qvx/clsc_send.h"

namespace qvx {

class Authenticator;
class Connection;

/// A message on its way out that the caller doesn't wait for.
struct SendRequest {
  enum State : uint32_t { fresh = 0, started = 1, complete = 2 };

  std::weak_ptr<Handle> handle;
  char* message;
  uint32_t length;
  uint32_t written = 0;
  State state = fresh;
  uint32_t status = CLSC_DONE;
  Deadline deadline = Deadline::never();
  clscsendrqh* number = nullptr;  ///< what the caller holds
};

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
  bool is_posted = false;

  /// Its node of the block's list of eventful handles, here while it is not there.
  std::list<Handle*> seat{this};
  const std::list<Handle*>::iterator place = seat.begin();
  bool is_listed() const { return seat.empty(); }

  /// Lets the caller use it.
  void open();

  uint32_t sequence = 0;  ///< of the last message sent
  uint32_t taken = 0;     ///< how often the caller took something
  std::deque<Frame> messages;
  std::deque<std::shared_ptr<SendRequest>> completed;  ///< not collected yet
  std::vector<clscsendrqh*> requests;  ///< all that the caller did not free; they end with the handle
};

/// A stream with its handles, or a listener. Everything is guarded by the block's lock, but for `inbound`,
/// which belongs to the thread in the kernel, and a message that is being written.
class Connection : public std::enable_shared_from_this<Connection> {
 public:
  enum class Kind { listener, outgoing, answered };

  Connection(std::shared_ptr<Block> block, Kind kind, uint32_t flags, void* user_pointer);
  ~Connection();

  const std::shared_ptr<Block> block;
  const Kind kind;
  const uint32_t created;  ///< tick; sent as the connection's stamp
  uint64_t number = 0;     ///< in the block; 0 when it is not (or no more) there
  uint32_t flags;          ///< CLSC_CON_...
  void* user_pointer;      ///< for handles that are made without one
  Stream stream;
  Inbound inbound;

  // What became of it.
  bool is_connecting = false;  ///< the kernel has not finished yet
  int connect_error = 0;       ///< errno, when it told a failure later
  bool is_introduced = false;  ///< the peer's connect message has come
  bool marks_first = false;    ///< the peer does as CLSC_CON_MARK_FIRST says, so this side does too
  bool is_usable = false;      ///< bytes can flow
  bool is_open = false;        ///< the caller has it
  bool is_quiesced = false;
  bool is_reported = false;                            ///< the end of an asynchronous connect was told
  uint32_t status = CLSC_DONE;                         ///< why it ended
  Deadline introduction_deadline = Deadline::never();  ///< of an answered connection
  uint32_t peer_stamp = 0;
  std::array<uint8_t, 4> peer_version{};
  std::optional<uid_t> peer_user;  ///< as the kernel said when the connection was new

  std::map<uint16_t, std::shared_ptr<Handle>> handles;

  /// A new handle with a number for callers; id 0 takes the next free one. Null when there is none.
  std::shared_ptr<Handle> add_handle(uint16_t id, void* user_pointer);
  std::shared_ptr<Handle> primary() const;

  /// Starts to watch the stream.
  void attach(Stream new_stream);

  /// Takes a receiver's buffer back, whatever it holds.
  void take_back(Landing& landing);

  /// The connection takes traffic: sends the connect message.
  void introduce();

  /// Ends the connection for everybody who uses it. `new_status` is what they will hear.
  void fail(uint32_t new_status);

  /// Ends the stream, with a disconnect message if the peer should hear it, and takes the connection out of
  /// the block.
  void close();

  // Called by the thread in the kernel.
  void serve(Lock& lock, const Poller::Event& event, std::vector<char>& buffer, Landing* landing);
  void expire(Lock& lock);

  // Writing. One thread at a time writes, without the lock.
  const Handle* writer = nullptr;  ///< whose message it is
  bool has_room = true;
  std::deque<std::shared_ptr<SendRequest>> outgoing;

  /// Fills the header of a handle's next message. It counts once the first byte is out: the peer must see the
  /// handle's first message marked as such, also after one that was given up.
  void number_message(const Handle& handle, char* message) const;

  /// Writes what waits in `outgoing`, as far as there is room.
  void flush(Lock& lock);

  /// Writes the rest of a message with the lock given back, as far as there is room. Says what stopped it: 0
  /// when all is written, or errno.
  int write(Lock& lock, Handle& handle, char* message, uint32_t length, uint32_t& written);

  /// Completes a request and hands it to its handle.
  void complete(const std::shared_ptr<SendRequest>& request, uint32_t with_status);
  uint32_t send_failed(int error);

  // Listeners. What peers may send is in `inbound`.
  bool (*trusts)(uid_t user) = nullptr;  ///< null: everybody. Asked without the lock
  uint32_t longest_of_strangers = kLongestMessage;
  uint32_t introduction_seconds = 0;                  ///< limit for new peers to introduce themselves
  std::deque<std::shared_ptr<Handle>> strangers;      ///< of peers who did not do so yet
  std::deque<std::shared_ptr<Handle>> pending;        ///< for clscanswer
  std::deque<std::shared_ptr<Handle>> authenticated;  ///< for clscauthcheck
  std::shared_ptr<Authenticator> authenticator;       ///< of a listener that authenticates in the background
  std::weak_ptr<Connection> listener;                 ///< of an answered connection

  // The outcome of a background authentication.
  bool is_authenticated = false;  ///< it has ended, whatever the outcome
  uint32_t authentication_status = CLSC_DONE;
  uint32_t peer_verdict = 0;
  std::string peer_name;

  /// The caller got the connection: it and its handles can be used.
  void open();

  bool is_muted = false;

  /// Tells the poller what is wanted now; the connection fails when the kernel cannot watch it.
  void update_interest();

 private:
  void work(Lock& lock, const Poller::Event& event, std::vector<char>& buffer, Landing* landing);
  void watch();
  void accept(Lock& lock);
  void greet(Lock& lock, Stream incoming, std::optional<uid_t> user, bool is_trusted);
  void finish_connect();
  void read(Lock& lock, std::vector<char>& buffer, Landing* landing);
  void deliver(Frame frame);
  void welcome(const clscmsghdr& message);
  void receive_failed(const Stream::Moved& moved);
  bool may_land(const Landing& landing) const;
  bool is_flooded() const;

  uint16_t last_id_ = 0;
  size_t unread_ = 0;  ///< bytes that wait for a caller who does not have the connection yet
  bool watches_reading_ = false, watches_writing_ = false;
  Deadline paused_ = Deadline::never();  ///< a listener that cannot accept
};

/// The account that holds the other end of a new stream, if the kernel knows.
std::optional<uid_t> user_at_the_other_end(const Stream& stream);

/// Puts a handle on the list of those that select looks at, and wakes who waits.
void notice(Handle& handle);

/// Takes it off that list.
void forget(Handle& handle);

/// Ends a handle that was given up and has nothing left to collect.
void end_if_collected(Handle& handle);

/// Gives up a handle and, with the last one, its connection. What the caller did not collect yet stays.
void disconnect(Lock& lock, const std::shared_ptr<Handle>& handle);

/// Stops traffic on one handle.
void quiesce(Handle& handle);

/// What callers hold of handles and requests.
HandleTable<clsccon, Handle>& handles();
HandleTable<clscsendrqh, SendRequest>& send_requests();

}  // namespace qvx
