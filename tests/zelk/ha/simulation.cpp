/*
 * Runs several protocol cores in one thread, joined by a network that is only a queue of
 * datagrams, on a clock that jumps from one happening to the next. What a core sends goes through
 * send and post into air_, comes out in step, and reaches the cores through deliver and receive.
 * Then work ticks the cores, passes errands between them and turns their events into records of
 * each endpoint. The checks compare these records with what was sent, and a contradiction goes to
 * faults, which ends a run. Chances come from one seeded generator, so an added or reordered draw
 * changes what a seed does.
 */
#include "zelk/ha/simulation.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

#include "net/address.h"
#include "platform/text.h"
#include "qvx/zelk_codes.h"
#include "support/short_of_memory.h"
#include "zelk/ha/texts.h"

namespace qvx::zelk::ha {
namespace {

constexpr const char* kGroup = "224.0.0.251:42424";
constexpr Millis kSlack = 20;
constexpr size_t kLargest = 200000;

Address address(const std::string& text) { return *net::parse_address(text); }

/// What message `index` of a sender holds. The first one of each connection says who that is.
std::string content(uint64_t sender, size_t index, uint32_t size) {
  // Made once, by a generator of its own with the default seed, so the bytes are the same in each
  // run and take no draw from the simulation. The 256 extra bytes leave room for the greatest
  // offset, 255, before a message of kLargest bytes.
  static const std::string noise = [] {
    std::string bytes(kLargest + 256, '\0');
    std::mt19937 random;
    for (char& byte : bytes) byte = char(random());
    return bytes;
  }();
  if (index == 0) return std::string(reinterpret_cast<const char*>(&sender), sizeof sender);
  // The offset tells neighbours apart: for sender 2, message 3 begins at (62 + 21) % 256 = 83 and
  // message 4 at 90. A receiver can rebuild what it should have got from sender, index and size
  // alone.
  return noise.substr((sender * 31 + index * 7) % 256, size);
}

/// How a message to a port begins.
struct ToPort {
  uint64_t sender, number, size;  ///< each has a higher number than those before
};
// The cap keeps a garbled size, which take_from_anywhere may read from received data, within what
// the noise holds.
std::string to_port(const ToPort& head) {
  return std::string(reinterpret_cast<const char*>(&head), sizeof head) +
         content(head.sender, head.number, uint32_t(std::min<uint64_t>(head.size, kLargest)));
}

}  // namespace

// A step that throws may have done part of its work, and insist then runs it again from the start,
// so a step must bear being repeated.
template <class Step>
bool Simulation::has_memory_for(const Step& step) {
  // The test for zero comes first, so that allocations take no draw while memory is plentiful.
  const std::function<bool()> fails = [this] { return shortage_ > 0 && happens(shortage_); };
  try {
    const LittleMemory little(fails);
    step();
    return true;
  } catch (const std::bad_alloc&) {
    return false;
  }
}

// One life of the program on a host: the core, its sockets, and what the program knows of its
// endpoints. A restart replaces the whole object. What must outlast it, such as the sizes in
// sent_, is kept in the world.
class Simulation::Process final : public Outside {
 public:
  // start_ is new for each life. Without bootstrap it goes into the name, so the third process to
  // start is ha-3. With bootstrap all are called ha, and a restarted one bears the name of its
  // predecessor.
  Process(Simulation& world, unsigned host, const std::string& host_name)
      : world_(world),
        host_(host),
        host_name_(host_name),
        start_(++world.starts_),
        name_(world.plan_.is_bootstrap ? "ha" : format("ha-%u", start_)),
        core_(Home{Work(LibraryContext::silent()), host_name_, name_, "cluster", world.plan_.is_bootstrap,
                   timers(world.plan_), *this, [this] { return uint32_t(world_.random_()); },
                   uint32_t(world.random_()), world.plan_.first_number}) {
    for (unsigned subnet = 0; subnet < world.plan_.subnets; ++subnet) core_.add_local(interface(subnet));
    listener_ = make_endpoint();
    submit({Request::kListen, listener_, 0, {}, "server"});
  }

