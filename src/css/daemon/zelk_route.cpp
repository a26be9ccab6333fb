/*
 * Carries messages to and from the daemon over the zelk library. A `ZelkRoute` owns the library's
 * context; its `connect` makes the connection and notes the share address, by which
 * `connect_further` joins more endpoints. Either answers a `ZelkLink` for sending and waiting. The
 * links share two stores with the route: sent messages that the library still reads, and a gate
 * through which replies are copied until `cut` closes it.
 */
#include "css/daemon/zelk_route.h"

#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <cstdlib>
#include <cstring>
#include <list>
#include <mutex>

#include "css/daemon/failure.h"
#include "css/daemon/language.h"
#include "css/daemon/time_limit.h"
#include "platform/fork.h"
#include "qvx/zelk.h"
#include "qvx/zelk_attribute.h"
#include "zelk/modules/clsa.h"
#include "zelk/transport/peer.h"

namespace qvx::css {
namespace {

constexpr uint32_t kFirst = ZELK_SHARED | ZELK_AUTHENTICATED | ZELK_POSTABLE | zelk::kOnlyTrusted;
constexpr uint32_t kFurther = ZELK_SHARED | ZELK_POSTABLE;
constexpr std::chrono::seconds kConnectTime(120);
constexpr uint32_t kPause = 100;     // until there may be memory again
constexpr uint32_t kSendTime = 100;  // after which a message goes without its sender

/// An object of the library, destroyed when it goes out of scope, unless its context has ended before.
class Object {
 public:
  Object() = default;
  Object(Object&& other) noexcept : id_(std::exchange(other.id_, 0)) {}
  // Swaps instead of destroying, so the object held before goes with `other`. In
  // `connect(address)` this ends the previous attempt's endpoint as soon as the temporary dies.
  Object& operator=(Object&& other) noexcept {
    std::swap(id_, other.id_);
    return *this;
  }
  ~Object() {
    // Destroying the context takes its members along, so the id may be dead by now; the table is
    // asked before a second destroy.
    if (id_ && zelk::ObjectTable::find(id_)) zelkDestroyF(ZELK_HERE, id_, ZELK_DESTROY_MEMBERS);
  }

  uint64_t* place() { return &id_; }
  operator uint64_t() const { return id_; }

 private:
  uint64_t id_ = 0;
};

/// Messages that the daemon has not taken yet. The library reads them until its context ends.
class Unsent {
 public:
  // Splicing moves the list node and neither allocates nor moves the string. So `noexcept` holds,
  // and the address that the library reads from stays valid, even for short strings kept inside
  // the object.
  void add(std::list<std::string>& message) noexcept {
    const std::lock_guard lock(mutex_);
    messages_.splice(messages_.end(), message);
  }
  // Finds the message by the address of its bytes, because that is what a send event brings. An
  // address that is not listed changes nothing.
  void remove(const void* bytes) {
    const std::lock_guard lock(mutex_);
    messages_.remove_if([&](const std::string& message) { return message.data() == bytes; });
  }

 private:
  std::mutex mutex_;
  std::list<std::string> messages_;
};

/// What the library receives ends with its context, whoever still reads it. So replies are copies, and none
/// is made once the connection is cut.
class Received {
 public:
  // Waits for a copy in progress, since `copy` holds the same mutex while it reads. Later calls of
  // `copy` throw before they touch the buffer.
  void cut() {
    const std::lock_guard lock(mutex_);
    is_cut_ = true;
  }

  Reply copy(const zelkreqinfo& received) {
    for (;; surroundings.sleep(kPause)) {  // without memory: the daemon says it only once
      // Taken anew in each round and dropped before the pause, so `cut` can come in between while
      // memory is short; the next round then throws.
      const std::lock_guard lock(mutex_);
      if (is_cut_) throw LinkFailure(CLSSRET_COMM, zelkreqtypeDisconnect, zelkretConnectionClosed);
      void* const copy = std::malloc(received.olen);
      if (!copy) continue;
      std::memcpy(copy, received.buf, received.olen);
      // The library gets its buffer back only after the bytes are copied. The reply frees the copy
      // with `std::free`, the match of `malloc`.
      zelkReleaseBufferF(ZELK_HERE, received.buf, 0);
      return Reply(copy, received.olen, std::free);
    }
  }

