#include "platform/soap.h"

namespace qvx::soap {
namespace {

xml::Node* child(const xml::Node* parent, std::string_view local) {
  xml::Node* node = parent ? parent->first_child() : nullptr;
  while (node &&
         !(node->is_element() && node->uri() && *node->uri() == kUri && *node->name()->local == local))
    node = node->next();
  return node;
}

xml::Node& append(xml::Node& parent, const char* qualified) {
  parent.insert(parent.document().element(qualified, kUri));
  return *parent.last_child();
}

std::string text_of(const xml::Node* element) {
  std::string text;
  const xml::Node* node = element ? element->first_child() : nullptr;
  for (; node; node = node->next()) {
    if (node->is_text()) text += node->value();
  }
  return text;
}

xml::Node* fault(const xml::Document& message) { return child(body(message), "Fault"); }

}  // namespace

std::unique_ptr<xml::Document> make_message() {
  auto message = std::make_unique<xml::Document>();
  xml::Node& envelope = append(*message, "env:Envelope");
  envelope.add_attribute("xmlns:env", xml::kXmlnsUri, kUri);
  append(envelope, "env:Body");
  return message;
}

xml::Node* envelope(const xml::Document& message) { return child(&message, "Envelope"); }
xml::Node* header(const xml::Document& message) { return child(envelope(message), "Header"); }
xml::Node* body(const xml::Document& message) { return child(envelope(message), "Body"); }

std::optional<Fault> find_fault(const xml::Document& message) {
  const xml::Node* const element = fault(message);
  if (!element) return std::nullopt;
  return Fault{.uri = text_of(child(element, "Node")),
               .code = text_of(child(child(element, "Code"), "Value")),
               .reason = text_of(child(child(element, "Reason"), "Text"))};
}

void add_fault(xml::Document& message, const Fault& fault) {
  xml::Node& element = append(*body(message), "env:Fault");
  append(append(element, "env:Code"), "env:Value").set_text(fault.code);
  xml::Node& reason = append(append(element, "env:Reason"), "env:Text");
  reason.add_attribute("xml:lang", xml::kXmlUri, "en");
  reason.set_text(fault.reason);
  append(element, "env:Node").set_text(fault.uri);
}

}  // namespace qvx::soap
