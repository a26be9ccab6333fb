/*
 * The tests drive the zelkha calls of two parties, alpha and beta, and check which events each
 * caller is told, in which order, with which code and number. The usual path is: a listener
 * publishes a port, a client connects to it, the listener is told of an accepted endpoint, and a
 * second Caller takes over that handle to talk back. LayerTest gives its tests a started library,
 * a town whose answers they can change, and both parties. The LayerStartTest cases build what they
 * need themselves, since they count starts and ends, replace the maker of the name service or let
 * memory run short.
 */
#include <gtest/gtest.h>

#include <future>

#include "party.h"
#include "support/short_of_memory.h"
#include "support/waiter.h"
#include "zelk/core/failure.h"
#include "zelk/engine/library.h"
#include "zelk/zelk_fixture.h"

// The layer as its callers know it: two hosts in one process, over the loopback device.

namespace qvx::zelk::ha {
namespace {

// Passes null for the length needed, since 128 bytes are plenty: the longest name whose length a
// test fixes is "alpha:" with 63 letters and "client", 6 + 63 + 6 = 75.
std::string name_of(const Caller& caller, const char* attribute) {
  char name[128];
  EXPECT_EQ(zelkhaGetAttributeStringF(ZELK_HERE, caller.party.context, caller.handle, attribute, name,
                                      sizeof name, nullptr, 0),
            0u);
  return name;
}

class LayerTest : public testing::Test {
 protected:
  // Members are destroyed in reverse order, so both parties go first, while the town and the
  // library they use are still there.
  const Started library_;
  Town town_;
  Party alpha_{"alpha"}, beta_{"beta"};
};

TEST_F(LayerTest, ConnectionCarriesDataUntilOneSideCloses) {
  Caller listener(beta_, "server"), client(alpha_, "client");
  // The 7 comes back in the event that ends this request. That is how a test tells the answer to
  // one request from the answer to another.
  ASSERT_EQ(client.connect(beta_, "server", 7), 0u);
  ASSERT_TRUE(is(client.next(), zelkhaRequestTypeConnect, 0, 7));
  const Told offer = listener.next();
  ASSERT_TRUE(is(offer, zelkhaRequestTypeAccept));

  // What comes before the owner is ready is kept for him.
  ASSERT_EQ(client.send("early", 8), 0u);
  // The send ends with success before any Caller owns the accepted endpoint, so this code does not
  // say that an owner has read the data.
  ASSERT_TRUE(is(client.next(), zelkhaRequestTypeSend, 0, 8));
  Caller server(beta_, offer.accepted);
  const Told early = server.next();
  ASSERT_TRUE(is(early, zelkhaRequestTypeRecv));
  EXPECT_EQ(early.data, "early");
  EXPECT_EQ(early.sender, "zelkha://alpha:client");

  EXPECT_EQ(name_of(server, "peerName"), "alpha:client");
  // The accepted endpoint isn't called "server" itself, as the listener keeps that name. It gets
  // one of its own that begins with "server/", and the client sees this as its peer's name.
  EXPECT_EQ(name_of(server, "name"), name_of(client, "peerName"));
  EXPECT_TRUE(name_of(server, "name").starts_with("beta:server/"));

  // A packet's fragment length is a 16-bit field and ends at 65535, so 200000 bytes take at least
  // four fragments, which must arrive as one event.
  const std::string large(200000, 'x');
  ASSERT_EQ(server.send(large), 0u);
  ASSERT_EQ(client.next().data, large);
  ASSERT_TRUE(is(server.next(), zelkhaRequestTypeSend, 0, 1));

  ASSERT_EQ(client.close(), 0u);
  EXPECT_TRUE(is(client.next(), zelkhaRequestTypeEndpClose));
  EXPECT_TRUE(is(server.next(), zelkhaRequestTypeDisconnect, zelkretConnectionLost));
  // On a lost connection the call itself still returns 0. The failure follows in the event that
  // carries the number 9.
  ASSERT_EQ(server.send("late", 9), 0u);
  EXPECT_TRUE(is(server.next(), zelkhaRequestTypeSend, zelkretConnectionLost, 9));
}

TEST_F(LayerTest, PortTakesDataWithoutConnection) {
  Caller listener(beta_, "server"), client(alpha_, "client");
  // Sends to an address instead of over a connection. Without a port the address is incomplete and
  // the call fails; with no address at all it means the endpoint's own connection, which this
  // client doesn't have, hence the different code.
  const auto send_to = [&](const char* host, const char* name, const char* port) {
    return zelkhaSendF(ZELK_HERE, alpha_.context, client.handle, host, name, port, "word", 4, 0, 0);
  };
  ASSERT_EQ(zelkhaMonitorF(ZELK_HERE, alpha_.context, "beta", "ha", 0), 0u);
  ASSERT_EQ(send_to("beta", "ha", "server"), 0u);
  const Told told = listener.next();
  EXPECT_EQ(told.data, "word");
  EXPECT_EQ(told.sender, "zelkha://alpha:client");
  EXPECT_EQ(send_to("beta", "ha", nullptr), zelkretFail);
  EXPECT_EQ(send_to(nullptr, nullptr, nullptr), zelkretConnectionInvalid);
}

TEST_F(LayerTest, RequestsEndInTime) {
  alpha_.set("haConnectTime", "100");
  alpha_.set("haSendTime", "100");
  Caller client(alpha_);
  ASSERT_EQ(client.connect(beta_, "nowhere", 5), 0u);
  EXPECT_TRUE(is(client.next(), zelkhaRequestTypeConnect, zelkretTimeout, 5));
  // A failed attempt uses the endpoint up as well. Nobody publishes "server" in this test, so a
  // real second attempt would run into the timeout like the first; zelkretFail shows that none was
  // made.
  EXPECT_EQ(client.connect(beta_, "server", 6), 0u);
  EXPECT_TRUE(is(client.next(), zelkhaRequestTypeConnect, zelkretFail, 6)) << "an endpoint connects once";

  // With room for one message its caller waits for its end.
  alpha_.set("haNumSend", "1");
  Caller sender(alpha_, "sender");
  // No party is called "zeta", so nothing can confirm this message and only the time set above can
  // end it.
  ASSERT_EQ(zelkhaSendF(ZELK_HERE, alpha_.context, sender.handle, "zeta", "ha", "port", "x", 1, 7, 0), 0u);
  EXPECT_TRUE(is(sender.next(), zelkhaRequestTypeSend, zelkretTimeout, 7));
}

TEST_F(LayerTest, NameThatCannotBePublishedIsNotTaken) {
  Caller listener(beta_);
  const auto publish = [&](const Caller& caller) {
    return zelkhaPublishF(ZELK_HERE, beta_.context, caller.handle, "server", 0);
  };
  town_.published = zelkretAddressInUse;
  // The town's refusal comes back as the result of the publish call, not in an event.
  EXPECT_EQ(publish(listener), zelkretAddressInUse);
  ASSERT_EQ(listener.close(), 0u);
  ASSERT_TRUE(is(listener.next(), zelkhaRequestTypeEndpClose));
  EXPECT_EQ(town_.deleted, 0) << "the name belongs to somebody else";

  town_.published = zelkretSuccess;
  {
    // The town agrees to everything now, so the refusal of `second` comes from the layer, which
    // knows that `first` has the name.
    Caller first(beta_), second(beta_);
    EXPECT_EQ(publish(first), 0u);
    EXPECT_EQ(publish(second), zelkretAddressInUse);
  }
  // Getting the name again shows that the end of `first` gave it back. `second` never had it, so
  // one deletion is counted and not two.
  Caller third(beta_, "server");
  EXPECT_EQ(town_.deleted, 1);
}

TEST_F(LayerTest, ConnectionThatNobodyTakesEnds) {
  uint64_t listener = 0;  // has no callback
  ASSERT_EQ(zelkhaEndpointCreateF(ZELK_HERE, beta_.context, &listener, 0, nullptr, 0), 0u);
  ASSERT_EQ(zelkhaGroupAssociateF(ZELK_HERE, beta_.context, beta_.group, listener, 0), 0u);
  ASSERT_EQ(zelkhaPublishF(ZELK_HERE, beta_.context, listener, "server", 0), 0u);
  Caller client(alpha_);
  ASSERT_EQ(client.connect(beta_, "server"), 0u);
  // The connect succeeds first. That nobody takes the connection shows only in the Disconnect that
  // follows it.
  ASSERT_TRUE(is(client.next(), zelkhaRequestTypeConnect, 0, 1));
  EXPECT_TRUE(is(client.next(), zelkhaRequestTypeDisconnect, zelkretConnectionLost));
}

// Peers that learn nothing would believe in their connections for minutes.
TEST_F(LayerTest, ShutdownEndsWhatIsUnderWay) {
  Caller listener(beta_, "server");
  Caller client(alpha_), waiting(alpha_);
  ASSERT_EQ(client.connect(beta_, "server"), 0u);
  ASSERT_TRUE(is(client.next(), zelkhaRequestTypeConnect, 0, 1));
  Caller server(beta_, listener.next().accepted);
  // Nobody publishes "nowhere", so this request is still open when the shutdown comes and has to
  // be ended by it.
  ASSERT_EQ(waiting.connect(beta_, "nowhere", 3), 0u);
  // From here on questions to the town stay open, so the resolve below is still waiting when the
  // layer shuts down. It must come back with a code and not hang.
  town_.is_silent = true;
  uint32_t resolved = 0;
  {
    const Waiter resolver([&] {
      char name[256];
      resolved = zelkhaResolveF(ZELK_HERE, alpha_.context, client.handle, "beta", "server", name, 256, 0);
    });
    EXPECT_EQ(zelkhaShutdownF(ZELK_HERE, alpha_.context, 0), 0u);
  }
  EXPECT_EQ(resolved, zelkretProtocolFailed);
  // This endpoint belongs to beta, whose layer goes on. It learns of the end through alpha's
  // parting packets, not from a call on its own side.
  EXPECT_TRUE(is(server.next(), zelkhaRequestTypeDisconnect, zelkretConnectionLost));
  EXPECT_TRUE(is(client.next(), zelkhaRequestTypeDisconnect, zelkretConnectionLost));
  EXPECT_TRUE(is(waiting.next(), zelkhaRequestTypeConnect, zelkretConnectionLost, 3));
  EXPECT_EQ(client.send("x"), zelkretInvalidObject);
  // The layer behind this handle has already ended, which leaves the party none to shut down.
  alpha_.context = 0;
}

TEST_F(LayerTest, LostDaemonEndsTheLayer) {
  Caller listener(beta_, "server"), client(alpha_);
  // Nothing is told at this point. The resolve below is the first call to run into the loss, and
  // what follows builds on that.
  town_.is_lost = true;
  char name[256];
  EXPECT_EQ(zelkhaResolveF(ZELK_HERE, beta_.context, listener.handle, "alpha", "x", name, 256, 0),
            zelkretDaemonLost);
  // The listener has no connection, yet it gets a Disconnect: here the event means that the layer
  // itself is lost.
  EXPECT_TRUE(is(listener.next(), zelkhaRequestTypeDisconnect, zelkretDaemonLost));
  EXPECT_EQ(zelkhaMonitorF(ZELK_HERE, beta_.context, "alpha", "ha", 0), zelkretDaemonLost);
  // The layer's thread tells it after all else. Once that has ended, the call does.
  const uint32_t closed = listener.close();
  EXPECT_TRUE(closed == zelkretSuccess || closed == zelkretDaemonLost) << closed;
  // Whichever code close() returned, this event still comes, so an owner can rely on it to release
  // what belongs to the endpoint.
  EXPECT_TRUE(is(listener.next(), zelkhaRequestTypeEndpClose, zelkretDaemonLost));
}

TEST_F(LayerTest, NothingWaitsInACallback) {
  // Static because the callback is a plain function pointer and can capture nothing.
  static uint32_t shutdown, published;
  const auto callback = [](uint64_t context, uint64_t endpoint, const zelkhaCbInfo* info) {
    if (info->reqType != zelkhaRequestTypeConnect) return;
    // This call and the next would have to wait for the very thread that runs the callback. They
    // are refused at once instead. Closing the endpoint doesn't wait and is allowed.
    published = zelkhaPublishF(ZELK_HERE, context, endpoint, "port", 0);
    shutdown = zelkhaShutdownF(ZELK_HERE, context, 0);
    zelkhaEndpointCloseF(ZELK_HERE, context, endpoint, 0);
  };
  Caller listener(beta_, "server");
  uint64_t endpoint = 0;
  // The layer's own handle is passed as the callback's context, which is how the callback knows
  // the layer to call.
  ASSERT_EQ(zelkhaEndpointCreateF(ZELK_HERE, alpha_.context, &endpoint, alpha_.context, callback, 0), 0u);
  ASSERT_EQ(zelkhaConnectF(ZELK_HERE, alpha_.context, endpoint, "beta", "server", "ha", endpoint, 0), 0u);
  Caller server(beta_, listener.next().accepted);
  // This Disconnect results from the close at the end of the callback, after both codes have been
  // set, so they are final when they are read below.
  ASSERT_TRUE(is(server.next(), zelkhaRequestTypeDisconnect, zelkretConnectionLost));
  EXPECT_EQ(published, zelkretNotSupported);
  EXPECT_EQ(shutdown, zelkretNotSupported);
}

TEST_F(LayerTest, GoesOnWhenACallbackLetsAFailureOut) {
  const auto fail = [](uint64_t context, uint64_t, const zelkhaCbInfo*) {
    // The null name makes the call fail, and ZELK_RETHROW lets the failure leave as an exception
    // instead of a code. So it leaves the callback too and reaches the layer's thread.
    zelkhaMonitorF(ZELK_HERE, context, "beta", nullptr, ZELK_RETHROW);
  };
  Caller listener(beta_, "server");
  uint64_t endpoint = 0;
  ASSERT_EQ(zelkhaEndpointCreateF(ZELK_HERE, alpha_.context, &endpoint, alpha_.context, fail, 0), 0u);
  ASSERT_EQ(zelkhaConnectF(ZELK_HERE, alpha_.context, endpoint, "beta", "server", "ha", 1, 0), 0u);
  Caller server(beta_, listener.next().accepted);
  // A second client on the same layer shows that the thread which met the exception still serves
  // alpha.
  Caller client(alpha_);
  ASSERT_EQ(client.connect(beta_, "server"), 0u);
  EXPECT_TRUE(is(client.next(), zelkhaRequestTypeConnect, 0, 1));
}

TEST_F(LayerTest, ThreadsMayDoEverythingAtOnce) {
  Caller listener(beta_, "server");
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    // Each thread makes five clients and drops one of them, the one with j == i, right after its
    // connect. The names differ, as in "client2-3", so no two clients compete for a port.
    threads.emplace_back([&, i] {
      for (int j = 0; j < 5; ++j) {
        Caller client(alpha_, format("client%d-%d", i, j).c_str());
        EXPECT_EQ(client.connect(beta_, "server"), 0u);
        if (j == i) continue;  // while it connects
        if (!is(client.next(), zelkhaRequestTypeConnect, 0, 1)) return;
        for (int k = 0; k < 20; ++k) client.send("word");
      }
    });
  }
  // Four threads with five clients make 20 connects. Four of these are dropped at once and may or
  // may not be offered, which leaves 16 offers that are sure to come. Waiting for more could take
  // for ever.
  for (int offers = 0; offers < 16; ++offers) {
    const Told offer = listener.next();
    if (!is(offer, zelkhaRequestTypeAccept)) break;
    Caller server(beta_, offer.accepted);
    server.send("answer");
    server.next();
  }
  for (std::thread& thread : threads) thread.join();
}

TEST_F(LayerTest, RequestsEndBeforeTheirEndpointWhoeverClosesIt) {
  const Caller listener(beta_, "server");
  for (int round = 0; round < 400; ++round) {
    Caller sender(alpha_);
    std::atomic<int> taken = 0;
    {
      // The thread sends until the endpoint is closed under it, or until 100 messages are taken.
      // The jthread joins at the end of the block, so `taken` no longer changes when it is
      // compared.
      std::jthread other([&] {
        while (taken < 100 && zelkhaSendF(ZELK_HERE, alpha_.context, sender.handle, "beta", "ha", "server",
                                          "x", 1, 1, 0) == 0)
          ++taken;
      });
      while (taken < round % 10) std::this_thread::yield();
      // The round sets how many sends are taken before the close begins, from 0 to 9, so that it
      // meets the sender at different moments.
      EXPECT_EQ(sender.close(), 0u);
    }
    // Counting stops at the first event that isn't a send. If the close comes after 7 sends and 2
    // more slip in, `taken` is 9 and nine events must precede the end; one told later would be
    // missed here.
    int told = 0;
    while (sender.next().type == zelkhaRequestTypeSend) ++told;
    ASSERT_EQ(told, taken);
  }
}

/// Packets have room for 63 letters.
TEST_F(LayerTest, PortsMeetUnderNamesOfAnyLength) {
  // All four names share these 63 letters. The plain one has just them, while "other" makes 68 and
  // "listener" 71, so comparing only what fits in a packet would mix them up.
  const std::string name(63, 'p');
  Caller plain(beta_, name.c_str()), other(beta_, (name + "other").c_str()),
      listener(beta_, (name + "listener").c_str()), client(alpha_, (name + "client").c_str());
  const uint64_t layer = alpha_.context;
  const std::string port = name + "listener";
  char found[256];
  EXPECT_EQ(zelkhaResolveF(ZELK_HERE, layer, client.handle, "beta", port.c_str(), found, 256, 0), 0u);
  EXPECT_EQ(zelkhaSendF(ZELK_HERE, layer, client.handle, "beta", "ha", port.c_str(), "x", 1, 0, 0), 0u);
  // The message must have passed by the two ports whose names begin alike, and the sender's name
  // must arrive whole although it is too long as well.
  const Told told = listener.next();
  EXPECT_EQ(told.data, "x");
  EXPECT_EQ(told.sender, "zelkha://" + name_of(client, "name"));
  Caller caller(alpha_);
  ASSERT_EQ(caller.connect(beta_, port.c_str()), 0u);
  EXPECT_TRUE(is(listener.next(), zelkhaRequestTypeAccept));
}

/// Whatever cuts them would take somebody else for their owner.
TEST_F(LayerTest, LongNamesOfProcessesAreRefused) {
  // With its final zero the longer limit makes 256 bytes, the size of the name fields that
  // establish_body writes. One more letter would leave no room for the zero.
  const std::string longest_name(255, 'n'), name = longest_name + "n";
  const uint64_t layer = alpha_.context;
  EXPECT_EQ(zelkhaMonitorF(ZELK_HERE, layer, "beta", name.c_str(), 0), zelkretBadArg);
  EXPECT_EQ(zelkhaMonitorF(ZELK_HERE, layer, "beta", longest_name.c_str(), 0), 0u);

  // The daemon has less room.
  uint64_t other = 0;
  ASSERT_EQ(zelkhaInitializeF(ZELK_HERE, &other, 0), 0u);
  EXPECT_EQ(zelkhaRegisterF(ZELK_HERE, other, std::string(128, 'n').c_str(), 0), zelkretBadArg);
  // The refusal of 128 letters leaves the layer unregistered, so the same layer can still take a
  // name of 127.
  EXPECT_EQ(zelkhaRegisterF(ZELK_HERE, other, std::string(127, 'n').c_str(), 0), 0u);
  EXPECT_EQ(zelkhaShutdownF(ZELK_HERE, other, 0), 0u);
}

TEST_F(LayerTest, LayerEndsWhileThreadsUseIt) {
  const Caller listener(beta_, "server");
  // Copies of the handles, so that the threads don't read the party's fields while it shuts down.
  const uint64_t layer = alpha_.context, group = alpha_.group;
  std::atomic<int> told = 0;
  // The context carries the address of the counter. It lies on the test's stack, so no callback
  // may come once the test has returned.
  const auto count = [](uint64_t context, uint64_t, const zelkhaCbInfo*) {
    ++*reinterpret_cast<std::atomic<int>*>(context);
  };
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([&, port = format("port%d", i)] {
      uint64_t endpoint = 0;
      // Only a failing create ends the loop. The other results are ignored, because the layer may
      // end between any two of these calls.
      while (zelkhaEndpointCreateF(ZELK_HERE, layer, &endpoint, uint64_t(&told), count, 0) == 0) {
        zelkhaGroupAssociateF(ZELK_HERE, layer, group, endpoint, 0);
        zelkhaPublishF(ZELK_HERE, layer, endpoint, port.c_str(), 0);
        zelkhaConnectF(ZELK_HERE, layer, endpoint, "beta", "server", "ha", 1, 0);
        zelkhaSendF(ZELK_HERE, layer, endpoint, "beta", "ha", "server", "word", 4, 2, 0);
        zelkhaEndpointCloseF(ZELK_HERE, layer, endpoint, 0);
      }
    });
  }
  while (told < 100) std::this_thread::yield();
  // At least 100 events have been told by now, so the shutdown meets threads that are busy in the
  // middle of their calls.
  alpha_.shut_down();
  for (std::thread& thread : threads) thread.join();
}

