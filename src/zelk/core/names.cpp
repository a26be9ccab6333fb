#include "zelk/core/names.h"

#include <algorithm>
#include <cctype>
#include <cstring>
#include <span>

#include "platform/text.h"
#include "zelk/core/trace.h"

namespace qvx::zelk {
namespace {

// Includes room for a terminator: a type of 1023 characters passes, one of 1024 is refused.
constexpr size_t kMostType = 1024;

std::string with_value(const char* name, uint32_t value) { return format("%s (%u)", name, value); }

// The value is the index, so a table must follow the order of the codes and hold nullptr where one
// has no name. In module_type_text, 6 gives "zelkModuleTypeMemory (6)" and 7 "(uknown) (7)".
// 0x7fffffff is far beyond any table and has its name passed in separately.
std::string numbered(std::span<const char* const> names, const char* unknown, uint32_t value) {
  if (value == 0x7fffffff) return with_value(unknown, value);
  const char* const name = value < names.size() ? names[value] : nullptr;
  return with_value(name ? name : "(uknown)", value);
}

}  // namespace

std::string code_text(uint32_t code) { return with_value(zelkretTranslate(code), code); }
std::string type_text(uint32_t type) { return with_value(zelktypeTranslate(type), type); }

// Reads exactly eight bytes, which the caller must provide; they need no terminator.
std::string magic_text(const char* magic) {
  uint32_t words[2];
  // Copied, since the bytes may not be aligned for a uint32_t. The words show the host's byte
  // order: on a little-endian machine "ABCDEFGH" gives 44434241 48474645.
  std::memcpy(words, magic, sizeof words);
  std::string letters(magic, sizeof words);
  // Zero bytes become dots too, or c_str() below would end the text early. The unsigned parameter
  // matters, because isprint is undefined for negative values.
  std::ranges::replace_if(
      letters, [](unsigned char c) { return !std::isprint(c); }, '.');
  return format("%s (%08x %08x)", letters.c_str(), words[0], words[1]);
}

std::string module_type_text(uint32_t type) {
  constexpr const char* kNames[] = {
      "zelkModuleTypeInvalid", "zelkModuleTypeEndpoint", "zelkModuleTypeAddress", "zelkModuleTypeContainer",
      "zelkModuleTypeWait",    "zelkModuleTypeContext",  "zelkModuleTypeMemory",  nullptr,
      "zelkModuleTypeMax"};
  return numbered(kNames, "zelkModuleTypeUnknown", type);
}

// A new name must go at the index of its code: inserting one in the middle would shift the names
// of all that follow.
std::string function_type_text(uint32_t type) {
  constexpr const char* kNames[] = {"zelkModFuncTypeInvalid",
                                    "zelkModFuncTypeCreate",
                                    "zelkModFuncTypeDestroy",
                                    "zelkModFuncTypeDisconnect",
                                    "zelkModFuncTypeBind",
                                    "zelkModFuncTypeListen",
                                    "zelkModFuncTypeResolve",
                                    "zelkModFuncTypeConnect",
                                    "zelkModFuncTypeAccept",
                                    "zelkModFuncTypeSend",
                                    "zelkModFuncTypeRecv",
                                    "zelkModFuncTypeAttribute",
                                    "zelkModFuncTypeCompleteRequest",
                                    "zelkModFuncTypeSplitName",
                                    "zelkModFuncTypeJoinName",
                                    "zelkModFuncTypeInit",
                                    "zelkModFuncTypeMemory",
                                    "zelkModFuncTypeMemAlloc",
                                    "zelkModFuncTypeMemFree",
                                    "zelkModFuncTypeMidToPtr",
                                    "zelkModFuncTypePtrToMid",
                                    "zelkModFuncTypeDump",
                                    "zelkModFuncTypeMax"};
  return numbered(kNames, "zelkModFuncTypeUnknown", type);
}

// Names the codes that szelkret_of gives out. The four nulls stand for 29 to 32 and keep
// "szelkretConnectionAborted" at 33; a 29 is shown as "(uknown) (29)".
std::string transport_code_text(uint32_t code) {
  constexpr const char* kNames[] = {"szelkretSuccess",
                                    "szelkretFail",
                                    "szelkretInitialization",
                                    "szelkretInvalidObject",
                                    "szelkretInvalidType",
                                    "szelkretInvalidAttribute",
                                    "szelkretAddressMismatch",
                                    "szelkretTypeMismatch",
                                    "szelkretInvalidAssignment",
                                    "szelkretPermissions",
                                    "szelkretNotImplemented",
                                    "szelkretNotSupported",
                                    "szelkretConnectionLost",
                                    "szelkretConnectionInvalid",
                                    "szelkretMoreData",
                                    "szelkretRequestPending",
                                    "szelkretOutofMemory",
                                    "szelkretInvalidArgument",
                                    "szelkretInvalidContext",
                                    "szelkretBadSize",
                                    "szelkretObjectInUse",
                                    "szelkretTimeout",
                                    "szelkretAgain",
                                    "szelkretWouldBlock",
                                    "szelkretPosted",
                                    "szelkretAddressInUse",
                                    "szelkretNoObjects",
                                    "szelkretCancelled",
                                    "szelkretConnectionRefused",
                                    nullptr,
                                    nullptr,
                                    nullptr,
                                    nullptr,
                                    "szelkretConnectionAborted",
                                    "szelkretEndpointBusy"};
  return numbered(kNames, "szelkretUnknown", code);
}

std::string timeout_text(uint32_t milliseconds) {
  return milliseconds == UINT32_MAX ? "INFINITE" : format("%u ms", milliseconds);
}

// Always 16 digits, with zeros in front, so handles line up and can be searched for. The cast fits
// %llx on platforms where uint64_t is unsigned long.
std::string oid_text(uint64_t handle) { return format("%016llx", static_cast<unsigned long long>(handle)); }

TypeName split_type_name(const Work& work, const char* name) {
  if (!name) {
    ZELK_TRACE(work, kFieldGeneral, 5, "NULL name provided to translate");
    return {};
  }
  const std::string_view whole = name;
  // find gives npos when there is no separator; the minimum turns that into the length of the
  // name.
  const size_t end = std::min(whole.find("://"), whole.size());
  if (end >= kMostType) {
    refuse(work, zelkretMoreData, "need more space for name '%s', len %u < %u", name, uint32_t(end + 1),
           uint32_t(kMostType));
  }
  // Limited to the length, because substr throws for a start beyond the end, which end + 3 would
  // be in a name without a separator.
  return {std::string(whole.substr(0, end)), whole.substr(std::min(end + 3, whole.size()))};
}

std::string join_type_name(const Work& work, std::string_view type, std::string_view rest, size_t most) {
  // Counts the separator and a terminator: "tcp" and "a:1" need 3 + 3 + 3 + 1 = 10, so a most of
  // 10 passes and 9 is refused.
  const size_t needed = type.size() + (rest.empty() ? 0 : rest.size() + 3) + 1;
  if (needed > most) {
    refuse(work, zelkretMoreData, "not enough space for type %s, data %s, len %u, nlen %u",
           std::string(type).c_str(), std::string(rest).c_str(), uint32_t(needed), uint32_t(most));
  }
  std::string joined(type);
  if (!joined.empty() && !rest.empty()) joined += "://";
  return joined += rest;
}

std::string join_address(std::string_view type, std::string_view host, std::string_view port) {
  std::string name(type);
  if (!host.empty()) {
    if (!name.empty()) name += "://";
    name += host;
  }
  if (!port.empty()) {
    if (host.empty()) name += "://";
    name += ':';
    name += port;
  }
  return name;
}

}  // namespace qvx::zelk
