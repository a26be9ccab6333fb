/*
 * Checks that a handle leads to its object in the table that made it until it is removed, and that
 * the table still works in a forked child.
 */
#include "platform/handle_table.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <atomic>
#include <thread>

#include "support/child.h"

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

TEST(HandleTable, ServesForkedProcessesWhateverOtherThreadsDid) {
  auto& numbers = HandleTable<Opaque, int>::only();
  std::atomic<bool> is_over = false;
  std::thread user([&] {
    while (!is_over) numbers.remove(numbers.add(std::make_shared<int>(1)));
  });
  int hung = 0;
  for (int i = 0; i < 50; ++i) {
    // fork() copies only the calling thread, so a lock that `user` held at that moment would stay
    // held in the child; the alarm would then end it and wait() would not give 0.
    Child child([&] {
      ::alarm(10);
      return numbers.remove(numbers.add(std::make_shared<int>(2))) ? 0 : 1;
    });
    hung += child.wait() != 0;
  }
  is_over = true;
  user.join();
  EXPECT_EQ(hung, 0);
}

}  // namespace
}  // namespace qvx
