/*
 * Converts attribute values between numbers, texts, pointers and addresses. Equal kinds and native
 * data are copied as they are. Other pairs go to the converter of the target kind, which builds
 * the result in a string of bytes, and that is copied out once it is known to fit. The destination
 * is written to only when the call succeeds.
 */
#include "zelk/core/value.h"

#include <cstdlib>
#include <cstring>
#include <string>

#include "platform/text.h"
#include "qvx/clsinet_addr.h"
#include "qvx/zelk_codes.h"
#include "zelk/core/names.h"
#include "zelk/core/trace.h"

namespace qvx::zelk {
namespace {

/// A value in its new form.
struct Converted {
  uint32_t code = zelkretSuccess;
  std::string bytes;
};

template <class Value>
Converted bytes_of(const Value& value) {
  return {zelkretSuccess, std::string(reinterpret_cast<const char*>(&value), sizeof value)};
}

int32_t number_at(const void* from, uint32_t size) {
  int32_t number = 0;
  // Takes four bytes at most and leaves missing ones zero: on a little-endian host the single byte
  // 05 gives 5.
  std::memcpy(&number, from, std::min<size_t>(size, sizeof number));
  return number;
}

std::string text_at(const void* from, uint32_t size) {
  const auto text = static_cast<const char*>(from);
  // Ends at the first zero byte or after size bytes, so the source needs no zero byte of its own.
  return text ? std::string(text, ::strnlen(text, size)) : std::string();
}

Converted to_number_value(uint32_t kind, const void* from, uint32_t size) {
  // Reads decimal digits up to the first other character: "12ab" gives 12, and text without digits
  // gives 0 with success.
  if (kind == zelktypeString) return bytes_of(int32_t(std::strtol(text_at(from, size).c_str(), nullptr, 10)));
  // The pointer is itself the value, cut to its low 32 bits: 0x100000005 gives 5.
  if (kind == zelktypePointer) return bytes_of(int32_t(reinterpret_cast<intptr_t>(from)));
  return {zelkretNotSupported, {}};
}

Converted to_text_value(uint32_t kind, const void* from, uint32_t size) {
  std::string text;
  if (kind == zelktypeNumber) {
    text = std::to_string(number_at(from, size));
  } else if (kind == zelktypePointer) {
    text = format("%p", from);
  } else if (kind == zelktypeCLSINET) {
    clsinet_addr address{};
    std::memcpy(&address, from, std::min<size_t>(size, sizeof address));
    char written[1024];
    if (clsinet_AddrToStr(&address, written, sizeof written, nullptr, 0)) return {zelkretFail, {}};
    text = written;
  } else {
    return {zelkretNotSupported, {}};
  }
  // The zero byte counts in the size, so the number 42 needs three bytes.
  text += '\0';
  return {zelkretSuccess, text};
}

Converted to_pointer_value(uint32_t kind, const void* from, uint32_t size) {
  // Widens with the sign: -1 becomes a pointer with all its bits set.
  if (kind == zelktypeNumber) return bytes_of(intptr_t(number_at(from, size)));
  // Reads hexadecimal with or without the prefix: "1f" and "0x1f" give the same pointer.
  if (kind == zelktypeString) return bytes_of(std::strtoull(text_at(from, size).c_str(), nullptr, 16));
  return {zelkretNotSupported, {}};
}

Converted to_address_value(uint32_t kind, const void* from, uint32_t size) {
  if (kind != zelktypeString) return {zelkretNotSupported, {}};
  clsinet_addr address{};
  if (clsinet_StrToAddr(text_at(from, size).c_str(), &address, 0)) return {zelkretFail, {}};
  return bytes_of(address);
}

/// The size that every value of a kind has; 0 when it differs.
uint32_t fixed_size(uint32_t kind) {
  return kind == zelktypeNumber ? 4 : kind == zelktypeCLSINET ? 28 : kind == zelktypePointer ? 8 : 0;
}

Converted convert(uint32_t to_kind, uint32_t from_kind, const void* from, uint32_t from_size) {
  switch (to_kind) {
    case zelktypeNumber:
      return to_number_value(from_kind, from, from_size);
    case zelktypeString:
      return to_text_value(from_kind, from, from_size);
    case zelktypePointer:
      return to_pointer_value(from_kind, from, from_size);
    case zelktypeCLSINET:
      return to_address_value(from_kind, from, from_size);
    default:
      return {zelkretNotSupported, {}};
  }
}

}  // namespace

uint32_t zelkTypeConvert(const Work& work, uint32_t to_kind, void* to, uint32_t to_size, uint32_t* needed,
                         uint32_t from_kind, const void* from, uint32_t from_size) {
  // Every return below goes through here, so needed is set on failure too.
  const auto finish = [&](uint32_t code, uint32_t size) {
    if (needed) *needed = size;
    if (code == zelkretMoreData) {
      ZELK_TRACE(work, kFieldGeneral, 5,
                 "not enough space to convert dstType %s, srcType %s, dstLen %u, srcLen %u",
                 type_text(to_kind).c_str(), type_text(from_kind).c_str(), to_size, from_size);
    } else if (code != zelkretSuccess) {
      ZELK_TRACE_CODE(work, kFieldGeneral, 2, code, "failed to convert dstType %s, srcType %s",
                      type_text(to_kind).c_str(), type_text(from_kind).c_str());
    }
    return code;
  };

  // No destination counts as no room, so a caller can ask for the size: a value that isn't empty
  // then gives zelkretMoreData, with its size in needed.
  if (!to) to_size = 0;
  if (to_kind == zelktypeNative || from_kind == zelktypeNative || to_kind == from_kind) {
    // Native data leaves the decision to the other side: from native to pointer, the 8 bytes of
    // the pointer itself are copied, not what it points to.
    const uint32_t deciding = to_kind == zelktypeNative ? from_kind : to_kind;
    const bool is_pointer = deciding == zelktypePointer;
    const uint32_t size = is_pointer ? uint32_t(sizeof from) : from_size;
    if (size > to_size) return finish(zelkretMoreData, size);
    if (size > 0 && !is_pointer && !from) return finish(zelkretFail, 0);
    if (size > 0) std::memcpy(to, is_pointer ? static_cast<const void*>(&from) : from, size);
    return finish(zelkretSuccess, size);
  }
  const uint32_t fixed = fixed_size(to_kind);
  // Kinds of fixed size are refused before the conversion, so too little room goes before an
  // unsupported pair. Text has 0 here and is measured afterwards: the number 1000 into four bytes
  // gives zelkretMoreData with 5 needed.
  if (to_size < fixed) return finish(zelkretMoreData, fixed);
  const Converted converted = convert(to_kind, from_kind, from, from_size);
  if (converted.code != zelkretSuccess) return finish(converted.code, fixed);
  if (converted.bytes.size() > to_size) return finish(zelkretMoreData, uint32_t(converted.bytes.size()));
  std::memcpy(to, converted.bytes.data(), converted.bytes.size());
  return finish(zelkretSuccess, uint32_t(converted.bytes.size()));
}

}  // namespace qvx::zelk
