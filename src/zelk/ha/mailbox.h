#pragma once

#include <list>
#include <memory>

#include "zelk/engine/request.h"
#include "zelk/ha/layer_lock.h"

namespace qvx::zelk {

/// Where the layer's thread reports to an endpoint of the library. It never waits: whoever has the endpoint's
/// lock takes the reports. An end must be told without memory, too, so what it takes is made beforehand.
class Mailbox {
 public:
  /// The connection is over: called once, with the endpoint's lock.
  using Lost = void (*)(Work& work, Endpoint& endpoint, uint32_t code);

  static std::shared_ptr<Mailbox> make(Endpoint& endpoint, Lost lost);
  Mailbox(Endpoint& endpoint, Lost lost);

  /// For callbacks, which may come late: a number that leads here until the mailbox is closed.
  uint64_t number() const { return number_; }
  static std::shared_ptr<Mailbox> find(uint64_t number);
  void close() noexcept;

  /// The request's end will be reported, unless it is taken back.
  void expect(const Request& request);
  void take_back(const Request& request) noexcept { take(request.number); }

  void end(uint64_t request, uint32_t code) noexcept;
  void end_all(uint32_t code) noexcept;
  void lose(uint32_t code) noexcept;  ///< the first cause counts
  void deliver(std::list<Action>& action) noexcept;

  /// For what could not be delivered for want of memory. Only the layer's thread asks.
  bool may_try_again() { return ++failures_ < kMostTries; }

  std::shared_ptr<Endpoint> endpoint() const;  ///< null when it is gone

 private:
  struct Loss {
    void operator()(Work& work, Endpoint& endpoint) const { lost(work, endpoint, code); }
    Lost lost;
    uint32_t code = 0;
  };
  struct Expected {
    uint64_t request;
    Asker asker;
  };
  std::list<Expected> take(uint64_t request) noexcept;

  static constexpr uint32_t kMostTries = 20;

  const std::weak_ptr<Object> endpoint_;  ///< reports come while it is being made, before it has its handle
  uint64_t number_ = 0;
  uint32_t failures_ = 0;  ///< in a row
  std::list<Expected> expected_;
  std::list<Action> loss_;  ///< one, until it is told
};

}  // namespace qvx::zelk
