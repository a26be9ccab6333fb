/*
 * Runs clssscheck() and compares both its return code and the text it prints through a callback,
 * first against a scripted daemon that is away or refuses, then against a SynchronizationDaemon.
 */
#include <gtest/gtest.h>

#include <cstdarg>

#include "css/scripted_peer.h"
#include "css/synchronization_daemon.h"
#include "platform/text.h"

namespace qvx::css {
namespace {

// Has the printf-like form that clssscheck() calls; the first argument is the caller's own
// pointer, here the string to append to.
int append(void* text, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  *static_cast<std::string*>(text) += vformat(format, arguments);
  va_end(arguments);
  return 0;
}

std::string check(uint32_t expected) {
  std::string text;
  EXPECT_EQ(clssscheck(&text, append), expected) << text;
  return text;
}

TEST(SelfTest, TellsEachStep) {
  ScriptedPeer daemon;
  daemon.set_running(false);
  EXPECT_EQ(check(CLSSRET_FAILURE), "Connection to CSS daemon failed, rc 3\n");
  // Without a callback the check must still run and return its code.
  EXPECT_EQ(clssscheck(nullptr, nullptr), uint32_t(CLSSRET_FAILURE));
  daemon.set_running(true);
  // Groups and locks both join with type 6, so one refusal fails both steps. The lock is tried
  // even though the group has failed.
  daemon.answer(6, Bytes::reply(6, 56, -12));
  EXPECT_EQ(check(CLSSRET_BUSY),
            "Connection to CSS daemon established\n"
            "CSS group registration failed, rc 17\n"
            "CSS mutex lock obtain failed, rc 17\n");
}

/// Over a real connection.
TEST(SelfTest, Works) {
  const SynchronizationDaemon daemon;
  EXPECT_EQ(check(CLSSRET_SUCCESS),
            "Connection to CSS daemon established\n"
            "CSS group registration successful\n"
            "CSS mutex lock obtained\n");
}

}  // namespace
}  // namespace qvx::css
