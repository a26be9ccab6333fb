#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <system_error>

#include "diag/base_port.h"
#include "platform/environment.h"
#include "platform/host.h"
#include "platform/random.h"
#include "platform/registry/key_store.h"
#include "platform/text.h"
#include "qvx/clsd.h"
#include "qvx/clsu.h"

using namespace qvx;

namespace {

bool is_true(const char* name) { return iequals(env(name, 4).value_or(""), "true"); }

std::string short_name(std::string_view name) { return lower(name.substr(0, name.find('.'))); }

/// Hands a text out as a buffer and its size; says whether it fitted.
int put_text(const std::string& text, char* buffer, size_t* size) {
  const bool fitted = buffer && put(buffer, *size, text);
  *size = fitted ? text.size() : text.size() + 1;
  return fitted;
}

int digit_value(char c) {
  if (is_digit(c)) return c - '0';
  const char letter = lower(c);
  return letter >= 'a' && letter <= 'f' ? letter - 'a' + 10 : -1;
}

}  // namespace

uint32_t clsutcpbase() {
  const auto value = env("QVX_VOREL_BASEPORT", 9);
  return uint32_t(value ? to_number<int32_t>(*value).value_or(kBasePort) : kBasePort);
}

int clsuhost(char* buffer, size_t size, size_t* length) try {
  const bool is_emulated = is_true("QVX_ENVIRON_OPTS") && is_true("QVX_NODE_EMULATION");
  std::optional<std::string> name = is_emulated ? env("QVX_EMULATED_HOST", size - 1) : std::nullopt;
  if (!name) name = host_name();
  const bool fits = !name->empty() && name->size() < size;
  const std::string result = fits ? short_name(*name) : "";
  put(buffer, size, result);
  if (length) *length = result.size();
  return fits;
} catch (const std::bad_alloc&) {
  put(buffer, size, "");
  if (length) *length = 0;
  return 0;
}

void clsublesshost(char* name) {
  if (!name || std::strspn(name, "0123456789.") == std::strlen(name)) return;
  for (; *name && *name != '.'; ++name) *name = lower(*name);
  *name = '\0';
}

int clsugetpidandpidstring(scls_pid** pid, char** text, size_t* length) {
  if (pid) *pid = nullptr;
  if (text) *text = nullptr;
  scls_meta_ctx context;
  slosError error;
  scls_pid self{};
  char self_text[64];
  uint32_t self_length = 0;
  scls_meta_ctx_init(&context, &error, 0);
  const bool known = scls_pid_get_self(&context, &error, 0, &self) == 0 &&
                     scls_pid_to_string(&context, &error, 0, &self, self_text, &self_length) == 0;
  scls_meta_ctx_destroy(&context, &error);
  if (!known) return 0;

  auto* const new_pid = pid ? static_cast<scls_pid*>(std::malloc(sizeof self)) : nullptr;
  char* const new_text = text ? ::strdup(self_text) : nullptr;
  if ((pid && !new_pid) || (text && !new_text)) {
    std::free(new_pid);
    std::free(new_text);
    return 0;
  }
  if (pid) *(*pid = new_pid) = self;
  if (text) *text = new_text;
  if (length) *length = self_length;
  return 1;
}

int clsugetpid(scls_pid** pid) { return clsugetpidandpidstring(pid, nullptr, nullptr); }

int clsugetpidstring(char** text, size_t* length) { return clsugetpidandpidstring(nullptr, text, length); }

int clsuencodekey(const char* name, char* buffer, size_t* size) try {
  std::string escaped;
  for (const char c : std::string_view(name)) {
    if (c == '|' || c == '.') escaped += '|';
    escaped += c == '.' ? 'd' : c;
  }
  return put_text(escaped, buffer, size);
} catch (const std::bad_alloc&) {
  return 0;
}

int clsudecodekey(const char* escaped, char* buffer, size_t* size) try {
  std::string name;
  for (const char* next = escaped; *next; ++next) {
    const bool is_escape = *next == '|' && (next[1] == '|' || next[1] == 'd');
    if (is_escape) ++next;
    name += is_escape && *next == 'd' ? '.' : *next;
  }
  if (put_text(name, buffer, size)) return 1;
  *size = std::strlen(escaped) + 1;
  return 0;
} catch (const std::bad_alloc&) {
  return 0;
}

