/*
 * Puts an enveloped signature into a profile and checks the one that it carries. Signing works on
 * a copy whose text is written anew from the signed tree, so text and document agree. Verifying
 * first demands exactly one signature of a strict shape and then tries the requested identities in
 * turn. With the context's own keys, both ways get a second attempt after Security has renewed its
 * keys; a caller's key gets just one.
 */
#include "profile/keys/signing.h"

#include <array>

#include "platform/text.h"
#include "profile/core/calls.h"
#include "xml/identifiers.h"
#include "xml/signature.h"
#include "xml/writer.h"

namespace qvx::profile {
namespace {

std::vector<xml::Node*> signatures_in(xml::Document& document) {
  return xml::elements_named(document, kSignatureUri, "Signature");
}

/// Nobody signs what stands beside SignedInfo in a signature, so there must be nothing that a reader could
/// take for a part of the profile.
bool holds_nothing_else(const xml::Node& signature) {
  // The elements must come in this order and nothing may follow: SignedInfo, SignatureValue
  // passes, but a KeyInfo behind them makes count 2 and is refused.
  constexpr std::string_view kParts[] = {"SignedInfo", "SignatureValue"};
  size_t count = 0;
  for (const xml::Node* part = signature.first_child(); part; part = part->next()) {
    if (!part->is_element()) continue;
    // The test of count comes first, since kParts[2] would lie outside the array.
    if (count == std::size(kParts) || !part->is_element(kSignatureUri, kParts[count])) return false;
    ++count;
  }
  if (count != std::size(kParts)) return false;
  // The last child may be whitespace, so this walks back to an element. One exists because two
  // were counted, and it is SignatureValue, which may hold nothing but text nodes.
  const xml::Node* value = signature.last_child();
  while (!value->is_element()) value = value->previous();
  for (const xml::Node* text = value->first_child(); text; text = text->next()) {
    if (text->type() != xml::NodeType::text) return false;
  }
  return true;
}

/// Whether this identity signed the profile.
uint32_t verify_as(Profile& profile, uint32_t identity, CallersKey key) {
  const Context& context = profile.context();
  const auto keys = key ? nullptr : context.security->keys_of(identity);
  const auto signatures = signatures_in(profile.document());
  if (signatures.empty()) return CLSKIVEO_SIG_UNSIGNED;
  // With two signatures it would be open which one vouches for the profile, so neither is tried.
  if (signatures.size() > 1) return CLSKIVEO_BAD_PROFILE;
  if (!holds_nothing_else(*signatures.front())) return CLSKIVEO_SIG_INVALID;

  // Starts as undefined, so that a call that sets no verdict ends in CLSKIVEO_ERR and not in a
  // valid result.
  uint32_t found = CLSXDSIG_UNDEFINED;
  must(
      status_of_xml(key ? clsxdsig_CKVerify(context.signatures.get(), key, signatures.front(), &found)
                        : clsxdsig_Verify(context.signatures.get(), keys.get(), signatures.front(), &found)));
  if (found == CLSXDSIG_VALID) {
    return identity == CLSKIVEO_PEER ? CLSKIVEO_SIG_VALPEER : CLSKIVEO_SIG_VALAUTH;
  }
  return found == CLSXDSIG_INVALID ? CLSKIVEO_SIG_INVALID : CLSKIVEO_ERR;
}

/// Whether no other identity can change the result.
bool is_final(uint32_t result) {
  switch (result) {
    case CLSKIVEO_SIG_VALPEER:
    case CLSKIVEO_SIG_VALAUTH:
    case CLSKIVEO_SIG_UNSIGNED:
    case CLSKIVEO_SIG_WALLETDIF:
    case CLSKIVEO_BAD_PROFILE:
    case CLSKIVEO_MEMORY:
      return true;
    default:
      return false;
  }
}

// Tries the peer before the authority and keeps the last result unless a final one ends the loop.
// If the peer's keys give INVALID and the authority's match, the answer is VALAUTH; if the
// authority has no key, its NO_KEY replaces the INVALID. No matching bit leaves CLSKIVEO_OK.
uint32_t verify_once(Profile& profile, uint32_t identities, CallersKey key) {
  uint32_t result = CLSKIVEO_OK;
  for (const uint32_t identity : {CLSKIVEO_PEER, CLSKIVEO_AUTHORITY}) {
    if (!(identities & identity)) continue;
    result = result_of([&] { return verify_as(profile, identity, key); });
    if (is_final(result)) break;
  }
  return result;
}

// The original stays untouched. The order matters: old signatures go before the template is added,
// the template is filled in by signing, and the text is written last so that it includes the
// signature value.
Profile sign_once(const Profile& profile, uint32_t identity, CallersKey key) {
  const Context& context = profile.context();
  const auto keys = key ? nullptr : context.security->keys_of(identity);
  Profile copy(profile);
  copy.set_document(copy.root());  // what others will read: neither a document type nor what stands beside it
  xml::Document& document = copy.document();
  clsxdsig_UtilUnsign(context.xml.get(), &document);
  must(status_of_xml(
      clsxdsig_AddEnvlpdRSASha1Templ(context.xml.get(), &context.callbacks, &document, document.root(), 0)));
  const auto signatures = signatures_in(document);
  // A Signature element that is still somewhere else in the profile would make front() ambiguous,
  // and verify_as would refuse the result anyway.
  if (signatures.size() != 1) throw Failure(CLSKIVEO_BAD_PROFILE);
  must(status_of_xml(key ? clsxdsig_CKSign(context.signatures.get(), key, signatures.front())
                         : clsxdsig_Sign(context.signatures.get(), keys.get(), signatures.front())));
  std::string text;
  write_tree(document, text);
  if (text.size() > Profile::kLongestText) throw Failure(CLSKIVEO_TOO_BIG);
  copy.settle(std::move(text));
  return copy;
}

// A null or empty claim contradicts nothing, and case is ignored: "CSS1" agrees with "css1".
bool claims_another(const char* claimed, const std::string& real) {
  return claimed && *claimed && !iequals(claimed, real);
}

}  // namespace

uint32_t verify(Profile& profile, uint32_t identities, CallersKey key) {
  Security& security = *profile.context().security;
  // Read before the first attempt, so that renew is told which keys that attempt started from.
  const uint32_t generation = security.generation();
  const uint32_t result = verify_once(profile, identities, key);
  // Only these two results can be due to outdated keys. An unsigned profile, for one, stays
  // unsigned whatever keys are loaded.
  const bool needs_other_keys = !key && (result == CLSKIVEO_SIG_INVALID || result == CLSKIVEO_NO_KEY);
  return needs_other_keys && security.renew(generation) ? verify_once(profile, identities, key) : result;
}

// Parses, then verifies, and only then compares the name and version, so the values compared are
// ones that a signature covers. Each failure is traced with the address of the profile.
void verify_for_call(Profile& profile, const char* cluster, const char* version) {
  const Context& context = profile.context();
  const void* const place = &profile;
  if (result_of([&] { profile.document(); }) != CLSKIVEO_OK) {
    KIVEO_FAIL(context, CLSKIVEO_BAD_PROFILE, "Invalid (NWF) profile %p", place);
  }
  const uint32_t result = verify(profile, CLSKIVEO_PEER | CLSKIVEO_AUTHORITY);
  if (result != CLSKIVEO_SIG_VALPEER && result != CLSKIVEO_SIG_VALAUTH) {
    KIVEO_FAIL(context, result, "Profile failed to verify.  prf=%p", place);
  }
  KIVEO_TRACE_RESULT(context, 3, result, "Profile verified.  prf=%p", place);
  const std::string* const name = profile.value("ClusterName");
  if (!name) KIVEO_FAIL(context, CLSKIVEO_BAD_PROFILE, "profile %p has no cname", place);
  if (claims_another(cluster, *name)) {
    KIVEO_FAIL(context, CLSKIVEO_BAD_PROFILE, "profile %p cname \"%s\" does not match claimed cname \"%s\"",
               place, name->c_str(), cluster);
  }
  const std::string& sequence = *profile.sequence().text;
  if (claims_another(version, sequence)) {
    KIVEO_FAIL(context, CLSKIVEO_BAD_PROFILE,
               "profile %p version \"%s\" does not match claimed version \"%s\"", place, sequence.c_str(),
               version);
  }
}

// Reads the first DigestValue without verifying anything; a signature that lacks one also gives an
// empty string.
std::string signed_digest(Profile& profile) {
  const auto signatures = signatures_in(profile.document());
  const xml::Node* const digest =
      signatures.empty() ? nullptr : xml::element_named(*signatures.front(), kSignatureUri, "DigestValue");
  return digest ? first_text(*digest) : "";
}

Profile signed_copy(const Profile& profile, uint32_t identity, CallersKey key) {
  Security& security = *profile.context().security;
  const uint32_t generation = security.generation();
  try {
    return sign_once(profile, identity, key);
  } catch (const Failure& failure) {
    // Only a missing key of the context's own is worth a second attempt. The plain throw passes
    // the first failure on, and the retry stands outside the handler, so its failure goes straight
    // to the caller.
    if (key || failure.status != CLSKIVEO_NO_KEY || !security.renew(generation)) throw;
  }
  return sign_once(profile, identity, key);
}

}  // namespace qvx::profile
