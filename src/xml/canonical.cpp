/*
 * Turns the selected part of an XML document into canonical text in one recursive walk. For an
 * element, its declarations enter the scope, the exclusive or inclusive rules choose the
 * namespaces to declare, and then sorted declarations, sorted attributes and the children follow.
 * The scope tells what is in force at the current element, the records tell what is known from
 * above, and both are wound back when the element ends. Unselected elements take part too, because
 * their declarations and descendants can matter. A failure leaves as an exception, and the
 * unfinished text goes with the writer.
 */
#include "xml/canonical.h"

#include <algorithm>

#include "xml/canonical_escapes.h"
#include "xml/failure.h"
#include "xml/namespace_records.h"

namespace qvx {

using xml::Node;
using xml::NodeType;

namespace {

/// A "/" comes before any ":".
bool is_relative(std::string_view uri) {
  // "urn:a/b" is not relative because the colon comes first, "a/b" is, and "abc" with neither sign
  // is not.
  const size_t first = uri.find_first_of("/:");
  return first != uri.npos && uri[first] == '/';
}

/// What a document holds, roughly.
size_t length_of(const Node& document) {
  size_t length = 0;
  for (const Node* node = &document; node; node = node->next_below(&document)) {
    length += node->value().size() + (node->name() ? node->name()->qualified->size() : 0);
    for (const Node* attribute = node->first_attribute(); attribute; attribute = attribute->next())
      length += attribute->value().size() + attribute->name()->qualified->size();
  }
  return length;
}

/// Earlier signatures rest on these exact bytes, also where they differ from the published recommendations,
/// so what a rule here does is not up for improvement.
class CanonicalWriter {
 public:
  // The arguments are kept by reference and have to outlive the writer.
  CanonicalWriter(const Node& document, const CanonicalForm& form, const Selection& selection)
      : document_(document), form_(form), selection_(selection) {
    for (const std::string_view prefix : form.prefixes) list(prefix);
  }

  // Good for one call, since the text is moved out.
  std::string write() {
    const Above above{.below_root = selection_.is_root(document_), .selected = selection_.has(document_)};
    if (selection_.leads_on(document_, above.below_root)) write_children(document_, above);
    return std::move(out_);
  }

 private:
  /// What an element has to know of its parent.
  struct Above {
    bool below_root;
    bool selected;
    bool has_block = false;    ///< it is an element that is written
    Prefix* hidden = nullptr;  ///< the prefix that the parent's own name has hidden
  };

  struct Declaration {
    Prefix* prefix;
    const std::string* uri;
  };

  bool is_document(const Node& node) const { return &node == &document_; }

  void list(std::string_view name) {
    const bool is_default = name.empty() || name == "#default";
    const xml::Atom atom = is_default ? nullptr : document_.document().names().find(name);
    // A prefix that is not among the document's names cannot be declared in it, so it is dropped.
    // A null atom alone is no reason to stop, because it also stands for the default namespace.
    if (name == "xml" || (!atom && !is_default)) return;
    Prefix& prefix = scope_[atom];
    if (prefix.is_listed) return;
    prefix.is_listed = true;
    // This points into the scope, so the scope's entries must not move when others are added.
    listed_.push_back(&prefix);
  }

  void write_children(const Node& parent, const Above& above) {
    const bool top = is_document(parent);
    bool after_root = false;
    for (const Node* node = parent.first_child(); node; node = node->next()) {
      switch (node->type()) {
        case NodeType::element:
          write_element(*node, above);
          // Set even if the element is not selected: the line breaks around remarks depend on
          // where the root stands, not on whether it is written.
          after_root = true;
          break;
        case NodeType::text:
        case NodeType::cdata:
          if (!selection_.has(*node, above.below_root)) break;
          // A CDATA section loses its markers and is escaped like other text.
          escape_canonical(node->value(), top ? CanonicalPlace::outside_root : CanonicalPlace::content, out_);
          break;
        case NodeType::instruction:
        case NodeType::comment:
          if (!selection_.has(*node, above.below_root)) break;
          // The line break goes on the side that faces the root. A comment, the root and another
          // comment thus take three lines, with no break after the last; inside the root none is
          // added.
          write_remark(*node, top && after_root ? "\n" : "", top && !after_root ? "\n" : "");
          break;
        default:
          break;
      }
    }
  }

