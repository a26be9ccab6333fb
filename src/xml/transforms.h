#pragma once

#include <optional>
#include <string>
#include <vector>

#include "platform/xml/node.h"
#include "qvx/clsxdsig.h"

namespace qvx {

/// A signature that is being made or checked.
struct SignatureRun {
  xml::Node& signature;
  clsxsecctx* security;
  bool signing;
  qvx_xml* xml;                          ///< hears of texts that cannot be parsed
  std::string signature_value = {};      ///< Base64, when checking
  uint32_t result = CLSXDSIG_UNDEFINED;  ///< what the signature method found
};

struct TransformClass;

/// One algorithm of a signature with its parameters.
struct Transform {
  const TransformClass* type;
  std::vector<std::string> prefixes = {};  ///< for exclusive canonical text
};

/// The algorithm that an element names.
Transform transform_of(const xml::Node& element);

/// Takes a child element of a transform as its parameter.
void read_parameter(Transform& transform, const xml::Node& parameter);

/// The transforms that turn a part of a document into a digest or a signature value.
class TransformChain {
 public:
  /// Appends a transform. Where the last one gives a document and this one takes bytes, or the other way
  /// round, what is missing comes between.
  void add(Transform transform);
  void add_base64();

  /// Whether the comments of a document make a difference to what comes out.
  bool keeps_comments() const;

  /// The bytes that come out in the end.
  std::string run(const xml::Node& node, SignatureRun& run) const;

 private:
  std::vector<Transform> transforms_;
};

}  // namespace qvx
