#include <gtest/gtest.h>

#include "party.h"
#include "support/short_of_memory.h"
#include "zelk/engine/endpoint.h"
#include "zelk/engine/library.h"
#include "zelk/ha/mailbox.h"
#include "zelk/modules/mux.h"
#include "zelk/traced.h"

// Endpoints of the library whose connections go over the layer: two hosts in one process.

namespace qvx::zelk::ha {
namespace {

/// The library with the layer in use.
struct StartedWithLayer {
  // The variable is there only while the library starts, so whatever reads the environment later
  // doesn't find it.
  StartedWithLayer() {
    ::setenv("ZELKD_PASSTHROUGH", "False", 1);
    // An optional filled here, since a plain member would start the library before this body had
    // set the variable.
    library.emplace();
    ::unsetenv("ZELKD_PASSTHROUGH");
  }
  std::optional<Started> library;
};

/// A context that is on a party's host.
Handle context_of(const Party& party) {
  // A new context takes up whichever layer stands in this slot of the library. The party's layer
  // is put there for one call, and the library's own goes back afterwards. The slot is shared by
  // the whole library, so no other thread may make contexts meanwhile.
  std::atomic<uint64_t>& layer = library()->high_availability;
  const uint64_t own = layer.exchange(party.context);
  Handle made = make_context();
  layer = own;
  return made;
}

// The order of the members matters. They are built from top to bottom and destroyed from bottom to
// top, so the contexts go before the parties whose layers they use, the parties before the town
// that their name services refer to, and the library last.
class ModuleTest : public testing::Test {
 protected:
  const StartedWithLayer library_;
  Town town_;
  Party alpha_{"alpha"}, beta_{"beta"};
  const Handle at_alpha_ = context_of(alpha_), at_beta_ = context_of(beta_);

