/*
 * Checks how interface entries are built from texts, filtered by use, completed from known
 * entries, turned into flat records and copied as whole net data. The helpers keep the cases
 * short: texts() fills in a fixed mask and net, and ifnames() folds a list into one string, so
 * that one comparison covers both members and order. The last test goes through the C interface
 * with a context from Traces and searches the lines collected there; it ends the context before
 * the calls that must answer 6.
 */
#include "net/net_data.h"

#include <gtest/gtest.h>

#include "net/traces.h"

namespace qvx::net {
namespace {

std::string ifnames(const InterfaceEntries& entries) {
  std::string names;
  // An entry without a name shows as "-", and a space follows each name, so a list of eth0 and a
  // nameless entry gives "eth0 - ".
  for (const InterfaceEntry& entry : entries) names += std::string(entry.ifname ? entry.ifname : "-") + " ";
  return names;
}

InterfaceTexts texts(const char* ifname, const char* ip, const char* use) {
  InterfaceTexts result{.ip = ip, .mask = "255.255.255.0", .net = "10.0.0.0", .use = use};
  if (ifname) result.ifname = ifname;
  return result;
}

TEST(NetData, UsesAreBitsAndNames) {
  // The bits of several uses add up: "public, cluster_interconnect" gives 1 + 4 = 5, in spite of
  // the space after the comma. With "haip:" in front the same use gives 64 + 32 = 96. "IPv4" has
  // no bit.
  const std::pair<const char*, uint32_t> rows[] = {{"public, cluster_interconnect", 5},
                                                   {"haip:cluster_interconnect", 96},
                                                   {"haip:storage", 32},
                                                   {"Private", 2},
                                                   {"IPv4", 0},
                                                   {"", 0}};
  for (const auto& [uses, bits] : rows) EXPECT_EQ(clsinet_IntAttrStr2Flags(uses), bits) << uses;
  const InterfaceEntry entry(texts("eth0", "10.0.0.5", "public,vip"));
  // Two uses come from the text; the third, "IPv4", comes from the kind of the address. A null
  // pointer ends the array.
  ASSERT_EQ(entry.use_count, 3u);
  EXPECT_STREQ(entry.uses[2], "IPv4");
  EXPECT_EQ(entry.uses[3], nullptr);
  // "PUB" finds "public": case doesn't matter, and a part of the name is enough.
  EXPECT_TRUE(entry.has_use("PUB"));
  EXPECT_FALSE(entry.has_use("storage"));
  EXPECT_EQ(InterfaceEntry({.mask = "255.255.255.0"}).use_count, 0u) << "a mask alone has no family";
}

TEST(NetData, EntriesAreCopiedRemovedAndCompleted) {
  InterfaceEntries known;
  known.emplace_back(texts("eth0", "10.0.0.5", "public"));
  known.emplace_back(texts("eth1", "10.0.0.6", "private"));
  // Has the address and use of eth1 and a name that only adds a character, so remove_equal() takes
  // it away together with eth1.
  known.emplace_back(texts("eth10", "10.0.0.6", "private"));

  InterfaceEntries chosen;
  copy_used(known, {"private"}, chosen);
  EXPECT_EQ(ifnames(chosen), "eth1 eth10 ");
  InterfaceEntries given;
  given.emplace_back(texts("eth1", "10.0.0.6", "private"));
  remove_equal(given, chosen);
  EXPECT_EQ(ifnames(chosen), "") << "eth10 begins with eth1";

  chosen.emplace_back(InterfaceTexts{.ip = "10.0.0.5", .use = "haip"});
  chosen.emplace_back(InterfaceTexts{.ip = "10.0.0.99"});
  complete(known, chosen);
  EXPECT_EQ(ifnames(chosen), "eth0 - ");
  EXPECT_STREQ(chosen.front().use, "haip") << "what was known stays";
  EXPECT_STREQ(chosen.front().net, "10.0.0.0");
}

TEST(NetData, ConvertsToRecordsWithoutPointers) {
  const std::string mac62(62, 'm'), mac63(63, 'm');
  // A mac of 62 characters still fits and one of 63 gives 2, but only for an entry with a name:
  // without one the same mac gives 0. An empty mask and the impossible 555 give 5.
  const struct {
    InterfaceTexts texts;
    uint32_t code;
  } rows[] = {
      {texts("eth0", "10.0.0.5", "public,vip"), 0},
      {{.mac = mac62, .ifname = "eth0"}, 0},
      {{.mac = mac63, .ifname = "eth0"}, 2},
      {{.mac = mac63}, 0},
      {{.mac = "m", .ifname = std::string(127, 'i')}, 2},
      {{.ip = "10.0.0.5", .mask = ""}, 5},
      {{.ip = "10.0.0.555"}, 5},
  };
  for (const auto& row : rows) {
    const InterfaceEntry entry(row.texts);
    clsinet_interface record;
    EXPECT_EQ(clsinet_infdata_to_interface(&record, &entry), row.code);
  }
  // rows[5] is the one with the empty mask. The array call answers with its 5, yet the record
  // before it has been filled in.
  const InterfaceEntry good(rows[0].texts), bad(rows[5].texts);
  clsinet_infdata* const entries[] = {const_cast<InterfaceEntry*>(&good), const_cast<InterfaceEntry*>(&bad)};
  clsinet_interface records[2];
  EXPECT_EQ(clsinet_infdata_to_inf_array(records, entries, 2), 5u);
  EXPECT_EQ(records[0].mask.prefix, 24);
  EXPECT_EQ(records[0].subnet.prefix, 24);
  EXPECT_EQ(records[0].subnet.flags, 1u);
  // 16 + 1, for vip and public.
  EXPECT_EQ(records[0].use_flags, 17u);
  EXPECT_STREQ(records[0].name, "eth0");
  EXPECT_EQ(clsinet_infdata_to_inf_array(records, entries, 0), 1u);
  EXPECT_EQ(clsinet_infdata_to_interface(nullptr, nullptr), 0u);
}

TEST(NetData, CopiesAreWholeAndWhatIsNoNetDataIsRefused) {
  Traces traces;
  clsinetctx* const context = traces.context();
  auto* const source = new NetData;
  // The percent sign shows that a name reaches the trace as an argument and not as part of the
  // format.
  source->selected.emplace_back(texts("100%s", "10.0.0.5", "public"));
  source->excluded.emplace_back(texts("eth1", "10.0.0.6", "private"));
  source->finalize(nullptr);

  clsinet_netdata* copy = nullptr;
  ASSERT_EQ(clsinet_CopyNetData(context, &copy, source, 0), 0u);
  EXPECT_NE(traces.lines.find("4 # 0 Interface '100%s',ip='10.0.0.5',mac=''"), std::string::npos)
      << traces.lines;
  // The source goes first, so the copy can pass the checks below only with texts of its own.
  EXPECT_EQ(clsinet_FreeNetData(context, source), 0u);
  ASSERT_EQ(copy->count, 1u);
  EXPECT_STREQ(copy->interfaces[0]->ifname, "100%s");
  EXPECT_EQ(copy->interfaces[1], nullptr);
  // The reset puts the selected and then the excluded entries back into discovered. Nothing is
  // selected after that, so finalize() counts 0.
  NetData::of(copy)->reset(true);
  EXPECT_EQ(ifnames(NetData::of(copy)->discovered), "100%s eth1 ");
  NetData::of(copy)->finalize(nullptr);
  EXPECT_EQ(copy->count, 0u);

  // One changed character of the tag is enough for a refusal. It has to be put back, or the copy
  // could not be released.
  NetData::of(copy)->tag[7] = 'x';
  EXPECT_EQ(clsinet_FreeNetData(context, copy), 5u);
  static_cast<NetData*>(copy)->tag[7] = 'D';
  EXPECT_EQ(clsinet_FreeNetData(context, copy), 0u);
  EXPECT_EQ(clsinet_term(context), 0u);
  EXPECT_EQ(clsinet_SetTraceLevel(context, 1), 6u) << "a context that has ended";
  EXPECT_EQ(clsinet_CopyNetData(context, &copy, nullptr, 0), 6u);
}

}  // namespace
}  // namespace qvx::net
