#include <algorithm>
#include <optional>

#include "platform/registry/key_store.h"
#include "qvx/clsvorel_type.h"
#include "resapi/texts.h"
#include "resapi/trace.h"

using namespace qvx::resapi;

namespace {

constexpr char kUnit[] = "clsvorelutl";

std::optional<std::string> read_text(const qvx::KeyStore& registry, const char* key) {
  try {
    const auto value = registry.read(key);
    return value ? std::optional(value->data) : std::nullopt;
  } catch (const qvx::KeyStoreError&) {
    return std::nullopt;
  }
}

}  // namespace

uint32_t clsvorel_is_vorel_admin(const char* user, uint32_t* is_admin) {
  VOREL_TRACE_CALL(nullptr);
  if (!user || !is_admin) return CLSVOREL_BAD_ARGUMENT;
  *is_admin = 0;
  const std::string_view name = user;
  try {
    const qvx::KeyStore registry(3);
    const auto administrators = read_text(registry, "SYSTEM.VORELADMIN");
    const auto owner = read_text(registry, "SYSTEM.VORELUSER");
    if (!administrators && !owner) return CLSVOREL_NO_REGISTRY;

    const std::string list = administrators.value_or("");
    *is_admin = !name.empty() && (list == "*" || owner == name || std::ranges::count(words(list), name) > 0);
    return CLSVOREL_OK;
  } catch (const qvx::KeyStoreError&) {
    return CLSVOREL_NO_REGISTRY;
  } catch (const std::bad_alloc&) {
    return CLSVOREL_NO_REGISTRY;
  }
}
