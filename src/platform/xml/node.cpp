#include "platform/xml/node.h"

#include <utility>

namespace qvx::xml {

namespace {

/// A name that is looked for in a document: compared by address, as the document holds each text once.
class ElementName {
 public:
  ElementName(const Node& node, std::string_view uri, std::string_view local)
      : uri_(node.document().names().find(uri)), local_(node.document().names().find(local)) {}

  bool exists() const { return uri_ && local_; }
  bool is_of(const Node& node) const {
    return node.is_element() && node.uri() == uri_ && node.name()->local == local_;
  }

 private:
  const Atom uri_, local_;
};

}  // namespace

std::vector<Node*> elements_named(Node& root, std::string_view qualified) {
  std::vector<Node*> found;
  for (Node* node = &root; node; node = node->next_below(&root)) {
    if (node->is_element() && *node->name()->qualified == qualified) found.push_back(node);
  }
  return found;
}

std::vector<Node*> elements_named(Node& root, std::string_view uri, std::string_view local) {
  const ElementName name(root, uri, local);
  std::vector<Node*> found;
  for (Node* node = &root; node && name.exists(); node = node->next_below(&root)) {
    if (name.is_of(*node)) found.push_back(node);
  }
  return found;
}

Node* element_named(Node& root, std::string_view uri, std::string_view local, size_t index) {
  const ElementName name(root, uri, local);
  for (Node* node = &root; node && name.exists(); node = node->next_below(&root)) {
    if (name.is_of(*node) && index-- == 0) return node;
  }
  return nullptr;
}

OwnedNode Document::make(NodeType type, std::string_view value) {
  return OwnedNode(new Node(*this, type, nullptr, nullptr, value));
}

OwnedNode Document::element(std::string_view qualified, std::string_view uri) {
  return OwnedNode(new Node(*this, NodeType::element, names_.name(qualified),
                            uri.empty() ? nullptr : names_.atom(uri), {}));
}

OwnedNode Document::instruction(std::string_view target, std::string_view data) {
  return OwnedNode(new Node(*this, NodeType::instruction, names_.name(target), nullptr, data));
}

OwnedNode Document::document_type(std::string_view name) {
  return OwnedNode(new Node(*this, NodeType::document_type, names_.name(name), nullptr, {}));
}

Node* Document::root() const {
  Node* child = first_child();
  while (child && !child->is_element()) child = child->next();
  return child;
}

Node* Document::keep(OwnedNode node) { return kept_.emplace_back(std::move(node)).get(); }

}  // namespace qvx::xml

using namespace qvx::xml;

qvx_xml_node::qvx_xml_node(Document& document, NodeType type, const Name* name, Atom uri,
                           std::string_view value)
    : type_(type),
      declares_namespace_(type == NodeType::attribute &&
                          *(name->prefix ? name->prefix : name->local) == "xmlns"),
      document_(&document),
      name_(name),
      uri_(uri),
      value_(value) {}

qvx_xml_node::~qvx_xml_node() {
  attributes_.destroy();
  children_.destroy();
}

/// Goes over all nodes below in one loop, so that a deep tree needs no deep stack.
void qvx_xml_node::Siblings::destroy() {
  while (Node* const node = first) {
    if (const Siblings below = std::exchange(node->children_, {}); below.first) {
      below.last->next_ = node->next_;
      node->next_ = below.first;
    }
    first = node->next_;
    delete node;
  }
}

void qvx_xml_node::Siblings::link(Node* node, Node* before) {
  node->next_ = before;
  node->previous_ = before ? before->previous_ : last;
  (node->previous_ ? node->previous_->next_ : first) = node;
  (before ? before->previous_ : last) = node;
}

void qvx_xml_node::Siblings::unlink(Node* node) {
  (node->previous_ ? node->previous_->next_ : first) = node->next_;
  (node->next_ ? node->next_->previous_ : last) = node->previous_;
  node->next_ = node->previous_ = nullptr;
}

const char* qvx_xml_node::display_name() const {
  if (name_) return name_->qualified->c_str();
  switch (type_) {
    case NodeType::text:
      return "#text";
    case NodeType::cdata:
      return "#cdata-section";
    case NodeType::comment:
      return "#comment";
    case NodeType::fragment:
      return "#document-fragment";
    default:
      return "#document";
  }
}

Node* qvx_xml_node::next_below(const Node* root) const {
  return children_.first ? children_.first : next_behind(root);
}

Node* qvx_xml_node::next_behind(const Node* root) const {
  const Node* node = this;
  while (node != root && !node->next_) node = node->parent_;
  return node == root ? nullptr : node->next_;
}

void qvx_xml_node::insert(Owned node, Node* before) {
  if (node->type_ == NodeType::fragment) {
    while (Node* const child = node->first_child()) insert(child->detach(), before);
    return;
  }
  if (node->document_ != document_) node->move_into(*document_);
  children_.link(node.get(), before);
  node.release()->parent_ = this;
}

/// What has moved when memory runs out names texts of both documents, and `insert` destroys it.
void qvx_xml_node::move_into(Document& document) {
  const auto adopt = [&](Node& node) {
    if (node.name_) node.name_ = document.names_.name(*node.name_->qualified);
    if (node.uri_) node.uri_ = document.names_.atom(*node.uri_);
    node.document_ = &document;
  };
  for (Node* node = this; node; node = node->next_below(this)) {
    adopt(*node);
    for (Node* attribute = node->first_attribute(); attribute; attribute = attribute->next_)
      adopt(*attribute);
  }
}

qvx_xml_node::Owned qvx_xml_node::detach() {
  (type_ == NodeType::attribute ? parent_->attributes_ : parent_->children_).unlink(this);
  parent_ = nullptr;
  return Owned(this);
}

Node* qvx_xml_node::find_attribute(std::string_view qualified) const {
  Node* attribute = attributes_.first;
  while (attribute && *attribute->name_->qualified != qualified) attribute = attribute->next_;
  return attribute;
}

Node& qvx_xml_node::set_attribute(std::string_view qualified, std::string_view uri, std::string_view value) {
  if (Node* const attribute = find_attribute(qualified)) {
    attribute->value_ = value;
    attribute->specified_ = true;
    return *attribute;
  }
  return add_attribute(qualified, uri, value);
}

Node& qvx_xml_node::add_attribute(std::string_view qualified, std::string_view uri, std::string_view value) {
  Names& names = document_->names_;
  Node* const attribute = new Node(*document_, NodeType::attribute, names.name(qualified),
                                   uri.empty() ? nullptr : names.atom(uri), value);
  attributes_.link(attribute, nullptr);
  attribute->parent_ = this;
  return *attribute;
}

void qvx_xml_node::set_text(std::string_view text) {
  Owned node = document_->text(text);
  for (Node *child = children_.first, *next; child; child = next) {
    next = child->next_;
    if (child->is_text()) child->detach();
  }
  insert(std::move(node));
}
