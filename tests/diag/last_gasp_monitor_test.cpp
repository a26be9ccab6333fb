/*
 * Checks the reading of last gasp records, the monitor that collects them from files and datagrams
 * into the alert log, and the limit on how much of them is reported. The parser and limit tests
 * need no monitor. The monitor tests run in a network namespace, send records to the monitor's
 * port and poll the alert log until a closing text appears. Further hosts are played by
 * NeighbourHost, which sends from addresses that are not this host's.
 */
#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <sys/socket.h>

#include <array>
#include <chrono>
#include <cstdarg>
#include <cstdlib>
#include <filesystem>
#include <regex>
#include <thread>
#include <utility>

#include "diag/last_gasp_parser.h"
#include "diag/report_limit.h"
#include "platform/clock.h"
#include "platform/socket.h"
#include "platform/text.h"
#include "platform/unique_fd.h"
#include "qvx/clskiveo_signature.h"
#include "qvx/clslg.h"
#include "qvx/clsu.h"
#include "qvx/sclslg.h"
#include "support/closing_daemon.h"
#include "support/neighbour_host.h"
#include "support/profile_daemon.h"
#include "support/profile_home.h"
#include "support/temp_dir.h"

namespace qvx {
namespace {

using namespace std::chrono_literals;

const std::string kStamp = "L-2026-11-30-10:20:30.456,";

/// A record of the given fields behind the two lengths. "TEXT" is where the record ends.
std::string make(const std::string& fields, const std::string& extra = "", const std::string& version = "01",
                 int extra_length = -1) {
  // The head "QLG01,0049,0000," has 16 bytes and is counted in the first length; the extra data
  // has the second length to itself. An extra_length of 0 or more replaces the true size, to make
  // a record that claims more than it carries.
  return format("QLG%s,%04d,%04d,", version.c_str(), int(16 + fields.size()),
                extra_length < 0 ? int(extra.size()) : extra_length) +
         fields + extra;
}

TEST(LastGaspParser, TellsHowFarItCame) {
  using enum LastGaspKind;
  // Lengths are checked against what arrived: 16 bytes of head and 100 of filling make 116, so
  // 0117 is too much. 0042 is too little, since the smallest good record, the first row, has 49. A
  // length needs exactly four digits, so 00050 and -050 fail as well.
  const struct {
    std::string bytes;
    LastGaspKind kind;
    // Tells which part stopped the parser, counted in the order of the record: 1 the mark, 2 and 3
    // the lengths, 4 cluster, 5 guid, 6 host, 7 identity, 8 date, 9 text. Cluster and guid may be
    // empty but not too long, while host and identity must be filled. 0 means no complaint, which
    // includes a record of another version whose fields are not looked at.
    int stage;
  } rows[] = {
      {make(",,h,i," + kStamp + "t"), LastGaspKind::record, 0},
      {make("cluster,guid,host,ident," + kStamp + "TEXT"), LastGaspKind::record, 0},
      {make(std::string(30, 'x'), "", "02"), other_version, 0},
      {"QLG0", no_record, 1},
      {"QLG,01,0050,0000,", no_record, 1},
      {"XLG01" + make(",,h,i," + kStamp + "t").substr(5), no_record, 1},
      {"QLG01", no_record, 1},
      {"QLG01,0042,0000," + std::string(100, 'x'), malformed, 2},
      {"QLG01,0117,0000," + std::string(100, 'x'), malformed, 2},
      {"QLG01,00050,0000," + std::string(100, 'x'), malformed, 2},
      {"QLG01,-050,0000," + std::string(100, 'x'), malformed, 2},
      {"QLG01,0050,00x0," + std::string(100, 'x'), malformed, 3},
      {"QLG01,0050,0000" + std::string(100, 'x'), malformed, 3},
      {make("cluster_of_16_ch,guid,host,ident," + kStamp + "TEXT"), malformed, 4},
      {make("cluster," + std::string(33, 'g') + ",host,ident," + kStamp + "TEXT"), malformed, 5},
      {make("cluster,guid,,ident," + kStamp + "TEXT"), malformed, 6},
      {make("cluster,guid,host,,identifier," + kStamp + "TEXT"), malformed, 7},
      {make("cluster,guid,host,identifies," + kStamp + "TEXT"), malformed, 7},
      {make("cluster,guid,host,ident,L-2008-11-30-10:20:30.456,TEXT"), malformed, 8},
      {make("cluster,guid,host,ident,L-2026-13-30-10:20:30.456,TEXT"), malformed, 8},
      {make("cluster,guid,host,ident,L-2026-11-3x-10:20:30.456,TEXT"), malformed, 8},
      {make("cluster,guid,host,ident,L-2026-11-30-10:20:30,TEXT"), malformed, 8},
      {make("cluster,guid,host,ident," + kStamp), malformed, 9},
  };
  for (const auto& row : rows) {
    const ParsedLastGasp parsed = parse_last_gasp(row.bytes);
    EXPECT_EQ(parsed.kind, row.kind) << row.bytes;
    EXPECT_EQ(parsed.stage, row.stage) << row.bytes;
  }
}

TEST(LastGaspParser, FindsTheParts) {
  // The text contains a comma: being the last field, it runs to the end of the counted length. The
  // extra data claims 7 bytes and brings 5, and both facts must remain visible.
  const std::string bytes = make("cluster,guid,host,ident," + kStamp + "a, b", "12345", "01", 7);
  const ParsedLastGasp parsed = parse_last_gasp(bytes);
  EXPECT_EQ(parsed.text, "a, b");
  EXPECT_EQ(parsed.extra, "12345");
  EXPECT_EQ(parsed.extra_length, 7u);
  const std::string next_day = make(",,h,i,U-2026-12-01-00:00:00.000,t");
  // The two stamps lie less than 14 hours apart, yet the difference is a whole day, so the date
  // leaves out the time. The second stamp also shows that U is accepted in place of L.
  EXPECT_EQ(parse_last_gasp(next_day).date - parsed.date, std::chrono::days(1));
}

/// Keeps the lines for who gives a string as the context.
void trace(void* lines, void*, uint32_t, const char*, ...) QVX_PRINTF(4, 5);
void trace(void* lines, void*, uint32_t, const char* format, ...) {
  // Callbacks that set no context arrive here with null, and their lines are dropped.
  if (!lines) return;
  va_list arguments;
  va_start(arguments, format);
  static_cast<std::string*>(lines)->append(vformat(format, arguments)).append("\n");
  va_end(arguments);
}

/// In a network of its own, so that nothing is heard of others or broadcast to them.
struct LastGaspMonitorTest : testing::Test {
  void SetUp() override {
    // Skipping here keeps the test body from running. TearDown still runs, with a null monitor,
    // which clslg_term accepts.
    if (!enter_network_namespace()) GTEST_SKIP() << "only root can make a network namespace";
    ::setenv("QUARVEX_HOME", home.path().c_str(), 1);
    ASSERT_TRUE(clsuhost(host, sizeof host, nullptr));
    // The last gasp folder and the alert log both lie in this directory.
    std::filesystem::create_directories(home.file("log/" + std::string(host)));
  }
  // A test may already have ended the monitor: a second clslg_term on the same pointer returns 0,
  // as EndsAtOnce checks.
  void TearDown() override { clslg_term(monitor); }

