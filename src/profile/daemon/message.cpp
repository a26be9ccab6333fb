/*
 * Holds the two halves of a message as SOAP documents and moves them between content, XML and
 * status. write builds a half from a MessageContent, read parses one that was received, and
 * add_failure puts a fault into the reply. The fault's code is a result number under kErrorUri,
 * which read on the other side turns back into a status. find, document and place choose the half
 * and differ in what they do when it is absent or invalid.
 */
#include "profile/daemon/message.h"

#include "platform/soap.h"
#include "platform/text.h"
#include "platform/xml/characters.h"
#include "platform/xml/parser.h"
#include "profile/daemon/message_words.h"
#include "xml/writer.h"

namespace qvx::profile {
namespace {

const char* half_name(uint32_t half) { return half == CLSKIVEOM_REQUEST ? "request" : "reply"; }

void set_attribute(const Context& context, xml::Node& element, const char* name, std::string_view value) {
  // Claims come from callers as raw bytes. Characters that XML does not allow are refused here,
  // before they can make a document that the receiver fails to parse.
  if (!xml::is_text(value)) KIVEO_FAIL(context, CLSKIVEO_ERR, "makeMsg failed: %s is no text", name);
  element.add_attribute(name, {}, value);
}

xml::Node& append_element(xml::Node& parent, const char* name) {
  parent.insert(parent.document().element(name, kMessageUri));
  return *parent.last_child();
}

/// Appends a copy of a profile's document element.
void append_profile(const Context& context, xml::Node& element, const xml::Node& document) try {
  // The copy goes through text because the source is const and belongs to another document.
  // Detaching the parsed root lets it outlive the temporary document it was parsed into.
  std::string text;
  write_tree(document, text);
  const auto copy = xml::parse(text);
  element.insert(copy->root()->detach());
} catch (const xml::ParseError& error) {
  KIVEO_FAIL(context, CLSKIVEO_ERR, "makeMsg failed: profile cannot be copied: %s", error.what());
}

}  // namespace

xml::Document* Message::find(uint32_t half) const {
  if (half == CLSKIVEOM_REQUEST) return request_.get();
  if (half == CLSKIVEOM_REPLY) return reply_.get();
  KIVEO_TRACE(*context_, 0, "invalid req type %d", int(half));
  return nullptr;
}

xml::Document& Message::document(uint32_t half) const {
  xml::Document* const document = find(half);
  if (!document) {
    KIVEO_TRACE(*context_, 0, "Msg=%p has no soap dom req type=%d", static_cast<const void*>(this),
                int(half));
    throw Failure(CLSKIVEO_ERR);
  }
  return *document;
}

std::unique_ptr<xml::Document>& Message::place(uint32_t half) {
  // Unlike find, this gives the slot itself, empty or not, so that write and read can fill it.
  if (half == CLSKIVEOM_REQUEST) return request_;
  if (half == CLSKIVEOM_REPLY) return reply_;
  KIVEO_TRACE(*context_, 0, "invalid msg type: %d", int(half));
  throw Failure(CLSKIVEO_ERR);
}

void Message::clear(uint32_t half) {
  // find comes first so that an invalid half is just traced; place alone would throw for it.
  if (find(half)) place(half).reset();
}

void Message::write(const MessageContent& content) {
  if (!is_type(content.type)) {
    KIVEO_FAIL(*context_, CLSKIVEO_ERR, "invalid msgtype %u in msg %p", content.type,
               static_cast<void*>(this));
  }
  auto document = soap::make_message();
  xml::Node& element = append_element(*soap::body(*document), "Kiveo-Message");
  element.add_attribute("xmlns", xml::kXmlnsUri, kMessageUri);
  element.add_attribute("MessageType", {}, type_text(content.type));
  element.add_attribute("Version", {}, "1.0");
  // Only the lowest bit is passed on: flags 1 and 3 give "1", flags 2 gives "0", and flags 0
  // leaves the attribute out.
  if (content.flags) element.add_attribute("Flags", {}, content.flags & 1 ? "1" : "0");

  xml::Node& arguments = append_element(element, "Arguments");
  if (content.result) arguments.add_attribute("Result", {}, result_text(*content.result));
  const auto claim = [&](const char* name, const std::string& value) {
    KIVEO_TRACE(*context_, 4, "attr %s=%s", name, value.empty() ? "NIL" : value.c_str());
    // An empty claim is sent as "*", so all four attributes are present in each message written
    // here.
    set_attribute(*context_, arguments, name, value.empty() ? "*" : value);
  };
  claim("ClaimedHost", content.claims.host);
  claim("ClaimedName", content.claims.cluster);
  claim("ClaimedAuthority", content.claims.authority);
  claim("ClaimedVersion", content.claims.version);
  if (content.profile) append_profile(*context_, element, *content.profile);
  // The type alone decides the half. The document is stored last, so a failure above leaves an
  // earlier one in place, and the other half is not touched.
  place(is_request(content.type) ? CLSKIVEOM_REQUEST : CLSKIVEOM_REPLY) = std::move(document);
}

uint32_t Message::read(std::string_view text, uint32_t half) {
  if (text.empty()) throw Failure(CLSKIVEO_XML_SOAP);
  context_->trace_text(__func__, 4, text);
  // place throws for an invalid half, so it must come before the resets that drop documents.
  auto& document = place(half);
  // An old reply does not answer a new request. If it stayed, add_failure could put a fault into
  // the wrong reply.
  if (half == CLSKIVEOM_REQUEST) reply_.reset();
  // Emptied before parsing, so after a parse failure the half is absent and not left over from an
  // earlier message.
  document.reset();
  try {
    // SOAP forbids document types, with which a short message could become very long.
    document = xml::parse(text, {.allows_type = false});
  } catch (const xml::ParseError& error) {
    KIVEO_FAIL(*context_, CLSKIVEO_XML_ERR, "Failed to parse received msg-%s %p buf=%p len=%u NWF XML? %s",
               half_name(half), static_cast<void*>(this), static_cast<const void*>(text.data()),
               unsigned(text.size()), error.what());
  }

  // A fault is returned as a status, not thrown, and the document stays, so the caller can still
  // look into the reply.
  const auto fault = soap::find_fault(*document);
  if (!fault) return CLSKIVEO_OK;
  KIVEO_TRACE(*context_, 0, "Msg-%s has soap fault %s (%s) [uri \"%s\"]", half_name(half),
              fault->code.c_str(), fault->reason.c_str(), fault->uri.c_str());
  // Under another URI the code is not one of the results that status_of_result knows, so it is not
  // translated.
  if (fault->uri != kErrorUri) {
    KIVEO_TRACE(*context_, 0, "Foreign uri \"%s\" in soap fault of msg-%s %p", fault->uri.c_str(),
                half_name(half), static_cast<void*>(this));
    return CLSKIVEO_ERR;
  }
  const uint32_t status = status_of_result(to_number<uint32_t>(fault->code).value_or(0));
  KIVEO_TRACE_RESULT(*context_, 3, status, "Received kiveo meg-%s %p with soap fault, reason '%s'(%s) %d",
                     half_name(half), static_cast<void*>(this), fault->reason.c_str(), fault->code.c_str(),
                     int(status));
  // These outcomes raise no alert. CLSKIVEO_CALL_AGAIN in particular may come back on each of the
  // many tries of exchange.
  const bool is_usual = status == CLSKIVEO_OK || status == CLSKIVEO_CALL_AGAIN ||
                        status == CLSKIVEO_TOO_OLD || status == CLSKIVEO_DUPLICATE;
  if (!is_usual) context_->alert(2342, {clskiveo_getErrStr(status), status_text(status)}, true);
  return status;
}

void Message::add_failure(uint32_t status) {
  const char* const name = clskiveo_getErrStr(status);
  const uint32_t result = result_of_status(status);
  if (!reply_) {
    KIVEO_FAIL(*context_, CLSKIVEO_ERR, "not a resp msg - %p can't inject fault rcode %s (%u) %s",
               static_cast<void*>(this), result_text(result), status, name);
  }
  // A reply carries one fault at most, and the first one stays. MessageChannel::send relies on
  // this being a plain Failure that it can drop.
  if (soap::find_fault(*reply_)) {
    KIVEO_TRACE(*context_, 0, "soap msg %p already has fault - failed to set rcode %s (%u) err %s",
                static_cast<void*>(this), result_text(result), status, name);
    throw Failure(CLSKIVEO_ERR);
  }
  const std::string reason = format("Operation returned %s (error %s)", result_text(result), name);
  soap::add_fault(*reply_, {kErrorUri, std::to_string(result), reason});
  KIVEO_TRACE(*context_, 3, "injected soap fault into msg %p rcode %s (%u) err %s, reason '%s'",
              static_cast<void*>(this), result_text(result), status, name, reason.c_str());
}

xml::Node& Message::element(uint32_t half) const {
  // A half that was never made already throws in document. What remains is told apart by status:
  // CLSKIVEO_XML_ERR for no body, CLSKIVEO_XML_NWF for a body without a Kiveo-Message in this
  // namespace.
  xml::Node* const body = soap::body(document(half));
  if (!body) {
    KIVEO_FAIL(*context_, CLSKIVEO_XML_ERR, "No body in soap msg %p", static_cast<const void*>(this));
  }
  const auto found = xml::elements_named(*body, kMessageUri, "Kiveo-Message");
  if (found.empty()) {
    KIVEO_FAIL(*context_, CLSKIVEO_XML_NWF, "Empty body in soap msg %p", static_cast<const void*>(this));
  }
  if (found.size() > 1) {
    KIVEO_TRACE(*context_, 0, "msg %p has more than one kiveo elt (%d) in body, only first used",
                static_cast<const void*>(this), int(found.size()));
  }
  return *found.front();
}

}  // namespace qvx::profile
