#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>

#include "platform/registry/key_store.h"
#include "qvx/vorel_qstat.h"
#include "support/temp_dir.h"

namespace qvx {
namespace {

class StatusQueryTest : public testing::Test {
 protected:
  void SetUp() override {
    ::setenv("QVX_STATE_DIR", dir_.path().c_str(), 1);
    ASSERT_EQ(0u, qvx_registry_open(2, &registry_, nullptr, 0));
  }
  ~StatusQueryTest() override { qvx_registry_close(registry_); }

  static void set(const std::string& key, const char* value) {
    KeyStore(3).set("VOREL.CUR." + key, KeyValue::text(value));
  }

  /// Four resources: one on a member, one that isn't running, one with a dot in its name and all attributes,
  /// and one that is no longer registered.
  static void fill() {
    set("app.IS_UNREGISTERING", "0");
    set("app.TARGET", ":ONLINE,");
    set("app.STATE", "node2:ONLINE,");
    set("batch.IS_UNREGISTERING", "0");
    set("batch.TARGET", ":OFFLINE,");
    set("batch.STATE", ":OFFLINE");
    set("db!lsnr.IS_UNREGISTERING", "0");
    set("db!lsnr.TARGET", ":ONLINE");
    set("db!lsnr.STATE", "node1:ONLINE,more");
    for (const char* const name :
         {"RESTART_ATTEMPTS", "CURRENT_RCOUNT", "FAILURE_THRESHOLD", "HOSTING_MEMBERS", "OPTIONAL_RESOURCES",
          "USR_QVX_SRV", "USR_QVX_PRECONNECT"}) {
      set(std::string("db!lsnr.") + name, "1:2");
    }
    set("gone.STATE", ":ONLINE,");
  }

  struct Answer {
    uint32_t status;
    std::string text;
  };
  Answer ask(std::vector<const char*> arguments, uint8_t output_result = 0) {
    arguments.insert(arguments.begin(), "vorel_stat");
    struct Output {
      std::string text;
      uint8_t result;
    } output{"", output_result};
    const auto collect = [](void* argument, uint32_t, const char* text, uint32_t length) {
      static_cast<Output*>(argument)->text.append(text, length);
      return static_cast<Output*>(argument)->result;
    };
    vorel_qstatctx query;
    vorel_qstat_init(&query, registry_);
    const uint32_t status =
        vorel_qstat_pegra(&query, uint32_t(arguments.size()), arguments.data(), collect, &output);
    vorel_qstat_term(&query);
    return {status, output.text};
  }