  /// As soon as the monitor listens.
  void send(const std::string& datagram, const char* from = "127.0.0.1") {
    // The kernel lists local ports as four upper-case hex digits followed by a space, so port
    // 49152 would be looked for as ":C000 ". A datagram sent before the port is listed would be
    // lost.
    const std::string port = format(":%04X ", clslgGetPort());
    while (read_file("/proc/self/net/udp").find(port) == std::string::npos) std::this_thread::sleep_for(1ms);
    const UniqueFd sender(::socket(AF_INET, SOCK_DGRAM, 0));
    sockaddr_in address{};
    address.sin_family = AF_INET;
    ::inet_pton(AF_INET, from, &address.sin_addr);
    ASSERT_EQ(::bind(sender.get(), reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
    // The same structure served to bind the sender, with port 0 for a free one. It may be turned
    // into the destination only after that.
    address.sin_port = htons(uint16_t(clslgGetPort()));
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    ::sendto(sender.get(), datagram.data(), datagram.size(), 0, reinterpret_cast<sockaddr*>(&address),
             sizeof address);
  }

  /// What the alert log says of last gasps, without time stamps, once it holds `last`.
  std::string alerts_until(const std::string& last) {
    std::string text;
    // When the 20 seconds are over, the text read last is returned as it is, so the caller's
    // checks fail and show it.
    for (const Deadline end = Deadline::after(20s); !end.passed(); std::this_thread::sleep_for(5ms)) {
      text = read_file(home.file("log/" + std::string(host) + "/alert" + host + ".log"));
      if (text.find(last) != text.npos) break;
    }
    return text;
  }

  static int count(const std::string& text, const std::string& part) {
    int result = 0;
    for (size_t at = text.find(part); at != text.npos; at = text.find(part, at + 1)) ++result;
    return result;
  }

  // Uses the current date because the monitor passes over old records, as the one from 2020 in the
  // first test shows.
  std::string today(const std::string& fields, const std::string& text) {
    const DateStamp now = local_now();
    return fields + format(",L-%04d-%02d-%02d-00:00:00.000,", now.year, now.month, now.day) + text;
  }

  const TempDir home;
  char host[256] = "";
  clslgctx* monitor = nullptr;
};

TEST_F(LastGaspMonitorTest, ReportsEachRecordOnce) {
  sclslgctx gasp{};
  char messages[4096];
  uint32_t length = 0;
  sclslgInit(&gasp, "tester", 0, host, "", "", clslgGetPort(), messages, sizeof messages, &length);
  ASSERT_EQ(sclslgWrite(&gasp, 0, 0, "it broke", 8, "12345678901234567890", 20), 0u);
  sclslgTerm(&gasp, 0, messages, sizeof messages, &length);
  const std::string folder = home.file("log/" + std::string(host) + "/lastgasp/");
  // At this point the record just written is the only file in the folder, so the first entry is
  // the right one.
  const std::string own = read_file(std::filesystem::directory_iterator(folder)->path());
  write_file(folder + "spaces.lgl", std::string(4096, ' '));
  write_file(folder + "old.lgl", make(std::string(",,") + host + ",old,L-2020-01-01-00:00:00.000,ancient"));
  write_file(folder + "broken.lgl", "nothing like it");

  ASSERT_EQ(clslg_init(&monitor, nullptr, 0), 0u);
  const std::string found = alerts_until("4 files");
  EXPECT_EQ(count(found, "it broke"), 1) << found;
  // The four files are the record written above and the three added here. The old one is passed
  // over without being reported.
  EXPECT_NE(found.find("4 files, 1 records reported, 1 errors"), found.npos) << found;
  // The dump has 16 bytes to a row: the digits 1 to 6 of the second ten end row 0, and the
  // remaining "7890" is the row at offset 16.
  EXPECT_NE(found.find("0: 31323334 35363738 39303132 33343536"), found.npos) << found;
  EXPECT_NE(found.find("16: 37383930"), found.npos) << found;
  EXPECT_EQ(found.find("ancient"), found.npos) << found;

  // The same record now arrives by network after it was found as a file, and must not be reported
  // again.
  send(own);
  // Claims 9 bytes of data and carries 3, which the alert marks with a star behind the count.
  send(make(today(",,other,ident", "second"), "123", "01", 9));
  // Differs from the record before in the case of the host name and in the missing data, and still
  // counts as the same one.
  send(make(today(",,OTHER,ident", "second")));
  send("QLG01,0042,0000," + std::string(100, 'x'));
  send("noise");
  // The length is given because the text contains a zero byte, at which a plain literal would end;
  // 41 includes the closing zero too. The line breaks try to start an entry with a time stamp of
  // its own, and the inner zero has to appear as a question mark.
  send(make(today(",,other,ident2", std::string("forged\n2026-01-01 00:00:00.000: \n[x] a\0b", 41))));
  // Sent last, so once it is in the log the datagrams before it have been handled and the counts
  // below are final.
  send(make(today(",,other,last", "the end")));
  const std::string heard = alerts_until("the end");
  EXPECT_EQ(count(heard, "it broke"), 1) << heard;
  EXPECT_EQ(count(heard, "second"), 1) << heard;
  EXPECT_NE(heard.find("3 bytes*:"), heard.npos) << heard;
  EXPECT_EQ(count(heard, "no valid record (stage 2)"), 1) << heard;
  EXPECT_EQ(heard.find("\n2026-01-01"), heard.npos) << heard;
  EXPECT_NE(heard.find("a?b"), heard.npos) << heard;
}

TEST_F(LastGaspMonitorTest, PassesOverOtherClusters) {
  ProfileHome profiles;
  profiles.add_wallets();
  clskiveocx* service = nullptr;
  clskiveop* profile = nullptr;
  ASSERT_EQ(clskiveo_Init(&service, CLSKIVEO_THREADED, CLSKIVEO_PEER, 0, nullptr), 0u);
  ASSERT_EQ(clskiveo_makeProfile(service, &profile), 0u);
  ASSERT_EQ(clskiveo_profileSetXmlText(profile, profile_text().c_str()), 0u);
  ASSERT_EQ(clskiveo_profileSign(profile, CLSKIVEO_PEER, 0, nullptr), 0u);
  // 13 is the length of the element name.
  const clsxutil_step root{"Kiveo-Profile", 13, CLSKIVEO_PROFILE_URI, 0, 0};
  const char *text = nullptr, *name = nullptr;
  uint32_t length = 0;
  ASSERT_EQ(clskiveo_profileGetXmlAttrValRef(profile, &name, nullptr, "ClusterName", &root, nullptr), 0u);
  // Fetched after signing, so that the daemon hands out the signed profile.
  ASSERT_EQ(clskiveo_profileGetXmlTextRef(profile, &text, &length), 0u);
  {
    const ProfileDaemon daemon(ProfileDaemon::reply(CLSKIVEOM_OK, text));
    clscb callbacks{};  // without an allocator
    callbacks.tracef = trace;
    ASSERT_EQ(clslg_init(&monitor, &callbacks, 0), 0u);
    // Records naming another cluster are left out. The own name is sent in capitals to show that
    // case does not matter, and an empty name is accepted.
    send(make(today("elsewhere,,other,one", "of others")));
    send(make(today(upper(name) + ",,other,two", "of ours")));
    send(make(today(",,other,three", "of nobody")));
    const std::string heard = alerts_until("of nobody");
    EXPECT_EQ(count(heard, "of ours"), 1) << heard;
    EXPECT_EQ(count(heard, "of others"), 0) << heard;
    // Ended while the daemon still exists, since the daemon goes away with this block.
    clslg_term(monitor);
  }
  // Comes after the block because name and text, obtained from the profile, are used in it.
  clskiveo_profileDestroy(profile);
  clskiveo_Term(service);
}

/// Any user can send from all addresses of this host.
TEST_F(LastGaspMonitorTest, HearsOthersBesideAHostThatSendsWithoutEnd) {
  for (int i = 1; i <= 8; ++i) ip("address add 10.3.0." + std::to_string(i) + "/24 dev lo");
  ASSERT_EQ(clslg_init(&monitor, nullptr, 0), 0u);
  for (int i = 0; i < 230; ++i) {
    const std::string from = (i % 2 ? "127.0.0." : "10.3.0.") + std::to_string(i % 8 + 1);
    send(i % 3 ? make(today(",,mad,id" + std::to_string(i), "flood")) : "QLG01,", from.c_str());
  }
  const NeighbourHost other([this](const std::function<void()>& ready) {
    ready();
    const Socket socket = Socket::open(SOCK_DGRAM);
    sockaddr_in monitors{AF_INET, htons(uint16_t(clslgGetPort())), {::inet_addr("10.1.0.1")}, {}};
    const std::string record = make(today(",,other,ident", "the end"));
    // Sends the same record again and again, so it does not matter when the monitor hears it
    // first; it is still to be reported once.
    for (;; std::this_thread::sleep_for(10ms))
      ::sendto(socket.fd(), record.data(), record.size(), 0, reinterpret_cast<sockaddr*>(&monitors),
               sizeof monitors);
    return 0;
  });
  const std::string heard = alerts_until("the end");
  EXPECT_EQ(count(heard, "the end"), 1) << heard;
  EXPECT_EQ(count(heard, "flood") + count(heard, "no valid record"), 200) << heard;
  // The number of messages left out, 230 - 200 = 30, is looked for after the end of the monitor.
  // The exchange leaves null for TearDown.
  EXPECT_EQ(clslg_term(std::exchange(monitor, nullptr)), 0u);
  EXPECT_EQ(count(alerts_until("left out"), "At least 30 more messages"), 1);
}

TEST_F(LastGaspMonitorTest, HearsANodeThatDiesWithManyProcesses) {
  constexpr int kProcesses = 200;
  ASSERT_EQ(clslg_init(&monitor, nullptr, 0), 0u);
  // What matters is the wait inside send(): the burst that follows is sent once and must find the
  // port open.
  send("noise");  // it listens
  const NeighbourHost other([&](const std::function<void()>& ready) {
    const Socket socket = Socket::open(SOCK_DGRAM);
    const sockaddr_in monitors{AF_INET, htons(uint16_t(clslgGetPort())), {::inet_addr("10.1.0.1")}, {}};
    for (int i = 0; i < kProcesses; ++i) {
      const std::string record =
          make(today(",,other,id" + std::to_string(i), format("process %d died", i)), std::string(3900, 'x'));
      ::sendto(socket.fd(), record.data(), record.size(), 0, reinterpret_cast<const sockaddr*>(&monitors),
               sizeof monitors);
    }
    ready();
    return 0;
  });
  alerts_until(format("process %d died", kProcesses - 1));
  // Ending the monitor before the log is read again lets it finish the last record, whose data
  // rows come after its text.
  clslg_term(std::exchange(monitor, nullptr));
  const std::string heard = alerts_until("died");
  EXPECT_EQ(count(heard, " died"), kProcesses);
  // 3900 bytes in rows of 16 give 243 full rows, up to offset 3888, and a last row of 12 bytes.
  EXPECT_EQ(count(heard, "VOREL-8015:3888: "), kProcesses) << "the last line of each record's data";
}

/// A dying node sends its record once, and any user of this host can fill the monitor's socket.
TEST_F(LastGaspMonitorTest, HearsNodesThatDieDuringAFlood) {
  constexpr int kNodes = 200;
  ASSERT_EQ(clslg_init(&monitor, nullptr, 0), 0u);
  // Binds to a chosen source address and connects, so that callers can use send() without naming
  // the destination.
  const auto socket_to = [](const char* host, const std::string& from) {
    Socket socket = Socket::open(SOCK_DGRAM);
    socket.bind(sockaddr_in{AF_INET, 0, {::inet_addr(from.c_str())}, {}});
    const sockaddr_in to{AF_INET, htons(uint16_t(clslgGetPort())), {::inet_addr(host)}, {}};
    ::connect(socket.fd(), reinterpret_cast<const sockaddr*>(&to), sizeof to);
    return socket;
  };
  // Declared before the thread, which reads it until the end: a jthread joins when it is
  // destroyed, and this one returns only once the flag is true.
  std::atomic<bool> is_over = false;
  const std::jthread flood([&, record = make(today(",,mad,ident", "flood"))] {
    const Socket socket = socket_to("127.0.0.1", "127.0.0.1");
    while (!is_over) ::send(socket.fd(), record.data(), record.size(), 0);
  });
  // Makes sure the flood is being heard before the first node sends.
  alerts_until("flood");
  const NeighbourHost other([&](const std::function<void()>& ready) {
    // Nodes 0 to 199 get the last numbers 50 to 249, which stay within one byte.
    const auto address = [](int node) { return "10.1.0." + std::to_string(50 + node); };
    std::string commands;
    for (int i = 0; i < kNodes; ++i) commands += "address add " + address(i) + "/24 dev peer0\n";
    write_file(home.file("commands"), commands);
    // One batch adds the 200 addresses with a single run of the tool.
    ip("-batch " + home.file("commands"));
    for (int i = 0; i < kNodes; ++i) {
      const std::string record = make(today(",,other,id" + std::to_string(i), format("node %d died", i)));
      ::send(socket_to("10.1.0.1", address(i)).fd(), record.data(), record.size(), 0);
    }
    ready();
    return 0;
  });
  const std::string heard = alerts_until(format("node %d died", kNodes - 1));
  is_over = true;
  EXPECT_EQ(count(heard, " died"), kNodes);
}

TEST(ReportLimit, HasThisHostHeardAgain) {
  Socket socket = Socket::open(SOCK_DGRAM);
  socket.bind(sockaddr_in{AF_INET, 0, {htonl(INADDR_LOOPBACK)}, {}});
  sockaddr_in own{};
  socklen_t size = sizeof own;
  ASSERT_EQ(::getsockname(socket.fd(), reinterpret_cast<sockaddr*>(&own), &size), 0);
  const auto hears_itself = [&] {
    // Over loopback the byte is already queued when sendto returns, so a recv that does not wait
    // can tell at once whether it was let through. Reading it also empties the queue for the next
    // call.
    char byte = 0;
    ::sendto(socket.fd(), &byte, 1, 0, reinterpret_cast<sockaddr*>(&own), sizeof own);
    return ::recv(socket.fd(), &byte, 1, MSG_DONTWAIT) == 1;
  };
  EXPECT_TRUE(hears_itself());
  ReportLimit().shut_out_this_host(socket);
  EXPECT_FALSE(hears_itself());
  ReportLimit::hear_this_host(socket);
  EXPECT_TRUE(hears_itself());
}

/// When a network fails, many nodes die in the same minute.
TEST(ReportLimit, HearsEachHostOfALargeCluster) {
  constexpr size_t kUsual = 150, kLongest = 4096;  // bytes of a record
  ReportLimit limit;
  // Reports for one host until the limit refuses or most is reached, and returns how many were
  // allowed. allows() only asks; add_report() is what uses up the allowance.
  const auto report_all = [&limit](uint32_t first, int most, size_t size) {
    int reported = 0;
    for (; reported < most && limit.allows({htonl(first)}); ++reported)
      limit.add_report({htonl(first)}, size);
    return reported;
  };
  for (uint32_t host = 0; host < 100; ++host) {
    // The 1000 is never reached, as each host stops at 200. No minute is begun in between, so 100
    // hosts have 20,000 reports allowed within the same one.
    ASSERT_EQ(report_all(0xc0000200 + host, 1000, kUsual), 200) << host;
  }
  int invented = 0;
  for (uint32_t host = 0; host < 5000; ++host) invented += report_all(0xc6336400 + host, 1000, kLongest);
  // Hosts that turn up later share what is left: together they get between 800 and 1500 long
  // reports, however many addresses are made up.
  EXPECT_LT(invented, 1500);
  EXPECT_GT(invented, 800);
}

/// Nobody rotates the alert log.
TEST(ReportLimit, LetsNobodyFillADisk) {
  constexpr uint32_t kInvented = 1000;
  const std::pair<size_t, size_t> reports[] = {{4096, 17'500}, {6, 150}};  // of a datagram, in the log
  for (const auto& [size, length] : reports) {
    ReportLimit limit;
    const auto report = [&](uint32_t host) {
      const bool is_allowed = limit.allows({htonl(host)});
      if (is_allowed) limit.add_report({htonl(host)}, size);
      return is_allowed;
    };
    size_t written = 0;
    for (int minute = 0; minute < 24 * 60; ++minute, limit.begin_minute()) {
      // Each minute 1000 hosts try five times. The result of report() is 1 or 0, so it adds the
      // full length or nothing. Without a limit, the short datagrams alone would give 5000 * 150 *
      // 1440 bytes, about 1.08 GB a day, and the long ones 126 GB.
      for (uint32_t i = 0; i < 5 * kInvented; ++i) written += report(0xc6336400 + i % kInvented) * length;
    }
    EXPECT_LT(written, 500'000'000u) << size;
    // After an hour without reports, a single host must have its full 200 again, so a day of
    // flooding leaves no lasting mark.
    for (int minute = 0; minute < 60; ++minute) limit.begin_minute();
    for (int process = 0; process < 200; ++process) ASSERT_TRUE(report(0xc0000201)) << process;
  }
}

TEST_F(LastGaspMonitorTest, StaysWithTheParentOfADaemon) {
  ASSERT_EQ(clslg_init(&monitor, nullptr, 0), 0u);
  // Ending the monitor within the served function and once more after it must both succeed.
  serve_with_own_files([&] { EXPECT_EQ(clslg_term(monitor), 0u); });
  EXPECT_EQ(clslg_term(monitor), 0u);
}

TEST_F(LastGaspMonitorTest, EndsAtOnce) {
  EXPECT_EQ(clslg_init(nullptr, nullptr, 0), 1u);
  EXPECT_EQ(clslg_term(nullptr), 0u);
  // Without a pause the monitor is ended right after its start; with 100 ms it has had time to
  // begin waiting. Both ends have to come long before the wait would run out by itself.
  for (const auto pause : {0ms, 100ms}) {
    ASSERT_EQ(clslg_init(&monitor, nullptr, 0), 0u);
    std::this_thread::sleep_for(pause);
    const auto start = Clock::now();
    EXPECT_EQ(clslg_term(monitor), 0u);
    EXPECT_LT(Clock::now() - start, 30s) << "it waits for a minute when nobody wakes it";
    EXPECT_EQ(clslg_term(monitor), 0u);
  }
}

}  // namespace
}  // namespace qvx
