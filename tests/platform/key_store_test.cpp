/*
 * Runs KeyStore against real folders: every test gets a fresh temporary directory, and the store
 * finds it through QVX_STATE_DIR, which the fixture sets before a test opens anything. Tests then
 * work from two sides, calling the store and changing its files below registry/cluster directly,
 * to see that it notices links, damage, locks and replaced folders. Refusals arrive as
 * KeyStoreError and are compared by their number. Later tests let threads or child processes
 * compete for the same keys, so threads must be joined before the final state is read.
 */
#include "platform/registry/key_store.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/file.h>
#include <sys/resource.h>
#include <sys/stat.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <functional>
#include <future>
#include <thread>

#include "platform/registry/key_value_file.h"
#include "support/child.h"
#include "support/temp_dir.h"
#include "support/work_folders.h"

namespace qvx {
namespace {

// Opens the store in registry/cluster with the right to change it. Opened with 2 instead, the same
// store refuses to create a key.
constexpr uint32_t kCluster = 3;
constexpr uint32_t kLocal = 0x30000;

class KeyStoreTest : public testing::Test {
 protected:
  // The member dir_ is already constructed when this body runs, so its path exists. The variable
  // outlives the test, but the next fixture overwrites it.
  KeyStoreTest() { ::setenv("QVX_STATE_DIR", dir_.path().c_str(), 1); }

  /// The trouble that a call ends with; 0 when there is none.
  template <class Call>
  static uint32_t trouble(Call call) {
    // Only KeyStoreError is turned into a number. Another exception passes through and fails the
    // test, so it can't be mistaken for an expected refusal.
    try {
      call();
      return 0;
    } catch (const KeyStoreError& error) {
      return error.code();
    }
  }

