#include "platform/state_dir.h"

#include <gtest/gtest.h>
#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <system_error>

#include "platform/local_socket.h"
#include "support/child.h"
#include "support/temp_dir.h"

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
    for (const auto& use : {+[] { made_state_dir(); }, +[] { local_socket_address("name"); }}) {
      try {
        use();
        EXPECT_TRUE(is_used);
      } catch (const std::system_error& refusal) {
        EXPECT_FALSE(is_used);
        EXPECT_EQ(refusal.code().value(), EACCES);
        EXPECT_NE(std::string(refusal.what()).find(path), std::string::npos) << refusal.what();
      }
    }
    EXPECT_EQ(Child([] { return local_socket_address("name"), 0; }, "nobody").wait(), 0) << "his own choice";
  }
}

}  // namespace
}  // namespace qvx
