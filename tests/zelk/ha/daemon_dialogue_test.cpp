/*
 * Tests the exchange of records with the daemon without a socket or a thread. A question goes into
 * the dialogue, which returns the record to send; the test reads it as bytes, forms a reply from
 * it and hands that to received(). What comes of it shows in two places: answers_ collects what
 * the callbacks were told, and the core in layer_ changes when the daemon reports a cluster or an
 * interface. The fixture is itself the user that the dialogue posts to.
 */
#include "zelk/ha/daemon_dialogue.h"

#include <gmock/gmock.h>

#include "support/zelk_daemon.h"
#include "zelk/ha/lone_core.h"

// What the daemon says is written by hand: the daemon is built by others.

namespace qvx::zelk::ha {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

class DaemonDialogueTest : public testing::Test, protected NameService::User {
 protected:
  Configuration configuration() const override { return Configuration(Settings()); }
  bool is_bootstrap() const noexcept override { return false; }
  // Runs the job before returning, so the tests can look at the core right after received(), with
  // no waiting.
  bool post(Worker::Job job) override {
    job(layer_.core, layer_.now);
    return true;
  }
  void daemon_lost() noexcept override {}

  /// Asks, and returns the record as the daemon sees it.
  ZelkdRecord ask(DaemonRecord::Type type) {
    DaemonDialogue::Questions questions;
    // Notes the type of the question and not of the reply, so answers_ tells which callback ran. A
    // lookup, type 7, that is answered with status 0 and the name "two" gives "7: 0 two". The
    // callback runs long after questions is gone, so the dialogue has to take it over.
    questions.push_back({DaemonRecord(type), [this, type](const DaemonRecord& reply) {
                           answers_.push_back(format("%u: %u %s", type, reply.status, reply.name));
                         }});
    const DaemonRecord& record = dialogue_.ask(questions);
    return ZelkdRecord(std::string(reinterpret_cast<const char*>(&record), sizeof record));
  }

  // As the tests below show, flags 0 makes it an interface of the layer's own host and flags 2 one
  // of a peer; state 1 adds it and state 0 takes it away.
  ZelkdRecord interface_update(uint32_t flags, uint32_t state) {
    return ZelkdRecord(11)
        .set(ZelkdRecord::kHost, "beta")
        .set(ZelkdRecord::kHaName, "ha")
        .set(ZelkdRecord::kInterfaceName, "eth1")
        .set(ZelkdRecord::kInterfaceFlags, flags)
        .set_address(ZelkdRecord::kAddress, "10.0.0.1")
        .set_address(ZelkdRecord::kSubnet, "10.0.0.0")
        .set_address(ZelkdRecord::kMask, "255.255.255.0")
        .set(ZelkdRecord::kState, state);
  }

