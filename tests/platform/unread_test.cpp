/*
 * Loads connections with unread bytes, a MiB at a time, and checks when each is told that it has
 * too much. Connections holds one Unread per connection, and fill() tells how many steps a new one
 * took. The tests leave some load behind and then read the limits off that count, while
 * connections end, bytes are taken away, the process forks or threads add and remove at once.
 */
#include "platform/unread.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <list>
#include <thread>
#include <vector>

#include "support/child.h"

namespace qvx {
namespace {

constexpr size_t kMiB = 1 << 20;
constexpr uid_t kFirst = 70'001, kSecond = 70'002;

/// What connections leave unread, one after the other.
class Connections {
 public:
  /// How many MiB come over a new one before it has to rest.
  size_t fill(const Stranger& sender, size_t most = 1000) {
    Unread& unread = all_.emplace_back();
    unread.count_for(sender);
    // The limit is asked about before each step, so the count includes the step that went over it:
    // 513 means that 512 MiB were still allowed.
    size_t count = 0;
    while (count < most && !unread.is_too_much()) unread.add(kMiB), ++count;
    return count;
  }
  void end_first() { all_.pop_front(); }
  void end_last() { all_.pop_back(); }
  Unread& first() { return all_.front(); }

 private:
  // A list never moves its elements, so what first() returns stays valid while other connections
  // come and go.
  std::list<Unread> all_;
};

TEST(Unread, IsSharedOutAmongThoseWhoLeaveMuch) {
  Connections connections;
  for (int i = 0; i < 1000; ++i) connections.fill(kFirst, 1);
  EXPECT_EQ(connections.fill(kFirst), 513u) << "only he leaves more than a little";
  EXPECT_EQ(connections.fill(kFirst), 257u) << "whatever the other connection has";
  EXPECT_EQ(connections.fill(kSecond), 257u) << "however many connections others have";
  EXPECT_EQ(connections.fill(0), 513u) << "root and the own account share with no stranger";
  // The own account is counted together with root, whose connection is full already, so it gets
  // half.
  EXPECT_EQ(connections.fill(::geteuid()), 257u);
}

/// Also when there are hundreds, who ask something before their events are read.
TEST(Unread, LeavesRoomForABurstOfEachOwnClient) {
  Connections connections;
  for (int i = 0; i < 1000; ++i) connections.fill(0, 2);
  EXPECT_EQ(connections.fill(0), 9u);
}

TEST(Unread, GoesOnWhenOthersHaveGoneOrSomeIsTaken) {
  Connections connections;
  connections.fill(kFirst, 300);
  EXPECT_FALSE(connections.first().is_too_much());
  connections.fill(kSecond, 2);
  // 300 MiB were fine for a single sender, but with a second one each has only 256.
  EXPECT_TRUE(connections.first().is_too_much());
  connections.end_last();
  EXPECT_FALSE(connections.first().is_too_much());
  connections.fill(kFirst, 2);
  EXPECT_TRUE(connections.first().is_too_much());
  // 250 MiB are left, which is below 256 again.
  connections.first().remove(50 * kMiB);
  EXPECT_FALSE(connections.first().is_too_much());
}

/// Both have what came before the fork, until they give it up.
TEST(Unread, CountsForAForkedProcessAlone) {
  Connections connections;
  connections.fill(kFirst);
  const auto give_up = [&] {
    connections.end_first();
    return connections.fill(kSecond) == 513;
  };
  // The child exits with 1 if giving up its copy made room for 513. The parent still holds its
  // own, hence 257 below.
  EXPECT_EQ(Child(give_up).wait(), 1);
  EXPECT_EQ(connections.fill(kSecond), 257u);
}

TEST(Unread, IsCountedRightWhenThreadsAddAndRemove) {
  Connections connections;
  connections.fill(kFirst, 1);
  std::vector<std::jthread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([&] {
      for (int round = 0; round < 100'000; ++round) {
        connections.first().add(1);
        connections.first().remove(1);
      }
    });
  }
  // Destroying a jthread joins it, so nobody is still adding when the limits are read.
  threads.clear();
  EXPECT_EQ(connections.fill(kFirst), 513u);
  EXPECT_EQ(connections.fill(kSecond), 257u);
}

}  // namespace
}  // namespace qvx
