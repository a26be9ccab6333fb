#include <gtest/gtest.h>
#include <sys/resource.h>
#include <unistd.h>

#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <memory>
#include <thread>

#include "css/core/context.h"
#include "css/daemon/calls.h"
#include "css/scripted_peer.h"
#include "platform/registry/key_store.h"
#include "platform/thread_id.h"
#include "qvx/clssgs_data.h"
#include "qvx/skgxn.h"
#include "support/fork_at_work.h"
#include "support/temp_dir.h"

namespace qvx::css {
namespace {

// A cluster manager whose contexts count how often they were ended.
constexpr const char* kSource = R"(
  #include <stdint.h>
  #include <stdio.h>
  #include <string.h>
  int CMGetVersionInfo(const uint32_t* wanted, uint32_t* own, char* text, size_t size, void* last) {
    own[0] = MAJOR;
    own[1] = 7;
    snprintf(text, size, "%s", "test");
    return wanted[0] == 2;
  }
  uint32_t CMGetDataTypeSize(void* error, uint32_t type) { return 8 * (type + 1); }
  int32_t CMGetAttributeValue(void* error, uint32_t attribute) { return attribute == 1 ? LIMIT : 3; }
  static int (**print)(void*, const char*, ...);
  static void* print_argument;
  int CMInitContext(void* error, int* context, void* functions, void* argument) {
    print = functions;
    print_argument = argument;
    return *context = READY;
  }
  int CMDeleteContext(void* error, int* context) {
    if (print) (*print)(print_argument, "ended");
    return ++*context;
  }
  int CMTrace(void* error, int* context, uint32_t level) { return level == 3; }
  int CMGetNodeName(void* error, void* context, uint32_t node, char* name, uint32_t size, uint64_t* length) {
    *length = snprintf(name, size, "n%u", node);
    return 1;
  }
  uint32_t CMGroupGetStatus(void* error, void* member, uint8_t* map, uint32_t limit) {
    for (int i = 0; i < LIMIT / 8; i += 64) map[i] = 5;
    return limit / 10;
  }
  int CMGroupExit(int* error) {  // refuses the second time
    static int count = 0;
    *error = 9;
    return ++count != 2;
  }
  int CMGetMemberPrivateInfo(int* error, void* member, uint32_t number, char* data, uint32_t size,
                             uint64_t* length) {
    *error = 6;
    *length = 4;
    return size >= 4 && memcpy(data, "data", 4) != 0;
  }
  #define OTHER(name) int name(void) { return 1; }
  OTHER(CMGetNodeNum) OTHER(CMGetNodeList) OTHER(CMGetPgrpList) OTHER(CMGroupJoin)
  OTHER(CMGroupRegister) OTHER(CMGroupDeregister) OTHER(LAST)
)";

class VendorTest : public testing::Test {
 protected:
  /// Makes a library and has the machine's registry name it.
  void install(const std::string& options = "-DMAJOR=2 -DREADY=1 -DLAST=CMGetMemberPublicInfo") {
    const std::string library = folder_.file("manager.so"), source = folder_.file("manager.c");
    write_file(source, kSource);
    const std::string command = "cc -w -shared -fPIC -DLIMIT=" + std::to_string(member_limit_) + " " +
                                options + " -o " + library + " " + source;
    ASSERT_EQ(std::system(command.c_str()), 0);
    KeyStore::machine().set("SOFTWARE\\QUARVEX\\OSD7k\\CMDLL", KeyValue::text(library));
  }

