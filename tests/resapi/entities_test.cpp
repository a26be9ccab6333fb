#include "platform/environment.h"
#include "platform/registry/key_store.h"
#include "support.h"
#include "support/temp_dir.h"

using namespace qvx::resapi_test;

namespace {

struct Entities : testing::Test {
  Entities() { clsvorel_reslist_create(context, &list); }
  ~Entities() override { clsvorel_reslist_destroy(&list); }

  clsvorel_res* add(const char* name) {
    clsvorel_res* record = nullptr;
    EXPECT_EQ(0u, clsvorel_res_create(context, name, &record));
    EXPECT_EQ(0u, clsvorel_reslist_append(list, record));
    return record;
  }

  TestContext context;
  clsvorel_reslist* list = nullptr;
};

TEST_F(Entities, ListHoldsOneRecordOfAName) {
  add("db1");
  add("db2");
  clsvorel_res* twin = nullptr;
  ASSERT_EQ(0u, clsvorel_type_create(context, "db1", &twin));
  EXPECT_EQ(10u, clsvorel_reslist_append(list, twin));
  EXPECT_EQ(0u, clsvorel_reslist_delete_res(list, "db1"));
  EXPECT_EQ(9u, clsvorel_reslist_delete_res(list, "db1"));
  EXPECT_EQ(0u, clsvorel_reslist_append(list, twin));

  clsvorel_res* record = nullptr;
  const char* name = nullptr;
  EXPECT_EQ(0u, clsvorel_reslist_first(list, &record));
  clsvorel_res_get_name(record, &name);
  EXPECT_STREQ("db2", name);
  EXPECT_EQ(0u, clsvorel_reslist_next(list, &record));
  EXPECT_EQ(twin, record);
  EXPECT_EQ(6u, clsvorel_reslist_next(list, &record));
}

TEST_F(Entities, ListWithASequenceNumberIsNotFresh) {
  EXPECT_EQ(0u, clsvorel_reslist_isempty(list));
  clsvorel_reslist_set_seqnumber(list, 5);
  EXPECT_EQ(1u, clsvorel_reslist_isempty(list));
  clsvorel_reslist_set_seqnumber(list, 0);
  add("db1");
  EXPECT_EQ(1u, clsvorel_reslist_isempty(list));
  EXPECT_EQ(0u, clsvorel_reslist_isempty(nullptr));
}

TEST_F(Entities, RecordKeepsAttributesAndStatus) {
  clsvorel_res* const record = add("my res#1");
  EXPECT_EQ(0u, clsvorel_res_set_attr(record, "A", "1"));
  EXPECT_EQ(4u, clsvorel_res_set_attr(record, "A", nullptr));
  EXPECT_EQ(15u, clsvorel_res_set_attr(record, std::string(255, 'a').c_str(), "1"));
  const char* text = nullptr;
  EXPECT_EQ(0u, clsvorel_res_get_attr(record, "A", &text));
  EXPECT_STREQ("1", text);
  EXPECT_EQ(5u, clsvorel_res_get_attr(record, "B", &text));

  uint32_t code = 1;
  EXPECT_EQ(8u, clsvorel_res_get_op_status(record, &code, &text));
  EXPECT_EQ(1u, code);
  clsvorel_res_set_op_status(record, 0, nullptr);
  EXPECT_EQ(0u, clsvorel_res_get_op_status(record, &code, &text));
  EXPECT_EQ(0u, code);
  EXPECT_STREQ("Success", text);
}

TEST_F(Entities, NothingHasTwoOwners) {
  clsvorel_res* record = add("db1");
  clsvorel_res* const other = add("db2");
  clsvorel_reslist* second = nullptr;
  clsvorel_splist *attributes = nullptr, *nodes = nullptr;
  clsvorel_reslist_create(context, &second);
  EXPECT_EQ(4u, clsvorel_reslist_append(second, record));

  clsvorel_res_get_attr_list(record, &attributes);
  clsvorel_res_get_node_list(record, &nodes);
  EXPECT_EQ(0u, clsvorel_res_set_attr_list(record, attributes));
  EXPECT_EQ(4u, clsvorel_res_set_attr_list(other, attributes));
  EXPECT_EQ(4u, clsvorel_res_set_attr_list(other, nodes));
  EXPECT_EQ(0u, clsvorel_splist_destroy(&attributes));
  EXPECT_EQ(0u, clsvorel_res_set_attr(record, "A", "1"));

  EXPECT_EQ(0u, clsvorel_res_set_reslist(record, second));
  EXPECT_EQ(4u, clsvorel_res_set_reslist(other, second));
  EXPECT_EQ(0u, clsvorel_res_set_reslist(record, nullptr));
  EXPECT_EQ(0u, clsvorel_reslist_destroy(&second));

  EXPECT_EQ(0u, clsvorel_res_destroy(&record));
  uint32_t count = 0;
  clsvorel_reslist_count(list, &count);
  EXPECT_EQ(1u, count);
}

TEST_F(Entities, NamesAndIdentifiers) {
  struct {
    std::string name;
    bool valid;
  } names[] = {{"db1", true},
               {"", true},
               {".hidden", false},
               {"a/b", false},
               {"\xc3\xa9", false},
               {"a.b", true},
               {std::string(254, 'a'), true},
               {std::string(255, 'a'), false}};
  for (const auto& [name, valid] : names) {
    clsvorel_res* record = nullptr;
    char* identifier = nullptr;
    EXPECT_EQ(valid ? 0u : 13u, clsvorel_res_create(context, name.c_str(), &record)) << name;
    EXPECT_EQ(valid ? 0u : 12u, clsvorel_entity_id_create(context, name.c_str(), 3, &identifier)) << name;
    EXPECT_EQ(valid ? "SERVERPOOL: " + name : "", identifier ? identifier : "");
    clsvorel_res_destroy(&record);
    clsvorel_entity_id_destroy(context, &identifier);
  }

  struct {
    const char* identifier;
    uint32_t kind;
  } identifiers[] = {{"db1", 1},        {"db1 1 1", 5},     {"RT: app", 2},   {"SERVERPOOL: pool1", 3},
                     {"SVR: node1", 4}, {"RT: my type", 5}, {"two words", 99}};
  for (const auto& [identifier, kind] : identifiers) {
    uint32_t found = 99;
    EXPECT_EQ(0u, clsvorel_get_entity_type(identifier, &found));
    EXPECT_EQ(kind, found) << identifier;
  }
}

TEST_F(Entities, InstanceIdentifierSplits) {
  char words[3][4] = {};
  uint64_t size = 2;
  EXPECT_EQ(17u, clsvorel_get_resource_instance_details("db1 1 2", words[0], words[1], words[2], &size));
  EXPECT_EQ(4u, size);
  EXPECT_EQ(0u, clsvorel_get_resource_instance_details(" db1  1 2 3", words[0], nullptr, words[2], &size));
  EXPECT_STREQ("db1", words[0]);
  EXPECT_STREQ("2", words[2]);
  EXPECT_EQ(12u, clsvorel_get_resource_instance_details("db1 1", words[0], words[1], words[2], &size));
  EXPECT_EQ(4u, clsvorel_get_resource_instance_details("db1 1 2", nullptr, nullptr, nullptr, &size));
}

struct Types : Entities {
  Types() { clsvorel_type_create(context, "app", &type); }
  ~Types() override { clsvorel_type_destroy(&type); }

