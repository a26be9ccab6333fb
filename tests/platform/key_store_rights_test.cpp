/*
 * Checks who may do what with the keys of a store, and that other accounts can neither see secrets
 * nor hold up or mislead those who use it. Root sets up the keys, and as_stranger() then opens the
 * same store in a child process under another account and turns the outcome into an exit code.
 * Later tests let strangers fill the folder that changes are prepared in, or mount file systems of
 * their own over keys. Inotify watches and counted system calls show how much of that is looked
 * at.
 */
#include <fcntl.h>
#include <gtest/gtest.h>
#include <pwd.h>
#include <sys/inotify.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>

#include <cstdlib>
#include <filesystem>

#include "platform/registry/key_store.h"
#include "platform/state_dir.h"
#include "support/child.h"
#include "support/kill_at_call.h"
#include "support/strangers_mount.h"
#include "support/temp_dir.h"
#include "support/work_folders.h"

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
  static int as_stranger(Call call, const char* name = "nobody") {
    // The exit code is 0, or the code of the KeyStoreError that the call or the opening itself
    // threw. Any other end, such as by the alarm, is not turned into one of these codes.
    return Child(
               [&] {
                 ::alarm(60);
                 try {
                   call(KeyStore(3));
                   return 0;
                 } catch (const KeyStoreError& error) {
                   return int(error.code());
                 }
               },
               name)
        .wait();
  }

  /// The folders of changes that everybody may add to.
  std::string shared_folder() const { return dir_.file("registry/cluster/.work/"); }

  TempDir dir_;
};

TEST_F(KeyStoreRightsTest, StrangersReadWhatWasMadeWithAnyUmask) {
  ::umask(077);
  for (const bool had_sockets : {false, true}) {
    ::setenv("QVX_STATE_DIR", dir_.file(had_sockets ? "a" : "b").c_str(), 1);
    // In one round the state folder is made for the sockets first, in the other the store makes
    // it, and strangers must get through either.
    if (had_sockets) state_folder("sockets");
    KeyStore(3).create("VOREL.key", {}, {63, 0, 3, "", ""});
    EXPECT_EQ(0, as_stranger([](const KeyStore& store) { store.read("VOREL.key"); })) << had_sockets;
  }
}

TEST_F(KeyStoreRightsTest, StrangersGetWhatTheKeySays) {
  const KeyStore store(3);
  // The exit codes wanted for each value of `other`: 0 gives 5 for everything, 3 allows reading
  // and listing, and 52 also writing and creating subkeys. Removing gives 5 in all three cases.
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
  }
}

TEST_F(KeyStoreRightsTest, WhoMayCreateSubkeysCannotRemoveThoseOfOthers) {
  const KeyStore store(3);
  // The numbers let others create subkeys here, while the subkey that root makes next gives them
  // less.
  store.create("VOREL.open", {}, {63, 52, 52, "", ""});
  store.create("VOREL.open.mine", {}, {63, 3, 3, "", ""});
  EXPECT_EQ(5, as_stranger([](const KeyStore& other) { other.remove("VOREL.open.mine"); }));
  // The same account may remove what it created itself, so the refusal above is due to the key's
  // owner and not to its parent.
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
  // Everybody may write here, so the refusal can only come from the key that can't be read.
  std::filesystem::permissions(open_folder, std::filesystem::perms::all);
  EXPECT_EQ(5, as_stranger([&](const KeyStore& store) { store.back_up(open_folder + "/copy"); }));
  EXPECT_TRUE(std::filesystem::is_empty(open_folder));
}

