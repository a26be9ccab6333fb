// Memory is short for a moment, and then the caller goes on.

#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cerrno>
#include <cstdarg>
#include <cstdlib>
#include <filesystem>
#include <string>
#include <thread>
#include <vector>

#include "msg/complaints.h"
#include "msg/daemon_ports.h"
#include "msg/handwriting_peer.h"
#include "msg/message_layer.h"
#include "msg/process_file.h"
#include "platform/environment.h"
#include "platform/text.h"
#include "qvx/clsc_select.h"
#include "qvx/clsc_send.h"
#include "qvx/clsdm.h"
#include "qvx/clsu.h"
#include "support/refuse_call.h"
#include "support/short_of_memory.h"
#include "support/temp_dir.h"

namespace qvx {
namespace {

/// Queues get their memory for so many entries at once.
constexpr int kAtOnce = 32;

/// Sends a command for this key; answers the key of the result, or nothing.
std::string ask(clsdmctx* client, const std::string& key) {
  // Waits up to 20,000 for an answer. Without one, result stays zeroed and the empty string is
  // returned. The key is copied before the answer is freed, because it may point into it.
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
  choose_daemon_ports();
  int32_t error;
  // The daemon is started with enough memory and serves the whole test, while the client is made
  // inside the body.
  clsdmctx* const daemon = clsdms_init(nullptr, nullptr, nullptr, CLSDM_TEST, 0, nullptr, nullptr, &error);
  ASSERT_NE(daemon, nullptr);
  run_after_shortage([&](const Shortly& shortly) {
    clsdmctx* const client = clsdmc_init(nullptr, nullptr, CLSDM_TEST, 0, &error);
    // What becomes of the first command does not matter here. An answer to it that comes late must
    // not be taken for the answer to the second, which is why the two keys differ.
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
    // 31 small messages, each received at once, bring a queue that grows by 32 entries close to
    // its next growth before memory gets short.
    for (int i = 0; i < kAtOnce - 1; ++i) {
      EXPECT_EQ(clscsendx(connection, small.data(), 60, &request, 0, 0), 0u);
      EXPECT_EQ(receive(answered, received), 0u);
    }

    uint32_t status = CLSC_DONE;
    shortly([&] { status = clscsendx(connection, large.data(), uint32_t(large.size()), &request, 0, 0); });
    // Two outcomes are allowed, success or CLSC_MEMORY, and a request may be handed out just with
    // the first.
    const bool is_taken = worked(status, CLSC_MEMORY);
    EXPECT_EQ(request != nullptr, is_taken);
    EXPECT_EQ(clscsendx(connection, small.data(), 60, &request, 0, 0), 0u);
    // If the large message was taken, 10,000,000 bytes arrive and then 60. If it was refused, the
    // 60 come at once, with no part of the large one before them.
    for (const size_t size : is_taken ? std::vector{large.size(), small.size()} : std::vector{small.size()}) {
      EXPECT_EQ(receive(answered, received, 10'000'000), 0u);
      EXPECT_EQ(received.size(), size);
    }
    clscdisc(connection);
    clscdisc(answered);
  });
}

// A trace callback that sets the bool it was registered with once a line from clsc_receive ends in
// error 4. It may be called during the shortage, and formatting the line needs memory, hence own
// comes first. The flag is joined with |=, so later lines cannot clear it.
QVX_PRINTF(2, 3) void find_end(void* has_end, const char* text, ...) {
  const EnoughMemory own;
  va_list arguments;
  va_start(arguments, text);
  const std::string line = vformat(text, arguments);
  va_end(arguments);
  *static_cast<bool*>(has_end) |= line.starts_with("clsc_receive: ") && line.ends_with(" error 4\n");
}

TEST(AfterNoMemory, AConnectionThatHasEndedForItIsToldOf) {
  bool is_told = false, was_told = false;
  clscctx* traced = nullptr;
  // The receiving connection belongs to client, yet its trace lines are expected in find_end, so
  // this context is started before the two users and ended after the block has ended them.
  ASSERT_EQ(clscinit(&is_told, find_end, &traced, 1), 0u);
  {
    const LayerUser server(2), client(1);
    std::string address;
    clsccon* const listener = server.listen("tcp", address);
    run_after_shortage([&](const Shortly& shortly) {
      is_told = false;
      clsccon* answered = nullptr;
      std::thread answering([&] { answered = LayerUser::answer(listener); });
      clsccon* const connection = client.connect(address);
      answering.join();
      EXPECT_EQ(send(answered, message(100)), 0u);
      char room[60];
      std::string received;
      // The message has 100 bytes and the room 60, so the receive meets the shortage with a
      // message that does not fit.
      shortly([&] { clscreceive(connection, room, sizeof room, 20'000, 0, 0); });
      // Compares two truths: the next receive reports CLSC_MEMORY exactly when the trace has told
      // of the end. One without the other fails the test.
      EXPECT_EQ(receive(connection, received) == CLSC_MEMORY, is_told);
      was_told |= is_told;
      clscdisc(connection);
      clscdisc(answered);
    });
  }
  clscterm(traced);
  // Without this the test would also pass if the shortage had never ended a connection.
  EXPECT_TRUE(was_told);
}

// Counts into whatever integer the context was started with, so two counters show which start the
// lines belong to.
void count_line(void* lines, const char*, ...) { ++*static_cast<int*>(lines); }

TEST(AfterNoMemory, TheLayerWritesToWhoeverStartedIt) {
  set_env("CLSC_TRACE_LVL", "3");
  set_env("CLSC_NSTRACE_LVL", "1");
  run_after_shortage([](const Shortly& shortly) {
    clscctx* context = nullptr;
    int failed_ones = 0, own = 0;
    uint32_t status = CLSC_DONE;
    shortly([&] { status = clscinit(&failed_ones, count_line, &context, 1); });
    // The status is given as its own permitted failure, so whatever error the start returns is
    // accepted. A context is ended here just when its start worked.
    if (worked(status, status)) clscterm(context);
    // Lines written up to here do not count. From now on a line that reaches this counter means
    // that the layer still holds on to the earlier start.
    failed_ones = 0;
    EXPECT_EQ(clscinit(&own, count_line, &context, 1), 0u);
    clscterm(context);
    EXPECT_EQ(failed_ones, 0);
    EXPECT_GT(own, 0);
  });
}

TEST(AfterNoMemory, AnAddressIsFreeWhenNobodyListensThere) {
  set_env("CLSC_TRACE_LVL", "1");
  const LayerUser server(1);
  for (const uint32_t flags : {0u, CLSC_CON_AUTH_BACKGROUND}) {
    run_after_shortage([&](const Shortly& shortly) {
      // Listens at one fixed key and closes again at once. The second call can succeed only if the
      // first one, even when it failed halfway, left nothing behind at that address.
      const auto listen = [&] {
        clsccon* listener;
        const uint32_t status =
            clsclisten(server.block(), "(ADDRESS=(PROTOCOL=IPC)(KEY=place))", nullptr, &listener, flags);
        clscdisc(listener);
        return status;
      };
      uint32_t status = CLSC_DONE;
      shortly([&] { status = listen(); });
      worked(status, CLSC_MEMORY);
      EXPECT_EQ(listen(), 0u);
    });
  }
}

int open_sockets() {
  int count = 0;
  std::error_code gone;
  for (const auto& file : std::filesystem::directory_iterator("/proc/self/fd")) {
    // The link of a socket reads like "socket:[123]". A descriptor may be closed between the
    // listing and this line. The error is then put into gone, the path is empty, and nothing is
    // counted.
    count += std::filesystem::read_symlink(file, gone).string().starts_with("socket:");
  }
  return count;
}

// Neither a time limit nor CLSC_ANSWER_BLOCK is given, so callers ask again in a loop.
uint32_t answer(clsccon* listener, clsccon** connection) {
  return clscanswer(listener, nullptr, connection, nullptr, nullptr, nullptr, 0, 0, 0);
}

/// Ends what a server can get of its peers, who have gone, until no socket is left of them.
void end_all(const LayerUser& server, clsccon* listener, int sockets_before) {
  // A look takes in what has arrived or ended, and an answer then fetches one connection to close.
  // A socket that neither of them reaches keeps the count up until the limit of ten seconds. The
  // assertion leaves just this function, so the caller goes on to close its listener.
  for (const Deadline limit = Deadline::after(std::chrono::seconds(10)); open_sockets() > sockets_before;) {
    clscselect(server.block(), nullptr, 10, 0, 0);
    clsccon* connection;
    if (answer(listener, &connection) == CLSC_DONE) clscdisc(connection);
    ASSERT_FALSE(limit.passed()) << open_sockets() - sockets_before;
  }
}

/// Peers that come with a connection each, or with one connection and many handles.
class PeersAfterNoMemory : public testing::TestWithParam<bool> {};

// The shortage strikes while one more peer is taken in. Whatever the layer made for it by then
// must either be gone or still be had from an answer.
TEST_P(PeersAfterNoMemory, LeaveNoConnectionThatNobodyCanEnd) {
  const LayerUser server(1);
  const auto look = [&] { clscselect(server.block(), nullptr, 10, 0, 0); };
  run_after_shortage([&](const Shortly& shortly) {
    std::string address;
    clsccon* const listener = server.listen("tcp", address);
    const int before = open_sockets();
    clsccon* answered = nullptr;
    {
      std::vector<Stream> peers;
      // In the shared form number 1 opens the stream, and later numbers introduce further handles
      // on it. Otherwise each call opens a stream of its own, whose single handle is number 1.
      const auto come = [&](uint16_t number) {
        const bool shares = GetParam() && number > 1;
        if (!shares) peers.push_back(connect_to(address));
        peers.back().send(frame(48, 1, 1, shares ? number : 1).data(), 48);
      };
      come(1);
      while (GetParam() && !answered) answer(listener, &answered);
      // 31 peers wait in both forms when the last one comes. With separate connections these are 1
      // to 31, and the last is 32. In the shared form number 1 is already answered, so 2 to 32
      // wait and the last is 33.
      const uint16_t last = kAtOnce + (answered ? 1 : 0);
      for (uint16_t number = 2; number < last; ++number) come(number);
      // Takes in those 31 while there is memory, so that the shortage concerns the last one.
      for (int i = 0; i < kAtOnce; ++i) look();
      come(last);
      shortly([&] {
        for (int i = 0; i < 3; ++i) look();
      });
    }
    // The peers' streams were closed at the end of the block above. In the form with separate
    // connections answered is still null here.
    clscdisc(answered);
    end_all(server, listener, before);
    clscdisc(listener);
  });
}

INSTANTIATE_TEST_SUITE_P(Forms, PeersAfterNoMemory, testing::Bool());

TEST(AfterNoMemory, NoConnectionIsLeftThatWasNotHandedOut) {
  const LayerUser server(1);
  run_after_shortage([&](const Shortly& shortly) {
    std::string address;
    clsccon* const listener = server.listen("tcp", address);
    const int before = open_sockets();
    clsccon* connection = nullptr;
    {
      Stream peer = connect_to(address);
      // 33 handles on one stream, one more than a queue gets room for at once.
      for (uint16_t number = 1; number <= kAtOnce + 1; ++number)
        peer.send(frame(48, 1, 1, number).data(), 48);
      for (int i = 0; i < 3; ++i) clscselect(server.block(), nullptr, 10, 0, 0);
      uint32_t status = CLSC_DONE;
      // The looks before this had memory, so it is the handing out that may fail. The connection
      // it was about must then still be there for end_all to fetch.
      shortly([&] { status = answer(listener, &connection); });
      worked(status, CLSC_MEMORY);
    }
    clscdisc(connection);
    end_all(server, listener, before);
    clscdisc(listener);
  });
}

/// The thread that authenticates has no memory any more once the last peer was let in.
TEST(AfterNoMemory, AnAuthenticationInTheBackgroundIsToldAllTheSame) {
  // Destruction runs backwards: after the server the threads are joined, and client goes last
  // because they use its block.
  const LayerUser client(1);
  std::vector<std::jthread> peers;
  const LayerUser server(1);  // ends first: the last peer may wait for it
  std::string address;
  clsccon* const listener = server.listen("tcp", address, CLSC_CON_AUTH_BACKGROUND);
  static int let_in = 0, told;
  // Has no captures, since it is passed as a plain function, so its counter is static. The 32nd
  // call starts the shortage with a static object, which therefore lasts after the callback has
  // returned.
  const auto authorise = [](void*, const char*) {
    static const std::function<bool()> always = [] { return true; };
    if (++let_in == kAtOnce) static const LittleMemory none(always);
    return 1;
  };
  for (int i = 0; i < kAtOnce; ++i) {
    peers.emplace_back([&client, address] {
      clsccon* own;
      clscconnect(client.block(), address.c_str(), nullptr, &own, nullptr, nullptr, nullptr, 0, 20,
                  CLSC_CON_AUTHENTICATE);
    });
    clsccon* connection;
    EXPECT_EQ(clscanswer(listener, nullptr, &connection, "/auth", authorise, nullptr, 0, 20,
                         CLSC_ANSWER_BLOCK | CLSC_CON_AUTHENTICATE),
              0u);
  }
  const auto note = [](clsccon*, uint32_t event, clscugblm*, void*) {
    told += event == CLSC_EVENT_AUTHENTICATED;
  };
  // The count starts from 0 with each look, so all 32 events have to come in a single look. This
  // relies on an event being repeated as long as nobody has called clscauthcheck for its
  // connection.
  const Deadline limit = Deadline::after(std::chrono::seconds(20));
  do {
    told = 0;
    clscselect(server.block(), note, 10, 0, 0);
  } while (told < kAtOnce && !limit.passed());
  EXPECT_EQ(told, kAtOnce);
}

/// Nor is there any for its complaint.
TEST(AfterNoMemory, AListenerTakesTheNextClient) {
  const LayerUser server(1), client(1);
  run_after_shortage(
      [&](const Shortly& shortly) {
        std::string address;
        clsccon* const listener = server.listen("tcp", address);
        // Stays connected without a word, so that the look in the shortage has somebody to take
        // in.
        const Stream lost = connect_to(address);
        shortly([&] { clscselect(server.block(), nullptr, 10, 0, 0); });
        // Connects in a thread of its own, because the answer below waits for it. The thread is
        // joined at the end of the body, before address goes.
        std::jthread connecting([&] { clscdisc(client.connect(address)); });
        clscdisc(LayerUser::answer(listener));
        clscdisc(listener);
      },
      true);
}

/// The kernel has none when a pause for want of descriptors is over.
TEST(AfterNoMemory, AListenerIsWatchedAgain) {
  const LayerUser server(1), client(1);
  std::string address;
  clsccon* const listener = server.listen("tcp", address);
  const Stream lost = connect_to(address);
  rlimit usual;
  ASSERT_EQ(::getrlimit(RLIMIT_NOFILE, &usual), 0);
  // A soft limit of 0 leaves open descriptors usable but allows no new ones, so the waiting peer
  // cannot be accepted in the next look. The hard limit stays, or the usual one could not be set
  // again.
  const rlimit none{0, usual.rlim_max};
  ::setrlimit(RLIMIT_NOFILE, &none);
  clscselect(server.block(), nullptr, 10, 0, 0);
  ::setrlimit(RLIMIT_NOFILE, &usual);
  bool is_refused = false;
  // A system call filter cannot be taken off again, so it is put on a thread that ends after this
  // one look. The main thread can still use epoll_ctl.
  std::thread([&] {
    is_refused = refuse_call(SYS_epoll_ctl, ENOMEM);
    clscselect(server.block(), nullptr, 500, 0, 0);
  }).join();
  if (!is_refused) GTEST_SKIP() << "this machine has no system call filters";
  std::jthread connecting([&] { clscdisc(client.connect(address)); });
  clscdisc(LayerUser::answer(listener));
  clscdisc(listener);
}

TEST(AfterNoMemory, WhatWasCountedOfStrangersIsWritten) {
  for (const bool lasts : {false, true}) {
    run_after_shortage(
        [](const Shortly& shortly) {
          int told = 0;
          // Adds the number behind the last bracket of a line. Without a bracket, npos + 1 wraps
          // to 0 and the line is read from its start, which gives 0 for a line that begins with a
          // word.
          const auto add_up = [&](const std::string& line) {
            told += std::atoi(line.c_str() + line.rfind('[') + 1);
          };
          Complaints complaints(add_up, std::chrono::milliseconds(10));
          for (const uid_t user : {1000, 1001}) {
            for (int i = 0; i < 3; ++i) complaints.add(user, "a reason that is too long for its string");
          }
          while (!complaints.due().passed()) std::this_thread::yield();
          shortly([&] { complaints.write_due(); });
          while (complaints.are_counted()) complaints.write_due();
          // Two users with three complaints each, less the first of each, make 4. A smaller sum
          // means that a count was lost in the shortage, a larger one that it was written twice.
          EXPECT_EQ(told, 4) << "those behind the first ones";
        },
        lasts);
  }
}

TEST(AfterNoMemory, AProcessFileThatWasWrittenNamesTheProcess) {
  const TempDir home;
  set_env("QVX_VOREL_HOME", home.path().c_str());
  char host[255];
  ASSERT_TRUE(clsuhost(host, sizeof host, nullptr));
  const std::string file = home.file("pump/init/" + std::string(host) + ".pid");
  std::filesystem::create_directories(home.file("pump/init"));
  // The file exists before the shortage, so the later write replaces one that is already there.
  ASSERT_TRUE(write_process_file("pump"));
  run_after_shortage([&](const Shortly& shortly) {
    bool is_written = false;
    // If bad_alloc comes out, is_written stays false and the content is not looked at. The promise
    // concerns just a write that reported success.
    try {
      shortly([&] { is_written = write_process_file("pump"); });
    } catch (const std::bad_alloc&) {
    }
    if (is_written) {
      EXPECT_EQ(read_file(file), std::to_string(::getpid()));
    }
  });
}

}  // namespace
}  // namespace qvx
