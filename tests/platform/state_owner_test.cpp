#include <fcntl.h>
#include <grp.h>
#include <gtest/gtest.h>
#include <pwd.h>
#include <sys/socket.h>
#include <sys/stat.h>

#include <cstdlib>
#include <filesystem>

#include "platform/local_socket.h"
#include "platform/peer_socket.h"
#include "platform/registry/key_store.h"
#include "platform/state_dir.h"
#include "platform/whole_file.h"
#include "support/child.h"
#include "support/kill_at_call.h"
#include "support/temp_dir.h"

namespace qvx {
namespace {

/// Root uses the state directory of an ordinary account, which can change everything there at any moment.
class StateOwner : public testing::Test {
 protected:
  void SetUp() override {
    if (::geteuid() != 0) GTEST_SKIP() << "only root can become another user";
    ::setenv("QVX_STATE_DIR", state_.c_str(), 1);
    make_secrets(secrets_);
  }

  /// In this process, since a forked one takes longer than what it does.
  static void as_owner(const std::function<void()>& act) {
    const passwd* const owner = ::getpwnam(kOwner);
    ASSERT_FALSE(::setgroups(0, nullptr) || ::setegid(owner->pw_gid) || ::seteuid(owner->pw_uid));
    act();
    ASSERT_FALSE(::seteuid(0) || ::setegid(0));
  }

  static void make_folder(const std::string& path, uid_t owner, mode_t mode) {
    std::filesystem::create_directory(path);
    ASSERT_EQ(::chown(path.c_str(), owner, owner), 0);
    ASSERT_EQ(::chmod(path.c_str(), mode), 0);
  }
  static void make_secrets(const std::string& folder) {
    make_folder(folder, 0, 0700);
    write_file(folder + "/file", "secret");
    ::chmod((folder + "/file").c_str(), 0600);
  }
  void begin_anew() {
    std::filesystem::remove_all(state_);
    make_folder(state_, ::getpwnam(kOwner)->pw_uid, 0755);
  }

  /// Whether root's unrelated folder is as it was.
  testing::AssertionResult is_untouched(const std::string& secrets) const {
    struct stat folder, file;
    if (::stat(secrets.c_str(), &folder) || ::stat((secrets + "/file").c_str(), &file))
      return testing::AssertionFailure() << "something is gone";
    const auto is_roots = [](const struct stat& found, mode_t mode) {
      return found.st_uid == 0 && (found.st_mode & 07777) == mode;
    };
    if (!is_roots(folder, 0700) || !is_roots(file, 0600))
      return testing::AssertionFailure() << "others have rights to it now";
    const auto entries = std::distance(std::filesystem::directory_iterator(secrets), {});
    if (entries != 1) return testing::AssertionFailure() << "something was put there";
    return testing::AssertionSuccess();
  }

