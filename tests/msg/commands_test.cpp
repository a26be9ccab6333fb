/*
 * Runs a daemon's command server against its clients, for the most part with both in one process.
 * The fixture registers two components and chooses the ports in its constructor, before a test
 * starts the server and sends commands through Client, which turns the results into one text to
 * compare. Where a peer has to be slow, foreign or malformed, HandwritingPeer or a bare connection
 * of the message layer sends the messages instead. Levels and last words are read straight from
 * the process that the server changes. Tests that need another account or a forked copy of the
 * server do that part in a Child and judge by its exit status.
 */
#include <grp.h>
#include <gtest/gtest.h>
#include <poll.h>
#include <pwd.h>
#include <sys/socket.h>
#include <unistd.h>

#include <atomic>
#include <cstdlib>
#include <cstring>
#include <future>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "diag/service_fixture.h"
#include "msg/command_messages.h"
#include "msg/complaints.h"
#include "msg/connect.h"
#include "msg/daemon_ports.h"
#include "msg/handwriting_peer.h"
#include "msg/message_layer.h"
#include "platform/account_lookup.h"
#include "platform/accounts.h"
#include "platform/environment.h"
#include "platform/local_socket.h"
#include "platform/registry/key_store.h"
#include "platform/stream.h"
#include "qvx/clsa.h"
#include "qvx/clsd.h"
#include "qvx/clsdm.h"
#include "qvx/clsu_level.h"
#include "support/child.h"

namespace qvx {
namespace {

// An answer is a void pointer to memory that goes back with free(). The default deleter of
// unique_ptr can't delete void, hence this one.
struct Free {
  void operator()(void* memory) const { std::free(memory); }
};
using Answer = std::unique_ptr<void, Free>;

/// A daemon with two components that takes commands on a free port.
class Commands : public ServiceTest {
 protected:
  // The base class is named because the start() below hides its own and would start the server.
  // "gauge" is left unregistered, so tests can use it as the unknown component.
  Commands() {
    ServiceTest::start();
    clsdcompreg("Pump of the test", "pump", 0, 0, 0, 0);
    clsdcompreg("Valve of the test", "valve", 0, 0, 0, 0);
    choose_daemon_ports();
  }
  // A test may have called stop() already; then daemon_ is null and this does nothing.
  ~Commands() override { stop(); }

  // The table is static, so it outlives the call that passes on its address. Its functions compare
  // with std::string because a plain == between two char pointers would compare addresses. "valve"
  // is the odd one: its check gives 7, and it is left out of commands for "all".
  void start() {
    static const clsdmcallbacks callbacks{
        .notify = nullptr,
        .check = [](void*, const char* key, uint32_t,
                    uint32_t) { return key == std::string("valve") ? 7 : 0; },
        .check_data = check_data,
        .leave_out = [](void*, const char* component, uint32_t,
                        uint32_t) { return int(component == std::string("valve")); },
        .own = nullptr,
        .exit = [](const char* text, uint32_t length) { last_words().assign(text, length); }};
    start(callbacks);
  }

  // A failed ASSERT leaves only this function: the test itself goes on, with daemon_ null.
  void start(const clsdmcallbacks& callbacks) {
    int32_t error = 1;
    daemon_ = clsdms_init(nullptr, nullptr, nullptr, CLSDM_TEST, 0, &callbacks, nullptr, &error);
    ASSERT_NE(daemon_, nullptr) << error;
  }

  // Setting daemon_ to null lets a test stop, start again and stop once more, without a server
  // being ended twice.
  void stop() {
    if (daemon_) clsdms_term(daemon_);
    daemon_ = nullptr;
  }

  // The exit callback captures nothing, so it can't reach the fixture; the text therefore lives in
  // a static variable.
  static std::string& last_words() {
    static std::string words;
    return words;
  }

  // The memory comes from the allocator that the caller hands in, and the caller learns its size
  // through length.
  static int32_t check_data(void*, const char*, uint32_t, uint32_t, void** data, uint64_t* length,
                            void* (*allocate)(size_t)) {
    *length = 100'000;
    *data = allocate(*length);
    std::memset(*data, 'd', *length);
    return 0;
  }

  // Null while no server runs. A test that ends the server by other means has to take the pointer
  // out of here first, or the destructor ends it again.
  clsdmctx* daemon_ = nullptr;
};

// Holds one client context and what its latest call left behind. error(), data() and the text are
// overwritten by later calls, so a test reads them before it sends or asks again.
class Client {
 public:
  Client() : context_(clsdmc_init(nullptr, nullptr, CLSDM_TEST, 0, &error_)) { EXPECT_EQ(error_, 0); }
  // A copy would hold the same context and end it a second time.
  Client(const Client&) = delete;
  ~Client() { clsdmc_term(context_); }

