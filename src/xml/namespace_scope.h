#pragma once

#include <unordered_map>
#include <vector>

#include "platform/xml/node.h"

namespace qvx {

constexpr std::string_view text_of(const std::string* text) { return text ? std::string_view(*text) : ""; }

/// A prefix, or the default namespace, while a document is walked.
struct Prefix {
  const std::string* name = nullptr;  ///< null for the default namespace
  bool is_listed = false;             ///< elements declare it whether they use it or not

  // What the prefix means at the current element.
  const std::string* uri = nullptr;
  const xml::Node* element = nullptr;  ///< that declares it; null when nobody does
  bool is_hidden = false;              ///< an element between has the prefix in its own name

  size_t last_record = SIZE_MAX;  ///< in NamespaceRecords
};

/// The namespaces in scope at the element that a walk has come to.
class NamespaceScope {
 public:
  Prefix& operator[](xml::Atom name);
  Prefix& default_namespace() { return default_; }

  /// Takes in the declarations of an element.
  void declare(const xml::Node& element);

  /// Hides the declaration that an element's own name uses, if it stands on another element. Returns its
  /// prefix, or null when nothing was hidden.
  Prefix* hide_used(const xml::Node& element);

  size_t mark() const { return changes_.size(); }
  /// Undoes all changes since then.
  void go_back(size_t mark);

 private:
  struct Change {
    Prefix* prefix;
    const std::string* uri;
    const xml::Node* element;
    bool is_hidden;
  };
  void remember(Prefix& prefix);

  Prefix default_;
  std::unordered_map<xml::Atom, Prefix> prefixes_;
  Prefix* latest_ = &default_;  ///< most elements have the prefix of the one before
  std::vector<Change> changes_;
};

}  // namespace qvx
