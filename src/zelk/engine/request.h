#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <functional>
#include <list>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "zelk/core/packet_info.h"
#include "zelk/engine/buffer.h"
#include "zelk/engine/module.h"

namespace qvx::zelk {

class Endpoint;

/// The values are shown in texts.
enum class RequestType : uint32_t { connect = 1, accept = 2, send = 3, receive = 4, accept_link = 5 };

/// Work that is entrusted to an endpoint: done by whoever has its lock, before giving it back.
using Action = std::function<void(Work&, Endpoint&)>;

/// The request of another endpoint that a request works for. It is answered when this one is done, or when
/// its endpoint ends. Endpoints know each other's requests by numbers, since each may end at any time.
class Asker {
 public:
  Asker() = default;
  explicit Asker(const Request& request);

  /// Makes that request ready. Needs no memory.
  void answer(uint32_t code, int error, uint32_t moved) noexcept;

  uint64_t endpoint() const { return endpoint_; }

 private:
  struct Answer {
    void operator()(Work& work, Endpoint& endpoint) const;

    uint64_t number;
    uint32_t code = 0;
    int error = 0;
    uint32_t moved = 0;
  };

  uint64_t endpoint_ = 0;
  std::list<Action> action_;  ///< one, made beforehand: an `Answer`
};

/// Somebody who waits for one request and nothing else. Guarded by the context's plain lock.
struct Awaited {
  bool is_done = false;
};

/// One operation of an endpoint on its way through the modules. Requests belong to their endpoint, which
/// reuses them; each use has a number of its own. What isn't said to belong to another type belongs to all.
struct Request {
  enum class State : uint8_t { spare, pending, ready, done, finished };

  explicit Request(Endpoint& endpoint) : endpoint(endpoint) {}

  bool is_internal() const { return top != nullptr || type == RequestType::accept_link; }
  uint32_t kind() const;  ///< the flag of waits that asks for it; 0 for a link
  bool has_failed() const { return code != zelkretSuccess && code != zelkretMoreData; }

  /// Received bytes.
  char* bytes() const { return lent ? lent : buffer.data(); }
  uint32_t room_for_bytes() const { return lent ? length : buffer.size(); }

  /// Those that are in that place: a read may have filled another one, too, and a module may have taken them.
  std::string_view bytes_there() const { return {bytes(), std::min(moved, room_for_bytes())}; }

  /// Sends: puts a header in front of the data and of the headers that are there already. Throws Failure when
  /// there is no room: a shared connection and two packet modules fit.
  void add_header(std::string_view header);
  std::string_view headers() const { return {headers_.end() - header_size, header_size}; }

  /// The state, as it is shown: 1 pending, 2 ready, 4 done, 0x20 internal.
  uint32_t shown_flags() const;

  Endpoint& endpoint;
  uint64_t number = 0;
  RequestType type{};
  State state = State::spare;
  uint32_t code = 0;         ///< how it went: zelkret
  int error = 0;             ///< errno of a system call that failed
  Module* holder = nullptr;  ///< sees the completion first
  Module* top = nullptr;     ///< the module that made it, and sees it last; null for the caller's own
  void* cookie = nullptr;
  Asker asker;
  Awaited* awaited = nullptr;
  bool is_counted = false;             ///< among the endpoint's outstanding receives or accepts
  uint64_t finished_as = 0;            ///< number in the order in which requests finished
  std::shared_ptr<const void> origin;  ///< what it was made of; goes when its caller has the outcome

  // Sends, connects
  std::shared_ptr<Address> address;

  // Sends, receives
  const char* data = nullptr;  ///< sends: the caller's bytes
  uint32_t length = 0;
  uint32_t moved = 0;  ///< bytes sent or received
  PacketInfo packet;
  uint32_t header_size = 0;  ///< sends: bytes of headers that have to go out before the data
  std::string owned;         ///< sends: bytes of a module's own message
  bool is_started = false;   ///< sends: the transport has tried it

  // Receives
  Buffer buffer;
  char* lent = nullptr;  ///< the buffer of a caller who waits for this request, in place of one of our own
  uint32_t behind = 0;   ///< with `lent`: how much more may be read, into a buffer of our own
  uint32_t taken = 0;    ///< bytes that the caller has already
  char name[128] = {};   ///< of the sender

  // Accepts
  std::shared_ptr<Endpoint> accepted;

 private:
  friend class Endpoint;
  friend class RequestQueue;
  std::array<char, 76> headers_;  ///< filled from the back
  std::list<Request>* list_ = nullptr;
  std::list<Request>::iterator place_;
  Request *previous_ = nullptr, *next_ = nullptr;
  class RequestQueue* queue_ = nullptr;
};

/// Requests that a module works on, in their order. One that moves on leaves it by itself.
class RequestQueue {
 public:
  Request* front() const { return first_; }
  bool is_empty() const { return !first_; }
  std::vector<const Request*> all() const;
  void push_back(Request& request);
  static void remove(Request& request);

 private:
  Request *first_ = nullptr, *last_ = nullptr;
};

// What modules do with requests. All with the endpoint's lock held.

/// The module keeps the request, and will see its completion first.
void zelkRequestMarkPendingF(Work& work, Module& module, Request& request);

/// The request's work is over; its completion goes up the modules before the lock is given back.
void zelkRequestMarkReadyF(Work& work, Request& request, uint32_t code, int error = 0);

/// The completion has been seen by all modules: for the head module.
void zelkRequestMarkDoneF(Work& work, Request& request);

std::string request_text(const Request& request);

}  // namespace qvx::zelk
