#include <sys/resource.h>
#include <sys/socket.h>
#include <sys/syscall.h>

#include <cstdlib>
#include <cstring>
#include <thread>

#include "platform/wire.h"
#include "qvx/clsc.h"
#include "qvx/zelk_memory.h"
#include "support/child.h"
#include "support/refuse_call.h"
#include "support/short_of_memory.h"
#include "support/waiter.h"
#include "zelk/core/trace.h"
#include "zelk/engine/context.h"
#include "zelk/plain_peer.h"

namespace qvx::zelk {
namespace {

bool worked_here(uint32_t code) { return worked(code, zelkretOutOfMemory); }

TEST(WithoutMemory, TheLibraryStartsAndEnds) {
  run_short_of_memory(
      [] {
        if (!worked_here(zelkInitializeF(ZELK_HERE, nullptr, ZELK_THREADED))) return;
        EXPECT_EQ(zelkShutdownF(ZELK_HERE, 0), 0u);
        const EnoughMemory enough;
        EXPECT_EQ(ObjectTable::size(), 0u);
      },
      MayEnd::by_abort);  // the exception layer ends the process
}

/// What was only counted of strangers is written then.
TEST(WithoutMemory, TheLibraryEndsAfterManyLinesAboutStrangers) {
  for (const bool lasts : {false, true}) {
    run_after_shortage(
        [](const Shortly& shortly) {
          EXPECT_EQ(zelkInitializeF(ZELK_HERE, nullptr, ZELK_THREADED), 0u);
          {
            const Handle context = make_context();
            const Use use = ObjectTable::find(context);
            Work work(*static_cast<Context&>(*use.get()).library);
            const Stranger stranger(1000, -1);
            work.stranger = &stranger;
            for (int i = 0; i < 10; ++i) ZELK_TRACE(work, kFieldNetwork, 2, "a line about a stranger");
          }
          uint32_t code = 0;
          shortly([&] { code = zelkShutdownF(ZELK_HERE, 0); });
          EXPECT_EQ(code, 0u);
        },
        lasts);
  }
}

TEST(WithoutMemory, CallsSaySoAndLeaveNothingBehind) {
  run_short_of_memory(
      [] {
        {
          const EnoughMemory enough;
          ASSERT_EQ(zelkInitializeF(ZELK_HERE, nullptr, ZELK_THREADED), 0u);
        }
        [] {
          uint64_t context, listener, client, address, container;
          char name[64];
          void* block;
          if (!worked_here(zelkContextF(ZELK_HERE, &context, 0))) return;
          if (!worked_here(zelkEndpointF(ZELK_HERE, context, &listener, "tcp://127.0.0.1", 0))) return;
          if (!worked_here(zelkListenF(ZELK_HERE, listener, 0))) return;
          if (!worked_here(
                  zelkGetAttributeStringF(ZELK_HERE, listener, "name", name, sizeof name, nullptr, 0)))
            return;
          if (!worked_here(zelkAddressF(ZELK_HERE, context, &address, name, 0))) return;
          if (!worked_here(zelkEndpointF(ZELK_HERE, context, &client, nullptr, 0))) return;
          if (!worked_here(zelkContainerF(ZELK_HERE, context, &container, 0))) return;
          if (!worked_here(zelkAssociateF(ZELK_HERE, container, client, 0))) return;
          if (!worked_here(zelkConnectSyncF(ZELK_HERE, client, address, 0))) return;
          worked_here(zelkSendSyncF(ZELK_HERE, client, 0, "x", 1, nullptr, 0));
          uint64_t datagrams, memory;
          worked_here(zelkEndpointF(ZELK_HERE, context, &datagrams, "udp://127.0.0.1", 0));
          if (worked_here(zelkMemoryF(ZELK_HERE, context, &memory, "smem://x", 100, 0, 0)))
            worked_here(zelkMemoryAllocF(ZELK_HERE, memory, nullptr, &block, 1, 0));
          worked_here(zelkDestroyF(ZELK_HERE, context, 0));
        }();
        EXPECT_EQ(zelkShutdownF(ZELK_HERE, 0), 0u);
        const EnoughMemory enough;
        EXPECT_EQ(ObjectTable::size(), 0u);
      },
      MayEnd::by_abort);
}

/// Also when there is memory for the first one only.
TEST(WithoutMemory, WaitsForManyRecordsLoseNone) {
  run_after_shortage([](const Shortly& shortly) {
    const Started library;
    const Handle context = make_context();
    const Pair pair(context, "tcp://127.0.0.1", ZELK_FRAMED);
    ASSERT_EQ(send(pair.client, "one") + send(pair.client, "two"), 0u);
    zelkreqinfo records[2];
    uint32_t count = 0;
    ASSERT_EQ(zelkWaitF(ZELK_HERE, pair.server, records, 2, &count, 5000, ZELK_WAIT_MANY | ZELK_WAIT_PEEK),
              0u);
    const auto wait = [&] {
      return zelkWaitF(ZELK_HERE, pair.server, records, 2, &count, 5000, ZELK_WAIT_MANY);
    };
    std::string all;
    uint32_t code = 0;
    for (shortly([&] { code = wait(); }); true; code = wait()) {
      ASSERT_TRUE(code == 0 || (code == zelkretOutOfMemory && count == 0)) << code << ", " << count;
      for (uint32_t i = 0; i < count; ++i) {
        all.append(static_cast<const char*>(records[i].buf), records[i].olen);
        zelkReleaseBufferF(ZELK_HERE, records[i].buf, 0);
      }
      if (all.size() == 6) break;
    }
    EXPECT_EQ(all, "onetwo");
  });
}

/// A caller who is told that memory was short may free his data.
TEST(WithoutMemory, SendsThatGoOnAreToldAsTimeOuts) {
  const std::string large(10'000'000, 'x');
  run_after_shortage([&](const Shortly& shortly) {
    const Started library;
    const Handle context = make_context();
    const Pair pair(context, "ipc://slow");
    set_number(pair.client, "timeout.syncSend", 1);
    uint32_t code = 0;
    shortly([&] { code = send(pair.client, large); });
    if (code == zelkretOutOfMemory) {
      EXPECT_NE(send(pair.client, "next"), uint32_t(zelkretTimeout));
    } else {
      EXPECT_EQ(code, uint32_t(zelkretTimeout));
    }
  });
}

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)

/// Takes what is left of the process's memory, down to the last small piece.
void take_all_memory() {
  const rlimit none{0, RLIM_INFINITY};
  ::setrlimit(RLIMIT_AS, &none);
  void* last = nullptr;
  for (size_t size = 1 << 20; size >= sizeof last; size /= 2) {
    while (void* const piece = std::malloc(size)) {
      *static_cast<void**>(piece) = last;
      last = piece;
    }
  }
}

/// Also when it is the first one that a thread destroys: the C library ends a process that has no memory for
/// a thread's destructors.
TEST(WithoutMemory, ObjectsCanBeDestroyed) {
  Child child([] {
    uint64_t context = 0, endpoint = 0;
    zelkInitializeF(ZELK_HERE, nullptr, ZELK_THREADED);
    zelkContextF(ZELK_HERE, &context, 0);
    zelkEndpointF(ZELK_HERE, context, &endpoint, "tcp://127.0.0.1", 0);
    std::thread([&] {
      take_all_memory();
      ::_exit(int(zelkDestroyF(ZELK_HERE, endpoint, 0)));
    }).join();
    return 1;
  });
  EXPECT_EQ(child.wait(), 0);
}

#endif

TEST(WithoutMemory, SharedMemoryRefusesWhatIsWrong) {
  const Started library;
  const Handle context = make_context();
  Handle memory;
  ASSERT_EQ(zelkMemoryF(ZELK_HERE, context, memory.place(), "smem://wrong", 100, 0, 0), 0u);
  uint32_t code = 0;
  {
    const std::function<bool()> always = [] { return true; };
    const LittleMemory none(always);
    code = zelkMemoryFreeF(ZELK_HERE, memory, 12345, 0);
  }
  EXPECT_NE(code, 0u);
}

/// Neither with a buffer of the caller's nor with one of the library's.
TEST(WithoutMemory, NoDataIsLost) {
  for (const bool has_buffer : {true, false}) {
    run_short_of_memory(
        [&] {
          std::optional<EnoughMemory> enough(std::in_place);
          const Started library;
          const Handle context = make_context();
          const Pair pair(context);
          set_number(pair.server, "timeout.syncRecv", 50);
          enough.reset();

          const uint32_t sent = zelkSendSyncF(ZELK_HERE, pair.client, 0, "some text", 9, nullptr, 0);
          char room[20];
          void* buffer = has_buffer ? room : nullptr;
          uint32_t size = 0;
          uint32_t received =
              zelkRecvSyncF(ZELK_HERE, pair.server, &buffer, sizeof room, &size, nullptr, 0, 0);

          enough.emplace();
          if (!worked_here(sent)) return;
          if (received) {
            EXPECT_TRUE(was_short_of_memory());
            EXPECT_TRUE(received == zelkretTimeout || received == zelkretOutOfMemory) << received;
            set_number(pair.server, "timeout.syncRecv", ZELK_INFINITE);
            received = zelkRecvSyncF(ZELK_HERE, pair.server, &buffer, sizeof room, &size, nullptr, 0, 0);
          }
          ASSERT_EQ(received, 0u);
          EXPECT_EQ(std::string(static_cast<char*>(buffer), size), "some text");
          if (!has_buffer) {
            EXPECT_EQ(zelkReleaseBufferF(ZELK_HERE, buffer, 0), 0u);
          }
        },
        MayEnd::by_abort);
  }
}

/// The kernel has none for watching sockets either: they are looked at again and again, and nothing that was
/// read is lost.
TEST(WithoutMemory, ConnectionsThatCannotBeWatchedAreServed) {
  const auto serve = [] {
    const Started library;
    const Handle context = make_context();
    if (!refuse_call(SYS_epoll_ctl, ENOMEM)) return 0;  // this machine has no system call filters
    const Handle listener = make_listener(context, "tcp://127.0.0.1");
    auto client = Socket::open(SOCK_STREAM);
    client.connect(place_of(listener));
    Handle server;
    EXPECT_EQ(zelkAcceptSyncF(ZELK_HERE, listener, server.place(), 0), 0u);
    for (const std::string_view text : {"some", "text"}) {
      client.send(text.data(), text.size());
      EXPECT_EQ(receive(server, text.size()), text);
    }
    return int(testing::Test::HasFailure());
  };
  EXPECT_EQ(Child(serve).wait(), 0);
}

/// Nobody can wake a thread that finds no memory for it, so it looks again by itself.
TEST(WithoutMemory, ThreadsWaitBesideEachOther) {
  const Started library;
  const Handle context = make_context();
  const Handle first = make_endpoint(context, "tcp://127.0.0.1", ZELK_POSTABLE);
  const Handle second = make_endpoint(context, "tcp://127.0.0.1", ZELK_POSTABLE);
  const auto wait = [](uint64_t endpoint) {
    zelkreqinfo record;
    uint32_t count;
    return zelkWaitF(ZELK_HERE, endpoint, &record, 1, &count, 10'000, 0);
  };
  const Waiter in_kernel([&] { EXPECT_EQ(wait(first), uint32_t(zelkretPosted)); });
  const Waiter beside([&] {
    const std::function<bool()> always = [] { return true; };
    const LittleMemory none(always);
    EXPECT_EQ(wait(second), uint32_t(zelkretPosted));
  });
  EXPECT_EQ(zelkPostF(ZELK_HERE, second, 0), 0u);
  EXPECT_EQ(zelkPostF(ZELK_HERE, first, 0), 0u);
}

/// A message that the socket doesn't take at once arrives whole, or nothing follows its part.
TEST(WithoutMemory, NoPartOfAMessageIsTakenForAnother) {
  run_short_of_memory(
      [] {
        std::optional<EnoughMemory> enough(std::in_place);
        const std::string large(5'000'000, 'x');  // nobody waits for the end of the send
        const Started library;
        const Handle context = make_context();
        const Pair pair(context);
        enough.reset();
        const uint32_t sent =
            zelkSendF(ZELK_HERE, pair.client, 0, large.data(), uint32_t(large.size()), nullptr, 0);
        enough.emplace();
        if (worked_here(sent)) {
          EXPECT_TRUE(receive(pair.server, large.size()) == large);
        } else if (send(pair.client, "after") == 0) {
          EXPECT_EQ(receive(pair.server, 5), "after");
        }
      },
      MayEnd::by_abort);
}

/// Makes two logical endpoints on one connection and sends a message. What fails may be the peer's part of
/// it, so any code will do.
void share_connection(const char* name) {
  uint64_t context, listener, client, server, address, share, other;
  char text[256], room[sizeof(clscmsghdr)];
  void* place = room;
  const uint32_t limit = 5, connect_limit = 100;  // without memory for good, nothing would ever come
  clscmsghdr message{};
  message.length = sizeof message;
  message.type = 100;
  if (zelkContextF(ZELK_HERE, &context, 0) ||
      zelkEndpointF(ZELK_HERE, context, &listener, name, ZELK_SHARED) ||
      zelkSetAttributeNativeF(ZELK_HERE, listener, "timeout.syncRecv", &limit, sizeof limit, 0) ||
      zelkSetAttributeNativeF(ZELK_HERE, listener, "timeout.syncAccept", &limit, sizeof limit, 0) ||
      zelkListenF(ZELK_HERE, listener, 0) ||
      zelkGetAttributeStringF(ZELK_HERE, listener, "name", text, sizeof text, nullptr, 0) ||
      zelkAddressF(ZELK_HERE, context, &address, text, 0) ||
      zelkEndpointF(ZELK_HERE, context, &client, nullptr, ZELK_SHARED) ||
      zelkSetAttributeNativeF(ZELK_HERE, client, "timeout.syncConnect", &connect_limit, sizeof connect_limit,
                              0) ||
      zelkConnectSyncF(ZELK_HERE, client, address, 0) ||
      zelkGetAttributeStringF(ZELK_HERE, client, "shareName", text, sizeof text, nullptr, 0) ||
      zelkAddressF(ZELK_HERE, context, &share, text, 0) ||
      zelkEndpointF(ZELK_HERE, context, &other, nullptr, ZELK_SHARED) ||
      zelkConnectSyncF(ZELK_HERE, other, share, 0) ||
      zelkSendSyncF(ZELK_HERE, other, 0, &message, sizeof message, nullptr, 0) ||
      zelkAcceptSyncF(ZELK_HERE, listener, &server, 0) || zelkAcceptSyncF(ZELK_HERE, server, &other, 0) ||
      zelkRecvSyncF(ZELK_HERE, other, &place, sizeof room, nullptr, nullptr, 0, 0))
    return;
  EXPECT_EQ(std::memcmp(room, &message, 6), 0);
}

/// No other thread does any of the work, so it's enough that this one lacks memory.
void leave_nothing_behind(const char* name) {
  for (const bool lasts : {false, true}) {
    run_after_shortage(
        [&](const Shortly& shortly) {
          const Started library;
          shortly([&] { share_connection(name); });
        },
        lasts);
  }
}

TEST(WithoutMemory, SharedConnectionsLeaveNothingBehind) { leave_nothing_behind("tcp://127.0.0.1"); }

/// Who waits there must neither miss a message nor the end.
TEST(WithoutMemory, SharedConnectionsLoseNothing) {
  run_short_of_memory(
      [] {
        std::optional<EnoughMemory> enough(std::in_place);
        const Started library;
        const Handle near = make_context(), far = make_context();
        const Handle listener = make_listener(far, "tcp://127.0.0.1", ZELK_SHARED);
        const Handle address = make_address(near, text_of(listener, "name"));
        Handle peer = make_endpoint(near), server;
        ASSERT_EQ(zelkConnectSyncF(ZELK_HERE, peer, address, 0), 0u);
        const auto say = [&](std::string_view text, uint32_t sequence) {
          const auto length = uint32_t(text.size()) + 28;
          WireWriter bytes;
          bytes.bytes("zelkPKHD").number<uint32_t>(length + 24).zeros(12).bytes("zelkMxHD");
          bytes.number<uint32_t>(length).number<uint32_t>(sequence).number<uint16_t>(1).zeros(10).bytes(text);
          EXPECT_EQ(send(peer, bytes.take()), 0u);
        };
        say("a", 1);
        ASSERT_EQ(zelkAcceptSyncF(ZELK_HERE, listener, server.place(), 0), 0u);
        say("b", 2);
        say("c", 3);
        peer.reset();
        // Nothing is taken here, but a thread that waits does the work.
        const Handle idle = make_endpoint(far, "tcp://127.0.0.1");
        zelkreqinfo record;
        uint32_t count = 0;
        enough.reset();
        zelkWaitF(ZELK_HERE, idle, &record, 1, &count, 5, 0);
        enough.emplace();

        std::string text;
        for (;;) {
          ASSERT_EQ(zelkWaitF(ZELK_HERE, server, &record, 1, &count, 5000, 0), 0u) << text;
          if (record.type != zelkreqtypeRecv) break;
          text.append(static_cast<char*>(record.buf), record.olen);
          zelkReleaseBufferF(ZELK_HERE, record.buf, 0);
        }
        EXPECT_EQ(record.type, uint32_t(zelkreqtypeDisconnect));
        EXPECT_EQ(text, std::string("abc").substr(0, text.size()));
      },
      MayEnd::by_abort);
}

constexpr char kMessageLayer[] = "clsc://(ADDRESS=(PROTOCOL=tcp)(HOST=127.0.0.1))";

TEST(WithoutMemory, SharedConnectionsOfTheMessageLayerLeaveNothingBehind) {
  leave_nothing_behind(kMessageLayer);
}

/// The peer opens its end with the first message: that is the first one that goes out.
TEST(WithoutMemory, AFirstMessageCanBeSentAgain) {
  for (const char* const name : {"tcp://127.0.0.1", kMessageLayer}) {
    run_short_of_memory(
        [&] {
          std::optional<EnoughMemory> enough(std::in_place);
          const Started library;
          const Handle context = make_context(), listener = make_listener(context, name, ZELK_SHARED);
          const Handle address = make_address(context, text_of(listener, "name"));
          const Handle client = make_endpoint(context, nullptr, ZELK_SHARED);
          ASSERT_EQ(zelkConnectSyncF(ZELK_HERE, client, address, 0), 0u);
          Handle server, accepted;
          ASSERT_EQ(zelkAcceptSyncF(ZELK_HERE, listener, server.place(), 0), 0u);
          const Handle share = make_address(context, text_of(client, "shareName"));
          const Handle other = make_endpoint(context, nullptr, ZELK_SHARED);
          ASSERT_EQ(zelkConnectSyncF(ZELK_HERE, other, share, 0), 0u);
          clscmsghdr header{};
          header.length = sizeof header;
          const std::string message(reinterpret_cast<const char*>(&header), sizeof header);
          enough.reset();
          const uint32_t sent = send(other, message);
          enough.emplace();
          if (!worked_here(sent)) {
            ASSERT_EQ(send(other, message), 0u);
          }
          set_number(server, "timeout.syncAccept", 5000);
          EXPECT_EQ(zelkAcceptSyncF(ZELK_HERE, server, accepted.place(), 0), 0u);
        },
        MayEnd::by_abort);
  }
}

}  // namespace
}  // namespace qvx::zelk
