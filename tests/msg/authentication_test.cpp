#include <gtest/gtest.h>
#include <pwd.h>
#include <unistd.h>

#include <functional>
#include <string>
#include <thread>

#include "msg/message_layer.h"
#include "platform/stream.h"
#include "platform/wire.h"
#include "qvx/clsc_select.h"
#include "support/child.h"

namespace qvx {
namespace {

/// Another account than the server's, if the test may change its own.
const char* other_user() { return ::getuid() == 0 ? "nobody" : nullptr; }

std::string expected_user() { return other_user() ? other_user() : ::getpwuid(::getuid())->pw_name; }

struct Outcome {
  uint32_t status = 99;
  std::string user;
  clsccon* connection = nullptr;
};

/// A server that asks for the account of whoever connects, in the answering thread or in the background.
class Authentication_ : public testing::TestWithParam<std::tuple<uint32_t, std::string, bool>> {
 protected:
  Authentication_() : server_(std::get<0>(GetParam())), in_background_(std::get<2>(GetParam())) {
    listener_ =
        server_.listen(std::get<1>(GetParam()), address_, in_background_ ? CLSC_CON_AUTH_BACKGROUND : 0);
  }

  Outcome answer(clscauthfn authorise = nullptr, uint32_t seconds = 20) {
    Outcome outcome;
    char user[161] = "";
    outcome.status = clscanswer(listener_, nullptr, &outcome.connection, "/auth", authorise, user,
                                sizeof user, seconds, CLSC_ANSWER_BLOCK | CLSC_CON_AUTHENTICATE);
    if (in_background_ && outcome.status == 0) {
      char bytes[100];
      EXPECT_EQ(clscreceive(outcome.connection, bytes, sizeof bytes, 0, 0, 0), CLSC_NOT_ACTIVE);
      std::string early = message(48);
      EXPECT_EQ(clscsend(outcome.connection, early.data(), 48), CLSC_NOT_ACTIVE);
      static clsccon* authenticated;
      authenticated = nullptr;
      const auto note = [](clsccon* connection, uint32_t event, clscugblm*, void*) {
        if (event == CLSC_EVENT_AUTHENTICATED) authenticated = connection;
      };
      while (!authenticated) clscselect(server_.block(), note, 1000, 0, CLSC_SELECT_BLOCK);
      EXPECT_EQ(authenticated, outcome.connection);
      outcome.status = clscauthcheck(outcome.connection, user, sizeof user);
    }
    outcome.user = user;
    return outcome;
  }

  LayerUser server_;
  const bool in_background_;
  std::string address_;
  clsccon* listener_;
};

TEST_P(Authentication_, TheServerLearnsWhoConnects) {
  Child client(
      [&] {
        const LayerUser user(1);
        clsccon* const connection = user.connect(address_, CLSC_CON_AUTHENTICATE);
        std::string bytes;
        return connection && send(connection, message(60)) == 0 && receive(connection, bytes) == 0 ? 0 : 1;
      },
      other_user());
  const Outcome outcome = answer();
  EXPECT_EQ(outcome.status, 0u);
  EXPECT_EQ(outcome.user, expected_user());
  std::string bytes;
  EXPECT_EQ(receive(outcome.connection, bytes), 0u);
  EXPECT_EQ(send(outcome.connection, bytes), 0u);
  EXPECT_EQ(client.wait(), 0);
}

TEST_P(Authentication_, ARefusalIsHeardOnBothSides) {
  std::thread client([&] {
    const LayerUser user(1);
    user.connect(address_, CLSC_CON_AUTHENTICATE, CLSC_FAILED);
  });
  const auto refuse = [](void*, const char* user) {
    return int(expected_user() == user && other_user() != nullptr);
  };
  EXPECT_EQ(answer(refuse).status, CLSC_NOT_AUTHORISED);
  client.join();
}

TEST_P(Authentication_, ASilentPeerHoldsNobodyBeyondTheLimit) {
  bool pending;
  Stream silent = Stream::connect(*Endpoint::parse(address_), Deadline::never(), pending);
  clscmsghdr introduction{};
  introduction.length = 48;
  introduction.type = introduction.flags = 1;
  introduction.connection = 1;
  ASSERT_EQ(silent.send(&introduction, 48).bytes, 48u);
  EXPECT_EQ(answer(nullptr, 1).status, CLSC_TIMEOUT);
}

INSTANTIATE_TEST_SUITE_P(Forms, Authentication_,
                         testing::Combine(testing::Values(1u, 2u), testing::Values("tcp", "IPC"),
                                          testing::Bool()),
                         [](const auto& info) {
                           return std::string(std::get<0>(info.param) == 1 ? "plain_" : "threaded_") +
                                  std::get<1>(info.param) + (std::get<2>(info.param) ? "_background" : "");
                         });

}  // namespace
}  // namespace qvx
