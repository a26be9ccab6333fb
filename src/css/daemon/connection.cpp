/*
 * Lets several threads share one link to the daemon. A Turn admits one request at a time, while
 * other threads may wait for events. In wait_for one thread reads the link for all: it keeps what
 * it doesn't want itself in `kept_`, and the others look there when it wakes them. The shared
 * state is guarded by `mutex_`, which is let go while reading. Replies are told apart by type
 * only, so one that nobody waits for any longer is counted in `late_` and dropped when it comes.
 */
#include "css/daemon/connection.h"

#include <cstring>
#include <utility>

#include "css/daemon/failure.h"
#include "css/daemon/language.h"
#include "css/daemon/time_limit.h"
#include "qvx/zelk_codes.h"

namespace qvx::css {
namespace {

constexpr size_t kRoom = 16;  ///< for other messages that come while a request waits for its reply

uint16_t type_of(const std::string& message) {
  uint16_t type = 0;
  // The type stands at byte 4, so a message must have at least 6 bytes.
  std::memcpy(&type, message.data() + 4, sizeof type);
  return type;
}

uint16_t usual_reply(uint16_t type) { return type == kIntroduce ? uint16_t(kIntroduced) : type; }

/// Of the operations for maintenance, the daemon answers one.
bool gets_reply(const std::string& message) {
  constexpr uint32_t kAnswered = 4;
  // Starting with the answered operation makes every other type, and a message too short to name
  // an operation, count as answered.
  uint32_t operation = kAnswered;
  if (type_of(message) == kMaintain && message.size() >= Request::kHeaderSize + sizeof operation)
    std::memcpy(&operation, message.data() + Request::kHeaderSize, sizeof operation);
  return operation == kAnswered;
}

}  // namespace

Deadline deadline_after(uint32_t limit) {
  // As a plain number of milliseconds, 0xffffffff would end after some 49 days.
  return limit == 0xffffffff ? Deadline::never() : Deadline::after(std::chrono::milliseconds(limit));
}

/// The right to have a request under way.
class Connection::Turn {
 public:
  Turn(Connection& connection, const std::string& message, uint16_t reply_type, Deadline deadline)
      : connection_(connection), reply_type_(reply_type), gets_reply_(css::gets_reply(message)) {
    std::unique_lock lock(connection.mutex_);
    // Nothing has been sent yet, so running out of time here leaves no late reply to account for.
    if (!connection.changed_.wait_until(lock, deadline.time(), [&] { return !connection.is_calling_; }))
      throw NotSent();
    // The turn before may have ended with the loss of the connection, so this is looked at only
    // after the wait.
    if (connection.is_lost_) throw Failure(CLSSRET_COMM);
    // Once the request is sent, nothing may fail for lack of memory: its reply tells what the daemon did.
    late_ = &connection.late_[reply_type];
    connection.kept_.make_room(kRoom);
    connection.is_calling_ = true;
    connection.awaited_ = reply_type;
    connection.usual_ = usual_reply(type_of(message));
    connection.has_other_reply_ = false;
  }
  Turn(const Turn&) = delete;
  ~Turn() {
    bool is_lost;
    {
      const std::lock_guard lock(connection_.mutex_);
      connection_.is_calling_ = false;
      if (is_reply_due_) give_up();
      // Copied, because close() locks `mutex_` itself and must be called after this block.
      is_lost = connection_.is_lost_;
    }
    if (is_lost) {
      connection_.close();  // which also tells the thread that reads
    } else {
      connection_.changed_.notify_all();
    }
  }

  // Called only after the link has taken the message: when sending throws, the destructor has no
  // reply to write off.
  void sent() { is_reply_due_ = gets_reply_; }
  void answered() { is_reply_due_ = false; }

 private:
  void give_up() {
    // The daemon has already answered with the usual type instead, so nothing more is to come.
    if (connection_.has_other_reply_) return;
    // It may have come meanwhile, to another thread.
    if (connection_.take({reply_type_, false})) return;
    if (reply_type_ == connection_.usual_) {
      // With a count of 1, is_for_nobody drops the next message of this type, and the one after it
      // reaches whoever asked anew.
      ++*late_;
    } else {
      connection_.is_lost_ = true;  // nobody can tell its reply from that of another request
    }
  }