  /// A processing instruction or a comment.
  void write_remark(const Node& node, const char* before, const char* behind) {
    if (node.type() == NodeType::comment) {
      if (form_.comments)
        out_.append(before).append("<!--").append(node.value()).append("-->").append(behind);
      return;
    }
    const std::string& target = *node.name()->qualified;
    // That name belongs to the XML declaration, which canonical text leaves out.
    if (target == "xml") return;
    out_.append(before).append("<?").append(target);
    if (!node.value().empty()) out_.append(" ").append(node.value());
    out_.append("?>").append(behind);
  }

  void write_element(const Node& element, const Above& above) {
    const bool written = selection_.has(element, above.below_root);
    const size_t scope = scope_.mark();
    const NamespaceRecords::Blocks blocks = known_.blocks();
    const std::string& name = *element.name()->qualified;

    if (written) out_.append("<").append(name);
    // Done for unselected elements as well, since their descendants may use these prefixes.
    if (element.first_attribute()) scope_.declare(element);
    if (form_.exclusive)
      add_used_namespaces(element, written, above);
    else
      add_all_namespaces(element, written, above);
    write_declarations();
    if (written) known_.end_block(!above.has_block);
    // Not tied to `written` alone: a selected attribute goes out even when its element does not.
    write_attributes(element, written, above);
    if (written) out_ += '>';

    Above here{.below_root = above.below_root || selection_.is_root(element),
               .selected = written,
               .has_block = written};
    if (element.first_child() && selection_.leads_on(element, here.below_root)) {
      if (!form_.exclusive) here.hidden = scope_.hide_used(element);
      write_children(element, here);
    }
    if (written) out_.append("</").append(name).append(">");

    // Siblings must not see what was declared or recorded inside this element.
    known_.go_back(blocks);
    scope_.go_back(scope);
  }

  /// Inclusive form: every namespace in scope.
  void add_all_namespaces(const Node& element, bool written, const Above& above) {
    const Prefix& default_namespace = scope_.default_namespace();
    if (!default_namespace.element && is_document(*element.parent())) add_no_default();
    // What follows ends up in the start tag, so it must not run for an element that has none.
    if (!written) return;
    // What the parent declared holds here too.
    const Node* const last = above.has_block ? &element : nullptr;
    // If the parent is not written, the walk goes on to the topmost element, because the text may
    // still lack what the elements above declare.
    for (const Node* from = &element; from && from->is_element();
         from = from == last ? nullptr : from->parent()) {
      add_declarations(*from, true);
      add_declarations(*from, false);
    }
    // A prefix that this element declares itself is exempt, as its record may be the one just
    // added above.
    if (above.has_block && above.hidden && above.hidden->element != &element) known_.forget(*above.hidden);
    if (!default_namespace.element) undeclare_default();
  }

  /// Adds those declarations of an element that are in scope: that of the default namespace or the others.
  void add_declarations(const Node& from, bool of_default) {
    for (const Node* attribute = from.first_attribute(); attribute; attribute = attribute->next()) {
      // A null declared prefix means the default namespace, so true lets only that declaration
      // through and false only the others.
      if (!attribute->declares_namespace() || !attribute->declared_prefix() != of_default) continue;
      Prefix& prefix = scope_[attribute->declared_prefix()];
      // Skips an outer declaration that a nearer one overrides. If an element binds p to one
      // namespace and its child binds p to another, the scope names the child, so the outer
      // binding is passed over.
      if (prefix.element == &from && !prefix.is_hidden && !is_xml(prefix)) add(prefix, prefix.uri);
    }
  }

