#pragma once

#include <algorithm>
#include <array>
#include <functional>
#include <list>
#include <vector>

#include "qvx/zelk.h"
#include "zelk/engine/address.h"
#include "zelk/engine/context.h"
#include "zelk/engine/request.h"
#include "zelk/engine/waitable.h"

namespace qvx::zelk {

/// One end of communication: its requests, its state, and what it has to report.
///
/// Whoever has its lock does its work before giving it back (`settle`): completed requests climb the modules,
/// are judged and wait for a caller; receives and accepts are topped up.
class Endpoint final : public Waitable {
 public:
  static constexpr const char* kName = "zelkEndpoint";

  enum Flag : uint32_t {
    kListening = 0x1,
    kBound = 0x2,
    kConnected = 0x4,
    kDisconnected = 0x8,
    kNeedsConnection = 0x10,
    kLocalNameStale = 0x40,
    kPeerNameStale = 0x80,
    kClscCompatible = 0x100,
    kFailureDisconnects = 0x200,
    kMayAccept = 0x400,
    kNotHandedOut = 0x1000,  ///< accepted, but nobody has it yet: it reports nothing
    kMayReceive = 0x2000,    ///< the transport's connection is there
    kMayPost = 0x8000,
    kNoReceives = 0x10000,  ///< a module above receives itself
    kNoAccepts = 0x20000,
    kCallback = 0x40000,
    kConnecting = 0x80000,
    kAcceptDone = 0x100000,
    kSharesConnection = 0x200000,  ///< it works for logical endpoints
    kAcceptPending = 0x400000,
    kLostAtFork = 0x800000,  ///< a thread of the parent held it for too long: here the connection has ended
    kSendsFail = 0x1000000,  ///< one did: the connection ends when its caller has all that it brought

    /// What an accepted endpoint has from its listener, beside the settings.
    kInherited = kNeedsConnection | kClscCompatible | kFailureDisconnects | kMayAccept | kMayPost |
                 kNoReceives | kNoAccepts | kSharesConnection,
  };

  Endpoint(Work& work, std::shared_ptr<Context> context, const Site& site, uint32_t creation_flags);

  /// A new endpoint after the model of a listening one, for a connection that it accepts. Not entered yet.
  static std::shared_ptr<Endpoint> duplicate(Work& work, Endpoint& model, const Site& site);

  /// The same after a model that was made by `duplicate` and is only copied: the addresses are taken over as
  /// they are, which costs a fraction of resolving their names. Their modules need an `init` for that.
  static std::shared_ptr<Endpoint> copy(Work& work, const Endpoint& model, const Site& site);

  const ObjectKind& kind() const override;
  std::string text() const override;
  void dump(Work& work, uint32_t dump_flags) override;
  std::shared_ptr<Endpoint> shared() { return std::static_pointer_cast<Endpoint>(shared_from_this()); }

  /// Gives the endpoint and its addresses their handles.
  void enter(Work& work);

  bool is(uint32_t flag) const { return endpoint_flags & flag; }
  void set(uint32_t flag) { endpoint_flags |= flag; }
  void clear(uint32_t flag) { endpoint_flags &= ~flag; }

  /// The module with the socket; null before the endpoint is bound.
  Module* transport() const;

  /// Why an operation on a connection that is gone fails.
  uint32_t lost_code() const;

  // Work ---------------------------------------------------------------------------------------------------

  /// Has whoever gets the lock next do something. Never waits; any thread may call it, with any lock but the
  /// plain one.
  void entrust(Action action);
  void entrust(std::list<Action>& actions) noexcept;  ///< takes them, and needs no memory

  void settle(Work& work) noexcept override;
  void forget_callers(bool was_locked) override;
  bool unlock_if_settled() override;
  bool is_overrun() const override { return is_overrun_; }

  // Requests, with the lock held ---------------------------------------------------------------------------

  /// A new request on its way down. `top`: the module that makes it for itself, or null.
  Request& add_request(RequestType type, Module* top);

  /// The request with that number, wherever it is; null when it's over.
  Request* find_request(uint64_t number);

  /// The finished request that came first of these kinds; null when there is none.
  Request* oldest_finished(uint32_t kinds);

  /// Has the request wait for everybody's calls when the one that awaited it has given up.
  void stop_awaiting(Request& request);

  /// Sends for that other endpoint get copies of their data, whose memory may go then.
  void copy_data_for(uint64_t asker);

  /// Its caller has it, or the modules refused it: the request can be used anew.
  void retire_request(Work& work, Request& request);

  /// The connection is gone: what no module has ends with it, and what still climbed them for an accept.
  void fail_links(Work& work);

  /// The oldest receive that nobody has lent a buffer; null when there is none.
  Request* receive_to_lend();

  /// Memory for a receive.
  Buffer take_buffer(uint32_t size);

  /// Puts up to `room - count` records of these kinds into the caller's array.
  void report(Work& work, zelkreqinfo* records, uint32_t room, uint32_t& count, uint32_t kinds);

  /// Finished requests go to `callback` from now on, also those that are there already. It runs with the lock
  /// held and takes no other endpoint's.
  using Callback = std::function<void(Work&, Request&)>;
  void set_callback(Callback callback);

  /// For texts: requests, as they were when the lock was given back last.
  struct Shown {
    size_t pending = 0, ready = 0, done = 0, entrusted = 0;
    bool has_something = false;
  };
  Shown shown_counts() const;

  // What callers wait for, guarded by the plain lock --------------------------------------------------------

  bool has(uint32_t kinds) const override { return reports_ & (kinds | kDisconnect); }
  std::shared_ptr<Endpoint> next(uint32_t kinds) override { return has(kinds) ? shared() : nullptr; }
  size_t count_endpoints() const override { return 1; }
  void put_into(Container& container) override { container.add(*this); }
  bool may_be_posted() const override { return is(kMayPost); }
  void watch_inherited(Work& work) override;