  TempDir dir_;
};

TEST_F(KeyStoreTest, KeepsValuesOfEveryTypeAndSize) {
  const KeyStore store(kLocal);
  // Each value overwrites the one before, so sizes go up and down: the 3 bytes after the 2025 must
  // not bring back remains of the longer value. That value needs its explicit length, since it
  // begins with a zero byte. The two largest differ only in their letter, which shows that the
  // second really replaced the first.
  const KeyValue values[] = {
      KeyValue::text("node1"),
      KeyValue::number(0xfffffffe),
      {KeyType::wide_number, "12345678"},
      KeyValue::text(""),
      KeyValue::bytes(std::string(2024, 'a')),  // the last that fits into the first page
      KeyValue::bytes(std::string(2025, 'b')),
      KeyValue::bytes(std::string("\0\xff\n", 3)),
      KeyValue::bytes(std::string(KeyStore::kMaxValueSize, 'c')),
      KeyValue::bytes(std::string(KeyStore::kMaxValueSize, 'd')),
      {},
  };
  // A write does not make a missing key, so the key has to exist before the loop.
  ASSERT_TRUE(store.create("SYSTEM.css.node", {}));
  for (const KeyValue& value : values) {
    store.write("SYSTEM.css.node", value);
    // A store opened anew does the reading, so the value has to come from the files and not from
    // anything the writing object remembers.
    EXPECT_TRUE(KeyStore(kLocal).read("SYSTEM.css.node") == value) << value.data.size();
  }
  EXPECT_EQ(8u, trouble([&] {
              store.write("SYSTEM.css.node", KeyValue::bytes(std::string(KeyStore::kMaxValueSize + 1, 'e')));
            }));
  // The last element of the array was the empty value. Finding it here shows that the refused
  // write, one byte over the limit, changed nothing.
  EXPECT_EQ(KeyValue(), store.read("SYSTEM.css.node"));
}

TEST_F(KeyStoreTest, CreatesListsAndRemovesKeys) {
  const KeyStore store(kLocal);
  // A new store already has keys below SYSTEM. They are listed in byte order, with capitals before
  // small letters, hence "css" after "WALLET".
  EXPECT_EQ((std::vector<std::string>{"Kiveo", "WALLET", "css"}), store.subkeys("SYSTEM"));
  EXPECT_TRUE(store.create("VOREL.CUR", KeyValue::text("first")));
  // An existing key is no error for create: it returns false and leaves the first value in place.
  EXPECT_FALSE(store.create("VOREL.CUR", KeyValue::text("second")));
  EXPECT_EQ(KeyValue::text("first"), store.read("VOREL.CUR"));
  EXPECT_TRUE(store.create("VOREL.CUR.web!app", {}));
  EXPECT_EQ(std::vector<std::string>{"web!app"}, store.subkeys("VOREL.CUR"));

  // Neither create nor write makes missing parents; both throw. Reading and listing a missing key
  // give nullopt instead, so a caller can ask without catching anything.
  EXPECT_EQ(4u, trouble([&] { store.create("VOREL.OLD.web", {}); }));
  EXPECT_EQ(4u, trouble([&] { store.write("VOREL.OLD", {}); }));
  EXPECT_EQ(std::nullopt, store.read("VOREL.OLD"));
  EXPECT_EQ(std::nullopt, store.subkeys("VOREL.OLD"));

  // With false, a key that still has keys below it is refused, here because of web!app. Without
  // the argument the whole tree goes, and a second removal returns false.
  EXPECT_EQ(8u, trouble([&] { store.remove("VOREL.CUR", false); }));
  EXPECT_TRUE(store.remove("VOREL.CUR"));
  EXPECT_FALSE(store.remove("VOREL.CUR"));
  EXPECT_FALSE(store.contains("VOREL.CUR.web!app"));

  // Unlike create and write, set makes what is missing, here a and a.b on the way to c, and the
  // second call overwrites the value.
  store.set("DATABASE.a.b.c", KeyValue::number(1));
  store.set("DATABASE.a.b.c", KeyValue::number(2));
  EXPECT_EQ(KeyValue::number(2), store.read("DATABASE.a.b.c"));
}

TEST_F(KeyStoreTest, NoNameLeavesTheStore) {
  const KeyStore store(kCluster);
  // Dots separate the parts of a name, and each of these has an empty part: "SYSTEM..css" splits
  // into "SYSTEM", "" and "css".
  for (const char* const name : {"", ".", "SYSTEM.", ".SYSTEM", "SYSTEM..css"}) {
    EXPECT_EQ(27u, trouble([&] { store.create(name, {}); })) << name;
  }
  // A part may have 255 bytes, as the list below shows, and 256 are one too many.
  EXPECT_EQ(27u, trouble([&] { store.create("SYSTEM." + std::string(256, 'a'), {}); }));

  // Parts that would mean something to the file system, or that already look escaped, must come
  // back unchanged. If "%2E%2E" were stored as it stands, listing would decode it to "..".
  const std::string names[] = {"/etc", "a/b", "%2E%2E", "a b\n", std::string(255, 'a')};
  for (const std::string& name : names) {
    EXPECT_TRUE(store.create("VOREL." + name, KeyValue::text(name)));
    // The key is removed at the end of each round, so the list holds exactly the name just made.
    EXPECT_EQ(std::vector<std::string>{name}, store.subkeys("VOREL"));
    EXPECT_EQ(KeyValue::text(name), store.read("VOREL." + name));
    EXPECT_TRUE(store.remove("VOREL." + name));
  }

  const KeyStore machine = KeyStore::machine();  // the only one whose names may hold dots
  // Here the backslash separates, so ".." is a whole part. Taken literally, it would climb two
  // folders up from a store such as registry/cluster, to "evil" in the temporary directory, which
  // is where the last check looks.
  machine.set("..\\..\\evil", {});
  EXPECT_TRUE(machine.contains("..\\..\\evil"));
  EXPECT_FALSE(std::filesystem::exists(dir_.file("evil")));
}

TEST_F(KeyStoreTest, LinksAreNotFollowed) {
  const KeyStore store(kCluster);
  write_file(dir_.file("secret"), "text");
  // The link leads to a folder that exists, so only a refusal to follow links can stop the calls.
  // It is tried in the middle of a name and at its end.
  std::filesystem::create_directory_symlink(dir_.path(), dir_.file("registry/cluster/VOREL/link"));
  EXPECT_EQ(26u, trouble([&] { store.create("VOREL.link.key", {}); }));
  EXPECT_EQ(26u, trouble([&] { store.read("VOREL.link"); }));

  store.create("VOREL.key", {});
  const std::string value = dir_.file("registry/cluster/VOREL/key/.value");
  std::filesystem::remove(value);
  // The key stays a real folder and only its value file becomes a link. Reading the target
  // afterwards shows that the write was refused before it changed a byte there.
  std::filesystem::create_symlink(dir_.file("secret"), value);
  EXPECT_EQ(26u, trouble([&] { store.write("VOREL.key", {}); }));
  EXPECT_EQ("text", read_file(dir_.file("secret")));
}

TEST_F(KeyStoreTest, WritesCountWhateverOthersDidToTheFile) {
  const KeyStore store(kCluster);
  ASSERT_TRUE(store.create("VOREL.key", KeyValue::number(1)));
  const std::string path = dir_.file("registry/cluster/VOREL/key/.value");
  // An empty value file can't be read, but a write doesn't depend on what was there and makes the
  // key usable again.
  std::filesystem::resize_file(path, 0);
  EXPECT_EQ(26u, trouble([&] { store.read("VOREL.key"); }));
  store.write("VOREL.key", KeyValue::number(2));
  EXPECT_EQ(KeyValue::number(2), store.read("VOREL.key"));

  const UniqueFd file(::open(path.c_str(), O_RDWR | O_CLOEXEC));
  write_slot(file.get(), {UINT64_MAX, KeyValue::number(3)});  // no write could be later
  write_slot(file.get(), {UINT64_MAX - 1, KeyValue::number(3)});
  // Counting on from UINT64_MAX would wrap to 0, and the new value would look older than those in
  // the file. Several writes in a row show that the store gets out of this state for good, not
  // just once.
  for (const uint32_t number : {4, 5, 6}) {
    store.write("VOREL.key", KeyValue::number(number));
    EXPECT_EQ(KeyValue::number(number), store.read("VOREL.key"));
  }
}

TEST_F(KeyStoreTest, ListsFoldersThatItDidNotMake) {
  const KeyStore store(kCluster);
  // None of these is a complete escape, as a percent sign with two hexadecimal digits would be.
  // They are listed as they stand instead of failing the whole list.
  for (const char* const name : {"%", "%2", "%zz"}) {
    std::filesystem::create_directory(dir_.file(std::string("registry/cluster/VOREL/") + name));
  }
  EXPECT_EQ((std::vector<std::string>{"%", "%2", "%zz"}), store.subkeys("VOREL"));
  // A folder without a value file is not a key, and even set, which makes missing keys, refuses to
  // turn it into one.
  std::filesystem::create_directory(dir_.file("registry/cluster/VOREL/plain"));
  EXPECT_EQ(4u, trouble([&] { store.set("VOREL.plain", {}); }));
}

TEST_F(KeyStoreTest, MachineNamesIgnoreCase) {
  const KeyStore store = KeyStore::machine();
  // The dot in "a.b" belongs to the name, because only backslashes separate here.
  store.set("Software\\Quarvex\\SCR\\a.b", KeyValue::text("1"));
  EXPECT_EQ(KeyValue::text("1"), store.read("SOFTWARE\\QUARVEX\\SCR\\A.B"));
}

TEST_F(KeyStoreTest, KnowsHowTheStackWasSetUp) {
  // Nothing is configured until a home is entered. Each kind reads its own branch: local_only is
  // entered for cluster alone, so it must stay false for local.
  EXPECT_FALSE(store_setup(StoreKind::local).configured);
  const KeyStore machine = KeyStore::machine();
  machine.set("SOFTWARE\\QUARVEX\\registry\\local\\home", KeyValue::text("/opt/stack"));
  machine.set("SOFTWARE\\QUARVEX\\registry\\cluster\\local_only", KeyValue::text("1"));
  EXPECT_TRUE(store_setup(StoreKind::local).configured);
  EXPECT_EQ("/opt/stack", store_setup(StoreKind::local).home);
  EXPECT_FALSE(store_setup(StoreKind::local).local_only);
  EXPECT_TRUE(store_setup(StoreKind::cluster).local_only);
}

TEST_F(KeyStoreTest, SaysWhyItCannotBeOpened) {
  EXPECT_EQ(8u, trouble([] { KeyStore(1); }));
  const KeyStore writer(kCluster);
  const KeyStore reader(2);
  EXPECT_EQ(5u, trouble([&] { reader.create("VOREL.a", {}); }));
  EXPECT_EQ(2u, reader.boot_level());
  // For the local store the level stands 16 bits higher: 0x70000 gives 7, as 0x30000 would give 3.
  EXPECT_EQ(7u, KeyStore(0x70000).boot_level());

  const std::string folder = dir_.file("registry/cluster");
  // The marker alone closes the store, even to a caller that only wants to read.
  write_file(folder + "/.importing", "");
  EXPECT_EQ(47u, trouble([] { KeyStore(2); }));
  // A store folder that has gone is not made anew, and an empty one is not taken for a store.
  // Otherwise keys would go into the bare mount point and vanish from sight once the real folder
  // is mounted over it.
  std::filesystem::rename(folder, folder + "-away");
  EXPECT_EQ(32u, trouble([] { KeyStore(7); }));
  std::filesystem::create_directory(folder);  // where it is mounted
  EXPECT_EQ(32u, trouble([] { KeyStore(7); }));

  // The first has a missing parent where no folder can be made; the second has a plain file as its
  // parent. Both are reported alike.
  for (const char* const missing : {"/proc/nowhere/below", "/proc/version/below"}) {
    ::setenv("QVX_STATE_DIR", missing, 1);
    EXPECT_EQ(20u, trouble([] { KeyStore(7); })) << missing;
  }
}

/// Who took that for "there is no registry" would overlook the administrators that it names.
TEST_F(KeyStoreTest, IsNotMissingWhenThereAreNoDescriptors) {
  // Makes the registry while descriptors can still be had, so the child fails for want of them and
  // not because nothing is there.
  const KeyStore store(kCluster);
  const rlimit none{0, 0};
  // The limit is lowered only in the child, since it would cripple the test program too. The
  // number becomes the exit status; should setrlimit fail, the status is 0, which can't pass for
  // the expected 26.
  const auto open = [&] { return ::setrlimit(RLIMIT_NOFILE, &none) ? 0 : int(trouble([] { KeyStore(7); })); };
  EXPECT_EQ(26, Child(open).wait());
}

TEST_F(KeyStoreTest, LosesItsHandleWhenAskedOrReplaced) {
  const KeyStore store(kCluster);
  // The loss is reported once, by the next call. The one after it works again with the same
  // object.
  store.lose_handle();
  EXPECT_EQ(3u, trouble([&] { store.read("SYSTEM"); }));
  EXPECT_TRUE(store.read("SYSTEM"));

  store.back_up(dir_.file("backup"));
  // After the renames another folder has the old path. An object opened before must not write into
  // the folder that was moved away, so it reports the loss, while a newly opened one finds the
  // backup.
  std::filesystem::rename(dir_.file("registry/cluster"), dir_.file("old"));
  std::filesystem::rename(dir_.file("backup"), dir_.file("registry/cluster"));
  EXPECT_EQ(3u, trouble([&] { store.write("SYSTEM", {}); }));
  EXPECT_TRUE(KeyStore(kCluster).read("SYSTEM"));
}

TEST_F(KeyStoreTest, TreesAreMadeWholeOrNotAtAll) {
  const KeyStore store(kCluster);
  store.set("VOREL.a.old", KeyValue::number(1));
  std::vector<NewKey> tree = {{"VOREL.a", KeyValue::number(2)}, {"VOREL.a.new", KeyValue::number(2)}};
  EXPECT_EQ(8u, trouble([&] { store.create_tree(tree); })) << "there is one already";
  // The same name twice in one tree is refused before anything is replaced: the old tree still has
  // its only subkey afterwards.
  tree.push_back({"VOREL.a.new"});
  EXPECT_EQ(8u, trouble([&] { store.replace_tree(tree); })) << "one is there twice";
  EXPECT_EQ(std::vector<std::string>{"old"}, store.subkeys("VOREL.a"));

  tree.pop_back();
  // The first round replaces a tree that exists; the second starts after the removal and has to
  // make it from nothing.
  for (int i = 0; i < 2; ++i) {
    store.replace_tree(tree);
    EXPECT_EQ(KeyValue::number(2), store.read("VOREL.a"));
    EXPECT_EQ(std::vector<std::string>{"new"}, store.subkeys("VOREL.a"));
    store.remove("VOREL.a");  // the next one finds nothing to replace
  }
  EXPECT_TRUE(nothing_is_left(dir_.path()));
}

TEST_F(KeyStoreTest, BackupIsAStoreOfItsOwn) {
  const KeyStore store(kCluster);
  store.set("VOREL.CUR.a", KeyValue::text("kept"));
  store.back_up(dir_.file("backup"));
  // Changed after the backup, so that a copy sharing its value files with the store would show
  // "changed" below.
  store.set("VOREL.CUR.a", KeyValue::text("changed"));

  std::filesystem::remove_all(dir_.file("registry/cluster"));
  std::filesystem::rename(dir_.file("backup"), dir_.file("registry/cluster"));
  const KeyStore restored(kCluster);
  EXPECT_EQ(KeyValue::text("kept"), restored.read("VOREL.CUR.a"));
  // Creating a key shows that the restored folder is a complete store that takes changes, not just
  // readable files.
  EXPECT_TRUE(restored.create("VOREL.CUR.b", {}));
}

/// Makes folders inside each other, deeper than any path can tell, all with the value of the outermost.
void nest(const std::string& top, const std::string& name, int depth) {
  // Each step works from the descriptor of the folder reached so far, never from a whole path,
  // which would soon exceed what the kernel accepts: 50 names of 200 bytes make over 10,000, and
  // PATH_MAX is 4096.
  const UniqueFd outermost(::open(top.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
  // A second descriptor for the same folder, because this one moves down while outermost stays as
  // the source of the links.
  UniqueFd folder(::openat(outermost.get(), ".", O_PATH | O_DIRECTORY | O_CLOEXEC));
  for (int i = 0; i < depth; ++i) {
    ASSERT_EQ(::mkdirat(folder.get(), name.c_str(), 0755), 0);
    // The new folder is opened before reset closes the old one, so only two descriptors are held
    // at any depth.
    folder.reset(::openat(folder.get(), name.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
    // The value is a hard link, so these folders count as keys. Below the first hundred they have
    // none.
    if (i < 100) ::linkat(outermost.get(), ".value", folder.get(), ".value", 0);
  }
}

TEST_F(KeyStoreTest, WhateverAnOwnerMadeOfAKeyItCanBeRemovedAndTheOthersBackedUp) {
  const KeyStore store(kCluster);
  const struct {
    const char* what;
    std::function<void(const std::string& key)> make;
    // Whether back_up has to name the key as damaged. Folders without a value are not keys, so
    // those cases expect no report.
    bool is_reported = true;
  } tricks[] = {
      {"a link for the value",
       [](const std::string& key) {
         std::filesystem::remove(key + "/.value");
         std::filesystem::create_symlink("/etc/passwd", key + "/.value");
       }},
      {"a pipe for the value",
       [](const std::string& key) {
         std::filesystem::remove(key + "/.value");
         ASSERT_EQ(::mkfifo((key + "/.value").c_str(), 0666), 0);
       }},
      {"a folder for the value",
       [](const std::string& key) {
         std::filesystem::remove(key + "/.value");
         std::filesystem::create_directory(key + "/.value");
       }},
      {"an empty value", [](const std::string& key) { std::filesystem::resize_file(key + "/.value", 0); }},
      {"a link for the key",
       [](const std::string& key) {
         std::filesystem::remove_all(key);
         std::filesystem::create_directory_symlink("/etc", key);
       }},
      {"a lease on the value",
       [](const std::string& key) {
         // Static, because the lease ends when its descriptor is closed, and it has to last beyond
         // this lambda into the backup and the removal. Another open of the file makes the kernel
         // send SIGIO, which would end the process if it weren't ignored.
         static UniqueFd file;
         file = UniqueFd(::open((key + "/.value").c_str(), O_RDWR | O_CLOEXEC));
         ASSERT_EQ(::fcntl(file.get(), F_SETLEASE, F_WRLCK), 0);
         ::signal(SIGIO, SIG_IGN);
       }},
      {"no value", [](const std::string& key) { std::filesystem::remove(key + "/.value"); }, false},
      {"keys below each other without end",
       [](const std::string& key) { nest(key, std::string(200, 'd'), 50); }},
      // More than there are descriptors. A disk may take some milliseconds for each that is removed.
      {"folders below each other without end", [](const std::string& key) { nest(key, "deep", 1'100); },
       false},
  };
  for (const auto& [what, make, is_reported] : tricks) {
    store.set("VOREL.odd", KeyValue::number(1));
    store.set("VOREL.other.below", KeyValue::number(2));
    make(dir_.file("registry/cluster/VOREL/odd"));

    const std::string copy = dir_.file("copy");
    const auto damaged = store.back_up(copy);
    // Exactly one name or none: even 50 keys below each other give a single report, which may name
    // a deeper key, hence the comparison by prefix.
    EXPECT_EQ(damaged.size(), size_t(is_reported)) << what;
    for (const std::string& name : damaged) EXPECT_TRUE(name.starts_with("VOREL.odd")) << what << name;
    // A damaged neighbour must not keep the other keys out of the copy.
    EXPECT_TRUE(std::filesystem::exists(copy + "/VOREL/other/below")) << what;
    std::filesystem::remove_all(copy);

    EXPECT_TRUE(store.remove("VOREL.odd")) << what;
    // symlink_status looks at the entry itself. Plain exists would follow a link that was left
    // behind and judge its target instead.
    EXPECT_FALSE(
        std::filesystem::exists(std::filesystem::symlink_status(dir_.file("registry/cluster/VOREL/odd"))))
        << what;
    EXPECT_TRUE(nothing_is_left(dir_.path())) << what;
  }
}

TEST_F(KeyStoreTest, WhoKeepsALockHoldsUpOnlyThatKeyAndNotForEver) {
  const KeyStore store(kCluster);
  store.set("VOREL.a", KeyValue::number(1));
  store.set("VOREL.kept", KeyValue::number(1));
  const std::string path = dir_.file("registry/cluster/VOREL/kept/.lock");
  // flock belongs to the open file, not to the process, so this descriptor shuts out the store
  // even though both are in one program.
  const UniqueFd lock(::open(path.c_str(), O_WRONLY | O_CLOEXEC));
  ASSERT_EQ(::flock(lock.get(), LOCK_EX), 0);

  const auto why_refused = [](const auto& change) -> std::string {
    try {
      change();
      return "";
    } catch (const KeyStoreError& error) {
      return error.what();
    }
  };
  // Runs in its own thread because it waits for the lock until the store gives up. Meanwhile the
  // loop keeps writing to the neighbour and notes the slowest write.
  auto write = std::async(std::launch::async, why_refused, [&] { store.write("VOREL.kept", {}); });
  using Clock = std::chrono::steady_clock;
  Clock::duration longest{};
  while (write.wait_for(std::chrono::milliseconds(1)) != std::future_status::ready) {
    const auto start = Clock::now();
    store.write("VOREL.a", KeyValue::number(2));
    longest = std::max(longest, Clock::now() - start);
  }
  EXPECT_LT(longest, std::chrono::seconds(5));
  EXPECT_NE(write.get().find("VOREL.kept"), std::string::npos);
  EXPECT_EQ(store.read("VOREL.a"), KeyValue::number(2));
  // The lock is still held here, so reading doesn't wait for it, and the refused write left the
  // old value.
  EXPECT_EQ(store.read("VOREL.kept"), KeyValue::number(1));
}

TEST_F(KeyStoreTest, MakingAKeyLeavesTheValuesAboveItAlone) {
  const KeyStore store(kCluster);
  for (int round = 0; round < 50; ++round) {
    // Both threads may find VOREL.a missing. Whichever makes it, the thread that needs it only as
    // a parent must not put an empty value over the 1.
    std::thread below([&] { store.set("VOREL.a.b", {}); });
    store.set("VOREL.a", KeyValue::number(1));
    below.join();
    ASSERT_EQ(KeyValue::number(1), store.read("VOREL.a")) << round;
    store.remove("VOREL.a");
  }
}

TEST_F(KeyStoreTest, ReplacesATreeWithoutMissingAKeyOfIt) {
  const KeyStore store(kCluster);
  store.set("VOREL.tree.leaf", KeyValue::number(0));
  store.set("VOREL.tree.old", {});
  std::atomic<bool> ends = false;
  std::thread other([&] {
    while (!ends) {
      // The leaf is in the old tree and in each new one, so there must be no moment without it. A
      // replacement that removes first and creates afterwards would fail here.
      EXPECT_TRUE(store.contains("VOREL.tree.leaf"));
      store.set("VOREL.tree.leaf", KeyValue::number(1));
    }
  });
  for (uint32_t i = 0; i < 300; ++i) {
    const std::vector<NewKey> tree = {{"VOREL.tree", KeyValue::number(i)},
                                      {"VOREL.tree.leaf", KeyValue::number(0)}};
    EXPECT_EQ(0u, trouble([&] { store.replace_tree(tree); }));
    EXPECT_EQ(KeyValue::number(i), store.read("VOREL.tree"));
  }
  ends = true;
  other.join();
  // The key "old" went with the first replacement, and none of the other thread's writes brought
  // it back.
  EXPECT_EQ(std::vector<std::string>{"leaf"}, store.subkeys("VOREL.tree"));
  EXPECT_TRUE(nothing_is_left(dir_.path()));
}

TEST_F(KeyStoreTest, SetsAKeyThatOthersRemove) {
  const KeyStore store(kCluster);
  std::atomic<bool> ends = false;
  std::thread other([&] {
    while (!ends) store.remove("VOREL.tree");
  });
  for (uint32_t i = 0; i < 100; ++i) {
    // The parent may be removed between being made and being used. set has to begin again instead
    // of reporting it as missing. The value isn't read back, since it may be gone at once.
    EXPECT_EQ(0u, trouble([&] { store.set("VOREL.tree.leaf", KeyValue::number(i)); }));
  }
  ends = true;
  other.join();
}

TEST_F(KeyStoreTest, FindsAValueWithItsOwnRights) {
  const KeyStore store(kCluster);
  store.create("VOREL.key", KeyValue::text("secret"), {63, 0, 0, "", ""});
  // Value and rights are taken together. Were the rights looked up later by name, the secret would
  // appear with the rights of the public key that has replaced it.
  const auto found = store.find("VOREL.key");
  store.remove("VOREL.key");
  store.create("VOREL.key", KeyValue::text("public"), {63, 3, 3, "", ""});
  EXPECT_EQ(KeyValue::text("secret"), found->value());
  EXPECT_EQ(0u, found->rights().other);
}

TEST_F(KeyStoreTest, FirstOpenersAgreeOnOneSetOfStores) {
  std::vector<std::thread> openers;
  for (uint32_t i = 0; i < 8; ++i) {
    // The first opening makes the stores, and here eight threads try it at once. If one put its
    // own set over another's, keys already written would be lost and fewer than eight counted.
    openers.emplace_back([i] { KeyStore(kCluster).set("VOREL.x" + std::to_string(i), {}); });
  }
  for (std::thread& opener : openers) opener.join();
  EXPECT_EQ(8u, KeyStore(kCluster).subkeys("VOREL")->size());
}

}  // namespace
}  // namespace qvx