TEST_F(KeyStoreRightsTest, ABackupGivesNoValueTheRightsOfAnother) {
  const KeyStore store(3);
  store.create("VOREL.open", {}, {63, 52, 52, "", ""});
  // Makes the same key again and again, by turns secret with no rights for others and public with
  // some. A backup that took the value of one and the rights of the other would mix them up.
  Child other(
      [] {
        const KeyStore mine(3);
        for (;;) {
          mine.create("VOREL.open.key", KeyValue::text("secret"), {63, 0, 0, "", ""});
          mine.remove("VOREL.open.key");
          mine.create("VOREL.open.key", KeyValue::text("public"), {63, 3, 3, "", ""});
          mine.remove("VOREL.open.key");
        }
        return 0;
      },
      "nobody");
  for (int i = 0; i < 200; ++i) {
    const std::string copy = dir_.file("copy");
    EXPECT_EQ(std::vector<std::string>(), store.back_up(copy));
    const std::string value = copy + "/VOREL/open/key/.value";
    struct stat found;
    // The key may have been missing just when the backup came by.
    if (::stat(value.c_str(), &found) == 0) {
      // Both sides must agree: "secret" needs a mode without bits for group and others, "public"
      // one that has some. A secret in a file of mode 0644 would be true against false.
      EXPECT_EQ(read_file(value).find("secret") != std::string::npos, (found.st_mode & 077) == 0);
    }
    std::filesystem::remove_all(copy);
  }
}

TEST_F(KeyStoreRightsTest, RootUsesNoStoreThatOthersCanChange) {
  const std::string his = dir_.file("his");
  std::filesystem::create_directory(his);
  // The folder belongs to somebody else, who could exchange its contents at any time while root
  // uses them.
  ASSERT_EQ(::chown(his.c_str(), ::getpwnam("nobody")->pw_uid, 0), 0);
  ::setenv("QVX_STATE_DIR", his.c_str(), 1);
  try {
    KeyStore{3};
    ADD_FAILURE() << "it was opened";
  } catch (const KeyStoreError& error) {
    EXPECT_EQ(KeyTrouble::no_home, error.trouble());
    EXPECT_NE(std::string(error.what()).find(his), std::string::npos) << error.what();
  }
  // The owner himself can use the store that root refuses.
  EXPECT_EQ(0, as_stranger([](const KeyStore& mine) { mine.set("VOREL.key", {}); }));
}

TEST_F(KeyStoreRightsTest, ReadersCannotHoldUpWriters) {
  const KeyStore store(3);
  store.create("VOREL.seen", {}, {63, 3, 3, "", ""});
  EXPECT_EQ(0, Child(
                   [&] {
                     const std::string lock = dir_.file("registry/cluster/VOREL/seen/.lock");
                     // Taking a lock needs a descriptor, so whoever can't open the file can't keep
                     // a writer waiting. The child returns 0 only if both ways are refused.
                     return ::open(lock.c_str(), O_RDONLY) < 0 && ::open(lock.c_str(), O_WRONLY) < 0 ? 0 : 1;
                   },
                   "nobody")
                   .wait());
}

TEST_F(KeyStoreRightsTest, WhatStrangersPutAmongTheChangesIsNotLookedAt) {
  const KeyStore store(3);
  store.set("VOREL.a", KeyValue::number(1));
  ASSERT_EQ(0, as_stranger([&](const KeyStore&) {
              for (const char* const name : {"0", "1", "0123456789abcdef"}) {
                std::filesystem::create_directory(shared_folder() + name);
              }
            }));
  const UniqueFd watch(::inotify_init1(IN_CLOEXEC | IN_NONBLOCK));
  // A watch on a folder reports when the folder itself or something directly in it is opened. It
  // starts after the store was opened and the strangers' folders were made, so what it sees comes
  // from the changes below.
  ASSERT_GE(::inotify_add_watch(watch.get(), shared_folder().c_str(), IN_OPEN | IN_ACCESS), 0);
  KeyStore(3).write("VOREL.a", KeyValue::number(2));
  store.create("VOREL.b", {});
  store.remove("VOREL.b");
  char events[1000];
  // The descriptor doesn't block, so a failing read means that there were no events.
  EXPECT_LT(::read(watch.get(), events, sizeof events), 0) << "a folder was opened";
}

