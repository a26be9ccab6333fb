#include <gtest/gtest.h>

#include <latch>
#include <thread>

#include "platform/environment.h"
#include "platform/text.h"
#include "support/child.h"
#include "support/network_namespace.h"
#include "support/profile_daemon.h"
#include "support/profile_home.h"
#include "support/short_of_memory.h"
#include "zelk/core/process.h"
#include "zelk/zelk_fixture.h"

// Named ports without the high-availability layer, in a network of the test's own.

namespace qvx::zelk {
namespace {

constexpr const char* kOwnAddress = "10.1.0.1";

/// Without an address at first.
class PassThroughTest : public testing::Test {
 protected:
  // GTEST_SKIP returns from here, so without a namespace of its own the test neither changes the
  // machine's network nor runs its body.
  void SetUp() override {
    if (!enter_network_namespace()) GTEST_SKIP() << "only root can make a network namespace";
    ip("link add eth1 type veth peer name eth1p");
    ip("link set eth1 up");
    unset_env("ZELK_HOST_NAME");  // of tests in the same process
    set_env("RUVO_DEVELOPMENT_ENVIRONMENT", "True");
    set_env("QVX_NETWORK_CLASS", "eth1:10.1.0.0,cluster_interconnect");
  }
  static void add_address() { ip(format("addr add %s/24 dev eth1", kOwnAddress)); }

