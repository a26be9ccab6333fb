// What a profile daemon and its client send each other, byte for byte. The daemon here is a plain socket that
// knows nothing of the library.

#include <sys/socket.h>
#include <unistd.h>

#include <future>

#include "platform/local_socket.h"
#include "platform/unique_fd.h"
#include "profile_fixture.h"
#include "qvx/clskiveo_daemon.h"
#include "qvx/clskiveo_signature.h"

namespace qvx::profile_test {
namespace {

constexpr size_t kHeaderSize = 24;

std::string number(uint32_t value) {
  std::string bytes;
  for (int shift = 0; shift < 32; shift += 8) bytes += char(value >> shift);
  return bytes;
}

std::string packet(const std::string& payload) {
  return "zelkPKHD" + number(uint32_t(payload.size() + kHeaderSize)) + number(0x12345678) + number(1) +
         number(4711) + payload;
}

/// Answers one request, and says what it was: header and body.
class RawDaemon {
 public:
  RawDaemon(const std::string& name, std::string header, std::string body) {
    const sockaddr_un place = address_of_socket(local_socket_path("qvx_zelk_" + name));
    if (::bind(listener_.get(), reinterpret_cast<const sockaddr*>(&place), sizeof place) != 0 ||
        ::listen(listener_.get(), 5) != 0) {
      throw std::system_error(errno, std::generic_category(), "raw daemon");
    }
    request_ = std::async(std::launch::async, [this, header = std::move(header), body = std::move(body)] {
      return serve(packet(header) + packet(body));
    });
  }
  ~RawDaemon() { ::shutdown(listener_.get(), SHUT_RDWR); }

  std::vector<std::string> request() {
    ::shutdown(listener_.get(), SHUT_RDWR);
    return request_.get();
  }

 private:
  std::vector<std::string> serve(const std::string& reply) const {
    std::vector<std::string> request;
    while (request.empty()) {
      const UniqueFd client(::accept(listener_.get(), nullptr, nullptr));
      if (!client) break;
      const std::string header = read_packet(client.get());
      if (header.empty()) continue;  // it only wanted to know whether there is a daemon
      request = {header, read_packet(client.get())};
      if (::send(client.get(), reply.data(), reply.size(), MSG_NOSIGNAL) != ssize_t(reply.size())) break;
      read_bytes(client.get(), 1);  // the client ends the connection
    }
    return request;
  }

  static std::string read_bytes(int client, size_t size) {
    std::string bytes(size, 0);
    const ssize_t got = ::recv(client, bytes.data(), size, MSG_WAITALL);
    bytes.resize(size_t(std::max<ssize_t>(got, 0)));
    return bytes;
  }

  static std::string read_packet(int client) {
    const std::string header = read_bytes(client, kHeaderSize);
    if (header.size() != kHeaderSize) return {};
    EXPECT_EQ(header.substr(0, 8), "zelkPKHD");
    size_t length = 0;
    for (int i = 11; i >= 8; --i) length = length << 8 | uint8_t(header[size_t(i)]);
    EXPECT_GT(length, kHeaderSize);
    return length > kHeaderSize ? read_bytes(client, length - kHeaderSize) : "";
  }

  const UniqueFd listener_{::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0)};
  std::future<std::vector<std::string>> request_;
};

/// In lower case and without its domain.
std::string machine_name() {
  char name[256] = "";
  ::gethostname(name, sizeof name - 1);
  std::string host = name;
  host.resize(std::min(host.size(), host.find('.')));
  for (char& c : host) c = char(std::tolower(c));
  return host;
}

struct WireTest : ProfileTest {
  WireTest() : ProfileTest(CLSKIVEO_THREADED | CLSKIVEO_NO_DISCOVERY) {}

  std::string daemon_name() const {
    char url[256];
    EXPECT_EQ(clskiveo_getDaemonLocalName(context_, url, sizeof url), 0u);
    return url + std::string_view("ipc://").size();
  }
};

TEST_F(WireTest, GetsTheProfile) {
  clskiveop* const original = make(profile_text());
  ASSERT_EQ(clskiveo_profileSign(original, CLSKIVEO_PEER, 0, nullptr), 0u);
  std::string element = text_of(original);
  element.erase(0, element.find("<kp:"));  // a declaration stands only at the beginning of a document
  const std::string body =
      "<?xml version='1.0'?>\n"
      "<s:Envelope xmlns:s='http://www.w3.org/2003/05/soap-envelope'><s:Header/><s:Body>"
      "<m:Kiveo-Message xmlns:m='http://xmlns.quarvex/2005/12/kiveo-message#'"
      " MessageType='get-response' Version='1.0'>"
      "<m:Arguments Result='OK' ClaimedHost='node1' ClaimedName='clu' ClaimedAuthority='*'"
      " ClaimedVersion='7'/>" +
      element + "</m:Kiveo-Message></s:Body></s:Envelope>";
  RawDaemon daemon(daemon_name(),
                   "HTTP/1.0 200 OK\r\nHost: node1\r\nServer: KiveoD/1.0\r\n"
                   "Content-Type: application/soap+xml; charset=UTF-8\r\n"
                   "Content-Length: " +
                       std::to_string(body.size()) + "\r\n\r\n",
                   body);

  clskiveop* profile = nullptr;
  ASSERT_EQ(clskiveo_getProfile(context_, &profile), 0u);
  keep(profile);
  EXPECT_EQ(clskiveo_profileVerify(profile, CLSKIVEO_PEER), CLSKIVEO_SIG_VALPEER);
  const char* name;
  ASSERT_EQ(clskiveo_profileGetXmlAttrValRef(profile, &name, nullptr, "ClusterName", &kRoot, nullptr), 0u);
  EXPECT_STREQ(name, "clu");

  const std::vector<std::string> request = daemon.request();
  ASSERT_EQ(request.size(), 2u);
  EXPECT_EQ(request[0], "POST / HTTP/1.0\r\nHost: " + machine_name() +
                            "\r\nContent-Type: application/soap+xml; charset=UTF-8\r\nContent-Length: " +
                            std::to_string(request[1].size()) + "\r\n\r\n");
  EXPECT_EQ(request[1],
            "<env:Envelope xmlns:env=\"http://www.w3.org/2003/05/soap-envelope\"><env:Body>"
            "<Kiveo-Message xmlns=\"http://xmlns.quarvex/2005/12/kiveo-message#\""
            " MessageType=\"get-profile\" Version=\"1.0\">"
            "<Arguments ClaimedHost=\"*\" ClaimedName=\"*\" ClaimedAuthority=\"*\" ClaimedVersion=\"*\"/>"
            "</Kiveo-Message></env:Body></env:Envelope>");
}

}  // namespace
}  // namespace qvx::profile_test