  TempDir dir_;
  qvx_registry* registry_ = nullptr;
};

constexpr char kApp[] = "NAME=app\nTYPE=application\nTARGET=ONLINE\nSTATE=ONLINE on node2\n\n";
constexpr char kBatch[] = "NAME=batch\nTYPE=application\nTARGET=OFFLINE\nSTATE=OFFLINE\n\n";
constexpr char kLsnr[] = "NAME=db.lsnr\nTYPE=application\nTARGET=ONLINE\nSTATE=ONLINE on node1\n\n";
constexpr char kLsnrVerbose[] =
    "NAME=db.lsnr\nTYPE=application\nRESTART_ATTEMPTS=1:2\nRESTART_COUNT=1:2\nFAILURE_THRESHOLD=1:2\n"
    "TARGET=ONLINE\nSTATE=ONLINE on node1\n\n";
constexpr char kLsnrProfile[] =
    "NAME=db.lsnr\nTYPE=application\nRESTART_ATTEMPTS=1:2\nHOSTING_MEMBERS=1:2\nOPTIONAL_RESOURCES=1:2\n"
    "FAILURE_THRESHOLD=1:2\nUSR_QVX_SRV=1:2\nUSR_QVX_PRECONNECT=1:2\n\n";
constexpr char kUsage[] =
    "USAGE:\nvorel_stat -u [-v] [resource_name [...]]\nvorel_stat -u -c cluster_member\nvorel_stat -u -c "
    "cluster_member -v [resource_name [...]]\nvorel_stat -u -p [resource_name [...]]\nvorel_stat -u [-a] "
    "resource_name -g\nvorel_stat -u [-a] resource_name -r\nvorel_stat -u [-v] -c cluster_member -i "
    "indicated_resource_tail\nvorel_stat -u [-p|-v] -i indicated_resource_tail \n";
constexpr char kRefused[] = "vorel_qstat_pegra: failed in vorel_qstat_get_options";

TEST_F(StatusQueryTest, AnswersCommandLines) {
  fill();
  const std::string longest(127, 'n');
  const std::string too_long(128, 'n');
  const std::string missing = "VOREL-0210: Could not find resource ";
  const struct {
    std::vector<const char*> arguments;
    uint32_t status;
    std::string text;
  } cases[] = {
      {{}, 0, std::string(kApp) + kBatch + kLsnr},
      {{"-u", "db.lsnr", "app"}, 0, std::string(kApp) + kLsnr},
      {{"gone", "b.x"}, 210, missing + "b.x.\n\n" + missing + "gone.\n\n"},
      {{longest.c_str()}, 210, missing + longest + ".\n\n"},
      {{too_long.c_str()}, 1, "Resource name too long: " + too_long + "\n" + kRefused},
      {{"-v", "db.lsnr"}, 0, kLsnrVerbose},
      {{"-p", "db.lsnr"}, 0, kLsnrProfile},
      {{"-v", "-c", "node1"}, 0, kLsnrVerbose},
      {{"-c", "node2"}, 0, kApp},
      {{"-c", "node"}, 0, ""},
      {{"-c", "node2", "aaa", "app"},
       0,
       std::string("vorel_qstat_checkrunning: key open failure [4]") + kApp},
      {{"-c", "node2", "zzz", "app"},
       1,
       std::string(kApp) + "vorel_qstat_checkrunning: key open failure [4]"},
      {{"-i", ".lsnr"},
       0,
       "vorel_qstat_checkfilter: [5] [3]\nvorel_qstat_checkfilter: [5] [4]\n" + std::string(kLsnr)},
      {{"-i", "r", "app", "db.lsnr"}, 210, missing + "app.\n\n" + kLsnr},
      {{"-g", "app"}, 0, ""},
      {{"-a", "-g", "gone"}, 1, ""},
      {{"-r", "app"}, 0, ""},
      {{"batch", "-r"}, 1, ""},
      {{"-r"}, 1, std::string("qstat: ctx->resnum_vorel_qstatctx != 1") + kUsage + kRefused},
      {{"-a", "app"}, 1, std::string("qstat: -r -q issues") + kUsage + kRefused},
      {{"-u", "-vv"}, 1, std::string("qstat: Unknown param [-vv] at pos 2") + kUsage + kRefused},
      {{"-c", "-v"}, 1, std::string(kUsage) + kRefused},
      {{"-i"}, 1, std::string(kUsage) + kRefused},
  };
  for (const auto& [arguments, status, text] : cases) {
    std::string line;
    for (const char* const argument : arguments) line += std::string(argument) + " ";
    const Answer answer = ask(arguments);
    EXPECT_EQ(status, answer.status) << line;
    EXPECT_EQ(text, answer.text) << line;
  }
}

TEST_F(StatusQueryTest, ANameThatIsTooLongHidesNoOthers) {
  fill();
  set(std::string(128, 'a') + ".IS_UNREGISTERING", "0");
  EXPECT_EQ(ask({}).status, 0u);
  EXPECT_EQ(ask({}).text, std::string(kApp) + kBatch + kLsnr);
}

TEST_F(StatusQueryTest, ASecondCommandLineReplacesTheFirst) {
  fill();
  vorel_qstatctx query;
  vorel_qstat_init(&query, registry_);
  const char* const first[] = {"vorel_stat", "gone", "batch"};
  const char* const second[] = {"vorel_stat", "-r", "app"};
  EXPECT_EQ(0u, vorel_qstat_get_options(&query, 3, first));
  EXPECT_EQ(0u, vorel_qstat_get_options(&query, 1, first));
  EXPECT_EQ(0u, query.resnum_vorel_qstatctx) << "none means all";
  EXPECT_EQ(0u, vorel_qstat_pegra(&query, 3, second, vorel_qstat_defout, nullptr));
  EXPECT_EQ(210u, vorel_qstat_pegra(&query, 2, first, vorel_qstat_defout, nullptr)) << "no question any more";
  vorel_qstat_term(&query);
}

TEST_F(StatusQueryTest, ARecordThatEndedTakesAnotherCommandLine) {
  const char* const arguments[] = {"vorel_stat", "app"};
  vorel_qstatctx query;
  vorel_qstat_init(&query, registry_);
  for (int round = 0; round < 2; ++round) {
    EXPECT_EQ(0u, vorel_qstat_get_options(&query, 2, arguments));
    EXPECT_STREQ("app", query.names[1].text);
    vorel_qstat_term(&query);
    EXPECT_EQ(0u, query.resnum_vorel_qstatctx);
  }
}

TEST_F(StatusQueryTest, SaysWhatItCannotRead) {
  KeyStore(3).set("VOREL.CUR", {});
  EXPECT_EQ("VOREL-0202: No resources are registered.\n\n", ask({}).text);
  set("half.IS_UNREGISTERING", "0");
  set("half.STATE", "odd");
  const Answer answer = ask({});
  EXPECT_EQ(0u, answer.status);
  EXPECT_EQ("NAME=half\nTYPE=application\nvorel_qstat_getattri: prpegra_open_key failure [4]STATE=odd\n\n",
            answer.text);
  EXPECT_EQ(1u, ask({"-p"}).status);
}

TEST_F(StatusQueryTest, KeepsTheEndOfALongLine) {
  KeyStore(3).set("VOREL.CUR.long.IS_UNREGISTERING", {});
  set("long.HOSTING_MEMBERS", std::string(5000, 'm').c_str());
  const std::string line = "HOSTING_MEMBERS=" + std::string(1022 - 16, 'm') + "\n";
  EXPECT_NE(std::string::npos, ask({"-p"}).text.find(line));
}

TEST_F(StatusQueryTest, StopsWritingWhenTheOutputSaysSo) {
  fill();
  const Answer answer = ask({}, 1);
  EXPECT_EQ("NAME=app\n", answer.text);
  EXPECT_EQ(0u, answer.status) << "the query is done all the same";
}

TEST_F(StatusQueryTest, ListsMoreResourcesThanTheTableBeganWith) {
  std::vector<NewKey> resources = {{"VOREL.CUR"}};
  for (int i = 0; i < 600; ++i) {
    resources.push_back({"VOREL.CUR.r" + std::to_string(i)});
    resources.push_back({"VOREL.CUR.r" + std::to_string(i) + ".IS_UNREGISTERING"});
  }
  KeyStore(3).create_tree(resources);
  const std::string text = ask({}).text;
  EXPECT_EQ(600, std::count(text.begin(), text.end(), 'Y')) << "one TYPE line each";
  EXPECT_LT(text.find("NAME=r599"), text.find("NAME=r6\n"));
}

}  // namespace
}  // namespace qvx
