#include <unistd.h>

#include <algorithm>
#include <array>
#include <cstdlib>
#include <cstring>

#include "platform/environment.h"
#include "platform/split.h"
#include "platform/text.h"
#include "platform/trust.h"
#include "platform/xml/characters.h"
#include "profile/core/calls.h"
#include "profile/core/tools.h"
#include "qvx/clskiveo_tools.h"
#include "qvx/clsp.h"

namespace qvx::profile {

void* block_of_texts(const Context& context, const std::vector<std::string>& texts, size_t head) {
  size_t size = head + (texts.size() + 1) * sizeof(char*);
  for (const std::string& text : texts) size += text.size() + 1;
  char* const block = static_cast<char*>(context.allocate(size));
  char** pointer = reinterpret_cast<char**>(block + head);
  char* place = reinterpret_cast<char*>(pointer + texts.size() + 1);
  for (const std::string& text : texts) {
    std::memcpy(place, text.c_str(), text.size() + 1);
    *pointer++ = place;
    place += text.size() + 1;
  }
  *pointer = nullptr;
  return block;
}

void check_text(const Context& context, std::string_view text) {
  if (!xml::is_text(text)) {
    KIVEO_FAIL(context, CLSKIVEO_ERR, "Could not convert \"%.*s\" to utf8", int(text.size()), text.data());
  }
}

namespace {

std::string joined(const Context& context, const char* directory, const char* first, const char* second,
                   const char* third = nullptr, const char* fourth = nullptr) {
  std::array<char, 4096> path;
  if (clsp_addToPath(path.data(), path.size(), directory, first, second, third, fourth, nullptr) != 0) {
    KIVEO_FAIL(context, CLSKIVEO_ERR, "unable to create file path below %s", directory);
  }
  return path.data();
}

}  // namespace

std::string node_folder(const Context& context, const std::string& home, const char* first,
                        const char* second) {
  return joined(context, home.c_str(), "kiveo", context.host.c_str(), first, second);
}

std::string own_folder(const Context& context, const char* first, const char* second) {
  return node_folder(context, context.home, first, second);
}

}  // namespace qvx::profile

using namespace qvx;
using namespace qvx::profile;

namespace {

// Answers of clskiveou_GetEnv.
constexpr int32_t kNotSet = -1, kTooLong = -2;

uint32_t convert(clskiveocx* handle, const char* text, char** out, uint32_t* length) {
  constexpr size_t kZeros = 4;  // behind the text, as a terminator of any character set
  const auto context = look_up<Context>(handle);
  if (!out) return CLSKIVEO_UNSUPPORTED;
  *out = nullptr;
  if (length) *length = 0;
  return traced(*context, "clskiveou_ConvUtf8CurEnc", [&] {
    const std::string_view source = text ? text : "";
    check_text(*context, source);
    *out = context->copy(std::string(source) + std::string(kZeros, '\0'));
    if (length) *length = uint32_t(source.size());
  });
}

}  // namespace

uint32_t clskiveou_CurEncToUtf8(clskiveocx* context, const char* text, char** out, uint32_t* length) {
  return convert(context, text, out, length);
}

uint32_t clskiveou_Utf8ToCurEnc(clskiveocx* context, const char* text, char** out, uint32_t* length) {
  return convert(context, text, out, length);
}

char* clskiveou_lstrdup(const char* text, clskiveocx* context) {
  return text && context ? look_up<Context>(context)->copy(text) : nullptr;
}

char* clskiveou_lstrdupmin(const char* text, uint32_t keep_empty, uint64_t* length, uint64_t size,
                           clskiveocx* context) {
  if (length) *length = 0;
  if (!text || !context || (!*text && !keep_empty)) return nullptr;
  const uint64_t text_length = std::strlen(text);
  if (length) *length = text_length;
  char* const copy = static_cast<char*>(look_up<Context>(context)->allocate(std::max(text_length + 1, size)));
  std::memcpy(copy, text, text_length + 1);
  return copy;
}

uint32_t clskiveou_lsttok2argv(clskiveocx* handle, const char* text, const char* delimiters, uint32_t,
                               char*** texts, uint32_t* count) {
  const auto context = look_up<Context>(handle);
  if (texts) *texts = nullptr;
  if (count) *count = 0;
  if (!texts && !count) return CLSKIVEO_ERR;
  return result_of([&] {
    const std::vector<std::string> found = split(text ? text : "", delimiters);
    if (texts && !found.empty()) *texts = static_cast<char**>(block_of_texts(*context, found));
    if (count) *count = uint32_t(found.size());
  });
}

const char* clskiveou_slfcat2text(int32_t category) {
  constexpr const char* kNames[] = {"SLF_FAIL",       "SLF_EOF",      "SLF_ACCESS",      "SLF_INVHANDLE",
                                    "SLF_NOENT",      "SLF_FULL",     "SLF_OVERFLOW",    "SLF_SYSTEM",
                                    "SLF_INVPARAM",   "SLF_INTERNAL", "SLF_NAME_LENGTH", "SLF_UNKNOWN_LEN",
                                    "SLF_UNKNOWN_ACC"};
  const int64_t index = -int64_t(category) - 1;
  return index >= 0 && index < std::ssize(kNames) ? kNames[index] : "SLF_Error";
}

uint32_t clskiveou_allBitsSet(const uint8_t* bitmap, uint32_t count) {
  for (uint32_t i = 0; i < count; ++i) {
    if (!(bitmap[i / 8] >> (i % 8) & 1)) return 0;
  }
  return 1;
}

int32_t clskiveou_GetEnv(const char* name, uint32_t name_length, char* buffer, uint32_t size) try {
  if (!buffer || size == 0) return kNotSet;
  *buffer = '\0';
  const auto value = env(std::string(name, name_length).c_str());
  if (!value) return kNotSet;
  if (value->size() >= size) return kTooLong;
  put(buffer, size, *value);
  return int32_t(value->size());
} catch (const std::bad_alloc&) {
  return kTooLong;
}

uint32_t clskiveou_GetEnvTraceLevel() {
  constexpr std::string_view kName = "KIVEO_TRACELEVEL";
  constexpr uint32_t kUnusable = 0xFFFFFFFE;
  char text[8];
  switch (clskiveou_GetEnv(kName.data(), kName.size(), text, sizeof text)) {
    case kNotSet:
      return 0;
    case kTooLong:
      return kUnusable;
    default:
      return uint32_t(std::strtol(text, nullptr, 10));
  }
}

uint32_t clskiveou_isPrivUser(clskiveocx* handle, uint32_t* privileged) {
  const auto context = look_up<Context>(handle);
  *privileged = 0;
  return traced(*context, __func__, [&] { *privileged = is_administrator(::getuid()); });
}

uint32_t clskiveou_InitFileLoc(clskiveocx* handle, uint32_t under_home, const char* first, const char* second,
                               char* buffer, uint64_t size) {
  const auto context = look_up<Context>(handle);
  if (!first) first = std::exchange(second, nullptr);
  const uint32_t status = result_of([&]() -> uint32_t {
    const std::string path = under_home ? own_folder(*context, first, second)
                                        : joined(*context, first ? first : "", second, nullptr);
    return put(buffer, size, path) ? CLSKIVEO_OK : CLSKIVEO_ERR;
  });
  if (status == CLSKIVEO_OK) return status;
  put(buffer, size, "");
  trace_status(*context, __func__, status);
  return status;
}
