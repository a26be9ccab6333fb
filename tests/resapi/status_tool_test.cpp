#include <gtest/gtest.h>

#include <cstdlib>
#include <cstring>
#include <optional>
#include <thread>
#include <utility>

#include "msg/connect.h"
#include "platform/registry/key_store.h"
#include "qvx/clsc_server.h"
#include "qvx/vorel_qstat_client.h"
#include "support/temp_dir.h"

namespace qvx {
namespace {

/// A resource daemon of one request at a time on a free port, which the tool is told.
class StatusDaemon {
 public:
  StatusDaemon() {
    EXPECT_EQ(0u, clscinit(nullptr, nullptr, &context_, 1));
    EXPECT_EQ(0u, clscugblmini(context_, &block_, 0));
    EXPECT_EQ(0u,
              clsclisten(block_, "(ADDRESS=(PROTOCOL=tcp)(HOST=127.0.0.1)(PORT=0))", nullptr, &listener_, 0));
    char address[256] = "";
    EXPECT_EQ(0u, clscgetaddr(listener_, address, sizeof address, 0));
    const char* const port = std::strstr(address, "PORT=");
    ::setenv("QVX_VOREL_BASEPORT", std::to_string(std::atoi(port + 5) - 1).c_str(), 1);
  }
  ~StatusDaemon() { clscterm(context_); }

  /// Takes a connection and lets `reply` answer its request.
  template <class Reply>
  void serve(Reply reply) {
    vorel_qstatctx query;
    vorel_qstat_init(&query, nullptr);
    vorel_qstatconctx exchange = {};
    exchange.query = &query;
    ASSERT_EQ(0u, clscanswer(listener_, nullptr, &exchange.connection, nullptr, nullptr, nullptr, 0, 0,
                             CLSC_ANSWER_BLOCK));
    vorel_qstatmsg header;
    void* request = nullptr;
    EXPECT_EQ(0u, vorel_qstat_getmsg(&exchange, &header, VOREL_QSTAT_REQUEST, 65536, &request));
    reply(exchange, std::string(static_cast<char*>(request) + sizeof header, header.variable_length));
    std::free(request);
    std::free(exchange.message);
    clscdisc(exchange.connection);
    vorel_qstat_term(&query);
  }

