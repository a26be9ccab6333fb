// Documents are signed and written, and must pass when they are read again. Then they are changed: whatever
// still passes must show a reader what was signed.

#include <openssl/evp.h>
#include <openssl/rsa.h>
#include <openssl/x509.h>

#include <algorithm>
#include <cstdlib>

#include "documents.h"
#include "platform/text.h"
#include "platform/xml/parser.h"
#include "qvx/clsxdsig.h"
#include "xml/identifiers.h"
#include "xml/writer.h"

namespace {

using namespace qvx;
using xml::Node;

/// The signature's own elements, which nobody takes for content.
bool belongs_to_signature(const Node& element) {
  return element.uri() && *element.uri() == kSignatureUri && element.name()->qualified->starts_with("ds:");
}

/// All that a reader can find below a node, but for blanks around texts. Comments are not signed, nor is
/// where a namespace is declared.
std::string content_below(const Node& root) {
  std::string content;
  for (const Node* node = &root; node; node = node->next_below(&root)) {
    const Node& element = node->is_text() ? *node->parent() : *node;
    if (!element.is_element() || belongs_to_signature(element)) continue;
    if (node->is_text()) {
      // One text must not become two: many readers take the first.
      if (!node->is_blank()) content.append("[").append(trim(node->value())).append("]");
      continue;
    }
    content.append("<").append(*node->name()->qualified);
    std::vector<std::string> attributes;
    for (const Node* attribute = node->first_attribute(); attribute; attribute = attribute->next()) {
      if (!attribute->declares_namespace())
        attributes.push_back(" " + *attribute->name()->qualified + "=" + attribute->value());
    }
    std::sort(attributes.begin(), attributes.end());
    for (const std::string& attribute : attributes) content += attribute;
    content += ">";
  }
  return content;
}

class Signer {
 public:
  Signer() {
    EVP_PKEY* const key = EVP_RSA_gen(1024);
    private_key_ = record(CLSXSEC_RSA_PRIVATE, key, i2d_PrivateKey);
    public_key_ = record(CLSXSEC_RSA_PUBLIC, key, i2d_PUBKEY);
    EVP_PKEY_free(key);
    clsxdsig_Init(clskgcbGetDefaultCallbacks(), 0, 0, 0, nullptr, nullptr, &context_);
  }

  /// False when the document cannot be signed.
  bool sign(xml::Document& document) const {
    clsxdsig_UtilUnsign(nullptr, &document);
    Node* signature;
    clsxdsig_AddEnvlpdRSASha1Templ(nullptr, clskgcbGetDefaultCallbacks(), &document, nullptr, 0);
    clsxdsig_UtilGet1stSignature(nullptr, &document, &signature, nullptr);
    return !clsxdsig_CKSign(context_, &private_key_, signature);
  }

  bool accepts(xml::Document& document) const {
    Node* signature;
    clsxdsig_UtilGet1stSignature(nullptr, &document, &signature, nullptr);
    uint32_t found;
    return signature && !clsxdsig_CKVerify(context_, &public_key_, signature, &found) &&
           found == CLSXDSIG_VALID;
  }

 private:
  static clsxsecCK record(uint32_t kind, const EVP_PKEY* key,
                          int (*encode)(const EVP_PKEY*, unsigned char**)) {
    unsigned char* bytes = nullptr;
    clsxsecCK record{};
    record.kind = kind;
    record.length = uint32_t(encode(key, &bytes));
    record.data = bytes;
    return record;
  }

  clsxsecCK private_key_, public_key_;
  clsxdsigctx* context_;
};

/// Puts pieces of markup in front of tags, or removes what stands between two of them.
std::string changed(std::string text, std::string_view changes) {
  static constexpr std::array kPieces{
      "<b/>",
      "text",
      "<!---->",
      "<![CDATA[",
      "]]>",
      "<![CDATA[]]>",
      "<ds:KeyInfo><b/></ds:KeyInfo>",
      "<ds:KeyInfo><b xmlns='http://www.w3.org/2000/09/xmldsig#'/></ds:KeyInfo>",
      "<ds:Object><b/></ds:Object>",
      "<ds:Signature xmlns:ds='http://www.w3.org/2000/09/xmldsig#'><b/></ds:Signature>",
      "<a xmlns='http://www.w3.org/2000/09/xmldsig#'><b xmlns=''/></a>",
      "<?do it?>",
      " "};
  for (; changes.size() >= 2; changes.remove_prefix(2)) {
    const auto tag = [&](size_t from) { return std::min(text.find('<', from), text.size()); };
    const size_t place = tag(uint8_t(changes[0]) * text.size() / 256);
    const size_t piece = uint8_t(changes[1]);
    if (piece < kPieces.size())
      text.insert(place, kPieces[piece]);
    else if (piece < 128)
      text.erase(place, tag(place + 1) - place);
    else if (place < text.size())
      text[place + piece % 64 % (text.size() - place)] ^= 1;
  }
  return text;
}

}  // namespace

/// The first byte says how many of the others make the document; the rest are changes.
extern "C" int LLVMFuzzerTestOneInput(const char* data, size_t size) try {
  static const Signer& signer = *new Signer;
  if (!size) return 0;
  const std::string_view input(data + 1, size - 1);
  const size_t length = std::min<size_t>(uint8_t(data[0]), input.size());
  const auto document = xml::parse(kDocumentType + document_from(input.substr(0, length)));
  if (!signer.sign(*document)) return 0;
  if (!signer.accepts(*document)) std::abort();
  std::string text;
  write_tree(*document, text);
  if (!signer.accepts(*xml::parse(text))) std::abort();

  const auto copy = xml::parse(changed(text, input.substr(length)));
  if (signer.accepts(*copy) && content_below(*copy) != content_below(*document)) std::abort();
  return 0;
} catch (const xml::ParseError&) {
  return 0;
}
