/*
 * Runs a DaemonClient against a socket that the test itself listens on, and checks the records
 * that cross it. The usual path is to listen, start the client, accept, read its greeting and
 * acknowledge it, after which its questions come through. Layer stands in for the client's user:
 * jobs run on its core at once, under a mutex, and switches make it fail or change mode while the
 * client is running. Answers come back as futures, so a test can block on one that arrives later.
 * The dying-daemon tests cut this path short at each step, in and out of bootstrap mode.
 */
#include "zelk/ha/daemon_client.h"

#include <gmock/gmock.h>
#include <unistd.h>

#include <cstdlib>
#include <future>
#include <map>

#include "support/child.h"
#include "support/zelk_daemon.h"
#include "zelk/core/cluster.h"
#include "zelk/ha/lone_core.h"
#include "zelk/ha/party.h"
#include "zelk/zelk_fixture.h"

// The test plays the daemon, with bytes of its own.

namespace qvx::zelk::ha {
namespace {

using testing::ElementsAre;
using testing::UnorderedElementsAre;

/// The layer that the client serves. Its worker is whoever posts.
class Layer final : public NameService::User {
 public:
  // Takes no lock, since what it reads of the layer is atomic. While lacks_memory is set each call
  // throws, which stands for memory running out in the middle of the client's work.
  Configuration configuration() const override {
    if (lacks_memory) throw std::bad_alloc();
    Configuration result{Settings()};
    result.name = "own";
    result.is_bootstrap = is_bootstrap();
    result.timers.interface_update = interface_update;
    return result;
  }
  bool is_bootstrap() const noexcept override { return is_in_bootstrap_mode; }
  // The job runs before this returns, in the thread that posts, with the mutex held. The mutex is
  // not recursive, so a job must not call post, ask or text of this layer, or it would block
  // itself.
  bool post(Worker::Job job) override {
    const std::lock_guard lock(mutex_);
    job(core_.core, core_.now);
    return true;
  }
  // A promise takes one value. A second report of the loss would throw inside a noexcept function
  // and end the test program, so this also checks that the loss is told at most once.
  void daemon_lost() noexcept override { lost.set_value(); }
  // The exchange clears the flag before the throw, so one call fails and the next succeeds.
  std::string text() const override {
    const std::lock_guard lock(mutex_);
    if (std::exchange(fails_once_, false)) throw std::bad_alloc();
    return {};
  }

  /// The client finds no memory for the next step in this mode.
  void fail_once(bool is_bootstrap) {
    // Mode and failure change under the lock that text() takes, so whoever meets the throw finds
    // the new mode already in place.
    const std::lock_guard lock(mutex_);
    is_in_bootstrap_mode = is_bootstrap;
    fails_once_ = true;
  }

  /// Something of the core.
  template <class Ask>
  auto ask(const Ask& ask) {
    // The plain auto return type drops references, so a caller gets a copy made under the lock and
    // not a view into the core.
    const std::lock_guard lock(mutex_);
    return ask(core_.core);
  }
  std::string cluster() {
    return ask([](HaCore& core) { return core.home().cluster; });
  }
  size_t interfaces() {
    return ask([](HaCore& core) { return core.home().locals.size(); });
  }
  bool knows(const std::string& host) {
    return ask([&](HaCore& core) { return core.text().find(host) != std::string::npos; });
  }

  // Atomic because tests change them while the client may be reading them. Tests that wait for a
  // request about interfaces lower interface_update to 10, so that they need not wait for the
  // usual interval.
  std::atomic<bool> is_in_bootstrap_mode = false, lacks_memory = false;
  std::atomic<uint32_t> interface_update = 5000;
  // Its future can be taken once, so a test calls get_future() a single time.
  std::promise<void> lost;

 private:
  // Guards core_ and fails_once_. It is mutable so that the const text() can lock it.
  mutable std::mutex mutex_;
  mutable bool fails_once_ = false;
  LoneCore core_;
};

class DaemonClientTest : public testing::Test {
 protected:
  // Runs before the first fixture is built, so no client is reading the environment while it
  // changes. The tests expect some of these values back, such as "alpha" as the host in records
  // and "guid of ours" as the cluster in bootstrap mode.
  static void SetUpTestSuite() {
    const std::pair<const char*, const char*> variables[] = {{"ZELK_HOST_NAME", "alpha"},
                                                             {"ZELK_CLUSTERNAME", "cluster"},
                                                             {"ZELK_DAEMON_RETRY_TIME", "10"},
                                                             {"RUVO_DEVELOPMENT_ENVIRONMENT", "true"},
                                                             {"ZELK_CLUSTER_GUID", "guid of ours"}};
    for (const auto& [name, value] : variables) ::setenv(name, value, 1);
  }

