// Signing profiles, and telling who did.

#include <gmock/gmock.h>

#include <thread>

#include "profile/core/calls.h"
#include "profile/keys/signing.h"
#include "profile/profile_fixture.h"
#include "qvx/clskiveo_key.h"
#include "qvx/clskiveo_signature.h"

using testing::HasSubstr;

namespace qvx::profile_test {
namespace {

// Accepts a signature of either identity; the result then tells which of the two it was.
constexpr uint32_t kBoth = CLSKIVEO_PEER | CLSKIVEO_AUTHORITY;
// A section with a value that the tests can look for, change or plant elsewhere in a signed text.
constexpr char kSecret[] = "<sp:CSS-Profile id=\"css\" DiscoveryString=\"disk\"/>";

struct ProfileSignatures : ProfileTest {
  ProfileSignatures() : ProfileTest(CLSKIVEO_THREADED | CLSKIVEO_NO_DISCOVERY) {}

  // Wraps a PEM text as a key record without copying it: data points into the string, so the
  // string must outlive the record. The const_cast is only there because the field isn't const.
  static clsxsecCK record(const std::string& key) {
    clsxsecCK record{};
    record.kind = CLSXSEC_RSA_PRIVATE;
    record.data = const_cast<char*>(key.data());
    record.length = uint32_t(key.size());
    return record;
  }

  /// The text of a profile that somebody signed.
  std::string signed_by(const TestIdentity& signer, const std::string& text = profile_text(kSecret)) {
    clskiveop* const profile = make(text);
    // The key is handed over directly instead of coming from the context's wallets, so an identity
    // that those wallets don't know can sign as well.
    const clsxsecCK key = record(signer.private_key);
    EXPECT_EQ(clskiveo_profileCKSign(profile, CLSKIVEO_PEER, &key, 0, nullptr), 0u);
    return text_of(profile);
  }

