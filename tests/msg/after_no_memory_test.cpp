// Memory is short for a moment, and then the caller goes on.

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <functional>
#include <string>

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

}  // namespace
}  // namespace qvx
