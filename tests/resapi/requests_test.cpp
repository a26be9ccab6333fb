#include <functional>
#include <span>

#include "platform/environment.h"
#include "qvx/clsvorel_request.h"
#include "qvx/clsvorel_status.h"
#include "reply_bytes.h"
#include "resapi/context.h"
#include "resapi/message.h"
#include "stand_in_daemon.h"
#include "support.h"

using namespace qvx::resapi_test;

namespace {

using List = clsvorel_splist*;
using Records = clsvorel_reslist*;

/// A context, a daemon that answers "nothing failed", and what the calls of the tables need.
struct Requests : testing::Test {
  Requests() { qvx::set_env("LC_ALL", "de_DE.UTF-8"); }
  ~Requests() override {
    for (List& list : lists) clsvorel_splist_destroy(&list);
    for (Records& list : record_lists) clsvorel_reslist_destroy(&list);
    for (clsvorel_env* environment : environments) clsvorel_env_delete(environment);
  }

  List names(const Texts& names) {
    List list = nullptr;
    clsvorel_splist_create(context, &list);
    for (const std::string& name : names) clsvorel_splist_append(list, name.c_str(), nullptr);
    return lists.emplace_back(list);
  }
  List filter(const char* value = "1") {
    List list = nullptr;
    clsvorel_compfilter_create(context, "A", 1, value, &list);
    return lists.emplace_back(list);
  }
  clsvorel_env* environment() {
    clsvorel_env* made = nullptr;
    clsvorel_env_create(context, &made);
    clsvorel_env_set(made, "A", "1");
    return environments.emplace_back(made);
  }
  Records fresh() {
    Records list = nullptr;
    clsvorel_reslist_create(context, &list);
    return record_lists.emplace_back(list);
  }
  Records used() {
    const Records list = fresh();
    clsvorel_reslist_set_seqnumber(list, 1);
    return list;
  }
  /// Records with one attribute each, unless the name begins with '-'.
  Records records(const Texts& names, uint32_t (*create)(clsvorel_ctx*, const char*, clsvorel_res**)) {
    const Records list = fresh();
    for (const std::string& name : names) {
      clsvorel_res* record = nullptr;
      EXPECT_EQ(0u, create(context, name.c_str(), &record));
      if (!name.starts_with('-')) clsvorel_res_set_attr(record, ("OF_" + name).c_str(), "1");
      clsvorel_reslist_append(list, record);
    }
    return list;
  }

  struct Row {
    const char* what;
    std::function<uint32_t()> call;
    uint32_t result;
    Texts request =
        {};  // the command and its attributes, without those that every request has; or nothing sent
  };

  void run(const std::vector<Row>& rows, const Texts& common) {
    for (const Row& row : rows) {
      EXPECT_EQ(row.result, row.call()) << row.what;
      if (row.request.empty()) {
        EXPECT_FALSE(daemon.has_request()) << row.what;
        continue;
      }
      Texts expected = row.request;
      expected.insert(expected.end(), common.begin(), common.end());
      EXPECT_EQ(expected, contents_of_message(daemon.take_request())) << row.what;
    }
  }

