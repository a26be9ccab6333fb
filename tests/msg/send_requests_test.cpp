#include <gtest/gtest.h>

#include <string>
#include <thread>

#include "msg/message_layer.h"
#include "qvx/clsc_select.h"
#include "qvx/clsc_send.h"

namespace qvx {
namespace {

/// A client whose sends complete later, and a server that reads when it is told to.
class SendRequests : public testing::TestWithParam<uint32_t> {
 protected:
  SendRequests() : listener_(server_.listen("tcp", address_)) { connect(); }

  void connect() {
    std::thread answering([&] { answered_ = LayerUser::answer(listener_); });
    connection_ = client_.connect(address_, CLSC_CON_ASYNC_SEND);
    answering.join();
  }

  static clsccon* share(clsccon* connection) {
    clsccon* shared = nullptr;
    EXPECT_EQ(clscconnectshr(connection, nullptr, &shared, 0), 0u);
    return shared;
  }

  static clscsendrqh* start(clsccon* connection, std::string& bytes, uint32_t seconds = 0) {
    clscsendrqh* request = nullptr;
    EXPECT_EQ(clscsendx(connection, bytes.data(), uint32_t(bytes.size()), &request, seconds, 0), 0u);
    return request;
  }

  /// Waits for the next complete request of a handle and ends it.
  uint32_t finish(clsccon* connection, clscsendrqh* expected) const {
    const auto ignore = [](clsccon*, uint32_t, clscugblm*, void*) {};
    clscsendrqh* request = nullptr;
    while (clscsendcompl(connection, &request, 0) == 0 && !request)
      clscselect(client_.block(), ignore, 100, 0, 0);
    EXPECT_EQ(request, expected);
    uint32_t state;
    void* message;
    const uint32_t status = clscsendstatus(request, &state, &message, nullptr);
    EXPECT_EQ(clscsendrqhdest(request, 0), 0u);
    return status;
  }

  LayerUser server_{1}, client_{GetParam()};  // the server reads only when it is asked to
  std::string address_;
  clsccon *listener_, *connection_, *answered_;
  std::string large_ = message(20'000'000), small_ = message(60);
};

/// The peer learns of a handle by its first message, so the one after a message that was given up is the
/// first.
TEST_P(SendRequests, AHandleWhoseFirstMessageExpiredCanStillBeUsed) {
  clsccon* const shared = share(connection_);
  clscsendrqh* const first = start(connection_, large_);
  EXPECT_EQ(finish(shared, start(shared, small_, 1)), CLSC_TIMEOUT);
  std::string bytes;
  std::thread reader([&] { EXPECT_EQ(receive(answered_, bytes, 20'000'000), 0u); });
  EXPECT_EQ(finish(connection_, first), 0u);
  reader.join();
  EXPECT_EQ(finish(shared, start(shared, small_)), 0u);
  EXPECT_EQ(receive(LayerUser::answer(listener_), bytes), 0u);
}

TEST_P(SendRequests, ThatExpireTogetherAreToldOnceEach) {
  clscsendrqh *const first = start(connection_, large_, 1), *const second = start(connection_, small_, 1);
  EXPECT_EQ(finish(connection_, first), CLSC_TIMEOUT);
  EXPECT_EQ(finish(connection_, second), CLSC_FAILED) << "the peer cannot find it behind half a message";
  clscsendrqh* none = nullptr;
  EXPECT_EQ(clscsendcompl(connection_, &none, 0), 0u);
  EXPECT_EQ(none, nullptr);
  EXPECT_EQ(clscsendx(connection_, small_.data(), 60, &none, 0, 0), CLSC_FAILED);
}

TEST_P(SendRequests, OutliveAHandleThatIsGivenUpMeanwhile) {
  for (int round = 0; round < 30; ++round) {
    std::thread sender([&] {
      clscsendrqh* request;
      clscsendx(connection_, large_.data(), uint32_t(large_.size()), &request, 0, 0);
    });
    if (round % 2) std::this_thread::yield();
    clscdisc(connection_);
    sender.join();
    connect();
    const auto ignore = [](clsccon*, uint32_t, clscugblm*, void*) {};
    clscselect(client_.block(), ignore, 0, 0, 0);
  }
}

INSTANTIATE_TEST_SUITE_P(Modes, SendRequests, testing::Values(1u, 2u));

}  // namespace
}  // namespace qvx
