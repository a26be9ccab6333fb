/*
 * Lets callers who hold a profile handle sign, verify and canonicalise it. Each function hands its
 * own name and a lambda to on_profile, which supplies the Profile behind the handle. The signing
 * and verifying is done by signed_copy and verify, while canonical text is made here from the
 * parsed document.
 */
#include "platform/xml/parser.h"
#include "profile/document/profile_call.h"
#include "profile/keys/signing.h"
#include "qvx/clskiveo_signature.h"
#include "qvx/clsxc14n.h"

using namespace qvx;
using namespace qvx::profile;

namespace {

uint32_t sign(clskiveop* handle, const char* function, uint32_t identity, CallersKey key, bool in_place,
              clskiveop** out) {
  if (out) *out = in_place ? handle : nullptr;
  return on_profile(handle, function, [&](Profile& profile) {
    Profile copy = signed_copy(profile, identity, key);
    // The profile is replaced only once signed_copy has returned, so a failed signing leaves it as
    // it was.
    if (in_place) {
      profile = std::move(copy);
    } else if (out) {
      *out = add_profile(std::make_shared<Profile>(std::move(copy)));
    }
  });
}

}  // namespace

uint32_t clskiveo_profileSign(clskiveop* profile, uint32_t identity, uint32_t copy,
                              clskiveop** signed_profile) {
  return sign(profile, __func__, identity, nullptr, !copy, signed_profile);
}

uint32_t clskiveo_profileCKSign(clskiveop* profile, uint32_t identity, const clsxsecCK* key, uint32_t copy,
                                clskiveop** signed_profile) {
  if (!key) return CLSKIVEO_ERR;
  return sign(profile, __func__, identity, key, !copy, signed_profile);
}

uint32_t clskiveo_profileVerify(clskiveop* handle, uint32_t identities) {
  return on_profile(handle, __func__, [&](Profile& profile) { return verify(profile, identities); });
}

uint32_t clskiveo_profileCKVerify(clskiveop* handle, uint32_t identities, const clsxsecCK* key) {
  if (!key) return CLSKIVEO_ERR;
  return on_profile(handle, __func__, [&](Profile& profile) { return verify(profile, identities, key); });
}

uint32_t clskiveo_profileC14N(clskiveop* handle, uint32_t exclusive, const char* prefixes, uint32_t comments,
                              uint32_t discard_whitespace, char** text) {
  *text = nullptr;
  return on_profile(handle, __func__, [&](Profile& profile) {
    const Context& context = profile.context();
    xml::Document* document = &profile.document();
    // Declared outside the branch because document may point into it until clsxc14n_DocC14N has
    // finished.
    std::unique_ptr<xml::Document> other;
    if (discard_whitespace) {
      try {
        // Parses the text again instead of stripping the profile's own document, which keeps its
        // whitespace.
        other = xml::parse(profile.text(), {.discard_whitespace = true});
      } catch (const xml::ParseError&) {
        throw Failure(CLSKIVEO_BAD_PROFILE);
      }
      document = other.get();
    }
    constexpr uint64_t kSize = 10240, kStep = 1024;
    clsxc14n_DocC14N(&context.callbacks, context.xml.get(), document, exclusive, prefixes, comments, kSize,
                     kStep, text);
    // The outcome is judged by the text alone: a null pointer after the call is the failure.
    if (!*text) throw Failure(CLSKIVEO_ERR);
  });
}
