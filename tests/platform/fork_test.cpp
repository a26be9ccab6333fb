#include "platform/fork.h"

#include <gtest/gtest.h>

#include <thread>

#include "platform/keys/digest.h"
#include "support/child.h"

namespace qvx {
namespace {

bool is_forking() { return ForkWatch().saw_fork(); }

TEST(NoFork, LetsOthersWorkWhileAForkWaitsForTheBus) {
  std::jthread forking;
  const NoFork greeting(ForeignLibrary::dbus);
  forking = std::jthread([] { EXPECT_EQ(Child([] { return 0; }).wait(), 0); });
  std::jthread([] {
    while (!is_forking()) std::this_thread::yield();
    for (int i = 0; i < 10'000; ++i) digest(Digest::sha1, "work");
    EXPECT_TRUE(is_forking()) << "digests waited for the fork";
  }).join();
}

}  // namespace
}  // namespace qvx
