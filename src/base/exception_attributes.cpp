/*
 * Sets and reads the library's settings by name. A table ties most names to a member of the
 * context, and the kind of member decides how the caller's untyped pointer is understood, in the
 * same way for setting and getting. Two names bypass the table: "thread-usrp" belongs to the
 * calling thread, and "signals" is checked when set but stored nowhere. Unknown names throw
 * BADATTR.
 */
#include <cstring>
#include <variant>

#include "base/exception_context.h"
#include "platform/text.h"

namespace qvx {
namespace {

using Number = std::atomic<uint32_t> clskCtx::*;
using Pointer = std::atomic<void*> clskCtx::*;
using Text = std::string clskCtx::*;

struct Attribute {
  const char* name;
  std::variant<Number, Pointer, Text> place;
  // For numbers that have a range: the range, its text, and the location of the error that others throw.
  uint32_t least = 0, most = UINT32_MAX;
  const char* range = "";
  const char* location = "";
};

// The check uses the two numbers and the message prints the text, so they have to be changed
// together: "1k..128k" is 1024 to 131072. Entries without a range accept every value.
const Attribute kAttributes[] = {
    {"tracelevel", &clskCtx::trace_level, 0, 10, "0..10", "(:CLSK00003:)"},
    {"errspace", &clskCtx::error_space, 1024, 131072, "1k..128k", "(:CLSK00004:)"},
    {"debug-checks", &clskCtx::debug_checks},
    {"unhandled-callback", &clskCtx::unhandled_callback},
    {"unhandled-argument", &clskCtx::unhandled_argument},
    {"panic-callback", &clskCtx::panic_callback},
    {"panic-argument", &clskCtx::panic_argument},
    {"lang", &clskCtx::language},
    {"langterr", &clskCtx::territory},
};

const Attribute* find(const char* name) {
  for (const Attribute& attribute : kAttributes) {
    if (iequals(name, attribute.name)) return &attribute;
  }
  return nullptr;
}

// Both limits are allowed: 1024 is a valid "errspace", while 1023 throws and leaves the old value
// in place.
void set_number(std::atomic<uint32_t>& place, const Attribute& attribute, uint32_t value) {
  if (value < attribute.least || value > attribute.most) {
    clskThrowPrintf("RUVO:CLSU:ERR:BADVAL", nullptr, 0, "clskSetAttr", attribute.location,
                    "%s=%d out of range %s ", attribute.name, int(value), attribute.range);
  }
  place = value;
}

void set_text(std::string& place, const char* text) noexcept { place = text; }

/// Signals stay with the operating system, whatever is asked for.
void check_signals(const char* mode) {
  if (!mode || iequals(mode, "osd") || iequals(mode, "panic") || iequals(mode, "throw")) return;
  clskThrowPrintf("RUVO:CLSU:ERR:BADVAL", nullptr, 0, "clskSetAttr", "(:CLSK00005:)",
                  "signals val=%s not 'osd' 'panic' or 'throw'", mode);
}

}  // namespace
}  // namespace qvx

using namespace qvx;

void clskSetAttr(const char* name, const void* value) {
  clskCtx& context = clskGetCtx();
  if (iequals(name, "thread-usrp")) {
    current_thread().user_pointer = const_cast<void*>(value);
  } else if (iequals(name, "signals")) {
    check_signals(static_cast<const char*>(value));
  } else if (const Attribute* attribute = find(name)) {
    // What `value` means depends on the kind: for a number it points to a uint32_t, for a pointer
    // it is itself what gets stored, and for a text it is a zero-terminated string that is copied.
    if (const auto* number = std::get_if<Number>(&attribute->place)) {
      set_number(context.**number, *attribute, *static_cast<const uint32_t*>(value));
    } else if (const auto* pointer = std::get_if<Pointer>(&attribute->place)) {
      context.** pointer = const_cast<void*>(value);
    } else {
      set_text(context.*std::get<Text>(attribute->place), static_cast<const char*>(value));
    }
  } else {
    clskThrowPrintf("RUVO:CLSU:ERR:BADATTR", nullptr, 0, "clskSetAttr", "(:CLSK00006:)", "attr=%s", name);
  }
}

void clskGetAttr(const char* name, void* out) {
  const clskCtx& context = clskGetCtx();
  // The type of the value decides how many bytes are written, so `out` needs room for a uint32_t,
  // a pointer or, for "signals", 8 bytes. It needn't be aligned.
  const auto give = [out](const auto& value) { std::memcpy(out, &value, sizeof value); };
  if (iequals(name, "thread-usrp")) {
    give(current_thread().user_pointer);
  } else if (iequals(name, "signals")) {
    give(uint64_t(0));
  } else if (const Attribute* attribute = find(name)) {
    if (const auto* number = std::get_if<Number>(&attribute->place)) {
      give((context.**number).load());
    } else if (const auto* pointer = std::get_if<Pointer>(&attribute->place)) {
      give((context.**pointer).load());
    } else {
      // The caller gets the address of the context's own characters, not a copy; setting this
      // attribute again can make it invalid.
      give((context.*std::get<Text>(attribute->place)).c_str());
    }
  } else {
    clskThrowPrintf("RUVO:CLSU:ERR:BADATTR", nullptr, 0, "clskGetAttr", "(:CLSK00002:)", "attr=%s", name);
  }
}
