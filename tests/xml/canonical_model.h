/*
 * Writes the canonical text of a document in one recursive walk, which the constructor starts and
 * finishes. For each element, inclusive() or exclusive() picks namespaces, record() enters them in
 * a table and notes the ones to write, and element() writes them and the attributes before it goes
 * on to the children. The table and its window are shared by the whole walk, so element() restores
 * them on its way out. Values are copied without escaping, and comments and processing
 * instructions are passed over, so the model suits only documents without them.
 */
#pragma once

#include <algorithm>
#include <optional>
#include <string>
#include <vector>

#include "xml/canonical.h"

namespace qvx::xml_test {

/// Canonical text by its rules, word for word: every element looks at all its ancestors and copies all that
/// it knows of them. Far too slow for use, but plain enough to be believed.
class CanonicalModel {
 public:
  using Node = xml::Node;

  CanonicalModel(const Node& document, const CanonicalForm& form, const Selection& selection)
      : document_(document), form_(form), selection_(selection) {
    children(document);
  }

  std::string text;

 private:
  // The node is part of the comparison, so two declarations of the same prefix and URI on
  // different elements are not equal.
  struct Namespace {
    const Node* node;
    std::string prefix, uri;

    bool operator==(const Namespace&) const = default;
  };

  static std::string string_of(const std::string* text) { return text ? *text : ""; }
  static std::string prefix_of(const Node& node) { return string_of(node.name()->prefix); }
  static std::vector<const Node*> attributes(const Node& element) {
    std::vector<const Node*> found;
    for (const Node* a = element.first_attribute(); a; a = a->next()) found.push_back(a);
    return found;
  }
  bool is_top(const Node& element) const { return element.parent() == &document_; }
  bool has(const Node& node) const { return selection_.has(node); }

  // Walks up from the element to the nearest source of a prefix. An ancestor whose own name uses
  // the prefix counts as one and hides a declaration further up: if p:a declares p and holds p:b,
  // which holds c, then c finds p at p:b. An undeclared default comes from the document node, so
  // only a named prefix can be missing.
  std::optional<Namespace> lookup(const Node& element, const std::string& prefix) const {
    for (const Node* node = &element; node != &document_; node = node->parent()) {
      for (const Node* a : attributes(*node)) {
        if (a->declares_namespace() && string_of(a->declared_prefix()) == prefix)
          return Namespace{node, prefix, a->value()};
      }
      if (!prefix.empty() && node != &element && prefix_of(*node) == prefix) {
        return Namespace{node, prefix, string_of(node->uri())};
      }
    }
    if (prefix.empty()) return Namespace{&document_, "", ""};
    return std::nullopt;
  }

  void children(const Node& parent) {
    for (const Node* node = parent.first_child(); node; node = node->next()) {
      if (node->is_element())
        element(*node);
      else if (node->type() == xml::NodeType::text && has(*node))
        text += node->value();
    }
  }

  // Whether the output already has this binding in force; the last entry of the prefix within the
  // window decides. For an absent default namespace the whole table is searched, and finding no
  // default means known. An empty table means unknown, so that a first empty default is still
  // written.
  bool known(const Namespace& ns) const {
    if (table_.empty()) return false;
    const bool none = ns.prefix.empty() && ns.uri.empty();
    for (size_t i = table_.size(); i-- > (none ? 0 : start_);) {
      if (table_[i].prefix == ns.prefix) return table_[i].uri == ns.uri;
    }
    return none;
  }

  void record(const Namespace& ns) {
    // Asked before the entry goes in, or it would find itself. Known bindings are entered again
    // all the same, because descendants look only at the window.
    const bool was_known = known(ns);
    table_.push_back(ns);
    const auto same = [&](const Namespace& other) { return other.prefix == ns.prefix; };
    if (!was_known && std::none_of(output_.begin(), output_.end(), same)) output_.push_back(ns);
  }

  void no_default() {
    bool write = table_.empty();
    for (size_t i = table_.size(); i-- > 0;) {
      if (!table_[i].prefix.empty()) continue;
      // An empty default counts as written only if its node is selected. In a part of a document
      // the document node is not, so each element there without a default in scope says so again.
      write = !table_[i].uri.empty() || !has(*table_[i].node);
      break;
    }
    if (write) text += " xmlns=\"\"";
  }

