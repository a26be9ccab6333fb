#include "platform/unread.h"

#include <gtest/gtest.h>

#include <list>

#include "support/child.h"

namespace qvx {
namespace {

constexpr size_t kMiB = 1 << 20;
constexpr uid_t kFirst = 70'001, kSecond = 70'002, kThird = 70'003;

/// What connections leave unread, one after the other.
class Connections {
 public:
  /// How many MiB come over a new one before it has to rest.
  size_t fill(const Stranger& sender, size_t most = 1000) {
    Unread& unread = all_.emplace_back();
    unread.count_for(sender);
    size_t count = 0;
    while (count < most && !unread.is_too_much()) unread.add(kMiB), ++count;
    return count;
  }
  void end_first() { all_.pop_front(); }
  void end_last() { all_.pop_back(); }
  Unread& first() { return all_.front(); }

 private:
  std::list<Unread> all_;
};

TEST(Unread, IsSharedOutAmongStrangers) {
  Connections connections;
  EXPECT_EQ(connections.fill(kFirst), 202u) << "one on each connection, and half of all";
  EXPECT_EQ(connections.fill(kFirst), 2u) << "where little waits, more may come";
  EXPECT_EQ(connections.fill(kSecond), 101u) << "half of what is left";
  EXPECT_EQ(connections.fill(0), 1000u) << "root has no limit";
  EXPECT_EQ(connections.fill(::geteuid()), 1000u);
  connections.end_first();
  EXPECT_EQ(connections.fill(kThird), 151u);
}

TEST(Unread, GoesOnWhenSomeIsTaken) {
  Connections connections;
  connections.fill(kFirst);
  EXPECT_TRUE(connections.first().is_too_much());
  EXPECT_FALSE(connections.first().is_too_much(true)) << "somebody waits for him";
  connections.first().add(100 * kMiB);
  EXPECT_TRUE(connections.first().is_too_much(true));
  EXPECT_GT(connections.fill(kSecond), 45u) << "others have room all the same";
  connections.end_last();
  connections.first().remove(100 * kMiB);
  connections.first().remove(kMiB);
  EXPECT_FALSE(connections.first().is_too_much());
}

/// Each waits for an answer before it sends the rest.
TEST(Unread, LeavesRoomForOneOfManyConnections) {
  Connections connections;
  for (int i = 0; i < 1000; ++i) connections.fill(kFirst, 1);
  connections.first().add(10 * kMiB);
  EXPECT_FALSE(connections.first().is_too_much(true));
}

TEST(Unread, IsToldOnceOfEachSender) {
  Connections connections;
  connections.fill(kFirst);
  EXPECT_EQ(connections.first().take_news(), "user 70001");
  EXPECT_EQ(connections.first().take_news(), "");
  connections.end_first();
  connections.fill(kFirst);
  EXPECT_EQ(connections.first().take_news(), "");
  connections.end_first();
  connections.fill(kSecond);
  EXPECT_EQ(connections.first().take_news(), "user 70002");
}

/// Both have what came before the fork, until they give it up.
TEST(Unread, CountsForAForkedProcessAlone) {
  Connections connections;
  connections.fill(kFirst);
  const auto give_up = [&] {
    connections.end_first();
    return int(connections.fill(kSecond));
  };
  EXPECT_EQ(Child(give_up).wait(), 202);
  EXPECT_EQ(connections.fill(kSecond), 101u);
}

}  // namespace
}  // namespace qvx
