/*
 * Offers messages to C callers: each function looks up its handles, lets Message do the work and
 * gives back a status or a pointer. The functions that make a message of some type go through
 * on_message, which fills the message in *handle or, when that is null, makes a new one. The
 * getters hand out pointers into documents that the message goes on owning, so these end when that
 * half is replaced or cleared or the message is gone. Looked-up objects are shared, which keeps
 * them alive until the call returns.
 */
#include "platform/soap.h"
#include "profile/daemon/message_call.h"
#include "profile/daemon/message_words.h"
#include "profile/document/profile_call.h"
#include "xml/writer.h"

using namespace qvx;
using namespace qvx::profile;

// Callers provide this struct and read_parts fills it through a pointer, so both sides must agree
// on its size. A field that changes it would break callers built with the old layout.
static_assert(sizeof(clskiveom_msgparts) == 112, "the daemon keeps it");

namespace {

/// What a caller claims. Each text may be null.
struct GivenClaims {
  const char *host, *cluster, *authority, *version;
};

Claims copy(const GivenClaims& given) {
  // A std::string must not be made from null. Null becomes empty here, and Message::write then
  // sends an empty claim as "*".
  const auto text = [](const char* one) { return one ? one : ""; };
  return {.host = text(given.host),
          .cluster = text(given.cluster),
          .authority = text(given.authority),
          .version = text(given.version)};
}

uint32_t write(clskiveocx* context, clskiveom** handle, const char* function, uint32_t type,
               std::optional<uint32_t> result, uint32_t flags, const GivenClaims& claims,
               const qvx_xml_node* profile) {
  // With a handle already in *handle, the new half joins the other one: a response written to the
  // message of its request leaves the request there. A caller that wants a new message must set
  // *handle to null first.
  return on_message(context, handle, function, [&](Message& message) {
    message.write({type, result, flags, copy(claims), profile});
    return CLSKIVEO_OK;
  });
}

uint32_t find_part(clskiveom* message, uint32_t half, xml::Node* (*find)(const xml::Document&),
                   const char* name, qvx_xml_node** part) {
  *part = nullptr;
  const auto found = look_up<Message>(message);
  return result_of([&] {
    *part = find(found->document(half));
    // A part that is absent is an error here, as is a half that is absent, which document throws
    // for. In both cases *part stays null.
    if (!*part) KIVEO_FAIL(found->context(), CLSKIVEO_ERR, "%s( %p )", name, static_cast<void*>(message));
  });
}

}  // namespace

uint32_t clskiveom_newMsg(clskiveocx* context, clskiveom** message) {
  *message = nullptr;
  const auto owner = look_up<Context>(context);
  // The message shares ownership of its context, so the context lives at least as long as the
  // message.
  return result_of([&] { *message = Messages::only().add(std::make_shared<Message>(owner)); });
}

uint32_t clskiveom_Destroy(clskiveom* message) {
  // The result is dropped; the call stands here for its check of the handle before the removal. A
  // call still running elsewhere holds its own share of the message.
  look_up<Message>(message);
  Messages::only().remove(message);
  return CLSKIVEO_OK;
}

void clskiveom_clearMsg(uint32_t half, clskiveom* message) { look_up<Message>(message)->clear(half); }

uint32_t clskiveom_newGetProfileMsg(clskiveocx* context, uint32_t flags, const char* host,
                                    const char* cluster, const char* authority, const char* version,
                                    const qvx_xml_node* profile, clskiveom** message) {
  // The empty result keeps the Result attribute out of a request. A response passes a number, and
  // even 0 is written, because the test is whether there is a result and not whether it is zero.
  return write(context, message, __func__, CLSKIVEOM_GET_PROFILE, {}, flags,
               {host, cluster, authority, version}, profile);
}

uint32_t clskiveom_newGetRespMsg(clskiveocx* context, uint32_t result, uint32_t flags, const char* host,
                                 const char* cluster, const char* authority, const char* version,
                                 const qvx_xml_node* profile, clskiveom** message) {
  return write(context, message, __func__, CLSKIVEOM_GET_RESPONSE, result, flags,
               {host, cluster, authority, version}, profile);
}

