#include "platform/state_dir.h"

#include <gtest/gtest.h>
#include <pwd.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <system_error>

#include "platform/local_socket.h"
#include "platform/peer_socket.h"
#include "platform/registry/key_store.h"
#include "support/child.h"
#include "support/strangers_mount.h"
#include "support/temp_dir.h"
#include "support/user_namespace.h"

namespace qvx {
namespace {

/// Whoever owns the registry names the libraries that its users load.
TEST(StateDir, IsInRootsHandsWhenRootUsesIt) {
  if (::geteuid() != 0) GTEST_SKIP() << "only root can give folders to others";
  const uid_t nobody = ::getpwnam("nobody")->pw_uid;
  const TempDir dir;
  const auto make = [&](const char* name, uid_t owner, mode_t mode) {
    const std::string path = dir.file(name);
    std::filesystem::create_directories(path);
    ASSERT_FALSE(::chown(path.c_str(), owner, gid_t(-1)) || ::chmod(path.c_str(), mode));
  };
  const auto link = [&](const char* target, const char* name, uid_t owner) {
    std::filesystem::create_symlink(dir.file(target), dir.file(name));
    ASSERT_EQ(::lchown(dir.file(name).c_str(), owner, gid_t(-1)), 0);
  };
  make("roots", 0, 0755);
  make("his", nobody, 0755);
  make("his/roots", 0, 0755);
  make("group's", 0, 0775);
  make("everybody's", 0, 01777);
  make("everybody's/roots", 0, 0755);
  link("roots", "link", 0);
  link("roots", "his link", nobody);
  const struct {
    const char* folder;
    bool is_used;
  } rows[] = {{"roots", true},
              {"link", true},
              {"new", true},
              {"everybody's/roots", true},
              {"everybody's/new", true},
              {"his", false},
              {"his/roots", false},
              {"his/new", false},
              {"his link", false},
              {"group's", false},
              {"everybody's", false},
              {"everybody's/.", false},
              {"everybody's/roots/..", false}};
  for (const auto& [folder, is_used] : rows) {
    SCOPED_TRACE(folder);
    const std::string path = dir.file(folder);
    ::setenv("QVX_STATE_DIR", path.c_str(), 1);
    for (const auto& use : {+[] { made_state_dir(); }, +[] { local_socket_path("name"); }}) {
      try {
        use();
        EXPECT_TRUE(is_used);
      } catch (const std::system_error& refusal) {
        EXPECT_FALSE(is_used);
        EXPECT_EQ(refusal.code().value(), EACCES);
        EXPECT_NE(std::string(refusal.what()).find(path), std::string::npos) << refusal.what();
      }
    }
    EXPECT_EQ(Child([] { return local_socket_path("name"), 0; }, "nobody").wait(), 0) << "his own choice";
  }
}

TEST(StateDir, IsNotWhatAStrangerMounted) {
  if (!StrangersMount::can_be_had()) GTEST_SKIP() << StrangersMount::kNeeds;
  ::alarm(60);
  const TempDir dir;
  std::filesystem::permissions(dir.path(), std::filesystem::perms(01777));
  ::setenv("QVX_STATE_DIR", dir.file("state").c_str(), 1);
  made_state_dir();
  for (const auto manner : {StrangersMount::refuses_others, StrangersMount::keeps_others_waiting}) {
    const StrangersMount mount(dir.file("state"), manner);
    EXPECT_THROW(made_state_dir(), std::system_error) << manner;
  }
}

int serve() {
  const PeerSocket socket = PeerSocket::open_locally(0), client = PeerSocket::open_locally(0);
  SocketFile file = SocketFile::bind(socket.get());
  const std::string name = local_socket_path("name");
  if (::listen(socket.get(), 1) != 0 || !file.publish(name)) return 1;
  if (!connect_to_itself(client.get(), name)) return 2;
  ::_exit(0);  // and leaves its file behind
}

/// The container's root may use what the host's root made, whom it doesn't know.
TEST(StateDir, MayLieBehindALinkOfTheHostsRoot) {
  if (::geteuid() != 0) GTEST_SKIP() << "only root can give folders to others";
  const TempDir dir;
  const uid_t nobody = ::getpwnam("nobody")->pw_uid;
  std::filesystem::create_directory(dir.file("real"));
  ASSERT_EQ(::chown(dir.file("real").c_str(), nobody, nobody), 0);
  std::filesystem::create_symlink("real", dir.file("link"));
  ::setenv("QVX_STATE_DIR", dir.file("link").c_str(), 1);
  for (const uid_t inside : {0, 1000}) {
    const auto use = [&] {
      if (!enter_user_namespace(inside)) return 9;
      KeyStore(3).set("VOREL.key", {});
      return serve();
    };
    const int answer = Child(use, "nobody").wait();
    if (answer == 9) GTEST_SKIP() << "this machine has no user namespaces for ordinary accounts";
    EXPECT_EQ(answer, 0) << inside;
  }
}

TEST(StateDir, TakesServersFromAChrootWithoutProc) {
  if (::geteuid() != 0) GTEST_SKIP() << "only root can do that";
  const TempDir dir;
  ::setenv("QVX_STATE_DIR", "/state", 1);
  for (const char* const server : {"the first", "one behind another that was killed"}) {
    const auto use = [&] { return ::chroot(dir.path().c_str()) == 0 ? serve() : 9; };
    EXPECT_EQ(Child(use).wait(), 0) << server;
  }
}

/// Root's registry is often used long before somebody listens.
TEST(StateDir, HasRoomForTheSocketsOfAll) {
  const TempDir dir;
  ::setenv("QVX_STATE_DIR", dir.file("new").c_str(), 1);
  KeyStore{3};
  EXPECT_EQ(Child(serve, ::geteuid() == 0 ? "nobody" : nullptr).wait(), 0);
}

}  // namespace
}  // namespace qvx
