#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "msg/handwriting_peer.h"
#include "msg/message_layer.h"
#include "qvx/clsc_select.h"

namespace qvx {
namespace {

const std::string kHello = frame(48, 1, 1);

class RawPeer : public testing::Test {
 protected:
  RawPeer() : listener_(server_.listen("tcp", address_)) { peer_ = connect_to(address_); }

  /// Sends each part in a write of its own that the server has read before the next one comes.
  void write(const std::vector<std::string>& parts) {
    for (const std::string& part : parts) {
      ASSERT_EQ(peer_.send(part.data(), part.size()).bytes, part.size());
      const auto ignore = [](clsccon*, uint32_t, clscugblm*, void*) {};
      clscselect(server_.block(), ignore, 1, 0, 0);
    }
  }

  LayerUser server_{1};
  std::string address_;
  clsccon* listener_;
  Stream peer_;
};

TEST_F(RawPeer, MessagesMayBeSplitAnywhere) {
  const std::string one = frame(100, 7, 0), two = frame(60, 8, 0), both = kHello + one + two;
  write({both.substr(0, 1), both.substr(1, 1), both.substr(2, 46), both.substr(48, 2), both.substr(50, 1),
         both.substr(51, 50), both.substr(101)});
  clsccon* const connection = LayerUser::answer(listener_);
  std::string bytes;
  EXPECT_EQ(receive(connection, bytes, 56), CLSC_TOO_LONG);
  EXPECT_EQ(bytes, one.substr(0, 56));
  EXPECT_EQ(receive(connection, bytes), 0u);
  EXPECT_EQ(bytes, one);
  EXPECT_EQ(receive(connection, bytes), 0u);
  EXPECT_EQ(bytes, two);
}

TEST_F(RawPeer, WhatComesAfterTheGreetingDecidesTheStatus) {
  struct {
    const char* what;
    std::string bytes;
    uint32_t status;
  } const cases[] = {
      {"a length below the header's", frame(47, 7, 0), CLSC_FAILED},
      {"no length", frame(0, 7, 0), CLSC_FAILED},
      {"a length above the limit", frame(0x80000001, 7, 0), CLSC_FAILED},
      {"a disconnect message", frame(48, 2, 0x10), CLSC_DISCONNECTED},
      {"a message for a handle that does not exist, then the end", frame(60, 7, 0, 9), CLSC_DISCONNECTED},
  };
  for (const auto& row : cases) {
    peer_ = connect_to(address_);
    const std::string all = kHello + frame(60, 7, 0) + row.bytes;
    ASSERT_EQ(peer_.send(all.data(), all.size()).bytes, all.size());
    clsccon* const connection = LayerUser::answer(listener_);
    peer_.shut_down();
    std::string bytes;
    EXPECT_EQ(receive(connection, bytes), 0u) << row.what;
    EXPECT_EQ(receive(connection, bytes), row.status) << row.what;
    EXPECT_EQ(send(connection, message(48)), row.status) << row.what;
    clscdisc(connection);
  }
}

TEST_F(RawPeer, AFirstMessageOfANewHandleMakesOne) {
  write({kHello, frame(60, 7, 1, 5)});
  clsccon* const first = LayerUser::answer(listener_);
  clsccon* const second = LayerUser::answer(listener_);
  std::string bytes;
  EXPECT_EQ(receive(second, bytes), 0u);
  clscdisc(second);
  EXPECT_EQ(send(first, message(48)), 0u);
}

TEST_F(RawPeer, AListenerThatAuthenticatesInTheBackgroundOpensNothingUnasked) {
  listener_ = server_.listen("IPC", address_, CLSC_CON_AUTH_BACKGROUND);
  peer_ = connect_to(address_);
  write({kHello, frame(60, 7, 0)});
  clsccon* const connection = LayerUser::answer(listener_);
  clscconquiesce(connection, 0);
  std::string bytes;
  EXPECT_EQ(receive(connection, bytes), CLSC_NOT_ACTIVE);
}

TEST_F(RawPeer, WhoBeginsWithAnEndlessMessageIsCutOff) {
  const std::string start = frame(0x80000000, 1, 1) + std::string(100'000, 'b');
  ASSERT_EQ(peer_.send(start.data(), start.size()).bytes, start.size());
  Stream::Moved moved;
  const auto ignore = [](clsccon*, uint32_t, clscugblm*, void*) {};
  while ((moved = peer_.send(start.data(), start.size())).error == 0 || moved.error == EAGAIN) {
    clscselect(server_.block(), ignore, 1, 0, 0);
  }
}

TEST_F(RawPeer, WhoDoesNotIntroduceHimselfIsNeverHandedOut) {
  write({frame(48, 3, 1)});
  clsccon* connection = nullptr;
  EXPECT_EQ(clscanswer(listener_, nullptr, &connection, nullptr, nullptr, nullptr, 0, 0, 0), CLSC_NOT_READY);
  read_to_the_end(peer_);
}

}  // namespace
}  // namespace qvx