  /// Exclusive form: the namespaces that the element and its attributes use, and the listed ones in scope.
  void add_used_namespaces(const Node& element, bool written, const Above& above) {
    Prefix& default_namespace = scope_.default_namespace();
    if (written) add_listed(element, above);
    const xml::Atom prefix = element.name()->prefix;
    // An unprefixed name leads to a declaration below only if this very element declares the
    // default namespace. One inherited from further up is not added for the name's sake.
    const bool has_own_default = !prefix && default_namespace.element == &element;
    if (!prefix && !default_namespace.element && is_document(*element.parent())) add_no_default();
    if (!written) return;
    if (prefix || has_own_default) add(scope_[prefix], element.uri());

    bool has_plain_attribute = false;
    const bool below_root = above.below_root || selection_.is_root(element);
    for (const Node* attribute = element.first_attribute(); attribute; attribute = attribute->next()) {
      if (attribute->declares_namespace()) continue;
      if (!attribute->name()->prefix)
        has_plain_attribute = true;
      else if (selection_.has(*attribute, below_root))
        add(scope_[attribute->name()->prefix], attribute->uri());
    }
    if (!has_own_default && (default_namespace.is_listed || has_plain_attribute)) undeclare_default();
  }

  void add_listed(const Node& element, const Above& above) {
    if (!above.has_block) {
      // No parent has a start tag to rely on, so the whole list is tried.
      for (Prefix* prefix : listed_) add_listed(*prefix);
      return;
    }
    // What the parent declared holds here too.
    for (const Node* attribute = element.first_attribute(); attribute; attribute = attribute->next()) {
      if (!attribute->declares_namespace()) continue;
      if (Prefix& prefix = scope_[attribute->declared_prefix()]; prefix.is_listed) add_listed(prefix);
    }
  }

  void add_listed(Prefix& prefix) {
    // A named prefix needs a declaration in scope, while the default namespace is taken even if
    // nothing declares it.
    if (prefix.element || !prefix.name) add(prefix, prefix.uri);
  }

  /// Declares a namespace of the current element unless that is known.
  void add(Prefix& prefix, const std::string* uri) {
    // Has to be asked before `record`, which enters this very namespace.
    const bool known = known_.knows(prefix, text_of(uri), !form_.exclusive || prefix.is_listed);
    record(prefix, uri);
    if (!known) declarations_.push_back({&prefix, uri});
  }

  void record(Prefix& prefix, const std::string* uri) {
    const bool no_default = !prefix.name && text_of(uri).empty();
    // The flag is set only for an empty default namespace whose origin is not selected. The origin
    // is the declaring element, or the document if there is none.
    known_.add(prefix, uri, no_default && !selection_.has(prefix.element ? *prefix.element : document_));
  }

  /// Records that the document has no default namespace.
  void add_no_default() { record(scope_.default_namespace(), nullptr); }

  void undeclare_default() {
    // Goes straight to the output, so the element's name must already be there and the sorted
    // declarations must come later.
    if (known_.needs_no_default(scope_.default_namespace())) out_ += " xmlns=\"\"";
  }

  void write_declarations() {
    if (declarations_.empty()) return;
    // Sorted by prefix. One prefix can be added more than once, for the element and for its
    // attributes, but may be declared only once in a tag.
    sort_unique(declarations_, [](const Declaration& a, const Declaration& b) {
      return text_of(a.prefix->name).compare(text_of(b.prefix->name));
    });
    for (const auto& [prefix, uri] : declarations_) {
      // Checked just before output, so a relative namespace that is not written does not stop the
      // call.
      if (is_relative(text_of(uri))) throw Failure(CLSXERR_UNIMPLEMENTED);
      out_ += " xmlns";
      if (prefix->name) out_.append(":").append(*prefix->name);
      write_value(text_of(uri));
    }
    // Emptied before the children are walked, which lets one vector serve elements at different
    // depths.
    declarations_.clear();
  }

