// Others in the network, who may publish whatever they like.

#include <arpa/inet.h>
#include <gmock/gmock.h>
#include <sys/socket.h>
#include <unistd.h>

#include <string>
#include <vector>

#include "platform/unique_fd.h"
#include "qvx/rd.h"
#include "support/responder.h"

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

namespace qvx {
namespace {

using Labels = std::vector<std::string>;

enum Type { kPointer = 12, kText = 16, kService = 33 };

std::string number(size_t value) { return {char(value >> 8), char(value)}; }

std::string name_of(const Labels& labels) {
  std::string name;
  for (const std::string& label : labels) name += char(label.size()) + label;
  return name + '\0';
}

std::string record(const Labels& name, Type type, const std::string& data) {
  constexpr int kInternet = 1, kTimeToLive = 120;
  return name_of(name) + number(type) + number(kInternet) + number(0) + number(kTimeToLive) +
         number(data.size()) + data;
}

/// Tells every host of the network about these records.
void announce(const std::vector<std::string>& records) {
  constexpr int kAnswer = 0x8400;
  std::string packet =
      number(0) + number(kAnswer) + number(0) + number(records.size()) + number(0) + number(0);
  for (const std::string& record : records) packet += record;

  const UniqueFd socket(::socket(AF_INET, SOCK_DGRAM, 0));
  const int on = 1, time_to_live = 255;
  ::setsockopt(socket.get(), SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
  ::setsockopt(socket.get(), SOL_SOCKET, SO_REUSEPORT, &on, sizeof on);
  ::setsockopt(socket.get(), IPPROTO_IP, IP_MULTICAST_TTL, &time_to_live, sizeof time_to_live);
  const auto address = [](const char* text) {
    return sockaddr_in{AF_INET, htons(5353), {::inet_addr(text)}, {}};
  };
  const sockaddr_in own = address("127.0.0.1"), all = address("224.0.0.251");
  ASSERT_EQ(::bind(socket.get(), reinterpret_cast<const sockaddr*>(&own), sizeof own), 0);
  ASSERT_EQ(::sendto(socket.get(), packet.data(), packet.size(), 0, reinterpret_cast<const sockaddr*>(&all),
                     sizeof all),
            ssize_t(packet.size()));
}

uint32_t keep(void* results, rdoi*, rdsi* found, const char* text, uint32_t state, uint32_t operation) {
  char* form = nullptr;
  if (found) rdsi_ToString(found, 1, &form);
  static_cast<Labels*>(results)->push_back(std::to_string(state) + " " +
                                           (operation == RDOP_FIND_SERVICE_TYPES ? text
                                            : form                               ? form
                                                                                 : "-"));
  ::free(form);
  return RDRET_OK;
}

TEST(Strangers, CannotEndSearchesOrChangeWhatOthersAreFoundAs) {
  const auto responder = Responder::make();
  if (!responder) GTEST_SKIP() << "only root can have a responder of its own";
  rd_cx* context;
  ASSERT_EQ(rd_cxInit(&context, nullptr, 0, 0, nullptr, nullptr), 0u);
  const auto begin = [&](uint32_t operation, const char* text, Labels& results) {
    rdsi* identifier;
    EXPECT_EQ(rd_cxStringToSi(context, 1, text, &identifier), 0u);
    rdoi* instance;
    EXPECT_EQ(rd_cxFind(context, operation, identifier, keep, &results, &instance), 0u);
  };
  const auto work_until = [&](const Labels& results, size_t count) {
    for (int i = 0; i < 200 && results.size() < count; ++i) rd_cxWork(context, 50);
  };

  Labels types, servers, details;
  begin(RDOP_FIND_SERVICE_TYPES, "mdns:any", types);
  begin(RDOP_FIND_SERVERS, "mdns:kiveo", servers);
  for (const char* type : {"_a.b", "_a:1/c^", "_a\\", "_\xff", "_good"}) {
    announce({record({"_services", "_dns-sd", "_udp", "local"}, kPointer, name_of({type, "_tcp", "local"}))});
  }
  const std::string odd = "x:1/a=b,c^%s";
  for (const std::string& name : {std::string("new\nline"), std::string("\xff"), odd}) {
    announce({record({"_kiveo", "_tcp", "local"}, kPointer, name_of({name, "_kiveo", "_tcp", "local"}))});
  }
  work_until(types, 1);
  work_until(servers, 1);
  EXPECT_THAT(types, ElementsAre("2 mdns:service:good._tcp.local.://"));
  EXPECT_THAT(servers, ElementsAre("2 mdns:service:kiveo._tcp.local.:////" + odd));

  const Labels service = {odd, "_kiveo", "_tcp", "local"};
  announce({record(service, kService, number(0) + number(0) + number(2016) + name_of({"h/x=y,z:1", "local"})),
            record(service, kText,
                   "\x09"
                   "a=b,c=d\n/"
                   "\x02=v")});
  begin(RDOP_FIND_DETAILS, servers[0].substr(2).c_str(), details);
  work_until(details, 1);
  EXPECT_THAT(details, ElementsAre("0 mdns:service:kiveo._tcp.local.://h\\047x\\061y\\044z\\0581.local:2016/"
                                   "a=b%2Cc%3Dd%0A%2F/" +
                                   odd));
  rd_cxTerm(context);
}

}  // namespace
}  // namespace qvx
