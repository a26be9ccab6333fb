#pragma once

#include <atomic>
#include <optional>
#include <string>

#include "qvx/zelkha.h"
#include "zelk/ha/endpoint.h"
#include "zelk/ha/ha_group.h"

namespace qvx::zelk::ha {

/// Whom an endpoint tells what happens.
struct HaOwner {
  uint64_t context = 0;
  zelkhaCallback callback = nullptr;
};

/// An endpoint as its owner knows it. The connection is the worker's business: this hands requests to it, and
/// its events to the owner's callback.
class HaEndpoint final : public HaObject {
 public:
  static constexpr const char* kName = "zelkhaEndpoint";
  static constexpr uint32_t kForced = 1;  ///< see zelkhaEndpointCloseF

  HaEndpoint(std::shared_ptr<HaContext> layer, const Site& site, const EndpointLimits& limits,
             HaOwner owner = {}, uint32_t user_flags = 0);

  const ObjectKind& kind() const override;
  std::string text() const override;

  // What stands behind the public calls.
  void publish(const Work& work, const std::string& port);
  void connect(Work& work, const Destination& to, uint64_t cookie);
  void accept(const Work& work, HaOwner owner);
  void send(Work& work, const Destination& to, std::string_view data, uint64_t cookie);
  void close(Work& work, uint32_t close_flags);

  void join(const Work& work, const std::shared_ptr<HaGroup>& group);
  bool has_callback() const;
  bool is_member() const;  ///< of a group
  EndpointNames names() const;

  const EndpointLimits limits;

  // For the layer.

  /// Where connections that come to this endpoint belong; null when it takes none.
  std::shared_ptr<HaGroup> group_for_connections() const;

  /// The group of an owner who has gone before the endpoint; else null.
  std::shared_ptr<HaGroup> destroyed_group() const;

  /// The endpoint has a connection, between ends of these names.
  void set_connected(const Endpoint& connected);

  /// Calls the owner, unless he has no callback. False then.
  bool tell(const Work& work, uint64_t cookie, const zelkhaCbInfo& info);

  /// A request has ended. When the endpoint is closed, the last one of all ends the object.
  void finish(Work& work, uint32_t type, uint64_t cookie, uint32_t code);
  bool is_closed() const;  ///< for its owner, who may still be told of requests

  /// Ends the object without a word. The worker closes what is left of it.
  void discard(Work& work);

 private:
  bool end(Work& work, uint32_t destroy_flags) override;
  void start(Work& work, Request request, uint32_t type, uint64_t cookie);
  void end_request(Work& work);
  void tell_closed(Work& work, uint32_t code);
  void leave_group(const Work& work);
  void call_back(const Work& work, const HaOwner& owner, uint64_t cookie, const zelkhaCbInfo& info) const;

  const uint32_t user_flags_;
  std::atomic<bool> is_connected_ = false;

  // Guarded by the layer's lock.
  HaOwner owner_;
  EndpointNames names_;
  uint64_t peer_id_ = 0;
  std::shared_ptr<HaGroup> group_;
  bool is_closing_ = false, is_deaf_ = false;
  uint32_t requests_ = 0;           ///< that have not ended
  std::optional<uint32_t> closed_;  ///< what the owner is told of the end, after those
};

}  // namespace qvx::zelk::ha
