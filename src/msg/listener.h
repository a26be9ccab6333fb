#pragma once

#include <list>

#include "msg/complaints.h"
#include "msg/connection.h"
#include "msg/trace.h"

namespace qvx {

class Authenticator;

/// What a server grants its peers. Any user of the host may connect, so a daemon limits what it keeps of
/// them: the most that a stranger holds is a connection, for as long as the server leaves it to him, and one
/// short message. How many connections an account can hold is limited for all listeners (`Guest`).
struct PeerTerms {
  std::chrono::seconds introduction_limit{0};  ///< for a new peer to introduce itself; 0 is none
  std::chrono::seconds message_limit{0};       ///< for a peer to end a message that it began; 0 is none
  uint32_t longest_message = kLongestMessage;

  /// Only privileged accounts (`Account`) may send that much. Nothing is read of a peer before its account is
  /// known (`Connection::peer`); peers without one, as those on other hosts, are strangers.
  bool knows_accounts = false;
  uint32_t longest_of_strangers = kLongestMessage;

  uint32_t most_handles = UINT16_MAX;  ///< on a connection; one with more ends
};

/// How long a listener counts what its peers do before it writes the next line about them. Tests shorten it.
inline constinit std::chrono::milliseconds complaint_interval = std::chrono::minutes(1);

/// The place where connections come in. They go through its queues: peers who did not introduce themselves
/// yet are `strangers`, then they are `pending` until clscanswer hands them out. Guarded by the block's lock.
class Listener : public Connection {
 public:
  using Queue = std::list<std::shared_ptr<Handle>>;

  /// What the callback that runs in this thread was told of: a new connection, or that a peer has opened a
  /// further handle. It gets nothing else from clscanswer, or its server would take one for the other.
  class Told {
   public:
    Told(const Listener& listener, const Handle& entry);
    Told(const Told&) = delete;
    ~Told() { current_ = before_; }

    /// Null when no callback runs, or that of another listener.
    static const Told* of(const Listener& listener);

    bool is_new() const { return !sharing_; }
    bool covers(const Handle& entry) const;

   private:
    static thread_local constinit const Told* current_;

    const Listener& listener_;
    const std::shared_ptr<const Connection> sharing_;  ///< that has the further handle
    const Told* const before_;                         ///< a callback may select as well
  };

  Listener(std::shared_ptr<Block> block, uint32_t flags, void* user_pointer);
  ~Listener() override;

  /// Holds for peers that connect from now on: a server sets it before its block looks at the network.
  PeerTerms terms;

  /// Starts to take connections. Throws std::system_error.
  void open(Stream new_stream);

  /// Has a handle wait for clscanswer: of a new connection, or a further one that a peer opened.
  void offer(const std::shared_ptr<Handle>& handle);

  /// Whether take_pending has one.
  bool has_pending(const Told* told) const;

  /// The next handle for clscanswer, or null. With authentication, first one whose peer has begun with that:
  /// silent ones would hold the others up.
  std::shared_ptr<Handle> take_pending(const Told* told, bool with_authentication);

  /// While somebody waits for its peer's proof, which `end_proofs` ends.
  void hold(const std::shared_ptr<Handle>& handle);
  void end_proofs(Lock& lock);

  /// A handle is given up and must not be handed out any more.
  static void drop(Handle& handle);

  /// The listener has ended: gives up all whom nobody answered.
  void turn_away(Lock& lock);

  void expire(Lock& lock) override;
  void begin_anew() override;

  Complaints complaints{[](const std::string& line) { MSG_TRACE(0, "%s\n", line.c_str()); },
                        complaint_interval};

  const Queue& pending() const { return pending_; }

  std::shared_ptr<Authenticator> authenticator;  ///< of a listener that authenticates in the background

 private:
  void work(Lock& lock, const Poller::Event& event, std::vector<char>& buffer, Landing* landing) override;
  void resume() override;
  void lack(const std::exception& failure) override;
  bool wants_reading() override;
  void greet(Lock& lock, Stream incoming, Guest guest, std::optional<uid_t> user, const Stranger& who);
  void write_complaints();
  void grant_terms(Connection& connection) const;
  static void enter(Queue& queue, Queue& entry);
  std::shared_ptr<Listener> itself() { return std::static_pointer_cast<Listener>(shared_from_this()); }

  Queue strangers_, pending_, at_proof_;
  std::optional<Stream> incoming_;       ///< who is let in just now: a forked process has to close its copy
  Deadline paused_ = Deadline::never();  ///< it cannot accept for the moment
};

/// Null when the handle is not that of a listener.
std::shared_ptr<Listener> listener_of(const Handle& handle);
std::shared_ptr<Listener> listener_of(clsccon* number);

}  // namespace qvx
