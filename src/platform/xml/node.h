#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/xml/names.h"

struct qvx_xml_node;

namespace qvx::xml {

/// Callers of the library hold nodes too, under the name that they know.
using Node = ::qvx_xml_node;
class Document;
class Builder;

enum class NodeType : uint32_t {
  element = 1,
  attribute = 2,
  text = 3,
  cdata = 4,
  instruction = 7,
  comment = 8,
  document = 9,
  document_type = 10,
  fragment = 11
};

}  // namespace qvx::xml

/// A part of a document. It owns its children and attributes. Nodes are made by their document and end before
/// it does.
struct qvx_xml_node {
 public:
  using Node = qvx::xml::Node;
  using NodeType = qvx::xml::NodeType;
  using Owned = std::unique_ptr<Node>;

  qvx_xml_node(const qvx_xml_node&) = delete;
  ~qvx_xml_node();

  NodeType type() const { return type_; }
  bool is_element() const { return type_ == NodeType::element; }
  /// Whether it is an element of that namespace and name.
  bool is_element(std::string_view uri, std::string_view local) const {
    return is_element() && uri_ && *uri_ == uri && *name_->local == local;
  }
  /// Whether it is a text or a CDATA section.
  bool is_text() const { return type_ == NodeType::text || type_ == NodeType::cdata; }
  /// Whether there is nothing but white space in it.
  bool is_blank() const { return value_.find_first_not_of(" \t\r\n") == std::string::npos; }
  qvx::xml::Document& document() const { return *document_; }

  /// Null for nodes that have no name.
  const qvx::xml::Name* name() const { return name_; }
  /// Null without a namespace.
  qvx::xml::Atom uri() const { return uri_; }
  /// "#text" and its like for nodes without a name.
  const char* display_name() const;

  /// Of an attribute, a text, a CDATA section or a comment; the data of a processing instruction. Others have
  /// none.
  const std::string& value() const { return value_; }
  void set_value(std::string_view value) { value_ = value; }
  bool has_value() const { return type_ >= NodeType::attribute && type_ <= NodeType::comment; }

  /// The element, for an attribute.
  Node* parent() const { return parent_; }
  Node* first_child() const { return children_.first; }
  Node* last_child() const { return children_.last; }
  Node* next() const { return next_; }
  Node* previous() const { return previous_; }

  /// The next node in document order that lies below `root`, or null.
  Node* next_below(const Node* root) const;
  /// The same, but not one that lies in this node.
  Node* next_behind(const Node* root) const;

  /// Adds a node, or the children of a fragment, in front of `before`; at the end without one. What comes
  /// from another document is taken into this one.
  void insert(Owned node, Node* before = nullptr);

  /// Takes the node out of its parent.
  Owned detach();

  // Attributes are siblings of each other, in the order in which they were set.
  Node* first_attribute() const { return attributes_.first; }
  Node* find_attribute(std::string_view qualified) const;
  /// Replaces the value of an attribute of that name, or adds one.
  Node& set_attribute(std::string_view qualified, std::string_view uri, std::string_view value);
  /// Adds one that the element doesn't have.
  Node& add_attribute(std::string_view qualified, std::string_view uri, std::string_view value);

  /// Replaces all text of an element.
  void set_text(std::string_view text);

  /// Whether an attribute declares a namespace.
  bool declares_namespace() const { return declares_namespace_; }
  /// The prefix that such an attribute declares; null for the default namespace.
  qvx::xml::Atom declared_prefix() const { return name_->prefix ? name_->local : nullptr; }
  /// False for an attribute that has its value from the document type.
  bool is_specified() const { return specified_; }
  /// Whether the document type makes this attribute the identifier of its element.
  bool is_identifier() const { return identifier_; }

 protected:
  friend class qvx::xml::Document;
  friend class qvx::xml::Builder;
  struct Siblings {
    Node* first = nullptr;
    Node* last = nullptr;

    void link(Node* node, Node* before);
    void unlink(Node* node);
    void destroy();
  };

  qvx_xml_node(qvx::xml::Document& document, NodeType type, const qvx::xml::Name* name, qvx::xml::Atom uri,
               std::string_view value);
  void move_into(qvx::xml::Document& document);

  const NodeType type_;
  bool declares_namespace_;
  bool specified_ = true;
  bool identifier_ = false;
  qvx::xml::Document* document_;
  const qvx::xml::Name* name_;
  qvx::xml::Atom uri_;
  std::string value_;
  Node* parent_ = nullptr;
  Node* next_ = nullptr;
  Node* previous_ = nullptr;
  Siblings children_;
  Siblings attributes_;
};

namespace qvx::xml {

using OwnedNode = std::unique_ptr<Node>;

class Document final : public Node {
 public:
  struct Declaration {
    std::string version;   ///< empty when there is none
    std::string encoding;  ///< the same
  };

  Document() : Node(*this, NodeType::document, nullptr, nullptr, {}) {}

  // New nodes that stand nowhere yet. An empty URI means no namespace.
  OwnedNode element(std::string_view qualified, std::string_view uri);
  OwnedNode text(std::string_view value) { return make(NodeType::text, value); }
  OwnedNode cdata(std::string_view value) { return make(NodeType::cdata, value); }
  OwnedNode comment(std::string_view value) { return make(NodeType::comment, value); }
  OwnedNode fragment() { return make(NodeType::fragment, {}); }
  OwnedNode instruction(std::string_view target, std::string_view data);
  OwnedNode document_type(std::string_view name);

  /// Null when there is none.
  Node* root() const;

  /// Keeps a node that stands nowhere as long as the document itself.
  Node* keep(OwnedNode node);
  /// Keeps a text in the same way.
  const char* keep(std::string_view text) { return names_.atom(text)->c_str(); }

  Names& names() { return names_; }
  const Names& names() const { return names_; }

  std::optional<Declaration> declaration;
  bool declares_identifiers = false;  ///< in its document type

 private:
  friend Node;
  OwnedNode make(NodeType type, std::string_view value);

  Names names_;
  std::vector<OwnedNode> kept_;
};

/// The node itself if it matches, then the elements below it, in document order.
std::vector<Node*> elements_named(Node& node, std::string_view qualified);
std::vector<Node*> elements_named(Node& node, std::string_view uri, std::string_view local);

/// The one of them at that index, or null, without looking further.
Node* element_named(Node& node, std::string_view uri, std::string_view local, size_t index = 0);

}  // namespace qvx::xml
