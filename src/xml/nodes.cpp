#include <new>

#include "platform/xml/characters.h"
#include "qvx/clsxutil.h"
#include "xml/context.h"

using namespace qvx::xml;

namespace {

/// The namespace that a prefix has at an element; null when it has none.
const std::string* uri_at(const Node* element, std::string_view prefix) {
  if (prefix == "xml") return element->document().names().atom(kXmlUri);
  for (; element && element->is_element(); element = element->parent()) {
    for (const Node* attribute = element->first_attribute(); attribute; attribute = attribute->next()) {
      if (attribute->declares_namespace() && attribute->declared_prefix() &&
          *attribute->declared_prefix() == prefix) {
        return &attribute->value();
      }
    }
  }
  return nullptr;
}

/// Whether the element has the same attribute under another prefix.
bool has_other_name(const Node& element, std::string_view name, std::string_view uri) {
  const std::string_view local = name.substr(name.find(':') + 1);
  for (const Node* attribute = element.first_attribute(); attribute; attribute = attribute->next()) {
    if (attribute->uri() && *attribute->uri() == uri && *attribute->name()->local == local &&
        *attribute->name()->qualified != name) {
      return true;
    }
  }
  return false;
}

template <class Set>
uint64_t set(const qvx_xml_node* element, const char* text, const Set& set) {
  if (!element->is_element()) return CLSXERR_WRONG_NODE;
  if (!is_text(text)) return CLSXERR_FAIL;
  try {
    return set();
  } catch (const std::bad_alloc&) {
    return CLSXERR_MEMORY;
  }
}

}  // namespace

qvx_xml* qvx_xml_create(qvx_xml_handler handler, void* context) {
  return new (std::nothrow) qvx_xml{handler, context};
}

void qvx_xml_destroy(qvx_xml* xml) { delete xml; }

void qvx_xml_release(qvx_xml_node* document) {
  if (document && document->type() == NodeType::document) delete static_cast<Document*>(document);
}

qvx_xml_node* qvx_xml_list_item(const qvx_xml_list* list, size_t index) {
  return index < list->elements.size() ? list->elements[index] : nullptr;
}

void qvx_xml_list_release(qvx_xml_list* list) { delete list; }

uint32_t qvx_xml_type(const qvx_xml_node* node) { return uint32_t(node->type()); }

const char* qvx_xml_name(const qvx_xml_node* node) { return node->display_name(); }

const char* qvx_xml_value(const qvx_xml_node* node) {
  return node->has_value() ? node->value().c_str() : nullptr;
}

const char* qvx_xml_attribute(const qvx_xml_node* element, const char* name) {
  const Node* const attribute = element->find_attribute(name);
  return attribute ? attribute->value().c_str() : nullptr;
}

qvx_xml_node* qvx_xml_parent(const qvx_xml_node* node) { return node->parent(); }

qvx_xml_node* qvx_xml_first_child(const qvx_xml_node* node) { return node->first_child(); }

qvx_xml_node* qvx_xml_next_sibling(const qvx_xml_node* node) { return node->next(); }

uint64_t qvx_xml_set_attribute(qvx_xml_node* element, const char* name, const char* value) {
  return set(element, value, [&]() -> uint64_t {
    const std::string_view text = name;
    const size_t colon = text.find(':');
    const std::string_view prefix = text.substr(0, colon == text.npos ? 0 : colon);
    if (!is_name(text) || text == "xmlns" || prefix == "xmlns") return CLSXERR_FAIL;
    const std::string* const uri = prefix.empty() ? nullptr : uri_at(element, prefix);
    if (!prefix.empty() && !uri) return CLSXERR_FAIL;
    if (uri && has_other_name(*element, text, *uri)) return CLSXERR_FAIL;
    element->set_attribute(text, uri ? std::string_view(*uri) : std::string_view(), value);
    return CLSXERR_OK;
  });
}

uint64_t qvx_xml_set_text(qvx_xml_node* element, const char* text) {
  return set(element, text, [&]() -> uint64_t {
    element->set_text(text);
    return CLSXERR_OK;
  });
}