TEST_F(KeyStoreRightsTest, NobodyGetsInTheWayOfWhoMadeAStore) {
  KeyStore::machine();
  const std::string shared = dir_.file("registry/machine/.work/");
  // Folders of changes are named after the user's number, and 0 is that of root, so a stranger
  // holds the name that root would use.
  ASSERT_EQ(0, as_stranger([&](const KeyStore&) { std::filesystem::create_directory(shared + "0"); }));
  const UniqueFd watch(::inotify_init1(IN_CLOEXEC | IN_NONBLOCK));
  ASSERT_GE(::inotify_add_watch(watch.get(), shared.c_str(), IN_OPEN | IN_ACCESS), 0);
  KeyStore::machine();
  char events[1000];
  EXPECT_LT(::read(watch.get(), events, sizeof events), 0) << "a folder was opened";
}

TEST_F(KeyStoreRightsTest, AFolderThatStrangersFillIsNotLookedThroughWithoutEnd) {
  const KeyStore store(3);
  const uid_t daemon = ::getpwnam("daemon")->pw_uid;
  constexpr uint32_t kLinks = 5000;
  ASSERT_EQ(0, as_stranger([&](const KeyStore&) {
              // Takes the name that daemon's own folder would have, so daemon has to look for
              // another.
              std::filesystem::create_directory(shared_folder() + std::to_string(daemon));
              write_file(shared_folder() + "0", "");
              for (uint32_t i = 1; i < kLinks; ++i) {
                // Links to one file make thousands of entries without thousands of inodes.
                std::filesystem::create_hard_link(shared_folder() + "0",
                                                  shared_folder() + "x" + std::to_string(i));
              }
            }));
  try {
    const auto open = [&] {
      // The child becomes daemon first, so the store is opened by the account whose name is taken.
      ASSERT_EQ(::setuid(daemon), 0);
      KeyStore{3};
    };
    // Allows fewer than 10,000 calls for about 5,000 entries, so looking at each of them more than
    // once would be too much.
    EXPECT_LT(act_at_calls(open, [](uint32_t) {}), 2 * kLinks);
  } catch (const std::runtime_error& error) {
    GTEST_SKIP() << error.what();
  }
}

TEST_F(KeyStoreRightsTest, ATakenNameKeepsNoAccountFromItsChanges) {
  const KeyStore store(3);
  store.create("VOREL.open", {}, {63, 52, 52, "", ""});
  const std::string taken = shared_folder() + std::to_string(::getpwnam("daemon")->pw_uid);
  ASSERT_EQ(0, as_stranger([&](const KeyStore&) { std::filesystem::create_directory(taken); }));

  // Left by daemon itself, under a name that is not its number, so it has to be recognised by its
  // owner.
  const std::string cut_off = shared_folder() + "left";
  // In the first round a stranger holds daemon's name; the end of that round frees it for the
  // second. What daemon left must be found and cleared in both.
  for (const char* const key : {"VOREL.open.taken", "VOREL.open.free_again"}) {
    EXPECT_EQ(0, as_stranger([&](const KeyStore&) { ::mkdir(cut_off.c_str(), 0700); }, "daemon"));
    EXPECT_EQ(0, as_stranger([&](const KeyStore& mine) { mine.create(key, {}); }, "daemon"));
    EXPECT_TRUE(store.contains(key));
    EXPECT_FALSE(std::filesystem::exists(cut_off)) << key;
    std::filesystem::remove(taken);
  }
}

