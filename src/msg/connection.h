#pragma once

#include <sys/types.h>

#include <array>
#include <exception>
#include <map>
#include <optional>
#include <string>
#include <string_view>

#include "msg/handle.h"
#include "msg/inbound.h"
#include "platform/account_lookup.h"
#include "platform/guest.h"
#include "platform/unread.h"

namespace qvx {

/// How the accounts of an answered connection were proved.
struct Authenticated {
  uint32_t status = CLSC_FAILED;  ///< 0 when both sides accept each other
  uint32_t verdict = 0;           ///< what the peer said of this side
  std::string user;               ///< the peer's account; empty when it wasn't asked for
  bool is_collected = false;      ///< the caller knows; until then event 4 tells him
};

/// A stream with its handles. Everything is guarded by the block's lock, but for `inbound`, which belongs to
/// the thread in the kernel, and a message that is being written.
class Connection : public std::enable_shared_from_this<Connection> {
 public:
  enum class Kind { listener, outgoing, answered };

  /// The way of its stream. It only goes on; `status` tells why it ended.
  enum class Stage { made, connecting, usable, ended };

  Connection(std::shared_ptr<Block> block, Kind kind, uint32_t flags, void* user_pointer);
  virtual ~Connection();

  const std::shared_ptr<Block> block;
  const Kind kind;
  const uint32_t created;                 ///< tick; sent as the connection's stamp
  const uint32_t process = fork_depth();  ///< that made it
  uint64_t number = 0;                    ///< in the block; 0 when it is not (or no more) there
  uint32_t flags;                         ///< CLSC_CON_...
  void* user_pointer;                     ///< for handles that are made without one
  Stream stream;
  Inbound inbound;

  Stage stage = Stage::made;
  uint32_t status = CLSC_DONE;
  int connect_error = 0;  ///< errno, when the kernel told a failure later
  bool is_usable() const { return stage == Stage::usable; }
  bool has_ended() const { return stage == Stage::ended; }

  bool is_open = false;      ///< the caller has it
  bool is_reported = false;  ///< the end of an asynchronous connect was told
  bool is_quiesced = false, is_muted = false;

  // What the peer told of itself, and the kernel of it.
  bool is_introduced = false;  ///< its connect message has come, also when the stream has ended since
  bool marks_first = false;    ///< it does as CLSC_CON_MARK_FIRST says, so this side does too
  uint32_t peer_stamp = 0;
  std::array<uint8_t, 4> peer_version{};
  std::optional<uid_t> peer_user;     ///< when the connection was new
  std::optional<AccountLookup> peer;  ///< for a listener that `knows_accounts`
  bool awaits_account = false;        ///< nothing is read until `peer` is known

  // Of an answered connection.
  std::weak_ptr<Listener> listener;
  Guest guest;
  Deadline introduction_deadline = Deadline::never();
  std::chrono::seconds message_limit{0};        ///< for the peer to end a message that it began; 0 is none
  uint32_t most_handles = UINT16_MAX;           ///< the peer that opens more is disconnected
  std::optional<Authenticated> authentication;  ///< when that has ended

  std::map<uint16_t, std::shared_ptr<Handle>> handles;

  /// A new handle with a number for callers; id 0 takes the next free one. Null when there is none.
  std::shared_ptr<Handle> add_handle(uint16_t id, void* user_pointer);
  std::shared_ptr<Handle> primary() const;

  /// Starts to watch the stream.
  void attach(Stream new_stream);

  /// Takes a receiver's buffer back, whatever it holds.
  void take_back(Landing& landing);

  // All messages that wait for a caller come and go here: a peer may not fill a server's memory.
  Unread unread;
  void keep(Handle& handle, Frame message);
  Frame take_first(Handle& handle);

  /// The connection takes traffic: sends the connect message.
  void introduce();

  /// The caller got the connection: it and its handles can be used.
  void open();

  /// Ends the connection for everybody who uses it. `new_status` is what they will hear.
  void fail(uint32_t new_status);

  /// Ends the stream, with a disconnect message if the peer should hear it, and takes the connection out of
  /// the block.
  void close();

  /// Traces what the peer did wrong. Anybody may connect to a listener, so what its peers do is counted and
  /// leaves room in the log. Says whether there is a line.
  bool complain(const char* format, ...) const noexcept QVX_PRINTF(2, 3);