  // Declared before dialogue_, which is built from it. The core also comes first, as jobs posted
  // by the dialogue run on it.
  Work work_{LibraryContext::silent()};
  LoneCore layer_;
  DaemonDialogue dialogue_{work_, *this};
  std::vector<std::string> answers_;
};

TEST_F(DaemonDialogueTest, AnswersFindTheirQuestions) {
  // Two of these are lookups, which just their cookies tell apart. The second is answered first,
  // so matching by type or by order would show up in answers_.
  const ZelkdRecord create = ask(DaemonRecord::kCreateName), first = ask(DaemonRecord::kLookupName),
                    second = ask(DaemonRecord::kLookupName), gone = ask(DaemonRecord::kInfUnpublish),
                    lost = ask(DaemonRecord::kReg);
  ask(DaemonRecord::kDeleteName);
  dialogue_.received(second.reply(8).set(ZelkdRecord::kHaName, "two").bytes);
  dialogue_.received(first.reply(8, 5).bytes);
  dialogue_.received(gone.reply(13).bytes);
  dialogue_.received(create.reply(6, 20).bytes);
  // A question that could not be sent is answered with the given error, here 12, under the cookie
  // of its record.
  dialogue_.could_not_send(lost.get<uint64_t>(ZelkdRecord::kCookie), 12);
  // Of the six questions one is still open, the deletion of type 18. Giving up answers it with 34
  // and leaves those already answered alone.
  dialogue_.give_up();
  EXPECT_THAT(answers_, ElementsAre("7: 0 two", "7: 5 ", "16: 0 ", "5: 20 ", "9: 12 ", "18: 34 "));
}

TEST_F(DaemonDialogueTest, UnsoundRecordsChangeNothing) {
  // Stays open through all the cases, so a bad record that was accepted would find a question to
  // answer and be noticed.
  const ZelkdRecord question = ask(DaemonRecord::kLookupName);
  const ZelkdRecord sound = question.reply(8).set(ZelkdRecord::kHaName, "beta");
  const uint64_t cookie = question.get<uint64_t>(ZelkdRecord::kCookie);
  // Most cases spoil one thing in a record that is otherwise good. A record has 1032 bytes, so
  // 1031 is one too few. Texts of 128 characters, or 49 for the cluster, fill their field and
  // leave no room for the closing zero.
  const std::pair<const char*, std::string> cases[] = {
      {"nothing", ""},
      {"too short for a type", sound.bytes.substr(0, 9)},
      {"one byte less", sound.bytes.substr(0, 1031)},
      {"one byte more", sound.bytes + '\0'},
      {"another version", ZelkdRecord(sound).set(ZelkdRecord::kVersion, 2u).bytes},
      {"another length", ZelkdRecord(sound).set(ZelkdRecord::kLength, 1031u).bytes},
      {"a name without an end", ZelkdRecord(sound).set(ZelkdRecord::kHaName, std::string(128, 'x')).bytes},
      {"a host without an end", ZelkdRecord(sound).set(ZelkdRecord::kHost, std::string(128, 'x')).bytes},
      {"no cookie", ZelkdRecord(sound).set(ZelkdRecord::kCookie, uint64_t(0)).bytes},
      {"another cookie", ZelkdRecord(sound).set(ZelkdRecord::kCookie, cookie + 1).bytes},
      {"the answer to another question", question.reply(6).bytes},
      {"an unknown type", question.reply(17).bytes},
      {"an acknowledgement with a cluster without an end",
       ZelkdRecord(2).set(ZelkdRecord::kCluster, std::string(49, 'x')).bytes},
      {"an interface that the daemon failed to tell",
       interface_update(2, 1).set(ZelkdRecord::kStatus, 1u).bytes},
      {"an interface without an end of its name",
       interface_update(2, 1).set(ZelkdRecord::kInterfaceName, std::string(128, 'x')).bytes},
  };
  // The whole text of the core is compared, so a change anywhere in what it prints counts.
  const std::string before = layer_.core.text();
  for (const auto& [name, message] : cases) {
    dialogue_.received(message);
    EXPECT_THAT(answers_, IsEmpty()) << name;
    EXPECT_FALSE(dialogue_.is_established()) << name;
    EXPECT_EQ(layer_.core.text(), before) << name;
  }
  // The good record still works after all the bad ones, so none of them used up the question. Its
  // repetition finds no open question with that cookie and adds no second answer.
  dialogue_.received(sound.bytes);
  dialogue_.received(sound.bytes);  // once is enough
  EXPECT_THAT(answers_, ElementsAre("7: 0 beta"));
}

TEST_F(DaemonDialogueTest, LayerLearnsWhatTheDaemonKnows) {
  // 48 characters are the longest cluster that fits; the test above has 49 refused.
  dialogue_.received(ZelkdRecord(2).set(ZelkdRecord::kCluster, std::string(48, 'c')).bytes);
  EXPECT_TRUE(dialogue_.is_established());
  EXPECT_EQ(layer_.core.home().cluster, std::string(48, 'c'));

  // Compared with the count at the start, since the core may have interfaces of its own.
  const size_t locals = layer_.core.home().locals.size();
  dialogue_.received(interface_update(0, 1).bytes);
  EXPECT_EQ(layer_.core.home().locals.size(), locals + 1);
  dialogue_.received(interface_update(0, 0).bytes);
  EXPECT_EQ(layer_.core.home().locals.size(), locals);

  dialogue_.received(interface_update(2, 1).bytes);
  EXPECT_THAT(layer_.core.text(), HasSubstr("beta"));
  // The peer's interface must not end up among the layer's own.
  EXPECT_EQ(layer_.core.home().locals.size(), locals);
  const ZelkdRecord invalidate =
      ZelkdRecord(20).set(ZelkdRecord::kHost, "beta").set(ZelkdRecord::kHaName, "ha");
  // Neither another name on the same host nor a record with a failure status may remove the peer.
  // The unchanged record then does.
  dialogue_.received(ZelkdRecord(invalidate).set(ZelkdRecord::kHaName, "other").bytes);
  dialogue_.received(ZelkdRecord(invalidate).set(ZelkdRecord::kStatus, 1u).bytes);
  EXPECT_THAT(layer_.core.text(), HasSubstr("beta"));
  dialogue_.received(invalidate.bytes);
  EXPECT_THAT(layer_.core.text(), Not(HasSubstr("beta")));
}

}  // namespace
}  // namespace qvx::zelk::ha
