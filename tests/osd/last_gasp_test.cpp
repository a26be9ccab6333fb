/*
 * Tests the last message of a dying program, which goes to a file under QUARVEX_HOME and out as a
 * UDP datagram. sclslgInit prepares both ways, sclslgWrite uses them for one record, and
 * sclslgTerm ends the context, which can then be initialized again; a second write or a second
 * term gives 2. Init gives 1 when it could prepare only part, and the context must still be ended.
 * Most of the tests make the surroundings fail: no memory, a ruined heap, closed descriptors, a
 * hanging disk. A separate test at the end compares LocalTime with the C library.
 */
#include <arpa/inet.h>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <linux/filter.h>
#include <linux/seccomp.h>
#include <poll.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/syscall.h>

#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <regex>

#include "platform/local_time.h"
#include "platform/unique_fd.h"
#include "qvx/sclslg.h"
#include "support/child.h"
#include "support/closing_daemon.h"
#include "support/network_namespace.h"
#include "support/refuse_call.h"
#include "support/short_of_memory.h"
#include "support/temp_dir.h"

namespace qvx {
namespace {

// Used both by init as its default and by the receiver in listen, which must agree.
constexpr uint16_t kPort = 39748;

/// In a network of its own, so that nothing is broadcast to others.
class LastGaspTest : public testing::Test {
 protected:
  void SetUp() override {
    // Skipping returns from here and keeps the test's body from running, so nothing is sent
    // outside a namespace.
    if (!enter_network_namespace()) GTEST_SKIP() << "only root can make a network namespace";
    ::setenv("QUARVEX_HOME", home_.path().c_str(), 1);
  }

  void add_network() {
    // A veth end has a carrier only when its peer is up as well, so both are raised. Tests that
    // don't call this have no network to send on.
    ip("link add net0 type veth peer name net1");
    ip("link set net1 up");
    ip("address add 10.9.8.7/24 dev net0");
    ip("link set net0 up");
  }

  static UniqueFd listen() {
    // Does not block, so a datagram that never came makes recv fail instead of hanging the test.
    UniqueFd receiver(::socket(AF_INET, SOCK_DGRAM | SOCK_NONBLOCK, 0));
    sockaddr_in any{};
    any.sin_family = AF_INET;
    any.sin_port = htons(kPort);
    EXPECT_EQ(0, ::bind(receiver.get(), reinterpret_cast<sockaddr*>(&any), sizeof any));
    return receiver;
  }

  uint32_t init(const char* identifier = "tester", const char* host = "Node1.example",
                const char* name = "cluster", const char* guid = "0123abcd", uint32_t port = kPort) {
    return sclslgInit(&context_, identifier, 0, host, name, guid, port, messages_, sizeof messages_,
                      &length_);
  }
  uint32_t write(std::string_view text, std::string_view extra = "", uint32_t limit = 0) {
    return sclslgWrite(&context_, limit, 0, text.data(), uint32_t(text.size()), extra.data(),
                       uint32_t(extra.size()));
  }
  uint32_t term() { return sclslgTerm(&context_, 0, messages_, sizeof messages_, &length_); }

  // The defaults fit those of init: the folder is the whole host name in lower case, while the
  // file name joins the identifier and the host name up to its first dot, with its case kept.
  std::string written(const std::string& folder = "node1.example",
                      const std::string& file = "tester_Node1.lgl") {
    return read_file(home_.file("log/" + folder + "/lastgasp/" + file));
  }