 private:
  std::mutex mutex_;
  bool is_cut_ = false;
};

/// Passes a zelkret on, unless memory was short: that says nothing of the daemon.
uint32_t checked(uint32_t result) {
  if (result == zelkretOutOfMemory) throw std::bad_alloc();
  return result;
}

bool is_loss(const zelkreqinfo& info) {
  return info.type == zelkreqtypeDisconnect || info.ret == zelkretConnectionLost ||
         info.ret == zelkretConnectionInvalid || info.ret == zelkretConnectionFailed ||
         info.ret == zelkretConnectionClosed;
}

class ZelkLink final : public Link {
 public:
  ZelkLink(Object endpoint, std::shared_ptr<Received> received, std::shared_ptr<Unsent> unsent)
      : endpoint_(std::move(endpoint)), received_(std::move(received)), unsent_(std::move(unsent)) {}

  void send(std::string given) override {
    // The message sits in a list from the start, so that after a timeout it can go to `unsent_`
    // without allocating or moving its bytes.
    std::list<std::string> messages;
    std::string& message = messages.emplace_back(std::move(given));
    // Posts are ignored here, so a `wake` meant for `wait` does not break off a send.
    const uint32_t result = checked(zelkSendSyncF(ZELK_HERE, endpoint_, 0, message.data(),
                                                  uint32_t(message.size()), nullptr, ZELK_WAIT_IGNORE_POSTS));
    if (result == zelkretSuccess) return;
    // The library may still read the message, so it is kept and the call counts as done. `wait`
    // drops it when a send event names its buffer.
    if (result == zelkretTimeout) return unsent_->add(messages);
    uint16_t type = 0;
    // The type is two bytes at offset 4, so a message needs at least six. It only chooses the
    // words of the failure.
    std::memcpy(&type, message.data() + 4, sizeof type);
    if (type == kIntroduce)
      CSS_FAIL(CLSSRET_COMM, "clsssInitNative: initial message send failed, rc %d", int(result));
    CSS_FAIL(CLSSRET_COMM, "clsssServerRPC: send failed with err %d, msg type %d\n", int(result), type);
  }

  // Nothing is answered after a timeout, a post, a finished send or short memory, so an empty
  // result does not prove that the deadline has passed. A lost connection or an unexpected event
  // throws.
  std::optional<Reply> wait(Deadline deadline) override {
    zelkreqinfo info{};
    uint32_t count = 0;
    const uint32_t result =
        zelkWaitF(ZELK_HERE, endpoint_, &info, 1, &count, uint32_t(deadline.poll_timeout()), 0);
    if (result == zelkretTimeout || result == zelkretPosted) return std::nullopt;
    if (result == zelkretOutOfMemory) {  // which says nothing of the connection
      surroundings.sleep(kPause);
      return std::nullopt;
    }
    if (result != zelkretSuccess) throw LinkFailure(CLSSRET_COMM, LinkFailure::kWait, result);
    if (count == 0) return std::nullopt;
    if (info.type == zelkreqtypeRecv && info.ret == zelkretSuccess) return received_->copy(info);
    if (info.type == zelkreqtypeSend && info.ret == zelkretSuccess) {
      unsent_->remove(info.buf);
      return std::nullopt;
    }
    if (is_loss(info)) throw LinkFailure(CLSSRET_COMM, zelkreqtypeDisconnect, info.ret);
    throw LinkFailure(CLSSRET_FAILURE, int(info.type), info.ret);
  }

  void wake() override { zelkPostF(ZELK_HERE, endpoint_, 0); }

