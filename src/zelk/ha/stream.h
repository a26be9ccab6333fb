#pragma once

#include <cstdint>
#include <deque>
#include <functional>
#include <limits>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <utility>

#include "zelk/ha/message.h"
#include "zelk/ha/packet.h"

namespace qvx::zelk::ha {

// The numbered packets between two processes, both ways. Knows no names, paths or time limits. What finds no
// memory changes nothing, so it can be tried again.

/// Milliseconds since some moment before everything else.
using Millis = int64_t;
constexpr Millis kNever = std::numeric_limits<Millis>::max();

/// Names a caller's request to him; 0 for none.
using RequestId = uint64_t;

/// What the endpoints want to know of a message on its way.
struct Record {
  enum Kind : uint8_t {
    kNone,
    kSend,
    kSendTo,
    kConnectAck,
    kDisconnect,  ///< says no more than the end of all connections
  };

  Kind kind = kNone;
  EndpointId endpoint = 0;
  RequestId waiting = 0;  ///< who is told when it has arrived
  Millis limit = kNever;
  Millis patience = 0;  ///< so long after each sign that the peer takes messages, the limit isn't reached
};

constexpr uint32_t kMostParts = 65535;  ///< of one message: they are numbered with 16 bits
constexpr uint64_t kLongestMessage = uint64_t(kMostParts) * kMostData - 1;

/// How much of a message goes into each packet: no more than must be.
constexpr size_t part_size(uint64_t size) {
  return size / kWholeData < kMostParts ? kWholeData : size_t(size / kMostParts + 1);
}

/// Something to be sent. Cut into packets only when these are sent.
struct Parcel {
  Parcel(PacketType type, std::string body, const Record& record = {});

  /// The data of a packet.
  std::string_view part(uint32_t index) const {
    return is_fragmented() ? std::string_view(body).substr(index * part_size, part_size) : body;
  }
  bool is_fragmented() const { return parts > 1; }
  size_t most_bytes() const { return parts * part_size; }

  const PacketType type;
  std::string body;
  Record record;
  const size_t part_size;
  const uint32_t parts;
  uint32_t begun = 0;       ///< so many parts have a number
  bool is_dropped = false;  ///< no further part gets a number
  uint16_t fragment_message = 0;
};

/// What goes to the peer. A packet gets its number when it is sent for the first time, and is then sent until
/// it has been acknowledged: a gap would cost the peer all that follows.
class Outgoing {
 public:
  static constexpr size_t kWindow = 11 * kMostData;  ///< bytes in flight, if all were packets like the next

  struct InFlight {
    Sequence number;
    std::shared_ptr<Parcel> parcel;
    uint32_t part;
    uint32_t tries = 0;
    Millis sent = 0;
    uint32_t path = 0;
  };

  explicit Outgoing(Sequence last_number) : last_number_(last_number) {}

  /// Parcels of one connection keep their order. Connections take turns, with a parcel each: peers can't tell
  /// the parts of two messages from each other when they come mixed.
  void put(std::shared_ptr<Parcel> parcel, EndpointId connection = 0) {
    waiting_.emplace(connection, std::move(parcel));
  }

  /// Numbers it at once, before all that waits.
  void put_first(std::shared_ptr<Parcel> parcel);

  /// Numbers what the window takes.
  void fill();

  /// The peer has everything up to `last`. Calls `arrived` for each parcel that is through. True when there
  /// was something of a message among it.
  template <class Arrived>
  bool acknowledge(Sequence last, const Arrived& arrived) {
    bool has_message = false;
    if (precedes(last_number_, last)) return false;  // never sent
    while (!in_flight_.empty() && !precedes(last, in_flight_.front().number)) {
      const InFlight& done = in_flight_.front();
      has_message |= done.parcel->type == PacketType::send;
      if (done.part + 1 == done.parcel->parts) arrived(*done.parcel);
      in_flight_.pop_front();
    }
    return has_message;
  }

