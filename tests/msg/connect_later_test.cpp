/*
 * Starts connects that return before the connection stands, and checks the ways in which their
 * outcome is told: an event of select, the status of a later send, or clscwaitconnectcompl. The
 * parameter, 1 or 2, goes to the client's LayerUser, while the server's is 2 in both runs.
 * next_events works on connection_, so a test must set that first.
 */
#include <gtest/gtest.h>

#include <string>
#include <thread>

#include "msg/handwriting_peer.h"
#include "msg/message_layer.h"
#include "qvx/clsc_select.h"

namespace qvx {
namespace {

/// Connects that return at once and tell later how they ended.
class ConnectLater : public testing::TestWithParam<uint32_t> {
 protected:
  /// The events that select tells up to the first one, by their numbers.
  std::string next_events() {
    std::string events;
    // The lambda captures nothing, so the string reaches it as the handle's context.
    clscsetpctx(connection_, &events);
    const auto note = [](clsccon*, uint32_t event, clscugblm*, void* pointer) {
      *static_cast<std::string*>(pointer) += std::to_string(event);
    };
    while (events.empty()) clscselect(client_.block(), note, 100, 0, 0);
    return events;
  }

  LayerUser server_{2}, client_{GetParam()};
  std::string address_;
  clsccon* connection_ = nullptr;
};

TEST_P(ConnectLater, TellsSelectAndCanBeUsed) {
  clsccon* const listener = server_.listen("tcp", address_);
  connection_ = client_.connect(address_, CLSC_CON_ASYNC_CONNECT);
  EXPECT_EQ(next_events(), "5");
  EXPECT_EQ(send(connection_, message(60)), 0u);
  std::string bytes;
  EXPECT_EQ(receive(LayerUser::answer(listener), bytes), 0u);
}

TEST_P(ConnectLater, TellsAFailureOnce) {
  // Giving up the listener at once leaves an address where nobody answers. The event is the same 5
  // as after a success, and only the send shows the failure.
  clscdisc(server_.listen("tcp", address_));
  connection_ = client_.connect(address_, CLSC_CON_ASYNC_CONNECT);
  EXPECT_EQ(next_events(), "5");
  EXPECT_EQ(send(connection_, message(60)), CLSC_UNREACHABLE);
}

TEST_P(ConnectLater, CanBeWaitedForInAThreadedBlock) {
  const Stream silent = Stream::listen(*Endpoint::parse("(ADDRESS=(PROTOCOL=tcp)(HOST=127.0.0.1)(PORT=0))"));
  connection_ = client_.connect(silent.local_end().text(), CLSC_CON_ASYNC_CONNECT);
  clsccon* const listener = server_.listen("IPC", address_);
  clsccon* const ready = client_.connect(address_);
  EXPECT_EQ(clscwaitconnectcompl(ready, 0, 0), CLSC_BAD_ARGUMENT) << "was not connected that way";
  if (GetParam() == 1) {
    EXPECT_EQ(clscwaitconnectcompl(connection_, 0, 0), CLSC_BAD_ARGUMENT);
    return;
  }
  // The silent stream is never served, so this connect neither succeeds nor fails. A limit of 0
  // only looks, a limit of 5 runs out.
  EXPECT_EQ(clscwaitconnectcompl(connection_, 0, 0), CLSC_NOT_READY);
  EXPECT_EQ(clscwaitconnectcompl(connection_, 5, 0), CLSC_TIMEOUT);
  clsccon* const later = client_.connect(address_, CLSC_CON_ASYNC_CONNECT);
  // With the blocking flag a limit of 0 waits to the end. The call after it shows that a finished
  // connect can be asked about again.
  EXPECT_EQ(clscwaitconnectcompl(later, 0, CLSC_RECEIVE_BLOCK), 0u);
  EXPECT_EQ(clscwaitconnectcompl(later, 0, 0), 0u);
  EXPECT_EQ(send(later, message(60)), 0u);
  EXPECT_TRUE(LayerUser::answer(listener));
}

INSTANTIATE_TEST_SUITE_P(Modes, ConnectLater, testing::Values(1u, 2u));

}  // namespace
}  // namespace qvx