  static Timers timers(const Plan& plan) {
    Timers timers;
    timers.send = timers.connect = plan.limit;
    timers.live = 60000;
    timers.most_sends = plan.most_sends;
    return timers;
  }
  Interface interface(unsigned subnet) const {
    return {address(format("10.0.%u.%u", subnet, host_ + 1)),
            address(format("10.0.%u.0", subnet)),
            address("255.255.255.0"),
            format("eth%u", subnet),
            {}};
  }

  // Outside

  std::optional<Sockets> open(LocalId local, const Interface& what) override {
    // The core may call this while its own allocations are made to fail, which must not hit the
    // containers of the simulation.
    const EnoughMemory for_the_world;
    const unsigned subnet = what.address.address[2];
    if (world_.down_.count({subnet, host_})) return std::nullopt;
    // Each socket gets a port not used before, 1001 for the first, so a datagram still on its way
    // to a closed socket doesn't reach its successor.
    Sockets sockets{address(net::to_text(what.address) + format(":%u", ++world_.last_port_)), {}};
    if (world_.plan_.is_bootstrap) sockets.everyone = {address(kGroup)};
    sockets_[local] = {subnet, sockets.address};
    return sockets;
  }
  void close(LocalId local) override { sockets_.erase(local); }
  bool send(LocalId local, const Address& to, std::string_view header, std::string_view body) override {
    const EnoughMemory for_the_world;
    const Socket& socket = sockets_.at(local);
    // Only an interface that is down makes sending fail. A cut is looked at on delivery, so the
    // sender learns nothing of it.
    if (world_.down_.count({socket.subnet, host_})) return false;
    Address from = socket.address;
    if (is_same(to, address(kGroup))) from.port = to.port;  // groups may have a socket of their own
    world_.post(socket.subnet, host_, from, to, std::string(header).append(body));
    return true;
  }
  // The new endpoint stays hidden until the kAccept event shows it to the program. It isn't
  // entered with a request, so nothing is submitted from within the core's own call.
  EndpointId accept(EndpointId listener) override {
    const EnoughMemory for_the_world;
    if (listener != listener_) return 0;
    return make_endpoint(false);
  }

  void receive(const Datagram& datagram) {
    const PacketHeader header =
        read_packet(Work(LibraryContext::silent()), *datagram.bytes, datagram.from).header;
    Sequence& taken = taken_.emplace(header.from, world_.plan_.first_number).first->second;
    // Must come before the next line, which overwrites the value compared here. Only a number that
    // moves forward counts as progress, so a repeated acknowledgement doesn't give the waiting
    // sends more time.
    if (precedes(taken, header.last_sequence)) last_progress_ = world_.now_;
    if (precedes(taken, header.last_sequence)) taken = header.last_sequence;
    // Goes over a copy, as the core may open or close sockets while it handles the datagram.
    for (const auto& [local, socket] : std::map<LocalId, Socket>(sockets_)) {
      const bool is_mine = is_same(datagram.to, socket.address) || is_same(datagram.to, address(kGroup));
      // The subnet has to be compared too, because the group's address is the same on all of them.
      if (socket.subnet != datagram.subnet || !is_mine) continue;
      // What lies behind the datagram must not be read.
      const std::unique_ptr<char[]> exact(new char[datagram.bytes->size()]);
      datagram.bytes->copy(exact.get(), datagram.bytes->size());
      // Tried once only, unlike a tick: the core has to cope with a shortage here by itself, so an
      // exception that gets out is a fault.
      const bool has_memory = world_.has_memory_for([&] {
        core_.received({exact.get(), datagram.bytes->size()}, local, datagram.from, world_.now_);
      });
      if (!has_memory) world_.fault("a datagram finds no memory, and nobody takes that");
    }
  }

  // Ticks until nothing is due, then takes events, then looks for overdue requests. In this order,
  // a request that ends at the last moment is struck off before its limit is checked.
  void work() {
    for (int ticks = 0; core_.due() <= world_.now_; ++ticks) {
      // The clock stands still in this loop, so a core that stays due after 100 ticks would keep
      // it going for good.
      if (ticks == 100) return world_.fault("ticks without end:\n" + core_.text());
      world_.insist([&] { core_.tick(world_.now_); });
      for (const Errand& errand : core_.take_errands()) world_.carry_out(*this, errand);
    }
    for (Event& event : core_.take_events()) take(event);
    for (const auto& [request, limit] : requests_) {
      // A send may outlast its own limit while peers make progress. With a limit of 9000, one
      // submitted at 1000 is due by 10020, but progress at 8000 extends that to 17020.
      if (sends_.count(request) && world_.now_ <= last_progress_ + world_.plan_.limit + kSlack) continue;
      if (world_.now_ > limit) world_.fault(format("request %u has not ended in time", unsigned(request)));
    }
  }

