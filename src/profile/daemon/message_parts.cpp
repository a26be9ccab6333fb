// What a message's element says. Each rule that it breaks has a result of its own, and what was read before
// is still told.

#include "platform/text.h"
#include "profile/daemon/message.h"
#include "profile/daemon/message_words.h"

namespace qvx::profile {
namespace {

// Copied into the record before anything is read, so even a record whose element is null carries
// them.
constexpr uint32_t kTags[] = {0xc0debeef, 0xf00d6666};

/// The value of an attribute; null when it's absent or empty.
const char* value(const xml::Node& element, const char* name) {
  // The text isn't copied: the pointer leads into the attribute, so it holds only as long as the
  // document and that attribute stay as they are. An attribute with an empty value counts as a
  // missing one.
  const xml::Node* const attribute = element.find_attribute(name);
  return attribute && !attribute->value().empty() ? attribute->value().c_str() : nullptr;
}

// Fills the record step by step and ends at the first broken rule. KIVEO_FAIL has to leave the
// function, as the lines after it use what it has just found missing. Fields that were set by then
// stay set, and the later ones keep the zeros from read_parts.
class PartsReader {
 public:
  PartsReader(const Context& context, const xml::Node& element, clskiveom_msgparts& parts)
      : context_(context), element_(element), parts_(parts) {}

  // The order matters: the type comes before the result because read_result asks whether the
  // message is a request, and because later failure texts print type_text. The profile is looked
  // for last, so a message with a bad claim reports none.
  void read() {
    if (!element_.first_attribute()) {
      KIVEO_FAIL(context_, CLSKIVEO_XML_NWF, "no attrs in kiveo elt %p", place());
    }
    check_version();
    read_flags();
    read_type();
    const xml::Node& arguments = find_arguments();
    read_result(arguments);
    read_claims(arguments);
    parts_.profile = find_profile(element_);
    // Only these two types must bring a profile. One that is found with another type is still
    // reported in the record.
    const bool needs_profile = parts_.type == CLSKIVEOM_GET_RESPONSE || parts_.type == CLSKIVEOM_PUT_PROFILE;
    if (!parts_.profile && needs_profile) {
      KIVEO_FAIL(context_, CLSKIVEO_XML_NWF,
                 "mandatory for %s Kiveo-Profile attr '%s' is missing in kiveo elt %p", parts_.type_text,
                 kProfileStep.name, place());
    }
  }

 private:
  const void* place() const { return &element_; }

  void check_version() const {
    const char* const version = value(element_, "Version");
    if (!version) {
      KIVEO_FAIL(context_, CLSKIVEO_XML_NWF, "no msg ver %s in kiveo elt %p", "Version", place());
    }
    // The string_view makes this a comparison of characters; two plain pointers would compare as
    // addresses.
    if (version != std::string_view("1.0")) {
      KIVEO_FAIL(context_, CLSKIVEO_UNSUPPORTED, "unknown/unsupported version %s='%s' in kiveo elt %p",
                 "Version", version, place());
    }
  }

  // Without flags the field keeps its 0. Of a number that is given only the lowest bit is kept: 3
  // gives 1, and 2 gives 0.
  void read_flags() {
    const char* const text = value(element_, "Flags");
    if (!text) return;
    const auto flags = to_number<uint32_t>(text);
    if (!flags) {
      KIVEO_FAIL(context_, CLSKIVEO_XML_NWF, "bad message flags %s='%s' in kiveo elt %p", "Flags", text,
                 place());
    }
    parts_.flags = *flags & 1;
  }

  void read_type() {
    const char* const text = value(element_, "MessageType");
    if (!text) {
      KIVEO_FAIL(context_, CLSKIVEO_XML_NWF, "no msg type %s in kiveo elt %p", "MessageType", place());
    }
    // The namespace has to be named, since the member read_type hides the function that looks up
    // the text. Its 0 means an unknown type.
    parts_.type = profile::read_type(text);
    if (!parts_.type) {
      KIVEO_TRACE(context_, 0, "Bad msgtype '%s'", text);
      KIVEO_FAIL(context_, CLSKIVEO_UNSUPPORTED, "unsupported/bad msg type '%s' in kiveo elt %p", text,
                 place());
    }
    // Set only once the type is known, so a record with type 0 has no type text either.
    parts_.type_text = text;
  }

