#include <gtest/gtest.h>

#include <atomic>
#include <cstdlib>
#include <thread>

#include "diag/service_fixture.h"
#include "msg/command_error.h"
#include "msg/daemon_ports.h"
#include "msg/message_layer.h"
#include "qvx/clsc_select.h"
#include "qvx/clsc_send.h"
#include "qvx/clsdm.h"
#include "support/short_of_memory.h"

namespace qvx {
namespace {

constexpr char kAnyPort[] = "(ADDRESS=(PROTOCOL=tcp)(HOST=127.0.0.1)(PORT=0))";

uint32_t connect(clscugblm* block, const char* address, clsccon** connection, uint32_t flags) {
  return clscconnect(block, address, nullptr, connection, nullptr, nullptr, nullptr, 0, 20, flags);
}

uint32_t answer(clsccon* listener, clsccon** connection, uint32_t flags) {
  char user[161];
  return clscanswer(listener, nullptr, connection, "/auth", nullptr, user, sizeof user, 20,
                    CLSC_ANSWER_BLOCK | flags);
}

/// A lack of memory may also look like a failure of the layer or of a connection.
bool went_well(int64_t status) { return worked(status, status); }

/// Sends and gets back what was sent.
void exchange(clsccon* connection) {
  std::string bytes;
  {
    const EnoughMemory for_the_message;
    bytes = message(5000);
  }
  if (!went_well(clscsend(connection, bytes.data(), 5000))) return;
  if (!went_well(clscreceive(connection, bytes.data(), 5000, 20'000, 0, 0))) return;
  EXPECT_EQ(bytes[4999], 'x');
}

/// Sends back one message and waits for the peer to go.
void echo(clsccon* connection) {
  std::string bytes;
  if (receive(connection, bytes) == 0) send(connection, bytes);
  receive(connection, bytes);
}

/// Plain or threaded; with proof of the accounts or without.
class NoMemoryToTalk : public testing::TestWithParam<std::tuple<uint32_t, uint32_t>> {
 protected:
  const uint32_t mode_ = std::get<0>(GetParam()), flags_ = std::get<1>(GetParam());
};

TEST_P(NoMemoryToTalk, Client) {
  run_short_of_memory([&] {
    std::string address;
    std::thread server;
    {
      const EnoughMemory for_the_peer;
      const auto peer = std::make_shared<LayerUser>(1);
      clsccon* const listener = peer->listen("tcp", address);
      server = std::thread([=, this, kept = peer] {
        const EnoughMemory always;
        clsccon* connection;
        if (answer(listener, &connection, flags_) == 0) echo(connection);
      });
    }
    clscctx* context = nullptr;
    clscugblm* block = nullptr;
    clsccon* connection = nullptr;
    const bool connected = went_well(clscinit(nullptr, nullptr, &context, mode_)) &&
                           went_well(clscugblmini(context, &block, 0)) &&
                           went_well(connect(block, address.c_str(), &connection, flags_));
    if (connected) {
      exchange(connection);
      EXPECT_EQ(clscdisc(connection), 0u);
    } else {
      const EnoughMemory for_the_peer;  // which may still wait for somebody
      const LayerUser somebody(1);
      connect(somebody.block(), address.c_str(), &connection, 0);
    }
    if (context) clscterm(context);
    server.join();
  });
}

TEST_P(NoMemoryToTalk, Server) {
  run_short_of_memory([&] {
    clscctx* context = nullptr;
    clscugblm* block = nullptr;
    clsccon *listener = nullptr, *connection = nullptr;
    char address[512];
    std::atomic<bool> is_over = false;
    std::thread client, impatience;
    if (went_well(clscinit(nullptr, nullptr, &context, mode_)) &&
        went_well(clscugblmini(context, &block, 0)) &&
        went_well(clsclisten(block, kAnyPort, nullptr, &listener, 0)) &&
        went_well(clscgetaddr(listener, address, sizeof address, 0))) {
      {
        const EnoughMemory for_the_peer;
        client = std::thread([&] {
          const EnoughMemory always;
          const LayerUser user(1);
          clsccon* own;
          while (!is_over) {
            if (connect(user.block(), address, &own, flags_) != 0) continue;
            echo(own);
            clscdisc(own);
          }
        });
        // While there is no memory for a connection, the server would wait for it.
        impatience = std::thread([&] {
          const EnoughMemory always;
          while (!is_over) {
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
            if (!was_short_of_memory()) continue;
            clscpost(block);
            clscpostcon(listener);
          }
        });
      }
      if (went_well(answer(listener, &connection, flags_))) exchange(connection);
    }
    is_over = true;
    if (context) clscterm(context);
    for (std::thread* const peer : {&client, &impatience}) {
      if (peer->joinable()) peer->join();
    }
  });
}

INSTANTIATE_TEST_SUITE_P(Forms, NoMemoryToTalk,
                         testing::Combine(testing::Values(1u, 2u),
                                          testing::Values(0u, CLSC_CON_AUTHENTICATE)),
                         [](const auto& info) {
                           return std::string(std::get<0>(info.param) == 1 ? "plain" : "threaded") +
                                  (std::get<1>(info.param) ? "_authenticated" : "");
                         });

TEST(NoMemory, DiagnosticCommands) {
  constexpr uint32_t kAtOnce = 4;  // sanitizers need long for each
  const auto scenario = [] {
    {
      const EnoughMemory for_the_ports;
      choose_daemon_ports();
    }
    int32_t error = 0;
    clsdmctx* const daemon = clsdms_init(nullptr, nullptr, nullptr, CLSDM_TEST, 0, nullptr, nullptr, &error);
    if (!went_well(daemon ? 0 : error)) return;
    clsdmctx* const client = clsdmc_init(nullptr, nullptr, CLSDM_TEST, 0, &error);
    if (went_well(client ? 0 : error)) {
      char text[500];
      uint32_t length = sizeof text;
      clsdmlist* const list =
          clsdmc_msgfab(client, "default", 7, "1", 1, CLSDM_COMMAND_SET_LOG, &error, text, &length);
      if (went_well(list ? 0 : error)) {
        length = sizeof text;
        void* const answer = clsdmc_send(client, list, 6'000, &error, text, &length);
        went_well(answer ? 0 : error);
        EXPECT_NE(error, timed_out) << "the daemon has told its client nothing";
        std::free(answer);
      }
      clsdmc_term(client);
    }
    clsdms_term(daemon);
  };
  run_short_of_memory(scenario, MayEnd::never, 1, true, kAtOnce);
}

}  // namespace
}  // namespace qvx
