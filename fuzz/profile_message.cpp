// What profile daemons and their clients send each other: headers and messages in both directions. What was
// read and is written again must read the same.

#include <cstdlib>

#include "documents.h"
#include "platform/environment.h"
#include "profile/daemon/http.h"
#include "profile/daemon/message.h"
#include "xml/writer.h"

namespace {

using namespace qvx;
using namespace qvx::profile;

// Unlike assert, it still evaluates its argument when NDEBUG is defined. Callers rely on that, as
// they put calls with effects inside it.
void require(bool holds) {
  if (!holds) std::abort();
}

/// Writes no traces: nearly every input has a mistake.
std::shared_ptr<Context> context() {
  // Made on the first call and shared by all later inputs, so the cost of the setup is paid once
  // per process. The environment is set before the initialisation that may read it.
  static const std::shared_ptr<Context> made = [] {
    ::setenv("QUARVEX_HOME", env("QVX_STATE_DIR").value_or("/tmp").c_str(), 1);
    // A copy, so that switching traces off leaves the library's default callbacks as they are.
    clscb callbacks = *clskgcbGetDefaultCallbacks();
    callbacks.tracef = nullptr;
    clskiveoinitparams parameters{};
    parameters.callbacks = &callbacks;
    clskiveocx* handle;
    require(!clskiveo_Init(&handle, CLSKIVEO_NO_ZELK | CLSKIVEO_NO_DISCOVERY, CLSKIVEO_PEER, 0, &parameters));
    return look_up<Context>(handle);
  }();
  return made;
}

/// Each byte chooses what stands in the next place. The first choice is a sound one.
class Choices {
 public:
  explicit Choices(std::string_view bytes) : bytes_(bytes) {}

  // The byte is taken modulo the number of choices: with four of them, 6 picks index 2. Once the
  // bytes run out the first choice is returned, so a short input still makes a complete message.
  std::string next(std::initializer_list<const char*> choices) {
    if (bytes_.empty()) return *choices.begin();
    const size_t index = uint8_t(bytes_[0]) % choices.size();
    bytes_.remove_prefix(1);
    return choices.begin()[index];
  }
  bool is_at_end() const { return bytes_.empty(); }
  std::string_view rest() const { return bytes_; }

