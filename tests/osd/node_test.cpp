#include <arpa/inet.h>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sched.h>
#include <sys/resource.h>
#include <sys/stat.h>

#include <cstdlib>
#include <cstring>
#include <filesystem>

#include "platform/registry/key_store.h"
#include "qvx/scls_node.h"
#include "support/child.h"
#include "support/closing_daemon.h"
#include "support/temp_dir.h"
#include "support/waiter.h"

namespace qvx {
namespace {

std::string output;  // the file that the callbacks below write to

void (*end_again)(int);  // called by one of them

void note(const std::string& text) { std::ofstream(output, std::ios::app) << text; }

TEST(ProcessEndTest, RunsEachCallbackOnceNewestFirst) {
  const TempDir folder;
  output = folder.file("output");
  const struct {
    void (*end)(int);
    int result;
    const char* notes;
  } ends[] = {
      {scls_exit, 7, "cba atexit"},
      {scls_exit_fast, 7, "cba"},
      {[](int) { scls_abort(); }, 128 + SIGABRT, "cba fatal"},
  };
  for (const auto& row : ends) {
    write_file(output, "");
    end_again = row.result == 7 ? row.end : nullptr;
    Child child([&]() -> int {
      std::atexit([] { note(" atexit"); });
      scls_exit_set([] {
        note("a");
        if (std::getenv("scls_fatal_exit")) note(" fatal");
      });
      scls_exit_set([] { note("b"); });
      scls_exit_set([] {
        note("c");
        if (end_again) end_again(7);
      });
      row.end(7);
      return 0;
    });
    EXPECT_EQ(row.result, child.wait()) << row.notes;
    EXPECT_EQ(row.notes, read_file(output));
  }
}

TEST(ProcessEndTest, TakesTwentyCallbacks) {
  EXPECT_EQ(1, scls_exit_set(nullptr));
  for (int i = 0; i < 20; ++i) EXPECT_EQ(0, scls_exit_set([] {}));
  EXPECT_EQ(1, scls_exit_set([] {}));
}

class NodeTest : public testing::Test {
 protected:
  NodeTest() { scls_meta_ctx_init(&context_, &error_, 0); }

