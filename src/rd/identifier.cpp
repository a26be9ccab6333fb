#include "rd/identifier.h"

#include <algorithm>
#include <cstring>

#include "rd/provider.h"
#include "rd/words.h"

namespace qvx::rd {
namespace {

using Check = bool (*)(const Context& context, const std::string& value);

bool is_universe(const Context& context, const std::string& value) {
  const auto& items = context.universes->items;
  return std::any_of(items.begin(), items.end(),
                     [&](const Element* element) { return iequals(element->name(), value); });
}
bool is_uniqueness(const Context&, const std::string& value) {
  constexpr const char* kWords[] = {"shared", "advisory", "unique", "known unique"};
  return std::any_of(std::begin(kWords), std::end(kWords),
                     [&](const char* word) { return iequals(value, word); });
}
bool is_boolean(const Context&, const std::string& value) { return to_boolean(value).has_value(); }
bool is_number(const Context&, const std::string& value) { return to_number<uint32_t>(value).has_value(); }
bool is_digits(const Context&, const std::string& value) {
  return !value.empty() && std::all_of(value.begin(), value.end(), is_digit);
}

struct Field {
  const char* name;
  Check check = nullptr;
  uint32_t error = RDRET_BADPROTO;
};

constexpr Field kFieldRows[] = {{"invalid"},
                                {"universe", is_universe, RDRET_BADUNIV},
                                {"domain"},
                                {"netproto"},
                                {"srvtype"},
                                {"univpart"},
                                {"uniqueness", is_uniqueness},
                                {"nonservice", is_boolean},
                                {"ttl", is_number},
                                {"prio", is_number},
                                {"weight", is_number},
                                {"host"},
                                {"port", is_digits, RDRET_ADDRESS_BAD_PORT_NUMBER},
                                {"txtvers"},
                                {"protovers"},
                                {"origurl"},
                                {"localhost_only", is_boolean}};
static_assert(std::size(kFieldRows) == Identifier::kFields);

bool is_field(uint32_t field) { return field >= 1 && field < Identifier::kFields; }

uint32_t get(Identifier& identifier, uint32_t field, uint32_t required, const std::string** value) {
  *value = nullptr;
  if (!is_field(field)) return RDRET_BADTAG;
  if (identifier.fields[field]) {
    *value = &*identifier.fields[field];
    return RDRET_OK;
  }
  identifier.context->trace("rdsi_GetFieldByTag", 4, "SI: %p tag: \"%s\" (%u) is not set.\n",
                            static_cast<void*>(identifier.handle), kFieldRows[field].name, field);
  if (!required) return RDRET_OK;
  identifier.context->clear_errors();
  return RDRET_NOTSET;
}

void show(const Identifier& identifier) {
  for (uint32_t field = 1; field < Identifier::kFields; ++field) {
    if (!identifier.fields[field]) continue;
    identifier.context->trace("rdsi_Show", 4, "  %s = \"%s\"\n", kFieldRows[field].name,
                              identifier.fields[field]->c_str());
  }
  show(*identifier.attributes);
}

}  // namespace

uint32_t Identifier::set(uint32_t field, const std::optional<std::string>& value) {
  if (!is_field(field)) return RDRET_BADTAG;
  const Field& row = kFieldRows[field];
  context->trace("rdsi_SetTagInternal", 4, "SI: %p tag: \"%s\" (%u) value: \"%s\".\n",
                 static_cast<void*>(handle), row.name, field, value ? value->c_str() : "");
  if (value && row.check && !row.check(*context, *value)) {
    context->clear_errors();
    return context->record("rdsi_SetTagInternal", row.error, *value);
  }
  fields[field] = value;
  return RDRET_OK;
}

Element* Identifier::attribute(uint32_t type, std::string_view name) const {
  for (Element* element : attributes->items) {
    if (element->type == type && element->first == name) return element;
  }
  return nullptr;
}

void Identifier::set_attribute(const std::string& name, const std::optional<std::string>& value,
                               uint32_t user) {
  if (Element* element = attribute(RDLET_NVSTR, name)) {
    element->second = value;
    element->user = user;
  } else if (value) {
    add_element(*context, {.type = RDLET_NVSTR, .user = user, .first = name, .second = value}, attributes);
  }
}

void Identifier::clear_attributes() {
  while (!attributes->items.empty()) {
    Element& element = *attributes->items.front();
    remove(element);
    destroy(element);
  }
}

Identifier* make_identifier(Context& context) {
  const std::shared_ptr<Identifier> identifier(new Identifier{&context});
  identifier->attributes = make_list(context, "rdsi Attrs", rdle_FmtAttrs, nullptr);
  identifier->handle = HandleTable<rdsi, Identifier>::only().add(identifier);
  identifier->own = &add_element(context, {.type = RDLET_PTR, .user = 0, .pointer = identifier->handle},
                                 context.identifiers);
  context.trace("rdsi_Create", 4, "%p OK\n", static_cast<void*>(identifier->handle));
  return identifier.get();
}

Identifier* clone(const Identifier& identifier) {
  Identifier* copy = make_identifier(*identifier.context);
  copy->fields = identifier.fields;
  copy->change = identifier.change;
  for (const Element* element : identifier.attributes->items) {
    add_element(*identifier.context, *element, copy->attributes);
  }
  return copy;
}

void destroy(Identifier& identifier) {
  identifier.context->trace("rdsi_Destroy", 4, "%p\n", static_cast<void*>(identifier.handle));
  remove(*identifier.own);
  destroy(*identifier.own);
  destroy(*identifier.attributes);
  HandleTable<rdsi, Identifier>::only().remove(identifier.handle);
}

bool matches(const Identifier& a, const Identifier& b, bool with_text) {
  for (uint32_t field = 1; field < Identifier::kFields; ++field) {
    if (field == RDSIT_ORIGURL && !with_text) continue;
    const auto &left = a.fields[field], &right = b.fields[field];
    if (left.has_value() != right.has_value() || (left && !iequals(*left, *right))) return false;
  }
  for (const Element* element : a.attributes->items) {
    const Element* other = b.attribute(element->type, *element->first);
    if (!other || element->second.has_value() != other->second.has_value()) return false;
    if (!element->second) continue;
    const bool same = element->type == RDLET_NVSTR ? iequals(*element->second, *other->second)
                                                   : *element->second == *other->second;
    if (!same) return false;
  }
  return true;
}

uint32_t attributes_size(const Identifier& identifier) {
  size_t size = 0;
  for (const Element* element : identifier.attributes->items) {
    size_t length = element->first->size() + (element->second ? element->second->size() : 0) + 5;
    for (size_t threshold = 10; threshold <= 100'000 && length > threshold; threshold *= 10) ++length;
    size += length;
  }
  return static_cast<uint32_t>(size);
}

}  // namespace qvx::rd

using namespace qvx;
using namespace qvx::rd;

uint32_t rdsi_Create(rd_cx* handle, rdsi** identifier) {
  return with<Context>(handle, [&](Context& context) {
    *identifier = make_identifier(context)->handle;
    return uint32_t{RDRET_OK};
  });
}

uint32_t rd_cxCreateSI(rd_cx* handle, rdsi** identifier) {
  return entry(handle, 66, true, "", [&](Context&) { return rdsi_Create(handle, identifier); });
}

void rdsi_check(rdsi* handle) { look_up<Identifier>(handle); }

uint32_t rdsi_Destroy(rdsi* handle) {
  if (!handle) return RDRET_OK;
  return with<Identifier>(handle, [](Identifier& identifier) {
    Context& context = *identifier.context;
    Errors errors = context.take_errors();
    destroy(identifier);
    context.put_back(std::move(errors));
    return uint32_t{RDRET_OK};
  });
}

uint32_t rdsi_Clone(rdsi* handle, rdsi** copy) {
  return with<Identifier>(handle, [&](Identifier& identifier) {
    *copy = clone(identifier)->handle;
    return uint32_t{RDRET_OK};
  });
}

rd_cx* rdsi_GetCtx(rdsi* handle) { return look_up<Identifier>(handle)->context->handle; }

uint32_t rdsi_Set(rdsi* handle, uint32_t field, const char* value) {
  return with<Identifier>(handle,
                          [&](Identifier& identifier) { return identifier.set(field, text_of(value)); });
}

uint32_t rdsi_SetNumber(rdsi* handle, uint32_t field, uint32_t number) {
  return with<Identifier>(handle, [&](Identifier& identifier) {
    identifier.context->trace("rdsi_SetNumber", 4, "value: %u.\n", number);
    return identifier.set(field, std::to_string(number));
  });
}

uint32_t rdsi_SetNLSTag(rdsi* handle, rd_cx*, uint32_t field, const rdtext* value) {
  return with<Identifier>(handle, [&](Identifier& identifier) -> uint32_t {
    if (!value || !value->text) return RDRET_OK;
    return identifier.set(field, std::string(value->text, value->length));
  });
}

uint32_t rdsi_Get(rdsi* handle, uint32_t field, uint32_t required, char** value) {
  return rdsi_GetFieldByTag(handle, field, required, 1, value);
}

uint32_t rdsi_GetFieldByTag(rdsi* handle, uint32_t field, uint32_t required, uint32_t copy, char** value) {
  return with<Identifier>(handle, [&](Identifier& identifier) {
    const std::string* text;
    const uint32_t result = get(identifier, field, required, &text);
    *value = !text ? nullptr : copy ? identifier.context->copy(*text) : const_cast<char*>(text->c_str());
    return result;
  });
}

uint32_t rdsi_GetLen(rdsi* handle, uint32_t field, uint32_t* length) {
  return with<Identifier>(handle, [&](Identifier& identifier) {
    const std::string* text;
    const uint32_t result = get(identifier, field, 1, &text);
    if (text) {
      *length = static_cast<uint32_t>(text->size());
    } else {
      identifier.context->trace("rdsi_GetLen", 4, "length retrieval failed with error %u.\n", result);
    }
    return result;
  });
}

uint32_t rdsi_GetBoolean(rdsi* handle, uint32_t field, uint32_t required, uint32_t* value) {
  return with<Identifier>(handle, [&](Identifier& identifier) -> uint32_t {
    const std::string* text;
    const uint32_t result = get(identifier, field, required, &text);
    if (result != RDRET_OK) return result;
    const auto boolean = text ? to_boolean(*text) : false;
    if (!boolean) {
      identifier.context->clear_errors();
      return RDRET_BADPARAM;
    }
    *value = *boolean;
    return RDRET_OK;
  });
}

uint32_t rdsi_SetAttrString(rdsi* handle, const char* name, const char* value, uint32_t user) {
  return with<Identifier>(handle, [&](Identifier& identifier) {
    identifier.set_attribute(name, text_of(value), user);
    return uint32_t{RDRET_OK};
  });
}

uint32_t rdsi_GetAttrString(rdsi* handle, const char* name, char** value, uint32_t* user) {
  return with<Identifier>(handle, [&](Identifier& identifier) -> uint32_t {
    const Element* element = identifier.attribute(RDLET_NVSTR, name);
    if (!element) return RDRET_NOTFOUND;
    if (!element->second) return RDRET_NOTSET;
    *value = identifier.context->copy(*element->second);
    *user = element->user;
    return RDRET_OK;
  });
}

namespace {

uint32_t drop_attribute(rdsi* handle, uint32_t type, std::string_view name) {
  return with<Identifier>(handle, [&](Identifier& identifier) -> uint32_t {
    Element* element = identifier.attribute(type, name);
    if (!element) return RDRET_NOTFOUND;
    remove(*element);
    destroy(*element);
    return RDRET_OK;
  });
}

std::string_view octets(const void* bytes, uint32_t length) {
  return {static_cast<const char*>(bytes), length};
}

}  // namespace

uint32_t rdsi_DelAttrString(rdsi* handle, const char* name) {
  return drop_attribute(handle, RDLET_NVSTR, name);
}

uint32_t rdsi_SetAttrNLS(rdsi* handle, rd_cx*, const rdtext* name, const rdtext* value) {
  return with<Identifier>(handle, [&](Identifier& identifier) {
    const bool has_value = value && value->text;
    identifier.set_attribute(decode({name->text, name->length}),
                             has_value ? decode({value->text, value->length}) : "", 0);
    return uint32_t{RDRET_OK};
  });
}

uint32_t rdsi_SetAttrOctets(rdsi* handle, const void* name, uint32_t name_length, const void* value,
                            uint32_t value_length, uint32_t user) {
  return with<Identifier>(handle, [&](Identifier& identifier) {
    std::optional<std::string> bytes;
    if (value && value_length > 0) bytes = octets(value, value_length);
    if (Element* element = identifier.attribute(RDLET_NVOCT, octets(name, name_length))) {
      element->second = bytes;
      element->user = user;
    } else if (value) {
      add_element(*identifier.context,
                  {.type = RDLET_NVOCT,
                   .user = user,
                   .first = std::string(octets(name, name_length)),
                   .second = bytes},
                  identifier.attributes);
    }
    return uint32_t{RDRET_OK};
  });
}

uint32_t rdsi_GetAttrOctets(rdsi* handle, const void* name, uint32_t name_length, void* buffer, uint32_t size,
                            uint32_t* length, uint32_t* user) {
  return with<Identifier>(handle, [&](Identifier& identifier) -> uint32_t {
    const Element* element = identifier.attribute(RDLET_NVOCT, octets(name, name_length));
    if (!element) return RDRET_NOTFOUND;
    *user = element->user;
    const std::string value = element->second.value_or("");
    if (value.size() > size) {
      return identifier.context->record("rdsi_GetAttrOctets", RDRET_TOOSMALL, int64_t{size},
                                        static_cast<int64_t>(value.size()));
    }
    *length = static_cast<uint32_t>(value.size());
    if (!value.empty()) std::memcpy(buffer, value.data(), value.size());
    return RDRET_OK;
  });
}

uint32_t rdsi_DelAttrOctets(rdsi* handle, const void* name, uint32_t name_length) {
  return drop_attribute(handle, RDLET_NVOCT, octets(name, name_length));
}

uint32_t rdsi_GetAttrList(rdsi* handle, rdl** list) {
  *list = look_up<Identifier>(handle)->attributes->handle;
  return RDRET_OK;
}

uint32_t rdsi_GetAttrLen(rdsi* handle, uint32_t* size) {
  *size = attributes_size(*look_up<Identifier>(handle));
  return RDRET_OK;
}

uint32_t rdsi_Matches(rdsi* a, rdsi* b) {
  return matches(*look_up<Identifier>(a), *look_up<Identifier>(b), true);
}

uint32_t rdsi_SetChangeCB(rdsi* handle, rdl_change callback, void* argument) {
  look_up<Identifier>(handle)->change = {callback, argument};
  return RDRET_OK;
}

uint32_t rdsi_GetChangeCB(rdsi* handle, rdl_change* callback, void** argument) {
  const ChangeCallback change = look_up<Identifier>(handle)->change;
  *callback = change.function;
  *argument = change.argument;
  return RDRET_OK;
}

uint32_t rdsi_Show(rdsi* handle) {
  return with<Identifier>(handle, [](Identifier& identifier) {
    show(identifier);
    return uint32_t{RDRET_OK};
  });
}

uint32_t rdsi_IncrementServiceNameSuffix(rdsi* handle) {
  look_up<Identifier>(handle);
  return RDRET_OK;
}

uint32_t rdsi_ValidateUniverse(rdsi* handle, rdp* provider) {
  if (!handle) return RDRET_OK;
  return with<Identifier>(handle, [&](Identifier& identifier) -> uint32_t {
    const auto& universe = identifier.fields[RDSIT_UNIVERSE];
    const auto server = HandleTable<rdp, Provider>::only().find(provider);
    if (!universe || (server && server->serves(*universe))) return RDRET_OK;
    identifier.context->record("rdsi_ValidateUniverse", RDRET_BADUNIV, *universe);
    identifier.context->trace("rdsi_ValidateUniverse", 4, "validation failed.\n");
    return RDRET_BADUNIV;
  });
}
