/*
 * Checks how the attributes of a configuration and of an endpoint are read and written as text.
 * Values start from defaults, some of which the environment replaces when the tunables are read,
 * and are then set one by one. The fixture reads back what it has set, so the tests see a value
 * after its conversion.
 */
#include "zelk/ha/configuration.h"

#include <gtest/gtest.h>

#include "platform/environment.h"
#include "zelk/core/failure.h"

namespace qvx::zelk::ha {
namespace {

class ConfigurationTest : public testing::Test {
 protected:
  std::string read(const std::string& name) const { return attribute(work_, configuration_, name); }

  /// What a value becomes.
  std::string set(const std::string& name, const std::string& value) {
    // When this throws, nothing is read, and a test has to look itself at what remained.
    set_attribute(work_, configuration_, name, value);
    return read(name);
  }

  const Work work_{LibraryContext::silent()};
  Configuration configuration_{Settings()};
};

TEST_F(ConfigurationTest, AttributesBeginWithTheirDefaults) {
  const std::pair<const char*, const char*> defaults[] = {
      {"haName", ""},
      {"haBootstrap", "false"},
      {"haHoldTime", "30000"},
      {"haRetryTime", "1000"},
      {"haSendTime", "90000"},
      {"haAckTime", "10"},
      {"haLiveTime", "600000"},
      {"haNoPathTime", "5000"},
      {"haIdleTime", "5000"},
      {"haNumSend", "100"},
      {"haInterfaceUpdateTime", "5000"},
      {"haInterfaceBalanceTime", "5000"},
      {"haConnectTime", "90000"},
      {"haInterfaceTime", "1000"},
      {"haDisconnectTime", "1000"},
  };
  for (const auto& [name, value] : defaults) EXPECT_EQ(read(name), value) << name;
}

// All variables are set before the tunables are read once. The value 0x10 shows that hexadecimal
// numbers are taken: it reads as 16.
TEST_F(ConfigurationTest, TheEnvironmentSetsSomeDefaults) {
  const struct {
    const char *variable, *value, *attribute, *read;
  } rows[] = {
      {"ZELK_HOLD_TIME", "1", "haHoldTime", "1"},
      {"ZELK_RETRY_TIME", "2", "haRetryTime", "2"},
      {"ZELK_SEND_TIME", "0x10", "haSendTime", "16"},
      {"ZELK_CONNECT_TIME", "4", "haConnectTime", "4"},
      {"ZELK_ACK_TIME", "5", "haAckTime", "5"},
      {"ZELK_INTERFACE_REQUEST_TIME", "6", "haInterfaceTime", "6"},
      {"ZELK_DISCONNECT_TIME", "7", "haDisconnectTime", "1000"},  // is no default of that
  };
  for (const auto& row : rows) set_env(row.variable, row.value);
  configuration_ = Configuration(zelkReadTunables());
  for (const auto& row : rows) {
    EXPECT_EQ(read(row.attribute), row.read) << row.variable;
    // The checks above don't end the test, so each variable is removed even after a failure and
    // later tests find the usual defaults.
    unset_env(row.variable);
  }
}

TEST_F(ConfigurationTest, EachAttributeIsSetAlone) {
  const std::string names[] = {"haHoldTime",
                               "haRetryTime",
                               "haSendTime",
                               "haAckTime",
                               "haLiveTime",
                               "haNoPathTime",
                               "haIdleTime",
                               "haInterfaceUpdateTime",
                               "haInterfaceBalanceTime",
                               "haDisconnectTime",
                               "haInterfaceTime",
                               "haConnectTime",
                               "haNumSend"};
  int value = 0;
  // Sets 1 to 13 first and reads afterwards. If two names shared a value, the later one would have
  // overwritten the earlier one.
  for (const std::string& name : names) set(name, std::to_string(++value));
  value = 0;
  for (const std::string& name : names) EXPECT_EQ(read(name), std::to_string(++value)) << name;
}

TEST_F(ConfigurationTest, ValuesAreReadAsTheyAlwaysWere) {
  // Space and sign before the number and text behind it are accepted. Without any number the call
  // throws and the former value stays.
  EXPECT_EQ(set("haRetryTime", " +12 ms"), "12");
  EXPECT_THROW(set("haRetryTime", "soon"), Failure);
  EXPECT_EQ(read("haRetryTime"), "12");
  // Too large a number becomes the largest that 32 bits with a sign can hold.
  EXPECT_EQ(set("haRetryTime", "99999999999"), "2147483647");
  // A longer name that begins like a known one is accepted, in setting as in reading.
  EXPECT_EQ(set("haRetryTimeOfAll", "7"), "7");
  EXPECT_EQ(set("haBootstrap", "TRUE"), "true");
  // Names are cut after 255 characters without an error.
  EXPECT_EQ(set("haName", std::string(300, 'n')), std::string(255, 'n'));
  EXPECT_THROW(set("haBootstrap", "yes"), Failure);
  EXPECT_EQ(read("haBootstrap"), "true");
  EXPECT_THROW(set("haSomething", "1"), Failure);
  EXPECT_THROW(read("hold"), Failure);
}

// The endpoint knows its own port and both names of its peer, but not its own host, which the
// caller passes in. A member such as the port can't be read by itself.
TEST_F(ConfigurationTest, EndpointsHaveTheNamesOfBothEnds) {
  Endpoint endpoint(1);
  endpoint.port = "server";
  endpoint.peer_host = "beta";
  endpoint.peer_port = "client";
  EXPECT_EQ(attribute(work_, "alpha", endpoint, "name"), "alpha:server");
  EXPECT_EQ(attribute(work_, "alpha", endpoint, "peerName"), "beta:client");
  EXPECT_THROW(attribute(work_, "alpha", endpoint, "port"), Failure);
}

}  // namespace
}  // namespace qvx::zelk::ha