  /// A connection from alpha to beta.
  struct Connection {
    Handle listener, address, client, server;
  };
  // The flags go to both ends, as the two must agree on framing. Failures are only noted with
  // EXPECT, because ASSERT can't be used in a function that returns a value; a test that goes on
  // with a broken connection fails at its first send.
  Connection connect(uint32_t flags) {
    Connection made{make_listener(at_beta_, "zelkha://:server", flags),
                    make_address(at_alpha_, "zelkha://beta:server"),
                    make_endpoint(at_alpha_, nullptr, flags),
                    {}};
    EXPECT_EQ(zelkConnectSyncF(ZELK_HERE, made.client, made.address, 0), 0u);
    EXPECT_EQ(zelkAcceptSyncF(ZELK_HERE, made.listener, made.server.place(), 0), 0u);
    return made;
  }
};

TEST_F(ModuleTest, EndpointsTalkOverTheLayer) {
  const Handle listener = make_listener(at_beta_, "zelkha://:server");
  // The listener was given no host, and its name shows the one that its context belongs to.
  EXPECT_EQ(text_of(listener, "name"), "zelkha://beta:server");
  const Handle address = make_address(at_alpha_, "zelkha://beta:server");
  Handle client = make_endpoint(at_alpha_), server;
  ASSERT_EQ(zelkConnectSyncF(ZELK_HERE, client, address, 0), 0u);
  ASSERT_EQ(zelkAcceptSyncF(ZELK_HERE, listener, server.place(), 0), 0u);
  EXPECT_EQ(text_of(client, "peerName"), text_of(server, "name"));
  EXPECT_EQ(text_of(server, "peerName"), text_of(client, "name"));

  // More than a single UDP datagram can hold (less than 65,536 bytes), so the message has to
  // travel in pieces and be put together in order.
  const std::string large(200000, 'x');
  ASSERT_EQ(send(client, large), 0u);
  EXPECT_EQ(receive(server, large.size()), large);
  ASSERT_EQ(send(server, "answer"), 0u);
  EXPECT_EQ(receive(client, 6), "answer");

  // What was sent before the end still arrives.
  ASSERT_EQ(send(client, "last"), 0u);
  client.reset();
  // Asks for five bytes where four were sent, so the data alone can't satisfy the read and it runs
  // into the end of the connection. The send after it then meets a connection known to be lost.
  EXPECT_EQ(receive(server, 5), "last");
  EXPECT_EQ(send(server, "late"), uint32_t(zelkretConnectionLost));
}

TEST_F(ModuleTest, FlagsThatFrameMessagesWork) {
  for (const uint32_t flags : {ZELK_FRAMED, ZELK_SHARED, ZELK_FRAMED | ZELK_AUTHENTICATED}) {
    SCOPED_TRACE(flags);
    const auto [listener, address, client, server] = connect(flags);
    // Sizes of 3, 12 and 3 bytes: a length or a rest kept from the message before would spoil the
    // next one.
    for (const std::string text : {"one", "a longer one", "two"}) {
      ASSERT_EQ(send(client, text), 0u);
      ASSERT_EQ(receive(server, text.size()), text);
      ASSERT_EQ(send(server, text), 0u);
      ASSERT_EQ(receive(client, text.size()), text);
    }
  }
}

/// What came has been acknowledged, so nothing of it may be dropped without a word.
TEST_F(ModuleTest, SharedConnectionsEndWhenNobodyReadsThem) {
  const auto [listener, address, client, server] = connect(ZELK_SHARED);
  // The share's name carries the connection's number in hexadecimal after six other characters.
  // With it the test gets at the connection object itself, to fill its backlog from within.
  const auto connection =
      zelkmodMuxConn::find(std::stoull(text_of(server, "shareName").substr(6), nullptr, 16));
  ASSERT_TRUE(connection);
  // Books bytes as unread without sending them, under the connection's lock as the backlog is
  // shared with other threads. The returned part is kept in a variable, so that the amount stays
  // booked until the test ends.
  const auto leave_unread = [&](size_t size) {
    Work work(LibraryContext::silent());
    const Locked hold(work, *connection->shared);
    return connection->backlog->add(work, size);
  };
  // The limit is 2^30 = 1,073,741,824 bytes. With 1,000,000,000 booked there is still room, and
  // the three bytes get through.
  const Backlog::Part much = leave_unread(1'000'000'000);
  EXPECT_EQ(send(client, "abc"), 0u);
  EXPECT_EQ(receive(server, 3), "abc");
  // Adds the missing 73,741,824, which makes exactly 2^30 together with the first part. The next
  // three bytes no longer fit, and the connection ends.
  const Backlog::Part too_much = leave_unread((1 << 30) - 1'000'000'000);
  // The send still succeeds, as the overflow happens at the receiver. Both sides learn of it when
  // they read and get nothing.
  EXPECT_EQ(send(client, "abc"), 0u);
  ASSERT_EQ(receive(server, 3), "");
  EXPECT_EQ(receive(client, 3), "");
}

/// As long as it lasts, endpoints keep little for callers who don't read.
struct LittleRoom {
  LittleRoom() { Backlog::most_unasked = 5000; }
  ~LittleRoom() { Backlog::most_unasked = usual_; }

 private:
  // Members are initialised before the constructor's body runs, so this holds the limit from
  // before the change. The limit is static, and later tests would inherit 5000 if it weren't put
  // back.
  const size_t usual_ = Backlog::most_unasked;
};

TEST_F(ModuleTest, ConnectionsEndWhenNobodyReadsThem) {
  const LittleRoom little;
  const Handle listener = make_listener(at_beta_, "zelkha://:server"), client = make_endpoint(at_alpha_),
               address = make_address(at_alpha_, "zelkha://beta:server");
  Handle server;
  ASSERT_EQ(zelkConnectSyncF(ZELK_HERE, client, address, 0), 0u);
  ASSERT_EQ(zelkAcceptSyncF(ZELK_HERE, listener, server.place(), 0), 0u);
  // Messages that are read as they come leave the connection standing, small as the room is.
  for (int i = 0; i < 10; ++i) {
    ASSERT_EQ(send(client, "abc"), 0u);
    ASSERT_EQ(receive(server, 3), "abc");
  }
  // One message as large as the whole room, and no read is waiting for it.
  EXPECT_EQ(send(client, std::string(5000, 'x')), 0u);
  EXPECT_EQ(receive(server, 5000), "");
  EXPECT_EQ(receive(client, 1), "");
}

/// Anybody can send there.
TEST_F(ModuleTest, PortsOutliveWhatNobodyReads) {
  const LittleRoom little;
  const Handle server = make_endpoint(at_beta_, "zelkha://:server"),
               client = make_endpoint(at_alpha_, "zelkha://:client"),
               address = make_address(at_alpha_, "zelkha://beta:server");
  // Tests that send straight to an address resolve it first; those that only connect to one leave
  // that to the connect.
  ASSERT_EQ(zelkResolveF(ZELK_HERE, address, 0), 0u);
  // The first message is the one that ends a connection in the test before. Here it is dropped,
  // and the port goes on to deliver the second.
  for (const std::string& text : {std::string(5000, 'x'), std::string("word")})
    ASSERT_EQ(zelkSendSyncF(ZELK_HERE, client, address, text.data(), uint32_t(text.size()), nullptr, 0), 0u);
  EXPECT_EQ(receive(server, 4), "word");
}

TEST_F(ModuleTest, PortTakesDataWithoutConnection) {
  const Handle server = make_endpoint(at_beta_, "zelkha://:server"),
               client = make_endpoint(at_alpha_, "zelkha://:client"),
               address = make_address(at_alpha_, "zelkha://beta:server");
  const auto send_to = [&](uint64_t to) {
    return zelkSendSyncF(ZELK_HERE, client, to, "word", 4, nullptr, 0);
  };
  ASSERT_EQ(zelkResolveF(ZELK_HERE, address, 0), 0u);
  ASSERT_EQ(send_to(address), 0u);
  // Five zeroed bytes for a word of four: the last stays zero and ends the string for the
  // comparison below.
  char data[5] = "", sender[128];
  void* place = data;
  uint32_t received = 0;
  ASSERT_EQ(zelkRecvSyncF(ZELK_HERE, server, &place, sizeof data, &received, sender, sizeof sender, 0), 0u);
  EXPECT_STREQ(data, "word");
  // The sender's address comes complete with its host, though the client named only a port, so the
  // receiver could answer to it.
  EXPECT_STREQ(sender, "zelkha://alpha:client");
  // Without an address there is nowhere to send, as this port has no peer of its own.
  EXPECT_EQ(send_to(0), uint32_t(zelkretConnectionInvalid));
}

TEST_F(ModuleTest, PortForFramedMessagesDropsAllOthers) {
  const Handle server = make_endpoint(at_beta_, "zelkha://:server", ZELK_FRAMED),
               plain = make_endpoint(at_alpha_, "zelkha://:plain"),
               framed = make_endpoint(at_alpha_, "zelkha://:framed", ZELK_FRAMED),
               address = make_address(at_alpha_, "zelkha://beta:server");
  ASSERT_EQ(zelkResolveF(ZELK_HERE, address, 0), 0u);
  const auto send_from = [&](uint64_t endpoint, std::string_view text) {
    ASSERT_EQ(zelkSendSyncF(ZELK_HERE, endpoint, address, text.data(), uint32_t(text.size()), nullptr, 0),
              0u);
  };
  // One message too short to hold a header and one long enough but without a valid one, so neither
  // size nor content alone decides. The word can come first only if both were dropped and the port
  // survived them.
  send_from(plain, "short");
  send_from(plain, "as long as a header, but none");
  send_from(framed, "word");
  EXPECT_EQ(receive(server, 4), "word");
}

TEST_F(ModuleTest, AddressesSayWhatTheyAreGoodFor) {
  // Nobody can have the port of a name without one.
  const Handle nameless = make_address(at_alpha_, "zelkha://beta"), client = make_endpoint(at_alpha_);
  EXPECT_EQ(zelkConnectSyncF(ZELK_HERE, client, nameless, 0), uint32_t(zelkretAddressNotFound));
  // Different ways to name the host itself, among them no name, other case and loopback addresses.
  // The handle lives for one round, which frees the port for the next spelling.
  for (const char* const host : {"", "alpha", "Alpha", "localhost", "127.0.0.1", "::1"}) {
    Handle own;
    EXPECT_EQ(zelkEndpointF(ZELK_HERE, at_alpha_, own.place(), format("zelkha://%s:port", host).c_str(), 0),
              0u)
        << host;
  }
  // A plain number instead of a Handle, as no endpoint may come of this: a port can be opened only
  // on the context's own host.
  uint64_t far = 0;
  EXPECT_EQ(zelkEndpointF(ZELK_HERE, at_alpha_, &far, "zelkha://beta:port", 0),
            uint32_t(zelkretAddressMismatch));
}

TEST_F(ModuleTest, BindThatFailsLeavesNothingBehind) {
  const Handle other = make_endpoint(at_beta_, "zelkha://:other");  // starts the layer
  // Counted after the layer has started, so that what the start itself adds isn't taken for
  // something left behind.
  const size_t before = ObjectTable::size();
  // The code that the town gives as its answer to publishing has to come back from the bind
  // unchanged. Objects may go a little later on other threads, hence the wait for the old count.
  for (const uint32_t published : {zelkretAddressInUse, zelkretTimeout}) {
    town_.published = published;
    uint64_t listener = 0;
    EXPECT_EQ(zelkEndpointF(ZELK_HERE, at_beta_, &listener, "zelkha://:server", 0), published);
  }
  while (ObjectTable::size() != before) std::this_thread::yield();
  // The same name can now be had, so the failed attempts haven't kept it.
  town_.published = zelkretSuccess;
  make_listener(at_beta_, "zelkha://:server");
}

TEST_F(ModuleTest, NothingArrivesForMessageThatGetsLost) {
  set_number(at_alpha_, "haSendTime", 1);
  const Handle client = make_endpoint(at_alpha_, "zelkha://:client"),
               nobody = make_address(at_alpha_, "zelkha://gamma:server"),
               server = make_endpoint(at_beta_, "zelkha://:server"),
               address = make_address(at_beta_, "zelkha://alpha:client");
  ASSERT_EQ(zelkResolveF(ZELK_HERE, nobody, 0), 0u);
  ASSERT_EQ(zelkResolveF(ZELK_HERE, address, 0), 0u);
  ASSERT_EQ(zelkSendSyncF(ZELK_HERE, client, nobody, "lost", 4, nullptr, 0), 0u);
  // Nobody runs gamma, so this connect lasts until its time is up. That is far longer than the
  // send time of 1, and the lost message has failed before the word is sent. Had its failure been
  // handed to the client's receive, the receive below would get that instead of four bytes.
  set_number(at_alpha_, "haConnectTime", 200);
  const Handle late = make_endpoint(at_alpha_);
  EXPECT_EQ(zelkConnectSyncF(ZELK_HERE, late, nobody, 0), uint32_t(zelkretTimeout));
  ASSERT_EQ(zelkSendSyncF(ZELK_HERE, server, address, "word", 4, nullptr, 0), 0u);
  char data[4];
  void* place = data;
  uint32_t received = 0;
  EXPECT_EQ(zelkRecvSyncF(ZELK_HERE, client, &place, sizeof data, &received, nullptr, 0, 0), 0u);
  EXPECT_EQ(received, 4u);
}

TEST_F(ModuleTest, OnlyListenersTakeConnections) {
  const Handle listener = make_listener(at_beta_, "zelkha://:server"),
               address = make_address(at_alpha_, "zelkha://beta:server"), client = make_endpoint(at_alpha_),
               stranger = make_endpoint(at_alpha_);
  Handle server;
  ASSERT_EQ(zelkConnectSyncF(ZELK_HERE, client, address, 0), 0u);
  ASSERT_EQ(zelkAcceptSyncF(ZELK_HERE, listener, server.place(), 0), 0u);
  const Handle port_of_server = make_address(at_alpha_, text_of(server, "name"));
  // The connect itself succeeds; that the port takes no connections shows only in the read, which
  // finds the end.
  ASSERT_EQ(zelkConnectSyncF(ZELK_HERE, stranger, port_of_server, 0), 0u);
  EXPECT_EQ(receive(stranger, 1), "");
  zelkreqinfo record;
  uint32_t count = 0;
  // A limit of 0 makes this a mere look: the stranger's attempt has left nothing for the server to
  // see, and its own connection still works afterwards.
  EXPECT_EQ(zelkWaitF(ZELK_HERE, server, &record, 1, &count, 0, 0), uint32_t(zelkretTimeout));
  ASSERT_EQ(send(client, "word"), 0u);
  EXPECT_EQ(receive(server, 4), "word");
}

/// An endpoint has a port, and can lose it, before its creator knows its handle.
TEST_F(ModuleTest, EndpointLearnsOfItsLossWhileItIsMade) {
  Work work(*library()->first->library);
  const auto endpoint = std::make_shared<zelk::Endpoint>(work, library()->first, Site::here(), 0);
  const auto mailbox = Mailbox::make(
      *endpoint, [](Work&, zelk::Endpoint& lost, uint32_t code) { lost.disconnect_code = code; });
  // The next line reads the code without waiting, so the callback has to run within this call,
  // although no handle for the endpoint has been given out.
  mailbox->lose(zelkretDaemonLost);
  EXPECT_EQ(endpoint->disconnect_code, uint32_t(zelkretDaemonLost));
  mailbox->close();
}

TEST_F(ModuleTest, ContextsShowTheLayersSettings) {
  constexpr uint64_t kFirst = UINT64_MAX;  // works with the library's layer, not with a party's
  // Settings belong to the layer behind a context: alpha's changes, while beta's and the library's
  // own keep 30000.
  set_number(at_alpha_, "haHoldTime", 7000);
  EXPECT_EQ(text_of(at_alpha_, "haHoldTime"), "7000");
  EXPECT_EQ(text_of(at_beta_, "haHoldTime"), "30000");
  EXPECT_EQ(text_of(kFirst, "haHoldTime"), "30000");
  EXPECT_EQ(text_of(at_alpha_, "haName"), "ha");
  EXPECT_EQ(text_of(at_alpha_, "haBootstrap"), "true");
  EXPECT_EQ(text_of(kFirst, "haBootstrap"), "false");
  EXPECT_EQ(zelkSetAttributeStringF(ZELK_HERE, at_alpha_, "haBootstrap", "maybe", 5, 0),
            uint32_t(zelkretFail));
}

TEST_F(ModuleTest, ContextThatFindsNoMemoryLeavesNothingBehind) {
  const size_t before = ObjectTable::size();
  int allocations = 0, failing = 0;
  // True for a single allocation in each round, the one whose number is failing; those after it
  // succeed again.
  const std::function<bool()> fails = [&] { return ++allocations == failing; };
  // Round n lets allocation n fail. If a context takes 7, rounds 1 to 7 each miss one of them;
  // round 8 counts only 7, nothing has failed, and the loop ends.
  do {
    allocations = 0;
    ++failing;
    Handle context;
    {
      // Ends before the handle is reset, so that closing and counting don't run short themselves.
      const LittleMemory little(fails);
      zelkContextF(ZELK_HERE, context.place(), 0);
    }
    context.reset();
    EXPECT_EQ(ObjectTable::size(), before) << failing;
  } while (allocations >= failing);
}

/// Contexts and whole hosts end while threads connect, send, wait and close.
TEST_F(ModuleTest, EndsWhileThreadsUseIt) {
  const Handle listener = make_listener(at_beta_, "zelkha://:server");
  std::atomic<int> words = 0;
  std::vector<std::thread> threads;
  for (int i = 0; i < 3; ++i) {
    // Serves one connection after another until accepting fails, which happens when beta is shut
    // down. A read that doesn't yield a word ends the inner loop.
    threads.emplace_back([&] {
      for (Handle server; zelkAcceptSyncF(ZELK_HERE, listener, server.place(), 0) == 0; server.reset()) {
        while (receive(server, 4) == "word") {
          ++words;
          send(server, "answer");
        }
      }
    });
    threads.emplace_back([&, i] {
      for (;;) {
        Handle address, client;
        if (zelkAddressF(ZELK_HERE, at_alpha_, address.place(), "zelkha://beta:server", 0)) return;
        if (zelkEndpointF(ZELK_HERE, at_alpha_, client.place(), nullptr, 0)) return;
        if (zelkConnectSyncF(ZELK_HERE, client, address, 0)) return;
        // The three clients send 0, 5 and 10 words per connection, and only the last reads an
        // answer. So connections close unused, with answers unread, and after some talk.
        for (int j = 0; j < i * 5; ++j) send(client, "word");
        if (i == 2) receive(client, 6);
      }
    });
  }
  while (words < 200) std::this_thread::yield();
  // Comes when 200 words show that traffic is flowing. The clients' calls begin to fail and they
  // return; shutting down beta then frees the acceptors. If a call hung instead, the joins would
  // never finish.
  zelkDestroyF(ZELK_HERE, at_alpha_, 0);
  beta_.shut_down();
  for (std::thread& thread : threads) thread.join();
}

TEST(ModuleTraces, FollowRequestsOverTheLayer) {
  ::setenv("ZELKD_PASSTHROUGH", "False", 1);
  // The variable is set before this call and removed only inside, where the library is already in
  // use; so there is no StartedWithLayer here.
  const std::string lines = traced("5", "0", "", [] {
    ::unsetenv("ZELKD_PASSTHROUGH");
    const Town town;
    const Party alpha("alpha"), beta("beta");
    const Handle at_alpha = context_of(alpha), at_beta = context_of(beta),
                 listener = make_listener(at_beta, "zelkha://:server"),
                 address = make_address(at_alpha, "zelkha://beta:server");
    Handle client = make_endpoint(at_alpha), server;
    ASSERT_EQ(zelkConnectSyncF(ZELK_HERE, client, address, 0), 0u);
    ASSERT_EQ(zelkAcceptSyncF(ZELK_HERE, listener, server.place(), 0), 0u);
    ASSERT_EQ(send(client, "last"), 0u);
    EXPECT_EQ(receive(server, 4), "last");
    client.reset();
    EXPECT_EQ(receive(server, 1), "");
    while (!has_traced("[zelk]  Endpoint close for endp ")) std::this_thread::yield();
    uint64_t second = 0;
    // The first listener still holds the name on beta, which brings the trace of a refused
    // endpoint into the text.
    EXPECT_EQ(zelkEndpointF(ZELK_HERE, at_beta, &second, "zelkha://:server", 0),
              uint32_t(zelkretAddressInUse));
  });
  for (const char* const part : {
           "[zelk]  Connect ready for req ",
           "[zelk]  Send ready for req ",
           "[zelk]  Issuing endpoint close for endp ",
           ": started work req 0x",
           ": completed work req 0x",
           ": work triggering client callback for req 0x",
           ": work completing async client req 0x",
           ": daemon completing req 0x",
           ": completed daemon req 0x",
           ": completing accept req ",
           "already tracking an endpoint 0",
           "adding interface information for inf 0x",
           " { host 'alpha', haName 'ha', local (nil), ip '127.0.0.2:",
           "ifname 'lo', numRef 0, numFail 0, idxBoot 0, flags 0x45 }",
           "created local interface for node 'alpha', haName 'ha', inf 'udp://127.0.0.2:",
           "completed bootstrap assignment maxInf 1, node 0x",
           "worker thread ready to terminate with state zelkhaThreadStateDead",
       }) {
    EXPECT_NE(lines.find(part), lines.npos) << part;
  }
}

/// Whatever fails, nobody waits for ever, and nothing is left.
TEST(ModuleWithoutMemory, CallsLeaveNothingBehind) {
  const auto scenario = [] {
    // Declared first and therefore destroyed last: once filled again at the end, it covers the
    // closing of the handles, the party and the library too.
    std::optional<EnoughMemory> enough(std::in_place);
    const StartedWithLayer library;
    const Town town;
    const Party alpha("alpha");
    ASSERT_EQ(zelkhaRegisterF(ZELK_HERE, alpha.context, nullptr, 0), 0u);
    const Handle context = context_of(alpha);
    // From here on memory may run out. Results are ignored, since any of the calls may fail and
    // hand an empty handle to those after it.
    enough.reset();
    Handle listener, client, address;
    zelkEndpointF(ZELK_HERE, context, listener.place(), "zelkha://:server", 0);
    zelkEndpointF(ZELK_HERE, context, client.place(), "zelkha://:client", 0);
    zelkAddressF(ZELK_HERE, context, address.place(), "zelkha://:server", 0);
    zelkListenF(ZELK_HERE, listener, 0);
    zelkResolveF(ZELK_HERE, address, 0);
    zelkSendF(ZELK_HERE, client, address, "word", 4, nullptr, 0);
    zelkConnectF(ZELK_HERE, client, address, nullptr, 0);
    enough.emplace();
  };
  run_short_of_memory(scenario, MayEnd::never, 1, false, 4);
  run_short_of_memory(scenario, MayEnd::never, 40, true, 4);  // a shortage that lasts takes its time
}

/// What the layer's threads can't take in for want of memory, they take in later.
TEST(ModuleWithoutMemory, EverythingArrives) {
  const auto scenario = [] {
    const EnoughMemory for_callers;
    const StartedWithLayer library;
    const Town town;
    const Party alpha("alpha"), beta("beta");
    alpha.set("haConnectTime", "500");
    const Handle at_alpha = context_of(alpha), at_beta = context_of(beta);
    const auto has_talked = [&] {
      // Accepting gives up after this time, as connecting does after alpha's haConnectTime, so an
      // attempt whose messages were lost ends and can be repeated.
      constexpr uint32_t kLimit = 500;
      Handle listener, address, client, server;
      const bool is_connected =
          !zelkEndpointF(ZELK_HERE, at_beta, listener.place(), "zelkha://:server", 0) &&
          !zelkSetAttributeNativeF(ZELK_HERE, listener, "timeout.syncAccept", &kLimit, sizeof kLimit, 0) &&
          !zelkListenF(ZELK_HERE, listener, 0) &&
          !zelkAddressF(ZELK_HERE, at_alpha, address.place(), "zelkha://beta:server", 0) &&
          !zelkEndpointF(ZELK_HERE, at_alpha, client.place(), nullptr, 0) &&
          !zelkConnectSyncF(ZELK_HERE, client, address, 0) &&
          !zelkAcceptSyncF(ZELK_HERE, listener, server.place(), 0);
      if (!is_connected) return false;
      for (const std::string word : {"one", "two", "three"}) {
        // A send refused for want of memory ends the talk, but the attempt still counts, as the
        // connection was made.
        if (!worked(send(client, word), zelkretOutOfMemory)) break;
        EXPECT_EQ(receive(server, word.size()), word);
      }
      return true;
    };
    // An attempt that fails is repeated unless memory ran short during it, which excuses the
    // failure.
    while (!has_talked() && !was_short_of_memory()) {  // a loaded machine may need more time to connect
    }
  };
  run_short_of_memory(scenario, MayEnd::never, 5, false, 4);
}

}  // namespace
}  // namespace qvx::zelk::ha