  /// Takes over the messages to ports that `last`, the stream to the peer's last life, hasn't sent whole:
  /// they can't have arrived. This one is new. Needs no memory.
  void take_over(Outgoing& last);

  /// Gives up what has no number yet. What lies in the queue goes with the next `forget_dropped`.
  static void drop(Parcel& parcel);
  void forget_dropped();

  /// Calls `visit` for each parcel that is not through.
  template <class Visit>
  void for_each(const Visit& visit) const {
    const Parcel* last = nullptr;
    for (const InFlight& packet : in_flight_) {
      if (packet.parcel.get() != last) visit(packet.parcel);
      last = packet.parcel.get();
    }
    for (const auto& [connection, parcel] : waiting_) {
      if (parcel.get() != last) visit(parcel);
    }
  }

  std::deque<InFlight>& in_flight() { return in_flight_; }
  const std::deque<InFlight>& in_flight() const { return in_flight_; }
  bool is_empty() const { return in_flight_.empty() && waiting_.empty(); }
  bool is_missed() const;  ///< whether the peer would miss something if all this were forgotten
  size_t waiting() const { return waiting_.size(); }  ///< parcels, not all of which have a number
  Sequence last_number() const { return last_number_; }
  Sequence min_ack() const { return in_flight_.empty() ? last_number_ : in_flight_.front().number; }

 private:
  /// Turns go from new connections to old ones. The other way round there would always be newer ones to come
  /// before the oldest, where a program makes an endpoint for each message.
  using Waiting = std::multimap<EndpointId, std::shared_ptr<Parcel>, std::greater<>>;

  Waiting::iterator next();
  void number(const std::shared_ptr<Parcel>& parcel);

  Sequence last_number_;
  uint16_t fragmented_ = 0;
  std::deque<InFlight> in_flight_;
  Waiting waiting_;
  EndpointId turn_ = 0;  ///< whose parcel got the last number
};

/// What a peer sent, whole.
struct Arrival {
  PacketType type;
  Sequence number;  ///< 0 when it came in fragments
  std::string body;
};

/// What comes from the peer: once, and in the order of its numbers.
class Incoming {
 public:
  explicit Incoming(Sequence last_number) : contiguous_(last_number) {}

  /// False when it is known already, so our acknowledgement was lost.
  bool take(const Packet& packet, Millis now);

  /// The peer sends nothing below `min_ack` again. What has come of it still counts.
  void skip(Sequence min_ack);

  /// The first that is whole, until `pop`; null when there is none.
  Arrival* next() { return ready_.empty() ? nullptr : &ready_.front(); }
  void pop() { ready_.pop_front(); }

  /// Drops early packets that came before `limit`; the peer sends them again. Answers the first.
  std::optional<PacketHeader> drop_older(Millis limit);

  /// Whether something has come, but not what was sent before it.
  bool has_gap() const { return !ahead_.empty(); }

  /// Everything up to this one has come, or will never come.
  Sequence contiguous() const { return contiguous_; }

  /// Bytes that wait for what is missing, at most.
  size_t unfinished() const { return whole_.size() + early_; }

 private:
  static constexpr uint32_t kMostAhead = 256;  ///< far more than a peer's window

  struct Early {
    PacketHeader header;
    std::string body;
    Millis came;
  };

  void advance();
  void accept(const PacketHeader& header, std::string_view body);
  void forget(std::optional<Early>& early);

  Sequence contiguous_;
  Sequence given_up_ = 0;                   ///< gaps below are no longer waited for; 0: none
  std::deque<std::optional<Early>> ahead_;  ///< the first place is that of the next number
  size_t early_ = 0;                        ///< bytes in there
  std::deque<Arrival> ready_;

  // A message that comes in fragments.
  std::string whole_;
  uint16_t whole_message_ = 0, next_fragment_ = 0;  ///< 0: none has begun
};

}  // namespace qvx::zelk::ha