TEST_F(KeyStoreRightsTest, AFolderThatStrangersFillIsLookedThroughOnce) {
  KeyStore(3).create("VOREL.open", {}, {63, 52, 52, "", ""});
  const std::string taken = shared_folder() + std::to_string(::getpwnam("daemon")->pw_uid);
  ASSERT_EQ(0, as_stranger([&](const KeyStore&) { std::filesystem::create_directory(taken); }));
  const auto change_twice = [&](const KeyStore& store) {
    // Set up only after as_stranger() has opened the store, so the one look through the folder is
    // over and not counted.
    const UniqueFd watch(::inotify_init1(IN_CLOEXEC | IN_NONBLOCK));
    ::inotify_add_watch(watch.get(), shared_folder().c_str(), IN_OPEN);
    store.write("VOREL.open", KeyValue::number(1));
    // A second store in the same process must rely on what the first has found out, too.
    KeyStore(3).write("VOREL.open", KeyValue::number(2));
    char events[1000];
    // An event means that the folder was opened again. It is thrown as a KeyStoreError so that
    // as_stranger() gives a code other than 0.
    if (::read(watch.get(), events, sizeof events) >= 0) throw KeyStoreError(KeyTrouble::io, "looked again");
  };
  EXPECT_EQ(0, as_stranger(change_twice, "daemon"));
}

TEST_F(KeyStoreRightsTest, WhatOnlyOthersCanDeleteIsNotTriedForEver) {
  const KeyStore store(3);
  store.create("VOREL.open", {}, {63, 52, 52, "", ""});
  const auto change = [&](const char* key) {
    return as_stranger([&](const KeyStore& mine) { mine.create(key, {}, {63, 52, 52, "", ""}); });
  };
  ASSERT_EQ(0, change("VOREL.open.theirs"));
  // Root's key lies in the stranger's, who can take the whole away but can't delete what is inside
  // root's folder.
  ASSERT_TRUE(store.create("VOREL.open.theirs.mine", {}, {63, 0, 0, "", ""}));
  EXPECT_EQ(0, as_stranger([&](const KeyStore& mine) { mine.remove("VOREL.open.theirs"); }));
  EXPECT_FALSE(store.contains("VOREL.open.theirs"));
  EXPECT_EQ(0, change("VOREL.open.next"));
  const std::string own = shared_folder() + std::to_string(::getpwnam("nobody")->pw_uid);
  // What could not be deleted must not stay among the stranger's own changes, where each later one
  // would try it again.
  EXPECT_TRUE(std::filesystem::is_empty(own));
}

TEST_F(KeyStoreRightsTest, RecordsComeBackAndEmptyOnesAreTheParents) {
  const KeyStore store(3);
  const KeyRights record{63, 3, 0, "nobody", "daemon"};
  store.create("VOREL.a", {}, record);
  EXPECT_EQ(record, store.rights("VOREL.a"));
  // Tells beforehand what a key without a record of its own will get; the next lines create it and
  // compare.
  EXPECT_EQ(record, store.rights_when_created("VOREL.a.b"));
  EXPECT_TRUE(store.create("VOREL.a.b", {}));
  EXPECT_EQ(record, store.rights("VOREL.a.b"));
  // Others have no rights in this record, so the write succeeds because the child's account is the
  // owner.
  EXPECT_EQ(0, as_stranger([](const KeyStore& owner) { owner.write("VOREL.a", KeyValue::text("x")); }));

  // Numbers in place of names must come back as they were given and pass on to subkeys in the same
  // way.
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
  // The unknown name must be noticed before anything of the key is made.
  EXPECT_FALSE(store.contains("VOREL.c"));
}

