#pragma once

#include <stdexcept>
#include <string_view>

#include "platform/xml/node.h"

namespace qvx::xml {

/// Why a text could not be read. The numbers are those that `clsxutil_getXmlErrStr` names.
struct ParseError : std::runtime_error {
  ParseError(uint32_t number, const std::string& reason) : std::runtime_error(reason), number(number) {}

  const uint32_t number;
};

struct ParseOptions {
  const char* encoding = "UTF-8";   ///< whatever the text declares
  bool discard_whitespace = false;  ///< leave out texts that are nothing else
  bool allows_type = true;          ///< whether there may be a document type
};

/// Reads a document with at most 1,000 levels. Prefixes must be declared. Nothing is fetched: a document may
/// name an external document type, but must not need it. Throws ParseError.
std::unique_ptr<Document> parse(std::string_view text, const ParseOptions& options = {});

/// Reads a text of the same form into a new fragment of `document`.
OwnedNode parse_fragment(Document& document, std::string_view text, const ParseOptions& options = {});

}  // namespace qvx::xml
