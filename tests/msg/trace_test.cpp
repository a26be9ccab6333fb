#include <gtest/gtest.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <atomic>
#include <cstdarg>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <list>
#include <string>
#include <thread>

#include "msg/daemon_ports.h"
#include "msg/handwriting_peer.h"
#include "msg/listener.h"
#include "msg/message_layer.h"
#include "msg/network_trace.h"
#include "platform/environment.h"
#include "platform/text.h"
#include "qvx/clsc_send.h"
#include "qvx/clsc_trace.h"
#include "qvx/clscfp.h"
#include "qvx/clsd.h"
#include "qvx/clsd_service.h"
#include "qvx/clsdm.h"
#include "qvx/clsg.h"
#include "support/child.h"
#include "support/refuse_call.h"
#include "support/temp_dir.h"

namespace qvx {
namespace {

QVX_PRINTF(2, 3) void collect(void* lines, const char* text, ...) {
  va_list arguments;
  va_start(arguments, text);
  static_cast<std::string*>(lines)->append(vformat(text, arguments) + "\n");
  va_end(arguments);
}

/// All files below a directory whose names begin so, one after the other.
std::string content(const std::string& directory, const std::string& name) {
  std::string all;
  for (const auto& entry : std::filesystem::recursive_directory_iterator(directory)) {
    if (!entry.path().filename().string().starts_with(name)) continue;
    std::ifstream file(entry.path());
    all.append(std::istreambuf_iterator<char>(file), {});
  }
  return all;
}

bool has(const std::string& text, const std::string& part) { return text.find(part) != text.npos; }

class MessageTrace : public testing::Test {
 protected:
  MessageTrace() { set_env("QUARVEX_HOME", dir_.path().c_str()); }

  void exchange(const LayerUser& user) {
    std::string address;
    clsccon* const listener = user.listen("IPC", address);
    clsccon* const connection = user.connect(address);
    send(connection, message(100));
    clscdisc(connection);
    clscdisc(listener);
  }

