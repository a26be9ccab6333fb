#include "xml/transforms.h"

#include <algorithm>
#include <utility>

#include "platform/keys/digest.h"
#include "platform/xml/parser.h"
#include "xml/base64.h"
#include "xml/canonical.h"
#include "xml/context.h"
#include "xml/failure.h"
#include "xml/identifiers.h"
#include "xml/xml_error.h"

namespace qvx {

using xml::Node;

namespace {

/// A signature that is out of its document as long as this exists.
class Detached {
 public:
  explicit Detached(Node& node) : parent_(*node.parent()), next_(node.next()), node_(node.detach()) {}
  Detached(const Detached&) = delete;
  ~Detached() { parent_.insert(std::move(node_), next_); }

 private:
  Node& parent_;
  Node* const next_;
  xml::OwnedNode node_;
};

/// What goes from one transform to the next: a node, or bytes.
struct Content {
  const Node* node = nullptr;
  std::optional<std::string> bytes = {};

  // What the node needs as long as it is used.
  std::unique_ptr<xml::Document> parsed = {};
  std::optional<Detached> detached = {};

  const Node& as_node() const {
    if (!node) throw Failure(CLSXERR_INTERNAL);
    return *node;
  }
  std::string& as_bytes() {
    if (!bytes) throw Failure(CLSXERR_INTERNAL);
    return *bytes;
  }
  void set(std::string new_bytes) {
    node = nullptr;
    bytes = std::move(new_bytes);
  }
};

using Apply = void(const Transform&, SignatureRun&, Content&);

template <bool exclusive, bool comments>
void canonicalise(const Transform& transform, SignatureRun&, Content& content) {
  const CanonicalForm form{.exclusive = exclusive,
                           .comments = comments,
                           .prefixes = {transform.prefixes.begin(), transform.prefixes.end()}};
  const Node& node = content.as_node();
  content.set(canonical_text(node.document(), form, Selection({&node})));
}

/// Text without its tags can't be signed: whatever comes next finds no bytes, and refuses.
void remove_tags(const Transform&, SignatureRun&, Content& content) {
  content.as_node();
  content.node = nullptr;
}

void parse(const Transform&, SignatureRun& run, Content& content) try {
  content.parsed = xml::parse(content.as_bytes());
  content.node = content.parsed.get();
  content.bytes.reset();
} catch (const xml::ParseError& error) {
  if (run.xml && run.xml->handler) run.xml->handler(run.xml->context, error.what(), error.number);
  throw Failure(result_of_xml_error(error.number));
}

void take_signature_out(const Transform&, SignatureRun& run, Content& content) {
  // SignedInfo must not give way to the document: then nobody would have signed what it says.
  const bool is_document = content.as_node().type() == xml::NodeType::document;
  if (!is_document || !run.signature.parent()) throw Failure(CLSXERR_INTERNAL);
  content.detached.emplace(run.signature);
  content.node = &run.signature.document();
}

void encode(const Transform&, SignatureRun&, Content& content) {
  const std::string_view bytes = content.as_bytes();
  std::string text(base64_length(bytes.size()) + bytes.size() / kBase64LineBytes, '\0');
  char* end = text.data();
  for (size_t at = 0; at < bytes.size(); at += kBase64LineBytes) {
    if (at > 0) *end++ = '\n';
    end = base64_encode(bytes.substr(at, kBase64LineBytes), end);
  }
  text.resize(size_t(end - text.data()));
  content.set(std::move(text));
}

template <Digest kind>
void make_digest(const Transform&, SignatureRun&, Content& content) {
  content.set(digest(kind, content.as_bytes()));
}

void sign_or_verify(const Transform&, SignatureRun& run, Content& content) {
  const std::string& bytes = content.as_bytes();
  if (bytes.size() > UINT32_MAX) throw Failure(CLSXERR_INTERNAL);
  const auto length = uint32_t(bytes.size());
  std::string value;
  if (run.signing) {
    uint32_t value_length = 0;
    value.resize(1024);
    must(clsxsec_CtxCKSign(run.security, bytes.data(), length, value.data(), uint32_t(value.size()),
                           &value_length));
    value.resize(value_length);
  } else {
    if (run.signature_value.empty()) throw Failure(CLSXERR_INTERNAL);
    value.resize(run.signature_value.size());
    value.resize(size_t(base64_decode(run.signature_value, value.data()) - value.data()));
    if (value.empty()) throw Failure(CLSXERR_FAIL);
    must(clsxsec_CtxCKVerify(run.security, bytes.data(), length, value.data(), uint32_t(value.size()),
                             &run.result));
  }
  content.set(std::move(value));
}

void refuse(const Transform&, SignatureRun&, Content&) { throw Failure(CLSXERR_UNIMPLEMENTED); }

enum class Form { node, bytes };

}  // namespace

struct TransformClass {
  std::string_view uri;
  Form takes;
  Form gives;
  Apply* apply;
  bool has_prefixes = false;
};

namespace {

// Any of them may stand wherever an algorithm is named.
constexpr TransformClass kClasses[] = {
    {"http://www.w3.org/TR/2001/REC-xml-c14n-20010315", Form::node, Form::bytes, canonicalise<false, false>},
    {"http://www.w3.org/TR/2001/REC-xml-c14n-20010315#Cmnts", Form::node, Form::bytes,
     canonicalise<false, true>},
    {"http://www.w3.org/2001/10/xml-exc-c14n#", Form::node, Form::bytes, canonicalise<true, false>, true},
    {"http://www.w3.org/2001/10/xml-exc-c14n#Cmnts", Form::node, Form::bytes, canonicalise<true, true>, true},
    {QVX_NAMESPACE_HOST "/2005/12/xml#RemoveXMLTags", Form::node, Form::bytes, remove_tags},
    {QVX_NAMESPACE_HOST "/2005/12/xml#ParseXML", Form::bytes, Form::node, parse},
    {"http://www.w3.org/2000/09/xmldsig#enveloped-signature", Form::node, Form::node, take_signature_out},
    {"http://www.w3.org/2000/09/xmldsig#base64", Form::bytes, Form::bytes, encode},
    {"http://www.w3.org/2000/09/xmldsig#sha1", Form::bytes, Form::bytes, make_digest<Digest::sha1>},
    {"http://www.w3.org/2001/04/xmldsig-more#md5", Form::bytes, Form::bytes, make_digest<Digest::md5>},
    {"http://www.w3.org/2000/09/xmldsig#dsa-sha1", Form::bytes, Form::bytes, make_digest<Digest::sha1>},
    {"http://www.w3.org/2000/09/xmldsig#rsa-sha1", Form::bytes, Form::bytes, sign_or_verify},
    {"http://www.w3.org/2000/09/xmldsig#hmac-sha1", Form::bytes, Form::bytes, refuse},
};
constexpr const TransformClass& kCanonicalText = kClasses[0];
constexpr const TransformClass& kRemoveTags = kClasses[4];
constexpr const TransformClass& kParse = kClasses[5];
constexpr const TransformClass& kBase64 = kClasses[7];
static_assert(kRemoveTags.apply == remove_tags && kParse.apply == parse && kBase64.apply == encode);

}  // namespace

Transform transform_of(const Node& element) {
  const Node* const algorithm = element.find_attribute("Algorithm");
  for (const TransformClass& type : kClasses) {
    if (algorithm && algorithm->value() == type.uri) return {&type};
  }
  throw Failure(CLSXERR_BAD_TRANSFORM);
}

void read_parameter(Transform& transform, const Node& parameter) {
  if (!transform.type->has_prefixes) throw Failure(CLSXERR_UNIMPLEMENTED);
  const bool is_known = std::ranges::any_of(kClasses, [&](const TransformClass& type) {
    return type.has_prefixes && parameter.is_element(type.uri, "InclusiveNamespaces");
  });
  const Node* const list = parameter.find_attribute("PrefixList");
  if (!is_known || !list) throw Failure(CLSXERR_WRONG_NODE);
  if (list->value().empty()) return;
  transform.prefixes.clear();
  constexpr char kBlanks[] = " \t\n\r\v\f";
  const std::string& text = list->value();
  for (size_t end, at = text.find_first_not_of(kBlanks); at != text.npos;
       at = text.find_first_not_of(kBlanks, end)) {
    end = std::min(text.find_first_of(kBlanks, at), text.size());
    transform.prefixes.push_back(text.substr(at, end - at));
  }
}

void TransformChain::add(Transform transform) {
  if (!transforms_.empty()) {
    const Form given = transforms_.back().type->gives;
    const Form taken = transform.type->takes;
    if (given == Form::bytes && taken == Form::node) transforms_.push_back({&kParse});
    if (given == Form::node && taken == Form::bytes) {
      transforms_.push_back({transform.type == &kBase64 ? &kRemoveTags : &kCanonicalText});
    }
  }
  transforms_.push_back(std::move(transform));
}

void TransformChain::add_base64() { add({&kBase64}); }

bool TransformChain::keeps_comments() const {
  bool kept = true;
  for (const Transform& transform : transforms_) {
    const Apply* const apply = transform.type->apply;
    if (apply == canonicalise<false, false> || apply == canonicalise<true, false>) kept = false;
    if (apply == take_signature_out) kept = true;  // begins with the document anew
  }
  return kept;
}

std::string TransformChain::run(const Node& node, SignatureRun& run) const {
  Content content{.node = &node};
  for (const Transform& transform : transforms_) transform.type->apply(transform, run, content);
  return std::move(content.as_bytes());
}

}  // namespace qvx
