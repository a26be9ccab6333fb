// Messages between two hosts with two networks over the high-availability layer, beside kronosnet (package
// libknet-dev), and how long they pause when one of the networks is cut. Needs root.

#include <fcntl.h>
#include <sys/mman.h>

#include <atomic>
#include <semaphore>
#include <thread>

#include "exchange.h"
#include "qvx/zelk.h"
#include "qvx/zelkha.h"

extern "C" {
#include <libknet.h>
}

namespace {

using Clock = std::chrono::steady_clock;
using namespace std::chrono_literals;

// Bigger messages come in smaller numbers: 20,000 of 1000 B make 20 MB, and 1000 of 64 KiB about
// 66 MB.
constexpr Load kLoads[] = {{"100 B round trips", 100, 2000, true},
                           {"100 B one way", 100, 20'000, false},
                           {"1000 B one way", 1000, 20'000, false},
                           {"64 KiB one way", 65'536, 1000, false}};

// Any exit status but 0 ends the benchmark, with the command as the message.
void run(const std::string& command) { check(std::system(command.c_str()) == 0, command.c_str()); }

/// Network namespaces of two hosts, joined by two cables: "eth1" and "eth2" on both sides, 10.N.0.1 here and
/// 10.N.0.2 there. This process is in the first one.
class Hosts {
 public:
  // The first namespace made becomes the other host. The second unshare then moves this process on
  // into its own, and the descriptor keeps the first one alive while no process is in it.
  Hosts() {
    check(::unshare(CLONE_NEWNET) == 0, "a network namespace, which only root can make,");
    // Opened without O_CLOEXEC on purpose of use: the shells that run() starts must inherit the
    // descriptor, since path() names it by number.
    there_ = ::open("/proc/self/ns/net", O_RDONLY);
    check(::unshare(CLONE_NEWNET) == 0, "unshare");
    for (const std::string n : {"1", "2"}) {
      run("ip link add eth" + n + " type veth peer name eth" + n + " netns " + path());
      run("ip addr add 10." + n + ".0.1/24 brd + dev eth" + n);
      run_there("ip addr add 10." + n + ".0.2/24 brd + dev eth" + n);
      run("ip link set eth" + n + " up");
      run_there("ip link set eth" + n + " up");
    }
  }
  // Only the command enters the other namespace; this process stays where it is.
  void run_there(const std::string& command) const { run("nsenter --net=" + path() + " " + command); }
  // Moves the calling thread, and threads started later inherit the move. So it has to come before
  // a library opens sockets or starts threads.
  void go_there() const { check(::setns(there_, CLONE_NEWNET) == 0, "setns"); }

 private:
  // "self" is whoever opens the path, which works for child processes because they inherit the
  // descriptor under the same number.
  std::string path() const { return "/proc/self/fd/" + std::to_string(there_); }

  int there_;
};

class Kronosnet {
 public:
  /// A link that says nothing for as long as `patience` counts as dead.
  Kronosnet(bool is_server, std::chrono::milliseconds patience) : other_(is_server ? 1 : 2) {
    const knet_node_id_t own = is_server ? 2 : 1;
    handle_ = knet_handle_new(own, 0, 0);
    const auto ignore = [](void*, int, int8_t, uint8_t, int, int) {};
    // The notify callback does nothing, but kronosnet wants one before it takes a data descriptor.
    check(handle_ && !knet_handle_enable_sock_notify(handle_, nullptr, ignore) &&
              !knet_handle_add_datafd(handle_, &socket_, &channel_) && !knet_host_add(handle_, other_),
          "kronosnet");
    check(::fcntl(socket_, F_SETFL, 0) == 0, "fcntl");  // or nobody would wait for it
    for (uint8_t link = 0; link < 2; ++link) {
      const std::string network = "10." + std::to_string(link + 1) + ".0.";
      sockaddr_storage here, there;
      knet_strtoaddr((network + std::to_string(own)).c_str(), "5405", &here, sizeof here);
      knet_strtoaddr((network + std::to_string(other_)).c_str(), "5405", &there, sizeof there);
      // Pings go out three times within the patience: 30 ms gives one every 10 ms, and 2 s one
      // every 666 ms.
      check(!knet_link_set_config(handle_, other_, link, KNET_TRANSPORT_UDP, &here, &there, 0) &&
                !knet_link_set_ping_timers(handle_, other_, link, patience.count() / 3, patience.count(),
                                           2048) &&
                !knet_link_set_enable(handle_, other_, link, 1),
            "link");
    }
    check(!knet_handle_setfwd(handle_, 1), "setfwd");
    unsigned packet = 0;
    // Returns once the other node answers and the path is known to carry packets of 1000 bytes.
    // Both sides must therefore be constructed at the same time, or the first waits here for good.
    for (knet_host_status status{}; !status.reachable || packet < 1000; std::this_thread::sleep_for(10ms)) {
      check(!knet_host_get_status(handle_, other_, &status) && !knet_handle_pmtud_get(handle_, &packet),
            "status");
    }
  }
  Kronosnet(const Kronosnet&) = delete;
  // Undoes the constructor from the links up to the handle, as kronosnet won't free a handle that
  // still has hosts.
  ~Kronosnet() {
    for (uint8_t link = 0; link < 2; ++link) {
      knet_link_set_enable(handle_, other_, link, 0);
      knet_link_clear_config(handle_, other_, link);
    }
    knet_host_remove(handle_, other_);
    knet_handle_remove_datafd(handle_, socket_);
    check(knet_handle_free(handle_) == 0, "knet_handle_free");
  }

  void send(const char* message, uint32_t size) const {
    check(knet_send(handle_, message, size, channel_) == ssize_t(size), "knet_send");
  }
  void receive(char* message, uint32_t size) const {
    // The size must be exactly that of the message sent; a shorter one counts as a failure.
    check(knet_recv(handle_, message, size, channel_) == ssize_t(size), "knet_recv");
  }

 private:
  const knet_node_id_t other_;
  knet_handle_t handle_;
  // Zero asks kronosnet to make the socket itself, and the -1 below to choose the channel.
  int socket_ = 0;
  int8_t channel_ = -1;
};

/// Kronosnet drops what the receiver can't take, so callers have to tell each other how much has come.
class PacedKronosnet : public Kronosnet {
 public:
  using Kronosnet::Kronosnet;

  // After its 32nd message the sender waits for one byte, which the receiver sends on its own
  // 32nd. The byte lands in the message buffer, whose contents don't matter here.
  void send(char* message, uint32_t size) {
    Kronosnet::send(message, size);
    if (++sent_ % kWindow == 0) Kronosnet::receive(message, 1);
  }
  void receive(char* message, uint32_t size) {
    // The confirmation leaves before an echo does, and the sender waits for it first, so the two
    // can't be mixed up.
    Kronosnet::receive(message, size);
    if (++received_ % kWindow == 0) Kronosnet::send(message, 1);
  }

 private:
  static constexpr int kWindow = 32;

  // These run on from load to load. They stay in step because both sides carry the same loads and
  // no message is lost.
  int sent_ = 0, received_ = 0;
};

// Turns a layer that reports through callbacks into blocking calls: take() releases semaphores,
// and the constructor, send() and receive() wait for them.
class Layer {
 public:
  Layer(bool is_server, const int (&pipe)[2]) {
    ::setenv("ZELK_HOST_NAME", is_server ? "server" : "client", 1);
    uint64_t group;
    // The lengths leave out the terminator: 5 for "bench", 4 for "true". The object's address is
    // handed over so that take() can find its way back.
    check(!zelkInitializeF(ZELK_HERE, nullptr, ZELK_THREADED) && !zelkhaInitializeF(ZELK_HERE, &layer_, 0) &&
              !zelkhaSetAttributeStringF(ZELK_HERE, layer_, layer_, "haName", "bench", 5, 0) &&
              !zelkhaSetAttributeStringF(ZELK_HERE, layer_, layer_, "haBootstrap", "true", 4, 0) &&
              !zelkhaGroupCreateF(ZELK_HERE, layer_, &group, 0) &&
              !zelkhaEndpointCreateF(ZELK_HERE, layer_, &endpoint_, uint64_t(this), take, 0) &&
              !zelkhaGroupAssociateF(ZELK_HERE, layer_, group, endpoint_, 0),
          "start");
    char ready = 0;
    if (is_server) {
      // Published before the byte goes into the pipe, so the client never asks for a port that
      // isn't there yet.
      check(!zelkhaPublishF(ZELK_HERE, layer_, endpoint_, "port", 0), "publish");
      check(::write(pipe[1], &ready, 1) == 1, "write");
    } else {
      check(::read(pipe[0], &ready, 1) == 1, "read");
      check(!zelkhaConnectF(ZELK_HERE, layer_, endpoint_, "server", "port", "bench", 0, 0), "connect");
    }
    // Waits until take() has seen the connection, after which endpoint_ is the one to send on.
    connected_.acquire();
  }
  // The layer holds this object's address, so it must stay in place.
  Layer(const Layer&) = delete;
  ~Layer() {
    // The high-availability layer goes first, as it runs on top of the other library.
    zelkhaShutdownF(ZELK_HERE, layer_, 0);
    zelkShutdownF(ZELK_HERE, 0);
  }

  void send(const char* message, uint32_t size) {
    // Waits while 64 sends are unfinished; the 65th goes on when take() hears that one is done.
    room_.acquire();
    check(!zelkhaSendF(ZELK_HERE, layer_, endpoint_, nullptr, nullptr, nullptr, message, size, 0, 0), "send");
  }
  // Counts messages and leaves the caller's buffer as it is; carry() doesn't look at it.
  void receive(char*, uint32_t) { arrived_.acquire(); }

 private:
  static void take(uint64_t self, uint64_t, const zelkhaCbInfo* told) {
    auto& layer = *reinterpret_cast<Layer*>(self);
    switch (told->reqType) {
      case zelkhaRequestTypeAccept:
        // The server's endpoint was the listening one until now. It is replaced before connected_
        // is released, so send() uses the connection.
        layer.endpoint_ = told->endpId;
        // The same context and callback are passed on, so events of the accepted connection arrive
        // here too.
        check(!zelkhaAcceptF(ZELK_HERE, layer.layer_, told->endpId, self, take, 0), "accept");
        return layer.connected_.release();
      case zelkhaRequestTypeConnect:
        check(told->ret == 0, "connect");
        return layer.connected_.release();
      case zelkhaRequestTypeSend:
        return layer.room_.release();
      case zelkhaRequestTypeRecv:
        return layer.arrived_.release();
    }
  }

  uint64_t layer_ = 0, endpoint_ = 0;
  std::counting_semaphore<> connected_{0}, arrived_{0}, room_{64};  ///< so many sends may wait
};

/// What the server sees, in memory that both sides share.
struct Arrivals {
  // Atomic because two processes use them: the client sets is_over, the server writes the rest.
  std::atomic<int> count = 0;
  std::atomic<Clock::duration> longest_pause{};
  std::atomic<bool> is_over = false, has_ended = false;
};

/// Sends a message every millisecond, cuts a network in the middle, and tells the longest time that nothing
/// came. The client's own interface stays as it is, so only silence tells it.
template <class Make>
void cut_network(const char* name, const Hosts& hosts, const Make& make) {
  constexpr int kMessages = 1000;
  // Must be mapped before the fork, so that both processes see the same memory.
  void* const shared =
      ::mmap(nullptr, sizeof(Arrivals), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
  check(shared != MAP_FAILED, "mmap");
  Arrivals& arrivals = *new (shared) Arrivals;
  on_both_sides([&](bool is_server, const int(&pipe)[2]) {
    // Comes before `make`, so that the server's sockets are opened on the other host.
    if (is_server) hosts.go_there();
    const auto end = make(is_server, pipe);
    char message[100]{};
    if (is_server) {
      // The first message just starts the clock, so the time to connect isn't taken for a pause.
      // It isn't counted either.
      end->receive(message, sizeof message);
      // With nothing lost, 999 messages of the client's first loop and one of its closing ones are
      // counted, which makes 1000.
      for (auto last = Clock::now(); !arrivals.is_over; ++arrivals.count) {
        end->receive(message, sizeof message);
        const auto now = Clock::now();
        // Load and store needn't be one step, since nobody else writes it.
        arrivals.longest_pause = std::max(arrivals.longest_pause.load(), now - last);
        last = now;
      }
      arrivals.has_ended = true;
      return;
    }
    for (int i = 0; i < kMessages; ++i) {
      // Half the messages have gone by now, so both networks have been in use before one is cut.
      if (i == kMessages / 2) hosts.run_there("ip link set eth1 down");
      end->send(message, sizeof message);
      std::this_thread::sleep_for(1ms);
    }
    arrivals.is_over = true;
    // The server looks at is_over only after a message, so it needs another one to wake it.
    while (!arrivals.has_ended) {  // the last message can be lost too
      end->send(message, sizeof message);
      std::this_thread::sleep_for(1ms);
    }
  });
  // The cable is mended for the next measurement, which starts with two networks again.
  hosts.run_there("ip link set eth1 up");
  std::printf("%-14s %4lld ms, %d of %d messages lost\n", name,
              static_cast<long long>(arrivals.longest_pause.load() / 1ms), kMessages - arrivals.count,
              kMessages);
  ::munmap(shared, sizeof(Arrivals));
}

}  // namespace

int main() {
  for (const char* const name : {"RUVO_DEVELOPMENT_ENVIRONMENT", "ZELK_CLUSTER_GUID"})
    ::setenv(name, "true", 1);
  ::setenv("QVX_NETWORK_CLASS", "eth1;eth2", 1);
  // Made before any fork, so both processes know the other host's descriptor.
  const Hosts hosts;
  const auto make_layer = [](bool is_server, const int(&pipe)[2]) {
    return std::make_unique<Layer>(is_server, pipe);
  };
  const auto measure = [&] {
    const auto make_paced = [&](bool is_server, const int(&)[2]) {
      // compare() calls this before make_layer, so the server's Layer starts on the other host as
      // well. In the other order it would start on the client's.
      if (is_server) hosts.go_there();
      return std::make_unique<PacedKronosnet>(is_server, 2s);
    };
    compare("two networks", kLoads, make_paced, make_layer);
    for (int round = 0; round < 5; ++round) {
      // Without the pacing: after a lost message the two counts would differ, and both sides could
      // wait for each other.
      cut_network("kronosnet", hosts, [](bool is_server, const int(&)[2]) {
        return std::make_unique<Kronosnet>(is_server, 30ms);  // the layer's patience
      });
      cut_network("layer", hosts, make_layer);
    }
  };
  run_on_one_cpu(measure, "kronosnet");
}