  StandInDaemon daemon{{message("REPLY", {})}};
  TestContext context;
  std::vector<List> lists;
  std::vector<Records> record_lists;
  std::vector<clsvorel_env*> environments;
};

Texts common_attributes() {
  return {"LOCALE=de_DE.UTF-8", "CLIENT=", "CLIENT_NAME=test_resapi",
          "CLIENT_PID=" + std::to_string(getpid()), "API_HDR_VER=2"};
}

const std::string kGroup = "CLIENT_PRIMARY_GROUP=";

TEST_F(Requests, StatusQueries) {
  const Texts entity = {"ENTITY_TAG_TAG=1", "ENTITY_TAG=ENTITY_RES", "ATTR_LIST_TAG=1"};
  const auto stat2 = [&](List names, uint32_t kind, List filter, const char* host, List attributes,
                         uint32_t flags) {
    return [=, this] { return clsvorel_stat2(names, kind, filter, host, attributes, flags, fresh()); };
  };
  const auto with = [](Texts first, const Texts& last) {
    first.insert(first.end(), last.begin(), last.end());
    return first;
  };
  run(
      {
          {"everything", stat2(nullptr, 1, nullptr, nullptr, nullptr, 0), 0, with({"UI_STAT"}, entity)},
          {"names, host and attributes",
           stat2(names({"r1", "r2"}), 1, nullptr, "h1", names({"STATE", "NAME"}), 0x21), 0,
           with(with({"UI_STAT", "HOST_TAG=1", "HOST=h1", "RESOURCE=r1|r2", "STAT_RESINST_TAG=1",
                      "NO_WAIT_TAG=1"},
                     entity),
                {"ATTR_LIST=STATE|NAME"})},
          {"filter", stat2(nullptr, 1, filter(), nullptr, nullptr, 0xA), 0,
           with({"UI_STAT", "STAT_RELSERVERS_TAG=1", "STAT_UPGRADE_TAG=1", "FILTER_TAG=1",
                 "FILTER=(|A|==|1|)"},
                entity)},
          {"a name and an empty one", stat2(names({"", "r1"}), 1, nullptr, nullptr, nullptr, 0), 0,
           with({"UI_STAT", "RESOURCE=r1"}, entity)},
          {"an empty name", stat2(names({""}), 1, nullptr, nullptr, nullptr, 0), 0,
           with({"UI_STAT"}, entity)},
          {"too long a name", stat2(names({"", std::string(256, 'n')}), 1, nullptr, nullptr, nullptr, 0),
           227},
          {"an empty list of names", stat2(names({}), 1, nullptr, nullptr, nullptr, 0), 0,
           with({"UI_STAT"}, entity)},
          {"types",
           stat2(nullptr, 2, nullptr, nullptr, nullptr, 4),
           0,
           {"UI_STAT", "STAT_FULLTYPE_TAG=1", "ENTITY_TAG_TAG=1", "ENTITY_TAG=ENTITY_RESTYPE",
            "ATTR_LIST_TAG=1"}},
          {"instances",
           stat2(nullptr, 5, nullptr, nullptr, nullptr, 0x10),
           0,
           {"UI_STAT", "EVAL_TAG=1", "ENTITY_TAG_TAG=1", "ENTITY_TAG=ENTITY_RESINST", "ATTR_LIST_TAG=1"}},
          {"flag for types", stat2(nullptr, 1, nullptr, nullptr, nullptr, 4), 229},
          {"flag for instances", stat2(nullptr, 3, nullptr, nullptr, nullptr, 0x10), 229},
          {"instances and a filter", stat2(nullptr, 1, filter(), nullptr, nullptr, 1), 229},
          {"a filter for an empty value", stat2(nullptr, 1, filter(""), nullptr, nullptr, 0), 0,
           with({"UI_STAT", "FILTER_TAG=1", "FILTER=(|A|==|)"}, entity)},
          {"a filter with too long a value",
           stat2(nullptr, 1, filter(std::string(256, 'v').c_str()), nullptr, nullptr, 0), 227},
          {"kind 0", stat2(nullptr, 0, nullptr, nullptr, nullptr, 0), 188},
          {"kind 6", stat2(nullptr, 6, nullptr, nullptr, nullptr, 0), 188},
          {"host", stat2(nullptr, 1, nullptr, "a^b", nullptr, 0), 228},
          {"no results", [&] { return clsvorel_stat2(nullptr, 1, nullptr, nullptr, nullptr, 4, nullptr); },
           188},
          {"used results", [&] { return clsvorel_stat2(nullptr, 1, nullptr, nullptr, nullptr, 4, used()); },
           335},
          {"legacy form", [&] { return clsvorel_stat(nullptr, nullptr, 1, nullptr, fresh()); }, 0,
           with({"UI_STAT", "STAT_RESINST_TAG=1", "CAA_VOREL_LEGACY=true"}, entity)},
          {"legacy form with a flag for types",
           [&] { return clsvorel_stat(nullptr, nullptr, 4, nullptr, fresh()); }, 229},
          {"after the legacy form", stat2(nullptr, 1, nullptr, nullptr, nullptr, 0), 0,
           with({"UI_STAT", "CAA_VOREL_LEGACY=true"}, entity)},
      },
      common_attributes());
}

TEST_F(Requests, Registration) {
  const auto resources = [&](const Texts& names) { return records(names, clsvorel_res_create); };
  const auto types = [&](const Texts& names) { return records(names, clsvorel_type_create); };
  const auto pools = [&](const Texts& names) { return records(names, clsvorel_serverpool_create); };
  run(
      {
          {"resources",
           [&] {
             return clsvorel_register_resource2(resources({"r1", "r2"}), 0, nullptr, nullptr, fresh());
           },
           0,
           {"UI_REGISTER", "RESOURCE=r1|r2", "ATTR_LIST=OF_r1=1~|OF_r2=1~|", kGroup}},
          // Attributes belong to names by their place alone.
          {"first name refused",
           [&] {
             return clsvorel_register_resource(resources({"", "r2"}), 0, fresh());
           },
           0,
           {"UI_REGISTER", "RESOURCE=r2", "ATTR_LIST=OF_r2=1~|", kGroup}},
          {"all flags but ASYNC",
           [&] { return clsvorel_register_resource(types({"t1"}), 0xFFFFFFFE, fresh()); },
           0,
           {"UI_REGISTER", "RESOURCE=t1", "ATTR_LIST=OF_t1=1~|", kGroup, "UPDATE_TAG=1",
            "API_REGUPDATE_TAG=1", "PURGE_TAG=1", "QUEUE_TAG=1", "FORCE_TAG=1", "UPGRADE_TAG=1",
            "EVAL_ONLY_TAG=1", "NO_WAIT_TAG=1"}},
          {"type",
           [&] { return clsvorel_register_type(types({"t1"}), 0x11, nullptr, nullptr, fresh()); },
           0,
           {"UI_REGISTER_TYPE", "RESOURCE=t1", "ATTR_LIST=OF_t1=1~|", kGroup, "UPDATE_TAG=1",
            "API_REGUPDATE_TAG=1", "ASYNC_TAG=1"}},
          {"pool",
           [&] { return clsvorel_register_serverpool(pools({"p1"}), 0, nullptr, nullptr, fresh()); },
           0,
           {"UI_REGISTER_SERVERPOOL", "RESOURCE=p1", "ATTR_LIST=OF_p1=1~|", kGroup}},
          {"resource as type",
           [&] { return clsvorel_register_type(resources({"r1"}), 0, nullptr, nullptr, used()); }, 189},
          {"used results", [&] { return clsvorel_register_resource(resources({}), 0, used()); }, 335},
          {"nothing", [&] { return clsvorel_register_resource(resources({}), 0, fresh()); }, 227},
          {"no list", [&] { return clsvorel_register_resource(nullptr, 0, fresh()); }, 225},
          {"no usable name", [&] { return clsvorel_register_resource(resources({""}), 0, fresh()); }, 200},
          {"without attributes",
           [&] {
             return clsvorel_register_resource(resources({"r1", "-r2"}), 0, fresh());
           },
           188},

          {"removal",
           [&] {
             return clsvorel_unregister_resource(names({"r1", "r2"}), 0x8043, fresh());
           },
           0,
           {"UI_UNREGISTER", "RESOURCE=r1|r2", kGroup, "QUEUE_TAG=1", "ASYNC_TAG=1", "FORCE_TAG=1",
            "NO_WAIT_TAG=1"}},
          {"removal of a type",
           [&] { return clsvorel_unregister_type(names({"t1"}), 0, nullptr, nullptr, fresh()); },
           0,
           {"UI_UNREGISTER_TYPE", "RESOURCE=t1", kGroup}},
          {"removal of a pool",
           [&] { return clsvorel_unregister_serverpool(names({"p1"}), 0, nullptr, nullptr, fresh()); },
           0,
           {"UI_UNREGISTER_SERVERPOOL", "RESOURCE=p1", kGroup}},
          {"removal with an empty name",
           [&] {
             return clsvorel_unregister_resource(names({"r1", ""}), 0, fresh());
           },
           0,
           {"UI_UNREGISTER", "RESOURCE=r1", kGroup}},
          {"removal by filter", [&] { return clsvorel_unregister_resource(filter(), 0, fresh()); }, 227},
          {"removal of nothing", [&] { return clsvorel_unregister_resource(names({}), 0, fresh()); }, 227},
          {"removal without usable name",
           [&] { return clsvorel_unregister_resource(names({""}), 0, fresh()); }, 227},
          {"removal, used results", [&] { return clsvorel_unregister_resource(names({"r1"}), 0, used()); },
           335},
          {"removal without list", [&] { return clsvorel_unregister_resource(nullptr, 0, fresh()); }, 225},
      },
      common_attributes());
}

TEST_F(Requests, StartStopAndRelocateWithLists) {
  const auto start = [&](List names, const char* host, clsvorel_env* environment, uint32_t flags,
                         Records results) {
    return
        [=] { return clsvorel_start_resource2(names, host, environment, nullptr, nullptr, flags, results); };
  };
  const auto stop = [&](List names, uint32_t flags) {
    return [=, this] { return clsvorel_stop_resource2(names, nullptr, nullptr, nullptr, flags, fresh()); };
  };
  run(
      {
          {"start",
           start(names({"r1"}), "h1", environment(), 0, fresh()),
           0,
           {"UI_START", "RESOURCE=r1|A=1", kGroup, "HOST_TAG=1", "HOST=h1"}},
          {"start all",
           start(names({}), nullptr, nullptr, 0xFFFFFFFE, fresh()),
           0,
           {"UI_START", "ALL_TAG=1", kGroup, "FORCE_TAG=1", "QUEUE_TAG=1", "EVENT_TAG=1",
            "T_HA_PREPARE_TAG=1", "T_HA_FINISH_TAG=1", "NO_WAIT_TAG=1"}},
          {"start by filter",
           start(filter(), nullptr, nullptr, 1, fresh()),
           0,
           {"UI_START", "FILTER_TAG=1", "FILTER=(|A|==|1|)", kGroup, "ASYNC_TAG=1"}},
          {"start by a filter for an empty value",
           start(filter(""), nullptr, nullptr, 0, fresh()),
           0,
           {"UI_START", "FILTER_TAG=1", "FILTER=(|A|==|)", kGroup}},
          {"start by a filter that cannot be sent",
           start(filter(std::string(256, 'v').c_str()), nullptr, nullptr, 0, fresh()), 227},
          {"start with an empty name",
           start(names({"", "r1"}), nullptr, nullptr, 0, fresh()),
           0,
           {"UI_START", "RESOURCE=r1", kGroup}},
          {"start an empty name", start(names({""}), nullptr, nullptr, 0, fresh()), 227},
          {"start nothing", start(names({}), nullptr, nullptr, 0, fresh()), 227},
          {"start without list", start(nullptr, nullptr, nullptr, 0, fresh()), 200},
          {"start without results", start(names({"r1"}), nullptr, nullptr, 0, nullptr), 200},
          {"start, used results", start(names({}), nullptr, nullptr, 0, used()), 335},
          {"stop with an empty name", stop(names({"r1", ""}), 0), 0, {"UI_STOP", "RESOURCE=r1", kGroup}},
          {"stop, a name left out",
           stop(names({"r1", std::string(256, 'n')}), 0),
           227,
           {"UI_STOP", "RESOURCE=r1", kGroup}},
          {"stop all",
           stop(names({}), 0xFFFFFFFE),
           0,
           {"UI_STOP", "ALL_TAG=1", kGroup, "FORCE_TAG=1", "QUEUE_TAG=1", "EVENT_TAG=1", "T_HA_PREPARE_TAG=1",
            "T_HA_FINISH_TAG=1", "KEEP_D_TARGETS_TAG=1", "NO_WAIT_TAG=1"}},
          {"relocate",
           [&] {
             return clsvorel_relocate_resource2(names({"r1"}), "h2", nullptr, nullptr, nullptr, 0xFFFFFFFE,
                                                fresh());
           },
           0,
           {"UI_RELOCATE", "RESOURCE=r1", kGroup, "FORCE_TAG=1", "QUEUE_TAG=1", "NO_WAIT_TAG=1", "HOST_TAG=1",
            "HOST=h2"}},
          {"relocate servers",
           [&] {
             return clsvorel_relocate_server(names({"s1"}), "p2", nullptr, nullptr, nullptr, 0, fresh());
           },
           0,
           {"UI_RELOCATE_SERVER", "HOST=s1", kGroup, "POOL_TAG=1", "POOL=p2"}},
          {"relocate without list",
           [&] { return clsvorel_relocate_server(nullptr, "p2", nullptr, nullptr, nullptr, 0, fresh()); },
           200},
          {"upgrade", [&] { return clsvorel_start_upgrade(context); }, 0, {"UI_START_UPGRADE"}},
          {"upgrade without context", [&] { return clsvorel_start_upgrade(nullptr); }, 188},
          {"fence",
           [&] { return clsvorel_stop_all_abort(context, nullptr, nullptr, 2); },
           0,
           {"FENCESERVER", kGroup, "FORCE_TAG=1"}},
          {"fence without context", [&] { return clsvorel_stop_all_abort(nullptr, nullptr, nullptr, 0); },
           188},
      },
      common_attributes());
}

TEST_F(Requests, CheckFailPermissionsAndRemoteCommands) {
  clsvorelmsg* payload = nullptr;
  EXPECT_EQ(0u,
            clsvorel_stop_resource_internal(context, &payload, names({"r9"}), nullptr, nullptr, nullptr, 0));
  const auto permissions = [&](int32_t kind) {
    return [=, this] { return clsvorel_getperm(names({"r1"}), kind, "me", nullptr, used()); };
  };
  run(
      {
          {"check",
           [&] { return clsvorel_check_resource(filter(), 30, 0, used()); },
           0,
           {"UI_CHECK", "RESOURCE=(|A|==|1|)", "DELAY_SECS=30"}},
          {"check2",
           [&] { return clsvorel_check_resource2(filter(), "h1", 4'000'000'000, nullptr, 0x8000, fresh()); },
           0,
           {"UI_CHECK", "FILTER_TAG=1", "FILTER=(|A|==|1|)", "DELAY_SECS=4000000000", "HOST_TAG=1", "HOST=h1",
            "NO_WAIT_TAG=1"}},
          {"check2, one bad name",
           [&] {
             return clsvorel_check_resource2(names({"r1", ""}), nullptr, 0, nullptr, 0, fresh());
           },
           227},
          {"check2 without list",
           [&] { return clsvorel_check_resource2(nullptr, nullptr, 0, nullptr, 0, nullptr); }, 225},
          {"check2 without results",
           [&] { return clsvorel_check_resource2(names({}), nullptr, 0, nullptr, 0, nullptr); }, 200},
          {"fail",
           [&] { return clsvorel_fail_resource(names({"r1"}), 0, fresh()); },
           0,
           {"UI_FAIL", "RESOURCE=r1"}},
          {"fail, used results", [&] { return clsvorel_fail_resource(names({"r1"}), 0, used()); }, 335},
          {"user's permissions",
           permissions(1),
           0,
           {"UI_GETPERM", "RESOURCE=r1", kGroup, "USER_TAG=1", "USER=me"}},
          {"group's permissions",
           permissions(2),
           0,
           {"UI_GETPERM", "RESOURCE=r1", kGroup, "GROUP_TAG=1", "GROUP=me"}},
          {"nobody's permissions", permissions(3), 0, {"UI_GETPERM", "RESOURCE=r1", kGroup}},
          {"remote command without usable node",
           [&] { return clsvorel_remote_exec(context, names({""}), 0, payload, nullptr, fresh(), "5"); },
           227},
          {"remote command",
           [&] {
             return clsvorel_remote_exec(context, names({"n1", ""}), 0, payload, nullptr, used(), "5");
           },
           0,
           {"UI_RUVOD_CMD", "NODE_LIST=n1", "TIMEOUT=5", "CMD_PAYLOAD=container", "UI_STOP", "RESOURCE=r9",
            kGroup}},
          {"remote command without results",
           [&] { return clsvorel_remote_exec(context, names({"n1"}), 0, nullptr, nullptr, nullptr, "5"); },
           200},
      },
      common_attributes());
}

TEST_F(Requests, StartAndStopWithArrays) {
  const std::string host257(257, 'h'), host258(258, 'h');
  const char* const one[] = {"r1"};
  const char* const two[] = {"", "r1"};
  const char* const smuggled[] = {"r1\1r2"};
  const auto start = [&](std::span<const char* const> names, const char* host, clsvorel_env* environment,
                         uint32_t flags) {
    return [=, this] {
      context.texts.clear();
      return clsvorel_start_resource(context, names.data(), int32_t(names.size()), host, environment,
                                     TestContext::keep, &context.texts, flags);
    };
  };
  const auto everything = [&](auto function, uint32_t flags) {
    return [=, this] { return function(context, 0, TestContext::keep, &context.texts, flags); };
  };
  run(
      {
          {"start",
           start(one, host257.c_str(), environment(), 0x123),
           0,
           {"UI_START", "RESOURCE=r1|A=1", "HOST=" + host257, kGroup, "FORCE_TAG=1", "ASYNC_TAG=1",
            "EVENT_TAG=1"}},
          {"start with an empty name",
           start(two, nullptr, nullptr, 0),
           0,
           {"UI_START", "RESOURCE=r1", kGroup}},
          {"start nothing", start({}, nullptr, nullptr, 0), 227},
          {"start, two names in one", start(smuggled, nullptr, nullptr, 0), 227},
          {"start, long host", start(one, host258.c_str(), nullptr, 0), 228},
          {"start, no host and a bad name", start(two, "", nullptr, 0), 200},
          {"stop",
           [&] { return clsvorel_stop_resource(context, one, 1, nullptr, nullptr, nullptr, 2); },
           0,
           {"UI_STOP", "RESOURCE=r1", kGroup, "FORCE_TAG=1"}},
          {"start all", everything(clsvorel_start_all, 0), 0, {"UI_START", "ALL_TAG=1", kGroup}},
          {"stop all", everything(clsvorel_stop_all, 1), 0, {"UI_STOP", "ALL_TAG=1", kGroup, "ASYNC_TAG=1"}},
          {"stop all by force", everything(clsvorel_stop_all, 3), 200},
          {"without context",
           [&] { return clsvorel_stop_resource(nullptr, one, 1, nullptr, nullptr, nullptr, 2); }, 188},
      },
      {"LOCALE=de_DE.UTF-8", "STDOUT=", "STDERR=", "CLIENT="});
  EXPECT_EQ("VOREL-0229: These options cannot be combined: ALL + FORCE", context.texts.back());
}

TEST_F(Requests, WithoutTheCallersGroup) {
  qvx::resapi::find(context)->system = {};
  const char* const names_of_one[] = {"r1"};
  run(
      {
          {"start",
           [&] {
             return clsvorel_start_resource2(names({"r1"}), nullptr, nullptr, nullptr, nullptr, 0, fresh());
           },
           254},
          {"start from an array",
           [&] {
             return clsvorel_start_resource(context, names_of_one, 1, nullptr, nullptr, TestContext::keep,
                                            &context.texts, 0);
           },
           254},
          {"permissions",
           [&] { return clsvorel_getperm(names({"r1"}), 0, nullptr, nullptr, fresh()); },
           0,
           {"UI_GETPERM", "RESOURCE=r1"}},
      },
      {"LOCALE=de_DE.UTF-8", "CLIENT=", "CLIENT_NAME=test_resapi", "CLIENT_PID=Unknown PID",
       "API_HDR_VER=2"});
  ASSERT_EQ(1u, context.texts.size());
  EXPECT_TRUE(context.texts[0].starts_with("VOREL-0254: "));
}

TEST_F(Requests, StartAndStopAreBuiltForTheCaller) {
  const auto build = [&](List names, uint32_t flags, clsvorelmsg** request) {
    return clsvorel_stop_resource_internal(context, request, names, nullptr, nullptr, nullptr, flags);
  };
  clsvorelmsg* request = nullptr;
  EXPECT_EQ(0u, build(nullptr, CLSVOREL_ALL, &request)) << "names are not looked at";
  ASSERT_NE(nullptr, request);
  EXPECT_TRUE(request->has_tag("ALL"));
  EXPECT_EQ(0u, clsvorelmsgFreeMessage(request));
  EXPECT_EQ(225u, build(nullptr, 0, &request));
  EXPECT_EQ(nullptr, request);
  EXPECT_EQ(227u, build(names({"r1", std::string(256, 'n')}), 0, &request));
  EXPECT_EQ(nullptr, request);
  EXPECT_EQ(0u, build(names({"r1", ""}), 0, &request));
  ASSERT_NE(nullptr, request);
  EXPECT_EQ("r1", *request->text("RESOURCE"));
  EXPECT_EQ(0u, clsvorelmsgFreeMessage(request));
}

TEST_F(Requests, RegistrationIsBuiltForTheCaller) {
  clsvorelmsg* request = nullptr;
  uint32_t status = 9;
  const auto build = [&](const Texts& names) {
    return clsvorel_register_internal(context, &request, records(names, clsvorel_res_create),
                                      "A_COMMAND_OF_ANY_LENGTH_AT_ALL", &status, nullptr, nullptr, 0);
  };
  EXPECT_EQ(0u, build({"r1"}));
  EXPECT_EQ(0u, status);
  EXPECT_EQ(0u, clsvorelmsgFreeMessage(request));
  EXPECT_EQ(200u, build({""}));
  EXPECT_EQ(227u, status);
  EXPECT_EQ(nullptr, request);
}

}  // namespace
