// The calls around voting files, against a daemon that answers from a table.

#include <gtest/gtest.h>

#include <atomic>
#include <filesystem>
#include <optional>
#include <thread>

#include "css/core/context.h"
#include "css/daemon/calls.h"
#include "css/scripted_peer.h"
#include "platform/registry/key_store.h"
#include "platform/state_dir.h"
#include "platform/text.h"
#include "qvx/clsss_votedisk.h"
#include "support/short_of_memory.h"

namespace qvx::css {
namespace {

class VotingFileCalls : public testing::Test {
 protected:
  /// Node mode 1 is that of a cluster that may lack voting files.
  explicit VotingFileCalls(uint32_t node_mode = 3) {
    // The answer to type 3 has to be in the table before the context is made, so the context is an
    // optional that is filled only afterwards.
    daemon_.answer(3, Bytes::reply(15, 80).u32(60, 1).u32(72, node_mode));
    context_.emplace();
  }

  // Declared before the context and so destroyed after it: the daemon is still there while the
  // context ends.
  ScriptedPeer daemon_;
  std::optional<TestContext> context_;
};

TEST_F(VotingFileCalls, ListThem) {
  // Entry 1 begins at 96; its texts lie behind the last entry, at 144.
  Bytes reply = Bytes::reply(38, 164).u32(60, 3).u32(64, 72).u32(92, 1).u32(116, 2).u32(140, 3);
  // Offsets count from the start of their own entry: in entry 1, 96 + 48 = 144 is the name, 96 +
  // 55 = 151 the group and 96 + 58 = 154 the id.
  reply.u16(76, 72).u16(80, 72).u16(84, 72).u16(100, 48).u16(104, 55).u16(108, 58);
  // 120 + 9999 lies far beyond the 164 bytes of the reply, which must spoil this one text and not
  // the whole query.
  reply.u16(124, 24).u16(128, 24).u16(132, 9999);
  reply.text(144, std::string("/dev/b\0DG\0A0", 12));
  daemon_.answer(38, reply);
  clsssvdquery* query = nullptr;
  ASSERT_EQ(clsssVoteDiskQuery(*context_, &query, 0), 0u);
  // The vector has one element, so this also proves that a single request fetches the whole list.
  EXPECT_EQ(daemon_.sent(38), std::vector<std::string>{Bytes::request(38, 68).u32(56, 68).u32(64, 68)});

  uint32_t status = 0;
  const char* text = nullptr;
  // A new query already stands on entry 0, so its status can be read before the first step.
  EXPECT_EQ(clsssVoteDiskQueryNotEmpty(query), 0u);
  EXPECT_EQ(clsssVoteDiskQueryStatus(query, &status), 0u);
  EXPECT_EQ(status, 1u);
  EXPECT_EQ(clsssVoteDiskQueryNext(query), 0u);
  EXPECT_EQ(clsssVoteDiskQueryName(query, &text), 0u);
  EXPECT_STREQ(text, "/dev/b");
  EXPECT_EQ(clsssVoteDiskQueryGroupID(query, &text), 0u);
  EXPECT_STREQ(text, "DG");
  EXPECT_EQ(clsssVoteDiskQueryVDIN(query, &text), 0u);
  EXPECT_STREQ(text, "A0");
  EXPECT_EQ(clsssVoteDiskQueryNext(query), 0u);
  EXPECT_EQ(clsssVoteDiskQueryVDIN(query, &text), uint32_t(CLSSRET_COMM));  // leads out of the reply
  // The pointer is cleared on failure. Otherwise it would still show "A0", the id of the entry
  // before.
  EXPECT_EQ(text, nullptr);
  EXPECT_EQ(clsssVoteDiskQueryName(query, nullptr), uint32_t(CLSSRET_BADARG));

  // There are three entries, so the third step finds nothing. Stepping again changes nothing, and
  // the query stays past the end.
  EXPECT_EQ(clsssVoteDiskQueryNext(query), uint32_t(CLSSRET_NOMSG));
  EXPECT_EQ(clsssVoteDiskQueryNext(query), uint32_t(CLSSRET_NOMSG));
  // This asks whether the query stands on an entry, not whether the list had some: it fails here
  // although three were read.
  EXPECT_EQ(clsssVoteDiskQueryNotEmpty(query), uint32_t(CLSSRET_NOMSG));
  EXPECT_EQ(clsssVoteDiskQueryStatus(query, &status), uint32_t(CLSSRET_NOMSG));
  // It held 1 from the first entry, so the failing call has set it to zero.
  EXPECT_EQ(status, 0u);
  EXPECT_EQ(clsssVoteDiskQueryDone(query), 0u);
  // A finished query is recognised as such and refused. The caller's pointer itself isn't cleared
  // by the call above.
  EXPECT_EQ(clsssVoteDiskQueryNotEmpty(query), uint32_t(CLSSRET_BADARG));

  ASSERT_EQ(clsssVoteDiskQuery(*context_, &query, 0), 0u);
  // The end of a context also ends the queries made with it, so that even finishing one afterwards
  // is an error.
  context_->end();
  EXPECT_EQ(clsssVoteDiskQueryNotEmpty(query), uint32_t(CLSSRET_BADARG));
  EXPECT_EQ(clsssVoteDiskQueryDone(query), uint32_t(CLSSRET_BADARG));
}

// Two threads step through one query. Each step must be counted once, whichever thread makes it.
TEST_F(VotingFileCalls, GiveEachThreadTheNextOne) {
  constexpr uint32_t kFiles = 20'000;
  // The reply promises 20,000 entries but ends at byte 72, where the first would begin. That's
  // enough here, since stepping alone reads none of them.
  daemon_.answer(38, Bytes::reply(38, 72).u32(60, kFiles).u32(64, 72));
  clsssvdquery* query = nullptr;
  ASSERT_EQ(clsssVoteDiskQuery(*context_, &query, 0), 0u);
  std::atomic<uint32_t> steps = 0;
  const auto walk = [&] {
    while (clsssVoteDiskQueryNext(query) == CLSSRET_SUCCESS) ++steps;
  };
  {
    // The thread is joined at the end of this block, so the count is read only after both walks
    // are over.
    const std::jthread other(walk);
    walk();
  }
  // The query begins on the first entry, which leaves 19,999 steps. If both threads could make the
  // same step, there would be more.
  EXPECT_EQ(steps, kFiles - 1);
}

TEST_F(VotingFileCalls, PassOnWhatTheDaemonSays) {
  uint32_t value = 0;
  clsssvdquery* query = nullptr;
  // The name begins at 328 and its length, 5, counts the closing zero: 328 + 5 = 333 bytes in all.
  const Bytes change =
      Bytes::request(19, 333).u32(56, 328).u32(60, 2).u32(64, 7).u16(324, 328).u16(326, 5).text(328, "disk");
  // The part that the two calls for a number have in common. They differ in the word at 56, which
  // each row sets on a copy: 1 or 6.
  const Bytes attribute = Bytes::request(24, 64).u16(60, 2).u16(62, 64);
  // Each row has a call, the exact request it must send, the status that the daemon answers and
  // the result for the caller. What a status becomes depends on the call: -3 is CLSSRET_8 for a
  // change but CLSSRET_NOTSUPPORTED for a query.
  const struct {
    std::function<uint32_t()> call;
    std::string request;
    int32_t status;
    uint32_t result;
  } rows[] = {
      {[&] { return clsssvotedisk(*context_, 2, 7, "disk"); }, change, 0, 0},
      {[&] { return clsssvotedisk(*context_, 2, 7, "disk"); }, change, -1, CLSSRET_NOTSUPPORTED},
      {[&] { return clsssvotedisk(*context_, 2, 7, "disk"); }, change, -3, CLSSRET_8},
      {[&] { return clsssvotedisk(*context_, 2, 7, "disk"); }, change, -12, 1},
      {[&] { return clsssvotedisk(*context_, 2, 7, "disk"); }, change, -2, 1},
      {[&] { return clsssvotedisk(*context_, 3, 0, nullptr); },
       Bytes::request(19, 328).u32(56, 328).u32(60, 3), 0, 0},
      {[&] { return clsssrecoverytime(*context_, &value, 0); }, Bytes(attribute).u32(56, 1), 0, 0},
      {[&] { return clsssrecoverytime(*context_, &value, 0); }, Bytes(attribute).u32(56, 1), -1,
       CLSSRET_COMM},
      {[&] { return clsssvendorclustermanager(*context_, &value, 0); }, Bytes(attribute).u32(56, 6), 0, 0},
      {[&] { return clsssVoteDiskQuery(*context_, &query, 0); },
       Bytes::request(38, 68).u32(56, 68).u32(64, 68), -3, CLSSRET_NOTSUPPORTED},
      {[&] { return clsssVoteDiskQuery(*context_, &query, 0); },
       Bytes::request(38, 68).u32(56, 68).u32(64, 68), -4, 1},
  };
  for (const auto& [call, request, status, result] : rows) {
    uint16_t type;
    // The type stands in bytes 4 and 5 of the request, so the row needn't name it again to set the
    // answer.
    std::memcpy(&type, request.data() + 4, sizeof type);
    daemon_.answer(type, Bytes::reply(type, 72, status).u32(60, 30'500));
    EXPECT_EQ(call(), result) << type << " " << status;
    // Several rows send the same type, and the peer keeps all requests, so only the last one
    // belongs to this row.
    EXPECT_EQ(daemon_.sent(type).back(), request) << type;
  }
  // The last row to write the value was the one for clsssvendorclustermanager, which passes the
  // number on as it came.
  EXPECT_EQ(value, 30'500u);
  EXPECT_EQ(clsssrecoverytime(*context_, &value, 0), 0u);
  // The same answer of 30,500 is still in the table, but this call gives a thousandth of it,
  // rounded down: 30.
  EXPECT_EQ(value, 30u);

  // The calls below are refused before anything is sent, which the unchanged number of requests
  // proves at the end.
  const size_t sent = daemon_.types().size();
  EXPECT_EQ(clsssvotedisk(*context_, 4, 7, "disk"), uint32_t(CLSSRET_BADARG));
  EXPECT_EQ(clsssvotedisk(nullptr, 1, 7, "disk"), 1u);
  // With its closing zero the name would take 65,536 bytes, one more than the 16-bit length in the
  // request can say.
  EXPECT_EQ(clsssvotedisk(*context_, 1, 7, std::string(65'535, 'x').c_str()), uint32_t(CLSSRET_BADARG));
  EXPECT_EQ(clsssrecoverytime(*context_, &value, 1), uint32_t(CLSSRET_BADARG));
  EXPECT_EQ(clsssVoteDiskQuery(*context_, &query, 1), uint32_t(CLSSRET_BADARG));
  EXPECT_EQ(daemon_.types().size(), sent);
}

TEST_F(VotingFileCalls, TellTheClusterId) {
  // 60 bytes, the five letters and their zero make up the 66 bytes.
  daemon_.answer(24, Bytes::reply(24, 66).text(60, "abcde"));
  char id[8] = "xxxxxxx";
  uint32_t length = 5;
  // A length of 5 has no room for the closing zero. The call then writes the needed length, 6, and
  // leaves the buffer alone, so the same variables serve for the second try.
  EXPECT_EQ(clsssGetClusterGUID(*context_, id, &length, 0), uint32_t(CLSSRET_TOOSMALL));
  EXPECT_EQ(length, 6u);
  EXPECT_STREQ(id, "xxxxxxx");
  EXPECT_EQ(clsssGetClusterGUID(*context_, id, &length, 0), 0u);
  EXPECT_EQ(length, 6u);
  EXPECT_STREQ(id, "abcde");
  EXPECT_EQ(daemon_.sent(24)[0], std::string(Bytes::request(24, 64).u32(56, 5).u16(60, 2)));
  // One byte shorter, the reply ends before the zero of the text, and the id mustn't be read
  // beyond it.
  daemon_.answer(24, Bytes::reply(24, 65).text(60, "abcde"));
  EXPECT_EQ(clsssGetClusterGUID(*context_, id, &length, 0), uint32_t(CLSSRET_COMM));
}

TEST_F(VotingFileCalls, BackThemUp) {
  // Two sizes with their offsets: 3 bytes at 80 are "cin", and 9 bytes at 83 are "theleases",
  // which end exactly at 92.
  const Bytes reply =
      Bytes::reply(44, 92).u32(64, 3).u32(68, 80).u32(72, 9).u32(76, 83).text(80, "cintheleases");
  const KeyStore registry(3);
  daemon_.answer(44, reply);
  clsssvdbackup backup;
  ASSERT_EQ(clsssVoteDiskBack(*context_, &backup, CLSSS_BACKUP_LEASES), 0u);
  // The reply carries both parts, but only the one asked for is handed out.
  EXPECT_EQ(backup.configuration, nullptr);
  EXPECT_EQ(std::string(static_cast<char*>(backup.leases), backup.leases_size), "theleases");
  EXPECT_EQ(clsssVoteDiskBackFree(*context_, &backup), 0u);
  EXPECT_EQ(clsssVoteDiskBackFree(*context_, nullptr), 0u);
  EXPECT_EQ(daemon_.sent(44), std::vector<std::string>{Bytes::request(44, 80).u32(60, 2)});

  EXPECT_EQ(clsssBackupVDPEGRA(*context_, CLSSS_BACKUP_CONFIGURATION), 0u);
  EXPECT_EQ(registry.read("SYSTEM.css.backup_cin"), KeyValue::bytes("cin"));
  EXPECT_FALSE(registry.contains("SYSTEM.css.backup_lease"));
  const auto copies = std::filesystem::directory_iterator(state_dir() + "/registry_backups");
  // The one successful call so far has also left one copy of the registry.
  EXPECT_EQ(std::distance(begin(copies), end(copies)), 1);

  // A key whose value file is empty makes the copy incomplete, so the call must fail and name the
  // key.
  std::filesystem::resize_file(state_dir() + "/registry/cluster/SYSTEM/css/backup_cin/.value", 0);
  EXPECT_EQ(clsssBackupVDPEGRA(*context_, 0), 1u);
  EXPECT_NE(logged().find("SYSTEM.css.backup_cin has no value in the backup"), std::string::npos) << logged();
  EXPECT_EQ(logged().find("more keys"), std::string::npos);
  for (int i = 0; i < 21; ++i) {  // they would hide the one above
    registry.create(format("DATABASE.%d", i), {});
    std::filesystem::resize_file(format("%s/registry/cluster/DATABASE/%d/.value", state_dir().c_str(), i), 0);
  }
  EXPECT_EQ(clsssBackupVDPEGRA(*context_, 0), 1u);
  // With backup_cin there are now 22 keys without a value. After 20 of them, 2 are left for the
  // count.
  EXPECT_NE(logged().find("2 more keys have no value in the backup"), std::string::npos) << logged();
  // The log only grows, so the search below starts behind what is there already.
  const size_t length = logged().size();
  std::filesystem::permissions(state_dir(), std::filesystem::perms(0777));  // root uses no such folder
  EXPECT_EQ(clsssBackupVDPEGRA(*context_, 0), 1u);
  // Put back at once, so that the calls below fail because of the reply and not because of the
  // folder.
  std::filesystem::permissions(state_dir(), std::filesystem::perms(0755));
  EXPECT_NE(logged().find("failed to backup pegra - 26", length), std::string::npos) << logged();

  // The first ends one byte late, at 83 + 10 = 93. In the second, offset plus size wraps round to
  // 8 in 32 bits and would pass a careless comparison. The third ends before its offsets.
  for (const Bytes& bad :
       {Bytes(reply).u32(72, 10), Bytes(reply).u32(76, 0xffffffff), Bytes::reply(44, 72)}) {
    daemon_.answer(44, bad);
    EXPECT_EQ(clsssVoteDiskBack(*context_, &backup, 6), uint32_t(CLSSRET_COMM));
    EXPECT_EQ(backup.configuration, nullptr);
    EXPECT_EQ(clsssBackupVDPEGRA(*context_, 7), 1u);
  }
  EXPECT_FALSE(registry.contains("SYSTEM.css.backup_lease"));
}

TEST_F(VotingFileCalls, SayWhenMemoryIsShort) {
  daemon_.answer(38, Bytes::reply(38, 72));
  daemon_.answer(44, Bytes::reply(44, 92).u32(64, 3).u32(68, 80).u32(72, 9).u32(76, 83));
  run_short_of_memory([] {
    // Memory is short only for the calls between reset() and emplace(), so the making and the end
    // of the context can't fail for want of it.
    std::optional<EnoughMemory> enough(std::in_place);
    TestContext context;
    enough.reset();
    clsssvdquery* query = nullptr;
    if (worked(clsssVoteDiskQuery(context, &query, 0), CLSSRET_NOMEM)) {
      EXPECT_EQ(clsssVoteDiskQueryDone(query), 0u);
    }
    clsssvdbackup backup;
    worked(clsssVoteDiskBack(context, &backup, 6), CLSSRET_NOMEM);
    // Freed whether or not the backup worked: a failed call must leave the structure in a state
    // that can be freed.
    EXPECT_EQ(clsssVoteDiskBackFree(context, &backup), 0u);
    enough.emplace();
    context.end();
  });
}

struct VotingFileCallsWithoutFiles : VotingFileCalls {
  VotingFileCallsWithoutFiles() : VotingFileCalls(1) {
    daemon_.answer(24, Bytes::reply(24, 66).text(60, "abcde"));
    // The part at 76 is 36 bytes long and so ends with the reply, at 112.
    daemon_.answer(39, Bytes::reply(39, 112).u16(64, 76).u16(66, 36).u16(76, 36).u16(80, 16));
  }

  /// A block of a new voting file.
  std::string block(uint32_t number) {
    // Each call goes through the whole dialogue, so a block shows the registry as it is at that
    // moment.
    clsscfgfmt* format = nullptr;
    EXPECT_EQ(clsssVoteDiskFormat(*context_, &format, 512), 0u);
    // Filled with letters, so that a byte that isn't written can't pass for a zero.
    std::string block(512, 'x');
    EXPECT_EQ(clsssVoteDiskFormatBlock(format, block.data(), number), 0u);
    EXPECT_EQ(clsssVoteDiskFormatDone(format), 0u);
    return block;
  }
};

TEST_F(VotingFileCallsWithoutFiles, FormatOneWithAllLeasesOfTheRegistry) {
  EXPECT_EQ(block(3).substr(40, 6), std::string("abcde", 6));
  EXPECT_NE(logged().find("Fails to obtain backuped Lease from CSSD with error code 21"), std::string::npos);
  // Blocks from 1040 on belong to one node each, so this is node 2. Byte 40 says whether the block
  // holds a lease.
  EXPECT_EQ(block(1042)[40], 0);

  WireWriter leases;
  // The header takes 2 + 6 + 4 = 12 bytes, and the 12 in it tells where the records begin. Each
  // record has 16 bytes of numbers, 5 of name and 235 zeros, 256 together.
  leases.number<uint16_t>(3).zeros(6).number<uint32_t>(12);
  for (uint32_t node = 0; node < 3; ++node)
    leases.number<uint32_t>(16)
        .number<uint32_t>(5)
        .number<uint32_t>(node)
        .number<uint32_t>(1)
        .bytes("node")
        .bytes(std::to_string(node))
        .zeros(235);
  KeyStore(3).set("SYSTEM.css.backup_lease", KeyValue::bytes(leases.bytes()));
  EXPECT_EQ(block(1042)[40], 1);
  EXPECT_EQ(block(1042).substr(56, 6), std::string("node2", 6));

  clsscfgfmt* format = nullptr;
  EXPECT_EQ(clsssVoteDiskFormat(*context_, &format, 0), 1u);
  daemon_.answer(24, Bytes::reply(24, 100).text(60, std::string(33, 'x')));
  EXPECT_EQ(clsssVoteDiskFormat(*context_, &format, 512), uint32_t(CLSSRET_TOOSMALL));
}

/// Then the daemon's own hold, and the log says so.
TEST_F(VotingFileCallsWithoutFiles, AreChangedWithoutABackupOfTheSettings) {
  const char* const added[] = {"000102030405060708090a0b0c0d0e0f"};
  // A missing backup doesn't stop the change. It fails only later, at the lock, as the second
  // message shows.
  EXPECT_EQ(clsssVoteDiskUpdate(*context_, nullptr, 0, added, 1, 0), uint32_t(CLSSRET_FAILURE));
  const std::string log = logged();
  EXPECT_NE(log.find("failed to retrieve current configuration from PEGRA, return code 21"), log.npos) << log;
  EXPECT_NE(log.find("cannot push without first obtaining the config lock"), log.npos) << log;
}

/// It's away for a moment, or damaged.
TEST_F(VotingFileCallsWithoutFiles, TakeNothingForTheClustersThatTheRegistryMayHave) {
  KeyStore(3).set("SYSTEM.css.backup_cin", KeyValue::bytes("damaged"));
  const char* const added[] = {"000102030405060708090a0b0c0d0e0f"};
  const size_t asked = daemon_.sent(39).size();
  // Unlike a backup that was never made, one that can't be read ends the change: going on could
  // lose settings that do exist.
  EXPECT_EQ(clsssVoteDiskUpdate(*context_, nullptr, 0, added, 1, 0), uint32_t(CLSSRET_REGISTRY));
  const std::string place = state_dir() + "/registry/cluster";
  std::filesystem::rename(place, place + ".away");
  EXPECT_EQ(clsssVoteDiskUpdate(*context_, nullptr, 0, added, 1, 0), uint32_t(CLSSRET_REGISTRY));
  // One request of type 39 for each of the two calls, and no further one.
  EXPECT_EQ(daemon_.sent(39).size(), asked + 2) << "nothing is pushed";
}

/// That's when voting files are restored.
TEST_F(VotingFileCallsWithoutFiles, FormatOneWithoutLeasesWhenTheRegistryIsGone) {
  KeyStore(3).set("SYSTEM.css.backup_lease", KeyValue::bytes("leases"));
  std::filesystem::remove_all(state_dir() + "/registry/cluster");
  // Here a missing registry is no error, unlike for a change: the block is made and merely has no
  // lease.
  EXPECT_EQ(block(1042)[40], 0);
  EXPECT_NE(logged().find("Fails to obtain backuped Lease from CSSD with error code 21"), std::string::npos);
  // Even when the daemon refuses to tell its configuration, formatting goes on, and only the log
  // mentions it.
  daemon_.answer(39, Bytes::reply(39, 112, -3));
  EXPECT_EQ(block(1042)[40], 0);
  EXPECT_NE(logged().find("failed to retrieve current configuration, return code 1"), std::string::npos);
}

}  // namespace
}  // namespace qvx::css
