#include <gtest/gtest.h>
#include <unistd.h>

#include <atomic>
#include <cstdlib>
#include <string>
#include <thread>
#include <vector>

#include "msg/context.h"
#include "msg/handwriting_peer.h"
#include "msg/message_layer.h"
#include "qvx/clsc_select.h"
#include "qvx/clsc_server.h"
#include "support/child.h"

namespace qvx {
namespace {

class Waiting : public testing::TestWithParam<uint32_t> {
 protected:
  LayerUser server_{GetParam()}, client_{GetParam()};
};

TEST_P(Waiting, AConnectToNobodyEndsAtOnce) {
  std::string address;
  clscdisc(server_.listen("tcp", address));
  client_.connect(address, 0, CLSC_UNREACHABLE);
  client_.connect("(ADDRESS=(PROTOCOL=IPC)(KEY=nobody))", 0, CLSC_UNREACHABLE);
  client_.connect("nonsense", 0, CLSC_UNREACHABLE);
}

/// The server refuses a request by its beginning and leaves while its client is still sending.
TEST_P(Waiting, AnAnswerIsNotLostWithAFailedSend) {
  for (const char* const transport : {"tcp", "IPC"}) {
    std::string address;
    clsccon* const listener = server_.listen(transport, address);
    for (int i = 0; i < 20; ++i) {
      std::thread refusing([&] {
        clsccon* const connection = LayerUser::answer(listener);
        std::string bytes;
        EXPECT_EQ(receive(connection, bytes), 0u);
        EXPECT_EQ(send(connection, message(20'000, 7)), 0u);
        clscdisc(connection);
      });
      clsccon* const connection = client_.connect(address);
      uint32_t status = 0;
      while (status == 0) status = send(connection, message(100'000));
      refusing.join();
      std::string bytes;
      EXPECT_EQ(receive(connection, bytes), 0u) << transport << ", send answered " << status;
      EXPECT_EQ(receive(connection, bytes), CLSC_DISCONNECTED);
      clscdisc(connection);
    }
    clscdisc(listener);
  }
}

/// The server answers requests by their beginning and exits, while its clients send and don't read yet. It
/// disconnects one of them before and the other at the exit, as a static object's destructor would.
TEST(AnAnswer, IsNotLostWithItsProcess) {
  constexpr uint32_t kLength = 2'000'000;
  int ends[2];
  ASSERT_EQ(::pipe(ends), 0);
  Child server([&] {
    const LayerUser user(1);
    std::string address, bytes;
    clsccon* const listener = user.listen("tcp", address);
    if (::write(ends[1], address.c_str(), address.size()) < 0) return 1;
    static clsccon* connections[2];
    for (clsccon*& connection : connections) {
      connection = LayerUser::answer(listener);
      if (receive(connection, bytes) != 0 || send(connection, message(kLength)) != 0) return 2;
    }
    std::atexit([] { clscdisc(connections[1]); });
    clscdisc(connections[0]);
    std::exit(0);
  });
  char address[256] = "";
  ASSERT_GT(::read(ends[0], address, sizeof address - 1), 0);
  std::string request = message(10'000'000);
  reinterpret_cast<clscmsghdr*>(request.data())->connection = 1;
  HandwritingPeer first(address);
  first.write(frame(60, 100, 0));
  HandwritingPeer second(address);
  second.write(frame(60, 100, 0));
  for (HandwritingPeer* const client : {&first, &second}) {
    client->write(request);
    EXPECT_EQ(client->take().size(), kLength);
  }
  EXPECT_EQ(server.wait(), 0);
}

/// Nobody would serve its clients.
TEST(AnEndedBlock, TakesNoListener) {
  constexpr const char* kAddress = "(ADDRESS=(PROTOCOL=IPC)(KEY=late listener))";
  for (int i = 0; i < 500; ++i) {
    LayerUser user(1);
    const std::jthread listening([block = user.block()] {
      clsccon* listener;
      clsclisten(block, kAddress, nullptr, &listener, 0);
    });
    std::this_thread::sleep_for(std::chrono::microseconds(i % 100));
    user.end_block();
  }
  EXPECT_THROW(connect_to(kAddress), std::system_error);
}

TEST(AContext, ForgetsItsEndedBlocks) {
  const LayerUser user(1);
  for (int i = 0; i < 500; ++i) {
    clscugblm* block;
    ASSERT_EQ(clscugblmini(user.context(), &block, 0), 0u);
    ASSERT_EQ(clscugblmterm(block), 0u);
  }
  EXPECT_LT(contexts().find(user.context())->blocks.size(), 20u);
}

TEST_P(Waiting, WhatIsMissingIsABadArgument) {
  std::string address;
  clsccon* const listener = server_.listen("tcp", address);
  EXPECT_EQ(clscinit(nullptr, nullptr, nullptr, GetParam()), CLSC_BAD_ARGUMENT);
  EXPECT_EQ(clscugblmini(server_.context(), nullptr, 0), CLSC_BAD_ARGUMENT);
  EXPECT_EQ(clscgetaddr(listener, nullptr, 100, 0), CLSC_BAD_ARGUMENT);
  EXPECT_EQ(clscanswer(listener, nullptr, nullptr, nullptr, nullptr, nullptr, 0, 0, 0), CLSC_BAD_ARGUMENT);
}

TEST_P(Waiting, APostEndsASelectAlsoWhenItCameFirst) {
  std::string address;
  clsccon *const listener = server_.listen("tcp", address), *nobody;
  EXPECT_EQ(clscpost(server_.block()), 0u);
  const auto ignore = [](clsccon*, uint32_t, clscugblm*, void*) {};
  EXPECT_EQ(clscanswer(listener, nullptr, &nobody, nullptr, nullptr, nullptr, 0, 0, 0), CLSC_NOT_READY);
  if (GetParam() == 2) {  // a thread that only looks leaves the post to one that waits
    EXPECT_EQ(clscselect(server_.block(), ignore, 0, 0, 0), CLSC_NO_EVENT);
    EXPECT_EQ(clscselect(server_.block(), nullptr, 0, 0, CLSC_SELECT_BLOCK), CLSC_NO_EVENT);
  }
  EXPECT_EQ(clscselect(server_.block(), ignore, 0, 0, CLSC_SELECT_BLOCK), CLSC_NO_EVENT);
  std::thread poster([&] { clscpost(server_.block()); });
  EXPECT_EQ(clscselect(server_.block(), ignore, 0, 0, CLSC_SELECT_BLOCK), CLSC_NO_EVENT);
  poster.join();
  EXPECT_EQ(clscselect(server_.block(), ignore, 5, 0, 0), CLSC_TIMEOUT);
}

/// What the select callback of the test below does, by the text of what happened.
struct Seen {
  std::string events;
  clsccon* answered = nullptr;
};

TEST_P(Waiting, SelectTellsConnectionsMessagesAndTheEnd) {
  std::string address;
  Seen seen;
  clsccon* listener = nullptr;
  ASSERT_EQ(
      clsclisten(server_.block(), "(ADDRESS=(PROTOCOL=tcp)(HOST=127.0.0.1)(PORT=0))", &seen, &listener, 0),
      0u);
  char text[512];
  ASSERT_EQ(clscgetaddr(listener, text, sizeof text, 0), 0u);

  const auto callback = [](clsccon* connection, uint32_t event, clscugblm*, void* user_pointer) {
    Seen& seen = *static_cast<Seen*>(user_pointer);
    seen.events += std::to_string(event);
    char bytes[100];
    if (event == CLSC_EVENT_CONNECTION) {
      clscanswer(connection, user_pointer, &seen.answered, nullptr, nullptr, nullptr, 0, 0, 0);
    } else if (clscreceive(connection, bytes, sizeof bytes, 0, 0, 0) == CLSC_DISCONNECTED) {
      seen.events += "end";
      clscdisc(connection);
    }
  };
  const auto select_until = [&](const std::string& events) {
    while (seen.events.size() < events.size()) {
      ASSERT_EQ(clscselect(server_.block(), callback, 0, 0, CLSC_SELECT_BLOCK), 0u);
    }
    EXPECT_EQ(seen.events, events);
  };
  std::thread client([&, address = std::string(text)] {
    clsccon* const connection = client_.connect(address);
    EXPECT_EQ(send(connection, message(60)), 0u);
    EXPECT_EQ(send(connection, message(60)), 0u);
    EXPECT_EQ(clscdisc(connection), 0u);
  });
  select_until("1222end");
  client.join();
}

TEST_P(Waiting, SelectTellsTheEndOfAnAsynchronousConnect) {
  static uint32_t told;
  const auto callback = [](clsccon*, uint32_t event, clscugblm*, void*) { told = event; };
  // The server has a thread that introduces it, whatever the client's mode is.
  const LayerUser server(2);
  std::string address;
  clsccon* const listener = server.listen("tcp", address);
  for (const uint32_t expected : {CLSC_DONE, CLSC_UNREACHABLE}) {
    clsccon* const connection = client_.connect(address, CLSC_CON_ASYNC_CONNECT);
    told = 0;
    EXPECT_EQ(clscselect(client_.block(), callback, 20'000, 0, 0), 0u);
    EXPECT_EQ(told, CLSC_EVENT_CONNECTED);
    EXPECT_EQ(send(connection, message(60)), expected);
    EXPECT_EQ(clscdisc(connection), 0u);
    clscdisc(listener);
  }
}

TEST_P(Waiting, AMessageThatIsNotTakenIsToldOncePerSelect) {
  std::string address;
  clsccon* const listener = server_.listen("tcp", address);
  std::thread client([&] { EXPECT_EQ(send(client_.connect(address), message(60)), 0u); });
  clsccon* const connection = LayerUser::answer(listener);
  static std::atomic<int> calls;
  clscsetpctx(connection, nullptr);
  const auto leave = [](clsccon*, uint32_t, clscugblm*, void*) { ++calls; };
  EXPECT_EQ(clscselect(server_.block(), leave, 0, 0, CLSC_SELECT_BLOCK), 0u);
  EXPECT_EQ(clscselect(server_.block(), leave, 0, 0, CLSC_SELECT_BLOCK), 0u);
  EXPECT_EQ(calls, 2);
  client.join();
}

TEST_P(Waiting, AMessageThatIsNotTakenKeepsNoOtherAway) {
  std::string address;
  clsccon* const listener = server_.listen("tcp", address);
  clsccon *first = nullptr, *second = nullptr;
  std::thread client([&] {
    first = client_.connect(address);
    second = client_.connect(address);
  });
  LayerUser::answer(listener);
  static clsccon* awaited;
  awaited = LayerUser::answer(listener);
  client.join();
  static bool has_come;
  has_come = false;
  const auto look = [](clsccon* connection, uint32_t, clscugblm*, void*) {
    has_come = has_come || connection == awaited;
  };
  EXPECT_EQ(clscselect(server_.block(), look, 1, 0, 0), CLSC_TIMEOUT);
  EXPECT_EQ(send(first, message(60)), 0u);
  EXPECT_EQ(clscselect(server_.block(), look, 0, 0, CLSC_SELECT_BLOCK), 0u);
  EXPECT_EQ(send(second, message(60)), 0u);
  const Deadline limit = Deadline::after(std::chrono::seconds(20));
  while (!has_come && !limit.passed()) clscselect(server_.block(), look, 0, 0, CLSC_SELECT_BLOCK);
  EXPECT_TRUE(has_come);
}

TEST_P(Waiting, AFurtherHandleHasItsMessagesWhenItIsAnswered) {
  std::string address, bytes;
  clsccon* const listener = server_.listen("tcp", address);
  std::thread client([&] {
    clsccon* const connection = client_.connect(address);
    clsccon* further = nullptr;
    ASSERT_EQ(clscconnectshr(connection, nullptr, &further, 0), 0u);
    for (clsccon* const handle : {further, further, connection}) EXPECT_EQ(send(handle, message(60)), 0u);
  });
  ASSERT_EQ(receive(LayerUser::answer(listener), bytes), 0u);
  client.join();

  static std::string events;
  events.clear();
  const auto note = [](clsccon*, uint32_t event, clscugblm*, void*) { events += std::to_string(event); };
  const auto take = [](clsccon* connection, uint32_t event, clscugblm*, void*) {
    char bytes[100];
    if (event == CLSC_EVENT_MESSAGE) clscreceive(connection, bytes, sizeof bytes, 0, 0, 0);
    events += std::to_string(event);
  };
  EXPECT_EQ(clscselect(server_.block(), note, 0, 0, CLSC_SELECT_BLOCK), 0u);
  EXPECT_EQ(events, "3");
  LayerUser::answer(listener);
  EXPECT_EQ(clscselect(server_.block(), take, 20'000, 0, 0), 0u);
  EXPECT_EQ(events, "322");
}

TEST_P(Waiting, GivingAHandleUpEndsItsReceiver) {
  std::string address;
  clsccon* const listener = server_.listen("IPC", address);
  std::thread client([&] {
    clsccon* const connection = client_.connect(address);
    std::string bytes;
    EXPECT_EQ(receive(connection, bytes), CLSC_DISCONNECTED);
  });
  clsccon* const connection = LayerUser::answer(listener);
  std::atomic<bool> waits{false};
  std::thread receiver([&] {
    char bytes[100];
    waits = true;
    EXPECT_NE(clscreceive(connection, bytes, sizeof bytes, 0, 0, CLSC_RECEIVE_BLOCK), 0u);
  });
  while (!waits) std::this_thread::yield();
  EXPECT_EQ(clscdisc(connection), 0u);
  receiver.join();
  client.join();
}

TEST_P(Waiting, AnAsynchronousConnectCanBeWaitedForInAThreadedBlock) {
  const Stream silent = Stream::listen(*Endpoint::parse("(ADDRESS=(PROTOCOL=tcp)(HOST=127.0.0.1)(PORT=0))"));
  clsccon* const never = client_.connect(silent.local_end().text(), CLSC_CON_ASYNC_CONNECT);
  if (GetParam() == 1) {
    EXPECT_EQ(clscwaitconnectcompl(never, 0, 0), CLSC_BAD_ARGUMENT);
    return;
  }
  EXPECT_EQ(clscwaitconnectcompl(never, 0, 0), CLSC_NOT_READY);
  std::thread waiting(
      [&] { EXPECT_EQ(clscwaitconnectcompl(never, 0, CLSC_RECEIVE_BLOCK), CLSC_NOT_ACTIVE); });
  EXPECT_EQ(clscwaitconnectcompl(never, 50, 0), CLSC_TIMEOUT);
  EXPECT_EQ(clscconquiesce(never, 0), 0u);
  waiting.join();
  std::string address;
  server_.listen("IPC", address);
  clsccon* const connection = client_.connect(address, CLSC_CON_ASYNC_CONNECT);
  EXPECT_EQ(clscwaitconnectcompl(connection, 0, CLSC_RECEIVE_BLOCK), 0u);
  EXPECT_EQ(clscwaitconnectcompl(connection, 0, 0), 0u);
  EXPECT_EQ(send(connection, message(60)), 0u);
  EXPECT_EQ(clscwaitconnectcompl(client_.connect(address), 0, 0), CLSC_BAD_ARGUMENT);
}

TEST_P(Waiting, APostOfAHandleEndsItsReceiverInAThreadedContext) {
  std::string address;
  clsccon* const listener = server_.listen("tcp", address);
  clsccon* sender = nullptr;
  std::thread client([&] { sender = client_.connect(address); });
  clsccon* const connection = LayerUser::answer(listener);
  client.join();
  char bytes[100];
  if (GetParam() == 1) {
    EXPECT_EQ(clscpostcon(connection), CLSC_BAD_ARGUMENT);
    return;
  }
  std::thread poster([&] { EXPECT_EQ(clscpostcon(connection), 0u); });
  EXPECT_EQ(clscreceive(connection, bytes, sizeof bytes, 0, 0, CLSC_RECEIVE_BLOCK), CLSC_POSTED);
  poster.join();
  EXPECT_EQ(clscreceive(connection, bytes, sizeof bytes, 5, 0, 0), CLSC_TIMEOUT);

  EXPECT_EQ(send(sender, message(60)), 0u);
  EXPECT_EQ(clscreceive(connection, bytes, 48, 0, 0, CLSC_RECEIVE_BLOCK), CLSC_TOO_LONG);
  for (int i = 0; i < 1000; ++i) EXPECT_EQ(clscpostcon(connection), 0u);
  EXPECT_EQ(clscreceive(connection, bytes, sizeof bytes, 0, 0, CLSC_RECEIVE_BLOCK), 0u);
  EXPECT_EQ(clscreceive(connection, bytes, sizeof bytes, 5, 0, 0), CLSC_POSTED)
      << "the message wasn't the post";
  int ended = 1;
  while (clscreceive(connection, bytes, sizeof bytes, 5, 0, 0) == CLSC_POSTED) ++ended;
  EXPECT_LT(ended, 20) << "one for each thread of the process";
}

TEST_P(Waiting, AHandleThatIsQuiescedTwiceLeavesTheOthersAlone) {
  std::string address, bytes;
  clsccon* const listener = server_.listen("tcp", address);
  std::thread client([&] {
    clsccon *const connection = client_.connect(address), *further = nullptr;
    ASSERT_EQ(clscconnectshr(connection, nullptr, &further, 0), 0u);
    for (int i = 0; i < 2; ++i) EXPECT_EQ(clscconquiesce(further, 1), 0u);
    EXPECT_EQ(send(further, message(60)), CLSC_NOT_ACTIVE);
    EXPECT_EQ(send(connection, message(60)), 0u);
  });
  EXPECT_EQ(receive(LayerUser::answer(listener), bytes), 0u);
  client.join();
}

TEST_P(Waiting, AMutedConnectionIsNotRead) {
  std::string address;
  clsccon* const listener = server_.listen("tcp", address);
  clsccon* sender = nullptr;
  std::thread client([&] { sender = client_.connect(address); });
  clsccon* const connection = LayerUser::answer(listener);
  client.join();
  EXPECT_EQ(clscmute(connection, 1), 0u);
  EXPECT_EQ(send(sender, message(60)), 0u);
  char bytes[100];
  EXPECT_EQ(clscreceive(connection, bytes, sizeof bytes, 20, 0, 0), CLSC_TIMEOUT);
  EXPECT_EQ(clscmute(connection, 0), 0u);
  EXPECT_EQ(clscreceive(connection, bytes, sizeof bytes, 0, 0, CLSC_RECEIVE_BLOCK), 0u);
}

TEST_P(Waiting, APeerThatDoesNotIntroduceItselfInTimeIsDropped) {
  clsccon* listener = nullptr;
  ASSERT_EQ(clsclistentimed(server_.block(), "(ADDRESS=(PROTOCOL=IPC)(KEY=timed))", nullptr, 1, &listener, 0),
            0u);
  std::thread server([&] {
    const auto ignore = [](clsccon*, uint32_t, clscugblm*, void*) {};
    while (clscselect(server_.block(), ignore, 0, 0, CLSC_SELECT_BLOCK) != CLSC_NO_EVENT) continue;
  });
  Stream silent = connect_to("(ADDRESS=(PROTOCOL=IPC)(KEY=timed))");
  Poller poller;
  poller.watch(silent.fd(), 1, true, false);
  char bytes[100];
  Poller::Event events[1];
  for (Stream::Moved moved{1, 0}; moved.bytes > 0 || moved.error == EAGAIN;) {
    poller.wait(events, Deadline::never());
    moved = silent.receive(bytes, sizeof bytes);
  }
  clscpost(server_.block());
  server.join();
}

TEST_P(Waiting, ACallbackMayEndItsBlock) {
  std::string address;
  server_.listen("tcp", address);
  std::thread client([&] {
    clsccon* const connection = client_.connect(address);
    std::string bytes;
    EXPECT_EQ(receive(connection, bytes), CLSC_DISCONNECTED);
  });
  const auto end = [](clsccon*, uint32_t, clscugblm* block, void*) { clscugblmterm(block); };
  clscugblm* const block = server_.block();
  while (clscselect(block, end, 0, 0, CLSC_SELECT_BLOCK) != CLSC_BAD_ARGUMENT) continue;
  client.join();
  server_.forget_block();
}

/// The callback runs in the thread that the end of the listener would wait for.
TEST_P(Waiting, AnAuthorisationMayEndItsBlock) {
  std::string address;
  clsccon* const listener = server_.listen("tcp", address, CLSC_CON_AUTH_BACKGROUND);
  std::thread client([&] { client_.connect(address, CLSC_CON_AUTHENTICATE, CLSC_FAILED); });
  static clscugblm* block;
  block = server_.block();
  static std::atomic<bool> has_ended;
  has_ended = false;
  const auto end = [](void*, const char*) {
    clscugblmterm(block);
    has_ended = true;
    return 1;
  };
  clsccon* connection;
  EXPECT_EQ(clscanswer(listener, nullptr, &connection, "/auth", end, nullptr, 0, 0,
                       CLSC_ANSWER_BLOCK | CLSC_CON_AUTHENTICATE),
            0u);
  while (!has_ended) std::this_thread::yield();
  client.join();
  server_.forget_block();
}

TEST_P(Waiting, ManyThreadsShareABlock) {
  std::string address;
  clsccon* const listener = server_.listen("tcp", address);
  constexpr int kThreads = 4, kMessages = 200;
  std::thread server([&] {
    std::vector<std::thread> echoes;
    for (int i = 0; i < kThreads; ++i) {
      echoes.emplace_back([connection = LayerUser::answer(listener)] {
        std::string bytes;
        while (receive(connection, bytes, 20'000) == 0) EXPECT_EQ(send(connection, bytes), 0u);
        clscdisc(connection);
      });
    }
    for (auto& echo : echoes) echo.join();
  });
  std::vector<std::thread> clients;
  for (int i = 0; i < kThreads; ++i) {
    clients.emplace_back([&, i] {
      clsccon* const connection = client_.connect(address);
      std::string bytes;
      for (uint32_t n = 0; n < kMessages; ++n) {
        const std::string sent = message(48 + n * 97 % 20'000, 100, char('a' + i));
        ASSERT_EQ(send(connection, sent), 0u);
        ASSERT_EQ(receive(connection, bytes, 20'000), 0u);
        ASSERT_EQ(bytes.substr(48), sent.substr(48));
      }
      clscdisc(connection);
    });
  }
  for (auto& client : clients) client.join();
  server.join();
}

TEST_P(Waiting, PeersThatBothSendDoNotBlockEachOther) {
  std::string address;
  clsccon* const listener = server_.listen("tcp", address);
  const auto exchange = [](clsccon* connection) {
    std::string bytes;
    EXPECT_EQ(send(connection, message(20'000'000)), 0u);
    EXPECT_EQ(receive(connection, bytes, 20'000'000), 0u);
  };
  std::thread client([&] { exchange(client_.connect(address)); });
  exchange(LayerUser::answer(listener));
  client.join();
}

INSTANTIATE_TEST_SUITE_P(Modes, Waiting, testing::Values(1u, 2u));

}  // namespace
}  // namespace qvx