int clsuchar2hex(const char* text, uint8_t* bytes, size_t* count, const char* skip) {
  const size_t room = std::exchange(*count, 0);
  const std::string_view skipped = skip ? skip : "";
  const bool skips_digits =
      std::any_of(skipped.begin(), skipped.end(), [](char c) { return digit_value(c) >= 0; });
  if (skips_digits || (!skip && std::strlen(text) % 2 != 0)) return 0;
  int high = -1;
  for (const char c : std::string_view(text)) {
    if (skipped.find(c) != skipped.npos) continue;
    const int digit = digit_value(c);
    if (digit < 0) return 0;
    if (high < 0) {
      high = digit;
      continue;
    }
    if (*count < room) bytes[*count] = uint8_t(high << 4 | digit);
    ++*count;
    high = -1;
  }
  return 1;
}

int clsuhex2char(const uint8_t* bytes, size_t count, char* text, size_t* size) {
  if (!bytes || !text || !size || *size == 0 || count > (*size - 1) / 2) return 0;
  for (size_t i = 0; i < count; ++i) {
    text[2 * i] = "0123456789abcdef"[bytes[i] >> 4];
    text[2 * i + 1] = "0123456789abcdef"[bytes[i] & 15];
  }
  text[2 * count] = '\0';
  *size = 2 * count + 1;
  return 1;
}

int clsuInDevelopmentMode() { return is_true("RUVO_DEVELOPMENT_ENVIRONMENT"); }

int clsuGetDevEnv(const char* name, char* buffer, size_t* size) try {
  const size_t room = std::exchange(*size, 1);
  put(buffer, room, "");
  if (room == 0 || !clsuInDevelopmentMode()) return 0;
  const auto value = env(name, room - 1);
  if (!value) return 0;
  put(buffer, room, *value);
  *size = value->size() + 1;
  return 1;
} catch (const std::bad_alloc&) {
  return 0;
}

int clsuGenerateGUID(uint8_t* buffer, size_t size) {
  if (size < 16) return 0;
  try {
    random_bytes(buffer, 16);
  } catch (const std::system_error&) {
    return 0;
  }
  buffer[6] = (buffer[6] & 0x0F) | 0x40;  // version 4: random
  buffer[8] = (buffer[8] & 0x3F) | 0x80;  // the usual variant
  return 1;
}

int clsugetconf(void* registry, clsdcid* component, uint32_t* type) {
  constexpr int kNoArgument = 3, kNoClusterSetup = 4, kNoLocalSetup = 5;
  if (!registry || !type) {
    clsdprintft(component, 0,
                "clsugetconf: One of the parameters is NULL. meta [%p] configtype [%p]. Return [%d]",
                registry, static_cast<void*>(type), kNoArgument);
    return kNoArgument;
  }
  int asked = kNoLocalSetup;
  try {
    const StoreSetup local = store_setup(StoreKind::local);
    asked = kNoClusterSetup;
    const StoreSetup cluster = store_setup(StoreKind::cluster);
    *type = cluster.configured && !cluster.local_only ? 4 : cluster.configured || local.configured ? 3 : 2;
  } catch (const KeyStoreError& failure) {
    clsdprintf(component, 0,
               "Error retrieving %s configuration. Return [%d]. prpegra_get_conf rc [%d] error buffer [%s]",
               asked == kNoLocalSetup ? "NIVET" : "PEGRA", asked, int(failure.code()), failure.what());
    return asked;
  } catch (const std::bad_alloc&) {
    return asked;
  }
  clsdprintf(component, 2, "clsugetconf : Configuration type [%d]. ", int(*type));
  return 0;
}

void* clsuslmmalloc(void*, size_t size) { return std::malloc(size); }
void* clsuslmcalloc(void*, size_t size) { return std::calloc(1, size); }
void clsuslmfree(void*, void* memory) { std::free(memory); }