  // The program

  EndpointId make_endpoint(bool is_entered = true) {
    const EndpointId id = ++last_endpoint_;
    ends_[id].is_hidden = !is_entered;
    const Plan& plan = world_.plan_;
    if (is_entered) submit({Request::kEnter, id, 0, {}, {}, {}, {plan.limit, plan.limit, plan.most_sends}});
    return id;
  }

  // The last part must be the name under which the constructor has the listener listen.
  Destination server() const { return {host_name_, name_, "server"}; }

  void connect(const Process& to) {
    const EndpointId id = make_endpoint();
    ends_[id].is_connecting = true;
    // After a failure the endpoint is neither connecting nor live, which lets act pick it and
    // close it.
    if (!submit({Request::kConnect, id, 0, to.server()})) ends_[id].is_connecting = false;
  }

  // Notes the size in the world's list before submitting, for the receiver to check against. A
  // message that finds no memory is taken off again, or the receiver would expect one that never
  // left. The first one is tried until it succeeds.
  void say(EndpointId id, uint32_t size) {
    End& end = ends_.at(id);
    if (!end.is_live) return;
    std::vector<uint32_t>& sizes = world_.sent_[name_of(id)];
    const std::string data = content(name_of(id), sizes.size(), size);
    sizes.push_back(size);
    const bool is_first = sizes.size() == 1;  // without it the other end wouldn't know who this is
    while (!submit({Request::kSend, id, 0, {}, {}, Request::for_sending(data, false)})) {
      if (!is_first) return sizes.pop_back();
    }
  }

  /// On the first connection.
  void say_first() {
    // There must be a live connection, since the result of the search is used unchecked. The one
    // with the lowest id is taken.
    const auto is_live = [](const auto& entry) { return entry.second.is_live; };
    say(std::find_if(ends_.begin(), ends_.end(), is_live)->first, 100);
  }

  void say_to(const Process& to, uint32_t size) {
    // The counter is shared by all processes, so a receiver sees gaps in the numbers of one
    // sender, but they still rise.
    const std::string data = to_port({start_, ++world_.said_to_ports_, size});
    submit({Request::kSend, listener_, 0, to.server(), {}, Request::for_sending(data, true)});
  }

  void close_end(EndpointId id) {
    ends_.at(id).is_live = false;
    ends_.at(id).is_closed = true;
    submit({Request::kClose, id});
  }

  // Picks one endpoint the program may use and takes its next step: an accepted one is first made
  // ready, a dead one is closed, and a live one mostly sends up to five messages.
  void act() {
    std::vector<EndpointId> open;
    for (const auto& [id, end] : ends_) {
      if (id != listener_ && !end.is_closed && !end.is_connecting && !end.is_hidden) open.push_back(id);
    }
    // Must come before the roll, which would otherwise divide by zero.
    if (open.empty()) return;
    const EndpointId id = open[world_.roll(uint32_t(open.size()))];
    End& end = ends_.at(id);
    if (end.is_accepted && !end.is_ready) {
      make_ready(id);
    } else if (!end.is_live || world_.happens(0.05)) {
      close_end(id);
    } else {
      for (uint32_t messages = world_.roll(6); messages > 0; --messages)
        say(id, world_.happens(0.1) ? world_.roll(kLargest) : world_.roll(300));
    }
  }

  // Makes ready what act has not got to. Without this, an accepted end would never send its name,
  // and check_agreement would find its partner without a peer.
  void settle() {
    for (const EndpointId id : std::exchange(accepted_, {})) {
      if (const End& end = ends_.at(id); !end.is_ready && !end.is_closed) make_ready(id);
    }
  }

  // Unlike act, this closes the listener and unfinished connects as well. Hidden endpoints are
  // left to the core, as the program has never heard of them.
  void close_everything() {
    for (const auto& [id, end] : std::map<EndpointId, End>(ends_)) {
      if (!end.is_closed && !end.is_hidden) close_end(id);
    }
  }

