/*
 * Runs calls of the logging service, the path and property functions, standard input, level
 * settings and registry copies while memory runs short, and accepts two outcomes: success, or the
 * error code that belongs to the call. All tests but one hand a lambda to run_short_of_memory;
 * inside it worked() pairs a result with the failure allowed for it and tells whether the checks
 * of a success apply. Work of the test itself that allocates is put under an EnoughMemory, which
 * holds for its scope. Lambdas that write logs or replace keys put things back, so that they can
 * run again.
 */
#include <gtest/gtest.h>
#include <sys/resource.h>

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <optional>
#include <thread>

#include "platform/environment.h"
#include "platform/registry/key_store.h"
#include "qvx/clscfp.h"
#include "qvx/clsd.h"
#include "qvx/clsd_alert.h"
#include "qvx/clsd_service.h"
#include "qvx/clsd_settings.h"
#include "qvx/clse.h"
#include "qvx/clso.h"
#include "qvx/clsp.h"
#include "qvx/clsu.h"
#include "qvx/clsu_level.h"
#include "qvx/clsupropmap.h"
#include "qvx/scls_attribute.h"
#include "support/short_of_memory.h"
#include "support/temp_dir.h"

namespace qvx {
namespace {

TEST(NoMemory, ThreadWithAServiceOfItsOwnEnds) {
  run_short_of_memory([] {
    // With this flag set a service belongs to the thread that starts it. The one below is not
    // terminated by any call, so the end of its thread has to end it, short of memory or not.
    sscoreserverflag = 1;
    // Starting a std::thread allocates and throws if it cannot, hence memory for that step. The
    // optional lets the test give it up in mid-scope, so that the shortage is back before the
    // join.
    std::optional<EnoughMemory> to_begin(std::in_place);
    std::thread caller([] {
      uint32_t status;
      clsdinit(nullptr, nullptr, nullptr, 0, 0, &status);
    });
    to_begin.reset();
    caller.join();
  });
}

/// With and without a thread that writes the lines.
class NoMemoryToLog : public testing::TestWithParam<uint32_t> {};

TEST_P(NoMemoryToLog, Service) {
  const TempDir dir;
  const std::string log = dir.file("test.log"), alerts = dir.file("alerttest.log");
  const std::string long_text(3000, 'x');
  run_short_of_memory([&] {
    const auto configure = [](void* directory, uint32_t, uint32_t) -> int32_t {
      const auto* const place = static_cast<const char*>(directory);
      // A place that cannot be set makes this answer 7. After clsdinit the same 7 is the failure
      // allowed if the service is up all the same, and -1 if it is not.
      return clsdset_logloc(place, "test", 1) || clsdset_alertloc(place, "test") ? 7 : 0;
    };
    uint32_t status;
    const int32_t started =
        clsdinit(configure, const_cast<char*>(dir.path().c_str()), nullptr, GetParam(), 0, &status);
    if (started != 2) worked(started, clsdinited() ? 7 : -1);  // 2: without a thread
    if (started != 0) return clsdterm();

    // The negation turns a null handle into 1 and a good one into 0, the form in which worked()
    // takes a result.
    worked(!clsdcompreg("a component of the test", "famine", 0, 0, 0, 0), 1);
    const int32_t line = clsdprintft(nullptr, 0, "a line");
    const int32_t long_line = clsdprintft(nullptr, 0, "%s", long_text.c_str());
    const int32_t alert = clsd_alertprintft(9, "a file with a long name");
    clsdfflush(4);
    clsdterm();
    const EnoughMemory for_the_checks;
    EXPECT_EQ(clsdinited(), 0);
    // These calls answer with a positive number on success, so only negative results go to
    // worked(). They are judged here, after clsdterm, when the files are complete and there is
    // memory to read them.
    if (line < 0) worked(line, -8);
    if (long_line < 0) worked(long_line, -8);
    if (alert < 0) worked(alert, -1);
    const bool lost = read_file(log).find("log messages dropped") != std::string::npos;
    // A positive result promises that the line is in the log or counted in a warning about dropped
    // messages; a refused line must show up in neither way.
    EXPECT_EQ(line > 0, lost || read_file(log).find("a line") != std::string::npos) << line;
    EXPECT_EQ(alert > 0, read_file(alerts).find("a file with a long name") != std::string::npos) << alert;
    // Without the removal a later run would find the lines of an earlier one and take a lost line
    // for a written one.
    std::remove(log.c_str());
    std::remove(alerts.c_str());
  });
}

INSTANTIATE_TEST_SUITE_P(Modes, NoMemoryToLog, testing::Values(0, CLSD_INIT_THREAD));

TEST(NoMemory, PathsAndProperties) {
  run_short_of_memory([] {
    clseCtx context;  // there is no home, so the answer is always the same
    clse_init(&context);
    char path[300];
    size_t size = sizeof path;
    EXPECT_EQ(clse_get_vorel_home(&context, path, &size), CLSE_NOT_SET);
    clse_close(&context);

    clsupropmap map;
    clsupropmap_initialize(&map, 200, CLSUPROPMAP_THREAD_SAFE);
    clsupropmap_op_property(&map, 150, 1);
    // If the room for the 200 properties could not be had, bits is null; setting property 150 then
    // has no effect and asking for it answers false.
    EXPECT_EQ(clsupropmap_has_property(&map, 150), map.bits != nullptr);
    clsupropmap_to_str(&map, path, sizeof path);
    clsupropmap_uninitialize(&map);

    scls_pid* pid = nullptr;
    char* text = nullptr;
    size_t length;
    if (worked(!clsugetpidandpidstring(&pid, &text, &length), 1)) {
      EXPECT_EQ(std::strlen(text), length);
    }
    // Reached after a failure too, which is why both pointers start as null.
    clsuslmfree(nullptr, pid);
    clsuslmfree(nullptr, text);
  });
}

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)  // which need memory of their own
TEST(NoMemory, HomeThatCannotBeSet) {
  const std::string home(100'000'000, 'x');  // the C library copies it
  clseCtx context;
  clse_init(&context);
  // The string is built before the limit falls to 0, since afterwards no new mapping succeeds. Its
  // 100,000,000 characters are too many for free heap already mapped, so the copy has to fail with
  // ENOMEM, where a short home might still fit.
  const rlimit no_more{0, RLIM_INFINITY};
  ASSERT_EQ(::setrlimit(RLIMIT_AS, &no_more), 0);
  uint32_t code = 0;
  EXPECT_EQ(clse_set_quarvex_home(&context, home.c_str()), CLSE_CANNOT_SET);
  clse_get_error_code(&context, &code);
  EXPECT_EQ(code, uint32_t(ENOMEM));
}
#endif

TEST(NoMemory, StandardInput) {
  const TempDir dir;
  const std::string line = "a line with more than a few characters";
  write_file(dir.file("in"), line + "\n" + line + "\n");
  run_short_of_memory([&] {
    {
      // Ends with the inner block, so that freopen has its memory but the read below meets the
      // shortage.
      const EnoughMemory for_the_file;
      ASSERT_TRUE(std::freopen(dir.file("in").c_str(), "r", stdin));
    }
    char text[200];
    if (!worked(clsp_readStdin(text, sizeof text), CLSP_FAILED)) return;
    const EnoughMemory for_the_check;
    // A line end comes back as the byte 1, the last one included: two lines of 38 characters give
    // 78, well within the buffer of 200.
    EXPECT_EQ(text, line + "\1" + line + "\1");
  });
}

TEST(NoMemory, PlaceOfTheLog) {
  const TempDir home;
  set_env("QUARVEX_HOME", home.path().c_str());
  run_short_of_memory([&] {
    const int32_t started = clscfpinit("app", nullptr, nullptr, nullptr, 0, 0, nullptr);
    char name[300];
    if (started == 0) {
      EXPECT_NE(clsdget_logname(name, sizeof name), -4);
    }
    clscfpterm(nullptr);
  });
}

TEST(NoMemory, Levels) {
  ::setenv("QVX_DAEMON_LOGGING_LEVELS", "FIRST_ONE=1,SECOND_ONE_WITH_A_LONG_NAME=2", 1);
  run_short_of_memory([] {
    uint32_t level = 0;
    // The name asked for is the second in the list, so the answer 2 also shows that the entry
    // before it was passed over.
    if (worked(clsu_get_ENV_level("QVX_DAEMON_LOGGING_LEVELS", "SECOND_ONE_WITH_A_LONG_NAME", &level), 1)) {
      EXPECT_EQ(level, 2u);
    }
    worked(clsu_load_ENV_levels(nullptr), 1);
  });
}

TEST(NoMemory, CopyOfRegistryKeys) {
  const KeyStore from(0x30000), to(3);
  from.set("VOREL.tree.branch_with_a_long_name.leaf", KeyValue::text("a text that is rather long"));
  to.set("VOREL.copy.old", {});
  run_short_of_memory([&] {
    qvx_registry *local = nullptr, *cluster = nullptr;
    if (worked(qvx_registry_open(0x30000, &local, nullptr, 0), 12) &&
        worked(qvx_registry_open(3, &cluster, nullptr, 0), 12)) {
      const bool copied = worked(clso_copykey(&local, local, cluster, "VOREL.tree", "VOREL.copy",
                                              CLSO_COPY_SUBKEYS | CLSO_COPY_REPLACE),
                                 3);
      const EnoughMemory for_the_checks;
      // The copy is all or nothing: after a failure the old key is still there and the new leaf is
      // not, after a success it is the other way round.
      EXPECT_EQ(to.contains("VOREL.copy.old"), !copied);
      EXPECT_EQ(to.contains("VOREL.copy.branch_with_a_long_name.leaf"), copied);
      // Only a successful copy has replaced the old key, so only then must the starting state be
      // rebuilt for another run.
      if (copied) {
        to.remove("VOREL.copy");
        to.set("VOREL.copy.old", {});
      }
    }
    qvx_registry_close(local);
    qvx_registry_close(cluster);
  });
}

}  // namespace
}  // namespace qvx