 private:
  const Object endpoint_;
  const std::shared_ptr<Received> received_;
  const std::shared_ptr<Unsent> unsent_;
};

/// The library as long as the process is connected.
struct Library {
  explicit Library(bool threaded) {
    const uint32_t result = checked(zelkInitializeF(ZELK_HERE, nullptr, threaded ? ZELK_THREADED : 0));
    if (result != zelkretSuccess)
      CSS_FAIL(CLSSRET_COMM, "clsssInitNative: zelkInitialize failed, rc(%d)", int(result));
  }
  Library(const Library&) = delete;
  ~Library() { zelkShutdownF(ZELK_HERE, 0); }
};

/// What tells an open socket from all others; 0 when the descriptor is none.
ino_t socket_identity(int descriptor) {
  struct stat found {};
  return ::fstat(descriptor, &found) == 0 && S_ISSOCK(found.st_mode) ? found.st_ino : 0;
}

class ZelkRoute final : public Route {
 public:
  explicit ZelkRoute(bool threaded) : library_(threaded) {
    const uint32_t result = checked(zelkContextF(ZELK_HERE, context_.place(), 0));
    if (result != zelkretSuccess)
      CSS_FAIL(CLSSRET_COMM, "clsssInitNative: zelkContext failed, rc %d", int(result));
  }

  std::unique_ptr<Link> connect(const std::string& address) override;
  std::unique_ptr<Link> connect_further() override;

  void trace(uint16_t level) override {
    const uint32_t result =
        zelkSetAttributeNativeF(ZELK_HERE, context_, "traceLevel", &level, sizeof level, 0);
    if (result != zelkretSuccess)
      CSS_FAIL(CLSSRET_FAILURE, "clssstracezelk: failed to set zelk attribute - rc %d", int(result));
  }

  void leave_to_parent() noexcept override {
    // The connection may have ended, and its descriptor may be that of another file since.
    const ino_t identity = socket_identity(socket_);
    if (identity != 0 && identity == socket_identity_) ::close(socket_);
  }

  void cut() override {
    // The gate closes first: the received buffers end with the context, and a `copy` still running
    // would read them. The table is asked so that a second `cut` does not destroy the context
    // again.
    received_->cut();
    if (zelk::ObjectTable::find(context_)) zelkDestroyF(ZELK_HERE, context_, ZELK_DESTROY_MEMBERS);
  }

 private:
  uint32_t connect(const std::string& name, const Object& endpoint);
  Object connect_first(const std::string& address);
  Object make_address(const char* name) const;
  Object make_endpoint(uint32_t flags) const;

