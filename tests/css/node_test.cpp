#include <gmock/gmock.h>
#include <unistd.h>

#include <functional>

#include "qvx/clssns.h"
#include "scripted_peer.h"
#include "support/temp_dir.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace qvx::css {
namespace {

/// A call, what it sends, what comes back and what the caller gets of it.
struct Plain {
  const char* name;
  std::function<uint32_t(clsssctx*, std::string& output)> call;
  Bytes request;
  Bytes reply;
  uint32_t code = CLSSRET_SUCCESS;
  std::string output = "";
};

/// Runs a call that copies a name into a buffer of `size` bytes; the output is name and length.
template <class Call>
uint32_t get_name(std::string& output, uint32_t size, const Call& call) {
  char buffer[64] = "";
  const uint32_t code = call(buffer, &size);
  output = std::string(buffer) + " " + std::to_string(size);
  return code;
}

template <class Call>
uint32_t get_number(std::string& output, const Call& call) {
  uint32_t number = 77;
  const uint32_t code = call(&number);
  output = std::to_string(number);
  return code;
}

/// The bits of a map for 8 nodes and their number.
template <class Call>
uint32_t get_map(std::string& output, const Call& call) {
  uint8_t map[2] = {0xff, 0x5a};
  uint32_t count = 77;
  const uint32_t code = call(map, 8, &count);
  EXPECT_EQ(map[1], 0x5a) << "behind the map";
  output = std::to_string(map[0]) + " " + std::to_string(count);
  return code;
}

Bytes name_request(uint32_t node, uint16_t kind) {
  return Bytes::request(30, 80).u32(60, node).u16(64, kind).u16(72, 80).u16(74, 80);
}
Bytes name_reply(std::string_view name) {
  return Bytes::reply(30, 90 + name.size()).u16(74, 90).u16(76, uint16_t(name.size())).text(90, name);
}
Bytes number_request(uint16_t kind, const std::string& name) {
  return Bytes::request(31, 81 + name.size())
      .u16(64, kind)
      .u16(72, 80)
      .u16(74, uint16_t(name.size() + 1))
      .u16(76, 80)
      .text(80, name);
}
Bytes list_request(uint32_t query) { return Bytes::request(37, 80).u32(56, 68).u32(60, query).u16(66, 80); }
Bytes list_reply(uint16_t nodes, std::string_view map) {
  return Bytes::reply(37, 70 + map.size()).u16(64, nodes).u16(66, 70).text(70, map);
}

using Output = std::string;

const Plain kPlains[] = {
    {"qname",
     [](clsssctx* c, Output& o) {
       return get_name(o, 64, [&](char* b, uint32_t* n) { return clssnsqname(nullptr, c, 5, b, *n, n); });
     },
     name_request(5, 3), name_reply({"node5", 6}), 0, "node5 6"},
    {"hostbynodenum",
     [](clsssctx* c, Output& o) {
       return get_name(o, 4, [&](char* b, uint32_t* n) { return clssnshostbynodenum(c, 5, b, n); });
     },
     name_request(5, 1), name_reply({"host5", 6}), CLSSRET_TOOSMALL, " 6"},
    {"privatebynum",
     [](clsssctx* c, Output& o) {
       return get_name(o, 64, [&](char* b, uint32_t* n) { return clssnsprivatebynum(c, 500, b, n); });
     },
     name_request(500, 2), Bytes::reply(30, 80, -9), CLSSRET_RANGE, " 64"},
    {"nodenumbyhost",
     [](clsssctx* c, Output& o) {
       return get_number(o, [&](uint32_t* n) { return clssnsnodenumbyhost(c, "Host", n); });
     },
     number_request(1, "host"), Bytes::reply(31, 64).u32(60, 3), 0, "3"},
    {"qanum",
     [](clsssctx* c, Output& o) {
       return get_number(o, [&](uint32_t* n) { return clssnsqanum(nullptr, c, "node", n); });
     },
     number_request(3, "node"), Bytes::reply(31, 64, -7), CLSSRET_NOTFOUND, "77"},
    {"numbyprivate",
     [](clsssctx* c, Output& o) {
       return get_number(o, [&](uint32_t* n) { return clssnsnumbyprivate(c, "priv", n, nullptr); });
     },
     number_request(2, "priv"), Bytes::reply(31, 64, -4), CLSSRET_COMM, "77"},
    {"NodeList",
     [](clsssctx* c, Output& o) {
       return get_map(o,
                      [&](uint8_t* m, uint32_t s, uint32_t* n) { return clssnsNodeList(c, m, s, n, 0x7); });
     },
     list_request(4), list_reply(16, {"\x85\x01", 2}), CLSSRET_TOOSMALL, "133 3"},
    {"NodeList active",
     [](clsssctx* c, Output& o) {
       return get_map(o,
                      [&](uint8_t* m, uint32_t s, uint32_t* n) { return clssnsNodeList(c, m, s, n, 0x1); });
     },
     list_request(1), list_reply(3, "\xff"), 0, "7 3"},
    {"HealthyNodeList",
     [](clsssctx* c, Output& o) {
       return get_map(o,
                      [&](uint8_t* m, uint32_t s, uint32_t* n) { return clssnsHealthyNodeList(c, m, s, n); });
     },
     list_request(8), Bytes::reply(37, 80, -3), CLSSRET_REFUSED, "0 0"},
    {"ChangeLease", [](clsssctx* c, Output&) { return clssnsChangeLease(c, nullptr, "h", nullptr, 7); },
     Bytes::request(33, 82).u32(56, 76).u32(60, 3).u16(70, 80).u16(72, 2).u16(74, 80).text(80, "h"),
     Bytes::reply(33, 56, -10), CLSSRET_INUSE},
    {"Purge", [](clsssctx* c, Output&) { return clssnsPurge(c, "h", "twenty-character-nam", 3); },
     Bytes::request(36, 114)
         .u32(56, 72)
         .u32(60, 1)
         .u16(64, 21)
         .u16(66, 80)
         .u16(68, 2)
         .u16(70, 112)
         .text(80, "twenty-character-nam")
         .text(112, "h"),
     Bytes::reply(36, 56, -7), CLSSRET_NOSTATUS},
    {"DelNode", [](clsssctx* c, Output&) { return clssnsDelNode(c, "node"); },
     Bytes::request(41, 69).u16(56, 64).u16(58, 5).u16(60, 64).text(64, "node"), Bytes::reply(41, 56, -3),
     CLSSRET_BADARG},
    {"LeaseInfo",
     [](clsssctx* c, Output& o) {
       char host[8] = "", interconnect[8] = "";
       uint32_t host_size = 8, interconnect_size = 8, value = 0, leased = 0;
       const uint32_t code =
           clssnsLeaseInfo(c, 9, host, &host_size, interconnect, &interconnect_size, &value, &leased);
       o = std::string(host) + " " + interconnect + " " + std::to_string(value) + " " +
           std::to_string(leased);
       return code;
     },
     Bytes::request(32, 96).u16(56, 96).u32(72, 9),
     Bytes::reply(32, 110)
         .u32(68, 3)
         .u32(76, 4)
         .u32(80, 100)
         .u32(84, 2)
         .u32(88, 104)
         .u32(92, 3)
         .text(100, "h")
         .text(104, "pr"),
     0, "h pr 4 1"},
    {"LocalNodeID",
     [](clsssctx* c, Output& o) {
       return get_number(o, [&](uint32_t* n) { return clssnsLocalNodeID(c, n, 0); });
     },
     Bytes::request(24, 64).u32(56, 3).u16(60, 2).u16(62, 64), Bytes::reply(24, 64).u32(60, 6), 0, "6"},
    {"kgzfdone", [](clsssctx* c, Output&) { return clssnskgzfdone(c); }, Bytes::request(24, 64).u32(56, 7),
     Bytes::reply(24, 64, -2), CLSSRET_COMM},
};

TEST(NodeCalls, SendAndAnswer) {
  ScriptedPeer daemon;
  const TestContext context;
  for (const Plain& plain : kPlains) {
    SCOPED_TRACE(plain.name);
    const std::string request = plain.request;
    const uint16_t type = uint16_t(uint8_t(request[4]));
    daemon.answer(type, plain.reply);
    std::string output;
    EXPECT_EQ(plain.call(context, output), plain.code);
    EXPECT_EQ(output, plain.output);
    EXPECT_EQ(daemon.sent(type).back(), request);
    EXPECT_EQ(plain.call(nullptr, output), uint32_t(CLSSRET_BADARG));
  }
}

TEST(NodeCalls, RepliesThatLeadOutsideAreRefused) {
  ScriptedPeer daemon;
  const TestContext context;
  const struct {
    const char* name;
    size_t row;
    Bytes reply;
  } kRows[] = {{"name behind the end", 0, name_reply("x").u16(74, 91)},
               {"name too long", 0, name_reply("x").u16(76, 0xffff)},
               {"map too short", 6, list_reply(17, {"\x01\x01", 2})},
               {"map behind the end", 6, list_reply(16, {"\x01\x01", 2}).u16(66, 0xffff)},
               {"lease names", 12, Bytes::reply(32, 100).u32(80, 0xfffffffe).u32(84, 4)},
               {"no number", 3, Bytes::reply(31, 60)}};
  for (const auto& [name, row, reply] : kRows) {
    SCOPED_TRACE(name);
    daemon.answer(uint16_t(uint8_t(std::string(reply)[4])), reply);
    std::string output;
    EXPECT_EQ(kPlains[row].call(context, output), uint32_t(CLSSRET_COMM));
  }
}

TEST(NodeCalls, RefuseWhatTheyCannotSend) {
  ScriptedPeer daemon;
  const TestContext context;
  const size_t before = daemon.types().size();
  uint32_t number = 0;
  uint8_t map = 0;
  const std::string long_name(256, 'n'), huge_name(65536, 'n');
  EXPECT_EQ(clssnsqanum(nullptr, context, nullptr, &number), CLSSRET_BADARG);
  EXPECT_EQ(clssnsqanum(nullptr, context, long_name.c_str(), &number), CLSSRET_BADARG);
  EXPECT_EQ(clssnsNodeList(context, &map, 8, &number, 0x3), CLSSRET_BADARG);
  EXPECT_EQ(clssnsNodeList(context, &map, 8, nullptr, 0), CLSSRET_BADARG);
  EXPECT_EQ(clssnsPurge(context, huge_name.c_str(), nullptr, 0), CLSSRET_BADARG);
  EXPECT_EQ(clssnsDelNode(context, huge_name.c_str()), CLSSRET_BADARG);
  EXPECT_EQ(clssnsChangeLease(context, nullptr, nullptr, nullptr, 0), CLSSRET_BADARG);
  EXPECT_EQ(clssnsLocalNodeID(context, &number, 1), CLSSRET_BADARG);
  EXPECT_EQ(daemon.types().size(), before);
}

TEST(NodeCalls, KnowTheClusterAndThisNode) {
  ScriptedPeer daemon;
  daemon.answer(3, Bytes::reply(15, 80).u32(60, 1).u32(72, 1).u32(76, 5));
  const TestContext context;
  std::string output;
  const auto name = [&](char* buffer, uint32_t* size) {
    return clssnsqclname(nullptr, context, buffer, size);
  };
  EXPECT_EQ(get_name(output, 64, name), 0u);
  EXPECT_EQ(output, "cluster 8");
  EXPECT_EQ(get_name(output, 7, name), CLSSRET_TOOSMALL);
  EXPECT_EQ(output, " 8");
  uint32_t size = 0, number = 0;
  EXPECT_EQ(clssnsqclname(nullptr, context, nullptr, &size), CLSSRET_TOOSMALL);
  EXPECT_EQ(clssnsqlnum(nullptr, context, &number), 0u);
  EXPECT_EQ(number, 1u);
  EXPECT_EQ(clssnsquerymode(context, &number), 0u);
  EXPECT_EQ(number, 1u);
  EXPECT_EQ(clssnsqueryfatal(context, &number), 0u);
  EXPECT_EQ(number, 5u);
}

TEST(NodeCalls, LookIntoTheRegistryWithoutDaemon) {
  ScriptedPeer daemon;
  daemon.set_running(false);
  const TestContext context(CLSSS_MAY_CONNECT);
  qvx_registry* registry = nullptr;
  ASSERT_EQ(qvx_registry_open(3, &registry, nullptr, 0), 0u);
  const auto write = [&](const char* key, const char* value) {
    EXPECT_EQ(clssns_setkey(context, registry, key, QVX_REGISTRY_TEXT, value, uint32_t(strlen(value))), 0u);
  };
  const uint32_t two = 2;
  EXPECT_EQ(
      clssns_setkey(context, registry, "SYSTEM.css.hostnames.Host.nodenum", QVX_REGISTRY_NUMBER, &two, 4),
      0u);
  EXPECT_EQ(
      clssns_setkey(context, registry, "SYSTEM.css.node_names.node.nodenum", QVX_REGISTRY_NUMBER, &two, 4),
      0u);
  write("SYSTEM.css.node_numbers.node2.hostname", "Host");
  write("SYSTEM.css.node_numbers.node2.nodename", "node");

  std::string output;
  EXPECT_EQ(
      get_name(output, 64, [&](char* b, uint32_t* n) { return clssnsnodenamebyhost(context, "Host", b, n); }),
      0u);
  EXPECT_EQ(output, "node 4");
  EXPECT_EQ(
      get_name(output, 64, [&](char* b, uint32_t* n) { return clssnshostbynodename(context, "NODE", b, n); }),
      0u);
  EXPECT_EQ(output, "Host 4");
  uint32_t number = 0, size = 0;
  EXPECT_EQ(clssnsnodenumbyhost(context, "host", &number), CLSSRET_REGISTRY);
  EXPECT_EQ(clssnsqclname(nullptr, context, nullptr, &size), 0u);
  uint8_t map = 0;
  EXPECT_EQ(clssnsNodeList(context, &map, 8, &number, 0), CLSSRET_BADARG);
  qvx_registry_close(registry);
}

/// What a node writes about itself while it has the daemon is found later without.
TEST(NodeCalls, LetThisHostBeFoundWithoutDaemon) {
  if (::getuid() != 0) GTEST_SKIP() << "only administrators of the stack may write it";
  ScriptedPeer daemon;
  qvx_registry* registry = nullptr;
  ASSERT_EQ(qvx_registry_open(3, &registry, nullptr, 0), 0u);
  {
    const TestContext context;
    EXPECT_EQ(clssnssethostkeys(context, nullptr), CLSSRET_BADARG);
    EXPECT_EQ(clssnssethostkeys(context, registry), 0u);
    EXPECT_EQ(clssnssethostkeys(context, registry), 0u);
  }
  qvx_registry_close(registry);

  daemon.set_running(false);
  const TestContext context(CLSSS_MAY_CONNECT);
  char host[256], found[256];
  uint32_t length = sizeof host, found_length = sizeof found, number = 0;
  EXPECT_EQ(clssnslocalhostname(host, &length), 0u);
  EXPECT_EQ(clssnsnodenumbyhost(context, host, &number), 0u);
  EXPECT_EQ(number, 1u);
  EXPECT_EQ(clssnshostbynodenum(context, 1, found, &found_length), 0u);
  EXPECT_STREQ(found, host);
  EXPECT_EQ(found_length, length);
}

TEST(NodeCalls, NameTwoNodesThatAreNone) {
  const ScriptedPeer daemon;
  const TestContext context;
  char buffers[2][14];
  char* const hosts[] = {buffers[0], buffers[1]};
  uint32_t count = 0;
  EXPECT_EQ(clssnsLimboList(context, hosts, nullptr, 1, &count), CLSSRET_TOOSMALL);
  EXPECT_EQ(count, 2u);
  EXPECT_EQ(clssnsLimboList(context, hosts, nullptr, 2, &count), 0u);
  EXPECT_STREQ(buffers[1], "CSSDUMMYHOST1");
}

}  // namespace
}  // namespace qvx::css