  Connection& connection_;
  const uint16_t reply_type_;
  const bool gets_reply_;
  uint32_t* late_;
  bool is_reply_due_ = false;
};

Reply Connection::call(std::string message, uint16_t reply_type, Deadline deadline) {
  // The earlier of both limits holds, for getting the turn as well as for the reply.
  deadline = std::min(deadline, TimeLimit::current());
  // Type and size are read now, as the message is moved away before the last trace line.
  const uint16_t type = type_of(message);
  const auto size = unsigned(message.size());
  const auto trace_end = [&](uint32_t code) {
    CSS_TRACE(2, "clsssServerRPC: Completed message type %d size %d con %p, resptype %d, rc = %d", type, size,
              static_cast<void*>(this), reply_type, int(code));
  };
  CSS_TRACE(2, "clsssServerRPC: sending message type %d size %d con %p, resptype %d", type, size,
            static_cast<void*>(this), reply_type);
  try {
    Turn turn(*this, message, reply_type, deadline);
    link_->send(std::move(message));
    turn.sent();
    auto reply = wait_for({reply_type, false}, deadline);
    // Leaving the block destroys `turn`, which then writes the reply off as late.
    if (!reply) throw Failure(CLSSRET_NOMSG);
    turn.answered();
    trace_end(CLSSRET_SUCCESS);
    return std::move(*reply);
  } catch (const Failure& failure) {
    trace_end(failure.code);
    throw;
  }
}

Reply Connection::late_reply(uint16_t type) {
  {
    const std::lock_guard lock(mutex_);
    // With the count at 0, is_for_nobody lets the reply through instead of dropping it.
    late_[type] = 0;
  }
  // For a reply without a deadline, wait_for returns a message or throws, so there is a value.
  return *wait_for({type, false}, Deadline::never());
}

std::optional<Reply> Connection::receive(uint16_t type, Deadline deadline) {
  return wait_for({type, true}, deadline);
}

std::optional<Reply> Connection::receive_any(Deadline deadline) {
  return wait_for({std::nullopt, true}, deadline);
}

void Connection::wake() { end_waits(is_woken_); }

void Connection::close() { end_waits(is_lost_); }

void Connection::end_waits(bool& why) {
  bool is_reading;
  {
    // A thread that waits sleeps either on `changed_` or, as the one reader, at the link, so both
    // have to be woken. The reader sets `is_reading_` before it lets go of the mutex, and is
    // therefore not missed here.
    const std::lock_guard lock(mutex_);
    why = true;
    is_reading = is_reading_;
  }
  changed_.notify_all();
  if (is_reading) link_->wake();
}

std::optional<Reply> Connection::wait_for(Wanted wanted, Deadline deadline) {
  CSS_TRACE(3, "clsssRecvMsg: requested receiving message resptype %d size %d con %p", wanted.shown(), 0,
            static_cast<void*>(this));
  std::unique_lock lock(mutex_);
  // A count rather than a flag: each thread that waits now notices the daemon's end, while waits
  // that begin later are not ended by it.
  const uint32_t shutdowns = shutdowns_;
  std::optional<Reply> message;
  for (bool is_empty = false; !(message = take(wanted));) {
    if (shutdowns_ != shutdowns) throw Failure(CLSSRET_SHUTDOWN);
    // Kept messages are taken before this is asked, so they can still be had after the connection
    // is lost.
    if (is_lost_ || (!wanted.is_event && has_other_reply_)) throw Failure(CLSSRET_COMM);
    const bool is_over = deadline.passed() || (wanted.is_event && is_woken_);
    // When the time is up, the link is still read once without waiting, for a message that is
    // already there. `is_empty` says that this brought nothing. While another thread reads, that
    // look is left out.
    if (is_over && (is_empty || is_reading_)) break;
    if (is_reading_) {
      // The reader wakes everybody when it is done. Each then looks among the kept messages again,
      // and one of those still waiting becomes the next reader.
      changed_.wait_until(lock, deadline.time());
      continue;
    }
    message = read(wanted, lock, is_over ? Deadline::after({}) : deadline);
    is_empty = !message;
    // What this drops is gone, and the loop starts again with the kept messages.
    if (is_empty || is_for_nobody(*message)) continue;
    if (fits(wanted, *message)) {
      trace("clsssRecvMsg", "returning", *message);
      break;
    }
    trace("clsssQueueMsg", "queueing", *message);
    kept_.add(std::move(*message));
  }
  // The first event wait that returns uses up the wake, even when it brings a message. A closed
  // connection, in contrast, stays closed.
  if (wanted.is_event) is_woken_ = false;
  return message;
}

/// Who takes any event still leaves a reply to the request that waits for it.
bool Connection::fits(Wanted wanted, const Reply& message) const {
  if (wanted.type) return message.type() == *wanted.type;
  return !is_calling_ || message.type() != awaited_;
}

/// The oldest kept message that fits.
std::optional<Reply> Connection::take(Wanted wanted) {
  // While a request is under way, its awaited type is left out when any message would do.
  auto message = wanted.type ? kept_.take(*wanted.type)
                             : kept_.take_any(is_calling_ ? std::optional(awaited_) : std::nullopt);
  if (message) trace("clsssRecvMsg", "dequeued", *message);
  return message;
}

/// Waits at the link for all threads.
std::optional<Reply> Connection::read(Wanted wanted, std::unique_lock<std::mutex>& lock, Deadline deadline) {
  struct Reader {
    Reader(Connection& connection, std::unique_lock<std::mutex>& lock) : connection(connection), lock(lock) {
      connection.kept_.make_room(1);  // what comes must not get lost
      connection.is_reading_ = true;
      lock.unlock();
    }
    ~Reader() {
      // Locks again even when the link throws, so the handler below and the caller both have the
      // mutex.
      lock.lock();
      connection.is_reading_ = false;
      connection.changed_.notify_all();
    }
    Connection& connection;
    std::unique_lock<std::mutex>& lock;
  };
  try {
    const Reader reader(*this, lock);
    auto message = link_->wait(deadline);
    if (message) {
      CSS_TRACE(2, "clsssRecvMsg: receiving message type %d size %d con %p requested type %d",
                message->type(), int(message->all().size()), static_cast<void*>(this), wanted.shown());
    }
    return message;
  } catch (const LinkFailure& failure) {
    // The threads were woken already, but they cannot go on before this one lets go of the mutex,
    // and so they see the loss. Other codes concern this wait alone.
    if (failure.code == CLSSRET_COMM) is_lost_ = true;
    trace(failure, wanted);
    throw;
  }
}

void Connection::trace(const LinkFailure& failure, Wanted wanted) {
  void* const self = this;
  switch (failure.event) {
    case LinkFailure::kWait:
      CSS_TRACE(0, "clsssRecvMsg: comm error received, ret %d, con (%p), msg (%p), msgl %u, response type %d",
                int(failure.result), self, static_cast<void*>(nullptr), 0, wanted.shown());
      break;
    case zelkreqtypeDisconnect:
      CSS_TRACE(0, "clsssRecvMsg: got a disconnect from the server while waiting for message type %d",
                wanted.shown());
      break;
    default:
      CSS_TRACE(0, "clsssRecvMsg: wrong type request (%d) on %p ret %u", failure.event, self, failure.result);
  }
}

void Connection::trace(const char* function, const char* what, const Reply& message) {
  CSS_TRACE(3, "%s: (%p) %s msg type %d size %d\n", function, static_cast<void*>(this), what, message.type(),
            int(message.all().size()));
}

/// Deals with what no thread waits for.
bool Connection::is_for_nobody(const Reply& message) {
  const uint16_t type = message.type();
  if (type == kDaemonEnds) {
    // The waits compare this count with the one they began with, and throw CLSSRET_SHUTDOWN.
    ++shutdowns_;
    return true;
  }
  const auto late = late_.find(type);
  // Comes before the question of what is awaited, or a newer request of the same type would get
  // the answer to the one given up.
  if (late != late_.end() && late->second > 0) {
    --late->second;  // the daemon answers in order
    return true;
  }
  // The request under way asked for another type but got the usual one, for example kIntroduced.
  // Its wait then throws CLSSRET_COMM instead of going on for a reply that won't come.
  if (!is_calling_ || type != usual_ || type == awaited_) return false;
  has_other_reply_ = true;
  return true;
}

}  // namespace qvx::css
