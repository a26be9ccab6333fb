#include <fcntl.h>
#include <gmock/gmock.h>
#include <sched.h>
#include <sys/mount.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <vector>

#include "platform/mounts.h"
#include "qvx/scls_file.h"
#include "support/child.h"
#include "support/closing_daemon.h"
#include "support/temp_dir.h"

namespace qvx {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAre;
namespace fs = std::filesystem;

class FilesTest : public testing::Test {
 protected:
  FilesTest() {
    scls_meta_ctx_init(&context_, &error_, 0);
    std::memset(&list_, 0xa5, sizeof list_);
    std::memset(&device_, 0xa5, sizeof device_);
  }
  ~FilesTest() override { scls_meta_ctx_destroy(&context_, &error_); }

  /// The paths below the test's folder, and at the end the result if the listing did not end as it should.
  std::vector<std::string> list(uint32_t flags, const char* prefix, const char* suffix) {
    const int opened =
        scls_filelist_open(&context_, &error_, flags, folder_.path().c_str(), prefix, suffix, &list_);
    if (opened != 0) return {"opened: " + std::to_string(opened)};
    std::vector<std::string> found;
    char path[520];
    int result;
    while ((result = scls_filelist_getentry(&context_, &error_, 0, path, &list_)) == 0) {
      found.push_back(fs::path(path).lexically_relative(folder_.path()));
    }
    if (result != SCLS_NO_MORE) found.push_back("ended: " + std::to_string(result));
    EXPECT_EQ(0, scls_filelist_close(&context_, &error_, 0, &list_));
    EXPECT_EQ(SCLS_NO_MORE, scls_filelist_getentry(&context_, &error_, 0, path, &list_));
    EXPECT_EQ(0, scls_filelist_close(&context_, &error_, 0, &list_));
    return found;
  }

