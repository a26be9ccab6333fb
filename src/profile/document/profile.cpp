#include "profile/document/profile.h"

#include "platform/text.h"
#include "platform/xml/parser.h"
#include "profile/core/trace.h"
#include "xml/writer.h"

namespace qvx::profile {
namespace {

/// Makes sure that the document's text begins with a declaration.
void declare(xml::Document& document) {
  if (document.declaration) return;
  for (const xml::Node* node = document.first_child(); node; node = node->next()) {
    if (node->type() == xml::NodeType::instruction && *node->name()->qualified == "xml") return;
  }
  document.insert(document.instruction("xml", "version=\"1.0\" encoding=\"UTF-8\""), document.first_child());
}

/// Reads a text as XML, or fails with a result.
std::unique_ptr<xml::Document> parse(const Profile& profile, const std::string& text, uint32_t failure) {
  try {
    return xml::parse(text);
  } catch (const xml::ParseError& error) {
    KIVEO_FAIL(profile.context(), failure, "failed to parse profile p=%p dom=(nil): error %u, %s",
               static_cast<const void*>(&profile), error.number, error.what());
  }
}

/// Whether a prefix (null: none) is declared at an element or above it, as far as `root`.
bool is_declared(const xml::Node& root, const xml::Node* element, xml::Atom prefix) {
  for (;; element = element->parent()) {
    for (const xml::Node* attribute = element->first_attribute(); attribute; attribute = attribute->next()) {
      if (attribute->declares_namespace() && attribute->declared_prefix() == prefix) return true;
    }
    if (element == &root) return false;
  }
}

/// Whether an element would be read the same if it were a document of its own.
bool stands_alone(const xml::Node& root) {
  const auto is_known = [&](const xml::Node& element, const xml::Node& named) {
    const xml::Atom prefix = named.name()->prefix;
    return !named.uri() || *named.uri() == xml::kXmlUri || is_declared(root, &element, prefix);
  };
  for (const xml::Node* node = &root; node; node = node->next_below(&root)) {
    if (!node->is_element()) continue;
    if (!is_known(*node, *node)) return false;
    for (const xml::Node* attribute = node->first_attribute(); attribute; attribute = attribute->next()) {
      if (!attribute->declares_namespace() && !is_known(*node, *attribute)) return false;
    }
  }
  return true;
}

}  // namespace

bool is_profile_element(const xml::Node& node) {
  return node.is_element() && node.uri() && *node.uri() == kProfileStep.uri &&
         *node.name()->local == kProfileStep.name;
}

Profile::Profile(const Profile& other) : context_(other.context_), text_(other.text_) {
  if (!text_.empty()) {
    document();
  } else if (other.document_) {
    set_document(*other.document_);
  }
}

void Profile::clear() {
  sequence_.reset();
  document_.reset();
  text_.clear();
  altered_ = false;
}

void Profile::set_text(std::string text) {
  clear();
  text_ = std::move(text);
}

void Profile::set_document(const xml::Node& node) {
  std::string text;
  write_tree(node, text);
  auto copy = parse(*this, text, CLSKIVEO_XML_ERR);
  clear();
  adopt(std::move(copy));
}

void Profile::adopt(std::unique_ptr<xml::Document> document) {
  declare(*document);
  sequence_.reset();
  document_ = std::move(document);
  altered_ = false;
}

void Profile::adopt(std::unique_ptr<xml::Document> document, xml::Node& element) {
  if (!stands_alone(element)) return set_document(element);
  xml::OwnedNode root = element.detach();
  while (xml::Node* const rest = document->first_child()) rest->detach();
  document->declaration.reset();
  document->insert(std::move(root));
  clear();
  adopt(std::move(document));
}

const std::string& Profile::text() {
  if (!text_.empty()) return text_;
  if (!document_) KIVEO_FAIL(*context_, CLSKIVEO_BAD_PROFILE, "profile is empty");
  std::string text;
  write_tree(*document_, text);
  if (text.size() > kLongestText) {
    KIVEO_FAIL(*context_, CLSKIVEO_ERR, "text of profile is too long: %u bytes", unsigned(text.size()));
  }
  return text_ = std::move(text);
}

xml::Document& Profile::document() {
  if (!document_) adopt(parse(*this, text_, CLSKIVEO_BAD_PROFILE));
  return *document_;
}

xml::Node& Profile::root() { return *document().root(); }

void Profile::changed() {
  sequence_.reset();
  if (document_) text_.clear();  // else it's all there is
  altered_ = true;
}

void Profile::settle(std::string text) {
  text_ = std::move(text);
  altered_ = false;
}

Profile::Sequence Profile::sequence() {
  if (sequence_) return *sequence_;
  const std::string* const text = value("ProfileSequence");
  const auto number = text && !text->empty() ? to_number<uint32_t>(*text) : 0;
  if (!text || !number) {
    KIVEO_FAIL(*context_, CLSKIVEO_BAD_PROFILE, "profile has no sequence number but '%s'",
               text ? text->c_str() : "");
  }
  KIVEO_TRACE_RESULT(*context_, 4, CLSKIVEO_OK, "seq of p=%p is '%s'=%u", static_cast<void*>(this),
                     text->c_str(), *number);
  return *(sequence_ = Sequence{text, *number});
}

void Profile::set_sequence(const std::string& text) {
  const auto number = to_number<uint32_t>(text);
  if (!number) {
    KIVEO_FAIL(*context_, text.empty() ? CLSKIVEO_NOT_FOUND : CLSKIVEO_BAD_VALUE,
               "bad sequence value '%s' - not set into p=%p", text.c_str(), static_cast<void*>(this));
  }
  const uint32_t current = sequence().value;
  const int32_t difference = compare_sequences(current, *number);
  const uint32_t status = difference == 0  ? CLSKIVEO_DUPLICATE
                          : difference > 0 ? CLSKIVEO_TOO_OLD
                                           : CLSKIVEO_OK;
  KIVEO_TRACE_RESULT(*context_, 3, status, "set nseq='%s'=%u, oseq=%u cmp=%d", text.c_str(), *number, current,
                     int(difference));
  must(status);
  set_value("ProfileSequence", text.c_str());
}

}  // namespace qvx::profile
