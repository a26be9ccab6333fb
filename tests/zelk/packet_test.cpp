#include <poll.h>
#include <sys/socket.h>

#include <cstring>
#include <fstream>
#include <random>
#include <thread>

#include "platform/socket.h"
#include "platform/wire.h"
#include "qvx/clsc.h"
#include "zelk/plain_peer.h"

// Messages on a byte stream. The peer is a plain socket that writes and reads bytes by hand.

namespace qvx::zelk {
namespace {

constexpr uint32_t kClsc = ZELK_FRAMED | ZELK_CLSC_MESSAGES;

std::string message(std::string_view payload, uint32_t length, std::string_view magic = "zelkPKHD") {
  WireWriter bytes;
  bytes.bytes(magic).number<uint32_t>(length).number<uint32_t>(7).number<uint32_t>(1).number<uint32_t>(8);
  return bytes.bytes(payload).take();
}
std::string message(std::string_view payload) { return message(payload, uint32_t(payload.size() + 24)); }

/// A message of the message layer.
std::string clsc_message(std::string_view payload, uint32_t length) {
  clscmsghdr header{};
  header.length = length;
  header.sequence = 5;
  return std::string(reinterpret_cast<const char*>(&header), sizeof header).append(payload);
}
std::string clsc_message(std::string_view payload) {
  return clsc_message(payload, uint32_t(payload.size() + 48));
}

/// An endpoint that a plain socket has connected to.
struct Ends {
  explicit Ends(uint64_t context, uint32_t flags) {
    const Handle listener = make_listener(context, "tcp://127.0.0.1", flags);
    peer.connect(place_of(listener));
    EXPECT_EQ(zelkAcceptSyncF(ZELK_HERE, listener, endpoint.place(), 0), 0u);
  }

  void write(std::string_view bytes) {
    while (!bytes.empty()) {
      pollfd writable{peer.fd(), POLLOUT, 0};
      ::poll(&writable, 1, -1);
      const auto moved = peer.send(bytes.data(), bytes.size());
      if (moved.error && moved.error != EAGAIN) return;
      bytes.remove_prefix(moved.bytes);
    }
  }
  std::string read(size_t size) {
    std::string bytes(size, 0);
    EXPECT_EQ(::poll(std::array{pollfd{peer.fd(), POLLIN, 0}}.data(), 1, 5000), 1);
    bytes.resize(peer.receive(bytes.data(), size).bytes);
    return bytes;
  }