  Texts attributes() {
    clsvorel_splist* attributes = nullptr;
    clsvorel_res_get_attr_list(type, &attributes);
    return contents(attributes);
  }

  clsvorel_res* type = nullptr;
};

TEST_F(Types, DeclarationReplacesTheEarlierOneOrChangesNothing) {
  const Texts with_default = {"PORT=10", "PORT=_INT", "PORT=_READONLY "};
  EXPECT_EQ(0u, clsvorel_type_set_attr(type, "PORT", 1, "x", 0));
  EXPECT_EQ(0u, clsvorel_type_set_attr(type, "PORT", 0, "10", 1));
  EXPECT_EQ(with_default, attributes());
  EXPECT_EQ(4u, clsvorel_type_set_attr(type, "PORT", 0, "1^0", 1));
  EXPECT_EQ(4u, clsvorel_type_set_attr(type, "PORT", 2, "1", 1));
  EXPECT_EQ(with_default, attributes());
  char value[4096];
  EXPECT_EQ(4u, clsvorel_type_get_attr(type, "PORT", nullptr, value, nullptr));
  EXPECT_EQ(0u, clsvorel_type_set_attr(type, "PORT", 1, nullptr, 1));
  EXPECT_EQ((Texts{"PORT=_NULL", "PORT=_STRING", "PORT=_READONLY _REQUIRED "}), attributes());
  const char* own_text = nullptr;
  clsvorel_res_get_attr(type, "PORT", &own_text);
  EXPECT_EQ(0u, clsvorel_type_set_attr(type, "PORT", 0, own_text, 0));
  EXPECT_EQ((Texts{"PORT=_NULL", "PORT=_INT", "PORT=_NOFLAGS"}), attributes());
}

TEST_F(Types, ReportedDeclarationIsParsed) {
  struct {
    const char* definition;
    uint32_t result, data_type;
    const char* value;
    uint32_t flags;
  } cases[] = {
      {"_INT 5 _READONLY _REQUIRED", 0, 0, "5", 5},
      {"_STRING  _CONFIG", 0, 1, "untouched", 2},
      {"_STRING hello world _NOFLAGS _READONLY", 0, 1, "hello world", 0},
      {"_BOOL x", 4, 99, "x", 0},
      {"_STRING", 4, 1, "untouched", 0},
      {"", 4, 99, "untouched", 99},
  };
  for (const auto& [definition, result, data_type, value, flags] : cases) {
    clsvorel_res_set_attr(type, "A", definition);
    char found_value[4096] = "untouched";
    uint32_t found_type = 99, found_flags = 99;
    EXPECT_EQ(result, clsvorel_type_get_attr(type, "A", &found_type, found_value, &found_flags))
        << definition;
    EXPECT_EQ(data_type, found_type) << definition;
    EXPECT_STREQ(value, found_value) << definition;
    EXPECT_EQ(flags, found_flags) << definition;
  }
  clsvorel_res_set_attr(type, "A", ("_INT " + std::string(5000, 'x')).c_str());
  char value[4096];
  EXPECT_EQ(0u, clsvorel_type_get_attr(type, "A", nullptr, value, nullptr));
  EXPECT_EQ(std::string(4094, 'x'), value);
}

TEST_F(Types, FixedListsOfAttributes) {
  const size_t sizes[] = {0, 1, 16, 4, 4, 0};
  for (int32_t selector = 0; selector < 6; ++selector) {
    clsvorel_splist* names = clsvorel_get_fixed_attrlist(context, selector);
    ASSERT_NE(nullptr, names);
    EXPECT_EQ(sizes[selector], contents(names).size()) << selector;
    clsvorel_splist_destroy(&names);
  }
  EXPECT_EQ(nullptr, clsvorel_get_fixed_attrlist(nullptr, 1));
}

TEST(Administrators, ComeFromTheClusterRegistry) {
  const qvx::TempDir state;
  qvx::set_env("QVX_STATE_DIR", state.path().c_str());
  uint32_t is_admin = 7;
  EXPECT_EQ(1u, clsvorel_is_vorel_admin("alice", &is_admin));

  const qvx::KeyStore registry(3);
  registry.set("SYSTEM.VORELADMIN", qvx::KeyValue::text("root alice"));
  struct {
    const char* user;
    uint32_t before, with_owner, with_star;  // as the registry is filled
  } users[] = {
      {"alice", 1, 1, 1}, {"bob", 0, 1, 1}, {"ali", 0, 0, 1}, {"root alice", 0, 0, 1}, {"", 0, 0, 0}};
  const auto ask = [](const char* user) {
    uint32_t answer = 7;
    EXPECT_EQ(0u, clsvorel_is_vorel_admin(user, &answer));
    return answer;
  };
  for (const auto& row : users) EXPECT_EQ(row.before, ask(row.user)) << row.user;
  registry.set("SYSTEM.VORELUSER", qvx::KeyValue::text("bob"));
  for (const auto& row : users) EXPECT_EQ(row.with_owner, ask(row.user)) << row.user;
  registry.set("SYSTEM.VORELADMIN", qvx::KeyValue::text("*"));
  for (const auto& row : users) EXPECT_EQ(row.with_star, ask(row.user)) << row.user;
}

}  // namespace
