#include <optional>
#include <thread>

#include "platform/environment.h"
#include "support/waiter.h"
#include "zelk/engine/context.h"
#include "zelk/zelk_fixture.h"

namespace qvx::zelk {
namespace {

class Synchronous : public testing::Test {
 protected:
  /// Who traces sees requests: then nobody reads for himself.
  static void SetUpTestSuite() { unset_env("ZELK_TRACE_LEVEL"); }

  const Started library_;
  const Handle context_ = make_context();
  Pair pair_{context_};
};

/// One call's piece, of at most `size` bytes.
std::string piece(uint64_t endpoint, uint32_t size) {
  std::string text(size, 0);
  void* place = text.data();
  uint32_t received = 0;
  EXPECT_EQ(zelkRecvSyncF(ZELK_HERE, endpoint, &place, size, &received, nullptr, 0, 0), 0u);
  return text.substr(0, received);
}

TEST_F(Synchronous, ReceivesGoOnWhereTheLastOneEnded) {
  std::string text(100, 0);
  for (size_t i = 0; i < text.size(); ++i) text[i] = char(i);
  // Also what the library has read already, while somebody waited for something else.
  for (const bool is_read_ahead : {false, true}) {
    ASSERT_EQ(send(pair_.server, text), 0u);
    zelkreqinfo record;
    uint32_t count;
    if (is_read_ahead) {
      ASSERT_EQ(zelkWaitF(ZELK_HERE, pair_.client, &record, 1, &count, ZELK_INFINITE,
                          ZELK_WAIT_RECEIVES | ZELK_WAIT_PEEK),
                0u);
    }
    EXPECT_EQ(piece(pair_.client, 40), text.substr(0, 40));
    if (is_read_ahead) {
      ASSERT_EQ(zelkWaitF(ZELK_HERE, pair_.client, &record, 1, &count, 0, ZELK_WAIT_PEEK), 0u);
      EXPECT_EQ(std::string(static_cast<const char*>(record.buf), record.olen), text.substr(40));
    }
    EXPECT_EQ(piece(pair_.client, 40), text.substr(40, 40));
    EXPECT_EQ(piece(pair_.client, 40), text.substr(80));
  }
}

TEST_F(Synchronous, ReceivesHandOutABuffer) {
  ASSERT_EQ(send(pair_.server, "text"), 0u);
  void* buffer = nullptr;
  uint32_t received = 0;
  char sender[8];
  ASSERT_EQ(zelkRecvSyncF(ZELK_HERE, pair_.client, &buffer, 0, &received, sender, sizeof sender, 0), 0u);
  EXPECT_EQ(std::string(static_cast<const char*>(buffer), received), "text");
  EXPECT_STREQ(sender, "tcp://1");
  EXPECT_EQ(zelkDumpBufferF(ZELK_HERE, buffer, 0x400000), 0u);
  // An address that isn't the one handed out
  struct {
    uint64_t handle;
    uint32_t sizes[2];
    char data[8];
  } wrong = {reinterpret_cast<const uint64_t*>(buffer)[-2], {}, {}};
  EXPECT_EQ(zelkReleaseBufferF(ZELK_HERE, wrong.data, 0), uint32_t(zelkretInvalidObject));
  EXPECT_EQ(zelkReleaseBufferF(ZELK_HERE, buffer, 0), 0u);
  EXPECT_EQ(zelkReleaseBufferF(ZELK_HERE, nullptr, 0), 0u);
}

TEST_F(Synchronous, ReadersShareTheStreamWithoutLoss) {
  constexpr uint32_t kPieces = 2000;
  std::atomic<uint64_t> bytes = 0, sum = 0;
  const auto read = [&] {
    for (;;) {
      uint8_t text[7];
      void* place = text;
      uint32_t received = 0;
      if (zelkRecvSyncF(ZELK_HERE, pair_.client, &place, sizeof text, &received, nullptr, 0, 0)) return;
      for (uint32_t i = 0; i < received; ++i) sum += text[i];
      bytes += received;
    }
  };
  uint64_t sent_bytes = 0, sent_sum = 0;
  {
    std::jthread one(read), two(read);
    for (uint32_t i = 0; i < kPieces; ++i) {
      const std::string text(1 + i % 20, char(i % 100));
      ASSERT_EQ(send(pair_.server, text), 0u);
      sent_bytes += text.size();
      sent_sum += text.size() * (i % 100);
    }
    pair_.server.reset();
  }
  EXPECT_EQ(bytes, sent_bytes);
  EXPECT_EQ(sum, sent_sum);
}

TEST_F(Synchronous, TimeLimitsCancelNothing) {
  set_number(pair_.client, "timeout.syncRecv", 50);
  char byte;
  void* place = &byte;
  const auto start = Clock::now();
  EXPECT_EQ(zelkRecvSyncF(ZELK_HERE, pair_.client, &place, 1, nullptr, nullptr, 0, 0),
            uint32_t(zelkretTimeout));
  EXPECT_GE(Clock::now() - start, std::chrono::milliseconds(49));

  // A send that runs out of time goes on; the next one waits for its own end, and the first is reported
  // later.
  set_number(pair_.client, "timeout.syncSend", 50);
  const std::string large(20'000'000, 'x');
  uint32_t sent = 0;
  EXPECT_EQ(zelkSendSyncF(ZELK_HERE, pair_.client, 0, large.data(), uint32_t(large.size()), &sent, 0),
            uint32_t(zelkretTimeout));
  set_number(pair_.client, "timeout.syncSend", ZELK_INFINITE);
  std::jthread reader([&] { EXPECT_EQ(receive(pair_.server, large.size() + 5), large + "after"); });
  EXPECT_EQ(zelkSendSyncF(ZELK_HERE, pair_.client, 0, "after", 5, &sent, 0), 0u);
  EXPECT_EQ(sent, 5u);
  zelkreqinfo record;
  uint32_t count;
  ASSERT_EQ(zelkWaitF(ZELK_HERE, pair_.client, &record, 1, &count, 0, ZELK_WAIT_SENDS), 0u);
  EXPECT_EQ(record.buf, large.data());
  EXPECT_EQ(zelkWaitF(ZELK_HERE, pair_.client, &record, 1, &count, 0, ZELK_WAIT_SENDS),
            uint32_t(zelkretTimeout));
}

/// A stream stays whole when data meets time limits and posts, whoever reads it. It comes slowly, so that the
/// caller has to wait.
TEST_F(Synchronous, ReceivesThatEndInVainTakeNothing) {
  constexpr uint32_t kBytes = 50'000;
  const auto byte_at = [](uint32_t place) { return char(place * 7 + (place >> 8)); };
  std::optional<Bystander> bystander;
  for (const bool is_alone : {true, false}) {
    if (!is_alone) bystander.emplace(context_);
    pair_ = Pair(context_, "tcp://127.0.0.1", ZELK_POSTABLE);
    const std::jthread writer([&] {
      for (uint32_t place = 0; place < kBytes;) {
        std::string text;
        for (uint32_t left = 1 + place % 37; left > 0 && place < kBytes; --left) text += byte_at(place++);
        EXPECT_EQ(send(pair_.server, text), 0u);
        std::this_thread::sleep_for(std::chrono::microseconds(place % 100));
      }
    });
    const std::jthread poster([&](const std::stop_token& stop) {
      while (!stop.stop_requested()) {
        EXPECT_EQ(zelkPostF(ZELK_HERE, pair_.client, 0), 0u);
        std::this_thread::sleep_for(std::chrono::microseconds(20));
      }
    });
    for (uint32_t place = 0, calls = 0; place < kBytes; ++calls) {
      set_number(pair_.client, "timeout.syncRecv", calls % 3);
      char room[64];
      void* buffer = room;
      uint32_t received = 0;
      const uint32_t code =
          zelkRecvSyncF(ZELK_HERE, pair_.client, &buffer, 1 + calls % 64, &received, nullptr, 0, 0);
      if (code == zelkretTimeout || code == zelkretPosted) continue;
      ASSERT_EQ(code, 0u);
      for (uint32_t i = 0; i < received; ++i) ASSERT_EQ(room[i], byte_at(place++));
    }
  }
}

/// Who waits alone reads his own bytes. What others have takes him no CPU, and isn't lost.
TEST_F(Synchronous, AReaderSleepsWhileOnlyOthersHaveData) {
  const Pair other(context_);
  set_number(pair_.client, "timeout.syncRecv", 200);
  char byte;
  void* place = &byte;
  const auto wait_in_vain = [&] {
    EXPECT_EQ(zelkRecvSyncF(ZELK_HERE, pair_.client, &place, 1, nullptr, nullptr, 0, 0),
              uint32_t(zelkretTimeout));
  };
  wait_in_vain();  // deals with what the connects left, and loads what the first failure of a process needs
  ASSERT_EQ(send(other.client, "text"), 0u);
  const clock_t cpu = std::clock();
  wait_in_vain();
  EXPECT_LT(std::clock() - cpu, CLOCKS_PER_SEC / 20);
  EXPECT_EQ(receive(other.server, 4), "text");
}

/// He was about to read when somebody else destroyed the endpoint.
TEST_F(Synchronous, AReaderIsToldThatHisEndpointIsGone) {
  const Waiter reader([&, endpoint = uint64_t(pair_.client)] {
    char byte;
    void* place = &byte;
    EXPECT_EQ(zelkRecvSyncF(ZELK_HERE, endpoint, &place, 1, nullptr, nullptr, 0, 0),
              uint32_t(zelkretInvalidObject));
  });
  Work work(LibraryContext::silent());
  const Use endpoint = ObjectTable::find(pair_.client);
  const Locked hold(work, *endpoint.get());
  ASSERT_EQ(send(pair_.server, "x"), 0u);
  while (endpoint.get()->context().counts().waiting > 0) std::this_thread::yield();
  pair_.client.reset();
}

TEST_F(Synchronous, ReceivesEndWithTheConnectionWhateverElseIsUnfetched) {
  ASSERT_EQ(zelkSendF(ZELK_HERE, pair_.client, 0, "x", 1, nullptr, 0), 0u);
  char byte;
  void* place = &byte;
  const Waiter waiter([&] {
    EXPECT_EQ(zelkRecvSyncF(ZELK_HERE, pair_.client, &place, 1, nullptr, nullptr, 0, 0),
              uint32_t(zelkretConnectionLost));
  });
  pair_.server.reset();
}

TEST_F(Synchronous, AcceptsEndWithTheirListener) {
  const Handle listener = make_listener(context_, "tcp://127.0.0.1");
  const Waiter waiter([&] {
    uint64_t accepted;
    EXPECT_EQ(zelkAcceptSyncF(ZELK_HERE, listener, &accepted, 0), uint32_t(zelkretConnectionInvalid));
  });
  EXPECT_EQ(zelkDisconnectF(ZELK_HERE, listener, 0), 0u);
}

TEST_F(Synchronous, StatesThatDontAllowACall) {
  char byte;
  void* place = &byte;
  uint64_t accepted;
  const uint32_t invalid = zelkretConnectionInvalid, failed = zelkretFail;
  const Handle unbound = make_endpoint(context_), bound = make_endpoint(context_, "tcp://127.0.0.1");
  const Handle unresolved = make_address(context_, "tcp://127.0.0.1:1");
  EXPECT_EQ(zelkRecvSyncF(ZELK_HERE, unbound, &place, 1, nullptr, nullptr, 0, 0), invalid);
  EXPECT_EQ(zelkRecvSyncF(ZELK_HERE, bound, &place, 1, nullptr, nullptr, 0, 0), invalid);
  EXPECT_EQ(zelkAcceptSyncF(ZELK_HERE, unbound, &accepted, 0), invalid);
  EXPECT_EQ(zelkAcceptSyncF(ZELK_HERE, bound, &accepted, 0), invalid);
  EXPECT_EQ(zelkListenF(ZELK_HERE, unbound, 0), invalid);
  EXPECT_EQ(send(bound, "x"), invalid);
  EXPECT_EQ(zelkSendF(ZELK_HERE, pair_.client, 0, &byte, 0, nullptr, 0), failed);
  EXPECT_EQ(zelkSendF(ZELK_HERE, pair_.client, unresolved, &byte, 1, nullptr, 0), failed);
  EXPECT_EQ(zelkBindF(ZELK_HERE, bound, unresolved, 0), failed);
  EXPECT_EQ(zelkConnectSyncF(ZELK_HERE, pair_.client, unresolved, 0), uint32_t(zelkretEndpointInUse));
  const Handle pipe = make_address(context_, "ipc://x");
  const Handle other = make_endpoint(context_, "tcp://127.0.0.1");
  EXPECT_EQ(zelkConnectSyncF(ZELK_HERE, other, pipe, 0), uint32_t(zelkretAddressMismatch));
  EXPECT_EQ(zelkDisconnectF(ZELK_HERE, pair_.client, 0), 0u);
  EXPECT_EQ(send(pair_.client, "x"), uint32_t(zelkretConnectionLost));
}

}  // namespace
}  // namespace qvx::zelk
