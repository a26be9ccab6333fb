// Threads that share a context, and a context that ends while a call waits.

#include <atomic>
#include <chrono>
#include <future>
#include <thread>

#include "profile_fixture.h"
#include "qvx/clskiveo_daemon.h"
#include "qvx/clskiveo_discovery.h"
#include "qvx/clskiveo_signature.h"
#include "support/profile_daemon.h"
#include "support/responder.h"

namespace qvx::profile_test {
namespace {

// The wallets are there before a context starts. Each test calls start() with its own flags and
// has to end the context itself, so one test can use several in turn.
struct Threads : testing::Test {
  Threads() { home_.add_wallets(); }

  void start(uint32_t flags) {
    ASSERT_EQ(clskiveo_Init(&context_, CLSKIVEO_THREADED | flags, CLSKIVEO_PEER, 0, nullptr), 0u);
  }

  clskiveop* make(const std::string& text) {
    clskiveop* profile = nullptr;
    EXPECT_EQ(clskiveo_makeProfile(context_, &profile), 0u);
    EXPECT_EQ(clskiveo_profileSetXmlText(profile, text.c_str()), 0u);
    return profile;
  }

  std::string signed_text() {
    clskiveop* const profile = make(profile_text());
    const char* text = "";
    uint32_t length;
    EXPECT_EQ(clskiveo_profileSign(profile, CLSKIVEO_PEER, 0, nullptr), 0u);
    EXPECT_EQ(clskiveo_profileGetXmlTextRef(profile, &text, &length), 0u);
    // The text belongs to the profile, so it is copied before the profile is destroyed.
    const std::string copy = text;
    clskiveo_profileDestroy(profile);
    return copy;
  }

  ProfileHome home_;
  clskiveocx* context_ = nullptr;
};

// Takes over the profile and destroys it, so callers can pass on what they have just fetched or
// made.
void verify(clskiveop* profile) {
  ASSERT_NE(profile, nullptr);
  EXPECT_EQ(clskiveo_profileVerify(profile, CLSKIVEO_PEER), CLSKIVEO_SIG_VALPEER);
  clskiveo_profileDestroy(profile);
}

TEST_F(Threads, ShareAContext) {
  constexpr int kRounds = 20;
  const auto responder = Responder::make();  // without one the search only takes its time
  start(0);
  const std::string text = signed_text();
  // The same signed text is in the peer's folder for the cached reads and comes from the daemon
  // for the fetches, so both ways must yield a valid profile.
  write_file(home_.folder("profiles/peer") + "/profile.xml", text);
  const ProfileDaemon daemon(ProfileDaemon::reply(CLSKIVEOM_OK, text));

  rd_cx* discovery;
  rdl* found;
  ASSERT_EQ(clskiveo_getRDcx(context_, &discovery), 0u);
  ASSERT_EQ(rd_cxCreateList(discovery, "found", &found, nullptr, nullptr), 0u);
  std::atomic<int> busy = 3;
  const auto start_rounds = [&](const std::function<void()>& work) {
    // The work is copied into the thread, because the parameter is gone once start_rounds returns.
    // The counter is taken by reference and outlives the threads, which are joined below.
    return std::thread([&busy, work] {
      for (int i = 0; i < kRounds; ++i) work();
      --busy;
    });
  };
  std::thread fetching = start_rounds([&] {
    clskiveop* profile;
    EXPECT_EQ(clskiveo_getProfile(context_, &profile), 0u);
    verify(profile);
  });
  std::thread reading = start_rounds([&] {
    clskiveop* profile;
    EXPECT_EQ(clskiveo_getCachedProfile(context_, 0, &profile), 0u);
    verify(profile);
  });
  std::thread verifying = start_rounds([&] { verify(make(text)); });
  // Meanwhile this thread searches and works on the discovery context that belongs to the same
  // context. What is found doesn't matter, only that the calls get along.
  while (busy > 0) {
    clskiveo_findSrv2(context_, 10, 1, nullptr, nullptr, nullptr, 0, 0, CLSKIVEO_FIND_URLS, found);
    clskiveo_rd_cxWork_Safe(context_, 10);
  }
  // Join first: the threads still use the context that is ended here.
  for (std::thread* thread : {&fetching, &reading, &verifying}) thread->join();
  rdl_Destroy(found);
  clskiveo_Term(context_);
}

/// Ends the context while a thread waits for this daemon's profile.
void end_under_call(clskiveocx* context, const ProfileDaemon::Answer& answer) {
  std::atomic<int> answered = 0;
  // The count goes up only after the answer is given, so a waiting thread that sees 2 knows that
  // the real call has reached the daemon.
  const ProfileDaemon daemon([&](clskiveocx* own, uint64_t endpoint) {
    answer(own, endpoint);
    ++answered;
  });
  auto result = std::async(std::launch::async, [&] {
    clskiveop* profile;
    return clskiveo_getProfile(context, &profile);
  });
  while (answered < 2)
    std::this_thread::yield();  // the first connection only tests whether there is a daemon
  // Ends the context while the other thread is still inside clskiveo_getProfile, which must then
  // return a failure instead of waiting on.
  clskiveo_Term(context);
  EXPECT_EQ(result.wait_for(std::chrono::seconds(30)), std::future_status::ready);  // else it takes a minute
  EXPECT_NE(result.get(), 0u);
}

TEST_F(Threads, ComeBackWhenTheContextEnds) {
  // One daemon keeps asking for another try, the other sends an empty answer. The context is ended
  // each time, so each round starts a new one.
  for (const auto& answer : {ProfileDaemon::fail(CLSKIVEO_CALL_AGAIN), ProfileDaemon::send({})}) {
    start(CLSKIVEO_NO_DISCOVERY);
    end_under_call(context_, answer);
  }
}

}  // namespace
}  // namespace qvx::profile_test
