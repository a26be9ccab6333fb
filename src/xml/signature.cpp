#include "xml/signature.h"

#include "xml/failure.h"
#include "xml/identifiers.h"

namespace qvx {

using xml::Node;
using xml::NodeType;

namespace {

// Each costs as much as the whole document, and has to be paid before it is known who signed it.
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

/// The text in which a digest or signature is kept; empty when there is none.
std::string first_text(const Node& element) {
  const Node* child = element.first_child();
  while (child && child->type() != NodeType::text) child = child->next();
  return child ? child->value() : "";
}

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

/// Writes the digest of what a reference stands for, or says whether it is the one that stands there.
bool process_reference(const Node& reference, SignatureRun& run) {
  Parts parts(reference);
  TransformChain chain = read_transforms(parts.take_if("Transforms"));
  const Node& method = parts.take("DigestMethod");
  Node& value = parts.take("DigestValue");
  chain.add(transform_of(method));
  chain.add_base64();
  parts.end();
  const Node* const uri = reference.find_attribute("URI");
  if (uri && !uri->value().empty()) throw Failure(CLSXERR_UNIMPLEMENTED);

  const std::string digest = chain.run(run.signature.document(), run);
  if (run.signing) {
    if (digest.empty()) throw Failure(CLSXERR_INTERNAL);
    value.set_text(digest);
    return true;
  }
  return !digest.empty() && digest == first_text(value);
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

}  // namespace

void process_signature(SignatureRun& run) {
  if (!run.signature.is_element(kSignatureUri, "Signature")) throw Failure(CLSXERR_WRONG_NODE);
  // A document type isn't signed either, but says which attributes are identifiers.
  if (!run.signing && run.signature.document().type()) throw Failure(CLSXERR_WRONG_NODE);
  const auto [info, value] = read_signature(run.signature);

  Parts parts(info);
  const Node& canonical_form = parts.take("CanonicalizationMethod");
  const Node& method = parts.take("SignatureMethod");
  std::vector<const Node*> references{&parts.take("Reference")};
  while (const Node* const reference = parts.take_if("Reference")) references.push_back(reference);
  parts.end();
  if (references.size() > kMostReferences) throw Failure(CLSXERR_WRONG_NODE);
  for (const Node* reference : references) {
    if (process_reference(*reference, run)) continue;
    run.result = CLSXDSIG_INVALID;
    return;
  }

  TransformChain chain;
  chain.add(transform_of(canonical_form));
  chain.add(transform_of(method));
  if (run.signing) {
    chain.add_base64();
    const std::string signature = chain.run(info, run);
    if (signature.empty()) throw Failure(CLSXERR_INTERNAL);
    value.set_text(signature);
    return;
  }
  run.signature_value = first_text(value);
  if (run.signature_value.empty()) throw Failure(CLSXERR_WRONG_NODE);
  chain.run(info, run);
}

}  // namespace qvx
