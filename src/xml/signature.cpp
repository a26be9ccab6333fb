#include "xml/signature.h"

#include <algorithm>

#include "xml/failure.h"
#include "xml/identifiers.h"

namespace qvx {

using xml::Node;
using xml::NodeType;

namespace {

// Each costs as much as the whole document.
constexpr size_t kMostReferences = 30;
constexpr size_t kMostTransforms = 10;

/// The children of an element of the signature, without texts and remarks.
class Parts {
 public:
  explicit Parts(const Node& element, bool with_cdata = false)
      : with_cdata_(with_cdata), next_(element.first_child()) {
    skip();
  }

  /// Null at the end.
  Node* take() {
    Node* const part = next_;
    if (next_) {
      next_ = next_->next();
      skip();
    }
    return part;
  }
  Node* take_if(std::string_view name) {
    return next_ && next_->is_element(kSignatureUri, name) ? take() : nullptr;
  }
  Node& take(std::string_view name) {
    Node* const part = take_if(name);
    if (!part) throw Failure(CLSXERR_WRONG_NODE);
    return *part;
  }
  void end() const {
    if (next_) throw Failure(CLSXERR_WRONG_NODE);
  }

 private:
  void skip() {
    const auto counts = [this](const Node& node) {
      return node.is_element() || (with_cdata_ && node.type() == NodeType::cdata);
    };
    while (next_ && !counts(*next_)) next_ = next_->next();
  }

  const bool with_cdata_;
  Node* next_;
};

TransformChain read_transforms(const Node* transforms) {
  TransformChain chain;
  if (!transforms) return chain;
  size_t count = 0;
  for (Parts parts(*transforms, true); const Node* part = parts.take();) {
    if (!part->is_element(kSignatureUri, "Transform") || ++count > kMostTransforms)
      throw Failure(CLSXERR_WRONG_NODE);
    Transform transform = transform_of(*part);
    for (Parts parameters(*part, true); const Node* parameter = parameters.take();)
      read_parameter(transform, *parameter);
    chain.add(std::move(transform));
  }
  return chain;
}

/// What is signed beside SignedInfo itself: the digest of what a chain of transforms makes of the document.
struct Reference {
  TransformChain chain;
  Node& value;

