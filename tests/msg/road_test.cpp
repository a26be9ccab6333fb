#include <dirent.h>
#include <gtest/gtest.h>

#include <string>
#include <thread>
#include <tuple>

#include "msg/message_layer.h"
#include "platform/unique_fd.h"
#include "qvx/clsc_send.h"
#include "support/child.h"

namespace qvx {
namespace {

size_t entries(const char* folder) {
  size_t count = 0;
  DIR* const directory = ::opendir(folder);
  while (::readdir(directory)) ++count;
  ::closedir(directory);
  return count;
}

/// Answers two handles of one connection and sends back what comes, until the client goes.
int echo(const LayerUser& user, clsccon* listener) {
  clsccon* const first = LayerUser::answer(listener);
  std::string bytes;
  for (int i = 0; i < 3; ++i) {
    if (receive(first, bytes) || send(first, bytes)) return 1;
  }
  clsccon* const second = LayerUser::answer(listener);
  if (receive(second, bytes) || send(second, bytes)) return 2;
  if (receive(first, bytes) != CLSC_DISCONNECTED) return 3;
  if (receive(second, bytes) != CLSC_DISCONNECTED) return 4;
  return user.block() && testing::Test::HasFailure() ? 5 : 0;
}

class Road : public testing::TestWithParam<std::tuple<uint32_t, std::string, uint32_t>> {};

TEST_P(Road, CarriesMessagesOfAllSizesAndLeavesNothingBehind) {
  const auto [mode, transport, flags] = GetParam();
  const bool sends_later = flags & CLSC_CON_ASYNC_SEND;
  std::thread([] {}).join();  // the thread sanitizer starts one of its own with the first
  const size_t descriptors = entries("/proc/self/fd"), threads = entries("/proc/self/task");
  {
    // The listener is there before the server's process, so that the client can connect at once.
    int ready[2];
    ASSERT_EQ(::pipe(ready), 0);
    const UniqueFd reader(ready[0]), writer(ready[1]);
    Child server([&, mode = mode, transport = transport] {
      const LayerUser user(mode);
      std::string address;
      clsccon* const listener = user.listen(transport, address);
      if (::write(writer.get(), address.c_str(), address.size() + 1) < 0) return 6;
      return echo(user, listener);
    });
    char address[512];
    ASSERT_GT(::read(reader.get(), address, sizeof address), 0);

    const LayerUser user(mode);
    if (mode == 1 && flags & CLSC_CON_SEND_THREAD) {
      user.connect(address, flags, CLSC_BAD_ARGUMENT);
      return;
    }
    clsccon* const connection = user.connect(address, flags);
    ASSERT_TRUE(connection);
    std::string bytes;
    for (const uint32_t size : {48u, 60'000u, 5'000'000u}) {
      std::string sent = message(size);
      clscsendrqh* request = nullptr;
      ASSERT_EQ(clscsendx(connection, sent.data(), size, sends_later ? &request : nullptr, 0, 0), 0u);
      ASSERT_EQ(receive(connection, bytes), 0u);
      EXPECT_EQ(bytes.size(), size);
      EXPECT_EQ(bytes.substr(sizeof(clscmsghdr)), std::string(size - sizeof(clscmsghdr), 'x'));
      if (sends_later) {
        clscsendrqh* complete = nullptr;
        ASSERT_EQ(clscsendcompl(connection, &complete, 0), 0u);
        EXPECT_EQ(complete, request);
        EXPECT_EQ(clscsendrqhdest(complete, 0), 0u);
      }
    }
    clsccon* shared = nullptr;
    ASSERT_EQ(clscconnectshr(connection, nullptr, &shared, 0), 0u);
    std::string sent = message(100);
    clscsendrqh* request = nullptr;
    ASSERT_EQ(clscsendx(shared, sent.data(), 100, sends_later ? &request : nullptr, 0, 0), 0u);
    ASSERT_EQ(receive(shared, bytes), 0u);
    EXPECT_EQ(clscdisc(shared), 0u);
    EXPECT_EQ(clscdisc(connection), 0u);
    EXPECT_EQ(clscdisc(connection), CLSC_BAD_ARGUMENT);
    EXPECT_EQ(server.wait(), 0);
  }
  EXPECT_EQ(entries("/proc/self/fd"), descriptors);
  // The kernel lists a thread for a moment after it was joined.
  while (entries("/proc/self/task") > threads) std::this_thread::yield();
}

INSTANTIATE_TEST_SUITE_P(Ways, Road,
                         testing::Combine(testing::Values(1u, 2u),
                                          testing::Values(std::string("tcp"), std::string("IPC")),
                                          testing::Values(0u, CLSC_CON_ASYNC_SEND, CLSC_CON_SEND_THREAD)));

}  // namespace
}  // namespace qvx
