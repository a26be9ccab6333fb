#pragma once

#include <atomic>
#include <list>
#include <memory>
#include <utility>

#include "platform/unread.h"
#include "zelk/engine/endpoint.h"

namespace qvx::zelk {

/// What came over a connection and no caller has taken yet. A peer could fill the memory with it, so a shared
/// connection isn't read as long as it has more than its share (`Unread`).
///
/// The high-availability layer has acknowledged what it hands up, and can't hold back one connection alone.
/// There the limit is so high that only a reader who has given up reaches it, and the connection ends.
class Backlog : public std::enable_shared_from_this<Backlog> {
 public:
  static constexpr size_t kMessageCost = 760;  ///< what a message takes beside its bytes

  /// The limit for what is handed up unasked: more than one message has. Tests lower it.
  static inline std::atomic<size_t> most_unasked = 1 << 30;

  /// `carrier`: the endpoint that has the connection.
  explicit Backlog(const std::shared_ptr<Endpoint>& carrier);

  /// One thing that waits for a caller. It counts until its record ends, in whatever thread that is.
  class Part {
   public:
    Part() = default;
    Part(Part&& other) noexcept = default;
    Part& operator=(Part&&) = delete;
    ~Part() {
      if (backlog_) backlog_->remove(size_);
    }

   private:
    friend class Backlog;
    Part(std::shared_ptr<Backlog> backlog, size_t size) : backlog_(std::move(backlog)), size_(size) {
      backlog_->unread_.add(size);
    }

    std::shared_ptr<Backlog> backlog_;
    size_t size_ = 0;
  };

  /// Called with the carrier's lock held. Refused when the connection has to end.
  Part add(Work& work, size_t size);

 private:
  enum class Reading { goes_on, rests, begins_anew };

  void rest(const Work& work, Endpoint& carrier);
  void look_later(Endpoint& carrier);
  void remove(size_t size) noexcept;
  void read_on() noexcept;

  const std::weak_ptr<Endpoint> carrier_;
  const bool comes_unasked_;
  Unread unread_;
  std::atomic<Reading> reading_{Reading::goes_on};
  std::list<Action> reading_on_;  ///< prepared while it rests
  bool looks_later_ = false;      ///< guarded by the carrier's lock
};

}  // namespace qvx::zelk