  Handle endpoint;
  Socket peer = Socket::open(SOCK_STREAM);
};

TEST(Framing, FindsMessagesInAStream) {
  struct Case {
    const char* name;
    uint32_t flags;
    std::vector<std::string> pieces, messages;
    uint32_t end = zelkretConnectionLost;
  };
  const std::string large(100'000, 'x');
  const Case cases[] = {
      {"three at once",
       ZELK_FRAMED,
       {message("one") + message("two") + message("three")},
       {"one", "two", "three"}},
      {"split header and payload",
       ZELK_FRAMED,
       {message("hello").substr(0, 10), message("hello").substr(10, 16), message("hello").substr(26)},
       {"hello"}},
      {"no payload", ZELK_FRAMED, {message("") + message("a")}, {"", "a"}},
      {"large ones", ZELK_FRAMED, {message(large) + message(large) + message("a")}, {large, large, "a"}},
      {"an end in the middle", ZELK_FRAMED, {message("a") + message("bcd").substr(0, 26)}, {"a"}},
      {"a length below the header's",
       ZELK_FRAMED,
       {message("a") + message("b", 23)},
       {"a"},
       zelkretConnectionFailed},
      {"a length beyond all bounds", ZELK_FRAMED, {message("b", 0x80000000)}, {}, zelkretConnectionFailed},
      {"another magic",
       ZELK_FRAMED,
       {message("b", 25, "zelkPKHX") + message("a")},
       {},
       zelkretConnectionFailed},
      {"clsc",
       kClsc,
       {clsc_message("one") + clsc_message("").substr(0, 9),
        clsc_message("").substr(9) + clsc_message("two")},
       {clsc_message("one"), clsc_message(""), clsc_message("two")}},
      {"clsc, too short", kClsc, {clsc_message("", 47)}, {}, zelkretConnectionFailed},
      {"clsc, too long", kClsc, {clsc_message("", 0x80000000)}, {}, zelkretConnectionFailed},
  };
  const Started library;
  const Handle context = make_context();
  for (const auto& [name, flags, pieces, messages, end] : cases) {
    for (const uint32_t receives : {1, 5}) {
      SCOPED_TRACE(name);
      Ends ends(context, flags);
      set_number(ends.endpoint, "numRecv", receives);
      zelkreqinfo record;
      uint32_t count;
      for (const std::string& piece : pieces) {
        ends.write(piece);
        zelkWaitF(ZELK_HERE, ends.endpoint, &record, 1, &count, 0, ZELK_WAIT_PEEK);
      }
      ::shutdown(ends.peer.fd(), SHUT_WR);
      for (const std::string& expected : messages) {
        ASSERT_EQ(zelkWaitF(ZELK_HERE, ends.endpoint, &record, 1, &count, ZELK_INFINITE, 0), 0u);
        ASSERT_EQ(record.type, uint32_t(zelkreqtypeRecv));
        EXPECT_TRUE(std::string(static_cast<char*>(record.buf), record.olen) == expected);
        EXPECT_EQ(zelkReleaseBufferF(ZELK_HERE, record.buf, 0), 0u);
      }
      ASSERT_EQ(zelkWaitF(ZELK_HERE, ends.endpoint, &record, 1, &count, ZELK_INFINITE, 0), 0u);
      EXPECT_EQ(record.type, uint32_t(zelkreqtypeDisconnect));
      EXPECT_EQ(record.ret, end);
    }
  }
}

/// Takes one message in one of the ways that callers have; posts may come between.
std::string take(uint64_t endpoint, size_t size, std::mt19937& random) {
  std::string taken;
  std::vector<char> room(random() % 3 ? random() % 2000 + 1 : random() % 300'000 + 1);
  do {
    void* place = random() % 4 ? room.data() : nullptr;
    const bool has_room = place;
    uint32_t received = 0;
    const uint32_t code =
        zelkRecvSyncF(ZELK_HERE, endpoint, &place, uint32_t(room.size()), &received, nullptr, 0, 0);
    if (code == zelkretPosted) continue;
    if (code) return "failed: " + std::to_string(code);
    taken.append(static_cast<char*>(place), received);
    if (!has_room) zelkReleaseBufferF(ZELK_HERE, place, 0);
    if (size == 0) break;
  } while (taken.size() < size);
  return taken;
}

TEST(Framing, GivesWholeMessagesHoweverTheyComeAndAreTaken) {
  const Started library;
  const Handle context = make_context();
  for (uint32_t seed = 0; seed < 20; ++seed) {
    SCOPED_TRACE(seed);
    std::mt19937 random(seed);
    Ends ends(context, ZELK_FRAMED | ZELK_POSTABLE);
    set_number(ends.endpoint, "numRecv", random() % 5 + 1);
    std::vector<std::string> messages(50);
    std::string stream;
    for (std::string& next : messages) {
      next.resize(random() % 5 ? random() % 300 : random() % 200'000);
      for (char& c : next) c = char(random());
      stream += message(next);
    }
    std::atomic<bool> is_done{false};
    std::jthread writer([&, seed] {
      std::mt19937 sizes(seed);
      for (std::string_view rest = stream; !rest.empty();) {
        const size_t size =
            std::min<size_t>(rest.size(), sizes() % 4 ? sizes() % 100'000 + 1 : sizes() % 40 + 1);
        ends.write(rest.substr(0, size));
        rest.remove_prefix(size);
        std::this_thread::yield();
      }
    });
    std::jthread poster([&] {
      while (!is_done) {
        zelkPostF(ZELK_HERE, ends.endpoint, 0);
        std::this_thread::sleep_for(std::chrono::microseconds(200));
      }
    });
    for (const std::string& expected : messages)
      EXPECT_TRUE(take(ends.endpoint, expected.size(), random) == expected);
    is_done = true;
  }
}

TEST(Framing, PutsAHeaderBeforeEachMessage) {
  const Started library;
  const Handle context = make_context();
  Ends ends(context, ZELK_FRAMED);
  std::string uid;
  for (uint32_t sequence = 1; sequence <= 2; ++sequence) {
    uint32_t sent = 0;
    EXPECT_EQ(zelkSendSyncF(ZELK_HERE, ends.endpoint, 0, "hello", 5, &sent, 0), 0u);
    EXPECT_EQ(sent, 5u);
    const std::string bytes = ends.read(100);
    ASSERT_EQ(bytes.size(), 29u);
    WireReader reader(bytes);
    EXPECT_EQ(reader.bytes(8), "zelkPKHD");
    EXPECT_EQ(reader.number<uint32_t>(), 29u);
    const std::string own(reader.bytes(4));
    if (sequence == 1) uid = own;
    EXPECT_EQ(own, uid);
    EXPECT_EQ(reader.number<uint32_t>(), sequence);
    EXPECT_EQ(reader.number<uint32_t>(), uint32_t(::getpid()));
    EXPECT_EQ(reader.bytes(5), "hello");
  }
}

TEST(Framing, SendsClscMessagesAsTheyAre) {
  const Started library;
  const Handle context = make_context();
  Ends ends(context, kClsc);
  std::string first = clsc_message("one"), second = clsc_message("two");
  EXPECT_EQ(send(ends.endpoint, first), 0u);
  const uint32_t process = uint32_t(::getpid());
  std::string expected = clsc_message("one");
  std::memcpy(expected.data() + 28, &process, sizeof process);
  EXPECT_EQ(ends.read(100), expected);
  EXPECT_EQ(send(ends.endpoint, second), 0u);
  EXPECT_EQ(ends.read(100), clsc_message("two"));

  EXPECT_EQ(send(ends.endpoint, clsc_message("two", 50)), uint32_t(zelkretProtocolFailed));
  Ends others(context, kClsc);
  EXPECT_EQ(send(others.endpoint, std::string(47, 0)), uint32_t(zelkretProtocolFailed));
}

TEST(Framing, DropsDatagramsThatHoldNoWholeMessage) {
  const Started library;
  const Handle context = make_context(), endpoint = make_endpoint(context, "udp://127.0.0.1", ZELK_FRAMED);
  Socket peer = Socket::open(SOCK_DGRAM);
  peer.connect(place_of(endpoint));
  for (const std::string& datagram :
       {message("one"), message("half").substr(0, 26), message("bad", 27, "zelkPKHX"),
        message("two").substr(0, 9), message("two") + message("three"), std::string(), message("four")}) {
    peer.send(datagram.data(), datagram.size());
  }
  for (const char* const expected : {"one", "two", "three", "four"}) {
    char room[100];
    void* place = room;
    uint32_t received = 0;
    ASSERT_EQ(zelkRecvSyncF(ZELK_HERE, endpoint, &place, sizeof room, &received, nullptr, 0, 0), 0u);
    EXPECT_EQ(std::string(room, received), expected);
  }
}

/// The most address space that this process has had, in bytes.
uint64_t peak_of_memory() {
  std::ifstream status("/proc/self/status");
  for (std::string word; status >> word;) {
    uint64_t kilobytes;
    if (word == "VmPeak:" && status >> kilobytes) return kilobytes * 1024;
  }
  ADD_FAILURE() << "unknown";
  return 0;
}

TEST(Framing, TakesNoMemoryForTheLengthThatADatagramClaims) {
  const Started library;
  constexpr uint32_t kClaimed = 0x7fffffff;
  const struct {
    uint32_t flags;
    std::string liar, honest, received;
  } rows[] = {{ZELK_FRAMED, message("x", kClaimed), message("y"), "y"},
              {kClsc, clsc_message("x", kClaimed), clsc_message("y"), clsc_message("y")}};
  for (const auto& row : rows) {
    const Handle context = make_context(), endpoint = make_endpoint(context, "udp://127.0.0.1", row.flags);
    Socket peer = Socket::open(SOCK_DGRAM);
    peer.connect(place_of(endpoint));
    const uint64_t before = peak_of_memory();
    peer.send(row.liar.data(), row.liar.size());
    peer.send(row.honest.data(), row.honest.size());
    EXPECT_EQ(receive(endpoint, row.received.size()), row.received);
    EXPECT_LT(peak_of_memory() - before, kClaimed / 2);
  }
}

TEST(Framing, CountsNothingOfAFailedSend) {
  const Started library;
  const Handle context = make_context();
  Ends ends(context, ZELK_FRAMED);
  const std::string large(20'000'000, 'x');
  ASSERT_EQ(zelkSendF(ZELK_HERE, ends.endpoint, 0, large.data(), uint32_t(large.size()), nullptr, 0), 0u);
  ends.peer = Socket::open(SOCK_STREAM);  // the connection breaks in the middle
  zelkreqinfo record;
  uint32_t count;
  ASSERT_EQ(zelkWaitF(ZELK_HERE, ends.endpoint, &record, 1, &count, ZELK_INFINITE, ZELK_WAIT_SENDS), 0u);
  ASSERT_EQ(record.type, uint32_t(zelkreqtypeSend));
  EXPECT_EQ(record.ret, uint32_t(zelkretConnectionLost));
  EXPECT_EQ(record.olen, 0u);
}

}  // namespace
}  // namespace qvx::zelk
