#include <gtest/gtest.h>

#include <atomic>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <thread>

#include "platform/environment.h"
#include "platform/registry/key_store.h"
#include "qvx/clsc_select.h"
#include "qvx/clsc_server.h"
#include "qvx/clsvorel_request.h"
#include "qvx/clsvorel_status.h"
#include "qvx/clsvorel_type.h"
#include "qvx/vorel_qstat.h"
#include "qvx/vorel_qstat_client.h"
#include "reply_bytes.h"
#include "resapi/message.h"
#include "stand_in_daemon.h"
#include "support/short_of_memory.h"

using namespace qvx;
using namespace qvx::resapi_test;

namespace {

int ignore(void*, const char*, size_t) { return 0; }

uint8_t count_text(void* length, uint32_t error, const char*, uint32_t more) {
  if (!error) *static_cast<uint32_t*>(length) += more;
  return 0;
}

TEST(NoMemory, ListsAndFilters) {
  run_short_of_memory([] {
    clsvorel_ctx context = {};
    if (!worked(clsvorel_init_api(&context, 0, nullptr, ignore, nullptr, 0), CLSVOREL_FAILED)) return;
    clsvorel_splist *list = nullptr, *filter = nullptr, *both = nullptr;
    const char* value = nullptr;
    if (worked(clsvorel_splist_create_and_set(&context, "A_NAME_OF_SOME_LENGTH", "a value of some length",
                                              &list),
               2) &&
        worked(clsvorel_splist_append(list, "ANOTHER_NAME_OF_SOME_LENGTH", "1"), 2) &&
        worked(clsvorel_splist_replace(list, "ANOTHER_NAME_OF_SOME_LENGTH", "a longer value than before"),
               2)) {
      EXPECT_EQ(clsvorel_splist_find(list, "ANOTHER_NAME_OF_SOME_LENGTH", &value), 0u);
      EXPECT_STREQ(value, "a longer value than before");
    }
    if (worked(clsvorel_compfilter_create(&context, "A_NAME_OF_SOME_LENGTH", 1, "a value of some length",
                                          &filter),
               2)) {
      uint32_t one = 0, two = 0;
      clsvorel_splist_count(filter, &one);
      if (worked(clsvorel_exprfilter_create(filter, 1, filter, &both), 2)) {
        clsvorel_splist_count(both, &two);
        EXPECT_EQ(two, 2 * one + 3);
      }
    }
    for (auto* one : {&list, &filter, &both}) clsvorel_splist_destroy(one);
    clsvorel_env* environment = nullptr;
    if (worked(clsvorel_env_create(&context, &environment), CLSVOREL_FAILED)) {
      worked(clsvorel_env_set(environment, "A_NAME_OF_SOME_LENGTH", "a value of some length"), 105);
      clsvorel_env_delete(environment);
    }
    clsvorel_term(&context);
  });
}

TEST(NoMemory, Entities) {
  run_short_of_memory([] {
    clsvorel_ctx context = {};
    if (!worked(clsvorel_init_api(&context, 0, nullptr, ignore, nullptr, 0), CLSVOREL_FAILED)) return;
    clsvorel_reslist* list = nullptr;
    clsvorel_res *record = nullptr, *found = nullptr;
    char* identifier = nullptr;
    if (worked(clsvorel_reslist_create(&context, &list), 2) &&
        worked(clsvorel_type_create(&context, "a.type.with.a.long.name", &record), 2)) {
      worked(clsvorel_res_set_attr(record, "A_NAME_OF_SOME_LENGTH", "a value of some length"), 2);
      worked(clsvorel_res_set_op_status(record, 7, "a text of some length"), 2);
      worked(clsvorel_type_set_attr(record, "ANOTHER_NAME", CLSVOREL_STRING, "a value of some length", 0), 2);
      if (worked(clsvorel_reslist_append(list, record), 2)) {
        EXPECT_EQ(clsvorel_reslist_find(list, "a.type.with.a.long.name", &found), 0u);
        EXPECT_EQ(found, record);
      } else {
        clsvorel_type_destroy(&record);
      }
    }
    clsvorel_reslist_destroy(&list);
    worked(clsvorel_entity_id_create(&context, "a.type.with.a.long.name", CLSVOREL_TYPE, &identifier), 2);
    clsvorel_entity_id_destroy(&context, &identifier);
    clsvorel_splist* names = clsvorel_get_fixed_attrlist(&context, 2);
    worked(names == nullptr, 1);
    clsvorel_splist_destroy(&names);
    clsvorel_term(&context);
  });
}

std::string pairs_of(const clsvorel_res* record) {
  clsvorel_splist* list = nullptr;
  clsvorel_sp* pair = nullptr;
  std::string text;
  clsvorel_res_get_attr_list(record, &list);
  for (uint32_t code = clsvorel_splist_first(list, &pair); code == 0;
       code = clsvorel_splist_next(list, &pair)) {
    const char *name = nullptr, *value = nullptr;
    clsvorel_sp_get(pair, &name, &value);
    text.append(name).append("=").append(value).append(" ");
  }
  return text;
}

TEST(NoMemory, ATypeKeepsItsDeclarationUntilItHasAnother) {
  run_short_of_memory([] {
    clsvorel_ctx context = {};
    clsvorel_res* type = nullptr;
    std::string others;
    {
      const EnoughMemory for_the_first_one;
      clsvorel_init_api(&context, 0, nullptr, ignore, nullptr, 0);
      clsvorel_type_create(&context, "a.type", &type);
      clsvorel_type_set_attr(type, "PORT", CLSVOREL_INT, "10", 0);
      while (others.size() < 11 * 4) {  // the list gets an index meanwhile
        const std::string name(1, char('a' + others.size() / 4));
        clsvorel_res_set_attr(type, name.c_str(), "1");
        others += name + "=1 ";
      }
    }
    const char* const value = "a value of some length";
    const bool is_new = worked(clsvorel_type_set_attr(type, "PORT", CLSVOREL_STRING, value, 0), 2);
    const EnoughMemory for_the_check;
    EXPECT_EQ(pairs_of(type), is_new ? others + "PORT=a value of some length PORT=_STRING PORT=_NOFLAGS "
                                     : "PORT=10 PORT=_INT PORT=_NOFLAGS " + others);
    EXPECT_EQ(clsvorel_type_set_attr(type, "PORT", CLSVOREL_INT, "9", 0), 0u);
    EXPECT_EQ(pairs_of(type), others + "PORT=9 PORT=_INT PORT=_NOFLAGS ");
    clsvorel_type_destroy(&type);
    clsvorel_term(&context);
  });
}

TEST(NoMemory, StatusRequest) {
  run_short_of_memory([] {
    std::unique_ptr<StandInDaemon> daemon;
    {
      const EnoughMemory for_the_daemon;
      daemon = std::make_unique<StandInDaemon>(std::vector{message(
          "REPLY", {nested("a_resource_with_a_long_name", {attribute("STATE", "00000000000000000000")}),
                    nested("ERROR", {attribute("another_resource_with_a_long_name", "0")})})});
    }
    clsvorel_ctx context = {};
    clsvorel_reslist* results = nullptr;
    if (worked(clsvorel_init_api(&context, 0, nullptr, ignore, nullptr, 0), CLSVOREL_FAILED)) {
      if (worked(clsvorel_reslist_create(&context, &results), 2)) {
        const uint32_t code =
            clsvorel_stat2(nullptr, CLSVOREL_RESOURCE, nullptr, nullptr, nullptr, 0, results);
        if (worked(code, code == 184 ? 184 : 226)) {
          clsvorel_res* record = nullptr;
          const char* state = "";
          uint32_t count = 0;
          clsvorel_reslist_count(results, &count);
          EXPECT_EQ(count, 2u);
          clsvorel_reslist_find(results, "a_resource_with_a_long_name", &record);
          clsvorel_res_get_attr(record, "STATE", &state);
          EXPECT_STREQ(state, "00000000000000000000");
        }
        clsvorel_reslist_destroy(&results);
      }
      clsvorel_splist* names = nullptr;
      if (worked(clsvorel_splist_create_and_set(&context, "a_resource_with_a_long_name", nullptr, &names),
                 2) &&
          worked(clsvorel_reslist_create(&context, &results), 2)) {
        const uint32_t code =
            clsvorel_start_resource2(names, "a_host", nullptr, nullptr, nullptr, 0, results);
        worked(code, code == 184 || code == 200 ? code : 226);
      }
      clsvorel_splist_destroy(&names);
      clsvorel_reslist_destroy(&results);
      clsvorel_term(&context);
    }
    const EnoughMemory for_the_daemon;
    daemon.reset();
  });
}

TEST(NoMemory, RefusedPayloadStaysWhole) {
  set_env("QVX_VOREL_BASEPORT", "1");  // nobody is there
  run_short_of_memory([] {
    clsvorel_ctx context = {};
    clsvorel_splist* nodes = nullptr;
    clsvorel_reslist* results = nullptr;
    if (!worked(clsvorel_init_api(&context, 0, nullptr, ignore, nullptr, 0), CLSVOREL_FAILED)) return;
    if (worked(clsvorel_splist_create_and_set(&context, "node1", nullptr, &nodes), 2) &&
        worked(clsvorel_reslist_create(&context, &results), 2)) {
      clsvorelmsg* payload = nullptr;
      {
        const EnoughMemory for_the_payload;
        payload = new clsvorelmsg{"COMMAND", {{"A", "1"}}};
      }
      const uint32_t code = clsvorel_remote_exec(&context, nodes, 0, payload, nullptr, results, "5");
      if (code == CLSVOREL_OUT_OF_MEMORY) {
        EXPECT_EQ(payload->attributes.size(), 1u);
        clsvorelmsgFreeMessage(payload);
      }
      if (code != CLSVOREL_UNREACHABLE) worked(code, code == CLSVOREL_FAILED ? CLSVOREL_FAILED : 226);
    }
    clsvorel_splist_destroy(&nodes);
    clsvorel_reslist_destroy(&results);
    clsvorel_term(&context);
  });
}

TEST(NoMemory, StatusQuery) {
  const KeyStore store(3);
  store.set("VOREL.CUR.a_resource_with_a_long_name.IS_UNREGISTERING", KeyValue::text("0"));
  store.set("VOREL.CUR.a_resource_with_a_long_name.TARGET", KeyValue::text(":ONLINE,"));
  store.set("VOREL.CUR.a_resource_with_a_long_name.STATE", KeyValue::text("node2:ONLINE,"));
  qvx_registry* registry = nullptr;
  ASSERT_EQ(qvx_registry_open(2, &registry, nullptr, 0), 0u);
  run_short_of_memory([=] {
    vorel_qstatctx query;
    const char* const arguments[] = {"vorel_stat", "a_resource_with_a_long_name"};
    uint32_t length = 0;
    vorel_qstat_init(&query, registry);
    if (worked(vorel_qstat_pegra(&query, 2, arguments, count_text, &length), 1)) {
      EXPECT_EQ(length, 87u);
    }
    vorel_qstat_term(&query);
  });
  qvx_registry_close(registry);
}

TEST(NoMemory, StatusReply) {
  run_short_of_memory([] {
    vorel_qstatctx query;
    vorel_qstat_init(&query, nullptr);
    vorel_qstatconctx exchange = {};
    exchange.query = &query;
    const vorel_qstatmsg header = {};
    std::string text;
    {
      const EnoughMemory always;
      vorel_qstat_addToMsg(&exchange, 0, reinterpret_cast<const char*>(&header), sizeof header);
      text.assign(100'000, 'x');
    }
    const bool is_whole = worked(vorel_qstat_addToMsg(&exchange, 0, text.data(), uint32_t(text.size())), 1);
    vorel_qstat_sendreq(&exchange);
    EXPECT_EQ(is_whole ? 0u : 1u, reinterpret_cast<vorel_qstatmsg*>(exchange.message)->status);
    std::free(exchange.message);
  });
}

/// Answers each request with its own text.
void answer_status_tools(clsccon* listener, const std::atomic<bool>& is_over) {
  const EnoughMemory always;
  vorel_qstatctx query;
  vorel_qstat_init(&query, nullptr);
  while (!is_over) {
    vorel_qstatconctx exchange = {};
    exchange.query = &query;
    if (clscanswer(listener, nullptr, &exchange.connection, nullptr, nullptr, nullptr, 0, 0,
                   CLSC_ANSWER_BLOCK) != CLSC_DONE) {
      continue;
    }
    vorel_qstatmsg header;
    void* message = nullptr;
    if (vorel_qstat_getmsg(&exchange, &header, VOREL_QSTAT_REQUEST, 0, &message) == 0) {
      static_cast<vorel_qstatmsg*>(message)->frame.type = VOREL_QSTAT_REPLY;
      clscsend(exchange.connection, message, header.frame.length);
    }
    std::free(message);
    clscdisc(exchange.connection);
  }
}

TEST(NoMemory, StatusTool) {
  run_short_of_memory([] {
    clscctx* context = nullptr;
    clscugblm* block = nullptr;
    std::atomic<bool> is_over = false;
    std::thread daemon;
    {
      const EnoughMemory for_the_daemon;
      clsccon* listener = nullptr;
      char address[256] = "";
      clscinit(nullptr, nullptr, &context, 1);
      clscugblmini(context, &block, 0);
      clsclisten(block, "(ADDRESS=(PROTOCOL=tcp)(HOST=127.0.0.1)(PORT=0))", nullptr, &listener, 0);
      clscgetaddr(listener, address, sizeof address, 0);
      set_env("QVX_VOREL_BASEPORT", std::to_string(std::atoi(std::strstr(address, "PORT=") + 5) - 1).c_str());
      daemon = std::thread([listener, &is_over] { answer_status_tools(listener, is_over); });
    }
    vorel_qstatctx query;
    const char* const arguments[] = {"vorel_stat", "a_resource_with_a_long_name"};
    uint32_t length = 0;
    vorel_qstat_init(&query, nullptr);
    if (worked(vorel_qstat(&query, 2, arguments, count_text, &length), 1)) {
      EXPECT_EQ(length, sizeof(uint32_t) + sizeof "vorel_stat" + sizeof "a_resource_with_a_long_name");
    }
    vorel_qstat_term(&query);
    is_over = true;
    clscpost(block);
    daemon.join();
    clscterm(context);
  });
}

}  // namespace
