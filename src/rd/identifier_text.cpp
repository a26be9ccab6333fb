// The text form of service identifiers.

#include <cstdlib>

#include "rd/identifier.h"
#include "rd/provider.h"
#include "rd/words.h"

namespace qvx::rd {
namespace {

constexpr std::string_view kSeparator = "://";

bool skip(std::string_view& rest, std::string_view prefix) {
  if (!iequals(rest.substr(0, prefix.size()), prefix)) return false;
  rest.remove_prefix(prefix.size());
  return true;
}

/// Takes all before the first of the characters.
std::string take_until(std::string_view& rest, std::string_view ends) {
  const std::string part(rest.substr(0, rest.find_first_of(ends)));
  rest.remove_prefix(part.size());
  return part;
}

/// Takes a part of an attribute. A backslash lets the characters of `kept` be in it.
std::string_view take_escaped(std::string_view& rest, std::string_view ends, std::string_view kept) {
  size_t length = 0;
  while (length < rest.size() && ends.find(rest[length]) == std::string_view::npos) {
    const bool escapes = rest[length] == '\\' && length + 1 < rest.size() &&
                         kept.find(rest[length + 1]) != std::string_view::npos;
    length += escapes ? 2 : 1;
  }
  const std::string_view part = rest.substr(0, length);
  rest.remove_prefix(length);
  return part;
}

/// Reads a text from its front, each part into its field.
class Parser {
 public:
  Parser(Context& context, std::string_view text, Identifier& identifier)
      : context_(context), rest_(text), identifier_(identifier) {
    parts_[RDSIT_ORIGURL] = text;
  }

  uint32_t rdsipParseAddress();

 private:
  template <class... Parameters>
  uint32_t refuse(const char* location, uint32_t code, const Parameters&... parameters) {
    return context_.record(location, code, parameters...);
  }
  std::string rest() const { return std::string(rest_); }

  uint32_t rdsipGetProtocolAndDomain();
  uint32_t address();
  uint32_t rdsipGetAttribute();
  uint32_t rdsipSetServiceTags();