  /// Tells the poller what is wanted now; the connection fails when the kernel cannot watch it.
  void update_interest();

  // Called by the thread in the kernel.
  void serve(Lock& lock, const Poller::Event& event, std::vector<char>& buffer, Landing* landing);
  virtual void expire(Lock& lock);

  /// To be called before anything is done with the connection but ending it. Until then a forked process
  /// leaves its parent's alone: the parent may go on with them.
  void use() {
    if (!is_in_use()) [[unlikely]]
      take_over();
  }
  bool is_in_use() const { return used_in_ == fork_depth(); }

  /// Whether a thread uses the stream without the lock.
  bool is_being_read() const { return is_reading_; }
  bool is_at_work() const { return is_in_use() && (writer || is_reading_); }

  /// For a forked process, when its parent's block is used for the first time. What the parent was sending
  /// then is the parent's, and where a thread was reading, nobody knows how to go on: such a connection has
  /// ended here.
  virtual void begin_anew();

  // Writing. One thread at a time writes, without the lock.
  std::optional<const Handle*> writer;      ///< whose message it is; null for the layer's own
  uint32_t waiting_senders = 0, turns = 0;  ///< of threads that send and wait for the end
  bool has_room = true;
  SendQueue outgoing;

  /// Fills the header of a handle's next message. It counts once the first byte is out: the peer must see the
  /// handle's first message marked as such, also after one that was given up.
  void number_message(const Handle& handle, char* message) const;

  /// Writes what waits in `outgoing`, as far as there is room.
  void flush(Lock& lock);

  /// Writes the rest of a message with the lock given back, as far as there is room. Says what stopped it: 0
  /// when all is written, or errno.
  int write(Lock& lock, Handle* handle, char* message, uint32_t length, uint32_t& written);

  /// A handle is given up while its message goes out. Without the rest the peer would find no further
  /// message, so for the sake of the other handles the layer sends a copy of it.
  void take_over_rest(std::string_view rest);

  /// Completes a request that was taken out of its queue, and hands it to its handle.
  void complete(SendQueue taken, uint32_t with_status);

  /// The status of a send that failed with errno. A connection that the peer has closed goes on for its
  /// reader.
  uint32_t send_failed(int error);

 protected:
  virtual void work(Lock& lock, const Poller::Event& event, std::vector<char>& buffer, Landing* landing);
  virtual bool wants_reading();

  /// Begins to serve a connection of the parent's.
  virtual void resume();

  /// The machine refuses what it takes to serve the connection.
  virtual void lack(const std::exception&) { fail(CLSC_NETWORK); }

 private:
  /// Gives the lock back while the stream is read: the descriptor stays.
  class Reading {
   public:
    Reading(Connection& connection, Lock& lock) : connection_(connection), lock_(lock) {
      connection.is_reading_ = true;
      lock.unlock();
    }
    Reading(const Reading&) = delete;
    ~Reading() {
      lock_.lock();
      connection_.is_reading_ = false;
    }

   private:
    Connection& connection_;
    Lock& lock_;
  };

  void take_over();
  void watch();
  void finish_connect();
  void read(Lock& lock, std::vector<char>& buffer, Landing* landing);
  void limit_unfinished(bool has_new_message);
  void start_message_limit();
  void end_message_limit();
  void deliver(Frame frame);
  void offer_new(Frame frame);
  void welcome(const clscmsghdr& message);
  void receive_failed(const Stream::Moved& moved);
  bool may_land(const Landing& landing) const;

  uint16_t free_id();
  std::shared_ptr<Listener> open_listener() const;

  uint16_t last_id_ = 0;
  size_t unfinished_ = 0;            ///< what has come of the next message
  uint32_t used_in_ = fork_depth();  ///< the process that used it last
  bool is_reading_ = false;          ///< a thread is, without the lock
  bool watches_reading_ = false, watches_writing_ = false;
  Deadline message_deadline_ = Deadline::never();  ///< for the end of the message that comes in
  bool has_more_time_ = false;                     ///< it was put off once
};

/// The account that holds the other end of a new stream, if the kernel knows.
std::optional<uid_t> user_at_the_other_end(const Stream& stream);

}  // namespace qvx
