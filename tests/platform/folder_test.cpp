#include "platform/folder.h"

#include <gtest/gtest.h>

#include <cerrno>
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

}  // namespace
}  // namespace qvx