  Context& context_;
  std::string_view rest_;
  Identifier& identifier_;
  std::array<std::optional<std::string>, Identifier::kFields> parts_;
};

uint32_t Parser::rdsipParseAddress() {
  const size_t colon = rest_.find(':');
  if (colon == 0) return refuse("rdsipGetUniverse", RDRET_NO_UNIVERSE_SPECIFIED);
  if (colon == std::string_view::npos) return refuse(__func__, RDRET_ADDRESS_INVALID);
  parts_[RDSIT_UNIVERSE] = rest_.substr(0, colon);
  context_.trace("rdsipGetUniverse", 4, "Found universe \"%s\"\n", parts_[RDSIT_UNIVERSE]->c_str());
  rest_.remove_prefix(colon + 1);
  skip(rest_, "service:");
  if (rest_.empty()) return refuse(__func__, RDRET_ADDRESS_INVALID);

  parts_[RDSIT_SRVTYPE] = take_until(rest_, ":^.");
  if (parts_[RDSIT_SRVTYPE]->empty()) return refuse(__func__, RDRET_ADDRESS_NO_SERVICE_TYPE);
  if (!rest_.empty() && !skip(rest_, kSeparator)) {
    if (const uint32_t error = rdsipGetProtocolAndDomain()) return error;
  }
  if (!rest_.empty()) {
    if (const uint32_t error = address()) return error;
  }
  return rdsipSetServiceTags();
}

uint32_t Parser::rdsipGetProtocolAndDomain() {
  if (!skip(rest_, ".")) return refuse(__func__, RDRET_ADDRESS_NO_PROTOCOL);
  if (rest_.starts_with(kSeparator)) return refuse(__func__, RDRET_ADDRESS_NO_PROTO_OR_DOM);
  if (skip(rest_, "_")) {
    constexpr char kFunction[] = "rdsipGetProtocol";
    if (rest_.empty()) return refuse(kFunction, RDRET_ADDRESS_NO_PROTOCOL);
    const std::string start = rest();
    const std::string protocol = take_until(rest_, ".^:");
    if (protocol.empty()) return refuse(kFunction, RDRET_ADDRESS_BAD_PROTOCOL, start, "");
    parts_[RDSIT_NETPROTO] = protocol;
    const bool domain_follows = rest_.starts_with('.');
    const bool ends = rest_.empty() || skip(rest_, kSeparator);
    if (!ends && !skip(rest_, ".")) return refuse(kFunction, RDRET_ADDRESS_BAD_PROTOCOL, rest(), "");
    context_.trace(kFunction, 6, "protocol \"%s\", rest \"%s\" Domain follows: \"%s\"\n", protocol.c_str(),
                   rest().c_str(), domain_follows ? "TRUE" : "FALSE");
    if (ends) return RDRET_OK;
  }
  if (rest_.empty()) return refuse(__func__, RDRET_ADDRESS_NO_DOMAIN);
  const std::string domain = take_until(rest_, ":");
  if (domain.empty()) return refuse(__func__, RDRET_ADDRESS_BAD_DOMAIN, rest());
  parts_[RDSIT_DOMAIN] = domain;
  if (rest_.empty() || skip(rest_, kSeparator)) return RDRET_OK;
  return refuse("rdsipStartsWithSeparator", RDRET_ADDRESS_NO_SEPARATOR, std::string(kSeparator),
                rest().substr(0, kSeparator.size()));
}

uint32_t Parser::address() {
  if (const std::string host = take_until(rest_, ":^/"); !host.empty()) parts_[RDSIT_HOST] = host;
  if (skip(rest_, ":")) {
    parts_[RDSIT_PORT] = take_until(rest_, "/");
    if (parts_[RDSIT_PORT]->empty()) return refuse("rdsipParseAddress", RDRET_ADDRESS_NO_PORT_NUMBER);
  }
  if (rest_.empty()) return RDRET_OK;
  if (!skip(rest_, "/")) {
    return refuse("rdsipStartsWithDelimiter", RDRET_ADDRESS_NO_DELIMITER, "/", rest().substr(0, 1));
  }
  while (!rest_.empty() && !skip(rest_, "/")) {
    if (const uint32_t error = rdsipGetAttribute()) return error;
    if (rest_.empty()) return RDRET_OK;
  }
  if (!rest_.empty()) parts_[RDSIT_UNIVPART] = rest_;
  return RDRET_OK;
}

uint32_t Parser::rdsipGetAttribute() {
  const std::string start = rest();
  const bool follows = skip(rest_, ",");
  const std::string_view name = take_escaped(rest_, ",/=^", ",/");
  if (!skip(rest_, "=")) {
    const bool is_end = rest_.empty() || rest_[0] == ',' || rest_[0] == '/';
    if (follows && name.empty() && is_end) return refuse(__func__, RDRET_ADDRESS_NO_ATTRIBUTE);
    return refuse(__func__, RDRET_ADDRESS_BAD_ATTRIBUTE, start);
  }
  const std::string_view value = take_escaped(rest_, ",/^", ",/=");
  if (rest_.starts_with('^')) return refuse(__func__, RDRET_ADDRESS_BAD_ATTRIBUTE, start);
  if (name.empty()) return refuse(__func__, RDRET_ADDRESS_ATTRIBUTE_NO_NAME);
  context_.trace(__func__, 6, "attribute \"%.*s\", value \"%.*s\" rest \"%.*s\"\n", int(name.size()),
                 name.data(), int(value.size()), value.data(), int(rest_.size()), rest_.data());
  identifier_.set_attribute(decode(name), decode(value), 0);
  return RDRET_OK;
}

uint32_t Parser::rdsipSetServiceTags() {
  for (uint32_t field = 1; field < parts_.size(); ++field) {
    if (!parts_[field]) continue;
    if (const uint32_t error = identifier_.set(field, parts_[field])) return error;
  }
  return RDRET_OK;
}

}  // namespace

uint32_t parse(Context& context, std::string_view text, Identifier& identifier) {
  return Parser(context, text, identifier).rdsipParseAddress();
}

std::optional<std::string> to_text(const Identifier& identifier) {
  constexpr char kFunction[] = "rdsi_ToString";
  const auto& fields = identifier.fields;
  if (!fields[RDSIT_UNIVERSE] || !fields[RDSIT_SRVTYPE]) {
    identifier.context->record(kFunction, RDRET_BADPARAM,
                               fields[RDSIT_UNIVERSE] ? "no type specified.\n" : "no universe specified.\n");
    return std::nullopt;
  }
  std::string text = *fields[RDSIT_UNIVERSE] + ":service:" + *fields[RDSIT_SRVTYPE];
  const auto add = [&](const char* before, uint32_t field) {
    if (fields[field]) text += before + *fields[field];
  };
  add("._", RDSIT_NETPROTO);
  add(".", RDSIT_DOMAIN);
  text += kSeparator;
  add("", RDSIT_HOST);
  if (std::atoi(identifier.text_or(RDSIT_PORT, "0").c_str()) != 0) add(":", RDSIT_PORT);
  const char* before = "/";
  for (const Element* element : identifier.attributes->items) {
    const bool is_octets = element->type == RDLET_NVOCT;
    text += before + encode(*element->first, is_octets);
    if (is_octets || element->second) text += "=" + encode(element->second.value_or(""), is_octets);
    before = ",";
  }
  add(identifier.attributes->items.empty() ? "//" : "/", RDSIT_UNIVPART);
  identifier.context->trace(kFunction, 4, "address %s\n", text.c_str());
  return text;
}

}  // namespace qvx::rd

using namespace qvx;
using namespace qvx::rd;

uint32_t rd_cxStringToSi(rd_cx* handle, uint32_t option, const char* text, rdsi** out) {
  return entry(handle, 66, true, text, [&](Context&) { return rdsi_StringToSi(handle, option, text, out); });
}