  // The mode is kept twice, in the layer's flag and in the core's home. Both are set before the
  // client exists, so that it never sees them disagree at its start.
  void start(bool is_bootstrap = false) {
    layer_.is_in_bootstrap_mode = is_bootstrap;
    layer_.post([=](HaCore& core, Millis) { core.home().is_bootstrap = is_bootstrap; });
    client_ = std::make_unique<DaemonClient>(Work(LibraryContext::silent()), "alpha", layer_);
  }

  /// What a question was answered with.
  std::future<std::string> publish(const std::string& port) {
    // A promise cannot be copied but the callback may have to be, so they share it. It also lives
    // as long as the client holds the callback; if the client dropped a question unanswered, the
    // future would throw instead of hanging.
    const auto promise = std::make_shared<std::promise<std::string>>();
    client_->publish(port, [=](uint32_t code) { promise->set_value(std::to_string(code)); });
    return promise->get_future();
  }
  std::future<std::string> resolve(const std::string& host, const std::string& port) {
    const auto promise = std::make_shared<std::promise<std::string>>();
    // Code and name are joined by a space, which stays when the name is empty: a lookup that fails
    // with 34 reads "34 ".
    client_->resolve(host, port, [=](uint32_t code, const std::string& name) {
      promise->set_value(std::to_string(code) + " " + name);
    });
    return promise->get_future();
  }

  /// Starts the client and lets it in.
  ZelkdClient meet(ZelkdListener& daemon) {
    // The listener has to be open already. On return the acknowledgement is written but perhaps
    // not yet handled, so tests that depend on it wait until cluster() shows the daemon's guid.
    start();
    ZelkdClient connection = daemon.accept();
    connection.read();
    acknowledge(connection);
    return connection;
  }

  void acknowledge(ZelkdClient& connection) {
    connection.write(ZelkdRecord(2).set(ZelkdRecord::kCluster, "guid of the daemon"));
  }