  // The order of these members matters, as they are destroyed from the last to the first: the
  // context goes before the route lets go of `unsent_`, whose messages it may still read, and the
  // library is shut down last.
  const Library library_;
  const std::shared_ptr<Unsent> unsent_ = std::make_shared<Unsent>();
  Object context_;
  const std::shared_ptr<Received> received_ = std::make_shared<Received>();
  Object share_;  ///< where further links join the connection
  std::atomic<int> socket_ = -1;
  std::atomic<ino_t> socket_identity_ = 0;
};

Object ZelkRoute::make_address(const char* name) const {
  Object address;
  const uint32_t result = checked(zelkAddressF(ZELK_HERE, context_, address.place(), name, 0));
  if (result != zelkretSuccess)
    CSS_FAIL(CLSSRET_COMM, "clsssConnect: zelkAddress %s error %d", name, int(result));
  return address;
}

Object ZelkRoute::make_endpoint(uint32_t flags) const {
  Object endpoint;
  const uint32_t result = checked(zelkEndpointF(ZELK_HERE, context_, endpoint.place(), nullptr, flags));
  if (result != zelkretSuccess) CSS_FAIL(CLSSRET_COMM, "clsssConnect: zelkEndpoint error %d", int(result));
  // This limit is what lets `zelkSendSyncF` in `ZelkLink::send` end with zelkretTimeout. Only
  // short memory throws here; other results are passed over.
  checked(zelkSetAttributeNativeF(ZELK_HERE, endpoint, "timeout.syncSend", &kSendTime, sizeof kSendTime, 0));
  return endpoint;
}

/// Answers how it ended: a zelkret.
uint32_t ZelkRoute::connect(const std::string& name, const Object& endpoint) {
  const Object address = make_address(name.c_str());
  void* const self = this;
  // Only starts the connection. How it ends comes as an event in the wait below.
  const uint32_t started = zelkConnectF(ZELK_HERE, endpoint, address, nullptr, 0);
  if (started != zelkretSuccess) {
    CSS_TRACE(0, "clsssConnect: zelkConnect failed %d node %s", int(started), name.c_str());
    return started;
  }
  CSS_TRACE(3, "clsssConnect: Connect to CSSD completed, endpt %p", self);
  zelkreqinfo info{};
  uint32_t count = 0;
  // The nearer end counts: with 30 seconds left in the current limit, the wait is 30 seconds and
  // not 120.
  const Deadline end = std::min(Deadline::after(kConnectTime), TimeLimit::current());
  const uint32_t waited = zelkWaitF(ZELK_HERE, endpoint, &info, 1, &count, uint32_t(end.poll_timeout()), 0);
  if (waited != zelkretSuccess) {
    CSS_TRACE(0, "clssscConnect: zelkWait failed with %d (%p)", int(waited), self);
    return waited;
  }
  if (info.type != zelkreqtypeConnect) {
    CSS_TRACE(0, "clssscConnect: wrong zelk request type %d (%p)", int(info.type), self);
    return zelkretTypeMismatch;
  }
  if (info.ret == zelkretConnectionRefused) {
    CSS_TRACE(1, "clssscConnect: CSS daemon not up (%p)", self);
  } else if (info.ret != zelkretSuccess) {
    CSS_TRACE(0, "clssscConnect: zelk request failed with %d (%p)", int(info.ret), self);
  }
  return info.ret;
}

Object ZelkRoute::connect_first(const std::string& address) {
  Object endpoint = make_endpoint(kFirst);
  const uint32_t result = checked(connect("clsc://" + address, endpoint));
  if (result == zelkretConnectionRefused) {
    CSS_TRACE(1, "clsssInitNative: CSS daemon in %s not up", address.c_str());
    throw Failure(CLSSRET_COMM);
  }
  if (result != zelkretSuccess)
    CSS_FAIL(CLSSRET_COMM, "clsssInitNative: connect to %s failed, rc %d", address.c_str(), int(result));
  zelk::look_at_socket(endpoint, [&](int socket) {
    // Stored before the descriptor, so that whoever reads the new descriptor finds the identity
    // that belongs to it.
    socket_identity_ = socket_identity(socket);
    socket_ = socket;
  });
  return endpoint;
}

std::unique_ptr<Link> ZelkRoute::connect(const std::string& address) {
  constexpr int kAttempts = 10;  // not for ever: a fork that waits for this thread is seen each time
  Object endpoint;
  for (int attempt = 0; attempt < kAttempts; ++attempt) {
    const ForkWatch watch;
    // The new endpoint is made before the old one is destroyed. If all ten attempts saw a fork,
    // the last connection is kept.
    endpoint = connect_first(address);
    if (!watch.saw_fork()) break;  // else a child may keep this connection open when we die
  }
  char share[1024] = "";
  const uint32_t named =
      zelkGetAttributeStringF(ZELK_HERE, endpoint, "shareName", share, sizeof share, nullptr, 0);
  if (named != zelkretSuccess) {
    CSS_FAIL(CLSSRET_COMM, "clssscConnect: zelkGetAttributeString failed %d for %p", int(named),
             static_cast<void*>(this));
  }
  // `connect_further` joins by this address, so `connect` has to come first; until then `share_`
  // is 0.
  share_ = make_address(share);
  return std::make_unique<ZelkLink>(std::move(endpoint), received_, unsent_);
}

std::unique_ptr<Link> ZelkRoute::connect_further() {
  Object endpoint = make_endpoint(kFurther);
  const uint32_t result = checked(zelkConnectSyncF(ZELK_HERE, endpoint, share_, 0));
  if (result != zelkretSuccess) {
    CSS_FAIL(CLSSRET_COMM, "clsssConnectShr: zelkConnectSync failed to %p - %d (%p)",
             static_cast<const void*>(&share_), int(result), static_cast<void*>(this));
  }
  CSS_TRACE(3, "clsssConnectShr: Connect to CSSD completed, endpt %p", static_cast<void*>(this));
  return std::make_unique<ZelkLink>(std::move(endpoint), received_, unsent_);
}

}  // namespace

std::unique_ptr<Route> make_zelk_route(bool threaded) { return std::make_unique<ZelkRoute>(threaded); }

}  // namespace qvx::css
