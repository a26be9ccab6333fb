#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <new>

#include "platform/text.h"
#include "qvx/clsxutil_dom.h"
#include "xml/context.h"

using namespace qvx::xml;

namespace {

constexpr size_t kStepSize = 1024, kPrefixSize = 125, kNameSize = 127;

using Elements = std::vector<Node*>;

/// Reads a step: the elements that it matches, and which of them it means.
Elements matches(Node& node, const char* step, uint64_t& index) {
  std::string_view rest = step;
  const std::string_view name = qvx::take_field(rest, ',');
  index = uint64_t(std::strtol(rest.data(), nullptr, 10));
  return elements_named(node, name);
}

Elements matches(Node& node, const clsxutil_step* step, uint64_t& index) {
  index = step->index;
  return step->uri ? elements_named(node, step->uri, step->name) : Elements();
}

bool ends(const char* step) { return !step; }
bool ends(const clsxutil_step* step) { return !step || !step->name; }
bool fits(const char* step) { return std::strlen(step) < kStepSize; }
bool fits(const clsxutil_step*) { return true; }

template <class Step>
Node* follow(Node* node, const Step* path) {
  for (; node && !ends(*path); ++path) {
    if (!fits(*path)) return nullptr;
    uint64_t index;
    const Elements found = matches(*node, *path, index);
    node = index < found.size() ? found[index] : nullptr;
  }
  return node;
}

template <class Step>
uint64_t follow_to_list(Node* node, const Step* path, qvx_xml_list** list, uint64_t* count) {
  if (list) *list = nullptr;
  if (count) *count = 0;
  if (!node || !path || ends(*path)) return CLSXERR_FAIL;
  while (true) {
    if (!fits(*path)) return CLSXERR_BUFFER_TOO_SMALL;
    uint64_t index;
    Elements found = matches(*node, *path, index);
    if (ends(*++path)) {
      if (count) *count = found.size();
      if (found.empty()) return CLSXERR_FAIL;
      if (list) *list = new qvx_xml_list{std::move(found)};
      return CLSXERR_OK;
    }
    if (index >= found.size()) return CLSXERR_FAIL;
    node = found[index];
  }
}

/// What `work` returns, or `no_memory`.
template <class Work, class Result>
Result with_memory(Result no_memory, const Work& work) try {
  return work();
} catch (const std::bad_alloc&) {
  return no_memory;
}

constexpr Node* kNoNode = nullptr;
constexpr const char* kNoText = nullptr;

template <class Matches>
const Node* find_declaration(const Node* node, const Matches& matches) {
  const Node* attribute = node ? node->first_attribute() : nullptr;
  while (attribute && !(attribute->declares_namespace() && matches(*attribute)))
    attribute = attribute->next();
  return attribute;
}

}  // namespace

qvx_xml_node* clsxutil_XmlElemTraverse(qvx_xml*, qvx_xml_node* start, const char* const* path) {
  return with_memory(kNoNode, [&] { return follow(start, path); });
}

qvx_xml_node* clsxutil_XmlElemTraverseNS(qvx_xml*, qvx_xml_node* start, const clsxutil_step* const* path) {
  return with_memory(kNoNode, [&] { return follow(start, path); });
}

uint64_t clsxutil_XmlElemListTraverse(qvx_xml*, qvx_xml_node* start, const char* const* path,
                                      qvx_xml_list** list, uint64_t* count) {
  return with_memory(uint64_t(CLSXERR_MEMORY), [&] { return follow_to_list(start, path, list, count); });
}

uint64_t clsxutil_XmlElemListTraverseNS(qvx_xml*, qvx_xml_node* start, const clsxutil_step* const* path,
                                        qvx_xml_list** list, uint64_t* count) {
  return with_memory(uint64_t(CLSXERR_MEMORY), [&] { return follow_to_list(start, path, list, count); });
}

qvx_xml_node* clsxutil_XmlElemGetById(qvx_xml*, qvx_xml_node* node, const char* identifier) {
  if (!node || !identifier) return nullptr;
  const Document& document = node->document();
  for (Node* element = document.root(); element; element = element->next_below(document.root())) {
    for (const Node* attribute = element->first_attribute(); attribute; attribute = attribute->next()) {
      const bool identifies =
          document.declares_identifiers ? attribute->is_identifier() : *attribute->name()->qualified == "id";
      if (identifies && attribute->value() == identifier) return element;
    }
  }
  return nullptr;
}

const char* clsxutil_GetQName(qvx_xml*, qvx_xml_node* document, const char* prefix, const char* name) {
  if (!document || !prefix || !name) return nullptr;
  return with_memory(kNoText, [&] {
    const std::string text = std::string(prefix).substr(0, kPrefixSize) + ":" + name;
    return document->document().keep(std::string_view(text).substr(0, kNameSize));
  });
}

const char* clsxutil_GetQNameByHRef(qvx_xml* xml, qvx_xml_node* document, const char* uri, const char* name) {
  if (!document) return nullptr;
  const char* const prefix = clsxutil_GetNSPrefixFromURI(xml, document->document().root(), uri);
  return clsxutil_GetQName(xml, document, prefix, name);
}

const char* clsxutil_GetNSPrefixFromURI(qvx_xml*, const qvx_xml_node* node, const char* uri) {
  if (!uri) return nullptr;
  const Node* const found =
      find_declaration(node, [&](const Node& declaration) { return declaration.value() == uri; });
  return found && found->declared_prefix() ? found->declared_prefix()->c_str() : nullptr;
}

const char* clsxutil_GetNSURIFromPrefix(qvx_xml*, const qvx_xml_node* node, const char* prefix) {
  if (!prefix) return nullptr;
  const Node* const found = find_declaration(node, [&](const Node& declaration) {
    return declaration.declared_prefix() && *declaration.declared_prefix() == prefix;
  });
  return found ? found->value().c_str() : nullptr;
}

uint32_t clsxutil_RemoveWS(qvx_xml*, qvx_xml_node* node) {
  for (Node *text = node, *next; text; text = next) {
    next = text->next_below(node);
    if (text == node || text->type() != NodeType::text) continue;
    if (std::all_of(text->value().begin(), text->value().end(), qvx::is_blank)) text->detach();
  }
  return 0;
}
