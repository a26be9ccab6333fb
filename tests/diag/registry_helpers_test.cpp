/*
 * Checks the copying of registry keys, the lookup of the owners of the software and the wait for
 * the cluster's registry. The fixture opens a local and a cluster handle for the calls under test,
 * while two KeyStore objects write and read the same registries directly, so that a result is
 * judged by other means than the call that made it. The service has to run as well, because
 * failures are explained in its log, where logged() looks for them.
 */
#include <unistd.h>

#include <cstdlib>

#include "diag/service_fixture.h"
#include "platform/accounts.h"
#include "platform/registry/key_store.h"
#include "qvx/clso.h"

namespace qvx {
namespace {

/// Lets the registries lie in a test's own directory.
struct StateDir {
  explicit StateDir(const TempDir& dir) { ::setenv("QVX_STATE_DIR", dir.path().c_str(), 1); }
};

class RegistryHelpersTest : public ServiceTest {
 protected:
  void SetUp() override {
    start();
    ASSERT_EQ(0u, qvx_registry_open(0x30000, &local_, nullptr, 0));
    ASSERT_EQ(0u, qvx_registry_open(3, &cluster_, nullptr, 0));
  }
  ~RegistryHelpersTest() override {
    qvx_registry_close(local_);
    qvx_registry_close(cluster_);
  }

  uint32_t copy(uint32_t flags, const char* to = "VOREL.copy") {
    // The context is the fixture only because some pointer is needed: with null the call answers
    // 2.
    return clso_copykey(this, local_, cluster_, "VOREL.tree", to, flags);
  }

  bool logged(const std::string& line) const {
    // The service is still running when the file is read, so lines it holds back have to be
    // written out first.
    clsdfflush(1);
    return read_file(file("test.log")).find(line) != std::string::npos;
  }

