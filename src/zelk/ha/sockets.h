#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <string_view>
#include <vector>

#include "platform/poller.h"
#include "zelk/ha/gathering.h"
#include "zelk/ha/layer_lock.h"
#include "zelk/ha/outside.h"
#include "zelk/ha/packet_socket.h"

namespace qvx::zelk::ha {

/// The sockets of this host's interfaces. Each interface sends from one, so that peers know it by its
/// address; others only hear what goes to everyone.
class InterfaceSockets {
 public:
  explicit InterfaceSockets(Gathering gathering) : gathering_(std::move(gathering)) {}

  // As `Outside` has them. There is no IPv6.
  std::optional<Outside::Sockets> open(const Work& work, LocalId local, const Interface& what);
  void close(LocalId local);
  bool send(LocalId local, const Address& to, std::string_view header, std::string_view body);

  /// Sends what is kept since more of it might have followed.
  void flush();

  /// Waits for datagrams and hands out those that are there, but not for ever.
  using Receiver = std::function<void(std::string_view datagram, LocalId local, const Address& from)>;
  void receive(Deadline deadline, const Receiver& receiver);

  /// Ends a wait, or else the next one. For other threads.
  void wake() {
    const std::lock_guard lock(waking_);
    if (poller_) poller_->wake();
  }

  /// For whoever has the layer's lock.
  void close_all() { sockets_.clear(); }

  /// Gives up all descriptors, and the memory for datagrams. There is no wait any more.
  void end() {
    {
      const LayerLock lock;
      close_all();
    }
    std::vector<char>().swap(buffer_);  // an assignment may keep the memory
    const std::lock_guard lock(waking_);
    poller_.reset();
  }

 private:
  static constexpr uint16_t kMeetingPort = 42424;

  struct Sockets {
    PacketSocket own;
    std::vector<PacketSocket> everyone;
  };

  Sockets make(const Work& work, const Interface& what, Outside::Sockets& addresses) const;
  std::vector<Address> meeting_places(const Work& work, const Interface& what) const;
  PacketSocket* socket_at(uint64_t number);

  Gathering gathering_;
  std::map<LocalId, Sockets> sockets_;  ///< changed with the layer's lock held: a forked process closes them
  std::vector<char> buffer_ = std::vector<char>(65536);
  std::mutex waking_;  ///< held by whoever wakes, and while the poller ends
  std::optional<Poller> poller_{std::in_place};
};

}  // namespace qvx::zelk::ha
