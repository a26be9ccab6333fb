#include <fcntl.h>
#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>

#include "platform/key_store.h"
#include "support/child.h"
#include "support/temp_dir.h"

namespace qvx {
namespace {

class KeyStoreRightsTest : public testing::Test {
 protected:
  KeyStoreRightsTest() { ::setenv("QVX_STATE_DIR", dir_.path().c_str(), 1); }
  void SetUp() override {
    if (::geteuid() != 0) GTEST_SKIP() << "only root can become another user";
  }

  /// What a stranger is told who does this.
  template <class Call>
  static int as_stranger(Call call) {
    return Child(
               [&] {
                 try {
                   call(KeyStore(3));
                   return 0;
                 } catch (const KeyStoreError& error) {
                   return int(error.code());
                 }
               },
               "nobody")
        .wait();
  }

  TempDir dir_;
};

TEST_F(KeyStoreRightsTest, StrangersGetWhatTheKeySays) {
  const KeyStore store(3);
  const struct {
    uint32_t other;
    int read, write, create;
  } cases[] = {{0, 5, 5, 5}, {3, 0, 5, 5}, {52, 0, 0, 0}};
  for (const auto& [other, read, write, create] : cases) {
    const std::string key = "VOREL.k" + std::to_string(other);
    ASSERT_TRUE(store.create(key, KeyValue::text("x"), {63, 0, other, "", ""}));
    EXPECT_EQ(read, as_stranger([&](const KeyStore& mine) { mine.read(key); })) << other;
    EXPECT_EQ(read, as_stranger([&](const KeyStore& mine) { mine.subkeys(key); })) << other;
    EXPECT_EQ(write, as_stranger([&](const KeyStore& mine) { mine.write(key, {}); })) << other;
    EXPECT_EQ(create, as_stranger([&](const KeyStore& mine) { mine.create(key + ".sub", {}); })) << other;
    EXPECT_EQ(5, as_stranger([&](const KeyStore& mine) { mine.remove(key); })) << other;
    EXPECT_EQ(5, as_stranger([&](const KeyStore& mine) { mine.set_rights(key, {63, 63, 63, "", ""}); }));
  }
}

TEST_F(KeyStoreRightsTest, WhoMayCreateSubkeysCannotRemoveThoseOfOthers) {
  const KeyStore store(3);
  store.create("VOREL.open", {}, {63, 52, 52, "", ""});
  store.create("VOREL.open.mine", {}, {63, 3, 3, "", ""});
  EXPECT_EQ(5, as_stranger([](const KeyStore& other) { other.remove("VOREL.open.mine"); }));
  EXPECT_EQ(0, as_stranger([](const KeyStore& other) {
              other.create("VOREL.open.theirs", {});
              other.remove("VOREL.open.theirs");
            }));
  EXPECT_TRUE(store.contains("VOREL.open.mine"));
}

TEST_F(KeyStoreRightsTest, ABackupIsWholeOrNotThere) {
  KeyStore(3).create("VOREL.secret", {}, {63, 0, 0, "", ""});
  const std::string open_folder = dir_.file("open");
  std::filesystem::create_directory(open_folder);
  std::filesystem::permissions(open_folder, std::filesystem::perms::all);
  EXPECT_EQ(5, as_stranger([&](const KeyStore& store) { store.back_up(open_folder + "/copy"); }));
  EXPECT_TRUE(std::filesystem::is_empty(open_folder));
}

TEST_F(KeyStoreRightsTest, ReadersCannotHoldUpWriters) {
  const KeyStore store(3);
  store.create("VOREL.seen", {}, {63, 3, 3, "", ""});
  EXPECT_EQ(0, Child(
                   [&] {
                     const std::string lock = dir_.file("registry/cluster/VOREL/seen/.lock");
                     return ::open(lock.c_str(), O_RDONLY) < 0 && ::open(lock.c_str(), O_WRONLY) < 0 ? 0 : 1;
                   },
                   "nobody")
                   .wait());
}

TEST_F(KeyStoreRightsTest, RecordsComeBackAndEmptyOnesAreTheParents) {
  const KeyStore store(3);
  const KeyRights record{63, 3, 0, "nobody", "daemon"};
  store.create("VOREL.a", {}, record);
  EXPECT_EQ(record, store.rights("VOREL.a"));
  EXPECT_EQ(record, store.rights_when_created("VOREL.a.b"));
  EXPECT_TRUE(store.create("VOREL.a.b", {}));
  EXPECT_EQ(record, store.rights("VOREL.a.b"));
  store.set_rights("VOREL.a.b", {63, 0, 0, "root", "root"});
  EXPECT_EQ((KeyRights{63, 0, 0, "root", "root"}), store.rights("VOREL.a.b"));
  EXPECT_EQ(0, as_stranger([](const KeyStore& owner) { owner.write("VOREL.a", KeyValue::text("x")); }));

  const KeyRights nameless{63, 3, 0, "54321", "54321"};
  store.create("VOREL.n", {}, nameless);
  store.create("VOREL.n.b", {});
  EXPECT_EQ(nameless, store.rights("VOREL.n.b"));

  try {
    store.create("VOREL.c", {}, {63, 3, 3, "no such user", ""});
    ADD_FAILURE() << "an unknown owner was accepted";
  } catch (const KeyStoreError& error) {
    EXPECT_EQ(KeyTrouble::bad_argument, error.trouble());
  }
  EXPECT_FALSE(store.contains("VOREL.c"));
}

}  // namespace
}  // namespace qvx
