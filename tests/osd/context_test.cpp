#include <gtest/gtest.h>
#include <signal.h>
#include <unistd.h>

#include <cerrno>

#include "qvx/scls_attribute.h"
#include "qvx/scls_lock.h"
#include "qvx/scls_pid.h"
#include "qvx/scls_unsupported.h"
#include "support/child.h"

namespace qvx {
namespace {

class OsLayer : public testing::Test {
 protected:
  OsLayer() { EXPECT_EQ(scls_meta_ctx_init(&context_, &error_, 0), 0); }
  ~OsLayer() override { scls_meta_ctx_destroy(&context_, &error_); }

  scls_meta_ctx context_;
  slosError error_{};
};

TEST_F(OsLayer, RefusesContextsThatAreNotValid) {
  scls_pid pid{};
  EXPECT_EQ(scls_pid_get_self(&context_, nullptr, 0, &pid), 1);
  context_.initialised = 2;
  EXPECT_EQ(scls_pid_get_self(&context_, &error_, 0, &pid), 1);
  EXPECT_STREQ(error_.operation, "badarg");
  EXPECT_STREQ(error_.location, "pidgetself1");
  EXPECT_STREQ(error_.other, "Unintialized Context");
  EXPECT_EQ(error_.category, -1);
  EXPECT_EQ(scls_set_user_id(&context_, &error_), 1);
  context_.initialised = 1;
  EXPECT_EQ(scls_set_user_id(&context_, &error_), 10);
  EXPECT_STREQ(error_.location, "setusrid2");
}

TEST_F(OsLayer, ReadsTheProcessIdsThatItWrites) {
  struct {
    const char* text;
    int result;
    scls_pid pid;
  } const cases[] = {
      {"4242", 0, {4242, 0, 9}},          {"4242-17", 1, {4242, 17, 9}}, {"4242-17-5", 0, {4242, 17, 5}},
      {"--4242--17-5", 0, {4242, 17, 5}}, {"---", 1, {0, 0, 9}},         {"abc", 0, {0, 0, 9}},
  };
  for (const auto& row : cases) {
    scls_pid pid{1, 1, 9};
    EXPECT_EQ(scls_pid_from_string(&context_, &error_, 0, &pid, row.text), row.result) << row.text;
    EXPECT_EQ(pid.process, row.pid.process) << row.text;
    EXPECT_EQ(pid.thread, row.pid.thread) << row.text;
    EXPECT_EQ(pid.created, row.pid.created) << row.text;
  }

  char text[64];
  uint32_t length = 0;
  const scls_pid pid{4242, 17, 5};
  EXPECT_EQ(scls_pid_to_string(&context_, &error_, 0, &pid, text, &length), 0);
  EXPECT_STREQ(text, "4242");
  EXPECT_EQ(length, 4u);
  sscoreserverflag = 1;
  EXPECT_EQ(scls_pid_to_string(&context_, &error_, 0, &pid, text, &length), 0);
  EXPECT_STREQ(text, "4242-17-5");
  scls_pid self{};
  EXPECT_EQ(scls_pid_get_self(&context_, &error_, 0, &self), 0);
  EXPECT_EQ(self.thread, uint32_t(::getpid()));
  EXPECT_GT(self.created, 130'000'000'000'000'000u);  // this century
  const scls_process started{.state = 1, .pid = 4242, .inside = nullptr, .unused = {}};
  EXPECT_EQ(scls_pid_from_hdl(&context_, &error_, 0, &started, &self), 0);
  EXPECT_EQ(self.process, 4242u);
  EXPECT_EQ(self.thread, 0u);
}

TEST_F(OsLayer, ThreadIdsNeedANumber) {
  uint32_t tid = 7;
  EXPECT_EQ(scls_tid_from_string(&context_, &error_, 0, &tid, "123"), 0);
  EXPECT_EQ(tid, 123u);
  for (const char* const bad : {"x", "", "4294967296"}) {
    tid = 7;
    EXPECT_EQ(scls_tid_from_string(&context_, &error_, 0, &tid, bad), 1) << bad;
    EXPECT_EQ(tid, 0u) << bad;
  }
}

TEST_F(OsLayer, KillsOneProcessAndNeverAGroup) {
  Child child([] {
    ::pause();
    return 0;
  });
  const scls_pid target{uint32_t(child.pid()), 0, 0};
  EXPECT_EQ(scls_process_kill_by_pid(&context_, &error_, 0, &target), 0);
  EXPECT_EQ(child.wait(), 128 + SIGKILL);
  for (const uint32_t group : {0u, uint32_t(-1), uint32_t(-child.pid())}) {
    const scls_pid bad{group, 0, 0};
    EXPECT_EQ(scls_process_kill_by_pid(&context_, &error_, 0, &bad), 1);
    EXPECT_STREQ(error_.location, "killpid1");
  }
}

TEST(Locks, DoNothingInAServerHost) {
  pthread_mutex_t mutex;
  EXPECT_EQ(sclsumxi(nullptr, &mutex), 0);
  sclsumxa(nullptr, &mutex);
  EXPECT_EQ(::pthread_mutex_trylock(&mutex), EBUSY);
  sscoreserverflag = 1;
  sclsumxa(nullptr, &mutex);  // doesn't wait
  sclsumxr(nullptr, &mutex);
  EXPECT_EQ(::pthread_mutex_trylock(&mutex), EBUSY);
  sscoreserverflag = 0;
  sclsumxr(nullptr, &mutex);
  EXPECT_EQ(sclsumxd(nullptr, &mutex), 0);
}

}  // namespace
}  // namespace qvx
