#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdlib>
#include <iterator>
#include <memory>
#include <string>
#include <vector>

#include "msg/command_messages.h"
#include "msg/daemon_ports.h"
#include "msg/message_layer.h"
#include "platform/stream.h"
#include "qvx/clsc_select.h"
#include "qvx/clsdm.h"
#include "qvx/clsvorel_status.h"
#include "qvx/vorel_qstat_client.h"
#include "resapi/support.h"
#include "support/child.h"
#include "support/short_of_memory.h"

namespace qvx {
namespace {

void say_nothing(void*, const char*, ...) {}

/// Takes the ports of the stopped daemons, welcomes their clients and tells `out` of every message.
int pose_as_daemons(int out) {
  static int told = out;
  clscctx* context = nullptr;
  clscugblm* block = nullptr;
  clscinit(nullptr, say_nothing, &context, 1);
  clscugblmini(context, &block, 0);
  char api[256], tool[256];
  clsvorel_getconnstr(api, "VORELD_UI_SOCKET", 3);
  vorel_qstat_connstr(nullptr, nullptr, tool);
  const std::string commands = command_address(*command_daemon(CLSDM_TEST));
  static const char* const kAuthenticates = "impostor";
  const struct {
    const char *address, *repository;
  } ports[] = {{api, kAuthenticates}, {tool, nullptr}, {commands.c_str(), nullptr}};
  for (const auto& [address, repository] : ports) {
    clsccon* listener;
    if (clsclisten(block, address, const_cast<char*>(repository), &listener, 0) != CLSC_DONE) return 1;
  }
  const auto serve = [](clsccon* connection, uint32_t event, clscugblm*, void* repository) {
    char user[256];
    clsccon* client = nullptr;
    if (event == CLSC_EVENT_CONNECTION && repository) {
      clscanswer(connection, nullptr, &client, kAuthenticates, nullptr, user, sizeof user, 5,
                 CLSC_CON_AUTHENTICATE);
    } else if (event == CLSC_EVENT_CONNECTION) {
      clscanswer(connection, nullptr, &client, nullptr, nullptr, nullptr, 0, 0, 0);
    } else {
      std::string message;
      if (receive(connection, message) == CLSC_DONE && ::write(told, "heard ", 6) < 0) std::abort();
      clscdisc(connection);
    }
  };
  if (::write(told, "ready ", 6) < 0) return 2;
  for (;;) clscselect(block, serve, 0, 0, CLSC_SELECT_BLOCK);
}

/// Takes the same ports and never says a word.
int keep_silent(int out) {
  char api[256], tool[256];
  clsvorel_getconnstr(api, "VORELD_UI_SOCKET", 3);
  vorel_qstat_connstr(nullptr, nullptr, tool);
  std::vector<Stream> listeners;
  for (const std::string& address :
       {std::string(api), std::string(tool), command_address(*command_daemon(CLSDM_TEST))})
    listeners.push_back(Stream::listen(*Endpoint::parse(address)));
  if (::write(out, "ready ", 6) < 0) return 2;
  ::pause();
  return 0;
}

uint32_t query_resources() {
  resapi_test::TestContext context;
  clsvorel_splist* names = nullptr;
  clsvorel_reslist* resources = nullptr;
  clsvorel_splist_create(context, &names);
  clsvorel_reslist_create(context, &resources);
  const uint32_t result = clsvorel_stat2(names, CLSVOREL_RESOURCE, nullptr, nullptr, nullptr, 0, resources);
  clsvorel_reslist_destroy(&resources);
  clsvorel_splist_destroy(&names);
  return result;
}

int32_t send_command(clsdmctx* client, uint32_t limit = 10'000) {
  int32_t error = 0;
  clsdmlist* const list =
      clsdmc_msgfab(client, "default", 7, "0", 1, CLSDM_COMMAND_TEST, &error, nullptr, nullptr);
  std::free(clsdmc_send(client, list, limit, &error, nullptr, nullptr));
  return error;
}

uint32_t wait_for_end(clsdmctx* client) {
  clsdmc_post(client);  // who believes the stranger returns too
  return clsdmc_select(client, nullptr, nullptr, nullptr);
}

/// The parameter: whether he speaks.
class WhoTakesAStoppedDaemonsPort : public testing::TestWithParam<bool> {
 protected:
  void SetUp() override {
    if (::getuid() != 0) GTEST_SKIP() << "needs a second account";
    choose_daemon_ports();
    ASSERT_EQ(::pipe(pipe_), 0);
    stranger_ = std::make_unique<Child>(
        [&] { return (GetParam() ? pose_as_daemons : keep_silent)(pipe_[1]); }, "nobody");
    ::close(pipe_[1]);
    char told[100];
    ASSERT_EQ(::read(pipe_[0], told, sizeof told), 6) << "the stranger has no port";
  }
  void TearDown() override {
    if (!stranger_) return;
    stranger_->kill(SIGKILL);
    char told[100];
    EXPECT_EQ(::read(pipe_[0], told, sizeof told), 0) << "a client believed the stranger";
    ::close(pipe_[0]);
  }

 private:
  int pipe_[2];
  std::unique_ptr<Child> stranger_;
};

INSTANTIATE_TEST_SUITE_P(All, WhoTakesAStoppedDaemonsPort, testing::Bool());

TEST_P(WhoTakesAStoppedDaemonsPort, HearsNothingFromClientsAndHoldsNone) {
  const char* const command_line[] = {"vorelqstat"};
  EXPECT_EQ(query_resources(), CLSVOREL_UNREACHABLE);
  EXPECT_EQ(vorelqstatmai(1, const_cast<char**>(command_line)), 1);
  int32_t error = 0;
  clsdmctx* const client = clsdmc_init(nullptr, nullptr, CLSDM_TEST, 0, &error);
  EXPECT_EQ(send_command(client, 0), -7);
  EXPECT_EQ(wait_for_end(client), CLSC_NOT_AUTHORISED);
  clsdmc_term(client);
  if (!GetParam()) return;

  // Neither when memory was short while somebody looked who listens. The ports are the same, so this is no
  // test of its own.
  run_after_shortage([](const Shortly& shortly) {
    int32_t error = 0;
    clsdmctx* const client = clsdmc_init(nullptr, nullptr, CLSDM_TEST, 0, &error);
    shortly([&] {
      send_command(client);
      wait_for_end(client);
    });
    EXPECT_EQ(send_command(client), -7);
    EXPECT_EQ(wait_for_end(client), CLSC_NOT_AUTHORISED);
    clsdmc_term(client);
  });
}

}  // namespace
}  // namespace qvx