uint32_t rdsi_StringToSi(rd_cx* handle, uint32_t, const char* text, rdsi** out) {
  return with<Context>(handle, [&](Context& context) {
    constexpr char kFunction[] = "rdsi_StringToSi";
    context.trace(kFunction, 4, "%s\n", text);
    Identifier& identifier = *make_identifier(context);
    *out = identifier.handle;
    uint32_t result = parse(context, text, identifier);
    Provider* provider;
    if (result == RDRET_OK) {
      const std::string& universe = *identifier.fields[RDSIT_UNIVERSE];
      result = rdp_FindProvider(context, universe, &provider);
      if (result != RDRET_OK) context.record(kFunction, result, universe);
    }
    if (result != RDRET_OK) {
      context.trace(kFunction, 4, "creation failed with error %s-%05u.\n", "RDE", result);
    } else if (context.trace_level() >= 6) {
      rdsi_Show(identifier.handle);
    }
    return result;
  });
}

uint32_t rd_cxAssembleSi(rd_cx* handle, const rdtext* universe, const rdtext* service_type,
                         const rdtext* protocol, const rdtext* domain, const rdtext* host, uint32_t port,
                         const rdattribute* const* attributes, const rdtext* universe_part, rdsi** out) {
  return entry(handle, 65, true, nullptr, [&](Context&) {
    return rdsi_AssembleSi(handle, universe, service_type, protocol, domain, host, port, attributes,
                           universe_part, out);
  });
}

uint32_t rdsi_AssembleSi(rd_cx* handle, const rdtext* universe, const rdtext* service_type,
                         const rdtext* protocol, const rdtext* domain, const rdtext* host, uint32_t port,
                         const rdattribute* const* attributes, const rdtext* universe_part, rdsi** out) {
  *out = nullptr;
  const auto is_given = [](const rdtext* text) { return text && text->text && text->length > 0; };
  const auto assemble = [&](Context& context) -> uint32_t {
    if (!is_given(universe)) return context.record("rdsi_AssembleSi", RDRET_NO_UNIVERSE_SPECIFIED);
    if (!is_given(service_type)) return context.record("rdsi_AssembleSi", RDRET_ADDRESS_NO_SERVICE_TYPE);
    Provider* provider;
    const std::string name(universe->text, universe->length);
    if (const uint32_t error = rdp_FindProvider(context, name, &provider)) {
      return context.record("rdsi_AssembleSi", error, name);
    }
    Identifier& identifier = *make_identifier(context);
    *out = identifier.handle;
    const std::pair<uint32_t, const rdtext*> parts[] = {
        {RDSIT_UNIVERSE, universe}, {RDSIT_SRVTYPE, service_type},
        {RDSIT_NETPROTO, protocol}, {RDSIT_DOMAIN, domain},
        {RDSIT_HOST, host},         {RDSIT_UNIVPART, universe_part}};
    for (const auto& [field, text] : parts) {
      if (!is_given(text)) continue;
      if (const uint32_t error = identifier.set(field, std::string(text->text, text->length))) return error;
    }
    if (port != 0) {
      context.trace("rdsi_AssembleSi", 4, "port number: %u.\n", port);
      rdsi_SetNumber(identifier.handle, RDSIT_PORT, port);
    }
    for (; attributes && *attributes; ++attributes) {
      const auto& [attribute, value] = **attributes;
      if (!is_given(&attribute)) return context.record("rdsi_AssembleSi", RDRET_ADDRESS_ATTRIBUTE_NO_NAME);
      identifier.set_attribute(decode({attribute.text, attribute.length}),
                               is_given(&value) ? decode({value.text, value.length}) : "", 0);
    }
    return identifier.set(RDSIT_ORIGURL, to_text(identifier));
  };
  return with<Context>(handle, [&](Context& context) {
    const uint32_t result = assemble(context);
    if (result != RDRET_OK) {
      context.trace("rdsi_AssembleSi", 4, "creation failed with error %u.\n", result);
    }
    return result;
  });
}

uint32_t rdsi_ToString(rdsi* handle, uint32_t, char** out) {
  return with<Identifier>(handle, [&](Identifier& identifier) -> uint32_t {
    const auto text = to_text(identifier);
    *out = text ? identifier.context->copy(*text) : nullptr;
    return text ? RDRET_OK : RDRET_BADPARAM;
  });
}

uint32_t rdsi_ToNsConnectString(rdsi* handle, char** out) {
  return with<Identifier>(handle, [&](Identifier& identifier) -> uint32_t {
    const auto& fields = identifier.fields;
    *out = nullptr;
    if (!fields[RDSIT_HOST] || !fields[RDSIT_PORT] || !fields[RDSIT_UNIVPART]) return RDRET_NOTSET;
    // Names come from the network; none may end its part and begin others.
    for (const uint32_t field : {RDSIT_HOST, RDSIT_UNIVPART}) {
      if (fields[field]->find_first_of("()=") != std::string::npos) return RDRET_ADDRESS_INVALID;
    }
    *out = identifier.context->copy("(protocol=tcp host=" + *fields[RDSIT_HOST] + " port=" +
                                    *fields[RDSIT_PORT] + " service=" + *fields[RDSIT_UNIVPART] + " )");
    return RDRET_OK;
  });
}
