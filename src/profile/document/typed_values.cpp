// Numbers, switches and lists in profiles.

#include <cstdarg>

#include "platform/split.h"
#include "platform/text.h"
#include "profile/core/tools.h"
#include "profile/document/profile_call.h"
#include "qvx/clskiveo_network.h"
#include "qvx/clskiveo_tools.h"

using namespace qvx;
using namespace qvx::profile;

namespace {

template <class Number>
uint32_t read_number(const char* text, uint32_t base, Number* value) {
  constexpr uint32_t kHighestBase = 36;
  if (!text || !*text) return CLSKIVEO_NOT_FOUND;
  const auto number = base >= 2 && base <= kHighestBase ? to_number<Number>(text, int(base)) : std::nullopt;
  if (!number) return CLSKIVEO_BAD_VALUE;
  if (value) *value = *number;
  return CLSKIVEO_OK;
}

/// Finds a value with the path behind the last argument of a function, and reads it if somebody wants it.
template <class Read>
uint32_t read_value(clskiveop* profile, const char* name, va_list path, bool is_wanted, const Read& read) {
  const char* text;
  const uint32_t result = clskiveo_profileGetXmlAttrValVA(profile, &text, nullptr, name, path);
  if (result != CLSKIVEO_OK || !is_wanted) return result;
  return *text ? read(text) : uint32_t(CLSKIVEO_BAD_VALUE);
}

template <class Number>
uint32_t read_number_value(clskiveop* profile, Number* value, uint32_t base, const char* name, va_list path) {
  return read_value(profile, name, path, value,
                    [&](const char* text) { return read_number(text, base, value); });
}

}  // namespace

uint32_t clskiveox_xmlString2ub8(clskiveocx*, const char* text, uint32_t base, uint64_t* value) {
  return read_number(text, base, value);
}

uint32_t clskiveox_xmlString2ub4(clskiveocx*, const char* text, uint32_t base, uint32_t* value) {
  return read_number(text, base, value);
}

uint32_t clskiveox_xmlString2boolean(clskiveocx*, const char* text, uint32_t* value) {
  if (!text || !*text) return CLSKIVEO_NOT_FOUND;
  const auto is_one_of = [&](std::initializer_list<const char*> words) {
    return std::ranges::any_of(words, [&](const char* word) { return iequals(word, text); });
  };
  const bool is_true = is_one_of({"true", "yes", "1"});
  if (!value) return is_true || is_one_of({"false", "no", "0"}) ? CLSKIVEO_OK : CLSKIVEO_BAD_VALUE;
  *value = is_true;
  return CLSKIVEO_OK;
}

uint32_t clskiveox_xmlString2argv(clskiveocx* context, const char* text, char*** texts, uint32_t* count) {
  if (!text || !*text) return CLSKIVEO_NOT_FOUND;
  return clskiveou_lsttok2argv(context, text, " ,", 0, texts, count);
}

uint32_t clskiveox_prfGetAttrVal_ub8(clskiveop* profile, uint64_t* value, uint32_t base, const char* name,
                                     ...) {
  va_list path;
  va_start(path, name);
  const uint32_t result = read_number_value(profile, value, base, name, path);
  va_end(path);
  return result;
}

uint32_t clskiveox_prfGetAttrVal_ub4(clskiveop* profile, uint32_t* value, uint32_t base, const char* name,
                                     ...) {
  va_list path;
  va_start(path, name);
  const uint32_t result = read_number_value(profile, value, base, name, path);
  va_end(path);
  return result;
}

uint32_t clskiveox_prfGetAttrVal_bool(clskiveop* profile, uint32_t* value, const char* name, ...) {
  va_list path;
  va_start(path, name);
  const uint32_t result = read_value(profile, name, path, value, [&](const char* text) {
    return clskiveox_xmlString2boolean(nullptr, text, value);
  });
  va_end(path);
  return result;
}

uint32_t clskiveox_prfGetAttrVal_argv(clskiveop* profile, char*** texts, uint32_t* count, const char* name,
                                      ...) {
  va_list path;
  va_start(path, name);
  const uint32_t result = read_value(profile, name, path, texts || count, [&](const char* text) {
    return clskiveox_xmlString2argv(clskiveo_profileGetKiveoCx(profile), text, texts, count);
  });
  va_end(path);
  return result;
}

uint32_t clskiveox_isXmlelemProfile(clskiveocx*, qvx_xml* xml, const qvx_xml_node* node) {
  return xml && node && is_profile_element(*node);
}
