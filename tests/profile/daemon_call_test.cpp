/*
 * Tests how a client fetches, offers and reads profiles through a daemon, with a daemon that gives
 * one prepared answer for as long as its object lives. Each test builds that answer from a profile
 * text, signed or not, and puts the daemon in a block or loop body, so that leaving it ends the
 * daemon. The calls then go through the fixture's context, which is shared by the whole test and
 * so can carry knowledge of a daemon from one step to the next. Most checks compare the daemon's
 * answer with the status that the client makes of it.
 */
#include "profile/core/context.h"
#include "profile_fixture.h"
#include "qvx/clskiveo_signature.h"
#include "support/profile_daemon.h"

namespace qvx::profile_test {
namespace {

class DaemonCallTest : public ProfileTest {
 protected:
  DaemonCallTest() : ProfileTest(CLSKIVEO_THREADED | CLSKIVEO_NO_DISCOVERY) {
    // Returns at once, so no wait takes real time: a wait of more than 10'000 milliseconds counts
    // as 1000, a shorter one as 1. Without it the 500 attempts of the busy row would have to be
    // waited for.
    profile::time_source.length = [](uint32_t milliseconds) { return milliseconds > 10'000 ? 1000u : 1u; };
  }

  // The expectation does not end the test, so a text comes back even if signing failed; the cause
  // is then the failure reported here, not the later ones.
  std::string signed_text(const std::string& content = "") {
    clskiveop* const profile = make(profile_text(content));
    EXPECT_EQ(clskiveo_profileSign(profile, CLSKIVEO_PEER, 0, nullptr), 0u);
    return text_of(profile);
  }

  // A profile must come back exactly when the status is CLSKIVEO_OK. It is handed to keep() here,
  // so callers don't release it; *out is written on failure too, with null.
  uint32_t get(clskiveop** out = nullptr) {
    clskiveop* profile = nullptr;
    const uint32_t status = clskiveo_getProfileEx(context_, 2, &profile);
    if (profile) keep(profile);
    EXPECT_EQ(profile != nullptr, status == CLSKIVEO_OK);
    if (out) *out = profile;
    return status;
  }
};

TEST_F(DaemonCallTest, GetsTheProfile) {
  EXPECT_EQ(get(), CLSKIVEO_NO_DAEMON);
  clskiveop* profile;
  {
    // The block bounds the daemon's life: the same request finds none before it and none after it.
    const ProfileDaemon daemon(ProfileDaemon::reply(CLSKIVEOM_OK, signed_text()));
    ASSERT_EQ(get(&profile), 0u);
    char* name = nullptr;
    EXPECT_EQ(clskiveo_profileGetXmlAttrVal(profile, &name, nullptr, "ClusterName", &kRoot, nullptr), 0u);
    EXPECT_NE(taken(name), "");
    // A second request with the same pointer; the first profile stays with keep().
    ASSERT_EQ(get(&profile), 0u);
    EXPECT_EQ(clskiveo_profileVerify(profile, CLSKIVEO_PEER), CLSKIVEO_SIG_VALPEER);
  }
  EXPECT_EQ(get(), CLSKIVEO_NO_DAEMON);
}

/// Elements without a namespace stand in one that the message declares.
TEST_F(DaemonCallTest, GetsTheProfileAsItWasSigned) {
  constexpr char kMessageUri[] = "http://xmlns.quarvex/2005/12/kiveo-message#";
  // The length leaves out the terminating null, which sizeof counts.
  const clsxutil_step kForeign{"plain", 5, kMessageUri, sizeof kMessageUri - 1, 0};
  const ProfileDaemon daemon(ProfileDaemon::reply(CLSKIVEOM_OK, signed_text("<plain/>")));
  clskiveop* profile;
  ASSERT_EQ(get(&profile), 0u);
  // <plain/> has no prefix, so inside the message it could take the message's default namespace.
  // This step would then find it, and the profile would no longer be the one that was signed,
  // which the next check would show.
  EXPECT_EQ(clskiveo_profileGetXmlElem(profile, &kForeign, nullptr), nullptr);
  EXPECT_EQ(clskiveo_profileVerify(profile, CLSKIVEO_PEER), CLSKIVEO_SIG_VALPEER);
}

/// The pieces of a reply with this header line in place of its length, and a body.
std::vector<std::string> reply_with(const std::string& line, const std::string& body = "<x/>") {
  // The empty line ends the header, and the body follows as a piece of its own. The default body
  // has 4 bytes, so "Content-Length: 4" fits it and "Content-Length: 5" promises a byte that does
  // not come.
  return {"HTTP/1.0 200 OK\r\nServer: KiveoD/1.0\r\n" + line + "\r\n\r\n", body};
}

TEST_F(DaemonCallTest, TellsWhatTheDaemonAnswers) {
  constexpr int kMostAttempts = 500;
  const std::string good = signed_text();
  std::string changed = good;
  // ClusterName=" has 13 characters, so this overwrites the first letter of the value. The profile
  // stays well-formed and keeps its length; just the signature no longer fits. The name must not
  // begin with X already.
  changed.replace(changed.find("ClusterName=\"") + 13, 1, "X");
  // Rows without a number of attempts expect one. A daemon that calls the client too old still
  // counts as a success if it sends a profile; without one the same answer is malformed.
  const struct {
    const char* name;
    ProfileDaemon::Answer answer;
    uint32_t status;
    int attempts = 1;
  } rows[] = {
      {"too old, but a profile", ProfileDaemon::reply(CLSKIVEOM_TOO_OLD, good), CLSKIVEO_OK},
      {"no profile", ProfileDaemon::reply(CLSKIVEOM_OK), CLSKIVEO_ERR},
      {"too old, and no profile", ProfileDaemon::reply(CLSKIVEOM_TOO_OLD), CLSKIVEO_XML_NWF},
      {"unsigned", ProfileDaemon::reply(CLSKIVEOM_OK, profile_text()), CLSKIVEO_SIG_UNSIGNED},
      {"changed", ProfileDaemon::reply(CLSKIVEOM_OK, changed), CLSKIVEO_SIG_INVALID},
      {"refused", ProfileDaemon::reply(CLSKIVEOM_BAD_HOST, good), CLSKIVEO_ERR},
      {"bad signature", ProfileDaemon::reply(CLSKIVEOM_BAD_SIGNATURE, good), CLSKIVEO_SIG_INVALID},
      {"fault", ProfileDaemon::fail(CLSKIVEO_NOT_MEMBER), CLSKIVEO_NOT_MEMBER},
      {"busy", ProfileDaemon::fail(CLSKIVEO_CALL_AGAIN), CLSKIVEO_TIMEOUT, kMostAttempts},
      {"400", ProfileDaemon::send({"HTTP/1.0 400 Bad\r\n\r\n"}), CLSKIVEO_XML_NWF},
      {"501", ProfileDaemon::send({"HTTP/1.0 501 No\r\n\r\n"}), CLSKIVEO_UNSUPPORTED},
      {"500", ProfileDaemon::send({"HTTP/1.0 500 No\r\nContent-Length: 1\r\n\r\n"}), CLSKIVEO_ERR},
      {"foreign line", ProfileDaemon::send(reply_with("Connection: close")), CLSKIVEO_ERR},
      {"endless line", ProfileDaemon::send({"HTTP/1.0 200 OK\r\nHost: " + std::string(20'000, 'x')}),
       CLSKIVEO_ERR},
      {"length 0", ProfileDaemon::send(reply_with("Content-Length: 0")), CLSKIVEO_ERR},
      {"too long", ProfileDaemon::send(reply_with("Content-Length: 262144")), CLSKIVEO_TOO_BIG},
      {"cut", ProfileDaemon::send(reply_with("Content-Length: 5")), CLSKIVEO_COMM_ERR},
      {"no SOAP", ProfileDaemon::send(reply_with("Content-Length: 4")), CLSKIVEO_XML_ERR},
      {"silence", ProfileDaemon::send({}), CLSKIVEO_COMM_TIMEOUT},
  };
  for (const auto& row : rows) {
    SCOPED_TRACE(row.name);
    const ProfileDaemon daemon(row.answer);
    EXPECT_EQ(get(), row.status);
    EXPECT_EQ(daemon.calls(), row.attempts + 1);  // one connection only tests whether there is a daemon
    // Each row starts a new daemon and expects the testing connection again, so the context must
    // not go on with what it knows of the last one.
    clskiveoDaemonLost(context_, 1);
  }
}

TEST_F(DaemonCallTest, OffersSignedProfilesOnly) {
  const ProfileDaemon daemon(ProfileDaemon::reply(CLSKIVEOM_DUPLICATE));
  clskiveop* const profile = make(profile_text());
  // The daemon would answer "duplicate", so this status shows that the missing signature is found
  // first. Once signed, the same profile gets the daemon's answer.
  EXPECT_EQ(clskiveo_profileUpdate(profile), CLSKIVEO_SIG_UNSIGNED);
  ASSERT_EQ(clskiveo_profileSign(profile, CLSKIVEO_PEER, 0, nullptr), 0u);
  EXPECT_EQ(clskiveo_profileUpdate(profile), CLSKIVEO_DUPLICATE);
  EXPECT_EQ(clskiveo_profileUpdate(nullptr), CLSKIVEO_ERR);
}

TEST_F(DaemonCallTest, WhatNobodyAskedForIsNotJudged) {
  const ProfileDaemon daemon(ProfileDaemon::reply(CLSKIVEOM_OK, profile_text()));  // unsigned
  // Both calls get the same unsigned profile back. The update has no place for it and succeeds;
  // the second call asks for it through &reply, so it is checked, refused and not handed out.
  clskiveop *const profile = make(signed_text()), *reply = nullptr;
  EXPECT_EQ(clskiveo_profileUpdate(profile), 0u);
  EXPECT_EQ(clskiveo_profileCallUrlInt(context_, profile, nullptr, nullptr, CLSKIVEOM_PUT_PROFILE, 0, 1,
                                       nullptr, nullptr, nullptr, nullptr, &reply),
            CLSKIVEO_SIG_UNSIGNED);
  EXPECT_EQ(reply, nullptr);
}

TEST_F(DaemonCallTest, ReadsTheCacheOnlyWhileNoDaemonRuns) {
  clskiveop* profile = nullptr;
  EXPECT_EQ(clskiveo_getCachedProfileEx(context_, 1, 0, &profile), CLSKIVEO_NO_PROFILE);
  write_file(home_.folder("profiles/peer") + "/profile.xml", signed_text());
  ASSERT_EQ(clskiveo_getCachedProfileEx(context_, 1, 0, &profile), 0u);
  keep(profile);
  {
    const ProfileDaemon daemon(ProfileDaemon::reply(CLSKIVEOM_OK));
    // The file is still there, but a running daemon makes this call pass it over. The pointer held
    // the profile read before, so the null shows that the call clears it. The variant without Ex
    // reads the file all the same.
    EXPECT_EQ(clskiveo_getCachedProfileEx(context_, 1, 0, &profile), CLSKIVEO_NO_PROFILE);
    EXPECT_EQ(profile, nullptr);
    ASSERT_EQ(clskiveo_getCachedProfile(context_, 0, &profile), 0u);
    keep(profile);
  }
  ASSERT_EQ(clskiveo_getCachedProfileEx(context_, 1, 0, &profile), 0u) << "the daemon has ended";
  keep(profile);
}

TEST_F(DaemonCallTest, EndsTheDaemon) {
  EXPECT_EQ(clskiveo_killServer(context_), CLSKIVEO_NO_DAEMON);
  {
    const ProfileDaemon daemon(ProfileDaemon::reply(CLSKIVEOM_OK));
    EXPECT_EQ(clskiveo_killServer(context_), 0u);
  }
  for (const auto& [refusal, status] :
       {std::pair(CLSKIVEOM_ERROR, CLSKIVEO_ERR), std::pair(CLSKIVEOM_TOO_OLD, CLSKIVEO_TOO_OLD),
        std::pair(CLSKIVEOM_RETRY, CLSKIVEO_CALL_AGAIN)}) {
    const ProfileDaemon daemon(ProfileDaemon::reply(refusal));
    // Each refusal looks the same to the caller of clskiveo_killServer. The daemon still counts as
    // found afterwards, and the plain call below tells the refusals apart.
    EXPECT_EQ(clskiveo_killServer(context_), CLSKIVEO_ERR);
    EXPECT_EQ(clskiveoDaemonFound(context_, 1), 1u);
    EXPECT_EQ(clskiveo_profileCallUrl(context_, nullptr, nullptr, nullptr, CLSKIVEOM_KILL, nullptr), status);
  }
}

}  // namespace
}  // namespace qvx::profile_test