  // Checks

  void check_agreement() {
    // Each live end looks for its partner in the other process, which must be live, name this end
    // in return, and have received as many messages as were sent here. As both ends do so, both
    // directions are covered.
    for (const auto& [id, end] : ends_) {
      if (!end.is_live) continue;
      const std::string who = format("endpoint %u of %s", unsigned(id), host_name_.c_str());
      const Process* const other = world_.find(end.peer);
      // Without the other process this iterator is only a filler, and the condition below tests
      // `other` before it looks at the partner.
      const auto partner = other ? other->ends_.find(EndpointId(uint32_t(end.peer))) : ends_.end();
      if (end.peer == 0 || !other || partner == other->ends_.end() || !partner->second.is_live ||
          partner->second.peer != name_of(id)) {
        world_.fault(who + " lives alone");
      } else if (partner->second.received != world_.sent_[name_of(id)].size()) {
        world_.fault(who + format(" has sent %u messages, but %u arrived",
                                  unsigned(world_.sent_[name_of(id)].size()),
                                  unsigned(partner->second.received)));
      }
    }
    if (!requests_.empty()) world_.fault("a request has not ended");
  }

  void check_nothing_left() {
    // Hidden endpoints count too, so the core must release those that the program never got to
    // see.
    for (const auto& [id, end] : ends_) {
      if (!end.is_gone) world_.fault(format("endpoint %u was never released", unsigned(id)));
    }
    // The text has to begin with this: "10 endpoints" contains it as well, but at position 1.
    if (!core_.is_quiet() || core_.text().find("0 endpoints") != 0)
      world_.fault("something is left:\n" + core_.text());
  }

  HaCore& core() { return core_; }
  unsigned host() const { return host_; }
  uint32_t start() const { return start_; }

 private:
  struct Socket {
    unsigned subnet;
    Address address;
  };
  // An end that connects goes from is_connecting to is_live, an accepted one from is_hidden to
  // is_accepted and is_live, then to is_ready. is_closed is set when the program closes it,
  // is_gone when the core reports kClosed.
  struct End {
    bool is_hidden = false, is_connecting = false, is_accepted = false, is_ready = false, is_live = false,
         is_closed = false, is_gone = false, has_ended = false, has_failed_send = false;
    uint64_t peer = 0;  ///< name of the other end, from its first message
    size_t received = 0;
  };

  // Unique over all lives: endpoint 3 of start 2 is 2 * 2^32 + 3 = 8589934595. The cast has to
  // come before the shift, which would be too wide for 32 bits.
  uint64_t name_of(EndpointId id) const { return uint64_t(start_) << 32 | id; }

  /// False when the request has failed, since there is no memory for it.
  bool submit(Request request) {
    request.id = ++last_request_;
    // Noted before the core gets the request, so that take finds it when its event comes.
    requests_[request.id] = world_.now_ + world_.plan_.limit + kSlack;
    if (request.type == Request::kSend) sends_.insert(request.id);
    const auto step = [&] { core_.submit(std::move(request), world_.now_); };
    // Entering and listening are repeated until they succeed, because the endpoint is of no use
    // without them and the callers don't look at the result.
    if (!request.may_fail() || request.type == Request::kEnter || request.type == Request::kListen) {
      world_.insist(step);
    } else if (!world_.has_memory_for(step)) {
      // No event will come for it, and work would report it as overdue.
      requests_.erase(request.id);
      return false;
    }
    return true;
  }

  // The message's size doesn't matter: the first one holds the name of this end, whatever size is
  // given.
  void make_ready(EndpointId id) {
    End& end = ends_.at(id);
    end.is_ready = true;
    submit({Request::kAccept, id});
    say(id, 0);
  }