 private:
  std::string_view bytes_;
};

// The start line takes one byte and each further line two, for the line break and the content.
// Bytes 1, 0, 1 give "HTTP/1.0 200 OK", a regular line break and "Content-Length: 262144". If one
// byte is left for the last line, its content is the first choice, "Content-Length: 500".
std::string header_from(std::string_view bytes) {
  Choices choices(bytes);
  std::string text =
      choices.next({"POST / HTTP/1.0", "HTTP/1.0 200 OK", "HTTP/1.0 503 Busy", "GET / HTTP/1.0"});
  while (!choices.is_at_end()) {
    text += choices.next({"\r\n", "\n", "\r\r\n", ""});
    text += choices.next({"Content-Length: 500", "Content-Length: 262144", "content-length:7",
                          "Content-Length: -1", "Content-Type: application/soap+xml; charset=UTF-8",
                          "Host: node", "Host:", "Server: KiveoD/1.1", "HTTP/1.0 2", "Cookie: x", ""});
  }
  return text;
}

/// A message, mostly a sound one.
std::string message_from(std::string_view bytes) {
  // Bytes are used up in the order of the calls below. A choice that is added or moved changes
  // what all later bytes mean, and so what a saved input produces.
  Choices choices(bytes);
  // The value "none" drops the attribute altogether, while an empty value writes it as `name=''`.
  // Readers thus meet both cases.
  const auto attribute = [&](const char* name, std::initializer_list<const char*> values) {
    const std::string value = choices.next(values);
    return value == "none" ? "" : std::string(" ") + name + "='" + value + "'";
  };
  const auto claim = [&](const char* name) {
    return attribute(name, {"*", "a", "7", "&#10;&lt;&quot;", " 007 ", "\xC3\xA4", "", "none"});
  };
  std::string text = choices.next(
      {"", "<?xml version='1.0' encoding='ISO-8859-1'?>", "<?xml version='1.1'?>\n", "<!--x-->"});
  text += "<e:Envelope xmlns:e='http://www.w3.org/2003/05/soap-envelope'>";
  text += choices.next({"", "<e:Header/>", "<Body/>"}) + "<e:Body>";
  text += choices.next({"",
                        "<e:Fault><e:Code><e:Value>3</e:Value></e:Code><e:Node>http://xmlns.quarvex/2005/12/"
                        "kiveo-errors#</e:Node></e:Fault>",
                        "<e:Fault><e:Reason><e:Text>t</e:Text></e:Reason></e:Fault>"});
  text += "<m:Kiveo-Message xmlns:m='http://xmlns.quarvex/2005/12/kiveo-message#'";
  text += attribute("MessageType", {"get-response", "get-profile", "put-profile", "put-response", "kill",
                                    "kill-response", "put", "", "none"});
  text += attribute("Version", {"1.0", "1.1", "none"});
  text += attribute("xmlns", {"u", "none"});  // what stands in the profile inherits it
  // 4294967296 is 2 to the power of 32, one more than an unsigned 32-bit number can hold.
  text += attribute("Flags", {"none", "0", "1", "3", "4294967296", "x", ""}) + "><m:Arguments";
  text += attribute("Result", {"OK", "Error", "Too_Old", "Duplicate", "Not_Saved", "Not_a_Member", "Bad_Sig",
                               "Bad_Host", "Bad_Authority", "Retry", "ok", "", "none"});
  for (const char* name : {"ClaimedHost", "ClaimedName", "ClaimedAuthority", "ClaimedVersion"})
    text += claim(name);
  text += choices.next({"/>", "><m:Arguments a='b'/></m:Arguments>"});
  // The profile comes last because it takes all bytes that are left, however many there are.
  text += "<p:Kiveo-Profile xmlns:p='" CLSKIVEO_PROFILE_URI "'>" + document_from(choices.rest()) +
          "</p:Kiveo-Profile>";
  return text + "</m:Kiveo-Message></e:Body></e:Envelope>";
}

// A Failure is a proper answer to a bad header, so it is caught here; other exceptions get
// through. A header that was read with a length is written again from that length alone. The
// second reading must therefore give status 200 for a reply, even if the first one said 503, and 0
// for a request.
void read_header(std::string_view text, bool is_request) try {
  const HttpHeader header = read_http(*context(), text, is_request);
  const auto write = is_request ? http_request : http_reply;
  if (header.length == 0) return;
  const HttpHeader again = read_http(*context(), write("node", header.length), is_request);
  require(again.length == header.length && again.status == (is_request ? 0 : 200));
} catch (const Failure&) {
}

std::string text_of(const xml::Node& node) {
  std::string text;
  write_tree(node, text);
  return text;
}

/// All that a receiver learns of a message.
std::string content_of(const clskiveom_msgparts& parts) {
  // The quotes keep a missing text apart from an empty one and from the word itself: null gives
  // none, "" gives '' and "none" gives 'none'.
  const auto shown = [](const char* text) { return text ? "'" + std::string(text) + "'" : "none"; };
  return std::to_string(parts.type) + " " + std::to_string(parts.result) + " " + std::to_string(parts.flags) +
         " " + std::to_string(parts.version) + shown(parts.host) + shown(parts.authority) +
         shown(parts.cluster) + shown(parts.version_text) + (parts.profile ? text_of(*parts.profile) : "");
}

struct Reading {
  Reading(std::string_view text, uint32_t half) : message(context()) {
    status = result_of([&] { return message.read(text, half); });
    // The document decides here, not the status: if reading fails but leaves a document, its parts
    // are still examined. Without one, `parts_status` keeps its initial error.
    if (!message.find(half)) return;
    parts_status = result_of([&] { return read_parts(*context(), &message.element(half), parts); });
  }
  // The parts hold pointers, which differ between two readings of equal messages, so their content
  // is compared as text.
  bool operator==(const Reading& other) const {
    return status == other.status && parts_status == other.parts_status &&
           content_of(parts) == content_of(other.parts);
  }