uint32_t clskiveom_newPutProfileMsg(clskiveocx* context, uint32_t flags, const char* host,
                                    const char* cluster, const char* authority, const char* version,
                                    const qvx_xml_node* profile, clskiveom** message) {
  return write(context, message, __func__, CLSKIVEOM_PUT_PROFILE, {}, flags,
               {host, cluster, authority, version}, profile);
}

uint32_t clskiveom_newPutRespMsg(clskiveocx* context, uint32_t result, uint32_t flags, const char* host,
                                 const char* cluster, const char* authority, const char* version,
                                 const qvx_xml_node* profile, clskiveom** message) {
  return write(context, message, __func__, CLSKIVEOM_PUT_RESPONSE, result, flags,
               {host, cluster, authority, version}, profile);
}

uint32_t clskiveom_newKillMsg(clskiveocx* context, uint32_t flags, const char* host, const char* cluster,
                              const char* authority, const char* version, clskiveom** message) {
  // This is the one kind of message written here that cannot carry a profile.
  return write(context, message, __func__, CLSKIVEOM_KILL, {}, flags, {host, cluster, authority, version},
               nullptr);
}

uint32_t clskiveom_newKillRespMsg(clskiveocx* context, uint32_t result, uint32_t flags, const char* host,
                                  const char* cluster, const char* authority, const char* version,
                                  const qvx_xml_node* profile, clskiveom** message) {
  return write(context, message, __func__, CLSKIVEOM_KILL_RESPONSE, result, flags,
               {host, cluster, authority, version}, profile);
}

uint32_t clskiveom_newErrRespMsg(clskiveocx* context, uint32_t status, uint32_t request_type, uint32_t flags,
                                 const char* host, const char* cluster, const char* authority,
                                 const char* version, const qvx_xml_node* profile, clskiveom** handle) {
  // An error answers a request, so unlike its neighbours this function needs an existing message
  // and does not make one. The pointers are tested before on_message, which reads *handle without
  // a test.
  if (!handle || !*handle || !is_type(request_type) || !is_request(request_type)) {
    KIVEO_TRACE_RESULT(*look_up<Context>(context), 0, CLSKIVEO_UNSUPPORTED,
                       "invalid api usage in msg %p rmt=%u", static_cast<void*>(handle), request_type);
    return CLSKIVEO_UNSUPPORTED;
  }
  return on_message(context, handle, __func__, [&](Message& message) {
    // A reply that is already there is kept and just gets the fault, and the claims and profile
    // given here are then unused. Otherwise one is made first, since add_failure needs a reply.
    // The + 1 relies on each response type being numbered right after its request type.
    if (!message.find(CLSKIVEOM_REPLY))
      message.write({request_type + 1, {}, flags, copy({host, cluster, authority, version}), profile});
    message.add_failure(status);
    return CLSKIVEO_OK;
  });
}

uint32_t clskiveom_setRespMsgFault(clskiveocx*, uint32_t status, clskiveom* handle) {
  const auto message = look_up<Message>(handle);
  // There must be a reply without a fault; otherwise add_failure throws, and that comes back as
  // CLSKIVEO_ERR.
  return result_of([&] { message->add_failure(status); });
}

qvx_xml_node* clskiveom_whichMsg(clskiveom* message, uint32_t half) {
  // Null is an ordinary answer here and brings no status. clskiveom_getDoc returns CLSKIVEO_ERR
  // for the same absent half.
  return look_up<Message>(message)->find(half);
}

uint32_t clskiveom_getDoc(clskiveom* handle, uint32_t half, qvx_xml_node** document) {
  *document = nullptr;
  const auto message = look_up<Message>(handle);
  return result_of([&] { *document = &message->document(half); });
}

uint32_t clskiveom_getEnvelope(clskiveom* message, uint32_t half, qvx_xml_node** envelope) {
  return find_part(message, half, soap::envelope, "XmlSoapGetEnvelope", envelope);
}