  // Members are destroyed from last to first: the client goes before the played interfaces and the
  // layer it was given by reference, and library_ outlives them all.
  const Started library_;
  Layer layer_;
  // Empty unless a test plays the machine's interfaces, which it does before start().
  std::optional<PlayedInterfaces> interfaces_;
  std::unique_ptr<DaemonClient> client_;
};

// Both questions are put before the daemon has accepted, so they have to wait in the client until
// the acknowledgement and then go out in the order they were asked.
TEST_F(DaemonClientTest, AsksOnceTheDaemonKnowsIt) {
  ZelkdListener daemon(zelklibGetDaemonAddress());
  start();
  auto published = publish("server"), resolved = resolve("beta", "service");
  ZelkdClient connection = daemon.accept();
  const ZelkdRecord greeting = connection.read();
  EXPECT_EQ(readable(greeting.bytes),
            readable(ZelkdRecord(1)
                         .set(ZelkdRecord::kProcessName, program_invocation_short_name)
                         .set(ZelkdRecord::kProcessId, std::to_string(::getpid()))
                         .bytes));
  // Two questions are waiting at this point, so silence after the greeting shows that they are
  // held back.
  EXPECT_FALSE(connection.is_readable(50));
  acknowledge(connection);

  // Declarators are initialised from left to right, so create is the record that came first.
  const ZelkdRecord create = connection.read(), look_up = connection.read();
  // The client picks the cookie, so the expected record borrows it from the received one. Every
  // other byte is compared, which also catches a field that should have stayed empty.
  EXPECT_EQ(readable(create.bytes),
            readable(ZelkdRecord(5)
                         .set(ZelkdRecord::kCookie, create.get<uint64_t>(ZelkdRecord::kCookie))
                         .set(ZelkdRecord::kPort, "server")
                         .set(ZelkdRecord::kHaName, "own")
                         .set(ZelkdRecord::kHost, "alpha")
                         .bytes));
  EXPECT_EQ(readable(look_up.bytes),
            readable(ZelkdRecord(7)
                         .set(ZelkdRecord::kCookie, look_up.get<uint64_t>(ZelkdRecord::kCookie))
                         .set(ZelkdRecord::kPort, "service")
                         .set(ZelkdRecord::kHost, "beta")
                         .bytes));
  // Answered in reverse, so that a client that matched replies by order instead of by cookie would
  // fail. The status passes through unchanged: 20 in the reply becomes "20".
  connection.write(look_up.reply(8).set(ZelkdRecord::kHaName, "theirs"));
  connection.write(create.reply(6, 20));
  EXPECT_EQ(resolved.get(), "0 theirs");
  EXPECT_EQ(published.get(), "20");
  EXPECT_EQ(layer_.cluster(), "guid of the daemon");

  // Reading the record first makes sure that the question is already with the daemon when the
  // client is destroyed, and not just queued. It is answered with 34 all the same.
  auto unanswered = publish("another");
  connection.read();
  client_.reset();
  EXPECT_EQ(unanswered.get(), "34");
}

TEST_F(DaemonClientTest, AnswersWithoutMemory) {
  ZelkdListener daemon(zelklibGetDaemonAddress());
  start();
  auto resolved = resolve("beta", "service");
  ZelkdClient connection = daemon.accept();
  connection.read();
  acknowledge(connection);
  const ZelkdRecord look_up = connection.read();
  // Set after the question was read, so that building it succeeded and the failure falls on the
  // handling of the reply. The caller then gets the error and an empty name, although the reply
  // carries "theirs".
  layer_.lacks_memory = true;
  connection.write(look_up.reply(8).set(ZelkdRecord::kHaName, "theirs"));
  EXPECT_EQ(resolved.get(), std::to_string(zelkretOutOfMemory) + " ");
}

TEST_F(DaemonClientTest, EndsWithoutMemoryButAnswers) {
  ZelkdListener daemon(zelklibGetDaemonAddress());
  ZelkdClient connection = meet(daemon);
  while (layer_.cluster() != "guid of the daemon") std::this_thread::yield();
  // The daemon's cluster is in the core by now, so the single throw falls on a later step. Outside
  // bootstrap mode that step ends the connection for good, and the question must still get its
  // answer.
  layer_.fail_once(false);
  EXPECT_EQ(publish("server").get(), std::to_string(zelkretDaemonLost));
}

// Covers a question that was never sent and one that the daemon has read but not answered. In
// bootstrap mode both succeed with 0 when the connection ends, where the other mode reports an
// error.
TEST_F(DaemonClientTest, BootstrapModeAnswersWhatWasAskedBefore) {
  layer_.interface_update = 10;
  layer_.post([](HaCore& core, Millis) { core.home().locals.clear(); });  // about which it asks the daemon
  ZelkdListener daemon(zelklibGetDaemonAddress());
  start();
  ZelkdClient connection = daemon.accept();
  while (connection.read().type() != 22) continue;
  // This connection is never acknowledged, so the question cannot have been sent. Requests for
  // interfaces, type 22, do not wait for that, which is why the loop above ends.
  auto unasked = publish("server");
  layer_.fail_once(true);
  EXPECT_EQ(unasked.get(), "0");

  // Left before the next question, because bootstrap mode would answer it without the daemon and
  // no record of type 5 would come.
  layer_.is_in_bootstrap_mode = false;
  connection = daemon.accept();
  acknowledge(connection);
  auto asked = publish("another");
  while (connection.read().type() != 5) continue;
  // Switched before the connection closes, since the mode at the time of the loss decides how the
  // open question is answered.
  layer_.is_in_bootstrap_mode = true;
  { const ZelkdClient ending = std::move(connection); }
  EXPECT_EQ(asked.get(), "0");
}

TEST_F(DaemonClientTest, CarriesOutErrands) {
  ZelkdListener daemon(zelklibGetDaemonAddress());
  ZelkdClient connection = meet(daemon);
  while (layer_.cluster() != "guid of the daemon") std::this_thread::yield();  // it takes reports now
  const Interface interface {
    LoneCore::address("10.1.0.1:99"), LoneCore::address("10.1.0.0"), LoneCore::address("255.255.0.0"), "eth0",
        "mac"
  };
  // Longer than the field, which has 128 bytes with its closing zero: of 200 characters 127
  // arrive.
  const std::string long_name(200, 'n');
  client_->carry_out({Errand::kMonitor, "beta", long_name});
  client_->carry_out({Errand::kPublish, {}, {}, {interface}});
  client_->carry_out({Errand::kUnpublish, {}, {}, {interface}});
  client_->carry_out({Errand::kDeleteName, {}, "port"});
  client_->carry_out({Errand::kReport, {}, {}, {interface, interface}, {{1, 2, 3, 4}, {5, 6, 7, 8}}});

  // Grouped by type, so the checks do not depend on the order between types. Within a type the
  // order of arrival is kept.
  std::map<uint32_t, std::vector<ZelkdRecord>> records;
  // Five errands make six records, because the report names two interfaces and each gets a record
  // of its own.
  for (int i = 0; i < 6; ++i) {
    const ZelkdRecord record = connection.read();
    records[record.type()].push_back(record);
  }
  ASSERT_EQ(records[9].size(), 1u);
  EXPECT_EQ(records[9][0].text(ZelkdRecord::kHaName), long_name.substr(0, 127));
  EXPECT_EQ(records[9][0].text(ZelkdRecord::kHost), "beta");
  for (const uint32_t type : {12, 16}) {
    ASSERT_EQ(records[type].size(), 1u);
    EXPECT_EQ(readable(records[type][0].bytes),
              readable(ZelkdRecord(type)
                           .set(ZelkdRecord::kCookie, records[type][0].get<uint64_t>(ZelkdRecord::kCookie))
                           .set(ZelkdRecord::kHaName, "own")
                           .set(ZelkdRecord::kHost, "alpha")
                           .set_address(ZelkdRecord::kAddress, "10.1.0.1")
                           .set(ZelkdRecord::Place(ZelkdRecord::kAddress + 4), uint16_t(htons(99)))
                           .set_address(ZelkdRecord::kSubnet, "10.1.0.0")
                           .set_address(ZelkdRecord::kMask, "255.255.0.0")
                           .bytes));
  }
  ASSERT_EQ(records[18].size(), 1u);
  EXPECT_EQ(records[18][0].text(ZelkdRecord::kPort), "port");
  ASSERT_EQ(records[21].size(), 2u);
  // The second record is checked because it shows the pairing: the second interface goes with the
  // second set of figures, 5 to 8.
  EXPECT_EQ(records[21][1].get(ZelkdRecord::kRoundTrips), 5u);
  EXPECT_EQ(records[21][1].get(ZelkdRecord::kMeasured), 6u);
  EXPECT_EQ(records[21][1].get(ZelkdRecord::kSent), 7u);
  EXPECT_EQ(records[21][1].get(ZelkdRecord::kReceived), 8u);

  // What the daemon refuses it is asked for again, when somebody next wants it.
  const Interface refused{LoneCore::address("10.0.0.1"), interface.subnet, interface.mask, "eth1", "mac"};
  const struct {
    Errand::Type type;
    uint32_t answer;
    Worker::Job want;
  } cases[] = {{Errand::kMonitor, 10, [](HaCore& core, Millis now) { core.monitor("beta", "ha", now); }},
               {Errand::kPublish, 13, [&](HaCore& core, Millis) { core.add_local(refused); }}};
  for (const auto& [type, answer, want] : cases) {
    std::vector<Errand> errands;
    // Wants the thing once more, then looks whether the last errand that the core hands out is of
    // the expected type. It can be called repeatedly, since wanting again is just what the test is
    // about.
    const auto is_asked_for = [&] {
      layer_.post([&](HaCore& core, Millis now) {
        want(core, now);
        errands = core.take_errands();
      });
      return !errands.empty() && errands.back().type == type;
    };
    ASSERT_TRUE(is_asked_for());
    client_->carry_out(errands.back());
    // Status 1 is the refusal. The reply copies the cookie of the next record read, so nothing
    // else may be waiting on the connection here. The loop after it spins until the refusal has
    // reached the core and the errand is handed out anew.
    connection.write(connection.read().reply(answer, 1));
    while (!is_asked_for()) std::this_thread::yield();
  }
}

TEST_F(DaemonClientTest, DaemonThatReadsNothingGetsNoReportsWithoutEnd) {
  ZelkdListener daemon(zelklibGetDaemonAddress());
  ZelkdClient connection = meet(daemon);
  while (layer_.cluster() != "guid of the daemon") std::this_thread::yield();
  const Interface interface {
    LoneCore::address("10.1.0.1"), LoneCore::address("10.1.0.0"), LoneCore::address("255.255.0.0"), "eth0", {}
  };
  constexpr int kReports = 20000;
  // The same thread plays the daemon and reads nothing until this loop is done, so carry_out must
  // not wait for room in the socket, or the test would hang.
  for (int i = 0; i < kReports; ++i)
    client_->carry_out({Errand::kReport, {}, {}, {interface}, {{0, 0, uint32_t(i), 0}}});
  auto published = publish("server");
  int reports = 0;
  ZelkdRecord record = connection.read();
  // Counts what got through ahead of the question. The question itself must arrive even though
  // reports were dropped.
  for (; record.type() != 5; record = connection.read()) ++reports;
  connection.write(record.reply(6));
  EXPECT_EQ(published.get(), "0");
  // Some reports have to pass, but fewer than 10000 of the 20000: the surplus is dropped and not
  // stored until the daemon reads.
  EXPECT_GT(reports, 100);
  EXPECT_LT(reports, kReports / 2);
}

/// How far the daemon comes before it goes.
enum class Step { kNowhere, kAccepts, kReadsGreeting, kAcknowledges, kReadsQuestion };
// The texts become the ends of the test names, so they must be unique and made of letters, digits
// or underscores.
constexpr std::pair<Step, const char*> kSteps[] = {{Step::kNowhere, "NeverThere"},
                                                   {Step::kAccepts, "Accepts"},
                                                   {Step::kReadsGreeting, "ReadsGreeting"},
                                                   {Step::kAcknowledges, "Acknowledges"},
                                                   {Step::kReadsQuestion, "ReadsQuestion"}};
// Googletest finds this by argument-dependent lookup, through Step as a template argument of the
// pair, and so prints the step's name.
void PrintTo(const std::pair<Step, const char*>& value, std::ostream* out) { *out << value.second; }

class DyingDaemonTest : public DaemonClientTest,
                        public testing::WithParamInterface<std::pair<Step, const char*>> {
 protected:
  /// Whether the client came.
  void serve(ZelkdListener& daemon) {
    // The connection is local, so each return closes it, and that is the daemon's death. Not to be
    // called for kNowhere, which has no return of its own and would go as far as the
    // acknowledgement.
    ZelkdClient connection = daemon.accept();
    if (GetParam().first == Step::kAccepts) return;
    EXPECT_EQ(connection.read().type(), 1u);
    if (GetParam().first == Step::kReadsGreeting) return;
    acknowledge(connection);
    if (GetParam().first == Step::kReadsQuestion) connection.read();
  }
};
INSTANTIATE_TEST_SUITE_P(AtEachStep, DyingDaemonTest, testing::ValuesIn(kSteps),
                         [](const auto& test) { return test.param.second; });

TEST_P(DyingDaemonTest, EndsTheLayer) {
  std::optional<ZelkdListener> daemon;
  // Opened before the client starts, so that kNowhere alone is the case in which the client finds
  // nobody.
  if (GetParam().first != Step::kNowhere) daemon.emplace(zelklibGetDaemonAddress());
  start();
  auto published = publish("server");
  if (daemon) serve(*daemon);
  // Blocks until the loss is reported. The lookup below therefore comes after it, and has to be
  // answered at once instead of waiting for a daemon.
  layer_.lost.get_future().get();
  EXPECT_NE(published.get(), "0");  // the question's own send may have failed
  EXPECT_EQ(resolve("beta", "service").get(), "34 ");
}

TEST_P(DyingDaemonTest, IsFoundAgainInBootstrapMode) {
  // With no interfaces to find on the machine, the core's list stays empty once it is cleared, and
  // the client keeps having something to request. Nobody asks a question in this test, so
  // kReadsQuestion reads such a request instead.
  interfaces_.emplace([] { return std::vector<Interface>(); });
  layer_.post([](HaCore& core, Millis) { core.home().locals.clear(); });  // about which it asks the daemon
  start(true);
  if (GetParam().first != Step::kNowhere) {
    ZelkdListener daemon(zelklibGetDaemonAddress());
    serve(daemon);
  }
  // The first listener and its connection are gone by now. The client has to come to this one by
  // itself, as nothing restarts it.
  ZelkdListener daemon(zelklibGetDaemonAddress());
  ZelkdClient connection = daemon.accept();
  // Sent without reading the greeting or acknowledging it: news about interfaces is taken at any
  // time.
  connection.write(ZelkdRecord(11)
                       .set(ZelkdRecord::kHost, "beta")
                       .set(ZelkdRecord::kHaName, "ha")
                       .set(ZelkdRecord::kInterfaceFlags, 2u)
                       .set(ZelkdRecord::kState, 1u));
  while (!layer_.knows("beta")) std::this_thread::yield();
  // A wait of zero seconds just looks: a timeout means that the loss was never reported to the
  // layer.
  EXPECT_EQ(layer_.lost.get_future().wait_for(std::chrono::seconds(0)), std::future_status::timeout);
}

TEST_F(DaemonClientTest, BootstrapModeNeedsNoDaemon) {
  const Interface interface {
    LoneCore::address("10.0.0.1"), LoneCore::address("10.0.0.0"), LoneCore::address("255.255.255.0"), "eth1",
        "mac"
  };
  interfaces_.emplace([=] { return std::vector{interface}; });
  start(true);
  // No listener exists yet, so these answers come from the client itself. The lookup yields the
  // layer's own name, "own", although it asked about "beta".
  EXPECT_EQ(publish("server").get(), "0");
  EXPECT_EQ(resolve("beta", "service").get(), "0 own");
  while (layer_.interfaces() < 2) std::this_thread::yield();
  EXPECT_EQ(layer_.cluster(), "guid of ours");

  // A daemon that is there all the same is told of the traffic, and asked for the interfaces that are
  // missing.
  layer_.interface_update = 10;
  ZelkdListener daemon(zelklibGetDaemonAddress());
  ZelkdClient connection = daemon.accept();
  // In bootstrap mode the greeting already carries a cluster, unlike the greeting outside it,
  // where that field stays empty.
  EXPECT_EQ(connection.read().text(ZelkdRecord::kCluster), "guid of ours");
  acknowledge(connection);
  // A report that comes before the acknowledgement has been handled may be lost, so reports are
  // repeated until one arrives.
  while (!connection.is_readable(10))
    client_->carry_out({Errand::kReport, {}, {}, {interface}, {{1, 2, 3, 4}}});
  EXPECT_EQ(connection.read().type(), 21u);
  // First one interface goes missing, then all of them. Either must lead to a request that names
  // nothing but the host.
  const Worker::Job losses[] = {[&](HaCore& core, Millis) { core.remove_local(interface); },
                                [](HaCore& core, Millis) { core.home().locals.clear(); }};
  for (const Worker::Job& loss : losses) {
    layer_.post(loss);
    // The loop above may have left several reports in the socket, so they are skipped.
    ZelkdRecord request = connection.read();
    while (request.type() == 21) request = connection.read();
    EXPECT_EQ(readable(request.bytes), readable(ZelkdRecord(22).set(ZelkdRecord::kHost, "alpha").bytes));
  }
}

TEST_F(DaemonClientTest, StrangersLearnNothing) {
  if (::getuid() != 0) GTEST_SKIP() << "only root can become another user";
  { const ZelkdListener first(zelklibGetDaemonAddress()); }  // makes the folder, as the stack does
  // The child writes a byte once it listens. Without waiting for it, the client might find no
  // daemon at all and report the loss for that reason, and the test would prove nothing.
  int ends[2];
  ASSERT_EQ(::pipe(ends), 0);
  Child stranger(
      [&] {
        ZelkdListener daemon(zelklibGetDaemonAddress());
        if (::write(ends[1], "x", 1) != 1) return 1;
        return int(daemon.accept().read().type());
      },
      "nobody");
  char ready;
  ASSERT_EQ(::read(ends[0], &ready, 1), 1);
  start();
  layer_.lost.get_future().get();
  // The child returns the type of the record it read. A greeting would make that 1, so 0 means
  // that the client left without telling the other user's process anything.
  EXPECT_EQ(stranger.wait(), 0);
}

}  // namespace
}  // namespace qvx::zelk::ha