  TempDir dir_;
};

TEST_F(MessageTrace, GoesToTheLogAndTheNetworksToAFileBesideIt) {
  set_env("CLSC_TRACE_LVL", "3");
  set_env("CLSC_NSTRACE_LVL", "2");
  {
    LayerUser user(1);
    exchange(user);
  }
  EXPECT_EQ(clsdinited(), 0);
  EXPECT_TRUE(has(content(dir_.path(), "clsc.log"), "[COMMVORE")) << "the first 8 characters of its name";
  EXPECT_TRUE(has(content(dir_.path(), "clscns_"), ": sent 100 bytes")) << content(dir_.path(), "clscns");
}

TEST_F(MessageTrace, SaysThatRootUsesNobodysStateDirectory) {
  if (::geteuid() != 0) GTEST_SKIP() << "only root can give folders to others";
  const TempDir state;
  ASSERT_EQ(::chown(state.path().c_str(), 65534, gid_t(-1)), 0);
  set_env("QVX_STATE_DIR", state.path().c_str());
  const std::string refusal = "Root uses no state directory that others can change: " + state.path();
  const char* const address = "(ADDRESS=(PROTOCOL=IPC)(KEY=name))";
  clsccon* none;
  {
    LayerUser user(1);
    EXPECT_EQ(clsclisten(user.block(), address, nullptr, &none, 0), CLSC_NETWORK);
    EXPECT_TRUE(has(content(dir_.path(), "clsc.log"), "clsclisten: " + refusal));
    EXPECT_EQ(clscconnect(user.block(), address, nullptr, &none, nullptr, nullptr, nullptr, 0, 0, 0),
              CLSC_UNREACHABLE);
  }
  EXPECT_TRUE(has(content(dir_.path(), "clsc.log"), "clsc_connect: " + refusal));
}

TEST_F(MessageTrace, FollowsTheLevelsOfItsComponents) {
  LayerUser user(1);
  clsdset_loglvl(clsdgetcompid("COMMVOREL"), 3);
  clsdset_loglvl(clsdgetcompid("COMMNS"), 1);
  clscparse_dbgcmd("COMMVOREL", nullptr, 1);
  clscparse_dbgcmd("COMMNS", nullptr, 1);
  clscparse_dbgcmd("default", nullptr, 1);
  exchange(user);
  clsdset_loglvl(clsdgetcompid("COMMNS"), 0);
  clscparse_dbgcmd("COMMNS", nullptr, 1);
  exchange(user);
  const std::string log = content(dir_.path(), "clsc.log"), network = content(dir_.path(), "clscns_");
  EXPECT_TRUE(has(log, "Caller 1 changing component COMMVOREL trace level from 0 to 3")) << log;
  EXPECT_TRUE(has(log, "disconnected")) << log;
  EXPECT_FALSE(has(network, "sent 100"));
  EXPECT_TRUE(has(network, ": opened")) << "before it was switched off";
}

TEST_F(MessageTrace, OfTheNetworkHasAFileForEachProcess) {
  LayerUser user(1);
  clsctrace(user.context(), 0, 0, 1, dir_.path().c_str(), nullptr);
  NETWORK_TRACE(1, "of the parent");
  Child child([] {
    NETWORK_TRACE(1, "of the child");
    return 0;
  });
  EXPECT_EQ(child.wait(), 0);
  const auto trace = [this](int process) { return content(dir_.path(), format("clscns_%d.", process)); };
  EXPECT_TRUE(has(trace(::getpid()), " of the parent\n"));
  EXPECT_FALSE(has(trace(::getpid()), "child"));
  EXPECT_TRUE(has(trace(child.pid()), " of the child\n"));
}

TEST_F(MessageTrace, GoesToTheFirstCallersWriter) {
  std::string lines;
  clscctx *first = nullptr, *second = nullptr;
  ASSERT_EQ(clscinit(&lines, collect, &first, 1), 0u);
  ASSERT_EQ(clscinit(nullptr, nullptr, &second, 1), 0u);
  clsctrace(second, 3, 0, 0, nullptr, nullptr);
  EXPECT_TRUE(has(lines, "trace level set to 3")) << lines;
  clscctx* third = nullptr;
  ASSERT_EQ(clscinit(nullptr, nullptr, &third, 1), 0u);
  EXPECT_TRUE(has(lines, format("initializing ctx %p", static_cast<void*>(third)))) << "the level stays";
  clscterm(third);

  lines.clear();
  set_env("CLSC_TRACE_LVL", "abc");
  clsctrace(first, 0, 0, 0, nullptr, nullptr);
  clscterm(first);
  EXPECT_EQ(lines, "");
  EXPECT_NE(clsgGet(6), nullptr);
  clscterm(second);
  EXPECT_EQ(clsgGet(6), nullptr);
}

TEST_F(MessageTrace, LeavesTheLogToAProgramThatFindsItsHomeLater) {
  unset_env("QUARVEX_HOME");
  clscctx* layer = nullptr;
  ASSERT_EQ(clscinit(nullptr, nullptr, &layer, 1), 0u);
  set_env("QUARVEX_HOME", dir_.path().c_str());
  EXPECT_EQ(clscfpinit("app", nullptr, nullptr, nullptr, 0, 0, nullptr), 0);
  clscterm(layer);
  EXPECT_GT(clsdwrft("a line"), 0);
  clscfpterm(nullptr);
}

TEST_F(MessageTrace, TellsWhoWaitsLongForRoom) {
  std::string lines, address;
  clscctx* traced = nullptr;
  ASSERT_EQ(clscinit(&lines, collect, &traced, 2), 0u);
  {
    const LayerUser server(1), client(2);
    clsccon* const listener = server.listen("IPC", address);
    std::thread answering([&] { LayerUser::answer(listener); });
    clsccon* const connection = client.connect(address, CLSC_CON_SEND_THREAD);
    answering.join();
    std::string bytes = message(50'000'000);
    EXPECT_EQ(clscsendtimed(connection, bytes.data(), uint32_t(bytes.size()), 4, 0), CLSC_TIMEOUT);
  }
  clscterm(traced);
  EXPECT_TRUE(has(lines, "clsc_send: waiting for space to write on icon")) << lines;
  EXPECT_TRUE(has(lines, "/50000000 sent")) << lines;
}

/// The daemon has no diagnostics of its own.
TEST_F(MessageTrace, OfACommandServerHasItsName) {
  choose_daemon_ports();
  set_env("QVX_VOREL_HOME", dir_.path().c_str());
  std::filesystem::create_directories(dir_.file("vorel/init"));
  int32_t error = 0;
  const clsdmcallbacks callbacks{};
  clsdms_term(clsdms_init(nullptr, nullptr, nullptr, CLSDM_VORELD, 0, &callbacks, nullptr, &error));
  EXPECT_EQ(error, 0);
  const std::string log = content(dir_.path(), "clsc.log");
  const size_t line = log.find("Listening to ");
  ASSERT_NE(line, log.npos) << log;
  EXPECT_NE(log.rfind("clsdmt]", line), log.npos) << log;
  const int id = ::getpid();
  EXPECT_TRUE(has(log, format("PID for the Process [%d], connkey 1 ", id))) << log;
  EXPECT_TRUE(has(log, format("Writing PID [%d] to the file [%s", id, dir_.file("vorel/init/").c_str())))
      << log;
}

TEST_F(MessageTrace, NamesTheAddressThatTheKernelDoesNotWatch) {
  {
    const LayerUser user(1);
    bool is_refused = false;
    std::thread([&] {
      is_refused = refuse_call(SYS_epoll_ctl, ENOMEM);
      clsccon* none;
      const char* const address = "(ADDRESS=(PROTOCOL=IPC)(KEY=name))";
      EXPECT_EQ(clsclisten(user.block(), address, nullptr, &none, 0), is_refused ? CLSC_FAILED : CLSC_DONE);
    }).join();
    if (!is_refused) GTEST_SKIP() << "this machine has no system call filters";
  }
  const std::string log = content(dir_.path(), "clsc.log");
  EXPECT_TRUE(has(log, "clsclisten: Error listening on: (ADDRESS=(PROTOCOL=IPC)(KEY=name))")) << log;
}

TEST_F(MessageTrace, DumpsEveryRecordOnTheWay) {
  LayerUser user(1);
  std::string address, lines;
  user.listen("IPC", address);
  user.connect(address);
  clscctxDump(collect, &lines, "mine", user.context());
  for (const char* label :
       {"mine:", "mine->gctx:", "mine->ugblmq:", "mine->ugblmq->iconq:", "mine->ugblmq->iconq->uid:",
        "mine->ugblmq->iconq->shconq:", "mine->ugblmq->iconq->shconq->icon:"}) {
    EXPECT_TRUE(has(lines, std::string(label) + "  dump of 0x")) << label << '\n' << lines;
  }
  lines.clear();
  clscconDump(collect, &lines, nullptr, nullptr);
  EXPECT_EQ(lines, "dump of 0x0, len 0\n");
}

TEST(ReturnCode, HasAName) {
  EXPECT_STREQ(clsret_translate(9), "clsretSystem");
  EXPECT_STREQ(clsret_translate(10), "(uknown)");
  EXPECT_STREQ(clsret_translate(0x7fffffff), "clsretUnknown");
}

/// Adds up how many complaints the lines tell of that repeat one.
QVX_PRINTF(2, 3) void count_complaints(void* count, const char* text, ...) {
  va_list arguments;
  va_start(arguments, text);
  const std::string line = vformat(text, arguments);
  va_end(arguments);
  if (const size_t end = line.rfind("]["); end != line.npos)
    *static_cast<std::atomic<int>*>(count) += std::atoi(line.c_str() + end + 2);
}

TEST_F(MessageTrace, TellsOfAllComplaintsThoughNobodyElseConnects) {
  std::atomic<int> count = 0;
  complaint_interval = std::chrono::milliseconds(100);
  clscctx* first = nullptr;
  ASSERT_EQ(clscinit(&count, count_complaints, &first, 2), 0u);
  {
    const LayerUser user(2);
    std::string address;
    user.listen("tcp", address);
    constexpr int kRepeated = 4;
    std::list<HandwritingPeer> strangers;
    for (int i = 0; i <= kRepeated; ++i) strangers.emplace_back(address).write(frame(1, 100, 0));
    const Deadline limit = Deadline::after(std::chrono::seconds(20));
    while (count < kRepeated && !limit.passed()) std::this_thread::yield();
    EXPECT_EQ(count, kRepeated);
  }
  clscterm(first);
  complaint_interval = std::chrono::minutes(1);
}

}  // namespace
}  // namespace qvx