  scls_meta_ctx context_;
  slosError error_ = {};
};

TEST_F(NodeTest, PriorityHoldsForAllThreads) {
  EXPECT_EQ(0, scls_set_priority(&context_, &error_, 0));
  EXPECT_EQ(1, scls_set_priority(&context_, &error_, 5));
  EXPECT_STREQ("badpriority", error_.operation);
  std::atomic<bool> stop = false;
  std::atomic<pid_t> other = 0;
  const Waiter thread([&] {
    other = thread_id();
    stop.wait(false);
  });
  const struct {
    uint32_t level;
    int policy, nice;
  } rows[] = {{4, SCHED_RR, 0}, {3, SCHED_OTHER, -10}, {1, SCHED_OTHER, -5}};
  for (const auto& [level, policy, nice] : rows) {
    const int result = scls_set_priority(&context_, &error_, level);
    if (result != 0 && (error_.oserr == EPERM || error_.oserr == EACCES)) continue;  // no right here
    EXPECT_EQ(0, result);
    for (const pid_t which : {0, other.load()}) {
      EXPECT_EQ(policy, ::sched_getscheduler(which)) << level;
      EXPECT_EQ(nice, ::getpriority(PRIO_PROCESS, id_t(which))) << level;
    }
  }
  stop = true;
  stop.notify_all();
}

TEST_F(NodeTest, ResetsThroughTheFenceDevice) {
  if (::geteuid() != 0) GTEST_SKIP() << "only root can name a fence device";
  const TempDir folder;
  const std::string plain = folder.file("plain"), device = folder.file("device");
  write_file(plain, "");
  ASSERT_EQ(0, ::mkfifo(device.c_str(), 0600));
  scls_node_reboot_ctx fence{};
  EXPECT_EQ(1, scls_node_reboot(&fence, &error_));
  EXPECT_STREQ("invalid magic number", error_.other);
  EXPECT_EQ(1, scls_node_reboot_init(&fence, &error_));
  EXPECT_EQ(uint32_t(ENOENT), error_.oserr);
  EXPECT_EQ(1, scls_node_reboot(&fence, &error_));
  EXPECT_STREQ("nodereboot3", error_.location);

  const KeyStore machine = KeyStore::machine();
  machine.set("SOFTWARE\\QUARVEX\\fence_device", KeyValue::text(plain));
  EXPECT_EQ(1, scls_node_reboot_init(&fence, &error_));

  machine.set("SOFTWARE\\QUARVEX\\fence_device", KeyValue::text(device));
  ASSERT_EQ(0, scls_node_reboot_init(&fence, &error_));
  ASSERT_EQ(0, scls_node_reboot(&fence, &error_));
  uint32_t code = 0;
  EXPECT_EQ(4, ::read(fence.device, &code, sizeof code));
  EXPECT_EQ(0x830020ccu, code);

  const UniqueFd reader(::open(device.c_str(), O_RDWR | O_NONBLOCK));
  serve_with_own_files([&] {
    const std::string away = device + ".away";
    std::filesystem::rename(device, away);
    EXPECT_EQ(1, scls_node_reboot(&fence, &error_));
    EXPECT_EQ(uint32_t(ENOENT), error_.oserr);
    std::filesystem::rename(away, device);
    EXPECT_EQ(0, scls_node_reboot(&fence, &error_));
  });
  EXPECT_EQ(4, ::read(reader.get(), &code, sizeof code));
  ::close(fence.device);
}

/// A socket of the test's own on the loopback interface, and its port.
std::pair<UniqueFd, uint16_t> bound_socket() {
  UniqueFd socket(::socket(AF_INET, SOCK_DGRAM, 0));
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  socklen_t size = sizeof address;
  ::bind(socket.get(), reinterpret_cast<sockaddr*>(&address), size);
  ::getsockname(socket.get(), reinterpret_cast<sockaddr*>(&address), &size);
  return {std::move(socket), ntohs(address.sin_port)};
}

TEST(NodeDatagramTest, AnswersWhoeverSentLast) {
  scls_nkidg* handle = nullptr;
  EXPECT_EQ(SCLS_NKIDG_BAD_ADDRESS, scls_nkidg_open(&handle, "localhost", 1));
  const auto [first, first_port] = bound_socket();
  const auto [second, second_port] = bound_socket();
  ASSERT_EQ(0, scls_nkidg_open(&handle, "127.0.0.1", first_port));

  uint32_t count = 0;
  char buffer[8];
  EXPECT_EQ(SCLS_NKIDG_TIMEOUT, scls_nkidg_recv(handle, buffer, sizeof buffer, &count, 0));
  EXPECT_EQ(0, scls_nkidg_send(handle, "one", 3, &count));
  sockaddr_in own{};
  socklen_t size = sizeof own;
  EXPECT_EQ(3, ::recvfrom(first.get(), buffer, sizeof buffer, 0, reinterpret_cast<sockaddr*>(&own), &size));

  const struct {
    const char* text;
    int result;
  } rows[] = {{"two", SCLS_NKIDG_OK}, {"", SCLS_NKIDG_EMPTY}, {"too long for it", SCLS_NKIDG_TOO_LONG}};
  for (const auto& [text, result] : rows) {
    ASSERT_LE(0, ::sendto(second.get(), text, std::strlen(text), 0, reinterpret_cast<sockaddr*>(&own), size));
    EXPECT_EQ(result, scls_nkidg_recv(handle, buffer, sizeof buffer, &count, 5'000'000)) << text;
    EXPECT_EQ(std::strlen(text), count);
  }
  EXPECT_EQ(0, scls_nkidg_send(handle, "three", 5, &count));
  EXPECT_EQ(5, ::recv(second.get(), buffer, sizeof buffer, MSG_DONTWAIT));
  serve_with_own_files([&] {
    EXPECT_EQ(0, scls_nkidg_send(handle, "four", 4, &count));
    scls_nkidg_close(handle);
  });
  EXPECT_EQ(4, ::recv(second.get(), buffer, sizeof buffer, MSG_DONTWAIT));
  scls_nkidg_close(handle);
  scls_nkidg_close(nullptr);
}

}  // namespace
}  // namespace qvx