// ---- Start

TEST(LayerStartTest, FirstCallStartsTheThreadsOnce) {
  const Started library;
  const Town town;
  std::atomic<int> starts = 0;
  // Copies the maker in force and wraps it in one that counts, so the layer still gets a working
  // name service.
  make_name_service = [&starts, make = make_name_service](const auto& work, const auto& host, auto& user) {
    ++starts;
    return make(work, host, user);
  };
  Party alpha("alpha");
  // Making the layer starts nothing yet. The name service is made by the first call that needs it,
  // and below eight threads compete to be that call.
  EXPECT_EQ(starts, 0);
  std::vector<std::thread> threads;
  for (int i = 0; i < 8; ++i) {
    threads.emplace_back([&] { EXPECT_EQ(zelkhaMonitorF(ZELK_HERE, alpha.context, "beta", "ha", 0), 0u); });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(starts, 1);
  EXPECT_EQ(zelkhaRegisterF(ZELK_HERE, alpha.context, "other", 0), 0u);
  char name[10];
  uint32_t needed = 0;
  // "ha" takes 3 bytes with its final zero. Room for 2 fails but still reports the 3 that are
  // needed, and room for exactly 3 is enough.
  EXPECT_EQ(zelkhaGetAttributeStringF(ZELK_HERE, alpha.context, alpha.context, "haName", name, 2, &needed, 0),
            zelkretMoreData);
  EXPECT_EQ(needed, 3u);
  EXPECT_EQ(zelkhaGetAttributeStringF(ZELK_HERE, alpha.context, alpha.context, "haName", name, 3, &needed, 0),
            0u);
  EXPECT_STREQ(name, "ha");
}

// ZELK_THREADED matters here: without it the library has no layer, and in_callback() would have
// none to work with.
uint32_t start() { return zelkInitializeF(ZELK_HERE, nullptr, ZELK_THREADED); }
uint32_t end() { return zelkShutdownF(ZELK_HERE, 0); }

/// Has a callback of the layer call `step`.
uint32_t in_callback(uint32_t (*step)()) {
  struct Call {
    uint32_t (*const step)();
    std::promise<uint32_t> code{};
  } call{step};
  // Taken before the endpoint exists, since the callback may fulfil the promise as soon as the
  // endpoint is closed.
  std::future<uint32_t> code = call.code.get_future();
  const auto act = [](uint64_t context, uint64_t, const zelkhaCbInfo*) {
    auto& call = *reinterpret_cast<Call*>(context);
    call.code.set_value(call.step());
  };
  const uint64_t layer = library()->high_availability;
  uint64_t endpoint = 0;
  EXPECT_EQ(zelkhaEndpointCreateF(ZELK_HERE, layer, &endpoint, uint64_t(&call), act, 0), 0u);
  // Closing the fresh endpoint causes the one event that runs `act` on the layer's thread. There
  // may be no second event, as a promise takes only one value.
  EXPECT_EQ(zelkhaEndpointCloseF(ZELK_HERE, layer, endpoint, 0), 0u);
  // This wait ends when `step` has returned, not when the callback has. The layer's thread may
  // still be at work when the caller goes on.
  return code.get();
}

TEST(LayerStartTest, StartsAndEndsInCallbacksCount) {
  const Town town;
  // The starts that are still open go 1, 2 with the callback's, 1 after end(), 2 again, 1 after
  // the first end in a callback and 0 after the second. The library has to exist at each 1.
  ASSERT_EQ(start(), 0u);
  ASSERT_EQ(in_callback(start), 0u);
  EXPECT_EQ(end(), 0u);
  EXPECT_TRUE(library());
  ASSERT_EQ(start(), 0u);
  EXPECT_EQ(in_callback(end), 0u);
  EXPECT_TRUE(library());

  // The last end can't wait for its own thread. Whoever comes next does.
  EXPECT_EQ(in_callback(end), 0u);
  const Started again;
  // The new start has waited for the old library to go, so this context belongs to a library that
  // is whole.
  EXPECT_TRUE(make_context());
}

TEST(LayerStartTest, CallbackTakesItsLastEndBack) {
  const Town town;
  ASSERT_EQ(start(), 0u);
  // The first end() takes back the only start and returns 0, so the second one has nothing left to
  // end and says so. Had the first failed, the result would be 1.
  EXPECT_EQ(in_callback([] { return end() ? 1 : end(); }), zelkretInitialization);
  ASSERT_EQ(start(), 0u);
  // The sum is 0 when all four calls succeed. Two ends and two starts cancel out, which leaves one
  // start open for the end() below.
  EXPECT_EQ(in_callback([] { return end() + start() + end() + start(); }), 0u);
  EXPECT_EQ(end(), 0u);
  EXPECT_FALSE(library());
}

TEST(LayerStartTest, EndsInCallbacksLeaveTheLibraryToThoseWhoStartIt) {
  const Town town;
  std::atomic<bool> is_over = false;
  std::vector<std::thread> others;
  for (int i = 0; i < 3; ++i) {
    others.emplace_back([&] {
      while (!is_over) {
        // This must succeed even if a callback has just ended the library and it is still on its
        // way out. From here to its own end() the thread can count on the library, whatever the
        // others do.
        const uint32_t started = start();
        EXPECT_EQ(started, 0u);
        EXPECT_TRUE(make_context());
        EXPECT_EQ(end(), 0u);
      }
    });
  }
  for (int i = 0; i < 100; ++i) {
    ASSERT_EQ(start(), 0u);
    EXPECT_EQ(in_callback(end), 0u);
  }
  // The last end may have been one in a callback, which returns before the library has gone. That
  // is why the test polls library() before it looks for objects left over.
  is_over = true;
  for (std::thread& other : others) other.join();
  while (library()) std::this_thread::yield();
  EXPECT_EQ(ObjectTable::size(), 0u);
}

/// Whether the layer is the library's own or one that its owner has left open.
TEST(LayerStartTest, CallbacksNeverWaitForTheEnd) {
  const Town town;
  static uint32_t codes;
  for (const bool is_left_open : {false, true}) {
    // Not 0, so a callback that never ran would be noticed below.
    codes = 1;
    ASSERT_EQ(start(), 0u);
    uint64_t layer = library()->high_availability;
    // Replaces the library's layer by a second one that the test never shuts down, so it falls to
    // end() to finish it.
    if (is_left_open) zelkhaInitializeF(ZELK_HERE, &layer, 0);
    // Runs while the test's own end() waits for the layer. If either call waited for that end in
    // turn, neither thread could go on.
    const auto callback = [](uint64_t, uint64_t, const zelkhaCbInfo*) { codes = start() + end(); };
    uint64_t endpoint = 0;
    ASSERT_EQ(zelkhaEndpointCreateF(ZELK_HERE, layer, &endpoint, 0, callback, 0), 0u);
    // There is no beta in this test, so the request can't succeed. It is still open when end()
    // begins, and ending it is what brings the callback.
    ASSERT_EQ(zelkhaConnectF(ZELK_HERE, layer, endpoint, "beta", "server", "ha", 0, 0), 0u);
    EXPECT_EQ(end(), 0u);
    EXPECT_EQ(codes, 0u);
    EXPECT_FALSE(library());
  }
}

TEST(LayerStartTest, LayerThatCannotStartCanOnlyEnd) {
  const Started library;
  const Town town;
  // Replaces the maker after the town is in place, so that starting the layer fails with a code
  // the test can recognise.
  make_name_service = [](const auto&, const auto&, auto&) -> std::unique_ptr<NameService> {
    throw Failure(zelkretHostUnreachable, "");
  };
  Party alpha("alpha");
  uint64_t endpoint = 1;
  const auto create = [&] {
    return zelkhaEndpointCreateF(ZELK_HERE, alpha.context, &endpoint, 0, nullptr, 0);
  };
  EXPECT_EQ(create(), zelkretHostUnreachable);
  // The 1 set above is overwritten although the call fails, so a caller isn't left with a stale
  // handle.
  EXPECT_EQ(endpoint, 0u);
  // The layer doesn't try to start again. Later calls get a code of their own instead of the first
  // cause.
  EXPECT_EQ(create(), 42u);
}

TEST(LayerStartTest, LibraryHasALayerOnlyForThreads) {
  for (const uint32_t flags : {0u, ZELK_THREADED}) {
    const Started started(flags);
    EXPECT_EQ(library()->high_availability != 0, flags == ZELK_THREADED);
  }
}

TEST_F(LayerTest, CallsRefuseWhatIsNotThere) {
  Caller caller(alpha_);
  const uint64_t layer = alpha_.context, endpoint = caller.handle;
  char name[8];
  // The calls run in the order of the rows while the table is being filled, so all of them are
  // over before the first code is compared.
  const std::pair<uint32_t, uint32_t> refused[] = {
      {zelkhaInitializeF(ZELK_HERE, nullptr, 0), zelkretInvalidObject},
      {zelkhaEndpointCreateF(ZELK_HERE, layer, nullptr, 0, nullptr, 0), zelkretInvalidObject},
      {zelkhaGroupCreateF(ZELK_HERE, layer, nullptr, 0), zelkretInvalidObject},
      {zelkhaMonitorF(ZELK_HERE, endpoint, "beta", "ha", 0), zelkretInvalidObject},
      {zelkhaAcceptF(ZELK_HERE, layer, alpha_.group, 0, nullptr, 0), zelkretInvalidObject},
      {zelkhaMonitorF(ZELK_HERE, layer, "beta", nullptr, 0), zelkretFail},
      {zelkhaPublishF(ZELK_HERE, layer, endpoint, "", 0), zelkretFail},
      {zelkhaConnectF(ZELK_HERE, layer, endpoint, "beta", nullptr, "ha", 0, 0), zelkretFail},
      {zelkhaResolveF(ZELK_HERE, layer, endpoint, "beta", "", name, sizeof name, 0), zelkretFail},
      {zelkhaResolveF(ZELK_HERE, layer, endpoint, "beta", "server", name, 0, 0), zelkretFail},
      {zelkhaSendF(ZELK_HERE, layer, endpoint, "beta", "ha", "server", nullptr, 1, 0, 0), zelkretFail},
      {zelkhaSetAttributeStringF(ZELK_HERE, layer, endpoint, "name", "x", 1, 0), zelkretFail},
      {zelkhaGetAttributeStringF(ZELK_HERE, layer, alpha_.group, "name", name, 8, nullptr, 0), zelkretFail},
  };
  int row = 0;
  for (const auto& [code, expected] : refused) EXPECT_EQ(code, expected) << "row " << row++;
  // Room for 0 bytes is refused above, but room for 1 is enough: the name is cut to its final zero
  // without an error, unlike an attribute, which gives zelkretMoreData.
  EXPECT_EQ(zelkhaResolveF(ZELK_HERE, layer, endpoint, "beta", "server", name, 1, 0), 0u);
  EXPECT_STREQ(name, "");
}

/// Whatever fails, each request ends once, nobody waits for ever, and nothing is left.
TEST(LayerStartTest, RequestsEndWithoutMemory) {
  static std::atomic<int> connects, closes;
  const auto scenario = [](bool goes_on) {
    // Held while the library and the layer are set up and again from the check onwards, so that
    // memory runs short only for the requests in between.
    std::optional<EnoughMemory> enough(std::in_place);
    const Started library;
    const Town town;
    Party alpha("alpha");
    const auto count = [](uint64_t, uint64_t, const zelkhaCbInfo* info) {
      connects += info->reqType == zelkhaRequestTypeConnect;
      closes += info->reqType == zelkhaRequestTypeEndpClose;
    };
    const uint64_t layer = alpha.context;
    ASSERT_EQ(zelkhaRegisterF(ZELK_HERE, layer, nullptr, 0), 0u);
    enough.reset();
    uint64_t endpoint = 0;
    const bool is_made = zelkhaEndpointCreateF(ZELK_HERE, layer, &endpoint, 0, count, 0) == 0;
    int asked = 0;
    bool may_be_open = !is_made;
    if (is_made) {
      zelkhaPublishF(ZELK_HERE, layer, endpoint, "port", 0);
      // An event is owed only if the call took the request. A connect that was refused at once
      // must not be told as well.
      asked = zelkhaConnectF(ZELK_HERE, layer, endpoint, "beta", "port", "ha", 0, 0) == 0;
      // A close that ran out of memory may have left the endpoint open, so no close event is then
      // required. Nor is there one to expect if the endpoint was never made.
      may_be_open = zelkhaEndpointCloseF(ZELK_HERE, layer, endpoint, 0) == zelkretOutOfMemory;
    }
    enough.emplace();
    if (goes_on) {
      EXPECT_EQ(zelkhaMonitorF(ZELK_HERE, layer, "beta", "ha", 0), 0u);
    }
    // Shutting down ends whatever is still open, so both counters are final afterwards.
    alpha.shut_down();
    EXPECT_EQ(connects, asked);
    EXPECT_TRUE(closes == 1 || (may_be_open && closes == 0)) << closes;
  };
  run_short_of_memory([&] { scenario(true); }, MayEnd::never, 1, false);
  run_short_of_memory([&] { scenario(false); }, MayEnd::never, 40);  // the layer hopes for a second each time
}

// ---- Groups

TEST_F(LayerTest, GroupsEndWithTheirLastEndpoint) {
  // A group without endpoints must leave the table as soon as it is destroyed, so a thousand of
  // them leave its size as it was.
  const size_t before = ObjectTable::size();
  for (int i = 0; i < 1000; ++i) {
    uint64_t group = 0;
    ASSERT_EQ(zelkhaGroupCreateF(ZELK_HERE, alpha_.context, &group, 0), 0u);
    ASSERT_EQ(zelkhaGroupDestroyF(ZELK_HERE, alpha_.context, group, 0), 0u);
  }
  EXPECT_EQ(ObjectTable::size(), before);

  Caller listener(beta_, "server");
  uint64_t group = 0, endpoint = 0;
  ASSERT_EQ(zelkhaGroupCreateF(ZELK_HERE, alpha_.context, &group, 0), 0u);
  const auto never = [](uint64_t, uint64_t, const zelkhaCbInfo* info) {
    EXPECT_NE(info->reqType, zelkhaRequestTypeEndpClose) << "the owner has gone";
  };
  ASSERT_EQ(zelkhaEndpointCreateF(ZELK_HERE, alpha_.context, &endpoint, 0, never, 0), 0u);
  const auto associate = [&] { return zelkhaGroupAssociateF(ZELK_HERE, alpha_.context, group, endpoint, 0); };
  ASSERT_EQ(associate(), 0u);
  EXPECT_EQ(associate(), zelkretAlreadyContained);
  // Cuts the counters out of the group's description, from "numDead" up to the object flags.
  const auto counts = [&] {
    const std::string text = ObjectTable::find(group).get()->text();
    return text.substr(text.find("numDead"), text.find(", objFlags") - text.find("numDead"));
  };
  EXPECT_EQ(counts(), "numDead 0, numEndp 1, numZombie 0, flags 0x1");
  ASSERT_EQ(zelkhaConnectF(ZELK_HERE, alpha_.context, endpoint, "beta", "server", "ha", 0, 0), 0u);
  Caller server(beta_, listener.next().accepted);
  ASSERT_EQ(zelkhaGroupDestroyF(ZELK_HERE, alpha_.context, group, 0), 0u);
  EXPECT_EQ(associate(), zelkretInvalidObject);
  // Destroying the group moves its endpoint from the live to the dead ones and turns the flags
  // from 0x1 to 0x3. The group itself stays in the table until that endpoint is closed.
  EXPECT_EQ(counts(), "numDead 1, numEndp 0, numZombie 0, flags 0x3");
  ASSERT_EQ(zelkhaEndpointCloseF(ZELK_HERE, alpha_.context, endpoint, 1), 0u);
  // Group and endpoint leave the table some time after the close, on the layer's side, so the test
  // polls until both are gone.
  EXPECT_TRUE(is(server.next(), zelkhaRequestTypeDisconnect, zelkretConnectionLost));
  while (ObjectTable::find(group) || ObjectTable::find(endpoint)) std::this_thread::yield();
}

TEST_F(LayerTest, NobodyIsToldWhatADestroyedGroupLoses) {
  Caller listener(beta_, "server"), witness(alpha_);
  static std::atomic<int> connects, disconnects;
  const auto count = [](uint64_t, uint64_t, const zelkhaCbInfo* info) {
    connects += info->reqType == zelkhaRequestTypeConnect;
    disconnects += info->reqType == zelkhaRequestTypeDisconnect;
  };
  uint64_t group = 0, endpoint = 0;
  ASSERT_EQ(zelkhaGroupCreateF(ZELK_HERE, alpha_.context, &group, 0), 0u);
  ASSERT_EQ(zelkhaEndpointCreateF(ZELK_HERE, alpha_.context, &endpoint, 0, count, 0), 0u);
  ASSERT_EQ(zelkhaGroupAssociateF(ZELK_HERE, alpha_.context, group, endpoint, 0), 0u);
  ASSERT_EQ(zelkhaConnectF(ZELK_HERE, alpha_.context, endpoint, "beta", "server", "ha", 0, 0), 0u);
  // Optional, so that the test can choose the moment at which beta's side closes.
  std::optional<Caller> server(std::in_place, beta_, listener.next().accepted);
  ASSERT_EQ(witness.connect(beta_, "server"), 0u);
  ASSERT_TRUE(is(witness.next(), zelkhaRequestTypeConnect, 0, 1));
  const Caller other(beta_, listener.next().accepted);
  while (connects == 0) std::this_thread::yield();
  ASSERT_EQ(zelkhaGroupDestroyF(ZELK_HERE, alpha_.context, group, 0), 0u);
  server.reset();
  // Sent after the server has closed. When it reaches the witness, alpha's layer has had its
  // chance to hear of the loss, so a Disconnect told by mistake would have been counted.
  ASSERT_EQ(other.send("later"), 0u);
  EXPECT_EQ(witness.next().data, "later");
  EXPECT_EQ(disconnects, 0);
}

TEST_F(LayerTest, GroupClosesWhatIsTakenOut) {
  Caller endpoint(alpha_);
  const auto dissociate = [&] {
    return zelkhaGroupDissociateF(ZELK_HERE, alpha_.context, endpoint.handle, 0);
  };
  EXPECT_EQ(dissociate(), 0u);
  EXPECT_TRUE(is(endpoint.next(), zelkhaRequestTypeEndpClose));
  // The first call has already closed the endpoint, so there is nothing left to take out.
  EXPECT_NE(dissociate(), 0u);
}

}  // namespace
}  // namespace qvx::zelk::ha
