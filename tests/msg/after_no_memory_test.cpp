// Memory is short for a moment, and then the caller goes on.

#include <gtest/gtest.h>

#include <cstdlib>
#include <string>
#include <thread>

#include "msg/command_port.h"
#include "msg/handwriting_peer.h"
#include "msg/message_layer.h"
#include "platform/environment.h"
#include "qvx/clsc_select.h"
#include "qvx/clsc_send.h"
#include "qvx/clsdm.h"
#include "support/short_of_memory.h"

namespace qvx {
namespace {

/// Sends a command for this key; answers the key of the result, or nothing.
std::string ask(clsdmctx* client, const std::string& key) {
  int32_t error;
  clsdmlist* const list =
      clsdmc_msgfab(client, key.data(), key.size(), "1", 1, CLSDM_COMMAND_TEST, &error, nullptr, nullptr);
  void* const answer = clsdmc_send(client, list, 20'000, &error, nullptr, nullptr);
  clsdmresult result{};
  if (answer) clsdmc_respget(client, answer, 0, &result, &error, nullptr, nullptr);
  const std::string found(result.key ? result.key : "", result.key_length);
  std::free(answer);
  return found;
}

TEST(AfterNoMemory, ACommandGetsItsOwnAnswer) {
  choose_command_port();
  int32_t error;
  clsdmctx* const daemon = clsdms_init(nullptr, nullptr, nullptr, CLSDM_TEST, 0, nullptr, nullptr, &error);
  ASSERT_NE(daemon, nullptr);
  run_after_shortage([&](const Shortly& shortly) {
    clsdmctx* const client = clsdmc_init(nullptr, nullptr, CLSDM_TEST, 0, &error);
    shortly([&] { ask(client, "first"); });
    EXPECT_EQ(ask(client, "second"), "second");
    clsdmc_term(client);
  });
  clsdms_term(daemon);
}

/// A message that is sent later is taken with all that it will need, or not at all.
TEST(AfterNoMemory, TheNextMessageArrivesBehindTheOneBeforeIt) {
  const LayerUser server(1), client(2);
  std::string address;
  clsccon* const listener = server.listen("tcp", address);
  run_after_shortage([&](const Shortly& shortly) {
    clsccon* answered = nullptr;
    std::thread answering([&] { answered = LayerUser::answer(listener); });
    clsccon* const connection = client.connect(address, CLSC_CON_ASYNC_SEND);
    answering.join();
    std::string small = message(60), large = message(10'000'000), received;
    clscsendrqh* request = nullptr;
    constexpr int kBefore = 31;  // queues get their memory for so many requests at once
    for (int i = 0; i < kBefore; ++i) {
      EXPECT_EQ(clscsendx(connection, small.data(), 60, &request, 0, 0), 0u);
      EXPECT_EQ(receive(answered, received), 0u);
    }

    uint32_t status = CLSC_DONE;
    shortly([&] { status = clscsendx(connection, large.data(), uint32_t(large.size()), &request, 0, 0); });
    const bool is_taken = worked(status, CLSC_MEMORY);
    EXPECT_EQ(request != nullptr, is_taken);
    EXPECT_EQ(clscsendx(connection, small.data(), 60, &request, 0, 0), 0u);
    for (const size_t size : is_taken ? std::vector{large.size(), small.size()} : std::vector{small.size()}) {
      EXPECT_EQ(receive(answered, received, 10'000'000), 0u);
      EXPECT_EQ(received.size(), size);
    }
    clscdisc(connection);
    clscdisc(answered);
  });
}

}  // namespace
}  // namespace qvx