  const xml::Node& find_arguments() const {
    // The cast is needed because elements_named takes a node that can be changed; the result goes
    // out as const again.
    const auto found = xml::elements_named(const_cast<xml::Node&>(element_), kMessageUri, "Arguments");
    if (found.empty()) {
      KIVEO_FAIL(context_, CLSKIVEO_XML_NWF, "no msg args %s %p", "Arguments", place());
    }
    if (found.size() > 1) {
      KIVEO_TRACE(context_, 0, "kiveo elt %p has more than one %s elt (%d entries). Only first used.",
                  place(), "Arguments", int(found.size()));
    }
    if (!found.front()->first_attribute()) {
      KIVEO_FAIL(context_, CLSKIVEO_XML_NWF, "no attrs in %s kiveo elt %p", "Arguments", place());
    }
    return *found.front();
  }

  // A request may leave the result out, and then result stays 0 and its text null. A result that
  // is given is checked for requests too, so a bad one fails whatever the type.
  void read_result(const xml::Node& arguments) {
    const char* const text = value(arguments, "Result");
    if (!text) {
      if (is_request(parts_.type)) return;
      KIVEO_FAIL(context_, CLSKIVEO_XML_NWF, "mandatory for %s %s arg is missing in args of kiveo elt %p",
                 parts_.type_text, "Result", place());
    }
    parts_.result = profile::read_result(text);
    if (!parts_.result) {
      KIVEO_TRACE(context_, 0, "Bad msg res '%s'", text);
      KIVEO_FAIL(context_, CLSKIVEO_XML_NWF, "%s has invalid value '%s' in args of kiveo elt %p", "Result",
                 text, place());
    }
    parts_.result_text = text;
  }

  // Each claim must be there, but "*" stands for none in particular and becomes null. So a null in
  // the record means "*" once reading has succeeded.
  const char* read_claim(const xml::Node& arguments, const char* name) const {
    const char* const text = value(arguments, name);
    if (!text) KIVEO_FAIL(context_, CLSKIVEO_XML_NWF, "no arg %s in args of kiveo elt %p", name, place());
    KIVEO_TRACE(context_, 4, "Kiveo message attr %s='%s'", name, text);
    return text == std::string_view("*") ? nullptr : text;
  }

  void read_claims(const xml::Node& arguments) {
    parts_.cluster = read_claim(arguments, "ClaimedName");
    parts_.host = read_claim(arguments, "ClaimedHost");
    parts_.version_text = read_claim(arguments, "ClaimedVersion");
    parts_.authority = read_claim(arguments, "ClaimedAuthority");
    // A version of "*" leaves the number 0. The text is stored before it is converted, so after a
    // bad number the record still shows what was sent.
    if (!parts_.version_text) return;
    const auto version = to_number<uint32_t>(parts_.version_text);
    if (!version) {
      KIVEO_FAIL(context_, CLSKIVEO_XML_NWF, "bad numeric value %s='%s' in args of kiveo elt %p",
                 "ClaimedVersion", parts_.version_text, place());
    }
    parts_.version = *version;
  }

  const Context& context_;
  const xml::Node& element_;
  clskiveom_msgparts& parts_;
};

// Fields that were not reached are null, which %s must not be given.
const char* shown(const char* text) { return text ? text : ""; }

}  // namespace

// Looks at direct children only and takes the first that fits.
xml::Node* find_profile(const xml::Node& element) {
  xml::Node* node = element.first_child();
  while (node && !is_profile_element(*node)) node = node->next();
  return node;
}

// Clears the record first, so nothing from an earlier use is left. With a null element it returns
// CLSKIVEO_ERR, but the tags, the size and the xml pointer are set by then.
uint32_t read_parts(const Context& context, const xml::Node* element, clskiveom_msgparts& parts) {
  parts = {};
  std::copy(std::begin(kTags), std::end(kTags), parts.tags);
  parts.size = sizeof parts;
  parts.xml = context.xml.get();
  parts.element = element;
  if (!element) return CLSKIVEO_ERR;
  // Turns a failure into a status here, so that the trace below still runs and the caller gets
  // both the status and the parts read so far.
  const uint32_t status = result_of([&] { PartsReader(context, *element, parts).read(); });
  KIVEO_TRACE(context, 3,
              "Done disasm kiveo elt %p.  Got: mtyp=%s(%d),mres=%s(%d),mflg=(%d),cl-host=%s,cl-auth=%s,"
              "cl-cname=%s,cl-pver=%s(%u),p=%p.",
              static_cast<const void*>(element), shown(parts.type_text), int(parts.type),
              shown(parts.result_text), int(parts.result), int(parts.flags), shown(parts.host),
              shown(parts.authority), shown(parts.cluster), shown(parts.version_text), parts.version,
              static_cast<void*>(parts.profile));
  return status;
}

}  // namespace qvx::profile