  /// The name that an address has once it is resolved.
  static std::string resolved(uint64_t context, const std::string& name) {
    const Handle address = make_address(context, name);
    EXPECT_EQ(zelkResolveF(ZELK_HERE, address, 0), 0u) << name;
    return text_of(address, "name");
  }
};

/// What stands behind the name that the caller gave.
std::string place_in(const std::string& name) { return name.substr(std::min(name.find('#'), name.size())); }

TEST_F(PassThroughTest, EndpointsTalkOverTcp) {
  add_address();
  const Started library;
  const Handle context = make_context();
  for (const std::string type : {"zelk", "zelkha"}) {
    // Nobody knows this host: what others need is the place behind it.
    const std::string name = type + "://nowhere:server#" + kOwnAddress;
    // The name has an address but no port. The listener's full name gains one more '#' part, and
    // the client needs that longer name to get here.
    const Handle listener = make_listener(context, name.c_str());
    const std::string full_name = text_of(listener, "name");
    EXPECT_TRUE(full_name.starts_with(name + '#')) << full_name;

    const Handle address = make_address(context, full_name);
    Handle client = make_endpoint(context), server;
    ASSERT_EQ(zelkConnectSyncF(ZELK_HERE, client, address, 0), 0u);
    ASSERT_EQ(zelkAcceptSyncF(ZELK_HERE, listener, server.place(), 0), 0u);
    EXPECT_EQ(text_of(client, "peerName"), full_name);
    EXPECT_EQ(place_in(text_of(server, "name")), place_in(full_name));
    EXPECT_EQ(text_of(server, "peerHost"), kOwnAddress);
    EXPECT_EQ(place_in(text_of(server, "peerName")), place_in(text_of(client, "name")));

    // Success is 0, so the sum shows a failure of either call.
    ASSERT_EQ(send(client, "one") + send(client, "two"), 0u);
    EXPECT_EQ(receive(server, 3), "one");
    EXPECT_EQ(receive(server, 3), "two");
    // Closing the client is what lets the next receive return, with nothing in it.
    client.reset();
    EXPECT_EQ(receive(server, 1), "");
  }
}

/// Such endpoints frame messages that are framed below once more.
TEST_F(PassThroughTest, FlagsThatFrameMessagesWork) {
  add_address();
  const Started library;
  const Handle context = make_context();
  for (const uint32_t flags : {ZELK_FRAMED, ZELK_SHARED, ZELK_FRAMED | ZELK_AUTHENTICATED}) {
    SCOPED_TRACE(flags);
    const Pair pair(context, "zelk://:server", flags);
    // The lengths go 3, 12, 3, so bytes left over from one message, or a frame cut short, would
    // show up in the next.
    for (const std::string text : {"one", "a longer one", "two"}) {
      ASSERT_EQ(send(pair.client, text), 0u);
      ASSERT_EQ(receive(pair.server, text.size()), text);
      ASSERT_EQ(send(pair.server, text), 0u);
      ASSERT_EQ(receive(pair.client, text.size()), text);
    }
  }
}

TEST_F(PassThroughTest, NamesLeadToPlaces) {
  add_address();
  const std::string own = zelklibGetHostName();
  // A missing host becomes this one, at its own address. Letters are lowered, a numeric host is
  // its own place, and a place that was given stays as it is, with or without a port.
  const struct {
    std::string name, resolved;
  } rows[] = {
      {"zelk://:SVC", "zelk://" + own + ":svc#10.1.0.1"},
      {"zelk://" + own + ":svc", "zelk://" + own + ":svc#10.1.0.1"},
      {"zelkha://10.2.0.9:svc", "zelkha://10.2.0.9:svc#10.2.0.9"},
      {"zelk://X:Svc#10.3.0.1#5000", "zelk://x:svc#10.3.0.1#5000"},
      {"zelk://x:svc#10.3.0.1#5000", "zelk://x:svc#10.3.0.1#5000"},
      {"zelk://x:svc#10.3.0.1", "zelk://x:svc#10.3.0.1"},
      {"zelk://[fd00::1]:svc#10.3.0.1", "zelk://[fd00::1]:svc#10.3.0.1"},
  };
  {
    // This library has to end with the block, so that the one below starts with ZELK_HOST_NAME
    // already set.
    const Started library;
    const Handle context = make_context();
    for (const auto& row : rows) EXPECT_EQ(resolved(context, row.name), row.resolved);
    // An empty service stays empty, but a name without any host or service gets both. That service
    // differs from run to run, so only the length is checked.
    const std::string nameless = resolved(context, "zelk://x:#10.3.0.1"), other = resolved(context, "zelk");
    EXPECT_EQ(nameless, "zelk://x:#10.3.0.1");
    EXPECT_EQ(other.size(), ("zelk://" + own + ":0123-4567-89ab-cdef#10.1.0.1").size()) << other;
  }
  // Who gives this host a name of his own has all names lead here.
  set_env("ZELK_HOST_NAME", "Other");
  const Started library;
  const Handle context = make_context();
  EXPECT_EQ(resolved(context, "zelk://10.2.0.9:svc"), "zelk://10.2.0.9:svc#10.1.0.1");
  EXPECT_EQ(resolved(context, "zelk://:svc"), "zelk://other:svc#10.1.0.1");
}

TEST_F(PassThroughTest, HostMayGetItsAddressLater) {
  const Started library;
  const Handle context = make_context();
  uint64_t address = 0;
  // With no address on `eth1` there is no place to give the name. The failure must not be
  // remembered: the same library and context succeed below once the address is there.
  EXPECT_EQ(zelkAddressF(ZELK_HERE, context, &address, "zelk://:svc", 0), uint32_t(zelkretFail));
  add_address();
  EXPECT_EQ(place_in(resolved(context, "zelk://:svc")), "#10.1.0.1");
}

/// The cluster's networks stand in its profile, which the library itself has to fetch.
TEST_F(PassThroughTest, ProfileTellsTheNetwork) {
  add_address();
  const Started library;
  unset_env("RUVO_DEVELOPMENT_ENVIRONMENT");
  // The home and its wallets come before the daemon, because the daemon's reply is a profile
  // signed by that home.
  ProfileHome home;
  home.add_wallets();
  const ProfileDaemon daemon(ProfileDaemon::reply(
      CLSKIVEOM_OK, home.signed_profile(
                        "<kp:Network-Profile><kp:HostNetwork id=\"gen\" HostName=\"*\"><kp:Network id=\"n1\" "
                        "IP=\"10.1.0.0\" Adapter=\"eth1\" Use=\"cluster_interconnect\"/>"
                        "</kp:HostNetwork></kp:Network-Profile>")));
  EXPECT_EQ(place_in(resolved(make_context(), "zelk://:svc")), "#10.1.0.1");
}

#ifndef __SANITIZE_THREAD__  // which lets no process that was forked beside threads have any of its own
TEST_F(PassThroughTest, ForkedProcessWaitsForNoThreadThatAsksForTheNetwork) {
  add_address();
  const Started library;
  unset_env("RUVO_DEVELOPMENT_ENVIRONMENT");
  ProfileHome home;
  home.add_wallets();
  // Declared ahead of the daemon, whose handler uses both, so that they outlive it. `is_asked`
  // tells that the request has arrived; `is_over` holds it there.
  std::latch is_asked(1), is_over(1);
  const ProfileDaemon daemon([&](clskiveocx*, uint64_t) {
    is_asked.count_down();
    is_over.wait();
  });
  // Stays inside the library until `is_over` opens. The daemon then ends the call without a
  // profile, hence the expected failure.
  const std::jthread asker([] {
    uint64_t address = 0;
    EXPECT_EQ(zelkAddressF(ZELK_HERE, make_context(), &address, "zelk://:svc", 0), uint32_t(zelkretFail));
  });
  // Forking before the request has arrived would miss the case: the other thread must be in the
  // middle of asking.
  is_asked.wait();
  Child child([] {
    ::alarm(60);
    // The child takes its network from the environment, so it needs no answer from the daemon,
    // which is still held up. If it waited for the parent's thread, which does not exist in the
    // child, the alarm would end it and its exit status would not be 0.
    set_env("RUVO_DEVELOPMENT_ENVIRONMENT", "True");
    EXPECT_EQ(place_in(resolved(make_context(), "zelk://:svc")), "#10.1.0.1");
    // Expectations that fail in the child are unknown to the parent, so they travel in the exit
    // status.
    return int(HasFailure());
  });
  EXPECT_EQ(child.wait(), 0);
  // Comes after the child has ended; opened earlier, the request could finish before the child had
  // been tested. Without it the asking thread could not be joined.
  is_over.count_down();
}
#endif

/// What has failed once for want of memory works the next time.
TEST_F(PassThroughTest, NamesStayWholeWithoutMemory) {
  add_address();
  const auto scenario = [] {
    // Covers the setup and, once renewed, the final check, so that the shortage strikes just the
    // two calls in between.
    std::optional<EnoughMemory> enough(std::in_place);
    const Started library;
    const Handle context = make_context();
    enough.reset();
    // A first failure must be due to memory, and the second try must then succeed on the same
    // handles.
    const auto at_last = [](const auto& call) {
      if (call() == zelkretSuccess) return;
      EXPECT_TRUE(was_short_of_memory());
      EXPECT_EQ(call(), 0u);
    };
    Handle address;
    at_last(
        [&] { return zelkAddressF(ZELK_HERE, context, address.place(), "zelk://x:svc#127.0.0.1#5000", 0); });
    at_last([&] { return zelkResolveF(ZELK_HERE, address, 0); });
    enough.emplace();
    EXPECT_EQ(text_of(address, "name"), "zelk://x:svc#127.0.0.1#5000");
  };
  run_short_of_memory(scenario, MayEnd::never, 1, false);
}

TEST(PassThrough, SettingsOfTheLayerAreIgnored) {
  const Started library;
  const Handle context = make_context();
  set_number(context, "haHoldTime", 5);
  EXPECT_EQ(zelkSetAttributeStringF(ZELK_HERE, context, "haName", "x", 1, 0), 0u);
  EXPECT_EQ(text_of(context, "haName"), "");
  // Starts at 1 so that the 0 expected below has to be written by the call; the 5 set above must
  // not come back.
  uint32_t time = 1;
  EXPECT_EQ(zelkGetAttributeNativeF(ZELK_HERE, context, "haHoldTime", &time, sizeof time, nullptr, 0), 0u);
  EXPECT_EQ(time, 0u);
}

}  // namespace
}  // namespace qvx::zelk