  // State ---------------------------------------------------------------------------------------------------

  const uint32_t creation_flags;  ///< usrFlags
  std::atomic<uint32_t> endpoint_flags{0};
  const std::shared_ptr<Address> local_address, remote_address;
  std::shared_ptr<Endpoint> carrier;  ///< whose connection it shares with others; null when it has its own
  void* cookie = nullptr;
  uint32_t outstanding_accepts = 0, outstanding_receives = 0;

  /// What callers and modules set. An accepted endpoint begins with the settings of its listener.
  struct Settings {
    uint32_t least_accepts = 1, most_accepts = 2;
    uint32_t least_receives = 5, most_receives = 10;
    uint32_t buffer_size = 10240;
    uint32_t taken_off = 0;  ///< what a module above takes off the front of each message

    // Time limits of synchronous calls, in milliseconds.
    uint32_t send_time = UINT32_MAX, receive_time = UINT32_MAX;
    uint32_t connect_time = UINT32_MAX, accept_time = UINT32_MAX;
  } settings;

  /// Until the peer has proved itself: what is longer ends the connection, and the next message isn't begun
  /// before a module above has dealt with the last one. 0: no limit.
  uint32_t longest_message = 0;
  std::atomic<uint32_t> peer_process{0};
  uint32_t disconnect_code = zelkretConnectionInvalid;

  /// Looks at the socket before a caller waits for data. After each one in vain twice as many calls go
  /// without.
  class Glances {
   public:
    bool is_due() { return skips_ == 0 || --skips_ == 0; }
    void add(bool has_found) { skips_ = interval_ = has_found ? 0 : std::min(interval_ * 2 + 1, 15u); }

   private:
    uint32_t interval_ = 0, skips_ = 0;
  } glances;

  // The newest packets, while packets are traced.
  void add_packet(const Work& work, const PacketInfo& packet);
  uint32_t next_send = 1, next_receive = 1;  ///< sequence numbers

 private:
  friend class Container;
  friend class Context;
  friend struct Request;
  friend void zelkRequestMarkPendingF(Work&, Module&, Request&);
  friend void zelkRequestMarkReadyF(Work&, Request&, uint32_t, int);
  friend void zelkRequestMarkDoneF(Work&, Request&);
  friend void zelkAcceptLinkStart(Work&, Module&, Request&, std::shared_ptr<Endpoint>);

  using Requests = std::list<Request>;
  static constexpr uint32_t kDisconnect = 0x80000000;  ///< among what there is to report

  static std::shared_ptr<Endpoint> copy_without_addresses(Work& work, const Endpoint& model,
                                                          const Site& site);
  bool end(Work& work, uint32_t destroy_flags) override;
  void retire_addresses(Work& work);
  void move(Request& request, Request::State state, Requests& to) noexcept;
  void count(Request& request, bool is_outstanding);
  Requests& finished(uint32_t kind);
  void run_entrusted(Work& work);
  void process_ready(Work& work);
  void judge_done(Work& work);
  void judge(Work& work, Request& request);
  void give_up_requests(Work& work);
  void fill_record(Work& work, Request& request, zelkreqinfo& record, bool is_peek);
  void look_again(Work& work);
  void publish();
  bool tells_end() const;

  Requests pending_, ready_, done_, spare_;
  Requests awaited_;                  ///< done, and waiting for the one call that started them
  std::array<Requests, 4> finished_;  ///< judged, and waiting for a caller; by kind
  uint64_t finished_count_ = 0;
  Callback callback_;
  bool is_touched_ = false;               ///< something moved: another round
  bool is_published_ = false;             ///< nothing moved since `publish`
  uint32_t published_flags_ = 0;          ///< as they were then
  bool has_entrusted_ = false;            ///< somebody entrusted something
  std::atomic<bool> looks_again_{false};  ///< memory or descriptors were short
  std::atomic<bool> is_overrun_{false};   ///< too much was entrusted since somebody has looked
  Buffer kept_buffer_;
  std::vector<PacketInfo> packets_;
  uint64_t packet_count_ = 0;

  // Guarded by the plain lock.
  std::list<Action> entrusted_;
  uint32_t reports_ = 0;  ///< flags of waits, and kDisconnect
  Shown shown_;
  Container::Places places_;  ///< in its container
};

/// The endpoint that a module serves.
inline Endpoint& endpoint_of(const Module& module) { return static_cast<Endpoint&>(module.owner); }

// For modules and the engine, with the endpoint's lock held.

/// Start receives or accepts up to the least number. False when one could not be started.
bool zelkEndpointSetupReceive(Work& work, Endpoint& endpoint);
bool zelkEndpointSetupAccept(Work& work, Endpoint& endpoint);

/// Reads what has come already.
void look(Work& work, Endpoint& endpoint);

/// Hands a send that a module has filled to the endpoint's modules. When they refuse it, it is retired.
void zelkEndpointStartSend(Work& work, Request& request);

/// Ends the connection; never fails. A second time does nothing.
void zelkInternalDisconnectF(Work& work, Endpoint& endpoint);

/// The same after a failed send: not before what came earlier has reached the endpoint.
void zelkEndpointEndAfterSend(Work& work, Endpoint& endpoint);

/// A caller has the accepted endpoint now.
void zelkEndpointCompleteAccept(Work& work, Endpoint& accepted);

/// The connection of an accept request is there: its new endpoint, which has been entered, gets a request
/// that climbs its modules. When they are content, the accept is ready.
void zelkAcceptLinkStart(Work& work, Module& module, Request& accept, std::shared_ptr<Endpoint> accepted);

}  // namespace qvx::zelk