  static constexpr char kOwner[] = "nobody";
  const TempDir dir_{place_in_memory()};
  const std::string state_ = dir_.file("state"), secrets_ = dir_.file("secrets");
};

TEST_F(StateOwner, ChangesTheRegistryThatRootMade) {
  begin_anew();
  EXPECT_TRUE(KeyStore(3).contains("SYSTEM.css"));
  KeyStore(3).set("ROOTS.key", KeyValue::number(1));
  const auto change = [] {
    for (const uint32_t level : {0x10000u, 3u, 0x30000u}) KeyStore(level).set("OWN", KeyValue::number(1));
    KeyStore(3).set("SYSTEM.css.own", KeyValue::number(1));
    KeyStore(3).write("SYSTEM.css", KeyValue::number(1));
    KeyStore(3).write("ROOTS.key", KeyValue::number(2));
    return 0;
  };
  EXPECT_EQ(Child(change, kOwner).wait(), 0);
  EXPECT_NE(Child(change, "daemon").wait(), 0);
  EXPECT_EQ(KeyStore(3).read("ROOTS.key"), KeyValue::number(2));
}

/// Puts something else in the place of all that lies in a folder, as far as this account can.
void exchange_entries(const std::string& folder, int depth, const std::string& kept,
                      const std::string& target) {
  std::error_code refused;
  std::vector<std::string> names;
  for (const auto& entry : std::filesystem::directory_iterator(folder, refused))
    names.push_back(entry.path());
  int number = 0;
  for (const std::string& name : names) {
    if (name == target) continue;
    if (depth > 0) {
      exchange_entries(name, depth - 1, kept + std::to_string(number++), target);
      continue;
    }
    if (::rename(name.c_str(), (kept + std::to_string(number++)).c_str()) != 0) continue;
    if (!target.starts_with(folder)) {
      ::symlink(target.c_str(), name.c_str());
    } else {
      ::rename(target.c_str(), name.c_str());
    }
  }
}

TEST_F(StateOwner, GetsNothingOfRootsByWhatHePutsInItsWay) {
  const auto bind_socket = [] {
    const PeerSocket socket = PeerSocket::open_locally(0);
    try {
      SocketFile file = SocketFile::bind(socket.get());
      ::listen(socket.get(), 1);
      file.publish(local_socket_address("file"));
    } catch (const std::system_error&) {
    }
  };
  const auto make_registry = [] {
    try {
      KeyStore(3).create("VOREL.key", {});
    } catch (const KeyStoreError&) {
    }
  };
  const std::string inner = state_ + "/secrets";
  const struct {
    const char* what;
    std::function<void()> use;
    uint32_t step;  // a registry takes a thousand calls
    int depth;
    std::string target;
  } rows[] = {{"a link for a folder of sockets", bind_socket, 1, 0, secrets_},
              {"another folder for that of sockets", bind_socket, 1, 0, inner},
              {"a link for a socket", bind_socket, 1, 1, secrets_ + "/file"},
              {"a link for the registry", make_registry, 199, 0, secrets_},
              {"another folder for the registry", make_registry, 199, 0, inner},
              {"a link for a store", make_registry, 199, 1, secrets_},
              {"a link for a key", make_registry, 199, 2, secrets_}};
  for (const auto& row : rows) {
    SCOPED_TRACE(row.what);
    uint32_t calls = 1;
    for (uint32_t chosen = 1; chosen <= calls && !HasFailure(); chosen += row.step) {
      begin_anew();
      make_secrets(inner);
      calls = act_at_calls(row.use, [&](uint32_t call) {
        if (call == chosen)
          as_owner([&] { exchange_entries(state_, row.depth, state_ + "/kept", row.target); });
      });
      EXPECT_TRUE(is_untouched(secrets_)) << chosen;
      int found = 0;
      for (const auto& entry : std::filesystem::directory_iterator(state_)) {
        if (entry.is_symlink() || !std::filesystem::is_regular_file(entry.path() / "file")) continue;
        EXPECT_TRUE(is_untouched(entry.path())) << chosen;
        ++found;
      }
      EXPECT_EQ(found, 1) << chosen;
    }
  }
}

/// The owner's links lead to folders of root's where the same names are.
TEST_F(StateOwner, TurnsNoChangeAgainstWhatRootHasElsewhere) {
  const std::string own = dir_.file("own"), profiles = "/profiles";
  ::setenv("QVX_STATE_DIR", own.c_str(), 1);
  const KeyStore registry(3);
  registry.create("VOREL.key", KeyValue::number(1));
  std::filesystem::create_directory(own + profiles);
  write_file(own + profiles + "/profile.xml", "own");

  begin_anew();
  ::setenv("QVX_STATE_DIR", state_.c_str(), 1);
  as_owner([&] {
    for (const std::string& name : {std::string("/registry"), profiles})
      std::filesystem::create_symlink(own + name, state_ + name);
  });
  EXPECT_THROW(KeyStore(3).remove("VOREL.key"), KeyStoreError);
  EXPECT_THROW(replace_file(state_ + profiles, {"profile.xml", "new", "old"}, "other"), std::system_error);
  EXPECT_THROW(remove_file(state_ + profiles, "profile.xml"), std::system_error);
  EXPECT_EQ(registry.read("VOREL.key"), KeyValue::number(1));
  EXPECT_EQ(read_file(own + profiles + "/profile.xml"), "own");

  // What is his own may lie anywhere.
  const std::string elsewhere = dir_.file("elsewhere");
  make_folder(elsewhere, ::getpwnam(kOwner)->pw_uid, 0755);
  begin_anew();
  as_owner([] { KeyStore{3}; });
  as_owner([&] {
    std::filesystem::rename(state_ + "/registry", elsewhere + "/registry");
    std::filesystem::create_symlink(elsewhere + "/registry", state_ + "/registry");
  });
  EXPECT_TRUE(KeyStore(3).create("VOREL.key", {}));
}

/// As stacks have it that keep one folder for each of their releases.
TEST_F(StateOwner, MayLeadRootToItByALink) {
  begin_anew();
  as_owner([&] {
    std::filesystem::create_directory(state_ + "/release");
    std::filesystem::create_symlink("release", state_ + "/current");
  });
  ::setenv("QVX_STATE_DIR", (state_ + "/current").c_str(), 1);
  EXPECT_TRUE(KeyStore(3).create("VOREL.key", {}));
  const PeerSocket socket = PeerSocket::open_locally(0);
  SocketFile file = SocketFile::bind(socket.get());
  EXPECT_TRUE(file.publish(local_socket_address("name")));
}

TEST_F(StateOwner, LetsRootTidyUpNothingButItsOwnChanges) {
  begin_anew();
  EXPECT_EQ(Child([] { return KeyStore{3}, 0; }, kOwner).wait(), 0);
  KeyStore(3).create("VOREL.key", {});
  const std::string store = state_ + "/registry/cluster", work = store + "/.work-0", bait = store + "/.bait",
                    link = store + "/.link";
  as_owner([&] {
    std::filesystem::create_directories(bait + "/secrets");
    std::filesystem::create_symlink(dir_.path(), link);
  });
  const auto exchange = [&](const std::string& other) {
    as_owner([&] { ::renameat2(AT_FDCWD, work.c_str(), AT_FDCWD, other.c_str(), RENAME_EXCHANGE); });
  };
  const auto read = [] {
    try {
      KeyStore(3).read("VOREL.key");
    } catch (const KeyStoreError&) {
    }
  };
  uint32_t calls = 1;
  for (uint32_t first = 1; first <= calls && !HasFailure(); ++first) {
    for (uint32_t second = first + 1; second < first + 8 && !HasFailure(); second += 2) {
      bool is_bait = false, is_link = false;
      calls = act_at_calls(read, [&](uint32_t call) {
        if (call == first) exchange(bait), is_bait = true;
        if (call == second) exchange(bait), exchange(link), is_link = true;
      });
      if (is_link) exchange(link);
      if (is_bait && !is_link) exchange(bait);
      EXPECT_TRUE(is_untouched(secrets_)) << first << " " << second;
    }
  }
}

}  // namespace
}  // namespace qvx
