#include <gtest/gtest.h>

#include <memory>

#include "platform/key_store.h"
#include "qvx/clsvorel_request.h"
#include "qvx/clsvorel_status.h"
#include "qvx/clsvorel_type.h"
#include "qvx/vorel_qstat.h"
#include "reply_bytes.h"
#include "stand_in_daemon.h"
#include "support/short_of_memory.h"

using namespace qvx;
using namespace qvx::resapi_test;

namespace {

int ignore(void*, const char*, size_t) { return 0; }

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

TEST(NoMemory, StatusRequest) {
  run_short_of_memory([] {
    std::unique_ptr<StandInDaemon> daemon;
    {
      const EnoughMemory for_the_daemon;
      daemon = std::make_unique<StandInDaemon>(std::vector{message("REPLY", {})});
    }
    clsvorel_ctx context = {};
    clsvorel_reslist* results = nullptr;
    if (worked(clsvorel_init_api(&context, 0, nullptr, ignore, nullptr, 0), CLSVOREL_FAILED)) {
      if (worked(clsvorel_reslist_create(&context, &results), 2)) {
        const uint32_t code =
            clsvorel_stat2(nullptr, CLSVOREL_RESOURCE, nullptr, nullptr, nullptr, 0, results);
        worked(code, code == 184 ? 184 : 226);
        clsvorel_reslist_destroy(&results);
      }
      clsvorel_term(&context);
    }
    const EnoughMemory for_the_daemon;
    daemon.reset();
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
    const auto count = [](void* length, uint32_t error, const char*, uint32_t more) -> uint8_t {
      if (!error) *static_cast<uint32_t*>(length) += more;
      return 0;
    };
    const char* const arguments[] = {"vorel_stat", "a_resource_with_a_long_name"};
    uint32_t length = 0;
    vorel_qstat_init(&query, registry);
    if (worked(vorel_qstat_pegra(&query, 2, arguments, count, &length), 1)) {
      EXPECT_EQ(length, 87u);
    }
    vorel_qstat_term(&query);
  });
  qvx_registry_close(registry);
}

}  // namespace
