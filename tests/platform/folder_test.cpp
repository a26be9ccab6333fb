#include "platform/folder.h"

#include <fcntl.h>
#include <gtest/gtest.h>

#include <cerrno>
#include <filesystem>
#include <system_error>

#include "support/temp_dir.h"

namespace qvx {
namespace {

TEST(Folder, TellsWhyItCannotBeRead) {
  const TempDir dir;
  write_file(dir.file("a file"), "");
  for (const auto& [name, reason] : {std::pair("missing", ENOENT), std::pair("a file", ENOTDIR)}) {
    try {
      names_in(dir.file(name));
      ADD_FAILURE() << name;
    } catch (const std::system_error& error) {
      EXPECT_EQ(error.code().value(), reason) << name;
    }
  }
}

/// Folders that are removed get numbers for names on the way.
TEST(Folder, IsRemovedAlsoWhenThatWasCutOff) {
  const TempDir dir;
  std::filesystem::create_directories(dir.file("tree/0/below/it"));
  remove_tree(AT_FDCWD, dir.file("tree").c_str());
  EXPECT_FALSE(std::filesystem::exists(dir.file("tree")));
}

}  // namespace
}  // namespace qvx