  void take(Event& event) {
    sends_.erase(event.request);
    // Request 0 stands for events that belong to no request. For others, erasing fails if an
    // earlier event has already ended them.
    if (event.request != 0 && requests_.erase(event.request) == 0)
      world_.fault(format("request %u ended twice", unsigned(event.request)));
    End& end = ends_.at(event.endpoint);
    if (end.is_gone)
      world_.fault(format("event %u for endpoint %u, which is gone", event.type, unsigned(event.endpoint)));
    switch (event.type) {
      case Event::kConnect:
        end.is_connecting = false;
        // The program may have closed the endpoint while it was connecting. A success that comes
        // then must not make it live again.
        if (event.code != zelkretSuccess || end.is_closed) return;
        ++world_.connected;
        end.is_live = true;
        return say(event.endpoint, 0);
      case Event::kAccept: {
        End& accepted = ends_.at(event.accepted);
        accepted.is_hidden = false;
        accepted.is_accepted = accepted.is_live = true;
        accepted_.push_back(event.accepted);
        return;
      }
      case Event::kReceive:
        return take_data(event, end);
      case Event::kSend:
        if (event.code == zelkretTimeout) end.has_failed_send = true;
        return;
      case Event::kDisconnect:
        if (std::exchange(end.has_ended, true))
          world_.fault(format("endpoint %u ended twice", unsigned(event.endpoint)));
        end.is_live = false;
        ++world_.ended;
        return;
      case Event::kClosed:
        end.is_gone = true;
        return;
      case Event::kDone:
        return;
    }
  }

  void take_from_anywhere(std::string_view data) {
    ToPort head{};
    // Data shorter than a head leaves the rest zero. The comparison below then fails, since a
    // rebuilt message is never shorter than its head.
    std::memcpy(&head, data.data(), std::min(data.size(), sizeof head));
    if (data != to_port(head)) return world_.fault("a message to a port is broken");
    // Starts at 0 for a new sender, below the first number given out, which is 1.
    uint64_t& last = last_from_[head.sender];
    if (head.number <= last) world_.fault("a message to a port has come twice, or behind a later one");
    last = head.number;
    ++world_.received;
  }

  void take_data(const Event& event, End& end) {
    if (event.endpoint == listener_) return take_from_anywhere(event.data());
    if (end.received == 0) {
      if (event.data().size() != sizeof end.peer) return world_.fault("a first message is missing");
      std::memcpy(&end.peer, event.data().data(), sizeof end.peer);
    }
    // An unknown peer gets an empty list here, so the test of the size below reports a fault
    // before anything is read from it.
    const std::vector<uint32_t>& sizes = world_.sent_[end.peer];
    if (end.received >= sizes.size() || event.data() != content(end.peer, end.received, sizes[end.received]))
      world_.fault(format("message %u for endpoint %u of %s is not what was sent", unsigned(end.received),
                          unsigned(event.endpoint), host_name_.c_str()));
    ++end.received;
    ++world_.received;
  }