  TempDir home_;
  sclslgctx context_{};
  char messages_[4096];
  uint32_t length_ = 0;
};

// What init leaves in the file: one memory page of blanks. The size is asked for because it is not
// 4096 on every machine.
const std::string kSpaces(size_t(::sysconf(_SC_PAGESIZE)), ' ');

// Replaces the one part of a record that changes from run to run. The stamp takes 26 characters
// with its comma and TIME, only 5, so lengths given inside the record refer to the longer form.
std::string without_time(const std::string& record) {
  return std::regex_replace(record, std::regex(R"(L-\d{4}-\d\d-\d\d-\d\d:\d\d:\d\d\.\d{3},)"), "TIME,");
}

TEST_F(LastGaspTest, ReachesDiskAndNetwork) {
  add_network();
  const UniqueFd receiver = listen();

  ASSERT_EQ(0u, init()) << messages_;
  EXPECT_EQ(kSpaces, written());
  EXPECT_EQ(0u, write("disk\0gone", {"\x01\x00\xff", 3}));
  // 0076 is the length up to the end of the text: 72 for the fields before it, with the real time
  // stamp, and 4 for disk. 0003 is the length of the extra bytes, which follow the text with
  // nothing between and may hold zeros.
  std::string expected =
      "QLG01,0076,0003,cluster,0123abcd,Node1,tester,TIME,disk" + std::string({'\x01', '\0', '\xff'});
  const std::string record = written();
  // Zero bytes fill the page behind the record, so they are cut off before comparing. The extra
  // bytes end in 0xff, so none of them is lost by this.
  EXPECT_EQ(expected, without_time(record.substr(0, record.find_last_not_of('\0') + 1)));
  EXPECT_EQ(kSpaces.size(), record.size());

  char datagram[8192];
  pollfd arrival{receiver.get(), POLLIN, 0};
  ASSERT_EQ(1, ::poll(&arrival, 1, 5000));
  // The datagram is the first 4096 bytes of the record, whatever the page size. The larger buffer
  // would reveal a longer one.
  ASSERT_EQ(4096, ::recv(receiver.get(), datagram, sizeof datagram, 0));
  EXPECT_EQ(record.substr(0, 4096), std::string(datagram, 4096));

  EXPECT_EQ(2u, write("again"));
  EXPECT_EQ(record, written());
  EXPECT_EQ(0u, term()) << messages_;
  EXPECT_EQ(2u, term());
  ASSERT_EQ(0u, init());
  // A new init blanks the old record, so a reader can't take it for one of the present run.
  EXPECT_EQ(kSpaces, written());
  EXPECT_EQ(0u, term());
}

TEST_F(LastGaspTest, CutsWhatDoesNotFit) {
  ASSERT_EQ(0u, init("a", "node1", "", "", 1)) << messages_;
  EXPECT_EQ(0u, write(std::string(5000, 't'), "extra"));
  const std::string full = written("node1", "a_node1.lgl");
  // The fields before the text take 52 bytes here, so 4044 of the 5000 letters fit into 4096, and
  // nothing is left for the extra bytes: 0000.
  EXPECT_EQ("QLG01,4096,0000,,,node1,a,TIME,ttt", without_time(full).substr(0, 34));
  EXPECT_EQ(4095u, full.substr(0, 4096).find_last_of('t'));
  EXPECT_EQ(0u, term());

  ASSERT_EQ(0u, init("a", "node1", "", "", 1));
  EXPECT_EQ(0u, write("t", std::string(5000, 'e')));
  // One letter of text ends at 52 + 1 = 53, which leaves 4096 - 53 = 4043 bytes for the extra
  // ones.
  EXPECT_EQ("QLG01,0053,4043,,,node1,a,TIME,tee",
            without_time(written("node1", "a_node1.lgl")).substr(0, 34));
  EXPECT_EQ(0u, term());
}

TEST_F(LastGaspTest, SaysWhatIsWrong) {
  // Rows stand on both sides of a limit where there is one: 8 characters of identifier pass and 9
  // don't, and 65536 is the first number too large for a port. A cluster name of 16 characters
  // only causes a message, with result 0.
  const struct {
    const char *identifier, *host, *name;
    uint32_t port, result;
    const char* message;
  } cases[] = {
      {"123456789", "h", "", 1, 2, "Last Gasp initialization identifier length (9) invalid\n"},
      {"12345678", "h", "", 1, 0, ""},
      {"a", "h", "", 65536, 2, "Last Gasp initialization UDP port (65536) invalid\n"},
      {"a", "", "", 1, 2, "Last Gasp initialization hostname length (0) invalid\n"},
      {"a", ".h", "", 1, 2, "Last Gasp initialization hostname syntax error\n"},
      {"a", "../h", "", 1, 2, "Last Gasp initialization hostname syntax error\n"},
      {"a", "h/../../h", "", 1, 2, "Last Gasp initialization failed to get location\n"},
      {"a", "h", "1234567890123456", 1, 0, "Last Gasp initialization invalid cluster name length 16\n"},
  };
  for (const auto& row : cases) {
    EXPECT_EQ(row.result, init(row.identifier, row.host, row.name, nullptr, row.port)) << row.message;
    EXPECT_STREQ(row.message, messages_);
    EXPECT_EQ(std::strlen(row.message), length_);
    // A context that was initialized has to be ended before the next row uses it.
    if (row.result == 0) {
      EXPECT_EQ(0u, term());
    }
  }
  EXPECT_EQ(2u, sclslgInit(&context_, "a", 0, "h", "", "", 1, messages_, 0, &length_));
  // Ten bytes hold the nine characters of Last Gasp and the terminator: a message that doesn't fit
  // is cut and still terminated.
  EXPECT_EQ(2u, sclslgInit(&context_, "a", 0, ".", "", "", 1, messages_, 10, &length_));
  EXPECT_STREQ("Last Gasp", messages_);
}

TEST_F(LastGaspTest, GoesOnWithOneOfTheTwo) {
  // A plain file where the folder should be makes every open below it fail with ENOTDIR, which is
  // 20.
  write_file(home_.file("log"), "no folder");
  ASSERT_EQ(1u, init());
  EXPECT_NE(nullptr, std::strstr(messages_, "open failed with error code 20 (Not a directory)"));
  EXPECT_EQ(1u, write("text"));  // there is no network either
  EXPECT_EQ(0u, term());
  add_network();
  ASSERT_EQ(1u, init());
  // The disk still fails, but a record that got out over the network is enough for 0.
  EXPECT_EQ(0u, write("text"));
  EXPECT_EQ(0u, term());
}

TEST_F(LastGaspTest, AllocatesNothingToWrite) {
  const auto write_alone = [&](const char* text) {
    EXPECT_EQ(0u, write(text));
    // Shows that no allocation was even tried, not merely that the write coped with a refused one.
    EXPECT_FALSE(was_short_of_memory());
    // Reading the file back and searching it allocate, so the shortage is lifted until the end of
    // this function.
    const EnoughMemory for_the_check;
    EXPECT_NE(written().npos, written().find(text));
  };
  run_short_of_memory([&] {
    {
      // Init may allocate. The inner block ends before the write, which puts the shortage back in
      // force.
      const EnoughMemory before;
      EXPECT_EQ(0u, init());
    }
    write_alone("with a thread");
    EXPECT_EQ(0u, term());
  });
  ASSERT_EQ(0u, init()) << messages_;
  // The child has no thread that could write for it, and leaves the parent's alone.
  run_short_of_memory([&] { write_alone("forked"); });
  // The child spent only its own copy of the context, so the parent's single write is still to be
  // had.
  write_alone("parent");
  EXPECT_EQ(0u, term());
}

/// Where the heap of the process begins.
char* heap() {
  std::ifstream maps("/proc/self/maps");
  void* start = ::sbrk(0);  // nothing to ruin where a sanitizer has its own heap
  for (std::string line; std::getline(maps, line);) {
    // Such a line begins with the address range, as in 55d0c000-55d2d000, and %p stops at the
    // hyphen, which leaves the start.
    if (line.ends_with("[heap]")) std::sscanf(line.c_str(), "%p", &start);
  }
  return static_cast<char*>(start);
}

TEST_F(LastGaspTest, SurvivesTheHeap) {
  // Runs in a child because the damage can't be undone. The context and the messages are on its
  // stack and stay whole.
  Child child([this]() -> int {
    sclslgctx context;
    char messages[1000];
    uint32_t length;
    if (sclslgInit(&context, "ruined", 0, "node1", "", "", kPort, messages, sizeof messages, &length) != 0)
      return 2;
    // Must come before the overwriting, as reading the map allocates memory itself.
    char* const start = heap();
    // Covers everything up to the present break, the allocator's own records included. After this
    // the child may neither allocate nor free, so it leaves through _exit, which runs no
    // destructors or exit handlers.
    std::memset(start, 0xff, size_t(static_cast<char*>(::sbrk(0)) - start));
    ::_exit(int(sclslgWrite(&context, 0, 0, "heap", 4, nullptr, 0)));
  });
  EXPECT_EQ(0, child.wait());
  EXPECT_NE(std::string::npos, written("node1", "ruined_node1.lgl").find("heap"));
}

TEST_F(LastGaspTest, FindsFileAndNetworkAnewInADaemonThatHasClosedThem) {
  add_network();
  const UniqueFd receiver = listen();
  const auto begin = [this] { EXPECT_EQ(0u, init()) << messages_; };
  const auto end = [this] {
    EXPECT_EQ(0u, write("from a daemon"));
    EXPECT_EQ(0u, term()) << messages_;
  };
  for (const bool forks : {false, true}) {  // the thread sanitizer lets no child of threads start any
    // Either init runs here and only the write and the end are handed over, or init is handed over
    // as well. The record must arrive on both ways in both cases.
    if (forks) {
      begin();
      serve_with_own_files(end);
    } else {
      serve_with_own_files(end, begin);
    }
    EXPECT_NE(std::string::npos, written().find("from a daemon")) << forks;
    char datagram[8192];
    pollfd arrival{receiver.get(), POLLIN, 0};
    ASSERT_EQ(1, ::poll(&arrival, 1, 5000)) << forks;
    // Also takes the datagram off the queue, so the second round can't succeed with the one from
    // the first.
    EXPECT_EQ(4096, ::recv(receiver.get(), datagram, sizeof datagram, 0));
  }
}

/// Somebody may have put another one in its place.
TEST_F(LastGaspTest, WritesToNoOtherFileInADaemon) {
  const std::string path = home_.file("log/node1.example/lastgasp/tester_Node1.lgl");
  ASSERT_EQ(0u, init()) << messages_;
  // The original lives on under another name, so the path now leads to a different file. A daemon
  // that opens the path again has to notice this and give up, leaving the content alone.
  std::filesystem::rename(path, path + ".old");
  write_file(path, "precious");
  serve_with_own_files([this] { EXPECT_EQ(2u, write("text")); });
  EXPECT_EQ("precious", read_file(path));
  EXPECT_EQ(0u, term());
}

int open_descriptors() {
  int count = 0;
  // F_GETFD fails on a number that is not open. New descriptors get the lowest free number, so in
  // a small process a leak shows up below 64.
  for (int descriptor = 0; descriptor < 64; ++descriptor) count += ::fcntl(descriptor, F_GETFD) >= 0;
  return count;
}

TEST_F(LastGaspTest, DoesWithWhatThereIs) {
  // Takes away one means at a time: opening the file, starting the thread, making the socket. Each
  // gets its own child, so that the refusals don't add up.
  for (const uint32_t call : {SYS_openat, SYS_clone3, SYS_socket}) {
    Child child([&]() -> int {
      const int before = open_descriptors();
      if (!refuse_call(call, EMFILE)) return 0;
      EXPECT_EQ(1u, init());
      EXPECT_GT(length_, 0u);
      EXPECT_EQ(0u, term());
      // What was opened before the failure must be closed again, too.
      EXPECT_EQ(before, open_descriptors());
      // Expectations that failed in the child are known only there; the exit status carries them
      // to the parent.
      return HasFailure();
    });
    EXPECT_EQ(0, child.wait()) << call;
  }
}

TEST_F(LastGaspTest, OverwritesNoOtherFile) {
  write_file(home_.file("precious"), "precious");
  std::filesystem::create_directories(home_.file("log/node1.example/lastgasp"));
  // The file that init would blank has a second name here, so writing to it would destroy data
  // kept elsewhere.
  std::filesystem::create_hard_link(home_.file("precious"),
                                    home_.file("log/node1.example/lastgasp/tester_Node1.lgl"));
  EXPECT_EQ(1u, init());
  EXPECT_EQ("precious", read_file(home_.file("precious")));
  EXPECT_EQ(0u, term());
}

/// From now on the other threads' calls of this kind don't return.
bool hang_call(uint32_t call) {
  // Loads the number of the system call. If it is the wanted one, the next step suspends the
  // caller until a listener replies; otherwise the jump skips one step and the call is allowed.
  sock_filter steps[] = {
      BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, nr)),
      BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, call, 0, 1),
      BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_USER_NOTIF),
      BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW),
  };
  const sock_fprog program{std::size(steps), steps};
  // The filter has to reach the thread that init started, not just this one. The kernel accepts
  // TSYNC together with a new listener only with TSYNC_ESRCH, since both would otherwise report
  // through the return value.
  constexpr unsigned kAllThreads = SECCOMP_FILTER_FLAG_TSYNC | SECCOMP_FILTER_FLAG_TSYNC_ESRCH;
  return ::prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0) == 0 &&
         ::syscall(SYS_seccomp, SECCOMP_SET_MODE_FILTER, kAllThreads | SECCOMP_FILTER_FLAG_NEW_LISTENER,
                   &program) >= 0;
}