  // The profile in `parts` is a node of this message's document, so the parts are usable only as
  // long as the message keeps it.
  Message message;
  uint32_t status = CLSKIVEO_OK, parts_status = CLSKIVEO_ERR;
  clskiveom_msgparts parts{};
};

/// Makes a message of what another one said.
void say_again(const Reading& reading, uint32_t half) {
  // A std::string can't be built from a null pointer, so a claim that is missing is passed on as
  // an empty one.
  const auto text = [](const char* given) { return std::string(given ? given : ""); };
  const clskiveom_msgparts& parts = reading.parts;
  MessageContent content{.type = parts.type,
                         .flags = parts.flags,
                         .claims = {.host = text(parts.host),
                                    .cluster = text(parts.cluster),
                                    .authority = text(parts.authority),
                                    .version = text(parts.version_text)},
                         .profile = parts.profile};
  // A result of zero isn't passed on, which leaves the field as MessageContent initialises it.
  if (parts.result) content.result = parts.result;
  Message message(context());
  message.write(content);
  const Reading again(text_of(message.document(half)), half);
  require(again.status == CLSKIVEO_OK && again.parts_status == CLSKIVEO_OK &&
          content_of(again.parts) == content_of(parts));
}

/// All names and values that a reader finds.
std::string names_below(const xml::Node& root) {
  std::string names;
  for (const xml::Node* node = &root; node; node = node->next_below(&root)) {
    if (!node->is_element()) continue;
    // Starts with the element itself, goes on to its first attribute and then from one attribute
    // to the next. For an element with attributes x and y the names come out as element, x, y.
    for (const xml::Node* named = node; named;
         named = named == node ? node->first_attribute() : named->next())
      names +=
          *named->name()->qualified + "{" + (named->uri() ? *named->uri() : "") + "}" + named->value() + " ";
  }
  return names;
}

/// A profile that is taken out of a reply must be the same as one that is copied.
void take_profile(Reading& reading) {
  Profile copied(context()), taken(context());
  // The copy has to come first, since `take_reply` takes the document out of the message. Both
  // ways must also fail alike, with the same status.
  const uint32_t status = result_of([&] { copied.set_document(*reading.parts.profile); });
  require(status == result_of([&] { taken.adopt(reading.message.take_reply(), *reading.parts.profile); }));
  if (status != CLSKIVEO_OK) return;
  // Equal text isn't enough: the second check also compares the namespace that each name resolves
  // to.
  require(taken.text() == copied.text() && names_below(taken.root()) == names_below(copied.root()));
}

void read_message(std::string_view text, uint32_t half) {
  Reading reading(text, half);
  const xml::Document* const document = reading.message.find(half);
  if (!document) return;
  // Writing the document and reading it again must give the same statuses and content, for faulty
  // messages too.
  require(reading == Reading(text_of(*document), half));
  // `say_again` fetches what it wrote under the same half, so a reply's type found in a request,
  // or the reverse, is left out.
  const bool has_type = reading.parts_status == CLSKIVEO_OK &&
                        clskiveom_msgType2ReqType(context()->handle, reading.parts.type) == half;
  if (has_type) say_again(reading, half);
  // Has to stay the last step, because it takes the reply's document away from the reading.
  if (half == CLSKIVEOM_REPLY && reading.parts.profile) take_profile(reading);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const char* data, size_t size) {
  const std::string_view bytes(data, size);
  // Either half gets the bytes twice, as they are and as choices for a mostly sound text. The raw
  // form tests early rejection, the made one gets past the parser.
  for (const uint32_t half : {CLSKIVEOM_REQUEST, CLSKIVEOM_REPLY}) {
    const bool is_request = half == CLSKIVEOM_REQUEST;
    read_header(bytes, is_request);
    read_header(header_from(bytes), is_request);
    read_message(bytes, half);
    read_message(message_from(bytes), half);
  }
  return 0;
}
