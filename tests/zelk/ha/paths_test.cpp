/*
 * Checks how `Paths` pairs the interfaces of a peer with local ones and picks one path for each
 * packet. The helpers build interfaces whose subnet and port can be read off the arguments, and
 * the fixture holds the local ones that tests pass to `add`, `attach`, `replace` and `start_over`.
 */
#include "zelk/ha/paths.h"

#include <gtest/gtest.h>

#include "net/address.h"
#include "platform/text.h"

namespace qvx::zelk::ha {
namespace {

Address address(const std::string& text) { return *net::parse_address(text); }

/// An interface in subnet 10.0.N.0.
Interface interface(int subnet, const std::string& host) {
  return {address(format("10.0.%d.", subnet) + host),
          address(format("10.0.%d.0", subnet)),
          address("255.255.255.0"),
          {},
          {}};
}

std::shared_ptr<LocalInterface> local(LocalId id, int subnet) {
  // The id serves as port, so locals 2 and 3 share a subnet but not an address.
  return std::make_shared<LocalInterface>(
      LocalInterface{id, interface(subnet, format("1:%u", id)), {address("224.0.0.251:42424")}});
}

class PathsTest : public testing::Test {
 protected:
  Paths::Locals locals_{local(1, 1), local(2, 2), local(3, 2)};
  Paths paths_;
};

TEST_F(PathsTest, EachInterfaceIsReachedFromItsOwnSubnet) {
  for (const char* const host : {"7:1", "8:1", "9:1"}) EXPECT_TRUE(paths_.add(interface(2, host), locals_));
  EXPECT_TRUE(paths_.add(interface(3, "7:1"), locals_));
  ASSERT_EQ(paths_.all().size(), 4u);
  // Those that nobody uses come first; then the last one serves several.
  EXPECT_EQ(paths_.all()[0].local->id, 2u);
  EXPECT_EQ(paths_.all()[1].local->id, 3u);
  EXPECT_EQ(paths_.all()[2].local->id, 3u);
  EXPECT_FALSE(paths_.all()[3].is_usable());

  // The peer's interface in subnet 3 was kept without a local one; `attach` gives it the newcomer.
  locals_.push_back(local(4, 3));
  paths_.attach(locals_);
  EXPECT_EQ(paths_.all()[3].local->id, 4u);
}

TEST_F(PathsTest, PacketIsNeverTriedAgainOnTheSamePath) {
  paths_.start_over(locals_);
  Path* last = paths_.for_first_try();
  for (int i = 0; i < 6; ++i) {
    // Moves the choice for first tries on, so a retry has to go by the path it is told, not by
    // whose turn it is.
    paths_.for_first_try();  // of other packets
    Path* const next = paths_.for_retry(last->id);
    EXPECT_NE(next, last);
    last = next;
  }
}

TEST_F(PathsTest, DoubtfulOnesAreForNeed) {
  paths_.start_over(locals_);
  paths_.all()[0].is_doubtful = paths_.all()[2].is_doubtful = true;
  for (int i = 0; i < 4; ++i) EXPECT_EQ(paths_.for_first_try(), &paths_.all()[1]);
  paths_.start_over(locals_);  // the network is no better for that
  EXPECT_EQ(paths_.for_first_try(), &paths_.all()[1]);
  // A doubtful path is still better than none.
  locals_[1]->is_lost = true;
  EXPECT_NE(paths_.for_first_try(), nullptr);
}

TEST_F(PathsTest, ListOfThePeerReplacesWhatWasKnown) {
  paths_.replace({interface(1, "7:1"), interface(2, "7:1")}, locals_);
  // A mark to recognise the path by: it moves from place 1 to 0 with its history, while the new
  // one starts at -1.
  paths_.all()[1].heard = 5;
  paths_.replace({interface(2, "7:1"), interface(1, "7:2")}, locals_);
  ASSERT_EQ(paths_.all().size(), 2u);
  EXPECT_EQ(paths_.all()[0].heard, 5);
  EXPECT_EQ(paths_.all()[1].heard, -1);
  EXPECT_EQ(paths_.by_sender(*locals_[0], interface(1, "7:1").address), nullptr);
  EXPECT_EQ(paths_.by_sender(*locals_[0], interface(1, "7:2").address), &paths_.all()[1]);

  // Better to talk to everyone than to nobody.
  paths_.replace({interface(9, "7:1")}, locals_);
  EXPECT_TRUE(paths_.has_usable());
}

TEST_F(PathsTest, ThereAreSixteenAtMost) {
  for (int i = 1; i <= 16; ++i) EXPECT_TRUE(paths_.add(interface(1, format("7:%d", i)), locals_));
  EXPECT_FALSE(paths_.add(interface(1, "7:17"), locals_));
  // Already known, so it takes no seventeenth place.
  EXPECT_TRUE(paths_.add(interface(1, "7:16"), locals_));
}

}  // namespace
}  // namespace qvx::zelk::ha
