#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>

#include "platform/mounts.h"
#include "qvx/scls_file.h"
#include "qvx/scls_node.h"
#include "qvx/sclsctss.h"
#include "qvx/sclslg.h"
#include "support/short_of_memory.h"
#include "support/temp_dir.h"

namespace qvx {
namespace {

TEST(NoMemoryOnTheNode, Listings) {
  const TempDir folder;
  for (const char* const path : {"folder/first", "folder/second"}) {
    std::filesystem::create_directories(folder.file(path));
    write_file(folder.file(path) + "/a file with a rather long name", "");
  }
  run_short_of_memory([&] {
    scls_meta_ctx context;
    slosError error;
    scls_filelist list;
    char path[520];
    scls_meta_ctx_init(&context, &error, 0);
    if (!worked(scls_filelist_open(&context, &error, SCLS_FILELIST_RECURSIVE, folder.path().c_str(), "a", "",
                                   &list),
                SCLS_FAILURE)) {
      return;
    }
    int files = 0, result;
    while ((result = scls_filelist_getentry(&context, &error, 0, path, &list)) == 0) ++files;
    if (result == SCLS_NO_MORE) {
      EXPECT_EQ(2, files);
    }
    scls_filelist_close(&context, &error, 0, &list);
  });
}

TEST(NoMemoryOnTheNode, FileSystems) {
  const size_t all = disk_mounts().size();
  run_short_of_memory([=] {
    try {
      EXPECT_EQ(all, disk_mounts().size());
    } catch (const std::bad_alloc&) {
    }
    scls_meta_ctx context;
    slosError error;
    scls_meta_ctx_init(&context, &error, 0);
    worked(scls_filesystems_init(&context, &error), SCLS_FAILURE);
    scls_meta_ctx_destroy(&context, &error);
  });
}

TEST(NoMemoryOnTheNode, ClockThatRefuses) {
  run_short_of_memory([] {
    slosError error;
    const sclsctss_time no_time{0, -1};
    EXPECT_EQ(sclsctss_set_timeofday(&error, &no_time), SCLS_FAILURE);
    EXPECT_STREQ(error.other, "Invalid argument");
  });
}

TEST(NoMemoryOnTheNode, LastGasp) {
  const TempDir home;
  ::setenv("QUARVEX_HOME", home.path().c_str(), 1);
  run_short_of_memory([] {
    sclslgctx context;
    char messages[1000];
    uint32_t length;
    slosError error;
    const uint32_t result =
        sclslgInit(&context, "tester", 0, "node1", "", "", 39748, messages, sizeof messages, &length);
    if (worked(result, 2)) {
      EXPECT_EQ(0u, sclslgTerm(&context, 0, messages, sizeof messages, &length));
    }
    worked(sclslgGetLocation(&error, messages, sizeof messages, "node1"), 2);
  });
}

TEST(NoMemoryOnTheNode, TimeService) {
  run_short_of_memory([] {
    scls_meta_ctx context;
    slosError error;
    uint32_t status;
    clsdcid component{};
    worked(sclsctss_get_vendor_sw_status(&error, &component, &context, &status), 1);
  });
}

}  // namespace
}  // namespace qvx
