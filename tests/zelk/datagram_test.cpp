/*
 * Sends datagrams between endpoints of one host and checks what arrives, from whom, and what a
 * failure leaves working. take() and send_to() wrap the synchronous calls for the tests, and
 * make_target() supplies the resolved addresses they send to. The Datagrams tests stay on the
 * loopback interface. The Networks tests build two connected interfaces in a namespace of their
 * own, and use them for interface attributes, multicast, broadcast, ICMP and datagrams with their
 * own IP headers.
 */
#include <netinet/ip.h>
#include <netinet/ip_icmp.h>
#include <netinet/udp.h>

#include <cstring>

#include "platform/socket.h"
#include "qvx/clsinet_addr.h"
#include "support/network_namespace.h"
#include "zelk/plain_peer.h"

namespace qvx::zelk {
namespace {

struct Received {
  uint32_t code;
  std::string text, sender;
};

Received take(uint64_t endpoint) {
  // Null and a size of 0 ask the library for a buffer, which is released below once the text has
  // been copied.
  void* place = nullptr;
  uint32_t size = 0;
  char sender[128] = "";
  const uint32_t code = zelkRecvSyncF(ZELK_HERE, endpoint, &place, 0, &size, sender, sizeof sender, 0);
  Received received{code, {static_cast<char*>(place), size}, sender};
  if (place) zelkReleaseBufferF(ZELK_HERE, place, 0);
  return received;
}

// Waits 100 ms for a message and then takes the limit away again, so that a later take() waits as
// long as it must. A message that does arrive is used up.
bool hears_nothing(uint64_t endpoint) {
  set_number(endpoint, "timeout.syncRecv", 100);
  const uint32_t code = take(endpoint).code;
  set_number(endpoint, "timeout.syncRecv", ZELK_INFINITE);
  return code == zelkretTimeout;
}

Handle make_target(uint64_t context, const std::string& name) {
  Handle address = make_address(context, name);
  EXPECT_EQ(zelkResolveF(ZELK_HERE, address, 0), 0u) << name;
  return address;
}

uint32_t send_to(uint64_t endpoint, uint64_t address, const std::string& text) {
  // Starts at a wrong value, so that a failed send has to set it to 0 itself.
  uint32_t sent = 1;
  const uint32_t code =
      zelkSendSyncF(ZELK_HERE, endpoint, address, text.data(), uint32_t(text.size()), &sent, 0);
  EXPECT_EQ(sent, code ? 0 : text.size());
  return code;
}

class Datagrams : public testing::Test {
 protected:
  const Started library_;
  const Handle context_ = make_context();
};

TEST_F(Datagrams, GoWhereTheyAreSentAndNameTheirSender) {
  const Handle a = make_endpoint(context_, "udp://127.0.0.1"), b = make_endpoint(context_, "udp://127.0.0.1");
  const Handle to_b = make_target(context_, text_of(b, "name"));
  EXPECT_EQ(zelkListenF(ZELK_HERE, b, 0), 0u);  // nothing to listen for, and no harm
  // Without an address a send needs a connection, and this endpoint has none yet.
  EXPECT_EQ(send(a, "x"), uint32_t(zelkretConnectionInvalid));
  EXPECT_EQ(send_to(a, to_b, "first"), 0u);
  EXPECT_EQ(send_to(a, to_b, "second"), 0u);
  const Received first = take(b);
  EXPECT_EQ(first.text, "first");
  EXPECT_EQ(first.sender, text_of(a, "name"));

  // A connected one needs no address, and hears its peer alone.
  EXPECT_EQ(zelkConnectSyncF(ZELK_HERE, b, make_address(context_, first.sender), 0), 0u);
  EXPECT_EQ(text_of(b, "peerName"), first.sender);
  EXPECT_EQ(send(b, "answer"), 0u);
  EXPECT_EQ(take(a).text, "answer");
  // This one came in before the connect, and is delivered nevertheless.
  EXPECT_EQ(take(b).text, "second");
  const Handle stranger = make_endpoint(context_, "udp://127.0.0.1");
  EXPECT_EQ(send_to(stranger, to_b, "psst"), 0u);
  EXPECT_TRUE(hears_nothing(b));

  // A peer that is gone is reported once, and breaks nothing.
  const Handle lost = make_endpoint(context_, "udp://127.0.0.1:0");
  // Connecting sends nothing, so it succeeds although nobody has that port. The send succeeds too;
  // the refusal comes back afterwards and is told by the next receive.
  EXPECT_EQ(zelkConnectSyncF(ZELK_HERE, lost, make_address(context_, "udp://127.0.0.1:1"), 0), 0u);
  EXPECT_EQ(send(lost, "x"), 0u);
  EXPECT_EQ(take(lost).code, uint32_t(zelkretConnectionRefused));
  EXPECT_EQ(send_to(lost, to_b, "psst"), 0u);

  uint64_t accepted;
  EXPECT_EQ(zelkAcceptSyncF(ZELK_HERE, b, &accepted, 0), uint32_t(zelkretNotSupported));
}

/// The kernel tells of the lost peer in place of a send, whomever that is to.
TEST_F(Datagrams, ReachOthersWhileTheirOwnPeerIsGone) {
  const Handle lost = make_endpoint(context_, "udp://127.0.0.1"),
               other = make_endpoint(context_, "udp://127.0.0.1");
  const Handle to_other = make_target(context_, text_of(other, "name"));
  ASSERT_EQ(zelkConnectSyncF(ZELK_HERE, lost, make_address(context_, "udp://127.0.0.1:1"), 0), 0u);
  for (const char* const text : {"one", "two", "three"}) {
    send(lost, "x");  // may be told of the one before
    // Must succeed at once and really arrive, even if the kernel still has the refusal of the
    // datagram before it to report on this socket.
    ASSERT_EQ(send_to(lost, to_other, text), 0u);
    EXPECT_EQ(take(other).text, text);
  }
}

// Both addresses resolve without trouble; it is their transport that does not suit a udp endpoint.
TEST_F(Datagrams, GoToNoAddressOfAConnection) {
  const Handle endpoint = make_endpoint(context_, "udp://127.0.0.1");
  for (const char* const name :
       {"tcp://127.0.0.1:1", "clsc://(ADDRESS=(PROTOCOL=tcp)(HOST=127.0.0.1)(PORT=1))"})
    EXPECT_EQ(zelkSendSyncF(ZELK_HERE, endpoint, make_target(context_, name), "x", 1, nullptr, 0),
              uint32_t(zelkretAddressMismatch))
        << name;
}

TEST_F(Datagrams, ComeWholeOrNotAtAll) {
  const Handle a = make_endpoint(context_, "udp://127.0.0.1"), b = make_endpoint(context_, "udp://127.0.0.1");
  const Handle to_b = make_target(context_, text_of(b, "name"));
  const std::string longest(10'240, 'x');
  EXPECT_EQ(send_to(a, to_b, longest), 0u);
  // One byte over the 10,240 that a receiver takes. It can be sent, but the receiver gets an error
  // in its place, and then the next datagram as if nothing had happened.
  EXPECT_EQ(send_to(a, to_b, longest + "y"), 0u);
  EXPECT_EQ(send_to(a, to_b, "0123456789"), 0u);
  EXPECT_TRUE(take(b).text == longest);
  EXPECT_EQ(take(b).code, uint32_t(zelkretFail));
  // A caller with less room gets it in pieces, and none of the next one with them.
  EXPECT_EQ(send_to(a, to_b, "abc"), 0u);
  // With room for four, the ten characters come as 4, 4 and 2. The third piece stays short
  // although "abc" is already waiting.
  char piece[4];
  for (const std::string_view expected : {"0123", "4567", "89", "abc"}) {
    void* place = piece;
    uint32_t size = 0;
    ASSERT_EQ(zelkRecvSyncF(ZELK_HERE, b, &place, sizeof piece, &size, nullptr, 0, 0), 0u);
    EXPECT_EQ(std::string_view(piece, size), expected);
  }
  // More than a UDP datagram can hold, so here it is the send that fails. The endpoint can go on
  // sending.
  EXPECT_EQ(send_to(a, to_b, std::string(70'000, 'x')), uint32_t(zelkretFail));
  EXPECT_EQ(send_to(a, to_b, "next"), 0u);
  EXPECT_EQ(take(b).text, "next");

  // An empty one is no end.
  const auto stranger = Socket::open(SOCK_DGRAM);
  const sockaddr_in place = place_of(b);
  ASSERT_EQ(::sendto(stranger.fd(), "", 0, 0, reinterpret_cast<const sockaddr*>(&place), sizeof place), 0);
  EXPECT_EQ(take(b).code, 0u);
  EXPECT_EQ(send_to(a, to_b, "more"), 0u);
  EXPECT_EQ(take(b).text, "more");
}

/// Callers with a thousand messages at hand: all go out, in their order, also while nobody waits.
TEST_F(Datagrams, ArePostedAtOnce) {
  const Handle a = make_endpoint(context_, "udp://127.0.0.1");
  const Handle other = make_context(), b = make_endpoint(other, "udp://127.0.0.1");
  const Handle to_b = make_target(context_, text_of(b, "name"));
  // A posted send refers to the caller's memory until it is done, so the text must outlive the
  // loop and even the test.
  static const std::string text(1'000, 'x');  // the sender may need it a moment longer than the reader
  for (int i = 0; i < 1'000; ++i)
    ASSERT_EQ(zelkSendF(ZELK_HERE, a, to_b, text.data(), uint32_t(text.size()), nullptr, 0), 0u);
  for (int i = 0; i < 1'000; ++i) ASSERT_EQ(take(b).text.size(), text.size());
}

TEST_F(Datagrams, GiveTheirPortBackWithTheConnection) {
  const Handle a = make_endpoint(context_, "udp://127.0.0.1");
  const std::string name = text_of(a, "name");
  uint64_t second = 0;
  EXPECT_EQ(zelkEndpointF(ZELK_HERE, context_, &second, name.c_str(), 0), uint32_t(zelkretAddressInUse));
  // The port is free from the disconnect on, although the handle still exists. The endpoint made
  // next is destroyed at once; it just has to get the name that was refused before.
  EXPECT_EQ(zelkDisconnectF(ZELK_HERE, a, 0), 0u);
  make_endpoint(context_, name.c_str());
  char text[16];
  // With its socket gone, the endpoint cannot tell the attributes of that socket any more.
  EXPECT_EQ(zelkGetAttributeStringF(ZELK_HERE, a, "ttl", text, sizeof text, nullptr, 0),
            uint32_t(zelkretFail));
}

TEST_F(Datagrams, HaveAddressesOfManyForms) {
  // Too long for an address in the rows that use it, which are refused for that.
  const std::string long_text(64, '1');
  const struct {
    std::string given, resolved;  ///< empty: refused
  } rows[] = {
      {"udp://10.0.0.5:70000", "udp://10.0.0.5:4464"},
      {"udp://:53", "udp://0.0.0.0:53"},
      {"udp://::1", ""},
      {"tcp://::1", ""},
      {"tcp://fe80::1:5000", ""},
      {"ipc://" + std::string(254, 'x'), "ipc://" + std::string(254, 'x')},
      {"mcast://239.1.1.1:5000/10.0.0.5", "mcast://239.1.1.1:5000/10.0.0.5"},
      {"mcast://239.1.1.1:/10.0.0.5", "mcast://239.1.1.1:/10.0.0.5"},
      {"mcast://239.1.1.1:5000", "mcast://239.1.1.1:5000"},
      {"mcast://239.1.1.1", "mcast://239.1.1.1"},
      {"mcast://239.1.1.1/10.0.0.5", ""},
      {"mcast://:5000", ""},
      {"mcast://239.1.1.1:5000/" + long_text, ""},
      {"inf", "inf"},
      {"inf://00-11-22-33-44-55:10.0.0.5", "inf://00-11-22-33-44-55:10.0.0.5"},
      {"inf://00-11-22-33-44-55", "inf://00-11-22-33-44-55"},
      {"inf://" + long_text, ""},
  };
  // Refusals show when an address is resolved, not when it is made. Ports are cut to 16 bits, so
  // that 70000 becomes 70000 - 65536 = 4464, and a missing udp host becomes 0.0.0.0.
  for (const auto& row : rows) {
    const Handle address = make_address(context_, row.given);
    const uint32_t code = zelkResolveF(ZELK_HERE, address, 0);
    EXPECT_EQ(code, row.resolved.empty() ? uint32_t(zelkretFail) : 0) << row.given;
    if (code == 0) {
      EXPECT_EQ(text_of(address, "name"), row.resolved);
    }
  }
}

/// A host with two Ethernet interfaces, one of which has two addresses.
class Networks : public testing::Test {
 protected:
  void SetUp() override {
    if (!enter_network_namespace()) GTEST_SKIP() << "only root can make a network namespace";
    // The two interfaces are the ends of one virtual cable, so each needs the other to be up
    // before it can carry anything.
    ip("link add eth1 address 02:00:00:00:00:0b type veth peer name eth0 address 02:00:00:00:00:0a");
    ip("link set eth0 up mtu 1400");
    ip("link set eth1 up");
    ip("addr add 10.1.0.1/24 brd + dev eth0");
    // The limited lifetime makes this address look like a lease; it is what has "dhcp" answer 1
    // for eth0 below, and 0 for eth1.
    ip("addr add 10.1.0.2/24 brd + label eth0:1 valid_lft 1000 preferred_lft 1000 dev eth0");
    ip("addr add 10.2.0.1/16 brd + dev eth1");
    ip("route add default via 10.1.0.254");
  }

  const Started library_;
  const Handle context_ = make_context();
};

TEST_F(Networks, AreDescribed) {
  // Takes a view with its length, because a plain C string would end at the first of the zero
  // bytes between the entries.
  const auto text = [](std::string_view list) { return std::string(list); };
  const char* const eth0 = "inf://02-00-00-00-00-0a";
  const std::string lease = std::string(eth0) + ":10.1.0.2";
  // An octal escape has at most three digits, so "\00002" is a zero byte followed by "02". Each
  // entry ends with a zero byte; sizeof - 1 leaves out the one that the compiler adds.
  constexpr char kMacs[] = "02-00-00-00-00-0a\00002-00-00-00-00-0b\0", kIps[] = "10.1.0.1\00010.1.0.2\0";
  const struct {
    std::string address;
    const char* attribute;
    uint32_t code;
    std::string value;
  } rows[] = {
      {"inf", "macList", 0, text({kMacs, sizeof kMacs - 1})},
      {"inf", "mac", zelkretFail, ""},
      {"inf", "mtu", zelkretNotImplemented, ""},
      {eth0, "ipList", 0, text({kIps, sizeof kIps - 1})},
      {eth0, "ifName", 0, "eth0"},
      {eth0, "mtu", 0, "1400"},
      {eth0, "dhcp", 0, "1"},
      {eth0, "gateway", 0, text({"10.1.0.254\0", 11})},
      {eth0, "gatewayMask", 0, text({"255.255.255.0\0", 14})},
      {eth0, "subnet", zelkretFail, ""},
      {eth0, "ip", 0, "0.0.0.0"},
      {lease, "ifName", 0, "eth0:1"},
      {lease, "ip", 0, "10.1.0.2"},
      {lease, "ipMask", 0, text({"255.255.255.0\0", 14})},
      {lease, "subnet", 0, "10.1.0.0"},
      {lease, "mac", 0, "02-00-00-00-00-0a"},
      {lease, "ttl", zelkretFail, ""},
      {lease, "state", zelkretInvalidAttribute, ""},
      {"inf://02-00-00-00-00-0b:10.2.0.1", "subnet", 0, "10.2.0.0"},
      {"inf://02-00-00-00-00-0b", "dhcp", 0, "0"},
      {"inf://02-00-00-00-00-0b", "gateway", 0, ""},
      {"inf://02-00-00-00-00-0c", "ipList", zelkretFail, ""},
      {"inf://02-00-00-00-00-0c", "dhcp", zelkretFail, ""},
  };
  for (const auto& row : rows) {
    SCOPED_TRACE(row.address + " " + row.attribute);
    const Handle address = make_target(context_, row.address);
    char value[256];
    uint32_t size = 0;
    ASSERT_EQ(zelkGetAttributeStringF(ZELK_HERE, address, row.attribute, value, sizeof value, &size, 0),
              row.code);
    if (row.code != 0) continue;
    // For "eth0" the size is 5; for the two MAC addresses it is 2 * 18 + 1 = 37.
    EXPECT_EQ(size, row.value.size() + 1);  // with the last zero byte
    EXPECT_EQ(std::string(value, row.value.size()), row.value);
    // Asking without a buffer fails, but tells the same size that the full call used.
    uint32_t needed = 0;
    EXPECT_EQ(zelkGetAttributeStringF(ZELK_HERE, address, row.attribute, nullptr, 0, &needed, 0),
              uint32_t(zelkretMoreData));
    EXPECT_EQ(needed, size);
  }

  // The address as a record.
  const Handle address = make_target(context_, lease);
  clsinet_addr record{};
  ASSERT_EQ(zelkGetAttributeNativeF(ZELK_HERE, address, "ip", &record, sizeof record, nullptr, 0), 0u);
  EXPECT_EQ(std::string(reinterpret_cast<char*>(record.address), 4), "\x0a\x01" + std::string("\0\x02", 2));
  const uint32_t one = 1;
  EXPECT_EQ(zelkSetAttributeNativeF(ZELK_HERE, address, "mtu", &one, sizeof one, 0),
            uint32_t(zelkretNotImplemented));
}

/// As VLANs and bonds do: each address belongs to its own interface, and the MAC address is listed once.
TEST_F(Networks, MayHaveNoWayToAHost) {
  ip("route del default");
  const Handle client = make_endpoint(context_), host = make_address(context_, "tcp://192.0.2.1:1");
  EXPECT_EQ(zelkConnectSyncF(ZELK_HERE, client, host, 0), uint32_t(zelkretHostUnreachable));
}

TEST_F(Networks, MayShareAMacAddress) {
  ip("link set eth1 address 02:00:00:00:00:0a");
  const Handle all = make_target(context_, "inf");
  char list[64];
  uint32_t size = 0;
  ASSERT_EQ(zelkGetAttributeStringF(ZELK_HERE, all, "macList", list, sizeof list, &size, 0), 0u);
  // One address of 17 characters, its zero byte and the last one: 19. Listed twice it would be 37.
  EXPECT_EQ(size, 19u);
  const Handle second = make_target(context_, "inf://02-00-00-00-00-0a:10.2.0.1");
  EXPECT_EQ(text_of(second, "ifName"), "eth1");
  // The MTU of eth1 itself; eth0 has the same MAC address now, but 1400.
  EXPECT_EQ(text_of(second, "mtu"), "1500");
  ASSERT_EQ(zelkGetAttributeStringF(ZELK_HERE, second, "ipList", list, sizeof list, &size, 0), 0u);
  // Three addresses of eight characters, each with a zero byte, and the last one: 27 + 1. The list
  // thus covers both interfaces that have this MAC address.
  EXPECT_EQ(size, 28u);
}

TEST_F(Networks, CarryMulticastToAllReceivers) {
  constexpr char kGroup[] = "mcast://239.1.1.1:42424/10.1.0.1", kOther[] = "mcast://239.1.1.2:42424/10.1.0.1";
  // Several sockets take the same port, which needs ZELK_REUSE_ADDRESS. The last two must stay
  // silent: one is in another group on the same interface, the other in the same group on the
  // other interface.
  const Handle a = make_endpoint(context_, kGroup, ZELK_REUSE_ADDRESS),
               b = make_endpoint(context_, kGroup, ZELK_REUSE_ADDRESS),
               c = make_endpoint(context_, kOther, ZELK_REUSE_ADDRESS),
               elsewhere = make_endpoint(context_, "mcast://239.1.1.1:42424/10.2.0.1", ZELK_REUSE_ADDRESS);
  EXPECT_EQ(text_of(a, "name"), kGroup);
  const Handle group = make_target(context_, kGroup);
  EXPECT_EQ(send_to(a, group, "hello"), 0u);
  for (const uint64_t receiver : {uint64_t(a), uint64_t(b)}) {
    const Received received = take(receiver);
    EXPECT_EQ(received.text, "hello");
    // The sender is named by the group, not by the address and port of its socket.
    EXPECT_EQ(received.sender, kGroup);
  }
  EXPECT_TRUE(hears_nothing(c));
  EXPECT_TRUE(hears_nothing(elsewhere));

  // Connected to whatever group, an endpoint sends to its own.
  EXPECT_EQ(zelkConnectSyncF(ZELK_HERE, c, group, 0), 0u);
  EXPECT_EQ(text_of(c, "peerName"), kOther);
  EXPECT_EQ(send(c, "hi"), 0u);
  EXPECT_EQ(take(c).text, "hi");

  // Stops the copies for this host, so that even b, which got the first message, hears nothing.
  set_number(a, "loopback", 0);
  EXPECT_EQ(text_of(a, "reuse"), "1");
  EXPECT_EQ(send_to(a, group, "to others"), 0u);
  EXPECT_TRUE(hears_nothing(b));
}

TEST_F(Networks, CarryBroadcastsToThoseWhoAreBoundForThem) {
  const Handle a = make_endpoint(context_, "udp://10.1.0.255:42424", ZELK_REUSE_ADDRESS),
               b = make_endpoint(context_, "udp://10.1.0.255:42424", ZELK_REUSE_ADDRESS),
               elsewhere = make_endpoint(context_, "udp://10.2.255.255:42424");
  const Handle everybody = make_target(context_, "udp://10.1.0.255:42424");
  // Broadcasts are refused until the endpoint has asked for them with its "broadcast" attribute.
  EXPECT_EQ(send_to(a, everybody, "x"), uint32_t(zelkretPermissions));
  ASSERT_EQ(zelkSetAttributeStringF(ZELK_HERE, a, "broadcast", "1", 1, 0), 0u);
  EXPECT_EQ(send_to(a, everybody, "hello"), 0u);
  for (const uint64_t receiver : {uint64_t(a), uint64_t(b)}) {
    const Received received = take(receiver);
    EXPECT_EQ(received.text, "hello");
    // A socket bound to the broadcast address sends from the address of the interface, but with
    // its own port.
    EXPECT_EQ(received.sender, "udp://10.1.0.1:42424");
  }
  EXPECT_TRUE(hears_nothing(elsewhere));
}

// The Internet checksum: 16-bit words in network order are added up, the carry is folded in, and
// the result is inverted. For the echo below, on a little-endian host, 0x0800 + 0x0700 gives
// 0x0f00, and so 0xf0ff. A last odd byte would not be counted, so the length has to be even.
uint16_t checksum(std::string_view bytes) {
  uint32_t sum = 0;
  for (size_t i = 0; i + 1 < bytes.size(); i += 2) sum += uint8_t(bytes[i]) << 8 | uint8_t(bytes[i + 1]);
  return htons(uint16_t(~((sum & 0xffff) + (sum >> 16))));
}

TEST_F(Networks, AnswerIcmp) {
  const Handle endpoint = make_endpoint(context_, "icmp://127.0.0.1");
  EXPECT_EQ(text_of(endpoint, "name"), "icmp://127.0.0.1");
  icmphdr echo{};
  echo.type = ICMP_ECHO;
  echo.un.echo.id = 7;
  // The field has to be zero while the sum is taken, as it is part of the bytes.
  echo.checksum = checksum({reinterpret_cast<char*>(&echo), sizeof echo});
  const Handle host = make_target(context_, "icmp://127.0.0.1");
  EXPECT_EQ(send_to(endpoint, host, {reinterpret_cast<char*>(&echo), sizeof echo}), 0u);
  // On the loopback interface the request itself arrives at the raw socket too, ahead of the
  // reply.
  take(endpoint);  // our own question
  const Received answer = take(endpoint);
  // A raw socket for IPv4 delivers the IP header as well: 20 + 8 bytes, with the ICMP type at the
  // start of the second part.
  ASSERT_EQ(answer.text.size(), sizeof(iphdr) + sizeof echo);
  EXPECT_EQ(answer.text[sizeof(iphdr)], ICMP_ECHOREPLY);
  EXPECT_EQ(answer.sender, "icmp://127.0.0.1");

  ASSERT_EQ(zelkConnectSyncF(ZELK_HERE, endpoint, host, 0), 0u);
  EXPECT_EQ(text_of(endpoint, "peerName"), "icmp://127.0.0.1");
  EXPECT_EQ(send(endpoint, {reinterpret_cast<char*>(&echo), sizeof echo}), 0u);
  take(endpoint);
  EXPECT_EQ(take(endpoint).text.size(), sizeof(iphdr) + sizeof echo);
}

/// Datagrams with their own headers, each to the endpoint that is bound to its address.
TEST_F(Networks, CarryRawDatagrams) {
  const Handle raw = make_endpoint(context_, "inf://02-00-00-00-00-0a:10.1.0.1"),
               other = make_endpoint(context_, "inf://02-00-00-00-00-0b:10.2.0.1"),
               udp = make_endpoint(context_, "udp://10.1.0.1:5000");
  EXPECT_EQ(text_of(raw, "ip"), "10.1.0.1");
  EXPECT_EQ(text_of(raw, "ifName"), "eth0");
  EXPECT_EQ(text_of(raw, "ttl"), "64");

  // Has no gaps between its parts, 20 + 8 + 4 bytes, so it can be sent just as it lies in memory.
  struct {
    iphdr ip{};
    udphdr udp{};
    char text[4] = {'a', 'b', 'c', 'd'};
  } datagram;
  // The fields left at zero include the source address and the IP checksum, which the kernel fills
  // in for a raw socket. A UDP checksum of zero means none over IPv4.
  datagram.ip.version = 4;
  datagram.ip.ihl = 5;
  datagram.ip.ttl = 9;
  datagram.ip.protocol = IPPROTO_UDP;
  datagram.ip.daddr = htonl(0x0a010001);
  datagram.udp.source = htons(4000);
  datagram.udp.dest = htons(5000);
  // UDP counts its own header: 8 + 4 = 12.
  datagram.udp.len = htons(sizeof datagram.udp + sizeof datagram.text);
  const Handle to = make_target(context_, "inf://02-00-00-00-00-0a:10.1.0.1");
  EXPECT_EQ(send_to(raw, to, {reinterpret_cast<char*>(&datagram), sizeof datagram}), 0u);

  const Received heard = take(udp);
  EXPECT_EQ(heard.text, "abcd");
  EXPECT_EQ(heard.sender, "udp://10.1.0.1:4000");
  const Received seen = take(raw);
  ASSERT_EQ(seen.text.size(), sizeof datagram);
  EXPECT_EQ(seen.text.substr(sizeof datagram - 4), "abcd");
  // The sender's own value has arrived, not the 64 of the endpoint: the header was sent as it was
  // given.
  EXPECT_EQ(seen.text[offsetof(iphdr, ttl)], 9);
  EXPECT_EQ(seen.sender, "inf");
  EXPECT_TRUE(hears_nothing(other));
  EXPECT_EQ(zelkConnectSyncF(ZELK_HERE, raw, to, 0), uint32_t(zelkretNotImplemented));
  // It stays what it is.
  EXPECT_EQ(send_to(raw, to, {reinterpret_cast<char*>(&datagram), sizeof datagram}), 0u);
}

}  // namespace
}  // namespace qvx::zelk
