// Helpers of the profile service.

#include <gmock/gmock.h>

#include "profile/profile_fixture.h"
#include "qvx/clskiveo_discovery.h"

using testing::ElementsAre;

namespace qvx::profile_test {
namespace {

using ProfileTools = ProfileTest;

TEST_F(ProfileTools, split_any_text) {
  using Texts = std::vector<std::string>;
  // Separators in a row don't make empty parts: in "0, 1" a comma and a blank stand together, yet
  // only "0" and "1" come out. A null text counts as an empty one.
  const struct {
    const char* text;
    Texts parts;
  } cases[] = {
      {nullptr, {}},
      {"", {}},
      {" , ", {}},
      {"x", {"x"}},
      {"a b,c", {"a", "b", "c"}},
      {"0, 1, 2, 3, 4, 5, 6, 7, 8, 9", {"0", "1", "2", "3", "4", "5", "6", "7", "8", "9"}},
  };
  for (const auto& [text, parts] : cases) {
    char** texts;
    uint32_t count;
    // The 8 is no upper limit: the last case has ten parts, and all of them must arrive.
    ASSERT_EQ(clskiveou_lsttok2argv(context_, text, " ,", 8, &texts, &count), 0u);
    ASSERT_EQ(count, parts.size());
    EXPECT_EQ(Texts(texts, texts + count), parts);
    // Without any parts the array may be null, and then there is neither a terminator to check nor
    // anything to free.
    if (!texts) continue;
    // Like argv, the array has a null pointer behind its last text, which isn't counted.
    EXPECT_EQ(texts[count], nullptr);
    clskiveoFree(texts, context_);
  }
}

TEST_F(ProfileTools, name_folders_of_this_node) {
  char path[300];
  // With 1 the path lies below this node's folder, with 0 the parts are taken as they are. A null
  // part is left out, and the result ends in a slash.
  ASSERT_EQ(clskiveou_InitFileLoc(context_, 1, "profiles", "peer", path, sizeof path), 0u);
  EXPECT_EQ(path, home_.folder("profiles/peer/"));
  ASSERT_EQ(clskiveou_InitFileLoc(context_, 0, "/some", "where", path, sizeof path), 0u);
  EXPECT_STREQ(path, "/some/where/");
  ASSERT_EQ(clskiveou_InitFileLoc(context_, 1, nullptr, "profiles", path, sizeof path), 0u);
  EXPECT_EQ(path, home_.folder("profiles/"));
  // A buffer of 20 is too short for the path. The call must then leave an empty string, not a cut
  // path that might name another folder.
  EXPECT_EQ(clskiveou_InitFileLoc(context_, 1, "profiles", "peer", path, 20), uint32_t(CLSKIVEO_ERR));
  EXPECT_STREQ(path, "");
}

TEST_F(ProfileTools, tell_whether_bits_are_set) {
  // Eight bits of the first byte and the three lowest of the second are set, 11 together. The
  // twelfth is clear, so a count of 12 fails, and a count of 0 is true for want of a clear bit.
  const uint8_t bits[] = {0xff, 0x07};
  for (const uint32_t count : {0u, 8u, 11u}) EXPECT_TRUE(clskiveou_allBitsSet(bits, count));
  EXPECT_FALSE(clskiveou_allBitsSet(bits, 12));
  EXPECT_STREQ(clskiveou_slfcat2text(-5), "SLF_NOENT");
  EXPECT_STREQ(clskiveou_slfcat2text(-13), "SLF_UNKNOWN_ACC");
  // Values outside the table get the general text. INT32_MIN is among them because it has no
  // positive counterpart: negating it to get an index would overflow.
  for (const int32_t category : {0, -14, INT32_MIN}) {
    EXPECT_STREQ(clskiveou_slfcat2text(category), "SLF_Error");
  }
}

struct ProfileLists : ProfileTest {
  // The discovery context is borrowed from the profile context, so it isn't ended here.
  ProfileLists() : ProfileTest(CLSKIVEO_NO_ZELK) { clskiveo_getRDcx(context_, &discovery_); }

  rdl* list(const std::vector<const char*>& texts) {
    rdl* made = nullptr;
    rd_cxCreateList(discovery_, "test", &made, nullptr, nullptr);
    for (const char* text : texts) rd_cxCreateStringLE(discovery_, text, 0, made, nullptr);
    return made;
  }
  std::vector<std::string> texts(rdl* list) {
    std::vector<std::string> all;
    rdle* element = nullptr;
    for (rdl_GetFirst(list, &element); element; element = rdl_GetNext(list, element)) {
      char* text;
      rdle_GetString(element, &text);
      all.emplace_back(text);
      // The text was handed out by the discovery library and goes back to it once it is copied.
      rd_cxStrFree(discovery_, text);
    }
    return all;
  }