  // The first command makes the list and the others are appended to it, so all of them travel in
  // one request. A null answer means that the request as a whole failed; the status of a single
  // command is in its result.
  Answer send(const std::vector<Command>& commands) {
    clsdmlist* list = nullptr;
    // Otherwise a request that brings no extra data would seem to have brought that of the one
    // before.
    data_.clear();
    for (const auto& [type, key, value] : commands) {
      if (list) {
        EXPECT_EQ(clsdmc_msgadd(list, key.data(), key.size(), value.data(), value.size(), type, &error_), 0u);
      } else {
        list = clsdmc_msgfab(context_, key.data(), key.size(), value.data(), value.size(), type, &error_,
                             nullptr, nullptr);
      }
    }
    void* data = nullptr;
    uint32_t size = 0, length = sizeof text_;
    Answer answer(clsdmc_send2(context_, list, 20'000, &error_, text_, &length, &data, &size));
    // The extra data is copied with its size, as it needs no terminating zero, and the block is
    // then freed here. Without extra data the pointer stays null, which free() accepts.
    if (data) data_.assign(static_cast<char*>(data), size);
    std::free(data);
    return answer;
  }

  /// "component=value" and the status where it isn't 0, for each result.
  std::string results(const Answer& answer) {
    std::string all;
    clsdmresult result;
    for (uint64_t i = 0;; ++i) {
      // Goes in as the room in text_ and comes back as the length used, so it has to be set anew
      // for each result.
      uint32_t length = sizeof text_;
      // This is the way out of the loop: the index after the last result gives something other
      // than 0. That last call sets error_ too, so error() after results() speaks of the end of
      // the list (-18), not of a command.
      if (clsdmc_respget(context_, answer.get(), i, &result, &error_, text_, &length) != 0) return all;
      all +=
          std::string(result.key, result.key_length) + "=" + std::string(result.value, result.value_length);
      // Status 0 gives "pump=3 ", status -15 gives "gauge=0(-15) ". The blank at the end stays, so
      // expected texts end with one.
      all += error_ ? "(" + std::to_string(error_) + ") " : " ";
    }
  }

  /// What the client is told of the first result.
  std::string explanation(const Answer& answer) {
    clsdmresult result;
    uint32_t length = sizeof text_;
    EXPECT_EQ(clsdmc_respget(context_, answer.get(), 0, &result, &error_, text_, &length), 0u);
    return {text_, length};
  }

  clsdmctx* context() const { return context_; }
  int32_t error() const { return error_; }
  const std::string& data() const { return data_; }

 private:
  // Begins as 1, so that the constructor's check fails if clsdmc_init leaves it alone.
  int32_t error_ = 1;
  char text_[512] = "";
  std::string data_;
  // Has to stay below error_: members are initialized in the order of their declaration, and the
  // initializer of error_ would otherwise wipe out what clsdmc_init stored there.
  clsdmctx* context_;
};

TEST_F(Commands, SetAndReadLevels) {
  start();
  Client client;
  // The value sent with a question sets the width of the answer: "00" brings back "03" for level
  // 3, "0" brings back "4" for level 4.
  Answer answer = client.send({{CLSDM_COMMAND_SET_LOG, "pump", "3"},
                               {CLSDM_COMMAND_SET_TRACE, "valve", "4"},
                               {CLSDM_COMMAND_GET_LOG, "pump", "00"},
                               {CLSDM_COMMAND_GET_TRACE, "valve", "0"},
                               {CLSDM_COMMAND_GET_LOG, "gauge", "0"}});
  ASSERT_TRUE(answer) << client.error();
  EXPECT_EQ(client.results(answer), "pump=3 valve=4 pump=03 valve=4 gauge=0(-15) ");
  EXPECT_EQ(client.error(), -18);

  answer = client.send({{CLSDM_COMMAND_SET_LOG, "all", "2"}});
  // The 26 characters are "default=2 " with 10, "pump=2 " with 7 and "clsdmt=2 " with 9. What
  // follows them isn't compared.
  EXPECT_EQ(client.results(answer).substr(0, 26), "default=2 pump=2 clsdmt=2 ");
  EXPECT_EQ(clsdgetcompid("pump")->log_level, 2);
  EXPECT_NE(clsdgetcompid("valve")->log_level, 2) << "is left out of commands for all";
}

TEST_F(Commands, ThatFailSayWhy) {
  clsdmcallbacks callbacks{};
  callbacks.check = [](void*, const char*, uint32_t, uint32_t) { return -77; };
  start(callbacks);
  // Both levels begin at 3, so the checks at the end can tell that none of the failed commands
  // changed them.
  clsdset_loglvl(clsdgetcompid("pump"), 3);
  clsdset_tracelvl(clsdgetcompid("pump"), 3);
  // The numbers lie just outside a range: 4294967296 is 2^32 and would become 0 in 32 bits, 65536
  // is 2^16 and would become 0 in 16 bits. Cut off silently, they would pass for level 0.
  struct {
    Command command;
    const char* text;
  } const cases[] = {
      {{CLSDM_COMMAND_SET_LOG, "pump", "abc"}, "The command has a wrong form"},
      {{CLSDM_COMMAND_SET_LOG, "pump", ""}, "The command has a wrong form"},
      {{CLSDM_COMMAND_SET_LOG, "pump", "4294967296"}, "The command has a wrong form"},
      {{CLSDM_COMMAND_SET_TRACE, "pump", "-1"}, "The command has a wrong form"},
      {{CLSDM_COMMAND_SET_TRACE, "pump", "65536"}, "The command has a wrong form"},
      {{CLSDM_COMMAND_SET_LOG, "gauge", "1"}, "There is no component \"gauge\""},
      {{CLSDM_COMMAND_CHECK, "pump", "0"}, "The command failed with status -77"},
  };
  Client client;
  for (const auto& [command, text] : cases) {
    const Answer answer = client.send({command});
    EXPECT_EQ(client.explanation(answer), text);
    // explanation() has just stored the status of the first result here. It is -15 for a malformed
    // level, an unknown component and a failed check alike; only the text tells them apart.
    EXPECT_EQ(client.error(), -15) << text;
  }
  EXPECT_EQ(clsdgetcompid("pump")->log_level, 3);
  EXPECT_EQ(clsdgetcompid("pump")->trace_level, 3);
  // The third argument chooses the kind of level, 1 for log and 0 for trace. The return value is 0
  // for success and 1 for a failure.
  EXPECT_EQ(clsu_set_daemon_levels(nullptr, CLSDM_TEST, 1, "pump=high"), 1);
}

TEST_F(Commands, CarryALevelForEachEntryOfAText) {
  start();
  EXPECT_TRUE(Client().send({{CLSDM_COMMAND_TEST, "pump", "0"}}));
  // Blanks around an entry and a comma at the end do no harm, and "valve" without a level ends up
  // at 0.
  EXPECT_EQ(clsu_set_daemon_levels(nullptr, CLSDM_TEST, 1, "pump=3 , valve, "), 0);
  EXPECT_EQ(clsdgetcompid("pump")->log_level, 3);
  EXPECT_EQ(clsdgetcompid("valve")->log_level, 0);
  // Entries are carried out from left to right and the first failure ends the work: "gauge" is
  // unknown, so "pump=5" is never applied.
  EXPECT_EQ(clsu_set_daemon_levels(nullptr, CLSDM_TEST, 0, "gauge=1,pump=5"), 1);
  EXPECT_NE(clsdgetcompid("pump")->trace_level, 5) << "follows a failure";
}

TEST_F(Commands, BringBackChecksAndTheirData) {
  start();
  Client client;
  Answer answer = client.send({{CLSDM_COMMAND_CHECK, "pump", "0"}, {CLSDM_COMMAND_CHECK, "valve", "0"}});
  // The status of a check stands beside its value: "valve" keeps the value 0 and gets the 7 of the
  // fixture's callback.
  EXPECT_EQ(client.results(answer), "pump=0 valve=0(7) ");
  answer = client.send({{CLSDM_COMMAND_CHECK_DATA, "pump", "0"}});
  ASSERT_TRUE(answer) << client.error();
  EXPECT_EQ(client.data(), std::string(100'000, 'd'));
}

TEST_F(Commands, LetAnAgentsActionBeginWithItsFirstCheck) {
  set_env("_QVX_AGENT_ACTION", "TRUE");
  std::atomic<bool> has_begun{false};
  // With the variable set, start() doesn't return before a check arrives, so it needs a thread of
  // its own while this one plays the agent.
  std::thread action([&] {
    start();
    has_begun = true;
  });
  // The other thread may not be listening yet, so the test command is repeated until one gets an
  // answer.
  Client client;
  while (!client.send({{CLSDM_COMMAND_TEST, "pump", "0"}})) std::this_thread::yield();
  // The answered test command proves that the server runs, yet start() is still waiting: only the
  // check below releases it.
  EXPECT_FALSE(has_begun);
  EXPECT_TRUE(client.send({{CLSDM_COMMAND_CHECK, "pump", "0"}})) << client.error();
  action.join();
}

TEST_F(Commands, AfterExitAreRefused) {
  start();
  Client client;
  const Answer answer = client.send({{CLSDM_COMMAND_TEST, "pump", "0"},
                                     {CLSDM_COMMAND_EXIT, "pump", "farewell"},
                                     {CLSDM_COMMAND_TEST, "pump", "0"}});
  ASSERT_TRUE(answer) << client.error();
  // A command behind the exit in the same list isn't carried out and gets -15, while those before
  // it keep their results.
  EXPECT_EQ(client.results(answer), "pump=0 pump=farewell pump=0(-15) ");
  // The exit callback writes the text without a lock, so it is read after the server has ended.
  stop();
  EXPECT_EQ(last_words(), "farewell");
}

/// The server's thread isn't there, and what it has open belongs to the parent, too.
TEST_F(Commands, GoOnWhenAForkedProcessEndsItsCopyOfTheServer) {
  start();
  EXPECT_EQ(Child([&] {
              ::alarm(60);
              // If ending the copy hangs, the alarm kills the child and wait() gives something
              // other than 0, instead of the test standing still.
              return int(clsdms_term(daemon_));
            }).wait(),
            0);
  EXPECT_TRUE(Client().send({{CLSDM_COMMAND_TEST, "pump", "0"}}));
}

TEST_F(Commands, ReachADaemonThatWasRestarted) {
  start();
  Client client;
  EXPECT_TRUE(client.send({{CLSDM_COMMAND_TEST, "pump", "0"}}));
  stop();
  // The connection of the first request has lost its other end. The client has to notice that and
  // connect anew for the request after the restart, with the same context.
  EXPECT_FALSE(client.send({{CLSDM_COMMAND_TEST, "pump", "0"}}));
  start();
  EXPECT_TRUE(client.send({{CLSDM_COMMAND_TEST, "pump", "0"}})) << client.error();
}

TEST_F(Commands, AreNotMadeOfKeysAndValues) {
  int32_t error = 0;
  // '/' and ';' separate the parts of a command's text. This key would smuggle in a second
  // command, so it is refused with -20.
  EXPECT_EQ(
      clsdmc_msgfab(nullptr, "pump/1;008/pump", 15, "0", 1, CLSDM_COMMAND_TEST, &error, nullptr, nullptr),
      nullptr);
  EXPECT_EQ(error, -20);
  EXPECT_EQ(clsdmc_msgfab(nullptr, "pump", 4, nullptr, 0, CLSDM_COMMAND_TEST, &error, nullptr, nullptr),
            nullptr);
  // The length says 6, but the key counts up to its zero byte: it is "pump", and the slash behind
  // the zero is no reason to refuse it.
  clsdmlist* const list =
      clsdmc_msgfab(nullptr, "pump\0/", 6, "0", 1, CLSDM_COMMAND_TEST, &error, nullptr, nullptr);
  EXPECT_EQ(error, 0);
  // Values are held to the same rule as keys. 0xFFFFFFFF is the failure here, where 0 is success.
  EXPECT_EQ(clsdmc_msgadd(list, "pump", 4, "0;008/pump/0", 12, CLSDM_COMMAND_TEST, &error), 0xFFFFFFFF);
  EXPECT_EQ(error, -20);
}

TEST_F(Commands, EndTheWatchWhenTheDaemonGoes) {
  start();
  Client client;
  EXPECT_TRUE(client.send({{CLSDM_COMMAND_TEST, "pump", "0"}}));
  // A post that comes before the watch isn't lost: the next select returns at once with
  // CLSC_NO_EVENT.
  clsdmc_post(client.context());
  EXPECT_EQ(clsdmc_select(client.context(), nullptr, nullptr, nullptr), CLSC_NO_EVENT);
  // The select below blocks until the daemon is gone, so another thread has to end it.
  std::thread end([&] { stop(); });
  EXPECT_EQ(clsdmc_select(client.context(), nullptr, nullptr, nullptr), CLSC_DONE);
  end.join();
  start();
  client.send({{CLSDM_COMMAND_TEST, "pump", "0"}});  // may find the old connection
  EXPECT_TRUE(client.send({{CLSDM_COMMAND_TEST, "pump", "0"}})) << client.error();
}

TEST_F(Commands, GoOnWatchingADaemonThatWasRestarted) {
  start();
  Client client;
  EXPECT_TRUE(client.send({{CLSDM_COMMAND_TEST, "pump", "0"}}));
  stop();
  start();
  auto watch = std::async(std::launch::async,
                          [&] { return clsdmc_select(client.context(), nullptr, nullptr, nullptr); });
  // The timeout is the success here: the select must still be waiting, since the daemon is back
  // although the client's old connection has ended.
  EXPECT_EQ(watch.wait_for(std::chrono::milliseconds(300)), std::future_status::timeout)
      << "the end of the connection for commands is taken for the daemon's";
  // Nothing else would wake the watch, and get() would wait for ever.
  clsdmc_post(client.context());
  EXPECT_EQ(watch.get(), CLSC_NO_EVENT);
}

TEST_F(Commands, EndTheWatchForADaemonThatHangs) {
  const LayerUser hanging(1);  // nobody answers there
  clsccon* listener = nullptr;
  const std::string address = command_address(*command_daemon(CLSDM_TEST));
  // The listener never accepts or answers, so a connection to it may be made but no reply follows.
  ASSERT_EQ(clsclisten(hanging.block(), address.c_str(), nullptr, &listener, 0), 0u);
  Client client;
  auto watch = std::async(std::launch::async,
                          [&] { return clsdmc_select(client.context(), nullptr, nullptr, nullptr); });
  clsdmc_post(client.context());
  EXPECT_EQ(watch.wait_for(std::chrono::seconds(30)), std::future_status::ready);
  clscdisc(listener);
  EXPECT_EQ(watch.get(), CLSC_NO_EVENT);
  int32_t error = 0;
  // The listener is closed by now, so there is nobody to connect to. That is told apart from the
  // silent daemon above, whose watch ended with CLSC_NO_EVENT.
  EXPECT_EQ(clsdmc_select(client.context(), &error, nullptr, nullptr), CLSC_UNREACHABLE);
  EXPECT_EQ(error, -7);
}

TEST_F(Commands, EndWhereNobodyTakesConnections) {
  longest_unknown = std::chrono::milliseconds(200);
  const Endpoint port = *Endpoint::parse(command_address(*command_daemon(CLSDM_TEST)));
  const Stream listener = Stream::listen(port);
  // A second listen() on the same socket changes the length of its queue; with 0 it takes very few
  // connections that nobody accepts.
  ASSERT_EQ(::listen(listener.fd(), 0), 0);
  std::vector<Stream> line;
  // Fills the queue. A connection that is still not writable after 100 milliseconds found no room,
  // and then neither will the client's. The streams stay in the vector because closing one could
  // free its place.
  for (bool is_waiting = false; !is_waiting;) {
    line.push_back(Stream::connect(port, Deadline::never(), is_waiting));
    pollfd stands{line.back().fd(), POLLOUT, 0};
    if (is_waiting) is_waiting = ::poll(&stands, 1, 100) == 0;
  }
  const auto begin = Clock::now();
  int32_t error = 0;
  clsdmctx* const client = clsdmc_init(nullptr, nullptr, CLSDM_TEST, 0, &error);
  clsdmlist* const list =
      clsdmc_msgfab(client, "pump", 4, "0", 1, CLSDM_COMMAND_TEST, &error, nullptr, nullptr);
  EXPECT_EQ(clsdmc_send(client, list, 0, &error, nullptr, nullptr), nullptr);
  EXPECT_EQ(error, -7);
  EXPECT_EQ(clsdmc_select(client, &error, nullptr, nullptr), CLSC_UNREACHABLE);
  EXPECT_LT(Clock::now() - begin, std::chrono::seconds(60)) << "the kernel tries for two minutes";
  clsdmc_term(client);
}

TEST_F(Commands, HaveAPortAlsoWhereDaemonsHaveNames) {
  set_env("QVX_VOREL_BASEPORT", "-1");
  EXPECT_EQ(command_address(*command_daemon(CLSDM_TEST)),
            "(ADDRESS=(PROTOCOL=tcp)(HOST=127.0.0.1)(PORT=61010))");
}

TEST_F(Commands, ComeOnFurtherHandlesToo) {
  start();
  EXPECT_TRUE(Client().send({{CLSDM_COMMAND_TEST, "pump", "0"}}));
  LayerUser user(2);
  clsccon *connection = user.connect(command_address(*command_daemon(CLSDM_TEST))), *further = nullptr;
  ASSERT_EQ(clscconnectshr(connection, nullptr, &further, 0), 0u);
  // The request announces the lengths of the user's name and of the command text that follow: 1
  // for "?" and 1 for ";".
  EXPECT_EQ(send(further, request_message({1, 1})), 0u);
  EXPECT_EQ(send(further, commands_message(1, "?", ";")), 0u);
  std::string reply;
  // Any reply will do: what counts is that the server answers on the second handle of a shared
  // connection.
  EXPECT_EQ(receive(further, reply), 0u);
}

TEST_F(Commands, OfASilentClientDoNotStopTheNext) {
  start();
  EXPECT_TRUE(Client().send({{CLSDM_COMMAND_TEST, "pump", "0"}}));
  LayerUser silent(2);
  clsccon* const connection = silent.connect(command_address(*command_daemon(CLSDM_TEST)));
  // Announces 4 and 20 bytes that never come, so the server is left in the middle of this client's
  // request when the next one connects.
  EXPECT_EQ(send(connection, request_message({4, 20})), 0u);
  EXPECT_TRUE(Client().send({{CLSDM_COMMAND_TEST, "pump", "0"}}));
}

// Messages written by hand don't pass through a connection of the message layer, so the number of
// the connection is put into the header here. The message has to hold a whole header.
std::string from_first_handle(std::string message) {
  reinterpret_cast<clscmsghdr*>(message.data())->connection = 1;
  return message;
}

/// The data that a check of these tests comes back with.
constexpr uint64_t kMuchData = 20'000'000;

// Far more than the buffers of a socket usually hold, so the server can't get rid of it while the
// peer doesn't read.
int32_t bring_much_data(void*, const char*, uint32_t, uint32_t, void** data, uint64_t* length,
                        void* (*allocate)(size_t)) {
  *length = kMuchData;
  *data = allocate(*length);
  std::memset(*data, 'd', *length);
  return 0;
}

TEST_F(Commands, OfWhoReadsNoAnswerStopNobody) {
  clsdmcallbacks callbacks{};
  callbacks.check_data = bring_much_data;
  start(callbacks);
  const std::string check = command_text(CLSDM_COMMAND_CHECK_DATA, "pump", "0");
  const std::string self = user_name(::getuid());
  HandwritingPeer reader(command_address(*command_daemon(CLSDM_TEST)));
  reader.write(from_first_handle(request_message({uint32_t(self.size()), uint32_t(check.size())})) +
               from_first_handle(commands_message(1, self, check)));
  EXPECT_EQ(read_reply(reader.take()).status, 0);

  // The extra data for the reader is still on its way at this point; a server that blocked on
  // writing it would not answer here.
  EXPECT_TRUE(Client().send({{CLSDM_COMMAND_TEST, "pump", "0"}}));
  EXPECT_EQ(read_results(reader.take()).statuses.size(), 1u);
  // One more message lies between the results and the extra data, and has to be taken to reach it.
  reader.take();
  EXPECT_EQ(read_extra_data(reader.take()).size(), kMuchData) << "what waited arrives";

  // Asks for the same again and leaves it unread, so that stop() finds the server with data it
  // can't deliver.
  reader.write(from_first_handle(request_message({uint32_t(self.size()), uint32_t(check.size())})) +
               from_first_handle(commands_message(1, self, check)));
  EXPECT_EQ(read_reply(reader.take()).status, 0);
  const auto begin = Clock::now();
  stop();
  EXPECT_LT(Clock::now() - begin, std::chrono::seconds(15)) << "the server waits for the reader";
}

TEST_F(Commands, MayEndTheirServer) {
  static clsdmctx* server;
  static int calls;
  clsdmcallbacks callbacks{};
  callbacks.check = [](void*, const char*, uint32_t, uint32_t) {
    ++calls;
    // Ends the server from within its own callback; waiting there for the running command to
    // finish would never end.
    return clsdms_term(server);
  };
  start(callbacks);
  // Takes the pointer away from the fixture, whose stop() would otherwise end the server a second
  // time. No check has been sent yet, so the callback can't have missed it.
  server = std::exchange(daemon_, nullptr);
  Client client;
  const Answer answer = client.send({{CLSDM_COMMAND_CHECK, "pump", "0"}, {CLSDM_COMMAND_CHECK, "pump", "0"}});
  // The running check still gets its status, the 0 of clsdms_term, and the one behind it is
  // refused with -15.
  EXPECT_EQ(client.results(answer), "pump=0 pump=0(-15) ");
  EXPECT_EQ(calls, 1) << "the daemon was called back after clsdms_term";
  EXPECT_FALSE(client.send({{CLSDM_COMMAND_TEST, "pump", "0"}}));
}

TEST_F(Commands, HaveNoServerWhereSomebodyElseListens) {
  const LayerUser somebody(1);
  clsccon* listener = nullptr;
  const std::string address = command_address(*command_daemon(CLSDM_TEST));
  ASSERT_EQ(clsclisten(somebody.block(), address.c_str(), nullptr, &listener, 0), 0u);
  // The taken port has to be noticed with both options, and clsdms_init has to say so by its
  // return value rather than later.
  for (const uint32_t options : {0u, CLSDMS_IN_CALLER}) {
    int32_t error = 0;
    EXPECT_EQ(clsdms_init(nullptr, nullptr, nullptr, CLSDM_TEST, options, nullptr, nullptr, &error), nullptr);
    EXPECT_EQ(error, -4);
  }
}

TEST_F(Commands, AreAsLongAsTheirUserMayMakeThem) {
  start();
  EXPECT_TRUE(Client().send(std::vector<Command>(10'000, {CLSDM_COMMAND_TEST, "pump", "0"})));
  // Sends a header alone that claims the given length. The server must judge by that claim,
  // without waiting for the rest; an empty take() means that it closed the connection.
  const auto is_refused = [](uint32_t length) {
    HandwritingPeer peer(command_address(*command_daemon(CLSDM_TEST)));
    peer.write(frame(length, 2, 0).substr(0, kHeaderSize));
    return peer.take().empty();
  };
  EXPECT_TRUE(is_refused(0x70000000));
  if (::getuid() != 0) GTEST_SKIP() << "needs to change its account";
  // The child's status is the answer of is_refused, so anything but 0 is what is wanted. The same
  // server has just taken 10'000 commands from its own user.
  EXPECT_TRUE(Child([&] { return int(is_refused(5000)); }, "nobody").wait()) << "a stranger";
}

TEST_F(Commands, OfStrangersWhoReadNoAnswerStopNobody) {
  start();
  EXPECT_TRUE(Client().send({{CLSDM_COMMAND_TEST, "pump", "0"}}));
  HandwritingPeer stranger(command_address(*command_daemon(CLSDM_TEST)));
  // Each such pair calls for a reply, and the stranger reads none of them, so replies pile up as
  // well as requests.
  const std::string request =
      from_first_handle(request_message({1, 1})) + from_first_handle(commands_message(1, "?", ";"));
  std::string many;
  for (int i = 0; i < 100; ++i) many += request;
  while (stranger.offer(many) == many.size()) continue;  // until the server has enough
  EXPECT_TRUE(Client().send({{CLSDM_COMMAND_TEST, "pump", "0"}}));
}

TEST_F(Commands, OfStrangersWaitOutsideWhileACheckRuns) {
  static HandwritingPeer* stranger;
  const clsdmcallbacks callbacks{.notify = nullptr,
                                 .check =
                                     [](void*, const char*, uint32_t, uint32_t) {
                                       // Each message has about a megabyte. If 64 of them go out,
                                       // the server is still reading from the stranger while it
                                       // runs the check, and the check gives 1; if the socket
                                       // fills up earlier, it gives 0.
                                       const std::string large = from_first_handle(message(1 << 20));
                                       int taken = 0;
                                       while (taken < 64 && stranger->offer(large) == large.size()) ++taken;
                                       return int32_t(taken == 64);
                                     },
                                 .check_data = nullptr,
                                 .leave_out = nullptr,
                                 .own = nullptr,
                                 .exit = nullptr};
  start(callbacks);
  HandwritingPeer peer(command_address(*command_daemon(CLSDM_TEST)));
  stranger = &peer;
  peer.write(from_first_handle(request_message({1, 1})) + from_first_handle(commands_message(1, "?", ";")));
  // Once the refusal has been read, the server knows this peer as a stranger, and its connection
  // is still open when the check begins.
  EXPECT_EQ(read_reply(peer.take()).status, -16);
  Client client;
  EXPECT_EQ(client.results(client.send({{CLSDM_COMMAND_CHECK, "pump", "0"}})), "pump=0 ");
}

TEST_F(Commands, OfStrangersAreRefusedUnderAnyName) {
  if (::getuid() != 0) GTEST_SKIP() << "needs to change its account";
  start();
  EXPECT_TRUE(Client().send({{CLSDM_COMMAND_TEST, "pump", "0"}}));
  for (const std::string name : {"nobody", "root"}) {
    Child nobody(
        [&] {
          HandwritingPeer peer(command_address(*command_daemon(CLSDM_TEST)));
          const std::string command = command_text(CLSDM_COMMAND_SET_LOG, "pump", "5");
          peer.write(from_first_handle(request_message({uint32_t(name.size()), uint32_t(command.size())})));
          peer.write(from_first_handle(commands_message(1, name, command)));
          // An exit status can't be negative, so the sign is turned: -16 arrives as 16.
          return -read_reply(peer.take()).status;
        },
        "nobody");
    EXPECT_EQ(nobody.wait(), 16) << name;
    EXPECT_NE(clsdgetcompid("pump")->log_level, 5) << name;
  }
}

/// The status of a request with one command that this account sends.
int32_t reply_to(HandwritingPeer& peer, const std::string& user, const Command& command) {
  const std::string text = command_text(command.type, command.key, command.value);
  peer.write(from_first_handle(request_message({uint32_t(user.size()), uint32_t(text.size())})));
  peer.write(from_first_handle(commands_message(1, user, text)));
  const Reply reply = read_reply(peer.take());
  // After status 0 two more messages follow. They are taken here so that the next request on this
  // connection reads its own reply.
  if (reply.status == 0) peer.take(), peer.take();
  return reply.status;
}

/// Answers the server's challenge as a client that connects with authentication does, as whoever calls.
void prove_account(HandwritingPeer& peer) {
  // The peer travels through the void pointer, because functions that are handed over as plain
  // pointers can't capture it.
  const auto send = [](void* to, void* message, uint32_t size) {
    std::string bytes(static_cast<const char*>(message), size);
    // Marks the message as part of the handshake, which the header made by the library doesn't do
    // for this transport.
    reinterpret_cast<clscmsghdr*>(bytes.data())->flags = kHandshake;
    return static_cast<HandwritingPeer*>(to)->write(from_first_handle(bytes)) ? 0 : -1;
  };
  const auto receive = [](void* from, void* buffer, uint32_t, uint32_t) {
    const std::string message = static_cast<HandwritingPeer*>(from)->take();
    message.copy(static_cast<char*>(buffer), message.size());
    // An empty message means that the connection has ended, which is reported as a failure.
    return message.empty() ? -1 : 0;
  };
  clsactx* context = nullptr;
  clsavalidate(nullptr, &context, &peer, send, receive, nullptr, 10, nullptr, 0);
  clsaauthorize(nullptr, context, 10, 1, nullptr);
}

/// The kernel names who made a socket. Root hands some over to others, or passes on what they send.
TEST_F(Commands, ThatEndTheDaemonNeedMoreThanASocketOfRoots) {
  if (::getuid() != 0) GTEST_SKIP() << "needs to change its account";
  start();
  const std::string address = command_address(*command_daemon(CLSDM_TEST)), root = user_name(0);
  const struct {
    Command command;
    int32_t status;
  } rows[] = {{{CLSDM_COMMAND_CHECK, "pump", "0"}, 0},     {{CLSDM_COMMAND_SET_LOG, "pump", "3"}, 0},
              {{CLSDM_COMMAND_SET_TRACE, "pump", "3"}, 0}, {{CLSDM_COMMAND_NOTIFY, "pump", "3"}, 0},
              {{CLSDM_COMMAND_OWN, "pump", "3"}, 0},       {{CLSDM_COMMAND_EXIT, "pump", "bye"}, -16}};
  // Both are connected while the process is root, so the kernel names root as their maker, whoever
  // writes to them later.
  HandwritingPeer silent(address), prover(address);
  for (const auto& [command, status] : rows) {
    Child nobody([&] { return -reply_to(silent, root, command); }, "nobody");
    EXPECT_EQ(nobody.wait(), -status) << command.type;
  }
  Child nobody(
      [&] {
        // The proof is honest and names "nobody", while the request behind it claims to be root's.
        // The account that was proved has to count, not the name or the maker of the socket.
        prove_account(prover);
        const std::string text = command_text(CLSDM_COMMAND_EXIT, "pump", "bye");
        prover.write(from_first_handle(request_message({uint32_t(root.size()), uint32_t(text.size())})) +
                     from_first_handle(commands_message(1, root, text)));
        return 0;
      },
      "nobody");
  // This says only that the child has sent everything. Whether the exit was refused shows in the
  // check, the empty last words and the server that still answers.
  EXPECT_EQ(nobody.wait(), 0);
  EXPECT_TRUE(Client().send({{CLSDM_COMMAND_CHECK, "pump", "0"}}));
  stop();
  EXPECT_EQ(last_words(), "");
  EXPECT_EQ(clsdgetcompid("pump")->log_level, 3);
}

/// Clients need no more for them than the messages of commands.
TEST_F(Commands, ReachADaemonThatIsToldOfEach) {
  static std::string told;
  clsdmcallbacks callbacks{};
  callbacks.notify = [](void*, const char* key, uint32_t level, uint32_t) {
    told += key + std::to_string(level);
  };
  start(callbacks);
  HandwritingPeer peer(command_address(*command_daemon(CLSDM_TEST)));
  const std::string self = user_name(::getuid());
  // Each command carries its own type as its value, so the text at the end shows which were told
  // of, and in what order: types 0, 2 and 7.
  for (const uint32_t type : {CLSDM_COMMAND_TEST, CLSDM_COMMAND_SET_LOG, CLSDM_COMMAND_NOTIFY})
    EXPECT_EQ(reply_to(peer, self, {type, "pump", std::to_string(type)}), 0);
  stop();
  EXPECT_EQ(told, "pump0pump2pump7");
}

/// It passes over messages that it doesn't know, and says nothing.
TEST_F(Commands, AreRefusedSoonByADaemonThatKnowsNoProof) {
  const LayerUser daemon(2);
  clsccon* listener = nullptr;
  const std::string address = command_address(*command_daemon(CLSDM_TEST));
  ASSERT_EQ(clsclisten(daemon.block(), address.c_str(), nullptr, &listener, 0), 0u);
  const struct {
    Command command;
    bool is_worth_a_proof;
  } rows[] = {{{CLSDM_COMMAND_CHECK, "pump", "0"}, false}, {{CLSDM_COMMAND_EXIT, "pump", "0"}, true}};
  for (const auto& [command, is_worth_a_proof] : rows) {
    // Plays a daemon that refuses and then falls silent. It reads the request and its commands,
    // answers -16 and notes whether the client sends anything more, which would be the start of a
    // proof.
    auto serving = std::async(std::launch::async, [&] {
      clsccon* const connection = LayerUser::answer(listener);
      std::string message;
      for (int i = 0; i < 2; ++i) EXPECT_EQ(receive(connection, message), 0u);
      EXPECT_EQ(send(connection, reply_message({-16, 0, 0})), 0u);
      const bool is_asked = receive(connection, message) == 0;
      while (receive(connection, message) == 0) continue;
      clscdisc(connection);
      return is_asked;
    });
    const auto begin = Clock::now();
    {
      // The client has to be gone before serving.get(): the loop over there reads until the
      // connection ends.
      Client client;
      EXPECT_FALSE(client.send({command}));
      EXPECT_EQ(client.error(), -16);
    }
    EXPECT_LT(Clock::now() - begin, std::chrono::seconds(10)) << "the client's limit is 20";
    EXPECT_EQ(serving.get(), is_worth_a_proof);
  }
}

TEST_F(Commands, ReachADaemonThatHasGivenUpRoot) {
  if (::getuid() != 0) GTEST_SKIP() << "needs to change its account";
  // The copy is used for its numbers alone; its pointers lead to storage that a later call may
  // overwrite.
  const passwd nobody = *::getpwnam("nobody");
  // Makes the group of "nobody" the administrators, so that the account which the daemon changes
  // to is one of them.
  KeyStore::machine().set("SOFTWARE\\QUARVEX\\administrators",
                          KeyValue::text(::getgrgid(nobody.pw_gid)->gr_name));
  secret_socket_path("");  // makes the folder while root owns it
  int ready[2];
  ASSERT_EQ(::pipe(ready), 0);
  Child daemon([&] {
    start();
    // setuid() changes the whole process, with the server's thread. The byte is written only after
    // it, so the parent doesn't send its command while the daemon is still root.
    if (::setuid(nobody.pw_uid) != 0 || ::write(ready[1], "", 1) != 1) return 1;
    ::pause();
    return 0;
  });
  char byte;
  ASSERT_EQ(::read(ready[0], &byte, 1), 1);
  Client client;
  EXPECT_EQ(client.results(client.send({{CLSDM_COMMAND_EXIT, "pump", "3"}})), "pump=3 ") << client.error();
}

TEST_F(Commands, OfStrangersLeaveRoomInTheLog) {
  if (::getuid() != 0) GTEST_SKIP() << "needs to change its account";
  start();
  Child nobody(
      [] {
        HandwritingPeer peer(command_address(*command_daemon(CLSDM_TEST)));
        const std::string command = command_text(CLSDM_COMMAND_SET_LOG, "pump", "5");
        for (int i = 0; i < 100; ++i) {
          // The 6 is the length of "nobody", the name sent in the next message.
          peer.write(from_first_handle(request_message({6, uint32_t(command.size())})));
          peer.write(from_first_handle(commands_message(1, "nobody", command)));
          peer.take();
        }
        // A second way to fill the log: a new connection for each of 100 messages, instead of 100
        // requests on one.
        for (int i = 0; i < 100; ++i) {
          HandwritingPeer(command_address(*command_daemon(CLSDM_TEST))).write(from_first_handle(message(60)));
        }
        return 0;
      },
      "nobody");
  EXPECT_EQ(nobody.wait(), 0);
  stop();
  clsdterm();
  const std::string log = read_file(file("test.log"));
  const size_t line = log.find("Unauthenticated incoming message\n");
  ASSERT_NE(line, log.npos) << log;
  // Counted from the first such complaint to the end of the log: its own line and one more, in
  // spite of 200 attempts.
  EXPECT_EQ(std::count(log.begin() + ptrdiff_t(line), log.end(), '\n'), 2) << "the end is told, too: " << log;
}

TEST_F(Commands, ThatCannotBeReadAreToldOf) {
  // The request announces 4 bytes for the user and 1 for the command. "root" fits, but "too long"
  // has 8 characters, which makes the third case fail.
  const std::string request = from_first_handle(request_message({4, 1})),
                    no_message = from_first_handle(frame(3, 1, 0));
  const struct {
    std::string sent;
    const char* line;
  } cases[] = {
      {no_message, "An error [2] encountered during receiving meta message\n"},
      {request + no_message, "An error [2] encountered during receiving command message\n"},
      {request + from_first_handle(commands_message(1, "root", "too long")),
       "An error [12] encountered during receiving command message\n"},
  };
  // Each case gets a server of its own. The peer reads until the server closes the connection, so
  // the error has been met before stop(); the log is read once, after all three.
  for (const auto& row : cases) {
    start();
    HandwritingPeer peer(command_address(*command_daemon(CLSDM_TEST)));
    peer.write(row.sent);
    while (!peer.take().empty()) continue;
    stop();
  }
  clsdterm();
  const std::string log = read_file(file("test.log"));
  for (const auto& row : cases) EXPECT_NE(log.find(row.line), log.npos) << row.line << log;
}

TEST_F(Commands, AreComplainedAboutOnceInAnInterval) {
  Complaints complaints(nullptr, std::chrono::milliseconds(100));
  // Waits until the name of account 0 has been looked up, so that it is at hand when the line
  // about "third" is written.
  for (const AccountLookup root(0, AccountLookup::Wanted::name, [] {}); !root.has_ended();)
    std::this_thread::yield();
  // The first complaint of an account is written at once. The next two fall into its interval and
  // become one line with the last reason and their number, "third [root][2]". The unknown account
  // has an interval of its own, so "other" is written at once as well.
  complaints.add(0, "first");
  complaints.add({}, "other");
  complaints.add(0, "second");
  complaints.add(0, "third");
  // Most likely too early to write anything; the loop after it tries again until the interval is
  // over and nothing is counted any more.
  complaints.write_due();
  while (complaints.are_counted()) complaints.write_due();
  clsdterm();
  std::string lines = read_file(file("test.log"));
  // Cuts off whatever the log puts before the reason in a line, so that the ends can be compared.
  lines = std::regex_replace(lines, std::regex("(^|\n)[^\n]*(first|second|third|other)"), "$1$2");
  EXPECT_TRUE(lines.ends_with("first\nother\nthird [root][2]\n")) << lines;
}

// The sanitizers have locks of their own, which a child may never get while other threads work.
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
TEST(ComplaintsOfAServer, GoOnInAForkedProcess) {
  Complaints complaints([](const std::string&) {});
  std::atomic<bool> is_over = false;
  // Complains without a pause, so that many of the forks below happen while a lock is held, that
  // of the complaints or that of the allocator.
  std::jthread complaining([&] {
    while (!is_over) complaints.add(0, "a reason that is long enough to be allocated");
  });
  for (int i = 0; i < 100 && !HasFailure(); ++i) {
    Child child([&] {
      ::alarm(60);
      // Needs the same locks in the child, where the thread that may have held them doesn't exist.
      // If one stays locked, the alarm ends the child and its status isn't 0.
      complaints.add({}, "another");
      return 0;
    });
    EXPECT_EQ(child.wait(), 0);
  }
  // The jthread joins in its destructor, which would wait for ever without this.
  is_over = true;
}
#endif

TEST(Complaints, AreToldByTheProcessThatCountedThem) {
  std::string last;
  Complaints complaints([&](const std::string& line) { last = line; });
  // The first is written at once and the other two are counted, which gives the [2] at the end.
  for (int i = 0; i < 3; ++i) complaints.add({}, "again");
  // The child inherits a count of two that the parent will tell of. It must report its own single
  // complaint, and leave the parent's count as it is.
  Child child([&] {
    complaints.add({}, "the child's");
    complaints.write_rest();
    return last == "the child's [unknown][1]" ? 0 : 1;
  });
  EXPECT_EQ(child.wait(), 0);
  complaints.write_rest();
  EXPECT_EQ(last, "again [unknown][2]");
}

/// One user may have thousands, and the log is shared.
TEST(Complaints, OfManyAccountsShareTheirLines) {
  size_t lines = 0;
  Complaints complaints([&](const std::string&) { ++lines; });
  // A thousand accounts with one complaint each: if the first of each were written at once, there
  // would be 1000 lines.
  for (uid_t user = 1000; user < 2000; ++user) complaints.add(user, "again");
  EXPECT_LT(lines, 50u);
}

}  // namespace
}  // namespace qvx
