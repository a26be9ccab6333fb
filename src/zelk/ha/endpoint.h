#pragma once

#include <algorithm>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "zelk/ha/peer.h"
#include "zelk/ha/request.h"
#include "zelk/ha/room.h"

namespace qvx::zelk::ha {

/// How the two ends of a connection are called.
struct EndpointNames {
  std::string port{}, peer_host{}, peer_port{};
};

/// Messages on their way, in their order. Mostly the first one leaves.
class Sends {
 public:
  size_t size() const { return count_; }
  size_t most_bytes() const { return most_bytes_; }
  void make_room() { ha::make_room(parcels_, 1); }
  void add(std::shared_ptr<Parcel> parcel) {
    most_bytes_ += parcel->most_bytes();
    parcels_.push_back(std::move(parcel));
    ++count_;
  }
  void remove(const Parcel& parcel) {
    const auto is_it = [&](const auto& each) { return each.get() == &parcel; };
    take_out(*std::find_if(parcels_.begin() + ptrdiff_t(first_), parcels_.end(), is_it));
    close_gaps();
  }
  template <class Condition>
  void remove_if(const Condition& leaves) {
    for (auto& parcel : parcels_) {
      if (parcel && leaves(*parcel)) take_out(parcel);
    }
    close_gaps();
  }

 private:
  void take_out(std::shared_ptr<Parcel>& parcel) {
    most_bytes_ -= parcel->most_bytes();
    parcel = nullptr;
    --count_;
  }

  /// One that stays long must not leave room for all that pass it.
  void close_gaps() {
    while (first_ < parcels_.size() && !parcels_[first_]) ++first_;
    if (parcels_.size() <= 2 * count_) return;
    std::erase(parcels_, nullptr);
    first_ = 0;
  }

  std::vector<std::shared_ptr<Parcel>> parcels_;  ///< null: has left
  size_t first_ = 0;                              ///< that is still there
  size_t count_ = 0, most_bytes_ = 0;
};

/// One end of a connection, or a port that takes connections and data from anywhere.
struct Endpoint : EndpointNames {
  enum State : uint8_t {
    kIdle,
    kConnecting,  ///< also after a connect that failed: there is only one try
    kConnected,
    kEnded,
  };

  explicit Endpoint(EndpointId id) : id(id) {}
  ~Endpoint() { use(nullptr); }
  Endpoint(const Endpoint&) = delete;
  Endpoint& operator=(const Endpoint&) = delete;

  /// Sets `peer`, which knows how many endpoints need it.
  void use(std::shared_ptr<Peer> whom) {
    if (peer) --peer->users;
    peer = std::move(whom);
    if (peer) ++peer->users;
  }

  /// Whether a caller may send one more before something has arrived.
  bool has_room() const {
    constexpr size_t kMostBytes = 4 << 20;
    return sending.size() < limits.most_sends && sending.most_bytes() < kMostBytes;
  }

  std::string text() const;

  const EndpointId id;
  State state = kIdle;
  EndpointLimits limits{};
  bool has_published = false;  ///< its port is known to the daemon, and goes when it closes
  uint32_t cause = 0;          ///< why it ended

  std::shared_ptr<Peer> peer{};
  EndpointId peer_id = 0;

  // Sends on their way, and those of them whose callers wait for room.
  Sends sending{};
  std::vector<std::shared_ptr<Parcel>> waiting{};

  // While it connects, or while the peer does not yet know that it was accepted: what was sent for that.
  std::shared_ptr<Parcel> opening{};
  Millis limit = kNever;
  RequestId request = 0;
  Destination to{};
  uint64_t cookie = 0;

  std::string share{};      ///< whose it has, see `Connections::shares_`
  EndpointId listener = 0;  ///< that will be told of this accepted endpoint; 0 when it has been
  bool is_delivering = false;
  std::vector<Event> held{};  ///< for an owner who is not ready
  size_t held_size = 0;       ///< in bytes
};

}  // namespace qvx::zelk::ha
