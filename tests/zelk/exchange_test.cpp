#include <condition_variable>
#include <cstring>
#include <deque>
#include <random>
#include <thread>

#include "platform/environment.h"
#include "support/child.h"
#include "zelk/zelk_fixture.h"

// Two processes exchange much data while endpoints, containers and whole contexts come and go.

namespace qvx::zelk {
namespace {

constexpr uint32_t kThreads = 8;
constexpr uint32_t kMostPiece = 60000;

/// Begins each stream. The bytes that follow depend on the seed and their place.
struct Start {
  uint64_t seed, size;
};

char byte_at(uint64_t seed, uint64_t place) { return char((seed + place * 0x9e3779b97f4a7c15) >> 56); }

/// Takes one stream, as it arrives, and answers with its size. False when its bytes are wrong.
bool serve(uint64_t endpoint, bool with_waits) {
  std::string head;
  Start start{};
  uint64_t place = 0;
  const auto take = [&](const char* bytes, size_t size) {
    for (size_t i = 0; i < size; ++i) {
      if (head.size() < sizeof start) {
        head += bytes[i];
        if (head.size() == sizeof start) std::memcpy(&start, head.data(), sizeof start);
      } else if (bytes[i] != byte_at(start.seed, place++)) {
        return false;
      }
    }
    return true;
  };
  while (head.size() < sizeof start || place < start.size) {
    if (with_waits) {
      zelkreqinfo record;
      uint32_t count = 0;
      if (zelkWaitF(ZELK_HERE, endpoint, &record, 1, &count, ZELK_INFINITE, ZELK_WAIT_RECEIVES)) return true;
      if (record.type != zelkreqtypeRecv) return true;  // the client gave up
      const bool is_right = take(static_cast<const char*>(record.buf), record.olen);
      EXPECT_EQ(zelkReleaseBufferF(ZELK_HERE, record.buf, 0), 0u);
      if (!is_right) return false;
    } else {
      char room[20000];
      void* buffer = room;
      uint32_t received = 0;
      if (zelkRecvSyncF(ZELK_HERE, endpoint, &buffer, sizeof room, &received, nullptr, 0, 0)) return true;
      if (!take(room, received)) return false;
    }
  }
  zelkSendSyncF(ZELK_HERE, endpoint, 0, &place, sizeof place, nullptr, 0);
  return true;
}

/// Runs until it is killed, or until a stream is wrong.
int run_server(const char* name, int ready) {
  const Started library;
  const Handle context = make_context();
  const Handle listener = make_listener(context, name);
  const std::string address = text_of(listener, "name");
  if (::write(ready, address.c_str(), address.size() + 1) < 0) return 2;

  std::mutex mutex;
  std::condition_variable changed;
  std::deque<uint64_t> accepted;
  std::vector<std::jthread> threads;
  for (uint32_t i = 0; i < kThreads; ++i) {
    threads.emplace_back([&, i] {
      for (;;) {
        std::unique_lock guard(mutex);
        changed.wait(guard, [&] { return !accepted.empty(); });
        const Handle endpoint(accepted.front());
        accepted.pop_front();
        guard.unlock();
        if (!serve(endpoint, i % 2)) std::_Exit(1);
      }
    });
  }
  for (;;) {
    uint64_t endpoint = 0;
    if (zelkAcceptSyncF(ZELK_HERE, listener, &endpoint, 0)) std::_Exit(2);
    const std::lock_guard guard(mutex);
    accepted.push_back(endpoint);
    changed.notify_one();
  }
}

/// Sends a stream in pieces of mixed sizes. Some are given up half-way, with their endpoint or their whole
/// context.
void send_stream(uint64_t shared_context, const std::string& name, std::mt19937& random, uint32_t pieces) {
  std::string stream;  // outlives the endpoint that sends it
  const Handle own_context = random() % 4 == 0 ? make_context() : Handle();
  const uint64_t context = own_context ? uint64_t(own_context) : shared_context;
  Handle container;
  ASSERT_EQ(zelkContainerF(ZELK_HERE, context, container.place(), 0), 0u);
  const Handle endpoint = make_endpoint(context);
  const Handle address = make_address(context, name);
  ASSERT_EQ(zelkAssociateF(ZELK_HERE, container, endpoint, 0), 0u);
  while (const uint32_t code = zelkConnectSyncF(ZELK_HERE, endpoint, address, 0)) {
    ASSERT_EQ(code, uint32_t(zelkretConnectionRefused));  // the server's line is full
    return;
  }

  std::vector<uint32_t> sizes(pieces);
  Start start{random(), 0};
  for (uint32_t& size : sizes)
    start.size += size = 1 + (random() % 8 ? random() % 300 : random() % kMostPiece);
  stream.assign(reinterpret_cast<const char*>(&start), sizeof start);
  for (uint64_t i = 0; i < start.size; ++i) stream += byte_at(start.seed, i);

  const bool gives_up = random() % 8 == 0;
  const bool waits_later = random() % 2;
  uint32_t started = 0, finished = 0;
  size_t place = 0;
  sizes[0] += sizeof start;
  const auto collect = [&](uint32_t most_unfinished) {
    zelkreqinfo records[16];
    while (started - finished > most_unfinished) {
      uint32_t count = 0;
      ASSERT_EQ(zelkWaitF(ZELK_HERE, container, records, 16, &count, ZELK_INFINITE,
                          ZELK_WAIT_SENDS | ZELK_WAIT_MANY),
                0u);
      for (uint32_t i = 0; i < count; ++i) {
        if (records[i].type == zelkreqtypeDisconnect) {  // the server has answered
          ASSERT_EQ(finished, started);
          return;
        }
        ASSERT_EQ(records[i].type, uint32_t(zelkreqtypeSend));
        ASSERT_EQ(records[i].ret, 0u);
        ASSERT_EQ(records[i].olen, sizes[finished++]);
      }
    }
  };
  for (uint32_t i = 0; i < pieces; ++i) {
    if (gives_up && i == pieces / 2) return;
    if (waits_later) {
      ASSERT_EQ(zelkSendF(ZELK_HERE, endpoint, 0, stream.data() + place, sizes[i], nullptr, 0), 0u);
      ++started;
      collect(20);
    } else {
      ASSERT_EQ(zelkSendSyncF(ZELK_HERE, endpoint, 0, stream.data() + place, sizes[i], nullptr, 0), 0u);
    }
    place += sizes[i];
  }
  collect(0);
  uint64_t answer = 0;
  const std::string answered = receive(endpoint, sizeof answer);
  ASSERT_EQ(answered.size(), sizeof answer);
  std::memcpy(&answer, answered.data(), sizeof answer);
  EXPECT_EQ(answer, start.size);
}

class Exchange : public testing::TestWithParam<const char*> {};

TEST_P(Exchange, StreamsArriveWholeWhileObjectsComeAndGo) {
  // A longer run: ZELK_TEST_PIECES=1000000
  const uint32_t pieces = uint32_t(std::stoul(env("ZELK_TEST_PIECES").value_or("8000")));
  int ends[2];
  ASSERT_EQ(::pipe(ends), 0);
  Child server([&] { return run_server(GetParam(), ends[1]); });
  char name[256] = "";
  ASSERT_GT(::read(ends[0], name, sizeof name), 0);

  {
    const Started library;
    const Handle context = make_context();
    std::vector<std::jthread> threads;
    for (uint32_t i = 0; i < kThreads; ++i) {
      threads.emplace_back([&, i] {
        std::mt19937 random(i);
        for (uint32_t left = pieces / kThreads; left > 0 && !testing::Test::HasFailure();) {
          const uint32_t now = std::min<uint32_t>(left, 50 + random() % 200);
          send_stream(context, name, random, now);
          left -= now;
        }
      });
    }
  }
  server.kill(SIGKILL);
  EXPECT_EQ(server.wait(), 128 + SIGKILL) << "the server saw a wrong stream";
}

INSTANTIATE_TEST_SUITE_P(Transports, Exchange,
                         testing::Values("tcp://127.0.0.1", "ipc://exchange", "npipe://exchange"));

}  // namespace
}  // namespace qvx::zelk