uint32_t clskiveom_getHeader(clskiveom* message, uint32_t half, qvx_xml_node** header) {
  return find_part(message, half, soap::header, "XmlSoapGetHeader", header);
}

uint32_t clskiveom_getBody(clskiveom* message, uint32_t half, qvx_xml_node** body) {
  return find_part(message, half, soap::body, "XmlSoapGetBody", body);
}

// The pointer is borrowed from the context, which the message keeps alive. It must not be used
// once both are gone.
qvx_xml* clskiveom_getXMLcx(clskiveom* message) { return look_up<Message>(message)->context().xml.get(); }

void* clskiveom_getXMLSOAPcx(clskiveom* message) { return clskiveom_getXMLcx(message); }

uint32_t clskiveom_getKiveoElem(clskiveom* handle, uint32_t half, qvx_xml_node** element) {
  *element = nullptr;
  const auto message = look_up<Message>(handle);
  return result_of([&] { *element = &message->element(half); });
}

uint32_t clskiveom_getKiveoProfileElem(clskiveocx* context, qvx_xml* xml, const qvx_xml_node* element,
                                       qvx_xml_node** profile) {
  *profile = xml && element ? find_profile(*element) : nullptr;
  if (*profile) return CLSKIVEO_OK;
  KIVEO_TRACE(*look_up<Context>(context), 3, "Can't find profile in kiveoelt=%p.",
              static_cast<const void*>(element));
  return CLSKIVEO_NO_PROFILE;
}

uint32_t clskiveom_disassembleKiveoElem(clskiveocx* context, qvx_xml* xml, const qvx_xml_node* element,
                                        clskiveom_msgparts* parts) {
  // A null xml makes the element count as absent, but read_parts still runs, with null, and
  // decides the status.
  return read_parts(*look_up<Context>(context), xml ? element : nullptr, *parts);
}

uint32_t clskiveo_msgGetProfile(clskiveocx* context, qvx_xml* xml, const qvx_xml_node* element,
                                clskiveop** out) {
  *out = nullptr;
  const auto owner = look_up<Context>(context);
  return traced(*owner, __func__, [&] {
    const xml::Node* const found = xml && element ? find_profile(*element) : nullptr;
    // This is thrown inside traced, so an absent profile goes the same way as a failure of
    // set_document. *out gets its handle last and stays null in either case.
    if (!found) throw Failure(CLSKIVEO_NO_PROFILE);
    const auto profile = std::make_shared<Profile>(owner);
    profile->set_document(*found);
    *out = add_profile(profile);
  });
}

uint32_t clskiveom_newWiredMsg(clskiveocx* context, const char* text, uint32_t length, uint32_t half,
                               clskiveom** handle) {
  return on_message(context, handle, __func__, [&](Message& message) {
    // A null text counts as empty whatever length says, and read refuses empty text with
    // CLSKIVEO_XML_SOAP. A reply with a fault gives a failure status and still a new handle, which
    // the caller then has to destroy.
    return message.read({text, text ? length : 0}, half);
  });
}

void clskiveom_dumpMsg(clskiveocx* handle, uint32_t level, clskiveom* message) {
  const auto context = look_up<Context>(handle);
  const auto found = look_up<Message>(message);
  // Leaves before any document is turned into text, which would be wasted work. A trace_level of 4
  // still shows level 4, while 3 does not.
  if (context->trace_level < level) return;
  KIVEO_TRACE(*context, level, "kiveomsg %p gcx=%p", static_cast<void*>(message), static_cast<void*>(handle));
  // There is no status to return, so a failure while writing a document ends the dump and goes no
  // further.
  result_of([&] {
    for (const auto& [half, title] :
         {std::pair(CLSKIVEOM_REQUEST, "--> XML in tmsg"), std::pair(CLSKIVEOM_REPLY, "<-- XML in rmsg")}) {
      // find and not document, because a message with just one half is ordinary and the other
      // should still be shown.
      const xml::Document* const document = found->find(half);
      if (!document) continue;
      KIVEO_TRACE(*context, level, "%s", title);
      std::string text;
      write_tree(*document, text);
      context->trace_text(__func__, level, text);
    }
  });
}