  scls_meta_ctx context_;
  slosError error_ = {};
  TempDir folder_;
  scls_filelist list_;
  scls_block device_;
};

TEST_F(FilesTest, ListMatchingFilesOfAFolder) {
  EXPECT_THAT(list(0, nullptr, nullptr), IsEmpty());
  for (const char* const name : {"a.log", "ab.log", "a[1].log", "b.log", "a.txt", ".hidden.log", "a"}) {
    write_file(folder_.file(name), "");
  }
  fs::create_directories(folder_.file("a_folder.log/below"));
  write_file(folder_.file("a_folder.log/a.log"), "");
  fs::create_symlink(folder_.file("a_folder.log"), folder_.file("a_link.log"));
  fs::create_symlink("nowhere", folder_.file("a_dangling.log"));

  EXPECT_THAT(list(0, "a", ".log"), UnorderedElementsAre("a.log", "ab.log", "a[1].log", "a_dangling.log"));
  EXPECT_THAT(list(0, "a[1]", nullptr), ElementsAre("a[1].log"));
  EXPECT_THAT(list(0, "?.", nullptr), UnorderedElementsAre("a.log", "b.log", "a.txt"));
  EXPECT_THAT(list(0, nullptr, "en.log"), ElementsAre(".hidden.log"));
  EXPECT_THAT(list(0, "a.l", "log"), IsEmpty());  // the two don't overlap
}

TEST_F(FilesTest, ListFoldersBelow) {
  const std::string long_name(200, 'x');
  for (const std::string path : {"1", "1/11", "1/12", "2", ".3"}) {
    fs::create_directories(folder_.file(path));
    write_file(folder_.file(path + "/file"), "");
  }
  fs::create_directories(folder_.file(long_name + "/" + long_name));
  write_file(folder_.file(long_name + "/file"), "");
  write_file(folder_.file(long_name + "/" + long_name + "/file"), "");
  fs::create_symlink("..", folder_.file("1/up"));
  EXPECT_THAT(
      list(SCLS_FILELIST_RECURSIVE, "file", nullptr),
      UnorderedElementsAre("1/file", "1/11/file", "1/12/file", "2/file", ".3/file", long_name + "/file"));
  EXPECT_THAT(list(0, "file", nullptr), IsEmpty());
}

TEST_F(FilesTest, ListingsRefuseWhatTheyCannotUse) {
  char path[520];
  list_ = {};
  EXPECT_EQ(1, scls_filelist_getentry(&context_, &error_, 0, path, &list_));
  EXPECT_STREQ("lstgetentry2", error_.location);
  EXPECT_EQ(0, scls_filelist_close(&context_, &error_, 0, &list_));

  EXPECT_EQ(1, scls_filelist_open(&context_, &error_, 0, folder_.file("none").c_str(), "", "", &list_));
  EXPECT_EQ(SCLS_NO_MORE, scls_filelist_getentry(&context_, &error_, 0, path, &list_));

  const std::string folder(200, 'f'), prefix(50, 'p');
  const auto open = [&](const char* suffix) {
    return scls_filelist_open(&context_, &error_, 0, folder.c_str(), prefix.c_str(), suffix, &list_);
  };
  EXPECT_EQ(1, open("1234567"));
  EXPECT_STREQ("path too long", error_.other);
  EXPECT_EQ(1, open("123456"));  // there is no such folder
  EXPECT_EQ(1, scls_filelist_open(&context_, &error_, 0, nullptr, "", "", &list_));
  EXPECT_STREQ("invalid path arguement", error_.other);
}

TEST_F(FilesTest, ListingsAcceptBackslashes) {
  write_file(folder_.file("file"), "");
  std::string folder = folder_.path();
  std::replace(folder.begin(), folder.end(), '/', '\\');
  ASSERT_EQ(0, scls_filelist_open(&context_, &error_, 0, folder.c_str(), "", "", &list_));
  char path[520];
  EXPECT_EQ(0, scls_filelist_getentry(&context_, &error_, 0, path, &list_));
  EXPECT_EQ(folder_.file("file"), path);
  scls_filelist_close(&context_, &error_, 0, &list_);
}

TEST_F(FilesTest, BlocksAreReadAndWritten) {
  const std::string path = folder_.file("blocks");
  EXPECT_EQ(1, scls_block_open(&context_, &error_, 0, &device_, path.c_str()));
  EXPECT_EQ("unable to open file [" + path + "]", error_.other);
  uint32_t size = 0;
  EXPECT_EQ(1, scls_block_size(&context_, &error_, 0, &device_, &size));

  ASSERT_EQ(0, scls_block_open(&context_, &error_, SCLS_BLOCK_CREATE, &device_, path.c_str()));
  ASSERT_EQ(0, scls_block_size(&context_, &error_, 0, &device_, &size));
  ASSERT_GE(size, 512u);
  char* const buffer = static_cast<char*>(std::aligned_alloc(size, size));
  std::memset(buffer, 'x', size);
  EXPECT_EQ(0, scls_block_write(&context_, &error_, 0, &device_, size, buffer, size));
  EXPECT_EQ(std::string(size, '\0') + std::string(size, 'x'), read_file(path));
  std::memset(buffer, 0, size);
  EXPECT_EQ(0, scls_block_read(&context_, &error_, 0, &device_, size, buffer, size));
  EXPECT_EQ(std::string(size, 'x'), std::string(buffer, size));

  EXPECT_EQ(1, scls_block_read(&context_, &error_, 0, &device_, 2 * size, buffer, size));
  EXPECT_STREQ("unable to ReadFile block [0]", error_.other);
  EXPECT_EQ(1, scls_block_read(&context_, &error_, 0, &device_, 0x80000000, buffer, size));
  EXPECT_STREQ("blockread2", error_.location);
  EXPECT_EQ(0, scls_block_close(&context_, &error_, 0, &device_));
  EXPECT_EQ(1, scls_block_close(&context_, &error_, 0, &device_));
  std::free(buffer);
}

TEST_F(FilesTest, BlocksGoToNoOtherFileOfADaemon) {
  ASSERT_EQ(0, scls_block_open(&context_, &error_, SCLS_BLOCK_CREATE, &device_, folder_.file("a").c_str()));
  serve_with_own_files([&] {
    alignas(4096) char block[4096] = "";
    EXPECT_EQ(1, scls_block_write(&context_, &error_, 0, &device_, 0, block, sizeof block));
    EXPECT_EQ(1, scls_block_read(&context_, &error_, 0, &device_, 0, block, sizeof block));
    EXPECT_EQ(0, scls_block_close(&context_, &error_, 0, &device_));
  });
  EXPECT_EQ(0, scls_block_close(&context_, &error_, 0, &device_));
}

TEST_F(FilesTest, ClosedStreamsLeadNowhere) {
  const std::string before = folder_.file("before"), after = folder_.file("after");
  Child child([&] {
    if (!std::freopen(before.c_str(), "w", stdout)) return 2;
    ::close(STDIN_FILENO);
    std::fputs("kept", stdout);
    if (scls_stdio_nullify(&context_, &error_, 8) != 1 || std::strcmp(error_.other, "Invalid flag") != 0)
      return 3;
    if (scls_stdio_nullify(&context_, &error_, SCLS_STDIN | SCLS_STDOUT) != 0) return 4;
    const int next = ::open(after.c_str(), O_WRONLY | O_CREAT, 0644);
    std::puts("stray");
    std::fflush(stdout);
    return next > STDERR_FILENO && std::getchar() == EOF && scls_tty_is_stdout() == 1 ? 0 : 5;
  });
  EXPECT_EQ(0, child.wait());
  EXPECT_EQ("kept", read_file(before));
  EXPECT_EQ("", read_file(after));
}

TEST_F(FilesTest, PathsAreCompared) {
  const struct {
    const char *path, *other;
    uint32_t length;
    bool equal;
  } cases[] = {{"/a/b", "\\a\\b", 4, true}, {"/a/b", "/a/B", 4, false}, {"/a/b", "/a/c", 3, true},
               {"/a", "/a/b", 4, false},    {"/a", "/a", 100, true},    {"/a", "/a", 0, false}};
  for (const auto& row : cases) {
    EXPECT_EQ(row.equal, scls_comp_path(&context_, &error_, row.path, row.other, row.length) == 0)
        << row.path << " " << row.other << " " << row.length;
  }
  for (const auto& [path, rooted] :
       std::vector<std::pair<const char*, uint32_t>>{{"/", 1}, {"a/b", 0}, {"", 0}}) {
    uint32_t answer = 7;
    EXPECT_EQ(0, scls_path_is_rooted(&error_, 0, path, &answer));
    EXPECT_EQ(rooted, answer) << path;
  }
}

TEST_F(FilesTest, FileSystemsAreFlushed) {
  EXPECT_EQ(0, scls_filesystems_init(&context_, &error_)) << error_.other;
  EXPECT_EQ(0, scls_filesystems_init(&context_, &error_)) << "a second time";
  for (const DiskMount& mount : disk_mounts()) EXPECT_TRUE(fs::exists(mount.place)) << mount.place;
  if (::geteuid() != 0) GTEST_SKIP() << "only root reaches all file systems";
  EXPECT_EQ(0, scls_filesystems_sync(&context_, &error_)) << error_.other;
}

TEST_F(FilesTest, OnlyDisksAreFlushedWhereTheyAreSeen) {
  if (::unshare(CLONE_NEWNS) != 0 || ::mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) != 0) {
    GTEST_SKIP() << "only root can mount";
  }
  const auto place = [&](const char* name) {
    fs::create_directory(folder_.file(name));
    return folder_.file(name);
  };
  const auto mount_at = [](const std::string& place, const char* source) {
    ASSERT_EQ(0, ::mount(source, place.c_str(), "tmpfs", 0, nullptr));
  };
  const std::string first = place("first"), second = place("second"), other = place("other");
  mount_at(other, "//server/share");
  mount_at(other, "/etc/auto.direct");
  mount_at(first, "/dev/disk");
  ASSERT_EQ(0, ::mount(first.c_str(), second.c_str(), nullptr, MS_BIND, nullptr));
  const auto disks_here = [&] {
    std::vector<std::string> places;
    for (const DiskMount& mount : disk_mounts()) {
      if (mount.place.starts_with(folder_.path())) places.push_back(mount.place);
    }
    return places;
  };
  EXPECT_EQ(std::vector{first}, disks_here());
  mount_at(first, "cover");
  EXPECT_EQ(std::vector{second}, disks_here());
  EXPECT_EQ(0, scls_filesystems_sync(&context_, &error_)) << error_.other;
  mount_at(second, "cover");
  EXPECT_EQ(1, scls_filesystems_sync(&context_, &error_)) << "nobody can reach the disk";
}

}  // namespace
}  // namespace qvx
