#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <queue>
#include <random>
#include <set>
#include <string>
#include <tuple>
#include <vector>

#include "zelk/ha/core.h"

namespace qvx::zelk::ha {

/// A few hosts with several networks between them, and a program on each that connects, sends and closes at
/// random. Everything happens in one thread, on a clock of its own, and again in the same way for the same
/// seed.
class Simulation {
 public:
  struct Plan {
    uint32_t seed = 0;
    bool is_bootstrap = true;
    unsigned hosts = 2, subnets = 2;
    uint32_t most_sends = 100;
    Sequence first_number = 0;
    double shortage = 0;         ///< how often an allocation of the layer fails
    uint32_t limit = 9000;       ///< for sends and connects, in milliseconds
    Millis shown_from = kNever;  ///< prints every packet from then on
  };

  explicit Simulation(const Plan& plan);
  ~Simulation();

  /// Lets things happen for a while: messages, restarts, losses, cuts.
  void rage(Millis time);

  /// Repairs all networks and waits until everything must have settled.
  void heal();

  void run(Millis time);
  Millis time_until(const std::function<bool()>& condition);  ///< at most a minute

  // Between the first two hosts.
  void connect();
  void connect_back();
  void say();                                                                           ///< on the connection
  void say_to_port(uint32_t size = 10);                                                 ///< without one
  void cut(unsigned subnet, unsigned from) { cuts_.insert({subnet, from, 1 - from}); }  ///< nobody is told
  void mend() { cuts_.clear(); }
  void take_down(unsigned subnet) { down_.insert({subnet, 0}); }  ///< the first host's interface
  void restart_peer() { start(1); }
  void lack_memory(double how_often) { shortage_ = how_often; }

  /// Another process takes the second host's place, with a name of its own.
  void replace_peer(const std::string& host) { start(1, host); }
  void end_peer();                   ///< orderly
  void connect_from(unsigned host);  ///< to the first one
  HaCore::Counts counts() const;     ///< of the first one

  void close_everything();

  /// All that must hold when nothing happens any more. Complaints end up in `faults`.
  void check_agreement();
  void check_nothing_left();

  std::vector<std::string> faults;
  uint64_t datagrams = 0;                       ///< sent so far
  std::map<unsigned, uint64_t> datagrams_over;  ///< by subnet
  uint64_t connected = 0, received = 0, ended = 0, restarts = 0;

 private:
  class Process;
  friend class Process;

  struct Datagram {
    Millis arrives;
    uint64_t order;
    Address from, to;
    unsigned subnet, sender;
    std::shared_ptr<const std::string> bytes;
    bool operator<(const Datagram& other) const {
      return std::tie(other.arrives, other.order) < std::tie(arrives, order);
    }
  };

  uint32_t roll(uint32_t sides) { return uint32_t(random_() % sides); }
  bool happens(double chance) { return double(random_() % 1000000) < chance * 1e6; }
  void fault(const std::string& text);

  /// Has the layer do something. False when it found no memory.
  template <class Step>
  bool has_memory_for(const Step& step);

  /// As the worker does with what must not fail.
  template <class Step>
  void insist(const Step& step) {
    while (!has_memory_for(step)) continue;
  }

  void start(unsigned host, const std::string& name = {});
  const Process* find(uint64_t end) const;  ///< null when it is gone
  void act();
  void step(Millis end);
  void post(unsigned subnet, unsigned sender, const Address& from, const Address& to, std::string bytes);
  void deliver(const Datagram& datagram);
  void carry_out(Process& process, const Errand& errand);  ///< as the daemon would

  Plan plan_;
  std::mt19937 random_;
  Millis now_ = 1000;
  uint64_t order_ = 0;
  uint32_t starts_ = 0;
  uint64_t said_to_ports_ = 0;
  uint16_t last_port_ = 1000;
  std::vector<std::unique_ptr<Process>> processes_;
  std::priority_queue<Datagram> air_;
  double loss_ = 0, doubles_ = 0, shortage_ = 0;
  Millis delay_ = 1;
  std::set<std::tuple<unsigned, unsigned, unsigned>> cuts_;  ///< subnet, from, to: nothing passes, silently
  std::set<std::pair<unsigned, unsigned>> down_;             ///< subnet, host: sending fails
  std::set<std::pair<std::string, std::string>> monitors_;   ///< who asked the daemon about whom
  std::map<uint64_t, std::vector<uint32_t>> sent_;           ///< sizes, by who sent
};

}  // namespace qvx::zelk::ha
