#include "zelk/ha/stream.h"

#include <algorithm>

namespace qvx::zelk::ha {
namespace {

constexpr size_t kMostReserved =
    1 << 20;  ///< bytes for a message that has only begun: the rest need not come

}  // namespace

Parcel::Parcel(PacketType type, std::string body, const Record& record)
    : type(type),
      body(std::move(body)),
      record(record),
      part_size(ha::part_size(this->body.size())),
      parts(type == PacketType::send && this->body.size() > part_size
                ? uint32_t(this->body.size() / part_size + 1)
                : 1) {}

void Outgoing::number(const std::shared_ptr<Parcel>& parcel) {
  in_flight_.push_back({following(last_number_), parcel, parcel->begun});
  last_number_ = following(last_number_);
  if (parcel->is_fragmented() && parcel->begun == 0) parcel->fragment_message = ++fragmented_;
  ++parcel->begun;
}

void Outgoing::put_first(std::shared_ptr<Parcel> parcel) {
  while (parcel->begun < parcel->parts) number(parcel);
}

void Outgoing::fill() {
  while (!waiting_.empty()) {
    const auto next = this->next();
    const Parcel& parcel = *next->second;
    if (!parcel.is_dropped) {
      if (in_flight_.size() * parcel.part_size >= kWindow) return;
      number(next->second);
      turn_ = next->first;
    }
    if (parcel.is_dropped || parcel.begun == parcel.parts) waiting_.erase(next);
  }
}

/// The parcel that has begun, or else that of the next connection.
Outgoing::Waiting::iterator Outgoing::next() {
  const auto last = waiting_.lower_bound(turn_);
  if (last != waiting_.end() && last->first == turn_ && last->second->begun != 0) return last;
  const auto next = waiting_.upper_bound(turn_);
  return next == waiting_.end() ? waiting_.begin() : next;
}

void Outgoing::take_over(Outgoing& last) {
  waiting_.swap(last.waiting_);
  std::erase_if(waiting_, [](const auto& entry) { return entry.second->record.kind != Record::kSendTo; });
  const auto begun =
      std::ranges::find_if(waiting_, [](const auto& entry) { return entry.second->begun != 0; });
  if (begun == waiting_.end()) return;
  Parcel& parcel = *begun->second;  // the only one of which parts may be in flight
  parcel.begun = 0;
  std::erase_if(last.in_flight_, [&](const InFlight& packet) { return packet.parcel.get() == &parcel; });
}

bool Outgoing::is_missed() const {
  const auto counts = [](const std::shared_ptr<Parcel>& parcel) {
    return parcel->type == PacketType::send && !parcel->is_dropped &&
           parcel->record.kind != Record::kDisconnect;
  };
  return std::ranges::any_of(in_flight_, counts, &InFlight::parcel) ||
         std::ranges::any_of(waiting_, counts, &Waiting::value_type::second);
}

void Outgoing::drop(Parcel& parcel) {
  parcel.is_dropped = true;
  if (parcel.begun == 0) std::string().swap(parcel.body);  // an assignment would keep the memory
}

void Outgoing::forget_dropped() {
  std::erase_if(waiting_, [](const auto& entry) { return entry.second->is_dropped; });
}

bool Incoming::take(const Packet& packet, Millis now) {
  const Sequence number = packet.header.sequence;
  if (!precedes(contiguous_, number)) return false;
  const uint32_t place = number - contiguous_ - 1 - (number < contiguous_);  // 0 is no number
  if (place == 0) {
    accept(packet.header, packet.body);
    if (!ahead_.empty()) {
      forget(ahead_.front());
      ahead_.pop_front();
    }
    contiguous_ = number;
    advance();
    return true;
  }
  if (place >= kMostAhead) return true;
  if (place >= ahead_.size()) ahead_.resize(place + 1);
  if (ahead_[place]) return false;
  ahead_[place] = Early{packet.header, std::string(packet.body), now};
  early_ += packet.body.size();
  advance();
  return true;
}

void Incoming::skip(Sequence min_ack) {
  if (min_ack == 0) return;
  given_up_ = given_up_ == 0 || precedes(given_up_, min_ack) ? min_ack : given_up_;
  advance();
}

void Incoming::advance() {
  for (;;) {
    const bool has_come = !ahead_.empty() && ahead_.front();
    const bool is_given_up = given_up_ != 0 && precedes(following(contiguous_), given_up_);
    if (!has_come && !is_given_up) return;
    if (ahead_.empty()) {
      contiguous_ = given_up_ == 1 ? UINT32_MAX : given_up_ - 1;
      return;
    }
    if (const std::optional<Early>& early = ahead_.front()) accept(early->header, early->body);
    forget(ahead_.front());
    ahead_.pop_front();
    contiguous_ = following(contiguous_);
  }
}

void Incoming::accept(const PacketHeader& header, std::string_view body) {
  const bool is_fragment = header.type == PacketType::send && header.flags & PacketHeader::kFragment;
  if (!is_fragment) {
    ready_.push_back({header.type, header.sequence, std::string(body)});
    next_fragment_ = 0;
    std::string().swap(whole_);
    return;
  }
  if (header.fragment == 1) {
    whole_.clear();
    whole_message_ = header.fragment_message;
  } else if (header.fragment != next_fragment_ || header.fragment_message != whole_message_) {
    next_fragment_ = 0;  // a part is missing, so the rest is of no use
    std::string().swap(whole_);
    return;
  }
  const size_t announced = header.fragment == 1 ? header.fragment_count * body.size() : 0;
  whole_.reserve(std::max(whole_.size() + body.size(), std::min(announced, kMostReserved)));
  const bool is_last = header.fragment >= header.fragment_count;
  if (is_last) ready_.push_back({header.type, 0, {}});
  whole_.append(body);
  next_fragment_ = uint16_t(header.fragment + 1);
  if (!is_last) return;
  next_fragment_ = 0;
  ready_.back().body.swap(whole_);
}

void Incoming::forget(std::optional<Early>& early) {
  if (early) early_ -= early->body.size();
  early.reset();
}

std::optional<PacketHeader> Incoming::drop_older(Millis limit) {
  std::optional<PacketHeader> first;
  for (std::optional<Early>& early : ahead_) {
    if (!early || early->came >= limit) continue;
    if (!first) first = early->header;
    forget(early);
  }
  return first;
}

}  // namespace qvx::zelk::ha