  void write_attributes(const Node& element, bool written, const Above& above) {
    const bool below_root = above.below_root || selection_.is_root(element);
    for (const Node* attribute = element.first_attribute(); attribute; attribute = attribute->next()) {
      if (!attribute->declares_namespace() && selection_.has(*attribute, below_root))
        attributes_.push_back(attribute);
    }
    // With the parent left out, its xml:lang or xml:space would be lost to this element, so the
    // inclusive form copies such attributes down.
    if (!form_.exclusive && written && !above.selected) add_inherited_attributes(element);
    if (attributes_.empty()) return;
    // Ordered by namespace, then by local name; equal pointers save comparing the texts. Own
    // attributes were collected before inherited ones, so an element's own xml:lang wins over one
    // from above.
    sort_unique(attributes_, [](const Node* a, const Node* b) {
      const int order = a->uri() == b->uri() ? 0 : text_of(a->uri()).compare(text_of(b->uri()));
      return order ? order : a->name()->local->compare(*b->name()->local);
    });
    for (const Node* attribute : attributes_) {
      out_.append(" ").append(*attribute->name()->qualified);
      write_value(attribute->value());
    }
    attributes_.clear();
  }

  /// The attributes with the prefix xml of all elements above, the nearest first.
  void add_inherited_attributes(const Node& element) {
    // Passes selected and unselected elements alike; `sort_unique` later removes the farther
    // duplicates.
    for (const Node* above = element.parent(); above; above = above->parent()) {
      for (const Node* attribute = above->first_attribute(); attribute; attribute = attribute->next()) {
        if (text_of(attribute->name()->prefix) == "xml") attributes_.push_back(attribute);
      }
    }
  }

  void write_value(std::string_view value) {
    out_ += "=\"";
    escape_canonical(value, CanonicalPlace::attribute, out_);
    out_ += '"';
    // Values are where repetition can make the text grow beyond the document, so the size is
    // checked here and not for element content.
    if (out_.size() > longest_) refuse_endless_text();
  }

  /// Elements repeat declarations, so the text of a small document could fill all memory, and signatures are
  /// checked before anybody knows who made the document.
  void refuse_endless_text() {
    // Measuring walks the whole document, so it waits until the text has passed 8388608 bytes. A
    // document of length 200000 may then reach 20000000 bytes. For one of length 1000 the product
    // is just 100000, so the old limit stays and the call fails.
    longest_ = std::max(longest_, 100 * length_of(document_));
    if (out_.size() > longest_) throw Failure(CLSXERR_MEMORY);
  }

  static bool is_xml(const Prefix& prefix) { return text_of(prefix.name) == "xml"; }

  /// Of equal items only the first stays.
  template <class Item, class Compare>
  static void sort_unique(std::vector<Item>& items, const Compare& compare) {
    if (items.size() < 2) return;
    // The sort must be stable, or the item that was added first would not be sure to stay.
    // std::unique removes only neighbours, so it has to come after.
    std::stable_sort(items.begin(), items.end(),
                     [&](const Item& a, const Item& b) { return compare(a, b) < 0; });
    const auto same = [&](const Item& a, const Item& b) { return compare(a, b) == 0; };
    items.erase(std::unique(items.begin(), items.end(), same), items.end());
  }

  const Node& document_;
  const CanonicalForm& form_;
  const Selection& selection_;
  NamespaceScope scope_;
  std::vector<Prefix*> listed_;
  NamespaceRecords known_;
  std::vector<Declaration> declarations_;  ///< of the current element
  std::vector<const Node*> attributes_;    ///< the same
  std::string out_;
  size_t longest_ = 8 << 20;
};

}  // namespace

std::string canonical_text(const Node& document, const CanonicalForm& form, const Selection& selection) {
  // Each call gets a new writer, because scope, records and output have to start empty.
  return CanonicalWriter(document, form, selection).write();
}

}  // namespace qvx
