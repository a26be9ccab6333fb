#include "platform/clock.h"
#include "platform/environment.h"
#include "qvx/clsvorel_request.h"
#include "qvx/clsvorel_status.h"
#include "reply_bytes.h"
#include "resapi/pair_list.h"
#include "stand_in_daemon.h"
#include "support.h"

using namespace qvx::resapi_test;

namespace {

/// A line for each record: name, whether it is registered, status and its text, then the attributes.
Texts describe(const clsvorel_reslist* records) {
  Texts lines;
  clsvorel_res* record = nullptr;
  for (uint32_t code = clsvorel_reslist_first(records, &record); code == 0;
       code = clsvorel_reslist_next(records, &record)) {
    const char *name = nullptr, *text = nullptr;
    uint32_t registered = 0, status = 99;
    clsvorel_splist* attributes = nullptr;
    clsvorel_res_get_name(record, &name);
    clsvorel_res_get_registered(record, &registered);
    clsvorel_res_get_op_status(record, &status, &text);
    clsvorel_res_get_attr_list(record, &attributes);
    std::string line = std::string(name) + (registered ? " registered " : " unknown ") +
                       std::to_string(status) + " " + (text ? text : "-");
    for (const std::string& attribute : contents(attributes)) line += " " + attribute;
    lines.push_back(line);
  }
  return lines;
}

struct Replies : testing::Test {
  explicit Replies(uint32_t flags = 0) : context(flags) { clsvorel_reslist_create(context, &results); }
  ~Replies() override {
    clsvorel_reslist_destroy(&results);
    clsvorel_splist_destroy(&names);
  }

  uint32_t ask() { return clsvorel_stat2(nullptr, CLSVOREL_RESOURCE, nullptr, nullptr, nullptr, 0, results); }
  uint32_t start() {
    if (!names) clsvorel_splist_create_and_set(context, "r1", nullptr, &names);
    return clsvorel_start_resource2(names, nullptr, nullptr, keep_progress, &context.texts, 0, results);
  }

  static void keep_progress(void* texts, const char* object, const char* text, uint32_t type) {
    static_cast<Texts*>(texts)->push_back(std::string(object ? object : "-") + " " + text + " " +
                                          std::to_string(type));
  }

