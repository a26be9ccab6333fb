#include <gtest/gtest.h>
#include <pthread.h>
#include <signal.h>
#include <sys/socket.h>
#include <sys/un.h>

#include <atomic>
#include <chrono>
#include <cstring>
#include <regex>
#include <thread>

#include "platform/host_paths.h"
#include "platform/unique_fd.h"
#include "qvx/clsd.h"
#include "qvx/sclsemlog.h"
#include "support/closing_daemon.h"
#include "support/temp_dir.h"

namespace qvx {
namespace {

/// With a system log of the test's own.
class EventLogTest : public testing::Test {
 protected:
  EventLogTest() {
    path_ = folder_.file("log");
    host_paths.system_log = path_.c_str();
  }

  void serve() {
    ::unlink(path_.c_str());
    server_ = UniqueFd(::socket(AF_UNIX, SOCK_DGRAM | SOCK_NONBLOCK, 0));
    sockaddr_un address{};
    address.sun_family = AF_UNIX;
    std::strcpy(address.sun_path, path_.c_str());
    ASSERT_EQ(0, ::bind(server_.get(), reinterpret_cast<sockaddr*>(&address), sizeof address));
  }

  /// The next message without its time.
  std::string message() {
    char text[4096];
    const ssize_t length = ::recv(server_.get(), text, sizeof text, 0);
    return std::regex_replace(std::string(text, size_t(std::max<ssize_t>(length, 0))),
                              std::regex(R"([A-Z][a-z][a-z] [ 123]\d \d\d:\d\d:\d\d )"), "TIME ");
  }

  TempDir folder_;
  std::string path_;
  UniqueFd server_;
  slosError error_ = {};
};

TEST_F(EventLogTest, TakesMessagesOfEachLevel) {
  EXPECT_EQ(nullptr, sclsemlog_open(&error_, "any", 0, SCLSEMLOG_SYSTEM));
  EXPECT_EQ(1, error_.category);
  serve();
  sclsemlog* const log = sclsemlog_open(&error_, "any", 0, SCLSEMLOG_SYSTEM);
  ASSERT_NE(nullptr, log);
  const std::string name = "TIME QvxClsem[" + std::to_string(::getpid()) + "]: ";
  const std::pair<uint32_t, const char*> levels[] = {
      {2, "<30>"}, {3, "<28>"}, {5, "<27>"}, {8, "<27>"}, {9, "<30>"}};
  for (const auto& [level, priority] : levels) {
    EXPECT_EQ(0, sclsemlog_log(log, &error_, level, "%s %d", "text", 5));
    EXPECT_EQ(priority + name + "text 5", message());
  }
  EXPECT_EQ(0, sclsemlog_log(log, &error_, 0, "%s", std::string(2000, 'x').c_str()));
  EXPECT_EQ("<30>" + name + std::string(1023, 'x'), message());

  serve();  // anew, as after an update
  EXPECT_EQ(0, sclsemlog_log(log, &error_, 0, "later"));
  EXPECT_EQ("<30>" + name + "later", message());
  server_.reset();
  EXPECT_EQ(1, sclsemlog_log(log, &error_, 0, "lost"));
  EXPECT_STREQ("ReportEvent", error_.operation);
  EXPECT_EQ(0, sclsemlog_close(log, &error_));
}

TEST_F(EventLogTest, TakesMessagesOfADaemonThatHasClosedAllDescriptors) {
  serve();
  sclsemlog* const log = sclsemlog_open(&error_, "any", 0, SCLSEMLOG_SYSTEM);
  serve_with_own_files([&] {
    EXPECT_EQ(0, sclsemlog_log(log, &error_, 0, "from a daemon"));
    EXPECT_EQ(0, sclsemlog_close(log, &error_));
  });
  EXPECT_TRUE(message().ends_with(": from a daemon"));
  EXPECT_EQ(0, sclsemlog_close(log, &error_));
}

TEST_F(EventLogTest, WaitsForRoomWhateverSignalsCome) {
  serve();
  sclsemlog* const log = sclsemlog_open(&error_, "any", 0, SCLSEMLOG_SYSTEM);
  ASSERT_NE(nullptr, log);
  const UniqueFd other(::socket(AF_UNIX, SOCK_DGRAM | SOCK_NONBLOCK, 0));
  sockaddr_un address{};
  address.sun_family = AF_UNIX;
  std::strcpy(address.sun_path, path_.c_str());
  while (::sendto(other.get(), "x", 1, 0, reinterpret_cast<sockaddr*>(&address), sizeof address) == 1)
    continue;

  static std::atomic<int> signals = 0;
  ::signal(SIGUSR1, [](int) { ++signals; });
  std::thread log_service([this, caller = ::pthread_self()] {
    // The thread sanitizer may keep a signal back until the caller's next call.
    for (; signals < 20; std::this_thread::sleep_for(std::chrono::milliseconds(1)))
      ::pthread_kill(caller, SIGUSR1);
    while (!message().empty()) continue;
  });
  EXPECT_EQ(0, sclsemlog_log(log, &error_, 0, "in time"));
  log_service.join();
  EXPECT_EQ(0, sclsemlog_close(log, &error_));
}

TEST_F(EventLogTest, TakesMessagesOfTheDiagnostics) {
  EXPECT_EQ(-1, clsdslog("nobody listens"));
  serve();
  EXPECT_EQ(0, clsdslog("%s", "told"));
  EXPECT_EQ("<14>TIME QvxClsem[" + std::to_string(::getpid()) + "]: told", message());
}

}  // namespace
}  // namespace qvx