 private:
  clscctx* context_ = nullptr;
  clscugblm* block_ = nullptr;
  clsccon* listener_ = nullptr;
};

/// Sends a reply whose header is as the format says, but for what `change` does to it.
template <class Change>
void send_reply(vorel_qstatconctx& exchange, uint32_t status, Change change) {
  vorel_qstatmsg header = {};
  header.frame.length = uint32_t(exchange.used);
  header.frame.type = VOREL_QSTAT_REPLY;
  const uint8_t version[4] = {10, 1, 1, 0};
  std::memcpy(header.frame.version, version, sizeof version);
  header.status = status;
  header.variable_length = uint32_t(exchange.used - sizeof header);
  change(header);
  std::memcpy(exchange.message, &header, sizeof header);
  EXPECT_EQ(0u, vorel_qstat_sendreq(&exchange));
}

void begin_reply(vorel_qstatconctx& exchange) {
  const char header[sizeof(vorel_qstatmsg)] = "";
  vorel_qstat_addToMsg(&exchange, 0, header, sizeof header);
}

struct ToolResult {
  int status;
  std::string output;
  std::string errors;
};

ToolResult run_tool(std::vector<const char*> arguments) {
  arguments.insert(arguments.begin(), "vorelqstat");
  testing::internal::CaptureStdout();
  testing::internal::CaptureStderr();
  const int status = vorelqstatmai(int(arguments.size()), const_cast<char**>(arguments.data()));
  std::fflush(stdout);
  return {status, testing::internal::GetCapturedStdout(), testing::internal::GetCapturedStderr()};
}

TEST(StatusToolTest, PrintsWhatTheDaemonsQueryAnswers) {
  const TempDir dir;
  ::setenv("QVX_STATE_DIR", dir.path().c_str(), 1);
  const KeyStore store(3);
  for (const auto& [key, value] : std::initializer_list<std::pair<const char*, const char*>>{
           {"app.IS_UNREGISTERING", "0"},
           {"app.TARGET", ":ONLINE,"},
           {"app.STATE", "node2:ONLINE,"},
           {"db!lsnr.IS_UNREGISTERING", "0"},
           {"db!lsnr.TARGET", ":ONLINE,"},
           {"db!lsnr.STATE", ":OFFLINE,"},
       }) {
    store.set(std::string("VOREL.CUR.") + key, KeyValue::text(value));
  }
  const std::string app = "NAME=app\nTYPE=application\nTARGET=ONLINE\nSTATE=ONLINE on node2\n\n";
  const std::string listener = "NAME=db.lsnr\nTYPE=application\nTARGET=ONLINE\nSTATE=OFFLINE\n\n";
  const struct {
    std::vector<const char*> arguments;
    int status;
    std::string output;
  } rows[] = {
      {{}, 0, app + listener},
      {{"db.lsnr"}, 0, listener},
      {{"nothing", "app"}, 210, app + "VOREL-0210: Could not find resource nothing.\n\n"},
      {{"a name with blanks", ""},
       210,
       "VOREL-0210: Could not find resource .\n\nVOREL-0210: Could not find resource a name with "
       "blanks.\n\n"},
      {{"-r", "app"}, 0, ""},
      {{"-r", "db.lsnr"}, 1, ""},
  };
  StatusDaemon daemon;
  for (const auto& row : rows) {
    std::thread server([&] {
      daemon.serve([&](vorel_qstatconctx& exchange, const std::string& request) {
        uint32_t count = 0;
        std::memcpy(&count, request.data(), sizeof count);
        std::vector<const char*> arguments;
        for (size_t at = sizeof count; arguments.size() < count; at += std::strlen(&request[at]) + 1) {
          arguments.push_back(&request[at]);
        }
        qvx_registry* registry = nullptr;
        qvx_registry_open(2, &registry, nullptr, 0);
        vorel_qstatctx query;
        vorel_qstat_init(&query, registry);
        begin_reply(exchange);
        const uint32_t status =
            vorel_qstat_pegra(&query, count, arguments.data(), vorel_qstat_addToMsg, &exchange);
        if (exchange.used == sizeof(vorel_qstatmsg)) vorel_qstat_addToMsg(&exchange, 0, "", 1);
        send_reply(exchange, status, [](vorel_qstatmsg&) {});
        vorel_qstat_term(&query);
        qvx_registry_close(registry);
      });
    });
    const ToolResult tool = run_tool(row.arguments);
    server.join();
    EXPECT_EQ(row.status, tool.status);
    EXPECT_EQ(row.output, tool.output);
    EXPECT_EQ("", tool.errors);
  }
}

TEST(StatusToolTest, AnAnswerThatCannotBePrintedIsNoSuccess) {
  StatusDaemon daemon;
  std::thread server([&] {
    daemon.serve([&](vorel_qstatconctx& exchange, const std::string&) {
      begin_reply(exchange);
      vorel_qstat_addToMsg(&exchange, 0, "text\n", 5);
      send_reply(exchange, 0, [](vorel_qstatmsg&) {});
    });
  });
  const char* const arguments[] = {"vorelqstat"};
  std::FILE* const full_disk = std::fopen("/dev/full", "w");
  std::FILE* const own = std::exchange(stdout, full_disk);
  const int status = vorelqstatmai(1, const_cast<char**>(arguments));
  stdout = own;
  std::fclose(full_disk);
  server.join();
  EXPECT_EQ(1, status);
}

TEST(StatusToolTest, RefusesRepliesThatAreNotRight) {
  const struct {
    const char* text;
    void (*change)(vorel_qstatmsg&);
    const char* errors;
  } cases[] = {
      {"", [](vorel_qstatmsg&) {}, ""},
      {"x", [](vorel_qstatmsg& header) { header.frame.type = VOREL_QSTAT_REQUEST; },
       "vorel_qstat_getfmsg: unexpected msg type 504f\n"},
      {"x", [](vorel_qstatmsg& header) { header.frame.version[0] = 11; },
       "vorel_qstat_getfmsg: unsupported version in request\n"},
      {"x", [](vorel_qstatmsg& header) { header.variable_length = 0x7fffffff; }, ""},
      {"", [](vorel_qstatmsg& header) { header.variable_length = 1; }, ""},
  };
  StatusDaemon daemon;
  for (const auto& reply : cases) {
    std::thread server([&] {
      daemon.serve([&](vorel_qstatconctx& exchange, const std::string&) {
        begin_reply(exchange);
        vorel_qstat_addToMsg(&exchange, 0, reply.text, uint32_t(std::strlen(reply.text)));
        send_reply(exchange, 0, reply.change);
      });
    });
    const ToolResult tool = run_tool({});
    server.join();
    EXPECT_EQ(1, tool.status);
    EXPECT_EQ("", tool.output);
    EXPECT_EQ(reply.errors, tool.errors);
  }
}

TEST(StatusToolTest, BusyDaemonIsNotTakenForAStoppedOne) {
  StatusDaemon daemon;
  std::thread server([&] {
    std::this_thread::sleep_for(std::chrono::seconds(16));
    daemon.serve([&](vorel_qstatconctx& exchange, const std::string&) {
      begin_reply(exchange);
      vorel_qstat_addToMsg(&exchange, 0, "text\n", 5);
      send_reply(exchange, 0, [](vorel_qstatmsg&) {});
    });
  });
  const ToolResult tool = run_tool({});
  EXPECT_EQ("text\n", tool.output) << tool.errors;
  server.join();
}

TEST(StatusToolTest, SaysThatNoDaemonAnswers) {
  longest_busy = std::chrono::seconds(1);
  std::optional<StatusDaemon> daemon(std::in_place);
  for (const char* const it : {"is stopped", "has gone"}) {
    const ToolResult tool = run_tool({"-v"});
    EXPECT_EQ(1, tool.status) << it;
    char address[1024];
    vorel_qstat_connstr(nullptr, nullptr, address);
    EXPECT_EQ("error connecting to VORELD at [" + std::string(address) + "] clsccon 184\n", tool.errors)
        << it;
    daemon.reset();
  }
}

TEST(StatusToolTest, HasAPortAlsoWhereDaemonsHaveNames) {
  ::setenv("QVX_VOREL_BASEPORT", "-1", 1);
  char address[1024];
  vorel_qstat_connstr(nullptr, nullptr, address);
  EXPECT_STREQ("(ADDRESS=(PROTOCOL=tcp)(HOST=127.0.0.1)(PORT=61001))", address);
}

TEST(StatusToolTest, HandsOverLinesWhole) {
  const std::string longest(3000, 'l');
  const std::string text = "a\n" + longest + "\nb";
  StatusDaemon daemon;
  std::thread server([&] {
    daemon.serve([&](vorel_qstatconctx& exchange, const std::string&) {
      exchange.used = sizeof(vorel_qstatmsg);  // the header comes last
      vorel_qstat_addToMsg(&exchange, 0, text.c_str(), uint32_t(text.size()));
      send_reply(exchange, 7, [](vorel_qstatmsg&) {});
    });
  });
  std::vector<std::string> lines;
  const auto collect = [](void* argument, uint32_t, const char* line, uint32_t length) {
    static_cast<std::vector<std::string>*>(argument)->emplace_back(line, length);
    return uint8_t(length);  // as printf does
  };
  vorel_qstatctx query = {};
  EXPECT_EQ(7u, vorel_qstat(&query, 0, nullptr, collect, &lines));
  server.join();
  EXPECT_EQ((std::vector<std::string>{"a\n", longest + "\n", "b"}), lines);
}

}  // namespace
}  // namespace qvx
