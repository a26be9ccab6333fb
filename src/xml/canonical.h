#pragma once

#include <string>
#include <vector>

#include "xml/selection.h"

namespace qvx {

struct CanonicalForm {
  bool exclusive = false;  ///< elements declare only the namespaces that they use
  bool comments = false;
  /// For the exclusive form: prefixes that are declared as in the inclusive one. "#default" and an empty text
  /// stand for the default namespace.
  std::vector<std::string_view> prefixes;
};

/// The text of the selected nodes of a document that signatures are made over. Throws Failure.
std::string canonical_text(const xml::Node& document, const CanonicalForm& form, const Selection& selection);

}  // namespace qvx