TEST_F(LastGaspTest, DoesNotWaitForADiskThatHangs) {
  ASSERT_EQ(0u, init()) << messages_;
  if (!hang_call(SYS_pwrite64)) GTEST_SKIP() << "no system call filters";
  const auto start = Clock::now();
  // The disk hangs and no network was added, so neither way succeeds and the result is 1 once the
  // limit is over.
  EXPECT_EQ(1u, write("text", "", 50'000));
  EXPECT_EQ(0u, term());
  // A generous bound, meant to tell returning from hanging and not to measure the limit. Ending
  // the context is included, as it must not wait for the stuck call either.
  EXPECT_LT(Clock::now() - start, std::chrono::seconds(30));
}

TEST_F(LastGaspTest, TellsItsFolder) {
  slosError error{};
  char location[260];
  const std::string folder = home_.path() + "/log/node1/lastgasp";
  // The size is exactly the path and its terminator; one byte less fails below. The call also
  // creates the folder and puts the host name in lower case.
  EXPECT_EQ(0u, sclslgGetLocation(&error, location, uint32_t(folder.size() + 1), "NODE1"));
  EXPECT_EQ(folder, location);
  EXPECT_TRUE(std::filesystem::is_directory(folder));
  EXPECT_EQ(2u, sclslgGetLocation(&error, location, uint32_t(folder.size()), "NODE1"));
  EXPECT_STREQ("SCLS01235", error.location);
  ::unsetenv("QUARVEX_HOME");
  EXPECT_EQ(2u, sclslgGetLocation(&error, location, sizeof location, "node1"));
}

TEST(LocalTimeTest, AgreesWithTheCLibrary) {
  // Covers an offset of whole hours, one with half an hour, a zone without summer time, and a bare
  // rule: three hours behind UTC, with summer time from the second Sunday of March to the first of
  // November.
  for (const char* const zone : {"Europe/Berlin", "America/St_Johns", "UTC0", "XXX3YYY,M3.2.0,M11.1.0"}) {
    ::setenv("TZ", zone, 1);
    ::tzset();
    const LocalTime local;
    const time_t now = std::time(nullptr);
    // Half-hour steps over nine years make 157680 comparisons for each zone and come within half
    // an hour of both sides of every clock change.
    for (time_t time = now; time < now + 9 * 365 * 86400; time += 1800) {
      tm expected{};
      ::localtime_r(&time, &expected);
      const DateStamp got = local.at(std::chrono::seconds(time));
      ASSERT_EQ((std::array{expected.tm_year + 1900, expected.tm_mon + 1, expected.tm_mday, expected.tm_hour,
                            expected.tm_min, expected.tm_sec, expected.tm_wday}),
                (std::array{got.year, got.month, got.day, got.hour, got.minute, got.second, got.weekday}))
          << zone << " " << time;
    }
  }
}

}  // namespace
}  // namespace qvx
