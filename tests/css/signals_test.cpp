#include <gtest/gtest.h>
#include <signal.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <string>

#include "css/synchronization_daemon.h"
#include "msg/daemon_ports.h"
#include "platform/kernel_file.h"
#include "qvx/clsc.h"
#include "qvx/clsc_server.h"
#include "qvx/clsd.h"
#include "qvx/clsd_service.h"
#include "qvx/clsdm.h"
#include "support/child.h"
#include "zelk/zelk_fixture.h"

namespace qvx::css {
namespace {

/// The threads of this process that would get the signal, beside the calling one.
std::string receivers_of(int signal) {
  std::string receivers;
  for (const auto& thread : std::filesystem::directory_iterator("/proc/self/task")) {
    const std::string status = read_kernel_file(thread.path() / "status"), kField = "SigBlk:\t";
    const uint64_t blocked = std::stoull(status.substr(status.find(kField) + kField.size()), nullptr, 16);
    const std::string number = thread.path().filename();
    if (number != std::to_string(::gettid()) && !(blocked >> (signal - 1) & 1))
      receivers += status.substr(0, status.find('\n')) + " ";
  }
  return receivers;
}

size_t count_threads() {
  return size_t(std::distance(std::filesystem::directory_iterator("/proc/self/task"), {}));
}

/// A program may read its signals from a descriptor, or wait for them.
TEST(Signals, ComeToNoThreadOfTheLibrary) {
  int port[2];
  ASSERT_EQ(::pipe(port), 0);
  const Child server([&] {
    const SynchronizationDaemon daemon;
    const std::string base = std::getenv("QVX_VOREL_BASEPORT");
    return ::write(port[1], base.c_str(), base.size() + 1) < 0 ? 1 : ::pause();
  });
  char base[16] = "";
  ASSERT_GT(::read(port[0], base, sizeof base), 0);

  uint32_t status = 0;
  EXPECT_EQ(clsdinit(nullptr, nullptr, nullptr, CLSD_INIT_THREAD, 0, &status), 0) << status;
  clscctx* context = nullptr;
  clscugblm* block = nullptr;
  clsccon* listener = nullptr;
  EXPECT_EQ(clscinit(nullptr, nullptr, &context, 2), 0u);
  EXPECT_EQ(clscugblmini(context, &block, 0), 0u);
  EXPECT_EQ(clsclisten(block, "(ADDRESS=(PROTOCOL=IPC)(KEY=signals))", nullptr, &listener,
                       CLSC_CON_AUTH_BACKGROUND),
            0u);
  choose_daemon_ports();
  int32_t error = 0;
  clsdmctx* const commands = clsdms_init(nullptr, nullptr, nullptr, CLSDM_TEST, 0, nullptr, nullptr, &error);
  EXPECT_EQ(error, 0);
  ::setenv("QVX_VOREL_BASEPORT", base, 1);
  {
    const std::string large(12 << 20, 'x');  // somebody has to send on; outlives the context that sends it
    const zelk::Started library;
    const TestContext client(CLSSS_CONNECT | CLSSS_THREADED);
    const zelk::Handle others = zelk::make_context();
    const zelk::Pair pair(others);
    EXPECT_EQ(zelkSendF(ZELK_HERE, pair.client, 0, large.data(), uint32_t(large.size()), nullptr, 0), 0u);
    constexpr size_t kKnown =
        6;  // of the log, the block, the authenticator, commands, the sender, the program
    EXPECT_GE(count_threads(), kKnown);
    EXPECT_EQ(receivers_of(SIGTERM), "");
  }
  clsdms_term(commands);
  clscugblmterm(block);
  clscterm(context);
  clsdterm();
}

}  // namespace
}  // namespace qvx::css
