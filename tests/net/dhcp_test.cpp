#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <unistd.h>

#include <atomic>
#include <cstring>
#include <functional>
#include <thread>
#include <vector>

#include "net/dhcp_message.h"
#include "platform/unique_fd.h"
#include "platform/wire.h"
#include "qvx/clsdhcp.h"
#include "support/child.h"
#include "support/neighbour_host.h"
#include "support/own_ports.h"

namespace qvx {
namespace {

const uint32_t kPort = uint32_t(own_ports());
constexpr char kLocal[] = "127.0.0.1";
enum Kind : uint8_t {
  kDiscover = 1,
  kOffer = 2,
  kRequest = 3,
  kAcknowledgement = 5,
  kRefusal = 6,
  kRelease = 7
};

uint32_t address(const char* text) {
  in_addr result{};
  ::inet_pton(AF_INET, text, &result);
  return result.s_addr;
}

std::string text(uint32_t address) {
  char buffer[16];
  EXPECT_EQ(clsdhcp_translate_address(address, buffer), 0u);
  return buffer;
}

struct Reply {
  Kind kind;
  const char* offered = nullptr;  // null: that of the client, with 49 more
  bool is_foreign = false;        // an answer to somebody else
};

std::string reply_to(std::string_view message, in_addr client, const Reply& reply) {
  const uint32_t offered = reply.offered ? address(reply.offered) : htonl(ntohl(client.s_addr) + 49);
  WireWriter bytes;
  bytes.number<uint32_t>(0x00060102);
  bytes.number<uint32_t>(WireReader(message.substr(4)).number<uint32_t>() + reply.is_foreign);
  bytes.zeros(8).number<uint32_t>(offered).zeros(216);
  bytes.bytes("\x63\x82\x53\x63").number<uint8_t>(0);  // a pad in front
  bytes.bytes("\x35\x01").number<uint8_t>(reply.kind);
  bytes.bytes("\x36\x04").number<uint32_t>(address(kLocal));
  bytes.bytes("\x01\x04").number<uint32_t>(address("255.255.255.0"));
  bytes.bytes("\x33\x04").number<uint32_t>(htonl(3600)).number<uint8_t>(255);
  return bytes.take();
}

/// What a message is about: byte 242 is the value of its first option.
Kind kind_of(std::string_view message) { return Kind(message[242]); }

using Answers = std::function<std::vector<Reply>(std::string_view message)>;

/// Answers on the port until it is told to stop.
void serve(int socket, const Answers& answers) {
  char buffer[1024];
  sockaddr_in client{};
  while (true) {
    socklen_t length = sizeof client;
    const ssize_t size =
        ::recvfrom(socket, buffer, sizeof buffer, 0, reinterpret_cast<sockaddr*>(&client), &length);
    if (size <= 0) return;
    const std::string_view message(buffer, size_t(size));
    for (const Reply& reply : answers(message)) {
      const std::string bytes = reply_to(message, client.sin_addr, reply);
      ::sendto(socket, bytes.data(), bytes.size(), 0, reinterpret_cast<sockaddr*>(&client), length);
    }
  }
}

UniqueFd server_socket() {
  UniqueFd socket(::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
  sockaddr_in own{};
  own.sin_family = AF_INET;
  own.sin_port = htons(kPort);
  EXPECT_EQ(::bind(socket.get(), reinterpret_cast<sockaddr*>(&own), sizeof own), 0);
  return socket;
}

/// A DHCP server on this host, which keeps what it was asked.
class Server {
 public:
  explicit Server(Answers answers)
      : thread_([this, answers = std::move(answers)] {
          serve(socket_.get(), [&](std::string_view message) {
            messages.emplace_back(message);
            return answers(message);
          });
        }) {}
  ~Server() { stop(); }

  /// `messages` may be read then.
  void stop() {
    ::shutdown(socket_.get(), SHUT_RD);
    if (thread_.joinable()) thread_.join();
  }

  std::vector<std::string> messages;

 private:
  UniqueFd socket_ = server_socket();
  std::thread thread_;
};

struct Dhcp : testing::Test {
  uint32_t offered = 0, server = 0, mask = 0, time = 0;

  uint32_t discover(const char* local = kLocal, const char* destination = kLocal) {
    return clsdhcp_discover("clu-vip", kPort, local, destination, &offered, &server, &mask, &time);
  }
  uint32_t request() {
    return clsdhcp_request("clu-vip", kPort, kLocal, kLocal, &offered, &server, &mask, &time);
  }
};

/// A thread of its parent may wait for a server just then.
TEST_F(Dhcp, AForkedProcessWaitsForNobodyElse) {
  std::atomic<int> asked = 0;
  Server stand_in([&](std::string_view) -> std::vector<Reply> {
    if (++asked == 1) return {};
    return {{kOffer}};
  });
  std::jthread waiter([] {
    uint32_t offered, server, mask, time;
    EXPECT_EQ(clsdhcp_discover("other-vip", kPort, kLocal, kLocal, &offered, &server, &mask, &time),
              CLSDHCP_NO_ANSWER);
  });
  while (asked == 0) std::this_thread::yield();
  EXPECT_EQ(Child([&] {
              ::alarm(4);  // the other one waits for longer
              return int(discover());
            }).wait(),
            0);
}

TEST_F(Dhcp, ALeaseIsAskedForRenewedAndReleased) {
  Server stand_in([](std::string_view message) -> std::vector<Reply> {
    if (kind_of(message) == kRelease) return {};
    return {{kind_of(message) == kDiscover ? kOffer : kAcknowledgement}};
  });
  EXPECT_EQ(request(), 0u);
  EXPECT_EQ(text(offered), "127.0.0.50");
  EXPECT_EQ(text(server), "127.0.0.1");
  EXPECT_EQ(text(mask), "255.255.255.0");
  EXPECT_EQ(clsdhcp_translate_leasetime(time), 3600u);
  EXPECT_EQ(clsdhcp_renewlease("clu-vip", kPort, kLocal, kLocal), 0u);
  EXPECT_EQ(clsdhcp_releaselease("clu-vip", kPort, kLocal, kLocal), 0u);
  stand_in.stop();

  ASSERT_EQ(stand_in.messages.size(), 6u);
  using namespace std::literals;
  const std::string_view leased = "\x7f\0\0\x32"sv, none = "\0\0\0\0"sv;
  const std::string identifier = "\x3d\x08\0clu-vip\xff"s;
  const std::string chosen = "\x32\x04\x7f\0\0\x32\x36\x04\x7f\0\0\x01"s + identifier;
  const struct {
    int message;
    std::string_view address;
    std::string options;
  } rows[] = {{0, none, "\x35\x01\x01\x39\x02\x08\0"s + identifier},
              {1, none, "\x35\x01\x03"s + chosen},
              {3, leased, "\x35\x01\x03"s + chosen},
              {5, leased, "\x35\x01\x07\x36\x04\x7f\0\0\x01"s + identifier}};
  for (const auto& row : rows) {
    const std::string& message = stand_in.messages[size_t(row.message)];
    ASSERT_EQ(message.size(), size_t(CLSDHCP_MESSAGE_SIZE));
    EXPECT_EQ(message.substr(0, 4), "\x01\x01\x06\0"s);
    EXPECT_EQ(message.substr(8, 4), "\0\0\x80\0"s);
    EXPECT_EQ(message.substr(12, 4), row.address);
    EXPECT_EQ(message.substr(16, 4), row.address);
    EXPECT_STREQ(message.c_str() + 44, "clu-vip");
    EXPECT_EQ(message.substr(236, 4), "\x63\x82\x53\x63");
    EXPECT_EQ(message.substr(240, row.options.size()), row.options) << row.message;
  }
}

TEST_F(Dhcp, ARefusalIsNoSuccess) {
  const Server stand_in([](std::string_view message) -> std::vector<Reply> {
    return {{kind_of(message) == kDiscover ? kOffer : kRefusal}};
  });
  EXPECT_EQ(request(), 8u);
  EXPECT_EQ(clsdhcp_renewlease("clu-vip", kPort, kLocal, kLocal), 8u);
}

TEST_F(Dhcp, TheBestOfferCounts) {
  const Reply foreign{kOffer, "127.0.0.66", true}, elsewhere{kOffer, "10.0.0.1"}, local{kOffer};
  const std::vector<Reply> many(51, foreign);
  std::vector<Reply> elsewhere_and_many = many;
  elsewhere_and_many.insert(elsewhere_and_many.begin(), elsewhere);
  const struct {
    std::vector<Reply> replies;
    const char* offered;  // null: none
  } rows[] = {{{foreign, elsewhere, local}, "127.0.0.50"},
              {many, nullptr},
              {elsewhere_and_many, "10.0.0.1"},
              {{{kRefusal}}, nullptr}};
  for (const auto& row : rows) {
    const Server stand_in([&](std::string_view) { return row.replies; });
    EXPECT_EQ(discover(), row.offered ? 0u : 8u);
    EXPECT_TRUE(!row.offered || text(offered) == row.offered) << text(offered);
  }
}

TEST_F(Dhcp, TheServerThatGaveALeaseRenewsItAndGetsItBack) {
  Server stand_in([](std::string_view message) -> std::vector<Reply> {
    if (kind_of(message) == kDiscover) return {{kOffer, "10.0.0.1"}, {kOffer}, {kOffer, kLocal}};
    return {{kAcknowledgement}};
  });
  EXPECT_EQ(clsdhcp_renewlease("clu-vip", kPort, kLocal, kLocal), 0u);
  EXPECT_EQ(clsdhcp_releaselease("clu-vip", kPort, kLocal, kLocal), 0u);
  stand_in.stop();
  ASSERT_EQ(stand_in.messages.size(), 4u);
  for (const size_t i : {1, 3}) EXPECT_EQ(stand_in.messages[i].substr(12, 4), std::string("\x7f\0\0\1", 4));
}

TEST_F(Dhcp, ALeaseOfAnotherAddressIsNoRenewal) {
  std::atomic<const char*> free = kLocal;
  const Server stand_in([&](std::string_view message) -> std::vector<Reply> {
    return {{kind_of(message) == kDiscover ? kOffer : kAcknowledgement, free}};
  });
  EXPECT_EQ(request(), 0u);
  EXPECT_EQ(clsdhcp_renewlease("clu-vip", kPort, kLocal, kLocal), 0u);
  free = "127.0.0.50";  // somebody else has the other one now
  EXPECT_EQ(clsdhcp_renewlease("clu-vip", kPort, kLocal, kLocal), 8u);
  EXPECT_EQ(clsdhcp_renewlease("other-vip", kPort, kLocal, kLocal), 0u);
  EXPECT_EQ(request(), 0u);
  EXPECT_EQ(clsdhcp_renewlease("clu-vip", kPort, kLocal, kLocal), 0u);
}

TEST_F(Dhcp, ProgramsThatRenewAndReleaseAtOnceHearTheirOwnAnswers) {
  const Server stand_in([](std::string_view message) -> std::vector<Reply> {
    if (kind_of(message) == kRelease) return {};
    return {{kind_of(message) == kDiscover ? kOffer : kAcknowledgement, kLocal}};
  });
  int gate[2];
  ASSERT_EQ(::pipe(gate), 0);
  const auto work = [&] {
    ::alarm(20);
    ::close(gate[1]);
    char byte;
    int failures = int(::read(gate[0], &byte, 1));  // until all are there: a server at work spoils a fork
    for (int i = 0; i < 50; ++i) {
      failures += clsdhcp_renewlease("clu-vip", kPort, kLocal, kLocal) != 0;
      failures += clsdhcp_releaselease("clu-vip", kPort, kLocal, kLocal) != 0;
    }
    return failures;
  };
  Child programs[] = {Child(work), Child(work), Child(work), Child(work)};
  ::close(gate[1]);
  for (Child& program : programs) EXPECT_EQ(program.wait(), 0);
  ::close(gate[0]);
}

TEST_F(Dhcp, SaysWhatIsWrong) {
  EXPECT_EQ(discover("10.9.9.9"), 2u);
  EXPECT_EQ(discover(kLocal, "no..name"), 5u);
  EXPECT_EQ(clsdhcp_renewlease(std::string(64, 'x').c_str(), kPort, kLocal, kLocal), 8u);
  EXPECT_EQ(clsdhcp_renewlease("clu-vip", 65535, kLocal, kLocal), 2u);
  EXPECT_EQ(clsdhcp_discover("clu-vip", kPort, kLocal, kLocal, &offered, &server, nullptr, &time), 8u);
  EXPECT_EQ(clsdhcp_translate_address(1, nullptr), 8u);
}

TEST_F(Dhcp, EachExchangeUsesItsOwnInterface) {
  if (!enter_network_namespace()) GTEST_SKIP() << "only root can make a network namespace";
  const NeighbourHost neighbour([](const auto& ready) {
    const UniqueFd socket = server_socket();
    ready();
    serve(socket.get(), [](std::string_view) -> std::vector<Reply> { return {{kOffer}}; });
    return 0;
  });
  EXPECT_EQ(discover("10.1.0.1", "10.1.0.255"), 0u);
  EXPECT_EQ(text(offered), "10.1.0.50");
  EXPECT_EQ(discover("10.2.0.1", "255.255.255.255"), 0u);
  EXPECT_EQ(text(offered), "10.2.0.50");
}

TEST(DhcpReader, StopsAtAnOptionThatIsCutOff) {
  const std::string header(240, '\0');
  EXPECT_EQ(net::DhcpReader(header + "\x33\x04\x01\x02\x03\x04").lease().time, 0x04030201u);
  for (const std::string options : {"\x0c\xff", "\x0c",
                                    "\x0c\xff"
                                    "abc",
                                    "\x33\x04"})
    EXPECT_EQ(net::DhcpReader(header + options).lease().time, 0u);
}

TEST(DhcpIdentifiers, NameTheClusterAndTheResource) {
  const std::string long_name(57, 'n');
  const struct {
    const char *cluster, *resource, *type;
    std::string identifier;  // empty: refused
  } rows[] = {{"my_clu", "qvx.node_1.vip", "qvx.application_vip", "my-clu-node-1-vip"},
              {"my_clu", "qvx.scan1.vip", "qvx.cluster_vip.type", "scan1-vip"},
              {"", "qvx.scan1.vip", "qvx.cluster_vip", "scan1-vip"},
              {"", "qvx.node_1.vip", "qvx.application_vip", ""},
              {"my_clu", "own_name.vip", "other", "my-clu-own_name.vip-vip"},
              {"c", "qvx.", "other", "c--vip"},
              {"c", long_name.c_str(), "other", "c-" + long_name + "-vip"},
              {"cc", long_name.c_str(), "other", ""}};
  for (const auto& row : rows) {
    char identifier[64];
    EXPECT_EQ(clsdhcp_generatecid(row.cluster, row.resource, row.type, identifier),
              row.identifier.empty() ? 8u : 0u);
    EXPECT_EQ(identifier, row.identifier);
  }
}

}  // namespace
}  // namespace qvx
