/*
 * Starts the resource daemon in a network namespace of its own and asks it as a status tool would,
 * with requests built byte by byte. It checks that a client who leaves a long answer unread holds
 * up nobody else, and that one connection gets one answer.
 */
#include <gtest/gtest.h>

#include <cstring>
#include <optional>
#include <string>

#include "interface/example.h"
#include "msg/message_layer.h"
#include "qvx/vorel_qstat_client.h"
#include "support/network_namespace.h"
#include "support/temp_dir.h"

namespace qvx {
namespace {

class ResourceDaemon : public testing::Test {
 protected:
  void SetUp() override {
    if (!enter_network_namespace()) GTEST_SKIP() << "only root can make a network namespace";
    // Written before the daemon starts, as sockets take their buffer sizes when they are made.
    for (const char* const room : {"/proc/sys/net/ipv4/tcp_wmem", "/proc/sys/net/ipv4/tcp_rmem"}) {
      write_file(room, "4096 4096 4096");  // so that the network takes little of an answer
    }
    daemon_.emplace("resource_daemon");
    ASSERT_EQ(daemon_->line(), "ready\n");
  }

  static std::string tool_port() {
    char address[128];
    vorel_qstat_connstr(nullptr, nullptr, address);
    return address;
  }

  /// The command line "vorelqstat a a a ...".
  static std::string request_for(uint32_t names) {
    vorel_qstatmsg header{};
    // The count includes the program's name. One name gives a count of 2 and 4 + 11 + 2 = 17 bytes
    // after the header, as each string keeps its terminating zero.
    const uint32_t count = names + 1;
    std::string arguments(reinterpret_cast<const char*>(&count), sizeof count);
    arguments += std::string("vorelqstat") + '\0';
    for (uint32_t i = 0; i < names; ++i) arguments += std::string("a") + '\0';
    header.variable_length = uint32_t(arguments.size());
    header.frame.length = uint32_t(sizeof header + arguments.size());
    header.frame.type = VOREL_QSTAT_REQUEST;
    constexpr uint8_t kVersion[] = {10, 1, 1, 0};
    std::memcpy(header.frame.version, kVersion, sizeof kVersion);
    return std::string(reinterpret_cast<const char*>(&header), sizeof header) + arguments;
  }

  std::optional<Example> daemon_;
};

TEST_F(ResourceDaemon, ServesOthersWhileAClientDoesNotRead) {
  const LayerUser slow(1);  // reads only when it is asked to
  clsccon* const connection = slow.connect(tool_port());
  ASSERT_EQ(send(connection, request_for(1900)), 0u);

  const LayerUser other(1);
  std::string answer;
  clsccon* const next = other.connect(tool_port());
  ASSERT_EQ(send(next, request_for(1)), 0u);
  // Comes before the slow client's receive on purpose: the order shows that this answer doesn't
  // wait for the other to be read.
  EXPECT_EQ(receive(next, answer), 0u);
  EXPECT_EQ(receive(connection, answer), 0u);
  EXPECT_GT(answer.size(), 50'000u) << "what waited arrives";
}

TEST_F(ResourceDaemon, AnswersOncePerConnection) {
  const LayerUser user(1);
  clsccon *const connection = user.connect(tool_port()), *further = nullptr;
  // Both share one connection and both ask, but only the first gets an answer; the further one
  // finds the connection ended.
  ASSERT_EQ(clscconnectshr(connection, nullptr, &further, 0), 0u);
  ASSERT_EQ(send(further, request_for(1)), 0u);
  ASSERT_EQ(send(connection, request_for(1)), 0u);
  std::string answer;
  EXPECT_EQ(receive(connection, answer), 0u);
  EXPECT_EQ(receive(further, answer), CLSC_DISCONNECTED);
}

}  // namespace
}  // namespace qvx