  // Must stay above the key stores: members are built in the order of their declaration, and the
  // variable has to be set before from_ and to_ are made. dir_ belongs to the base class and is
  // ready by then.
  const StateDir state_{dir_};
  qvx_registry* local_ = nullptr;
  qvx_registry* cluster_ = nullptr;
  const KeyStore from_{0x30000};
  const KeyStore to_{3};
};

TEST_F(RegistryHelpersTest, CopiesAKeyOrItsTree) {
  from_.set("VOREL.tree", KeyValue::text("root"));
  // Others get no rights to this key, which lets the copies be told apart: the plain one keeps the
  // 0, the one without rights ends up with kRead.
  from_.create("VOREL.tree.a", KeyValue::number(1), {63, 0, 0, "", ""});
  from_.create("VOREL.tree.a.b", {KeyType::wide_number, "12345678"});

  EXPECT_EQ(0u, copy(0, "VOREL.one"));
  EXPECT_EQ(KeyValue::text("root"), to_.read("VOREL.one"));
  EXPECT_TRUE(to_.subkeys("VOREL.one")->empty());

  EXPECT_EQ(0u, copy(CLSO_COPY_SUBKEYS));
  EXPECT_EQ(KeyValue::number(1), to_.read("VOREL.copy.a"));
  EXPECT_EQ(from_.read("VOREL.tree.a.b"), to_.read("VOREL.copy.a.b"));
  EXPECT_EQ(0u, to_.rights("VOREL.copy.a").other);

  EXPECT_EQ(0u, copy(CLSO_COPY_SUBKEYS | CLSO_COPY_WITHOUT_VALUES | CLSO_COPY_WITHOUT_RIGHTS, "VOREL.bare"));
  EXPECT_EQ(KeyValue(), to_.read("VOREL.bare.a"));
  EXPECT_EQ(KeyRights::kRead, to_.rights("VOREL.bare.a").other);
  // Compared as a whole, so that a key left over from the work of a copy would be noticed.
  EXPECT_EQ((std::vector<std::string>{"bare", "copy", "one"}), to_.subkeys("VOREL"));
}

TEST_F(RegistryHelpersTest, FailedCopyLeavesTheDestinationWhole) {
  from_.set("VOREL.tree.good", KeyValue::text("new"));
  to_.set("VOREL.copy.old", KeyValue::text("old"));
  // The destination has a subkey already, which is refused with 5 unless CLSO_COPY_REPLACE is
  // given.
  EXPECT_EQ(5u, copy(CLSO_COPY_SUBKEYS));
  // A type that the copy cannot handle. It ends with 3, and the old key must outlive the attempt
  // although it was to be replaced.
  from_.set("VOREL.tree.odd", {KeyType(4), "?"});
  EXPECT_EQ(3u, copy(CLSO_COPY_SUBKEYS | CLSO_COPY_REPLACE));
  EXPECT_TRUE(logged("[ERR] Unhandled datatype"));
  EXPECT_EQ(KeyValue::text("old"), to_.read("VOREL.copy.old"));

  from_.remove("VOREL.tree.odd");
  EXPECT_EQ(0u, copy(CLSO_COPY_SUBKEYS | CLSO_COPY_REPLACE));
  EXPECT_EQ(std::vector<std::string>{"good"}, to_.subkeys("VOREL.copy"));
}

TEST_F(RegistryHelpersTest, RefusesWhatCannotBeCopied) {
  from_.set("VOREL.tree", {});
  // Code 2 stands for arguments that are refused, such as this flag, a name of one part, the same
  // registry on both sides or no context. Code 6 stands for a key that is not there, be it the
  // source or the parent of the destination.
  EXPECT_EQ(2u, copy(16));
  EXPECT_EQ(2u, copy(0, "top"));
  EXPECT_EQ(6u, copy(0, "VOREL.missing.copy"));
  EXPECT_EQ(2u, clso_copykey(this, local_, local_, "VOREL.tree", "VOREL.copy", 0));
  EXPECT_EQ(2u, clso_copykey(nullptr, local_, cluster_, "VOREL.tree", "VOREL.copy", 0));
  EXPECT_EQ(2u, clso_copykey(this, local_, cluster_, "VOREL", "VOREL.copy", 0));
  EXPECT_EQ(6u, clso_copykey(this, local_, cluster_, "VOREL.none", "VOREL.copy", 0));
  EXPECT_TRUE(logged("[ERR] open_key() for src_keyname [VOREL.none] failed"));

  qvx_registry* machine = nullptr;
  ASSERT_EQ(0u, qvx_registry_open(0x10000, &machine, nullptr, 0));
  EXPECT_EQ(2u, clso_copykey(this, local_, machine, "VOREL.tree", "VOREL.copy", 0));
  EXPECT_TRUE(logged("[ERR] invalid dst_bootlevel [1]"));
  qvx_registry_close(machine);
}

TEST_F(RegistryHelpersTest, OwnersOfTheStack) {
  char user[64] = "";
  uint32_t length = sizeof user;
  EXPECT_EQ(0u, clso_get_ruvo_user(local_, user, &length, "current"));
  EXPECT_STREQ("current", user);
  // The name has 7 characters and needs an eighth for the final zero, so this buffer is one too
  // small.
  length = 7;
  EXPECT_EQ(7u, clso_get_ruvo_user(local_, user, &length, "current"));
  EXPECT_EQ(7u, length);

  // The test creates the key itself, so its owner is the effective user. Given no name to use, the
  // call has to find that owner.
  const std::string me = user_name(::geteuid());
  from_.set("SYSTEM.QRUVOD", {});
  length = sizeof user;
  EXPECT_EQ(0u, clso_get_ruvo_user(local_, user, &length, nullptr));
  EXPECT_EQ(me, user);
  EXPECT_EQ(2u, clso_get_ruvo_user(cluster_, user, &length, nullptr));

  char group[64] = "";
  uint32_t group_length = sizeof group;
  EXPECT_EQ(6u, clso_get_vorel_user(local_, user, &length, group, &group_length));
  EXPECT_TRUE(logged("[ERR] Failure opening DATABASE.DATABASES key retval [4]"));
  EXPECT_TRUE(logged("[ERR] errorbuf: [no such key], error: 4"));
  from_.set("DATABASE.DATABASES", {});
  length = sizeof user;
  EXPECT_EQ(0u, clso_get_vorel_user(local_, user, &length, group, &group_length));
  EXPECT_EQ(me, user);
  EXPECT_EQ(from_.rights("DATABASE.DATABASES").owner_group, group);
}

TEST_F(RegistryHelpersTest, WaitsForTheClustersRegistry) {
  uint32_t result = 99;
  // A first argument of 0 is refused at once and leaves the result at its 99.
  EXPECT_EQ(1, clso_wait_for_pegra(0, &result));
  EXPECT_EQ(99u, result);
  EXPECT_EQ(0, clso_wait_for_pegra(1, &result));
  EXPECT_EQ(0u, result);

  // While this file exists the call itself succeeds, but the result is 47. Once the whole
  // directory is gone, the call fails too, with 32 as the result.
  write_file(file("registry/cluster/.importing"), "");
  EXPECT_EQ(0, clso_wait_for_pegra(1, &result));
  EXPECT_EQ(47u, result);
  std::filesystem::remove_all(file("registry/cluster"));
  EXPECT_EQ(1, clso_wait_for_pegra(1, &result));
  EXPECT_EQ(32u, result);
}

}  // namespace
}  // namespace qvx
