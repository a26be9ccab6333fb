#include <set>

#include "platform/xml/parser.h"
#include "qvx/clsxdsig.h"
#include "xml/failure.h"
#include "xml/identifiers.h"

using namespace qvx;
using xml::Node;

namespace {

constexpr char kInclusive[] = "http://www.w3.org/TR/2001/REC-xml-c14n-20010315";
constexpr char kExclusive[] = "http://www.w3.org/2001/10/xml-exc-c14n#";

/// The prefixes that the elements of a document declare, with a blank between them.
std::string declared_prefixes(const Node& document) {
  std::set<std::string_view> prefixes;
  for (const Node* element = document.first_child(); element; element = element->next_below(&document)) {
    for (const Node* attribute = element->first_attribute(); attribute; attribute = attribute->next()) {
      if (attribute->declares_namespace() && attribute->declared_prefix())
        prefixes.insert(*attribute->declared_prefix());
    }
  }
  std::string list;
  for (const std::string_view prefix : prefixes) list.append(list.empty() ? "" : " ").append(prefix);
  return list;
}

std::string signature_template(const std::string& form, const std::string& parameter) {
  const std::string uri(kSignatureUri);
  return "<ds:Signature xmlns:ds=\"" + uri + "\"><ds:SignedInfo><ds:CanonicalizationMethod Algorithm=\"" +
         form + "\"/><ds:SignatureMethod Algorithm=\"" + uri +
         "rsa-sha1\"/><ds:Reference URI=\"\"><ds:Transforms><ds:Transform Algorithm=\"" + uri +
         "enveloped-signature\"/><ds:Transform Algorithm=\"" + form + "\">" + parameter +
         "</ds:Transform></ds:Transforms><ds:DigestMethod Algorithm=\"" + uri +
         "sha1\"/><ds:DigestValue/></ds:Reference></ds:SignedInfo><ds:SignatureValue/></ds:Signature>";
}

bool is_signature(const Node& node) { return node.is_element(kSignatureUri, "Signature"); }

/// Removes all signatures in a node but `kept`, and says whether there were any. Those inside another one go
/// with it.
bool remove_signatures(Node& root, const Node* kept) {
  bool removed = false;
  for (Node *node = &root, *next; node; node = next) {
    if (!is_signature(*node) || node == kept || !node->parent()) {
      next = node->next_below(&root);
      continue;
    }
    next = node->next_behind(&root);
    node->detach();
    removed = true;
  }
  return removed;
}

}  // namespace

uint64_t clsxdsig_AddEnvlpdRSASha1Templ(qvx_xml*, const clscb*, qvx_xml_node* document, qvx_xml_node* parent,
                                        uint32_t inclusive) {
  return result_of([&] {
    xml::Document& owner = document->document();
    const std::string text =
        inclusive
            ? signature_template(kInclusive, "")
            : signature_template(kExclusive, std::string(" <InclusiveNamespaces xmlns=\"") + kExclusive +
                                                 "\" PrefixList=\"" + declared_prefixes(owner) + "\"/>");
    if (!parent) parent = owner.root() ? owner.root() : &owner;
    parent->insert(xml::parse_fragment(owner, text));
  });
}

uint64_t clsxdsig_UtilGet1stSignature(qvx_xml*, qvx_xml_node* node, qvx_xml_node** signature,
                                      uint32_t* count) {
  Node* first = nullptr;
  uint32_t found = 0;
  for (Node* below = node; below; below = below->next_below(node)) {
    if (is_signature(*below) && ++found == 1) first = below;
  }
  if (found > 1) remove_signatures(*node, first);
  if (signature) *signature = first;
  if (count) *count = found;
  return CLSXERR_OK;
}

uint64_t clsxdsig_UtilUnsign(qvx_xml*, qvx_xml_node* node) { return remove_signatures(*node, nullptr); }
