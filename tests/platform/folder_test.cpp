/*
 * Lists and removes folders under conditions that are hard to meet by chance. Errors must carry
 * the system's reason, a listing must name nothing twice though entries move meanwhile, and a
 * removal must cope with what an earlier one left. For the moving entries a small disk is mounted
 * in a mount namespace, and the folder is changed between the system calls of the listing.
 */
#include "platform/folder.h"

#include <fcntl.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <filesystem>
#include <stdexcept>
#include <system_error>

#include "support/kill_at_call.h"
#include "support/strangers_mount.h"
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

/// As disks without an index do, and some others.
TEST(Folder, NamesOnceWhatIsMadeAnewMeanwhile) {
  const TempDir dir;
  const std::string disk = dir.file("disk"), place = dir.file("place");
  std::filesystem::create_directory(place);
  // Without its index, ext4 lists entries by their position in the folder, so one that is made
  // anew further on can turn up again.
  const std::string mount = "truncate -s 8M " + disk + " && mkfs.ext4 -q -O ^dir_index " + disk +
                            " && mount -o loop " + disk + " " + place;
  if (!enter_mount_namespace() || std::system(mount.c_str()) != 0) GTEST_SKIP() << "no disk can be mounted";
  for (int i = 1000; i < 2000; ++i) std::filesystem::create_directory(place + "/" + std::to_string(i));
  const auto list = [&] {
    const std::vector<std::string> names = names_in(place);
    // Only neighbours are compared, which finds a repeated name provided that the list is sorted.
    if (std::ranges::adjacent_find(names) != names.end()) throw std::runtime_error("a name comes twice");
  };
  // At call 3, for example, 1003 is removed, 2003 fills the gap, and 1003 has to go elsewhere,
  // perhaps to where the listing has yet to come.
  EXPECT_NO_THROW(act_at_calls(list, [&](uint32_t call) {
    const std::string moving = place + "/" + std::to_string(1000 + call);
    std::filesystem::remove(moving);
    std::filesystem::create_directory(place + "/" + std::to_string(2000 + call));  // takes its room
    std::filesystem::create_directory(moving);
  }));
  ::umount(place.c_str());
}

/// Folders that are removed get numbers for names on the way.
TEST(Folder, IsRemovedAlsoWhenThatWasCutOff) {
  const TempDir dir;
  // The folder "0" stands for one that a removal had already renamed, so its number is taken.
  std::filesystem::create_directories(dir.file("tree/0/below/it"));
  remove_tree(AT_FDCWD, dir.file("tree").c_str());
  EXPECT_FALSE(std::filesystem::exists(dir.file("tree")));
}

}  // namespace
}  // namespace qvx