  TestContext context;
  clsvorel_reslist* results = nullptr;
  clsvorel_splist* names = nullptr;
};

/// Exchanges whose timing counts, with and without a thread of the message layer.
struct Exchanges : Replies, testing::WithParamInterface<uint32_t> {
  Exchanges() : Replies(GetParam()) {}
};
INSTANTIATE_TEST_SUITE_P(Modes, Exchanges, testing::Values(0, CLSVOREL_THREADED));

const std::string kMissing = ": The VOREL message catalog entry is missing.";

TEST_F(Replies, StatusBecomesRecords) {
  StandInDaemon daemon({message(
      "REPLY", {attribute("VORELEVT_SEQNUM", "77"),
                nested("r1", {attribute("NAME", "r1"),
                              nested("STATE", {attribute("n1", "online"), attribute("n2", "offline")}),
                              nested("r2", {attribute("INSIDE", "1")})}),
                nested("r2", {attribute("NAME", "r2"), attribute("", "unnamed")}),
                nested("RESULT", {attribute("A", "1")}), nested("ERROR", {attribute("r3", "213")}),
                nested("EXISTS", {attribute("r4", "1"), attribute("r5", "0"), attribute("r1", "1")})})});
  EXPECT_EQ(200u, ask());
  EXPECT_EQ((Texts{
                "r1 registered 0 Success STATE=online STATE=offline INSIDE=1 NAME=r1",
                "r2 registered 0 Success NAME=r2 r2=unnamed",
                "r3 unknown 213 VOREL-0213" + kMissing,
                "r4 registered 0 Success",
                "r5 unknown 0 Success",
            }),
            describe(results));
  uint32_t sequence = 0;
  clsvorel_reslist_get_seqnumber(results, &sequence);
  EXPECT_EQ(77u, sequence);
}

TEST_F(Replies, NothingThatTheDaemonSaysIsLost) {
  StandInDaemon daemon({message(
      "REPLY",
      {nested("a/b:c", {attribute("TEXT", "two\nlines\tand ^"), nested("STATE", {attribute("", "\n")})}),
       nested("ERROR", {attribute("no/such:thing", "5"), attribute("r1", "no permission")})})});
  EXPECT_EQ(200u, clsvorel_stat2(nullptr, CLSVOREL_TYPE, nullptr, nullptr, nullptr, 0, results));
  EXPECT_EQ((Texts{"a/b:c registered 0 Success STATE=\n TEXT=two\nlines\tand ^",
                   "no/such:thing unknown 5 VOREL-0005" + kMissing, "r1 unknown 200 no permission"}),
            describe(results));

  // Such a text can't be sent back: it might be taken for several.
  clsvorel_reslist* again = nullptr;
  clsvorel_res* record = nullptr;
  clsvorel_reslist_create(context, &again);
  clsvorel_res_create(context, "r2", &record);
  clsvorel_splist* attributes = nullptr;
  clsvorel_res_get_attr_list(record, &attributes);
  qvx::resapi::add_pair(*attributes, "TEXT", "one\2OWNER=root");
  clsvorel_reslist_append(again, record);
  EXPECT_EQ(188u, clsvorel_register_resource(again, 0, nullptr));
  clsvorel_reslist_destroy(&again);
}

TEST_F(Replies, ErrorTakesThePlaceOfTheRecord) {
  StandInDaemon daemon(
      {message("REPLY", {nested("r1", {}), nested("r2", {}), nested("ERROR", {attribute("r1", "5")}),
                         nested("ERROR", {attribute("r1", "0")})})});
  EXPECT_EQ(0u, ask());
  EXPECT_EQ(2u, describe(results).size());
  EXPECT_EQ("r2 registered 0 Success", describe(results)[0]);
}

TEST_F(Replies, OutcomesOfAStart) {
  StandInDaemon daemon;
  struct {
    std::string reply;
    uint32_t result;
    Texts records;
  } cases[] = {
      {message("REPLY", {}), 0, {}},
      {message("REPLY", {attribute("r1", "0"), attribute("VORELEVT_SEQNUM", "77")}),
       0,
       {"r1 registered 0 Success"}},
      {message("REPLY", {attribute("r1", "213")}), 200, {"r1 unknown 213 VOREL-0213" + kMissing}},
      {message("REPLY",
               {nested("RESULT", {attribute("r2", "12345")}), attribute("r1", "0"), attribute("/", "0")}),
       200,
       {"r1 registered 0 Success", "r2 unknown 12345 VOREL-12345" + kMissing}},
      {message("REPLY", {attribute("r1", "failed")}), 200, {"r1 unknown 200 failed"}},
      {message("REPLY", {attribute("r1", "0 servers can host it")}),
       200,
       {"r1 unknown 200 0 servers can host it"}},
      {message("REPLY", {nested("n1", {attribute("r1", "0")}), nested("n2", {attribute("r1", "no disk")}),
                         nested("n3", {attribute("r1", "0")})}),
       200,
       {"r1 unknown 200 no disk"}},
      // Other texts describe something.
      {message("REPLY", {nested("r1", {attribute("NAME", "r1"), attribute("STATE", "ONLINE")})}),
       0,
       {"NAME registered 0 Success", "STATE registered 0 Success"}},
      {message("REPLY", {attribute("r1", "0"), nested("ERROR", {attribute("r2", "no disk")})}),
       200,
       {"r1 registered 0 Success", "r2 unknown 200 no disk"}},
  };
  for (const auto& [reply, result, records] : cases) {
    daemon.answer_with({reply});
    clsvorel_reslist_destroy(&results);
    clsvorel_reslist_create(context, &results);
    EXPECT_EQ(result, start());
    EXPECT_EQ(records, describe(results));
  }
}

TEST_F(Replies, SingleCodeIsTheResultOfARelocation) {
  StandInDaemon daemon({message("REPLY", {attribute("r1", "213")})});
  clsvorel_splist_create_and_set(context, "r1", nullptr, &names);
  EXPECT_EQ(213u, clsvorel_relocate_resource2(names, nullptr, nullptr, nullptr, nullptr, 0, results));
}

TEST_F(Replies, ArrayRequestShowsOnlyWhatFailed) {
  StandInDaemon daemon({message("REPLY", {attribute("r1", "0"), attribute("r2", "227")})});
  const char* const resources[] = {"r1", "r2"};
  EXPECT_EQ(200u, clsvorel_start_resource(context, resources, 2, nullptr, nullptr, TestContext::keep,
                                          &context.texts, 0));
  EXPECT_EQ((Texts{"VOREL-0227: \"r2\" is not a valid name for a resource or server"}), context.texts);
}

TEST_F(Replies, PermissionsAreAttributesAndOutcomes) {
  StandInDaemon daemon({message("REPLY", {nested("r1", {attribute("NAME", "1st"), attribute("rwx", "0")})})});
  clsvorel_splist_create_and_set(context, "r1", nullptr, &names);
  EXPECT_EQ(0u, clsvorel_getperm(names, 1, "me", nullptr, results));
  EXPECT_EQ((Texts{"r1 registered 0 Success NAME=1st rwx=0", "NAME registered 0 Success",
                   "rwx registered 0 Success"}),
            describe(results));
}

TEST_F(Replies, PermissionsMayBeRefused) {
  StandInDaemon daemon({message("REPLY", {nested("ERROR", {attribute("r1", "no permission")})})});
  clsvorel_splist_create_and_set(context, "r1", nullptr, &names);
  EXPECT_EQ(200u, clsvorel_getperm(names, 1, "me", nullptr, results));
  EXPECT_EQ((Texts{"r1 unknown 200 no permission"}), describe(results));
}

TEST_F(Replies, NodesMayFail) {
  StandInDaemon daemon({message("REPLY", {attribute("VORELEVT_SEQNUM", "6"), attribute("n1", "all well"),
                                          nested("ERROR", {attribute("n2", "out of reach")}),
                                          nested("EXISTS", {attribute("n3", "1")})})});
  clsvorel_splist_create_and_set(context, "n1", nullptr, &names);
  EXPECT_EQ(200u, clsvorel_remote_exec(context, names, 0, nullptr, nullptr, results, nullptr));
  EXPECT_EQ((Texts{"n1 unknown 0 all well", "n2 unknown 200 out of reach", "n3 registered 0 Success"}),
            describe(results));
}

TEST_F(Replies, NodesAnswerWithTextOrRecords) {
  StandInDaemon daemon(
      {message("REPLY", {attribute("n1", "all well"),
                         nested("n2", {attribute("VORELEVT_SEQNUM", "5"), nested("r1", {attribute("A", "1")}),
                                       attribute("uptime", "3 days")}),
                         nested("n3", {nested("ERROR", {attribute("r1", "5")})})})});
  clsvorel_splist_create_and_set(context, "n1", nullptr, &names);
  EXPECT_EQ(200u, clsvorel_remote_exec(context, names, 0, nullptr, nullptr, results, nullptr));
  EXPECT_EQ((Texts{"n1 unknown 0 all well", "n2 unknown 0 Success", "n3 unknown 0 Success"}),
            describe(results));

  clsvorel_res* node = nullptr;
  clsvorel_reslist* nested_records = nullptr;
  clsvorel_reslist_find(results, "n2", &node);
  clsvorel_res_get_reslist(node, &nested_records);
  EXPECT_EQ((Texts{"r1 registered 0 Success A=1", "uptime unknown 0 3 days"}), describe(nested_records));
  uint32_t sequence = 0;
  clsvorel_reslist_get_seqnumber(nested_records, &sequence);
  EXPECT_EQ(5u, sequence);
}

TEST_P(Exchanges, ProgressIsShownAndBoundsTheWait) {
  // The limit and the type hold until another message sets them.
  StandInDaemon daemon(
      {message("ORDER", {attribute("MESSAGE", "starting"), attribute("OBJID", "r1")}),
       message("ORDER", {attribute("MESSAGE", "soon"), attribute("WAIT", "1"), attribute("MSGTYPE", "4")}),
       message("ORDER", {attribute("MESSAGE", "now")})});
  const auto begin = qvx::Clock::now();
  EXPECT_EQ(200u, start());
  EXPECT_GE(qvx::Clock::now() - begin, std::chrono::milliseconds(990));
  EXPECT_EQ((Texts{"r1 starting 3", "- soon 4", "- now 4"}), context.texts);
}

TEST_P(Exchanges, ReplyRightBehindProgressIsNotMissed) {
  // So many seconds don't fit 32 bits as milliseconds.
  StandInDaemon daemon({message("ORDER", {attribute("MESSAGE", "a"), attribute("WAIT", "4294968")}),
                        message("ORDER", {attribute("MESSAGE", "b")}),
                        message("REPLY", {attribute("r1", "0")})});
  EXPECT_EQ(0u, start());
  EXPECT_EQ(2u, context.texts.size());
}

TEST_P(Exchanges, DaemonThatFailsIsUnreachable) {
  using End = StandInDaemon::End;
  const auto ask_daemon = [&](std::vector<std::string> script, End end) {
    StandInDaemon daemon(std::move(script), end);
    return ask();
  };
  EXPECT_EQ(184u, ask_daemon({}, End::before_request));
  EXPECT_EQ(184u, ask_daemon({}, End::disconnect));
  EXPECT_EQ(184u, ask_daemon({message("ORDER", {attribute("MESSAGE", "a")})}, End::disconnect));
  EXPECT_EQ(184u, ask_daemon({message_of("nonsense")}, End::wait_for_client));
  EXPECT_EQ(184u, ask()) << "the last daemon is gone";
  const char* const resource = "r1";
  EXPECT_EQ(184u, clsvorel_stop_resource(context, &resource, 1, nullptr, nullptr, nullptr, CLSVOREL_ASYNC));
  EXPECT_EQ(184u, clsvorel_stop_all(context, 0, nullptr, nullptr, 0));
}

TEST_F(Replies, BusyDaemonIsNotTakenForAStoppedOne) {
  StandInDaemon daemon({message("REPLY", {nested("r1", {attribute("NAME", "r1")})})},
                       StandInDaemon::End::wait_for_client, std::chrono::seconds(16));
  EXPECT_EQ(0u, ask());
}

TEST_P(Exchanges, RefusalIsHeardThoughTheRequestWasNotTaken) {
  StandInDaemon daemon({message("REPLY", {nested("ERROR", {attribute("r1", "213")})})},
                       StandInDaemon::End::refusal);
  clsvorel_splist_create_and_set(context, "r1", nullptr, &names);
  const std::string host(30'000'000, 'x');
  EXPECT_EQ(200u, clsvorel_start_resource2(names, host.c_str(), nullptr, nullptr, nullptr, 0, results));
  EXPECT_EQ((Texts{"r1 unknown 213 VOREL-0213" + kMissing}), describe(results));
}

TEST_P(Exchanges, LongReplyIsTakenWhole) {
  constexpr int kCount = 2000;
  std::string body = number(kCount) + text("REPLY");
  for (int i = 0; i < kCount; ++i) {
    const std::string name = "resource" + std::to_string(i);
    body += nested(name, {attribute("NAME", name), attribute("STATE", "online")});
  }
  StandInDaemon daemon({message_of(body)});
  EXPECT_EQ(0u, ask());
  const Texts records = describe(results);
  ASSERT_EQ(size_t(kCount), records.size());
  EXPECT_EQ("resource1999 registered 0 Success NAME=resource1999 STATE=online", records.back());
}

TEST(LowerDaemon, HasAPortOfItsOwn) {
  StandInDaemon daemon({message("REPLY", {})});
  const int base = std::stoi(*qvx::env("QVX_VOREL_BASEPORT"));
  qvx::set_env("QVX_VOREL_BASEPORT", std::to_string(base + 3 - 13).c_str());
  TestContext context(CLSVOREL_LOWER_DAEMON);
  EXPECT_EQ(0u, clsvorel_start_upgrade(context));
}

}  // namespace