  const TempDir folder_;
  slosError error_{};
  int context_ = 0;  ///< of the cluster manager
  uint32_t member_limit_ = 20;
};

void expect_absent() {
  for (int i = 0; i < 2; ++i) {
    slosError error{};
    EXPECT_EQ(skgxnqtsz(&error, 1, nullptr, nullptr), 0u);
    EXPECT_EQ(error.category, SKGXN_NOT_THERE);
    EXPECT_STREQ(error.operation, "skgxnqtsz");
  }
}

TEST_F(VendorTest, DoesWithoutWhenNoneIsNamed) {
  expect_absent();
  install();  // it doesn't look again
  expect_absent();
  EXPECT_EQ(skgxnpstat(&error_, nullptr, nullptr, 0, nullptr, nullptr), 0u);
  EXPECT_STREQ(error_.operation, "skgxnpstat");
  EXPECT_EQ(skgxnqgrp(&error_, nullptr, "group", nullptr, nullptr, nullptr), 0);
  EXPECT_STREQ(error_.operation, "skgxnqgrp");
}

TEST_F(VendorTest, RefusesOneThatLacksARoutine) {
  install("-DMAJOR=2 -DREADY=1 -DLAST=CMOther");
  expect_absent();
}

TEST_F(VendorTest, RefusesAnotherVersion) {
  install("-DMAJOR=3 -DREADY=1 -DLAST=CMGetMemberPublicInfo");
  expect_absent();
}

TEST_F(VendorTest, IsLookedForAgainWhenDescriptorsWereShort) {
  install();
  rlimit limit;
  ::getrlimit(RLIMIT_NOFILE, &limit);
  const int first_free = ::dup(0);
  ::close(first_free);
  rlim_t free = 0;
  for (int found = 0; !found; ++free) {
    ASSERT_LT(free, 20u);
    const rlimit few = {rlim_t(first_free) + free, limit.rlim_max};
    ::setrlimit(RLIMIT_NOFILE, &few);
    found = skgxnload();
    ::setrlimit(RLIMIT_NOFILE, &limit);
  }
  EXPECT_GT(free, 1u);
}

TEST_F(VendorTest, IsLookedForAgainWhenItCouldNotBeLoaded) {
  install();
  const std::string library = folder_.file("manager.so"), away = folder_.file("away.so");
  std::filesystem::rename(library, away);
  EXPECT_EQ(skgxnload(), 0);
  std::filesystem::rename(away, library);
  EXPECT_EQ(skgxnload(), 1);
}

TEST_F(VendorTest, HandsCallsOn) {
  install();
  EXPECT_EQ(skgxnqat(&error_, nullptr, 2, nullptr, nullptr), 0);  // nothing has loaded it yet
  EXPECT_EQ(error_.category, SKGXN_NOT_THERE);
  EXPECT_EQ(skgxnload(), 1);
  EXPECT_EQ(skgxnqat(&error_, nullptr, 2, nullptr, nullptr), 20);
  EXPECT_EQ(skgxnqtsz(&error_, 2, nullptr, nullptr), 16u);
  uint32_t node = 0;
  EXPECT_EQ(skgxnqanum(&error_, nullptr, "N2", &node), 1);
  EXPECT_EQ(node, 2u);
  EXPECT_EQ(skgxnqanum(&error_, nullptr, "n20", &node), 0);
  EXPECT_EQ(error_.category, 7);
  uint8_t map = 0;
  uint8_t* const maps[] = {&map};
  const std::pair<uint32_t, uint32_t> statuses[] = {{0, 0}, {1, 1}, {2, 2}, {3, 4}, {4, 8}, {5, 16}, {7, 7}};
  for (const auto& [theirs, ours] : statuses) {
    EXPECT_EQ(skgxnpstat(&error_, nullptr, maps, theirs, nullptr, nullptr), ours);
  }
  EXPECT_EQ(map, 5);
}

TEST_F(VendorTest, ServesForkedProcesses) {
  install();
  expect_children_can([] {
    slosError error{};
    int context = 0;
    EXPECT_EQ(skgxnload(), 1);
    EXPECT_EQ(skgxncin(&error, &context, nullptr, nullptr, nullptr, nullptr), 1);
    EXPECT_EQ(skgxncdel(&error, &context, nullptr, nullptr), 2);
  });
}

TEST_F(VendorTest, EndsContextsForTheirMakerOnly) {
  install();
  ASSERT_EQ(skgxnload(), 1);
  const auto make = [&] { EXPECT_EQ(skgxncin(&error_, &context_, nullptr, nullptr, nullptr, nullptr), 1); };
  make();
  std::jthread([&] { EXPECT_EQ(skgxncdel(&error_, &context_, nullptr, nullptr), 1); }).join();
  EXPECT_EQ(context_, 1);
  EXPECT_EQ(skgxncdel(&error_, &context_, nullptr, nullptr), 2);
  EXPECT_EQ(skgxncdel(&error_, &context_, nullptr, nullptr), 1);
  make();
  skgxnthread(uint32_t(thread_id()));
  skgxnthread(uint32_t(thread_id()));
  EXPECT_EQ(context_, 2);
}

int count_line(void* count, const char*, ...) { return ++*static_cast<int*>(count); }

/// The cluster manager goes on using what it was given until the maker's thread ends.
TEST_F(VendorTest, OutlivesItsEndInAnotherThread) {
  install();
  ASSERT_TRUE(Vendor::is_there());
  clsssfunctions functions{};
  functions.print = count_line;
  int count = 0;
  alignas(Vendor) char place[sizeof(Vendor)];
  Vendor* const vendor = new (place) Vendor(&error_, functions, &count);
  const std::unique_ptr<char[]> context(static_cast<char*>(vendor->context()));  // nobody else frees it
  std::jthread([&] { vendor->~Vendor(); }).join();
  std::memset(place, 0, sizeof place);
  EXPECT_EQ(count, 0);
  skgxnthread(uint32_t(thread_id()));
  EXPECT_EQ(count, 1);
}

TEST_F(VendorTest, ServesContexts) {
  install();
  ScriptedPeer daemon;
  daemon.set_running(false);
  const TestContext context(CLSSS_VENDOR_ONLY);
  const Vendor& vendor = *look_up<Context>(context)->global->vendor();
  EXPECT_EQ(vendor.member_limit, 20u);
  EXPECT_EQ(vendor.member_context_size, 16u);
  EXPECT_EQ(clssstrace(&error_, context, 1, 3 << 16), 0u);
  EXPECT_EQ(clssstrace(nullptr, context, 1, 4 << 16), uint32_t(CLSSRET_VENDOR));
}

TEST_F(VendorTest, MayRefuseAContextWithoutAnErrorRecord) {
  install("-DMAJOR=2 -DREADY=0 -DLAST=CMGetMemberPublicInfo");
  const ScriptedPeer daemon;
  const clsssinitrec record = own_record();
  clsssctx* context = nullptr;
  EXPECT_EQ(clsssinit(nullptr, &context, nullptr, &record, CLSSS_VENDOR_ONLY), uint32_t(CLSSRET_VENDOR));
}

/// Also when its maps are larger than those of the daemon.
TEST_F(VendorTest, KeepsGroups) {
  member_limit_ = 1000;
  install();
  ScriptedPeer daemon;
  daemon.set_running(false);
  const TestContext context(CLSSS_VENDOR_ONLY);
  const auto join = [&](const std::string& name, clssgsgrp** group) {
    uint32_t member = 3, size = 0;
    return clssgsreg(&error_, context, group, name.c_str(), &member, nullptr, 0, nullptr, 0, &size, 0);
  };
  clssgsgrp* group = nullptr;
  EXPECT_EQ(join(std::string(18, 'n'), &group), uint32_t(CLSSRET_NAMELEN));
  ASSERT_EQ(join(std::string(17, 'n'), &group), 0u);
  uint32_t master = 7, event = 7;
  EXPECT_EQ(clssgsmaster(nullptr, group, &master), uint32_t(CLSSRET_NOSTATUS));
  uint8_t buffer[64] = {}, *map = buffer;
  clssgsstatus status;
  EXPECT_EQ(clssgsgrpstat(&error_, &event, group, &map, 0, nullptr, nullptr, 0, &status), 0u);
  EXPECT_EQ(event, 0u);
  EXPECT_EQ(status.members, 2u);
  EXPECT_EQ(buffer[0], 5);
  EXPECT_EQ(clssgsmaster(nullptr, group, &master), 0u);
  EXPECT_EQ(master, 0u);
  char data[5] = "";
  uint64_t length = 0;
  EXPECT_EQ(clssgspridata(nullptr, group, 3, nullptr, sizeof data, &length), uint32_t(CLSSRET_TOOSMALL));
  EXPECT_EQ(length, 4u);
  EXPECT_EQ(clssgspridata(nullptr, group, 3, data, sizeof data, &length), 0u);
  EXPECT_STREQ(data, "data");
  EXPECT_EQ(clssgspost(group), uint32_t(CLSSRET_BADARG));
  EXPECT_EQ(clssgsmbrkill(group, &map, 3, 0), uint32_t(CLSSRET_NOACCESS));
  EXPECT_EQ(clssgsdereg(&error_, group), 0u);

  // Another thread may leave while this one waits.
  ASSERT_EQ(join("n", &group), 0u);
  const auto leave = [](void* waiting, uint32_t) {
    slosError error{};
    EXPECT_EQ(clssgsdereg(&error, static_cast<clssgsgrp*>(waiting)), uint32_t(CLSSRET_VENDOR));
    EXPECT_EQ(error.category, 9);
  };
  EXPECT_EQ(clssgsgrpstat(&error_, &event, group, &map, CLSSGS_NO_LIMIT, leave, group, 0, &status),
            uint32_t(CLSSRET_BADARG));
}

}  // namespace
}  // namespace qvx::css
