#pragma once

#include <optional>
#include <string>

#include "platform/xml/node.h"

// SOAP 1.2 messages: documents with an envelope, and in it a body.

namespace qvx::soap {

inline constexpr std::string_view kUri = "http://www.w3.org/2003/05/soap-envelope";

/// A message with an empty body.
std::unique_ptr<xml::Document> make_message();

// Null when the document has none.
xml::Node* envelope(const xml::Document& message);
xml::Node* header(const xml::Document& message);
xml::Node* body(const xml::Document& message);

struct Fault {
  std::string uri;  ///< of whoever defined the code
  std::string code;
  std::string reason;
};

/// The fault in a message's body, if there is one.
std::optional<Fault> find_fault(const xml::Document& message);
void add_fault(xml::Document& message, const Fault& fault);

}  // namespace qvx::soap