  // Replaces the first occurrence only. If there is none, the test fails and the text comes back
  // unchanged, since replace() would throw for a place of npos.
  static std::string replaced(std::string text, const std::string& what, const std::string& with) {
    const size_t place = text.find(what);
    EXPECT_NE(place, text.npos) << what;
    return place == text.npos ? text : text.replace(place, what.size(), with);
  }
};

TEST_F(ProfileSignatures, tell_who_made_them) {
  const std::string by_peer = signed_by(home_.peer()), by_authority = signed_by(home_.authority());
  // Plants a whole section inside the signature element, leaving everything outside it as it was
  // signed. Such a text must count as invalid, or a reader that searches the document could take
  // unsigned content for signed.
  const std::string hidden = "<ds:KeyInfo>" + std::string(kSecret) + "</ds:KeyInfo></ds:Signature>";
  const std::string value_end = "</ds:SignatureValue>";
  // The identities are the signers that the caller accepts. The authority's signature gives
  // VALAUTH for kBoth but INVALID when only the peer is asked for. Asking for 4 gives OK, with no
  // word on who signed.
  const struct {
    const char* what;
    std::string text;
    uint32_t identities, result;
  } cases[] = {
      {"peer", by_peer, kBoth, CLSKIVEO_SIG_VALPEER},
      {"authority", by_authority, kBoth, CLSKIVEO_SIG_VALAUTH},
      {"authority for the peer", by_authority, CLSKIVEO_PEER, CLSKIVEO_SIG_INVALID},
      {"nobody asked for", by_peer, 4, CLSKIVEO_OK},
      {"unsigned", profile_text(), kBoth, CLSKIVEO_SIG_UNSIGNED},
      {"no XML", "<a", kBoth, CLSKIVEO_BAD_PROFILE},
      {"a stranger", signed_by(TestIdentity("Kiveo_peer")), kBoth, CLSKIVEO_SIG_INVALID},
      {"one character", replaced(by_peer, "\"disk\"", "\"dish\""), kBoth, CLSKIVEO_SIG_INVALID},
      {"a section in KeyInfo", replaced(by_peer, "</ds:Signature>", hidden), kBoth, CLSKIVEO_SIG_INVALID},
      {"an empty KeyInfo", replaced(by_peer, "</ds:Signature>", "<ds:KeyInfo/></ds:Signature>"), kBoth,
       CLSKIVEO_SIG_INVALID},
      {"a section in the value", replaced(by_peer, value_end, kSecret + value_end), kBoth,
       CLSKIVEO_SIG_INVALID},
      {"two signatures", replaced(by_peer, "</kp:Kiveo", by_peer.substr(by_peer.find("<ds:Signature"))),
       kBoth, CLSKIVEO_BAD_PROFILE},
  };
  for (const auto& [what, text, identities, result] : cases) {
    clskiveop* const profile = make(text);
    // The second round must give the same answer as the first, so a verification may not leave
    // anything behind that changes the next one.
    for (int time = 0; time < 2; ++time) {
      EXPECT_STREQ(clskiveo_getErrStr(clskiveo_profileVerify(profile, identities)),
                   clskiveo_getErrStr(result))
          << what;
    }
    // Verifying only reads: neither the text nor the altered mark may change, not even for a
    // broken signature.
    EXPECT_EQ(text_of(profile), text);
    EXPECT_FALSE(clskiveo_profileIsAltered(profile));
  }
}

TEST_F(ProfileSignatures, take_the_place_of_older_ones) {
  clskiveop* const profile = make(signed_by(home_.authority()));
  // A change after signing leaves the old signature in the text, so the result is INVALID and not
  // UNSIGNED.
  ASSERT_EQ(clskiveo_profileSetXmlAttrVal(profile, "disk2", "DiscoveryString", &kCss, nullptr), 0u);
  EXPECT_EQ(clskiveo_profileVerify(profile, kBoth), uint32_t(CLSKIVEO_SIG_INVALID));

  clskiveop* copy = nullptr;
  // With 1 the signature goes into a new profile, which the test has to keep for release. The
  // source stays as it was, still altered and still with the authority's outdated signature.
  ASSERT_EQ(clskiveo_profileSign(profile, CLSKIVEO_PEER, 1, &copy), 0u);
  keep(copy);
  EXPECT_EQ(clskiveo_profileVerify(copy, kBoth), uint32_t(CLSKIVEO_SIG_VALPEER));
  EXPECT_FALSE(clskiveo_profileIsAltered(copy));
  EXPECT_TRUE(clskiveo_profileIsAltered(profile));

  // What is read again from its text is signed too, also as a part of another document.
  EXPECT_EQ(clskiveo_profileVerify(make(text_of(copy)), kBoth), uint32_t(CLSKIVEO_SIG_VALPEER));
  // Only the part from the root element on is embedded, because an XML declaration may not stand
  // inside another element.
  clskiveop* const message = make("<m>" + text_of(copy).substr(text_of(copy).find("<kp:")) + "</m>");
  clskiveop* const received = make();
  // The element is taken out of the foreign document again. Its signature must still hold,
  // although the text around it was different in between.
  ASSERT_EQ(clskiveo_profileSetXmlDom(received, clskiveo_profileGetXmlElem(message, &kRoot, nullptr)), 0u);
  EXPECT_EQ(clskiveo_profileVerify(received, kBoth), uint32_t(CLSKIVEO_SIG_VALPEER));

  clskiveop* same = nullptr;
  // With 0 the profile is signed in place and the same handle comes back, so there is no second
  // profile to release. The text must equal that of the copy, which means that signing the same
  // content twice gives the same bytes.
  ASSERT_EQ(clskiveo_profileSign(profile, CLSKIVEO_PEER, 0, &same), 0u);
  EXPECT_EQ(same, profile);
  EXPECT_EQ(text_of(profile), text_of(copy));
}

/// Comments aren't signed, so none may tell another digest.
TEST_F(ProfileSignatures, are_known_by_the_digest_that_was_signed) {
  std::string text = signed_by(home_.peer());
  // The lambda sees text by reference, so the second call reads the version with the comment in
  // it.
  const auto digest_in = [&] {
    clskiveop* const profile = make(text);
    EXPECT_EQ(clskiveo_profileVerify(profile, kBoth), CLSKIVEO_SIG_VALPEER);
    return profile::signed_digest(*profile::look_up<profile::Profile>(profile));
  };
  const std::string digest = digest_in();
  const size_t place = text.find(digest);
  ASSERT_NE(place, std::string::npos);
  // The comment lands directly before the digest, inside the same element, and splits its content
  // into two nodes. The signature still verifies, and the digest must come out whole and without
  // the comment.
  text.insert(place, "<!--another-->");
  EXPECT_EQ(digest_in(), digest);
}

/// Daemons get the element only.
TEST_F(ProfileSignatures, are_made_for_what_travels) {
  // The DOCTYPE gives the section a default attribute, Lease='disk2', which isn't written in the
  // element. A receiver that gets the element alone never sees this declaration.
  constexpr char kType[] = "<!DOCTYPE x [<!ATTLIST sp:CSS-Profile Lease CDATA 'disk2'><!ENTITY e 'f'>]>";
  for (const std::string beside : {kType, "<?beside it?>", "<!-- beside -->"}) {
    clskiveop* const profile = make(beside + profile_text(kSecret) + "<?behind it?>");
    ASSERT_EQ(clskiveo_profileSign(profile, CLSKIVEO_PEER, 0, nullptr), 0u) << beside;
    EXPECT_EQ(clskiveo_profileVerify(profile, kBoth), CLSKIVEO_SIG_VALPEER) << beside;
    // Hands over the root element only, without what stood before or behind it. If the signature
    // had covered anything of that, the first check could pass and this one would fail.
    clskiveop* const received = make();
    ASSERT_EQ(clskiveo_profileSetXmlDom(received, clskiveo_profileGetXmlElem(profile, &kRoot, nullptr)), 0u);
    EXPECT_EQ(clskiveo_profileVerify(received, kBoth), CLSKIVEO_SIG_VALPEER) << beside;
  }
}

TEST_F(ProfileSignatures, are_not_made_when_that_fails) {
  clskiveop* const profile = make(profile_text(kSecret));
  // An identity that isn't accepted at all gives BAD_ID, while a proper one whose private key this
  // context lacks gives NO_KEY.
  EXPECT_EQ(clskiveo_profileSign(profile, 3, 0, nullptr), uint32_t(CLSKIVEO_BAD_ID));
  EXPECT_EQ(clskiveo_profileSign(profile, CLSKIVEO_AUTHORITY, 0, nullptr), uint32_t(CLSKIVEO_NO_KEY));
  // The long value itself still fits, so setting it succeeds. The room left, less than 500
  // characters, is too little for a signature, so the limit is only hit while signing.
  const std::string most(profile::Profile::kLongestText - 500, 'x');
  ASSERT_EQ(clskiveo_profileSetXmlAttrVal(profile, most.c_str(), "DiscoveryString", &kCss, nullptr), 0u);
  const std::string before = text_of(profile);
  EXPECT_EQ(clskiveo_profileSign(profile, CLSKIVEO_PEER, 0, nullptr), uint32_t(CLSKIVEO_TOO_BIG));
  // A failed signing must leave no half-made signature behind: the text is the same as before, and
  // the profile counts as unsigned.
  EXPECT_EQ(text_of(profile), before);
  EXPECT_EQ(clskiveo_profileVerify(profile, kBoth), uint32_t(CLSKIVEO_SIG_UNSIGNED));
}

TEST_F(ProfileSignatures, are_checked_before_a_profile_takes_part_in_a_call) {
  const std::string good = signed_by(home_.peer());
  // Has a sequence number but no cluster name. Even properly signed, and asked for with an empty
  // name, it must be refused: a missing name doesn't match "".
  const std::string nameless = "<kp:Kiveo-Profile xmlns:kp='" CLSKIVEO_PROFILE_URI "' ProfileSequence='1'/>";
  // A null cluster or version isn't compared, and neither is an empty version. The cluster name is
  // compared without regard to case, so "CLU" passes, but as a whole, so "clu2" doesn't.
  const struct {
    std::string text;
    const char *cluster, *version;
    uint32_t result;
  } cases[] = {
      {good, nullptr, "", 0},
      {good, "CLU", "7", 0},
      {good, "clu2", nullptr, CLSKIVEO_BAD_PROFILE},
      {good, "clu", "8", CLSKIVEO_BAD_PROFILE},
      {signed_by(home_.peer(), nameless), "", nullptr, CLSKIVEO_BAD_PROFILE},
      {profile_text(), nullptr, nullptr, CLSKIVEO_SIG_UNSIGNED},
  };
  for (const auto& one : cases) {
    profile::Profile checked(profile::look_up<profile::Context>(context_));
    checked.set_text(one.text);
    // verify_for_call returns no status, so result_of runs it and turns its outcome into a code
    // that can be compared.
    EXPECT_EQ(profile::result_of([&] { profile::verify_for_call(checked, one.cluster, one.version); }),
              one.result)
        << one.text;
  }
}

TEST_F(ProfileSignatures, are_checked_by_many_threads_at_once) {
  const std::string text = signed_by(home_.authority());
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    // Each thread has a profile of its own; what they share is the context with its keys and the
    // constant text. An ASSERT that fails here only ends the lambda of its own thread.
    threads.emplace_back([&] {
      for (int time = 0; time < 5; ++time) {
        clskiveop* profile;
        ASSERT_EQ(clskiveo_makeProfile(context_, &profile), 0u);
        ASSERT_EQ(clskiveo_profileSetXmlText(profile, text.c_str()), 0u);
        EXPECT_EQ(clskiveo_profileVerify(profile, kBoth), uint32_t(CLSKIVEO_SIG_VALAUTH));
        clskiveo_profileDestroy(profile);
      }
    });
  }
  // The lambdas refer to locals of this test, so the threads must end before it does.
  for (std::thread& thread : threads) thread.join();
}

TEST_F(ProfileSignatures, stand_on_a_canonical_text) {
  clskiveop* const profile = make("<?xml version='1.0'?><a b='2' a='1'> <c/> </a>");
  // The canonical form drops the declaration, sorts the attributes, uses double quotes and writes
  // <c/> as a pair of tags. Blanks between elements are content and stay, unless the caller has
  // them discarded.
  const std::pair<uint32_t, std::string> cases[] = {{0, "<a a=\"1\" b=\"2\"> <c></c> </a>"},
                                                    {1, "<a a=\"1\" b=\"2\"><c></c></a>"}};
  for (const auto& [discard_whitespace, expected] : cases) {
    char* text;
    // Neither x nor y occurs in the document. The empty items in the list must be tolerated and
    // leave no trace in the result.
    ASSERT_EQ(clskiveo_profileC14N(profile, 1, ",x,,y", 0, discard_whitespace, &text), 0u);
    EXPECT_EQ(taken(text), expected);
  }
}

struct ProfileWithoutKeys : ProfileTest {};

// The profile is unsigned, yet the answer is INIT_FAILED and not UNSIGNED: without keys the
// signature isn't even looked at.
TEST_F(ProfileWithoutKeys, is_never_judged) {
  EXPECT_EQ(clskiveo_profileVerify(make(profile_text()), kBoth), uint32_t(CLSKIVEO_INIT_FAILED));
}

}  // namespace
}  // namespace qvx::profile_test