  rd_cx* discovery_ = nullptr;
};

TEST_F(ProfileLists, hold_each_text_once) {
  rdl* const names = list({"NODE1"});
  // With 1 the case is ignored, so "node1" is already there as "NODE1" and the call reports
  // RDRET_INTR. With 0 it is a new text, but only the first time.
  EXPECT_EQ(clskiveou_rdlAppendUniqSLE(names, "node1", 1), uint32_t(RDRET_INTR));
  EXPECT_EQ(clskiveou_rdlAppendUniqSLE(names, "node1", 0), 0u);
  EXPECT_EQ(clskiveou_rdlAppendUniqSLE(names, "node1", 0), uint32_t(RDRET_INTR));
  EXPECT_THAT(texts(names), ElementsAre("NODE1", "node1"));
  rdl* const copy = list({});
  EXPECT_EQ(clskiveou_rdlCopySL(names, copy), 0u);
  EXPECT_THAT(texts(copy), ElementsAre("NODE1", "node1"));
  EXPECT_TRUE(clskiveou_rdlCmpSL(names, copy));
  // Lists are equal if their texts are. Two empty lists are equal, and so are two null ones, but
  // an empty list and a null one differ.
  EXPECT_FALSE(clskiveou_rdlCmpSL(names, list({"NODE1", "node2"})));
  EXPECT_TRUE(clskiveou_rdlCmpSL(list({}), list({})));
  EXPECT_FALSE(clskiveou_rdlCmpSL(list({}), nullptr));
  EXPECT_TRUE(clskiveou_rdlCmpSL(nullptr, nullptr));
}

TEST_F(ProfileLists, hold_each_service_once) {
  rdl* services = list({});
  rdsi *service, *same;
  ASSERT_EQ(rd_cxStringToSi(discovery_, 0, "mdns:kiveo://node1:2016/host=node1", &service), 0u);
  ASSERT_EQ(rdsi_Clone(service, &same), 0u);
  EXPECT_EQ(clskiveou_rdlAppendSILE(services, service, 1), 0u);
  // The clone is another object with the same content. It must be recognised as a duplicate, which
  // leaves the count at 1.
  EXPECT_EQ(clskiveou_rdlAppendSILE(services, same, 0), uint32_t(RDRET_INTR));
  uint32_t count, match;
  rdl_GetCnt(services, &count);
  EXPECT_EQ(count, 1u);
  // The whole value must match, in any case: neither the longer "node10" nor the beginning "node"
  // will do. A null value is no error, it just doesn't match.
  const std::pair<const char*, uint32_t> cases[] = {{"NODE1", 1}, {"node10", 0}, {"node", 0}, {nullptr, 0}};
  for (const auto& [value, expected] : cases) {
    EXPECT_EQ(clskiveou_chkRegAttr(context_, service, "host", value, &match), 0u);
    EXPECT_EQ(match, expected) << (value ? value : "null");
  }
  char* value;
  // For an attribute that is missing the output is set to null, so the caller has nothing to free.
  EXPECT_EQ(clskiveou_getRegAttr(context_, service, "cname", &value), uint32_t(RDRET_NOTFOUND));
  EXPECT_EQ(value, nullptr);
  clskiveou_rdlDestroySIL(&services);
  EXPECT_EQ(services, nullptr);
}

TEST_F(ProfileLists, tell_services_of_a_host_by_their_names) {
  // The host must stand as a word of its own after "on": a blank, a colon or a parenthesis may
  // border it, but "testdb" and "db2" don't count. Being local depends on "localhost" alone,
  // whether the host matches or not.
  const struct {
    const char* name;
    uint32_t match, local;
  } rows[] = {{"console on db", 1, 0},
              {"console on db two", 1, 0},
              {"console on db:1158", 1, 0},
              {"console on testdb", 0, 0},
              {"console on db2", 0, 0},
              {"console on host db", 1, 0},
              {"console on testdb db:1158", 1, 0},
              {"console of db", 0, 0},
              {"console on localhost (db)", 1, 1},
              {"console on localhost (testdb)", 0, 1}};
  for (const auto& row : rows) {
    rdsi* service = nullptr;
    // Starting from 7, which is neither answer, shows up a call that leaves one of its results
    // unset.
    uint32_t match = 7, local = 7;
    ASSERT_EQ(rd_cxStringToSi(discovery_, 0, "mdns:http", &service), 0u);
    ASSERT_EQ(rdsi_Set(service, RDSIT_UNIVPART, row.name), 0u);
    EXPECT_EQ(clskiveo_chkHostNameInUnivPart(context_, service, "db", &match, &local), 0u);
    EXPECT_EQ(match, row.match) << row.name;
    EXPECT_EQ(local, row.local) << row.name;
    rdsi_Destroy(service);
  }
}

}  // namespace
}  // namespace qvx::profile_test