  Simulation& world_;
  const unsigned host_;
  const std::string host_name_;
  const uint32_t start_;
  const std::string name_;
  std::map<LocalId, Socket> sockets_;
  std::map<EndpointId, End> ends_;
  std::map<uint64_t, uint64_t> last_from_;  ///< numbers of messages to the port, by their senders
  std::vector<EndpointId> accepted_;        ///< since everything was settled
  std::map<RequestId, Millis> requests_;    ///< that have not ended, and when they must have
  std::set<RequestId> sends_;               ///< of them: their time begins anew when a peer takes something
  std::map<uint64_t, Sequence> taken_;      ///< what each peer has said to have
  Millis last_progress_ = 0;
  EndpointId last_endpoint_ = 0, listener_ = 0;
  RequestId last_request_ = 0;
  // Declared last: it is built when all that its callbacks use exists, and destroyed before any of
  // that goes away.
  HaCore core_;
};

Simulation::Simulation(const Plan& plan) : plan_(plan), random_(plan.seed) {
  processes_.resize(plan.hosts);
  for (unsigned host = 0; host < plan.hosts; ++host) start(host);
}

// Stands here because Process is incomplete in the header, and unique_ptr needs the whole type to
// delete it.
Simulation::~Simulation() = default;

void Simulation::fault(const std::string& text) {
  faults.push_back(format("seed %u, %lld ms: ", plan_.seed, static_cast<long long>(now_)) + text);
}

void Simulation::start(unsigned host, const std::string& name) {
  const Destination before = processes_[host] ? processes_[host]->server() : Destination();
  // The old life has to end before the new one begins. This also leaves a null entry, which makes
  // the loop below skip this host.
  processes_[host].reset();
  for (const auto& other : processes_) {
    if (other && !plan_.is_bootstrap) other->core().invalidate(before.host, before.name, now_);
  }
  processes_[host] = std::make_unique<Process>(*this, host, name.empty() ? format("host%u", host) : name);
}

// The upper half of an end's name is the start number of its process, so an end of an earlier life
// on the same host isn't found.
const Simulation::Process* Simulation::find(uint64_t end) const {
  for (const auto& process : processes_) {
    if (process->start() == end >> 32) return process.get();
  }
  return nullptr;
}

void Simulation::post(unsigned subnet, unsigned sender, const Address& from, const Address& to,
                      std::string bytes) {
  // Counted before chance decides, so lost datagrams are included and doubled ones count once.
  ++datagrams;
  ++datagrams_over[subnet];
  if (now_ >= plan_.shown_from) {
    const Packet packet = read_packet(Work(LibraryContext::silent()), bytes, from);
    std::printf("%lld ms: %s -> %s %s\n", static_cast<long long>(now_), net::to_text(from).c_str(),
                net::to_text(to).c_str(), header_text(packet.header).c_str());
  }
  const auto shared = std::make_shared<const std::string>(std::move(bytes));
  for (int copies = happens(doubles_) ? 2 : 1; copies > 0; --copies) {
    if (happens(loss_)) continue;
    // Each copy has its own delay, so datagrams may overtake each other. With equal arrival times,
    // order_ keeps them in the order of sending.
    air_.push({now_ + roll(uint32_t(delay_ + 1)), ++order_, from, to, subnet, sender, shared});
  }
}

// Offers the datagram to all hosts, even the sender, and receive picks by address. Cuts count at
// arrival, so one that begins meanwhile also stops what is in the air.
void Simulation::deliver(const Datagram& datagram) {
  for (unsigned host = 0; host < plan_.hosts; ++host) {
    if (cuts_.count({datagram.subnet, datagram.sender, host}) || down_.count({datagram.subnet, host}))
      continue;
    processes_[host]->receive(datagram);
  }
}

// A monitor errand tells the process at once about the interfaces of those already running under
// that name. Later changes reach only the processes that have asked about the one that publishes.
void Simulation::carry_out(Process& process, const Errand& errand) {
  const Destination self = process.server();
  if (errand.type == Errand::kMonitor) monitors_.insert({self.name, errand.name});
  for (const auto& other : processes_) {
    if (!other || other.get() == &process) continue;
    const Destination whom = other->server();
    if (errand.type == Errand::kMonitor && errand.name == whom.name) {
      for (const auto& local : other->core().home().locals)
        process.core().add_remote(whom.host, whom.name, local->what, now_);
    }
    if (!monitors_.count({whom.name, self.name})) continue;
    if (errand.type == Errand::kPublish)
      other->core().add_remote(self.host, self.name, errand.interfaces[0], now_);
    if (errand.type == Errand::kUnpublish)
      other->core().remove_remote(self.host, self.name, errand.interfaces[0]);
  }
}

/// Goes on to the next thing that happens.
void Simulation::step(Millis end) {
  Millis next = end;
  if (!air_.empty()) next = std::min(next, air_.top().arrives);
  for (const auto& process : processes_) next = std::min(next, process->core().due());
  // Something overdue must not turn the clock back. At 1000, with an arrival at 1003, a tick due
  // at 1010 and an end at 1100, it goes to 1003.
  now_ = std::max(now_, next);
  while (!air_.empty() && air_.top().arrives <= now_) {
    // Copied, because the entry goes away with pop, and delivering may put new datagrams into the
    // queue.
    const Datagram datagram = air_.top();
    air_.pop();
    deliver(datagram);
  }
  for (const auto& process : processes_) process->work();
}

void Simulation::run(Millis time) {
  const Millis end = now_ + time;
  while (now_ < end && faults.empty()) step(end);
}

// Settles after each step, so accepted connections get ready by themselves, which run doesn't do.
// It goes on despite faults and gives up after 60000 ms.
Millis Simulation::time_until(const std::function<bool()>& condition) {
  const Millis begin = now_;
  while (!condition() && now_ < begin + 60000) {
    step(begin + 60000);
    for (const auto& process : processes_) process->settle();
  }
  return now_ - begin;
}

void Simulation::connect() { processes_[0]->connect(*processes_[1]); }

void Simulation::connect_back() { connect_from(1); }

void Simulation::connect_from(unsigned host) { processes_[host]->connect(*processes_[0]); }

void Simulation::end_peer() {
  HaCore& core = processes_[1]->core();
  core.stop(zelkretConnectionLost);
  time_until([&] { return core.is_quiet(); });
}

HaCore::Counts Simulation::counts() const { return processes_[0]->core().counts(); }

void Simulation::say() { processes_[0]->say_first(); }

void Simulation::say_to_port(uint32_t size) { processes_[0]->say_to(*processes_[1], size); }

void Simulation::act() {
  // The other host is never the same one: of three hosts, host 2 gets (3 + 0) % 3 = 0 or (3 + 1) %
  // 3 = 1. With a single host, the roll would divide by zero.
  const unsigned host = roll(plan_.hosts), other = (host + 1 + roll(plan_.hosts - 1)) % plan_.hosts;
  const unsigned subnet = roll(plan_.subnets);
  Process& process = *processes_[host];
  const uint32_t what = roll(1000);
  if (what < 100) {
    process.connect(*processes_[other]);
  } else if (what < 120) {
    process.say_to(*processes_[other], happens(0.2) ? roll(kLargest) : roll(300));
  } else if (what < 130) {
    cuts_.insert({subnet, host, other});
  } else if (what < 150) {
    cuts_.clear();
  } else if (what < 155) {
    down_.insert({subnet, host});
  } else if (what < 175) {
    // Emptied before the interfaces are added, since open refuses while a host is still listed as
    // down.
    for (const auto& [network, who] : std::exchange(down_, {}))
      insist([&] { processes_[who]->core().add_local(processes_[who]->interface(network)); });
  } else if (what < 180) {
    insist([&] { process.core().remove_local(process.interface(subnet)); });
    insist([&] { process.core().add_local(process.interface(subnet)); });
  } else if (what < 184) {
    ++restarts;
    // Half of the restarts are orderly and leave up to 999 ms for goodbyes. In the others the
    // process just vanishes.
    if (happens(0.5)) {
      insist([&] { process.core().stop(zelkretConnectionLost); });
      run(roll(1000));
    }
    // The reference `process` is dead after this and must not be used further down.
    start(host);
  } else if (what < 186) {  // nothing passes for longer than anybody waits
    for (unsigned network = 0; network < plan_.subnets; ++network) {
      cuts_.insert({network, host, other});
      cuts_.insert({network, other, host});
    }
    run(roll(3 * plan_.limit));
  } else if (what < 190) {
    loss_ = 0.001 * roll(300);
    doubles_ = 0.001 * roll(100);
    delay_ = roll(4) == 0 ? roll(50) : roll(3);
  } else {
    process.act();
  }
  // Handles what was just submitted before the clock moves on.
  for (const auto& each : processes_) each->work();
}

void Simulation::rage(Millis time) {
  const Millis end = now_ + time;
  shortage_ = plan_.shortage;
  while (now_ < end && faults.empty()) {
    act();
    run(roll(100));
  }
}

// Everything is repaired before the interfaces are added, which would fail while down. The first
// wait lets pending connects end, settle then answers what was accepted, and the second wait lets
// those answers arrive.
void Simulation::heal() {
  loss_ = doubles_ = shortage_ = 0;
  delay_ = 1;
  cuts_.clear();
  down_.clear();
  for (const auto& process : processes_) {
    for (unsigned subnet = 0; subnet < plan_.subnets; ++subnet)
      process->core().add_local(process->interface(subnet));
  }
  run(plan_.limit + 6000);
  for (const auto& process : processes_) process->settle();
  run(plan_.limit + 6000);
}

void Simulation::close_everything() {
  for (const auto& process : processes_) process->close_everything();
  // Gives the cores time to release their endpoints, which check_nothing_left requires.
  run(5000);
}

void Simulation::check_agreement() {
  for (const auto& process : processes_) process->check_agreement();
}

void Simulation::check_nothing_left() {
  for (const auto& process : processes_) process->check_nothing_left();
}

}  // namespace qvx::zelk::ha