  std::string digest(SignatureRun& run) const { return chain.run(run.signature.document(), run); }
};

Reference read_reference(const Node& reference) {
  Parts parts(reference);
  TransformChain chain = read_transforms(parts.take_if("Transforms"));
  const Node& method = parts.take("DigestMethod");
  Node& value = parts.take("DigestValue");
  chain.add(transform_of(method));
  chain.add_base64();
  parts.end();
  const Node* const uri = reference.find_attribute("URI");
  if (uri && !uri->value().empty()) throw Failure(CLSXERR_UNIMPLEMENTED);
  return {std::move(chain), value};
}

struct SignedInfo {
  const Node& element;
  TransformChain chain;  ///< from the element to the signature's value
  std::vector<Reference> references;
};

SignedInfo read_info(const Node& element) {
  SignedInfo info{element, {}, {}};
  Parts parts(element);
  info.chain.add(transform_of(parts.take("CanonicalizationMethod")));
  info.chain.add(transform_of(parts.take("SignatureMethod")));
  const Node* reference = &parts.take("Reference");
  for (; reference; reference = parts.take_if("Reference")) {
    if (info.references.size() == kMostReferences) throw Failure(CLSXERR_WRONG_NODE);
    info.references.push_back(read_reference(*reference));
  }
  parts.end();
  return info;
}

/// Beside SignedInfo nothing in a signature is signed. So it must not bring in what a reader of the document
/// could take for its content, by name or by identifier. The prefix is that of SignedInfo, which is signed.
void refuse_content(const Node& element, xml::Atom prefix) {
  const bool is_plain = element.uri() && *element.uri() == kSignatureUri &&
                        element.name()->prefix == prefix && !element.find_attribute("id");
  if (!is_plain) throw Failure(CLSXERR_WRONG_NODE);
}

void refuse_content_below(const Node& root, xml::Atom prefix) {
  for (const Node* node = &root; node; node = node->next_below(&root)) {
    if (node->is_element()) refuse_content(*node, prefix);
  }
}

/// Whether a comment stands between a text and the one before it.
bool is_cut(const Node& text) {
  if (text.is_blank()) return false;
  bool has_comment = false;
  for (const Node* before = text.previous(); before; before = before->previous()) {
    if (before->type() == NodeType::comment) {
      has_comment = true;
    } else if (!before->is_text()) {
      return false;
    } else if (!before->is_blank()) {
      return has_comment;
    }
  }
  return false;
}

/// Refuses what anybody could change without harm to the signature, so that readers see something else: a
/// document type says which attributes are identifiers, and a comment can cut a text in two, of which a
/// reader would take the first for the whole. Who signs may have such a type: it isn't written.
void refuse_unsigned(const Node& document, const SignedInfo& info, bool signing) {
  if (!signing && document.document().declares_identifiers) throw Failure(CLSXERR_WRONG_NODE);
  const auto has_comments = [](const Reference& reference) { return reference.chain.keeps_comments(); };
  if (std::ranges::any_of(info.references, has_comments)) return;
  for (const Node* node = &document; node; node = node->next_below(&document)) {
    if (node->is_text() && is_cut(*node)) throw Failure(CLSXERR_WRONG_NODE);
  }
}

struct SignatureParts {
  Node& info;
  Node& value;
};

SignatureParts read_signature(const Node& signature) {
  Parts parts(signature);
  Node& info = parts.take("SignedInfo");
  Node& value = parts.take("SignatureValue");
  const xml::Atom prefix = info.name()->prefix;
  refuse_content(signature, prefix);
  refuse_content_below(value, prefix);
  if (const Node* const key = parts.take_if("KeyInfo")) refuse_content_below(*key, prefix);
  if (parts.take_if("Object")) throw Failure(CLSXERR_UNIMPLEMENTED);
  parts.end();
  return {info, value};
}

/// Writes a digest or signature in the place where it's kept.
void keep(const std::string& text, Node& value) {
  if (text.empty()) throw Failure(CLSXERR_INTERNAL);
  value.set_text(text);
}

void sign(SignedInfo& info, Node& value, SignatureRun& run) {
  for (const Reference& reference : info.references) keep(reference.digest(run), reference.value);
  info.chain.add_base64();
  keep(info.chain.run(info.element, run), value);
}

/// Each digest may cost far more than the document is long, so none is made for a reference that nobody
/// signed.
void verify(const SignedInfo& info, const Node& value, SignatureRun& run) {
  run.signature_value = first_text(value);
  if (run.signature_value.empty()) throw Failure(CLSXERR_WRONG_NODE);
  info.chain.run(info.element, run);
  run.signature_value.clear();  // it isn't that of a reference
  for (const Reference& reference : info.references) {
    if (run.result != CLSXDSIG_VALID) return;
    const std::string digest = reference.digest(run);
    if (digest.empty() || digest != first_text(reference.value)) run.result = CLSXDSIG_INVALID;
  }
}

}  // namespace

std::string first_text(const Node& element) {
  const Node* child = element.first_child();
  while (child && child->type() != NodeType::text) child = child->next();
  return child ? child->value() : "";
}

void process_signature(SignatureRun& run) {
  if (!run.signature.is_element(kSignatureUri, "Signature")) throw Failure(CLSXERR_WRONG_NODE);
  const auto [element, value] = read_signature(run.signature);
  SignedInfo info = read_info(element);
  refuse_unsigned(run.signature.document(), info, run.signing);
  if (run.signing)
    sign(info, value, run);
  else
    verify(info, value, run);
}

}  // namespace qvx
