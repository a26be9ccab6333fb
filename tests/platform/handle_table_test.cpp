#include "platform/handle_table.h"

#include <gtest/gtest.h>

namespace qvx {
namespace {

struct Opaque;

TEST(HandleTable, StaleAndForeignHandlesFindNothing) {
  HandleTable<Opaque, int> numbers, others;
  Opaque* const one = numbers.add(std::make_shared<int>(1));
  Opaque* const two = numbers.add(std::make_shared<int>(2));
  ASSERT_TRUE(numbers.find(one));
  EXPECT_EQ(*numbers.find(two), 2);
  EXPECT_FALSE(others.find(one));
  EXPECT_FALSE(numbers.find(nullptr));

  EXPECT_EQ(*numbers.remove(one), 1);
  EXPECT_FALSE(numbers.find(one));
  EXPECT_FALSE(numbers.remove(one));
  EXPECT_NE(numbers.add(std::make_shared<int>(3)), one);
}

}  // namespace
}  // namespace qvx
