/*
 * Checks where the log of a client program lies, what it is called and which levels apply, by
 * calling clscfpinit with various names and homes and looking at the files afterwards. Logs are
 * expected below the home in log/HOST/SERVICE/PROGRAM.log, with "client" as the service when none
 * is given, and clscfpterm gets the same service name as clscfpinit. Some tests go below that
 * layer and call the configuration function, clsdinit or the level functions themselves.
 */
#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>
#include <string>

#include "diag/alerts.h"
#include "platform/environment.h"
#include "platform/text.h"
#include "qvx/clscfp.h"
#include "qvx/clsd.h"
#include "qvx/clsd_settings.h"
#include "qvx/clsu.h"
#include "qvx/clsu_level.h"
#include "support/temp_dir.h"

namespace qvx {
namespace {

class ClientLog : public testing::Test {
 protected:
  // Sets the home anew for each test, so a test may change or unset QUARVEX_HOME without effect on
  // those that follow.
  ClientLog() {
    set_env("QUARVEX_HOME", home_.path().c_str());
    char host[256];
    clsuhost(host, sizeof host, nullptr);
    logs_ = home_.file("log/" + std::string(host));
    alerts_ = logs_ + "/alert" + host + ".log";
  }

  TempDir home_;
  std::string logs_, alerts_;
};

TEST_F(ClientLog, IsNamedAfterTheProgram) {
  // The missing service becomes "client" in both the folder and the banner. CLSCFP_PID adds the
  // process id to the file name, and the third argument ends the banner line.
  EXPECT_EQ(clscfpinit("app", nullptr, "extra", nullptr, 0, CLSCFP_PID | CLSCFP_BANNER, nullptr), 0);
  const std::string id = std::to_string(::getpid());
  const std::string log = read_file(logs_ + "/client/app_" + id + ".log");
  EXPECT_NE(log.find("app client START pid=" + id + " extra\n"), log.npos) << log;
  clscfpterm(nullptr);
  EXPECT_EQ(clsdinited(), 0);
}

TEST_F(ClientLog, ServiceNamedAsTheProgramIsNotRepeated) {
  testing::internal::CaptureStdout();
  // CLSCFP_BANNER also prints the banner to standard output, which is captured here. With equal
  // names it must not read "client client START".
  EXPECT_EQ(clscfpinit("client", "client", nullptr, nullptr, 0, CLSCFP_BANNER, nullptr), 0);
  const std::string banner = "client START pid=" + std::to_string(::getpid());
  EXPECT_NE(testing::internal::GetCapturedStdout().find(banner), std::string::npos);
  EXPECT_EQ(read_file(logs_ + "/client/client.log").find("client " + banner), std::string::npos);
  clscfpterm("client");
}

TEST_F(ClientLog, WithoutAProgramHasNoAlertLog) {
  EXPECT_EQ(clscfpinit(nullptr, nullptr, nullptr, nullptr, 0, 0, nullptr), 0);
  char name[300];
  // The start itself succeeds without a program name; asking for the name of the alert log is what
  // gives -4.
  EXPECT_EQ(clsdget_alertname(name, sizeof name), -4);
  clscfpterm(nullptr);
}

TEST_F(ClientLog, StaysInItsFolderWhenNamedByAPath) {
  // The leading slash does not make the service an absolute path: it is joined to the log
  // directory, and the folders are created there.
  EXPECT_EQ(clscfpinit("app", "/proc/app", nullptr, nullptr, 0, 0, nullptr), 0);
  clsdwrft("a line");
  EXPECT_TRUE(std::filesystem::exists(logs_ + "/proc/app/app.log"));
  clscfpterm("/proc/app");
}

/// Settings of a program that keeps its log to itself.
int32_t configure_privately(void* config, uint32_t value, uint32_t threaded) {
  const int32_t result = vorelwconfig(config, value, threaded);
  // Comes after vorelwconfig so that these rights are the last ones set. The digits stand for
  // owner, group and others, which gives the 0600 checked below.
  clsdset_logperm(6, 0, 0);
  return result;
}

TEST_F(ClientLog, OfOneWhoComesLaterLeavesAPrivateLogPrivate) {
  clscfpcfg config{};
  config.configure = configure_privately;
  ASSERT_EQ(clscfpinit("app", nullptr, nullptr, nullptr, 0, 0, &config), 0);
  clsdwrft("a line");
  const auto rights = [this] {
    return unsigned(std::filesystem::status(logs_ + "/client/app.log").permissions());
  };
  EXPECT_EQ(rights(), 0600u);
  // The result is 1 rather than 0 because a client is already running. This caller brings no
  // configuration of its own, and its defaults must not reach the log that is open.
  EXPECT_EQ(clscfpinit("tool", "tool", nullptr, nullptr, 0, 0, nullptr), 1);
  EXPECT_EQ(rights(), 0600u);
}

TEST_F(ClientLog, LongNamesAreCut) {
  EXPECT_EQ(clscfpinit(std::string(200, 'x').c_str(), "tool", nullptr, nullptr, 0, 0, nullptr), 0);
  clsdwrft("a line");
  // 127 of the 200 characters remain, and the ending is added after the cut.
  EXPECT_TRUE(std::filesystem::exists(logs_ + "/tool/" + std::string(127, 'x') + ".log"));
  clscfpterm("tool");
}

TEST_F(ClientLog, IsNamedAfterAProgramWithAPath) {
  // The second path is longer than the 127 characters left of a long name, so the folders have to
  // be taken off before the cut; otherwise "long" would be lost.
  for (const std::string& path : {std::string("bin/short"), home_.file(std::string(127, 'd') + "/long")}) {
    EXPECT_EQ(clscfpinit(path.c_str(), nullptr, nullptr, nullptr, 0, 0, nullptr), 0);
    clsdwrft("a line");
    // Starts at the last slash, so it is "/short" or "/long" and needs no separator when joined to
    // the folder.
    const std::string name = path.substr(path.rfind('/'));
    EXPECT_TRUE(std::filesystem::exists(logs_ + "/client" + name + ".log")) << path;
    clscfpterm(nullptr);
  }
}

TEST_F(ClientLog, LiesBelowAHomeWithALongName) {
  // Adds a folder of 200 letters to the temporary path; neither the log nor the alert log may fail
  // because of that length.
  set_env("QUARVEX_HOME", home_.file(std::string(200, 'h')).c_str());
  EXPECT_EQ(clscfpinit("app", nullptr, nullptr, nullptr, 0, 0, nullptr), 0);
  EXPECT_GT(clsdwrft("a line"), 0);
  EXPECT_EQ(alerts_have_place(), 1);
  clscfpterm(nullptr);
}

TEST_F(ClientLog, IsStartedWhenItsHomeIsFound) {
  unset_env("QUARVEX_HOME");
  EXPECT_EQ(clscfpinit("app", nullptr, nullptr, nullptr, 0, 0, nullptr), -1);
  EXPECT_EQ(clsdinited(), 0);
  // Components can be registered although the start has failed. Both pointers have to stay valid
  // across the later start: this one keeps the level 3 set below, the other takes 5 from the file.
  clsdcid* const early = clsdcompreg(nullptr, "EARLY", 0, 0, 2, 0);
  ASSERT_TRUE(early) << "others go by its level";
  clsdset_loglvl(early, 3);
  const clsdcid* const in_file = clsdcompreg(nullptr, "IN_FILE", 0, 0, 0, 0);

  set_env("QUARVEX_HOME", home_.path().c_str());
  // clscfpinit reads app.ini while it starts, so folder and file must exist before the call.
  std::filesystem::create_directories(logs_ + "/admin");
  write_file(logs_ + "/admin/app.ini", "comploglvl=IN_FILE:5;\n");
  EXPECT_EQ(clscfpinit("app", nullptr, nullptr, nullptr, 0, 0, nullptr), 0);
  EXPECT_EQ(in_file->log_level, 5u);
  EXPECT_GT(clsdprintft(early, 3, "a line"), 0);
  EXPECT_EQ(clsdgetcompid("EARLY"), early);
  clscfpterm(nullptr);
  EXPECT_EQ(clsdinited(), 0);
}

TEST_F(ClientLog, WithoutAHomeAllDirectoriesMustBeGiven) {
  unset_env("QUARVEX_HOME");
  vorelwcfg config{};
  // One directory is not enough: with no home to derive the others from, the configuration fails.
  config.log_directory = home_.path().c_str();
  EXPECT_EQ(vorelwconfig(&config, 0, 0), -1);
}

TEST_F(ClientLog, WithoutAHomeLacksTheOutputsThatItsCallerAskedFor) {
  unset_env("QUARVEX_HOME");
  for (uint32_t missing = 1; missing < 8; ++missing) {
    vorelwcfg config{};
    clsdusrcbk callbacks{};
    // For missing = 5 the mode is 10, and the status has to be CLSD_STATUS_CONFIG combined with 5.
    callbacks.callback_mode = missing << 1;  // CLSD_OUTPUT_... and CLSD_STATUS_NO_... have the same order
    uint32_t status = 0;
    EXPECT_EQ(clsdinit(vorelwconfig, &config, &callbacks, 0, 0, &status), 2);
    EXPECT_EQ(status, CLSD_STATUS_CONFIG | missing);
    EXPECT_EQ(clsdinitcheck(&status), 2);
    // A result of 2 still leaves something to check and to end, so each round cleans up before the
    // next clsdinit.
    clsdterm();
  }
}

TEST_F(ClientLog, LevelsComeFromTheEnvironment) {
  // The rows fix the rules of the list: a later entry beats an earlier one, names must match as a
  // whole, spaces are ignored, and a colon may replace the equals sign. In "A:B=3" the colon
  // belongs to the name, because an equals sign follows.
  struct {
    const char* list;
    const char* module;
    int result;
    uint32_t level;
  } const cases[] = {{"RD=2,RD=4", "RD", 0, 4},    {"XRD=2", "RD", 1, 0},    {"RD", "RD", 1, 0},
                     {" RD = 3 ,A=1", "RD", 0, 3}, {"", "RD", 1, 0},         {"RD=x", "RD", 1, 0},
                     {"RD=3;A=1", "RD", 0, 3},     {"A:1,RD:3", "RD", 0, 3}, {"A:B=3", "A:B", 0, 3}};
  for (const auto& row : cases) {
    set_env("QVX_DAEMON_LOGGING_LEVELS", row.list);
    // Starts at 9 to show that a failed search writes 0 instead of leaving the value alone.
    uint32_t level = 9;
    EXPECT_EQ(clsu_get_ENV_level("QVX_DAEMON_LOGGING_LEVELS", row.module, &level), row.result) << row.list;
    EXPECT_EQ(level, row.level) << row.list;
  }
  ASSERT_EQ(clscfpinit("app", nullptr, nullptr, nullptr, 0, 0, nullptr), 0);
  set_env("QVX_DAEMON_LOGGING_LEVELS", "XRD=3,RD=2,NEG=-1");
  set_env("QVX_DAEMON_TRACING_LEVELS", "RD=5,OTHER=1,,");
  // Afterwards each name from either list has a component. A name found in one list has 0 for the
  // other kind, as OTHER has for its log level, and a negative level becomes 0.
  clsu_load_ENV_levels(nullptr);
  for (const auto& [name, log, trace] : {std::tuple("XRD", 3u, 0), std::tuple("RD", 2u, 5),
                                         std::tuple("NEG", 0u, 0), std::tuple("OTHER", 0u, 1)}) {
    const clsdcid* const component = clsdgetcompid(name);
    ASSERT_TRUE(component) << name;
    EXPECT_EQ(component->log_level, log) << name;
    EXPECT_EQ(component->trace_level, trace) << name;
  }

  // The function takes no component, so PEGRACLI has to be registered before the calls. What is
  // checked is the state after the third of them.
  clsdcid* const client = clsdcompreg(nullptr, "PEGRACLI", 0, 0, 0, 0);
  vorelwset_pegralvl(25);
  vorelwset_pegralvl(37);
  vorelwset_pegralvl(180);
  EXPECT_EQ(client->log_level, 5u);
  EXPECT_EQ(client->trace_level, 7);
  clscfpterm(nullptr);
}

}  // namespace
}  // namespace qvx
