#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <map>
#include <thread>

#include "msg/frame.h"
#include "platform/endpoint.h"
#include "platform/stream.h"
#include "platform/wire.h"
#include "support/child.h"
#include "zelk/traced.h"

namespace qvx::zelk {
namespace {

std::string packet(std::string_view body) {
  WireWriter bytes;
  bytes.bytes("zelkPKHD").number<uint32_t>(uint32_t(body.size()) + 24).zeros(12).bytes(body);
  return bytes.take();
}
std::string logical(uint16_t id, uint32_t sequence, uint32_t flags, std::string_view magic = "zelkMxHD") {
  WireWriter bytes;
  bytes.bytes(magic).number<uint32_t>(29).number<uint32_t>(sequence).number<uint16_t>(id).zeros(2);
  return packet(bytes.number<uint32_t>(9).number<uint32_t>(flags).bytes("x").take());
}

/// As peers of the message layer write it.
std::string clsc_message(uint16_t type, uint16_t flags, uint16_t handle, uint32_t length) {
  clscmsghdr header = own_message(type, flags);
  header.connection = handle;
  header.length = length;
  return std::string(reinterpret_cast<const char*>(&header), sizeof header);
}

/// Connections of all kinds that are none, those that break off, and logical ones that come and go.
int attack(const qvx::Endpoint& place, int rounds) {
  const std::string first = logical(1, 1, 0);
  std::string openings = first;
  for (uint16_t id = 2; id < 200; ++id) openings += logical(id, 1, 0) + logical(id, 2, 1);
  const std::string rows[] = {
      "",
      "x",
      std::string(100, 'x'),
      packet("hello"),
      packet("hello").substr(0, 27),
      packet("hello") + std::string(100, 'y'),
      first + logical(1, 2, 1),
      first + logical(0x7fff, 1, 0),
      first + logical(1, 1, 0, "zelkMxHX"),
      openings,
      clsc_message(kConnectMessage, kFirstOfHandle, 0, 48),
      clsc_message(kConnectMessage, kHandshake, 0, 48),
      clsc_message(100, 0, 0, 48) + clsc_message(kDisconnectMessage, kDisconnect, 0, 48),
      clsc_message(100, 0, 7, 1000),
      clsc_message(100, 0, 0, 3)};
  for (int i = 0; i < rounds; ++i) {
    for (const std::string& row : rows) {
      bool is_pending = false;
      Stream stream = Stream::connect(place, Deadline::after(std::chrono::seconds(5)), is_pending);
      stream.send(row.data(), row.size());
      const linger at_once{1, 0};
      if (i % 2) ::setsockopt(stream.fd(), SOL_SOCKET, SO_LINGER, &at_once, sizeof at_once);
    }
  }
  return 0;
}

/// Answers everybody until `attacker` has ended.
void serve(uint64_t context, uint64_t listener, Child& attacker) {
  std::atomic<bool> is_over = false;
  const std::jthread waiting([&] {
    EXPECT_EQ(attacker.wait(), 0);
    is_over = true;
  });
  std::map<uint64_t, Handle> clients;
  Handle container;
  zelkContainerF(ZELK_HERE, context, container.place(), 0);
  zelkAssociateF(ZELK_HERE, container, listener, 0);
  for (bool was_busy = true; was_busy || !is_over;) {
    zelkreqinfo record;
    uint32_t count = 0;
    was_busy = zelkWaitF(ZELK_HERE, container, &record, 1, &count, 50, 0) == 0;
    if (!was_busy) continue;
    if (record.type == zelkreqtypeAccept && record.ret == 0) {
      clients.emplace(record.endpA, Handle(record.endpA));
      zelkAssociateF(ZELK_HERE, container, record.endpA, 0);
    } else if (record.type == zelkreqtypeRecv && record.ret == 0) {
      send(record.endp, "answer");
      zelkReleaseBufferF(ZELK_HERE, record.buf, 0);
    } else if (record.type == zelkreqtypeDisconnect) {
      clients.erase(record.endp);
    }
  }
}

constexpr uint32_t kClsc = ZELK_FRAMED | ZELK_CLSC_MESSAGES;

/// Of listeners.
class LinesAboutPeers : public testing::TestWithParam<uint32_t> {};
INSTANTIATE_TEST_SUITE_P(All, LinesAboutPeers,
                         testing::Values(0, ZELK_FRAMED, ZELK_FRAMED | ZELK_AUTHENTICATED, ZELK_SHARED,
                                         ZELK_SHARED | ZELK_AUTHENTICATED, kClsc, kClsc | ZELK_AUTHENTICATED,
                                         ZELK_SHARED | ZELK_CLSC_MESSAGES));

/// Anybody can connect, and the log is shared. Of peers that are trusted it tells everything.
TEST_P(LinesAboutPeers, LeaveRoomForOthers) {
  if (::getuid() != 0) GTEST_SKIP() << "only root can become another user";
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
  if (GetParam() & ZELK_CLSC_MESSAGES) GTEST_SKIP() << "sanitizers mark all that a message claims to have";
#endif
  constexpr int kRounds = 40, kMost = 100;
  for (const char* const user : {"nobody", "root"}) {
    const std::string lines = traced("2", "0", "", [user] {
      const Handle context = make_context(), listener = make_listener(context, "ipc://daemon", GetParam());
      const auto place = qvx::Endpoint::local("qvx_zelk_" + text_of(listener, "name").substr(6));
      Child attacker([&] { return attack(place, kRounds); }, user);
      serve(context, listener, attacker);
    });
    const auto count = std::count(lines.begin(), lines.end(), '\n');
    // Who has to prove himself may be gone before he has caused many lines.
    const bool are_many = !(GetParam() & ZELK_AUTHENTICATED);
    if (user == std::string_view("root")) {
      EXPECT_EQ(lines.find("]["), lines.npos) << "some were only counted: " << lines;
      EXPECT_TRUE(!are_many || count > kMost) << lines;
    } else {
      EXPECT_LT(count, kMost) << lines;
      EXPECT_TRUE(!are_many || lines.find(" [user ") != lines.npos)
          << "how many there were is told: " << lines;
    }
  }
}

/// The kernel doesn't know any more who they were.
TEST(LinesAboutLostPeers, LeaveRoomForOthers) {
  constexpr int kRounds = 400, kMost = 100;
  const std::string lines = traced("2", "0", "", [] {
    const Handle context = make_context(), listener = make_listener(context, "tcp://127.0.0.1", ZELK_SHARED);
    const auto place = qvx::Endpoint::tcp("127.0.0.1", uint16_t(std::stoi(text_of(listener, "port"))));
    for (int i = 0; i < kRounds; ++i) {
      bool is_pending = false;
      const Stream stream = Stream::connect(place, Deadline::never(), is_pending);
      const linger at_once{1, 0};
      ::setsockopt(stream.fd(), SOL_SOCKET, SO_LINGER, &at_once, sizeof at_once);
    }
    Child nobody([] { return 0; });
    serve(context, listener, nobody);
  });
  EXPECT_LT(std::count(lines.begin(), lines.end(), '\n'), kMost) << lines;
}

}  // namespace
}  // namespace qvx::zelk