  void inclusive(const Node& element) {
    bool seen = false;
    for (const Node* node = &element; node != &document_; node = node->parent()) {
      const auto declared = attributes(*node);
      const auto own_default = std::find_if(declared.begin(), declared.end(), [](const Node* a) {
        return a->declares_namespace() && !a->declared_prefix();
      });
      if (own_default != declared.end()) {
        seen = true;
        const Namespace ns{node, "", (*own_default)->value()};
        // True for the nearest default only; one that is overridden further down differs in its
        // node.
        if (lookup(element, "") == ns && has(element)) record(ns);
      } else if (is_top(element)) {
        // Entered without record(), so that nothing is written for it.
        if (const auto found = lookup(element, ""); found->node == &document_) table_.push_back(*found);
      }
      for (const Node* a : declared) {
        if (!a->declares_namespace() || !a->declared_prefix() || *a->declared_prefix() == "xml") continue;
        const Namespace ns{node, *a->declared_prefix(), a->value()};
        if (lookup(element, ns.prefix) == ns && has(element)) record(ns);
      }
    }
    if (has(element) && !seen) no_default();
  }

  void exclusive(const Node& element) {
    bool default_listed = false, own_default = false, plain_attribute = false;
    for (const std::string_view token : form_.prefixes) {
      const std::string prefix(token == "#default" ? "" : token);
      default_listed |= prefix.empty();
      if (const auto found = lookup(element, prefix); found && prefix != "xml" && has(element))
        record(*found);
    }
    // For an element without a prefix, this equals what lookup() finds only if the element itself
    // declares its default namespace. An inherited default is not recorded here.
    const Namespace own{&element, prefix_of(element), string_of(element.uri())};
    if (!own.prefix.empty()) {
      if (has(element)) record(own);
    } else if (const auto found = lookup(element, ""); found == own) {
      if (has(element)) record(own);
      own_default = true;
    } else if (is_top(element) && found->node == &document_) {
      table_.push_back(*found);
    }
    for (const Node* a : attributes(element)) {
      if (a->declares_namespace()) continue;
      if (!a->name()->prefix)
        plain_attribute = true;
      else if (has(element) && has(*a))
        record({a, prefix_of(*a), string_of(a->uri())});
    }
    if (has(element) && !own_default && (default_listed || plain_attribute)) no_default();
  }

  void element(const Node& element) {
    const size_t start = start_, end = end_;
    if (has(element)) text += "<" + *element.name()->qualified;
    form_.exclusive ? exclusive(element) : inclusive(element);
    std::sort(output_.begin(), output_.end(),
              [](const Namespace& a, const Namespace& b) { return a.prefix < b.prefix; });
    for (const Namespace& ns : output_)
      text += " xmlns" + (ns.prefix.empty() ? "" : ":" + ns.prefix) + "=\"" + ns.uri + "\"";
    output_.clear();
    if (has(element)) {
      // The window now begins where the entries of the last selected ancestor ended, which takes
      // in those of unselected elements between.
      start_ = end_;
      end_ = table_.size();
    }
    attribute_axis(element);
    if (has(element)) text += ">";
    children(element);
    if (has(element)) text += "</" + *element.name()->qualified + ">";
    // Cuts off the entries of this element and any that unselected elements above it left since
    // the last selected one.
    if (end_ > end) table_.resize(end);
    start_ = start;
    end_ = end;
  }

  void attribute_axis(const Node& element) {
    std::vector<const Node*> found;
    for (const Node* a : attributes(element)) {
      if (!a->declares_namespace() && has(*a)) found.push_back(a);
    }
    if (!form_.exclusive && has(element) && !has(*element.parent())) {
      // Attributes are added nearest first, after the element's own. The stable sort keeps that
      // order among equal names, so unique() leaves the nearest: with xml:lang 'e' on the root and
      // 'f' on the parent, 'f' is written.
      for (const Node* node = element.parent(); node; node = node->parent()) {
        for (const Node* a : attributes(*node)) {
          if (prefix_of(*a) == "xml") found.push_back(a);
        }
      }
    }
    const auto key = [](const Node* a) { return std::pair(string_of(a->uri()), *a->name()->local); };
    std::stable_sort(found.begin(), found.end(),
                     [&](const Node* a, const Node* b) { return key(a) < key(b); });
    found.erase(std::unique(found.begin(), found.end(),
                            [&](const Node* a, const Node* b) { return key(a) == key(b); }),
                found.end());
    for (const Node* a : found) text += " " + *a->name()->qualified + "=\"" + a->value() + "\"";
  }

  const Node& document_;
  const CanonicalForm& form_;
  const Selection& selection_;
  std::vector<Namespace> table_, output_;
  size_t start_ = 0, end_ = 0;
};

}  // namespace qvx::xml_test
