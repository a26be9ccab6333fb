#include <thread>

#include "platform/wire.h"
#include "qvx/zelk_memory.h"
#include "qvx/zelkha.h"
#include "zelk/plain_peer.h"
#include "zelk/traced.h"

namespace qvx::zelk {
namespace {

TEST(Traces, AppearWhereLevelMaskOrComponentAskForThem) {
  const std::string started = "zelkDestroyF [TestBody : trace_test.cpp : 7]: started with obj";
  const std::string failed =
      "zelkListenF [TestBody : trace_test.cpp : 8]: EXCEPTION[ ret zelkretInvalidObject (3) ]  "
      "failed to listen on endp 0000000000000000, flags 0x0";
  const std::string complaint = "invalid component table value 'ZELKWAIT'";
  const struct {
    const char *level, *mask, *components;
    bool has_started, has_failed, has_complaint;
  } rows[] = {
      {"2", "0", "", false, true, false},
      {"1", "0", "", false, false, false},
      {"5", "0", "", true, true, false},
      {"1", "0x8000000", "", true, false, false},
      {"1", "0", "zelktrac:9", true, false, false},  // 9 counts as 6
      {"2", "0", "ZELKTRAC:5,ZELKWAIT,ZELKXCPT:-1", true, false, true},
      {"2", "0", "ZELKTRAC:x", false, true, false},  // no number, no level
  };
  for (const auto& row : rows) {
    SCOPED_TRACE(std::string(row.level) + " " + row.mask + " " + row.components);
    const std::string lines = traced(row.level, row.mask, row.components, [] {
      uint64_t context = 0;
      EXPECT_EQ(zelkContextF(ZELK_HERE, &context, 0), 0u);
      zelkDestroyF("TestBody", "/x/trace_test.cpp", 7, context, 0);
      zelkListenF("TestBody", "/x/trace_test.cpp", 8, 0, 0);
    });
    EXPECT_EQ(lines.find(started) != lines.npos, row.has_started) << lines;
    EXPECT_EQ(lines.find(failed) != lines.npos, row.has_failed) << lines;
    EXPECT_EQ(lines.find(complaint) != lines.npos, row.has_complaint) << lines;
  }
}

TEST(Traces, TellWhyTheKernelRefused) {
  const std::string lines = traced("2", "0", "", [] {
    const Handle context = make_context();
    uint64_t endpoint = 0;
    EXPECT_EQ(zelkEndpointF(ZELK_HERE, context, &endpoint, "tcp://192.0.2.1:1", 0),
              uint32_t(zelkretAddressNotAvailable));
  });
  expect_in_order(lines, {": failed to bind endp ", "slos op  :  zelkmodNetworkBind\n",
                          "slos dep :  Cannot assign requested address (EADDRNOTAVAIL)\n",
                          "slos loc :  bind\n", "slos info:  "});
}

TEST(Traces, NameATemplateWithoutItsArguments) {
  const std::string lines =
      traced("2", "0", "", [] { set_number(make_endpoint(make_context()), "numRecv", 500); });
  expect_in_order(lines, {"outstanding [set_number : ",
                          "]: modifying specified recv 500 to 100, within range of [1 to 100]\n"});
}

TEST(Traces, FollowAMessageThroughTheModules) {
  const std::string lines = traced("4", "0", "", [] {
    const Handle context = make_context();
    const Pair pair(context, "tcp://127.0.0.1", ZELK_FRAMED);
    EXPECT_EQ(send(pair.client, "some data"), 0u);
    EXPECT_EQ(receive(pair.server, 9), "some data");
    EXPECT_EQ(zelkDumpF(ZELK_HERE, pair.client, 0), 0u);
  });
  expect_in_order(
      lines,
      {"[network]  send enqueued req ",
       "[network]  send started with sret szelkretSuccess (0), olen 33, req ", "[network]  started for req ",
       "[network]  Completed send req ", "[packet]  started for req ", "[packet]  Completed send req ",
       "[network]  started endp ", "[network]  receive started with sret szelkretSuccess (0), olen 33, req ",
       "[network]  started for req ", "[network]  Completed receive req ", "[packet]  started for req ",
       "[packet]  Completed receive req ", "partLen   : 0\n", "uid       : 0x", "flags     : 0x00000001\n"});

  const std::string shared = traced("4", "0", "", [] {
    const Handle context = make_context();
    const Pair pair(context, "tcp://127.0.0.1", ZELK_SHARED);
    EXPECT_EQ(send(pair.client, "x"), 0u);
    EXPECT_EQ(receive(pair.server, 1), "x");
  });
  for (const char* const part : {"[mux]  Completed connect for endp ", "[mux]  Completed accept endp ",
                                 "[mux]  Completed send req ", "[mux]  Completed receive req "})
    EXPECT_NE(shared.find(part), shared.npos) << part;
}

TEST(Traces, NameTheCallsOfTheLayer) {
  const std::string lines = traced("5", "0", "", [] {
    uint64_t layer = 0;
    EXPECT_EQ(zelkhaInitializeF("caller", "file", 1, &layer, 0), 0u);
    EXPECT_NE(zelkhaMonitorF("caller", "file", 2, layer, "host", nullptr, 0), 0u);
  });
  expect_in_order(lines, {"zelkhaInitializeF [caller : file : 1]: started with ",
                          "zelkhaInitializeF [caller : file : 1]: created new ha context hctx ",
                          "zelkhaMonitorF [caller : file : 2]: started with ",
                          "zelkhaMonitorF [caller : file : 2]: cannot resolve for ",
                          "zelkhaMonitorF [caller : file : 2]: failed to resolve "});
}

/// An endpoint keeps what is known of its newest packets, and transfers can be shown with their data.
TEST(Traces, FollowPackets) {
  const auto count = [](const std::string& lines, const std::string& part) {
    int found = 0;
    for (size_t i = lines.find(part); i != lines.npos; i = lines.find(part, i + 1)) ++found;
    return found;
  };
  const std::string lines = traced("0", "0xc000", "", [] {  // packets and their checksums
    const Handle context = make_context();
    const Pair pair(context);
    for (int i = 0; i < 150; ++i) EXPECT_EQ(send(pair.client, "abcdefghi"), 0u);
    EXPECT_EQ(zelkDumpF(ZELK_HERE, pair.client, 0), 0u);
  });
  EXPECT_EQ(count(lines, "packetInfo("), 100);
  EXPECT_EQ(count(lines, "seqid 50,"), 0);
  EXPECT_EQ(count(lines, "seqid 51,"), 1);
  EXPECT_EQ(count(lines, "seqid 150, dataLen 9,userChecksum 68676665-64636208, osChecksum 68676665-64636208"),
            1);

  for (const char* const mask : {"0x1", "0x2", "0x4", "0x8"}) {
    const std::string shown = traced("0", mask, "", [] {
      const Handle context = make_context();
      const Pair pair(context);
      zelkreqinfo record;
      uint32_t number = 0;
      EXPECT_EQ(zelkSendF(ZELK_HERE, pair.client, 0, "some data", 9, nullptr, 0), 0u);
      EXPECT_EQ(zelkWaitF(ZELK_HERE, pair.client, &record, 1, &number, ZELK_INFINITE, 0), 0u);
      EXPECT_EQ(zelkWaitF(ZELK_HERE, pair.server, &record, 1, &number, ZELK_INFINITE, 0), 0u);
      zelkReleaseBufferF(ZELK_HERE, record.buf, 0);
    });
    EXPECT_EQ(count(shown, "some data"), 1) << mask << shown;
    EXPECT_EQ(count(shown, "-- OBJECT zelkRequest --"), 1) << mask;
  }
  for (const char* const mask : {"0x4", "0x8"}) {  // also those of synchronous calls
    const std::string shown = traced("0", mask, "", [] {
      const Handle context = make_context();
      const Pair pair(context);
      EXPECT_EQ(send(pair.client, "some data"), 0u);
      EXPECT_EQ(receive(pair.server, 9), "some data");
    });
    EXPECT_EQ(count(shown, "some data"), 1) << mask << shown;
  }
}

/// A message of the framing, written by hand.
std::string framed(const std::string& bytes) {
  return WireWriter()
      .bytes("zelkPKHD")
      .number<uint32_t>(uint32_t(bytes.size()) + 24)
      .zeros(12)
      .bytes(bytes)
      .take();
}

/// One read brings the rest of a message to its place, and what follows to another one.
TEST(Traces, ShowOnlyWhatCameToAPlace) {
  const std::string lines = traced("0", "0x8", "", [] {
    const Handle context = make_context(), listener = make_listener(context, "tcp://127.0.0.1", ZELK_FRAMED);
    Socket peer = Socket::open(SOCK_STREAM);
    peer.connect(place_of(listener));
    const std::string bytes =
        framed("first") + framed(std::string(1000, 'b')) + framed(std::string(500, 'c'));
    peer.send(bytes.data(), 500);
    Handle server;
    ASSERT_EQ(zelkAcceptSyncF(ZELK_HERE, listener, server.place(), 0), 0u);
    EXPECT_EQ(receive(server, 5), "first");
    peer.send(bytes.data() + 500, bytes.size() - 500);
    EXPECT_EQ(receive(server, 1500), std::string(1000, 'b') + std::string(500, 'c'));
  });
  EXPECT_NE(lines.find("olen     : 1077\n"), lines.npos) << lines;
  EXPECT_NE(lines.find(", len 553\n"), lines.npos);
  EXPECT_EQ(lines.find(", len 1077\n"), lines.npos);
}

/// The farewell to a peer that is gone fails, which reads its last bytes; by then nobody wants them.
TEST(Traces, DoNoHarmWhenAPeerIsLost) {
  traced("6", "0", "", [] {
    const Handle context = make_context(), listener = make_listener(context, "tcp://127.0.0.1", ZELK_SHARED);
    Handle server;
    {
      Socket peer = Socket::open(SOCK_STREAM);
      peer.connect(place_of(listener));
      WireWriter first;
      first.bytes("zelkMxHD")
          .number<uint32_t>(31)
          .number<uint32_t>(1)
          .number<uint16_t>(1)
          .zeros(10)
          .bytes("one");
      const std::string bytes = framed(first.take());
      peer.send(bytes.data(), bytes.size());
      ASSERT_EQ(zelkAcceptSyncF(ZELK_HERE, listener, server.place(), 0), 0u);
      EXPECT_EQ(receive(server, 3), "one");
      peer.send(bytes.data(), 20);
      const linger at_once{1, 0};
      ::setsockopt(peer.fd(), SOL_SOCKET, SO_LINGER, &at_once, sizeof at_once);
    }
    EXPECT_EQ(zelkDisconnectF(ZELK_HERE, server, 0), 0u);
  });
}

TEST(Traces, DumpObjectsWithAllThatTheyHold) {
  const std::string lines = traced("0", "0", "", [] {
    const Handle context = make_context();
    const Pair pair(context);
    EXPECT_EQ(zelkSendF(ZELK_HERE, pair.client, 0, "some data", 9, nullptr, 0), 0u);
    zelkreqinfo record;
    uint32_t number = 0;
    EXPECT_EQ(zelkWaitF(ZELK_HERE, pair.server, &record, 1, &number, ZELK_INFINITE, ZELK_WAIT_PEEK), 0u);
    EXPECT_EQ(zelkDumpF(ZELK_HERE, pair.server, 0), 0u);
    EXPECT_EQ(zelkDumpF(ZELK_HERE, pair.client, 0x2400000), 0u);
    EXPECT_EQ(zelkDumpF(ZELK_HERE, context, 0x2000000), 0u);
    EXPECT_EQ(zelkDumpF(ZELK_HERE, 0, 0x2000000), 0u);
  });
  for (const char* const part :
       {"-- OBJECT zelkEndpoint --", "stack:  head, tcp, base", "++ MODULE tcp", "-- pendReqList",
        "numRecv        : 5", "some data", "-- OBJECT zelkContex -- ", "-- OBJECT zelkAddress --",
        "-- object list completed, nobjs 6 ", "-- OBJECT zelkManager --", "mod name     : network",
        "--- Network Data Info [0]", "---- Zelk Global", "initialized   : 0", "Completed Object Dump",
        "len 10240, olen 9, off 0", "infUpdated: false"}) {
    EXPECT_NE(lines.find(part), lines.npos) << part;
  }
}

/// Without framing, messages may come in pieces that are no messages.
TEST(Traces, TellOfMessagesWithoutAWholeHeader) {
  const std::string lines = traced("2", "0", "", [] {
    const Handle context = make_context(), listener = make_endpoint(context, "tcp://127.0.0.1");
    EXPECT_EQ(zelkSetAttributeStringF(ZELK_HERE, listener, "security", "clsc", 4, 0), 0u);
    EXPECT_EQ(zelkListenF(ZELK_HERE, listener, 0), 0u);
    const Handle address = make_address(context, text_of(listener, "name")), client = make_endpoint(context);
    EXPECT_EQ(zelkConnectSyncF(ZELK_HERE, client, address, 0), 0u);
    EXPECT_EQ(send(client, "short"), 0u);
    while (receive(client, 1) != "") continue;  // until the other side gives up
  });
  EXPECT_NE(lines.find("hdr len mismatch hdr 5 < minLen 48 ,req "), lines.npos) << lines;
}

TEST(Traces, TellOfHandshakesAndSharedMemory) {
  const std::string lines = traced("5", "0", "", [] {
    const Handle context = make_context();
    const Pair pair(context, "tcp://127.0.0.1", ZELK_FRAMED | ZELK_AUTHENTICATED);
    text_of(pair.server, "userName");

    Handle memory;
    EXPECT_EQ(zelkMemoryF(ZELK_HERE, context, memory.place(), "smem://pool", 100, 0, 0), 0u);
    EXPECT_EQ(zelkMemoryFreeF(ZELK_HERE, memory, uint64_t(8) << 32, 0), uint32_t(zelkretFail));
  });
  for (const char* const part :
       {"regular clsa mode, modEndp clsa auth state zelkmodClsaAuthStateStart (2), endp 0x",
        "[clsa] clsaterm, clsactx 0x", ": USERNAME ", "exception during memory free off 8, seg 0, smem 0x"})
    EXPECT_NE(lines.find(part), lines.npos) << part;
}

/// Only then: listeners end without a complaint.
TEST(Traces, TellOfPeersThatASharedListenerRefuses) {
  for (const bool is_refused : {false, true}) {
    const std::string lines = traced("2", "0", "", [&] {
      const Handle context = make_context();
      const Handle listener =
          make_listener(context, "tcp://127.0.0.1", ZELK_SHARED | (is_refused ? ZELK_AUTHENTICATED : 0));
      const Handle address = make_address(context, text_of(listener, "name")),
                   client = make_endpoint(context, nullptr, is_refused ? ZELK_FRAMED : ZELK_SHARED);
      EXPECT_EQ(zelkConnectSyncF(ZELK_HERE, client, address, 0), 0u);
      EXPECT_EQ(send(client, "no handshake"), 0u);
      while (is_refused && receive(client, 1) != "") continue;
    });
    EXPECT_EQ(lines.find("internal accept request failed endp 0x") != lines.npos, is_refused) << lines;
  }
}

/// Each as an object of its own, in the order in which they are searched.
TEST(Traces, DumpTheLibrarysModules) {
  const std::string lines = traced("0", "0", "", [] { EXPECT_EQ(zelkDumpF(ZELK_HERE, 0, 0x2000000), 0u); });
  std::vector<std::string> parts = {"type      : zelkManager\n"};
  for (const std::string name :
       {"base", "head", "network", "null", "example", "packet", "clsc", "clsa", "smem", "zelk", "mux"}) {
    parts.insert(parts.end(),
                 {"type      : zelkModule\n", "mod name     : " + name + "\n", "Completed Object Dump"});
  }
  expect_in_order(lines, parts);
}

/// An endpoint that came over a shared connection has copied addresses, which are resolved like any other.
TEST(Traces, DumpCopiedAddressesWhole) {
  const std::string lines = traced("0", "0", "", [] {
    const Handle context = make_context();
    const Pair pair(context, "tcp://127.0.0.1", ZELK_SHARED);
    const Handle address = make_address(context, text_of(pair.client, "shareName"));
    const Handle client = make_endpoint(context, nullptr, ZELK_SHARED);
    EXPECT_EQ(zelkConnectSyncF(ZELK_HERE, client, address, 0), 0u);
    EXPECT_EQ(send(client, "x"), 0u);
    Handle server;
    EXPECT_EQ(zelkAcceptSyncF(ZELK_HERE, pair.server, server.place(), 0), 0u);
    EXPECT_EQ(zelkDumpF(ZELK_HERE, server, 0x2000000), 0u);
  });
  EXPECT_NE(lines.find("muxAddr : 0x"), lines.npos) << lines;
  EXPECT_EQ(lines.find("muxAddr : null"), lines.npos);
  EXPECT_EQ(lines.find("addrFlags 0x0"), lines.npos);
}

/// Also of the endpoint that works for others.
TEST(Traces, DumpWhatModulesKnowOfAllThatAContextHolds) {
  const std::string lines = traced("0", "0", "", [] {
    const Handle context = make_context();
    const Pair pair(context, "tcp://127.0.0.1", ZELK_SHARED | ZELK_AUTHENTICATED);
    EXPECT_EQ(send(pair.client, "x"), 0u);
    EXPECT_EQ(zelkDumpF(ZELK_HERE, context, 0x2000000), 0u);
  });
  for (const char* const part :
       {"authRep  :  ''\n", "-- list EMPTY\n", "partLen   : 0\n", "-- readList", "seq     : 2\n",
        "addr    : null\n", " { id 1, seq [ 2 : 0 ], uid [ 0x", "-- disconnList EMPTY\n"}) {
    EXPECT_NE(lines.find(part), lines.npos) << part;
  }
}

/// A dump reads what others are just setting up: for the thread sanitizer.
TEST(Traces, DumpConnectionsWhileTheyAreMade) {
  traced("0", "0", "", [] {
    const Handle context = make_context();
    const std::jthread dumper([&](const std::stop_token& stop) {
      while (!stop.stop_requested()) EXPECT_EQ(zelkDumpF(ZELK_HERE, context, 0x2000000), 0u);
    });
    for (int i = 0; i < 10; ++i) {
      const Pair pair(context, "tcp://127.0.0.1", ZELK_SHARED | ZELK_AUTHENTICATED);
      const Handle share = make_address(context, text_of(pair.client, "shareName"));
      const Handle other = make_endpoint(context, nullptr, ZELK_SHARED);
      EXPECT_EQ(zelkConnectSyncF(ZELK_HERE, other, share, 0), 0u);
      EXPECT_EQ(send(other, "x"), 0u);
      Handle accepted;
      EXPECT_EQ(zelkAcceptSyncF(ZELK_HERE, pair.server, accepted.place(), 0), 0u);
      EXPECT_EQ(receive(accepted, 1), "x");
    }
  });
}

}  // namespace
}  // namespace qvx::zelk
