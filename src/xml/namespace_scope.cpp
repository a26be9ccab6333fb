#include "xml/namespace_scope.h"

namespace qvx {

using xml::Node;

Prefix& NamespaceScope::operator[](xml::Atom name) {
  if (!name) return default_;
  if (latest_->name != name) {
    latest_ = &prefixes_[name];
    latest_->name = name;
  }
  return *latest_;
}

void NamespaceScope::remember(Prefix& prefix) {
  changes_.push_back({&prefix, prefix.uri, prefix.element, prefix.is_hidden});
}

void NamespaceScope::declare(const Node& element) {
  for (const Node* attribute = element.first_attribute(); attribute; attribute = attribute->next()) {
    if (!attribute->declares_namespace()) continue;
    Prefix& prefix = (*this)[attribute->declared_prefix()];
    remember(prefix);
    prefix.uri = &attribute->value();
    prefix.element = &element;
    prefix.is_hidden = false;
  }
}

Prefix* NamespaceScope::hide_used(const Node& element) {
  if (!element.name()->prefix) return nullptr;
  Prefix& prefix = (*this)[element.name()->prefix];
  if (prefix.is_hidden || !prefix.element || prefix.element == &element) return nullptr;
  remember(prefix);
  prefix.is_hidden = true;
  return &prefix;
}

void NamespaceScope::go_back(size_t mark) {
  for (; changes_.size() > mark; changes_.pop_back()) {
    const Change& change = changes_.back();
    change.prefix->uri = change.uri;
    change.prefix->element = change.element;
    change.prefix->is_hidden = change.is_hidden;
  }
}

}  // namespace qvx
