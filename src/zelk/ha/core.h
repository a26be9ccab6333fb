#pragma once

#include <span>
#include <string>
#include <vector>

#include "zelk/ha/connections.h"
#include "zelk/ha/outside.h"
#include "zelk/ha/request.h"

namespace qvx::zelk::ha {

/// The high-availability layer of one process, without threads, sockets or a clock: whoever drives it hands
/// in datagrams and requests, calls `tick` when `due` says so, and takes out what came of it. Nothing is ever
/// called back but `Outside`.
class HaCore {
 public:
  explicit HaCore(Home home) : home_(std::move(home)), connections_(home_) {}
  HaCore(const HaCore&) = delete;

  void received(std::span<const char> datagram, LocalId socket, const Address& from, Millis now) {
    connections_.nodes().received({datagram.data(), datagram.size()}, socket, from, now);
  }
  /// One that finds no memory (std::bad_alloc) is still whole, unless it may fail.
  void submit(Request&& request, Millis now) { connections_.submit(std::move(request), now); }

  void tick(Millis now);
  Millis due() const;  ///< when the next tick has something to do

  std::vector<Event> take_events() { return std::exchange(connections_.events, {}); }
  std::vector<Errand> take_errands() { return std::exchange(connections_.nodes().errands, {}); }

  // What the machine and the daemon say.
  void add_local(const Interface& what) { connections_.nodes().add_local(what); }
  void remove_local(const Interface& what) { connections_.nodes().remove_local(what); }

  /// Whether to ask for the interfaces of this host, once for each that was given up.
  bool should_ask_for_interfaces() {
    return std::exchange(connections_.nodes().lacks_interfaces, false) || home_.locals.empty();
  }

  void add_remote(const std::string& host, const std::string& name, const Interface& what, Millis now);
  void remove_remote(const std::string& host, const std::string& name, const Interface& what);
  void monitor(const std::string& host, const std::string& name, Millis now);
  void could_not_monitor(const std::string& host, const std::string& name) {
    connections_.nodes().could_not_monitor(host, name);
  }
  void invalidate(const std::string& host, const std::string& name, Millis now);

  /// May change at any time; endpoints keep their limits.
  Home& home() { return home_; }

  /// Ends all connections, orderly. The peers have everything when `is_quiet`; without that, they may have to
  /// find out.
  void stop(uint32_t code) { connections_.end_all(code); }
  bool is_quiet() const;

  /// Until when it is worth while to wait for that, after a stop at the moment `stopped`.
  Millis farewell_ends(Millis stopped) const;

  const Endpoint* find(EndpointId endpoint) const { return connections_.find(endpoint).get(); }
  std::string text() const;  ///< what is left in it

  struct Counts {
    size_t peers, interfaces, endpoints;
  };
  Counts counts() const {
    return {connections_.nodes().all().size(), home_.locals.size(), connections_.size()};
  }

 private:
  Home home_;
  Connections connections_;
};

}  // namespace qvx::zelk::ha