TEST_F(KeyStoreRightsTest, WhatStrangersMountedHoldsUpNobody) {
  if (!StrangersMount::can_be_had()) GTEST_SKIP() << StrangersMount::kNeeds;
  ::alarm(60);
  const KeyStore store(3);
  const std::string key = dir_.file("registry/cluster/VOREL/theirs");
  for (const auto manner :
       {StrangersMount::refuses_others, StrangersMount::keeps_others_waiting, StrangersMount::has_died}) {
    // The mount covers the key's folder, its value, its subkey, or the subkey's value, each in all
    // three manners.
    for (const char* const place : {"", "/.value", "/below", "/below/.value"}) {
      // Made anew in each round, since the round ends by removing them.
      for (const char* const name : {"VOREL.theirs", "VOREL.theirs.below"}) {
        store.create(name, KeyValue::number(1), {63, 3, 3, "nobody", "nogroup"});
      }
      const StrangersMount mount(key + place, manner);

      const std::string copy = dir_.file("copy");
      const auto missing = store.back_up(copy);
      const bool is_below = std::string_view(place).starts_with("/below");
      // Just the topmost key that can't be read is named: a mount on the key itself doesn't list
      // the subkey as well, and one on the subkey leaves the parent in the copy.
      EXPECT_EQ(std::vector<std::string>{is_below ? "VOREL.theirs.below" : "VOREL.theirs"}, missing) << place;
      EXPECT_TRUE(std::filesystem::exists(copy + "/SYSTEM/css"));
      std::filesystem::remove_all(copy);

      // The mount is still there at this point, so the key has to go away with it in place.
      EXPECT_TRUE(store.remove("VOREL.theirs")) << place;
      EXPECT_TRUE(nothing_is_left(dir_.path())) << place;
    }
  }
}

TEST_F(KeyStoreRightsTest, WhatStrangersMountedAmongTheChangesHoldsUpNobody) {
  if (!StrangersMount::can_be_had()) GTEST_SKIP() << StrangersMount::kNeeds;
  ::alarm(60);
  KeyStore(3).create("VOREL.open", {}, {63, 52, 52, "", ""});
  const std::string taken = shared_folder() + std::to_string(::getpwnam("daemon")->pw_uid);
  // The folder that daemon would use for its changes now keeps whoever touches it waiting, so
  // daemon must get by without it; the alarm ends the test if it doesn't.
  const StrangersMount mount(taken, StrangersMount::keeps_others_waiting);
  const auto create = [](const KeyStore& mine) { mine.create("VOREL.open.mine", {}); };
  EXPECT_EQ(0, as_stranger(create, "daemon"));
  EXPECT_TRUE(KeyStore(3).contains("VOREL.open.mine"));
}

TEST_F(KeyStoreRightsTest, WhatTheAdministratorMountedIsPartOfTheStore) {
  if (!enter_mount_namespace()) GTEST_SKIP() << "only root can mount";
  const KeyStore store(3);
  store.set("VOREL.kept.below", KeyValue::number(1));
  const std::string key = dir_.file("registry/cluster/VOREL/kept");
  // Binds the folder to itself, which makes it a mount point with the same contents, so what was
  // stored before has to be found through it.
  ASSERT_EQ(0, ::mount(key.c_str(), key.c_str(), nullptr, MS_BIND, nullptr));
  store.write("VOREL.kept.below", KeyValue::number(2));
  EXPECT_EQ(KeyValue::number(2), store.read("VOREL.kept.below"));
  EXPECT_EQ(std::vector<std::string>(), store.back_up(dir_.file("copy")));
  EXPECT_TRUE(std::filesystem::exists(dir_.file("copy/VOREL/kept/below")));

  struct stat found;
  ASSERT_EQ(0, ::stat(key.c_str(), &found));
  // Linux gives file systems without a block device, such as tmpfs, the major number 0.
  if (major(found.st_dev) == 0) GTEST_SKIP() << "temporary files are on no disk";
  const auto read_without_list_of_mounts = [&] {  // which takes milliseconds where there are many
    // In a namespace of its own the child can unmount /proc, where the list of mounts is read,
    // without taking it from others. The read must then work without that list.
    enter_mount_namespace();
    ::umount2("/proc", MNT_DETACH);
    return store.read("VOREL.kept.below") == KeyValue::number(2) ? 0 : 1;
  };
  EXPECT_EQ(0, Child(read_without_list_of_mounts).wait());
}

}  // namespace
}  // namespace qvx
