#include "platform/registry/registry.h"

#include <new>

#include "platform/handle_table.h"
#include "platform/text.h"

namespace qvx {

namespace {

constexpr uint32_t kTooSmall = 9;
constexpr uint32_t kNoMemory = 12;

auto& registries() { return HandleTable<qvx_registry, const KeyStore>::only(); }

/// Runs `work` and answers 0, what `work` answers, or why it failed.
template <class Work>
uint32_t answer(Work work) {
  try {
    return work();
  } catch (const KeyStoreError& error) {
    return error.code();
  } catch (const std::bad_alloc&) {
    return kNoMemory;
  }
}

/// The same for work on an open registry.
template <class Work>
uint32_t on_registry(const qvx_registry* handle, const char* key, Work work) {
  const auto store = open_registry(handle);
  if (!store || !key) return uint32_t(KeyTrouble::bad_argument);
  return answer([&] { return work(*store); });
}

}  // namespace

std::shared_ptr<const KeyStore> open_registry(const qvx_registry* handle) {
  return registries().find(handle);
}

}  // namespace qvx

using namespace qvx;

uint32_t qvx_registry_open(uint32_t level, qvx_registry** registry, char* error_text, size_t size) {
  if (!registry) return uint32_t(KeyTrouble::bad_argument);
  *registry = nullptr;
  return answer([&] {
    try {
      *registry = registries().add(std::make_shared<const KeyStore>(level));
      return 0u;
    } catch (const KeyStoreError& error) {
      if (error_text) put(error_text, size, error.what());
      throw;
    }
  });
}

uint32_t qvx_registry_close(qvx_registry* registry) {
  return registries().remove(registry) ? 0 : uint32_t(KeyTrouble::bad_argument);
}

uint32_t qvx_registry_read(qvx_registry* registry, const char* key, uint32_t* type, void* value,
                           uint32_t* length) {
  if (!type || !length || (!value && *length)) return uint32_t(KeyTrouble::bad_argument);
  return on_registry(registry, key, [&](const KeyStore& store) {
    const auto found = store.read(key);
    if (!found) return uint32_t(KeyTrouble::no_such_key);
    const std::string& data = found->data;
    const uint32_t room = std::exchange(*length, uint32_t(data.size()));
    *type = uint32_t(found->type);
    if (data.size() > room) return kTooSmall;
    if (room) std::memcpy(value, data.c_str(), std::min<size_t>(room, data.size() + 1));
    return 0u;
  });
}

uint32_t qvx_registry_write(qvx_registry* registry, const char* key, uint32_t type, const void* value,
                            uint32_t length) {
  const bool known = type <= QVX_REGISTRY_TEXT || type == QVX_REGISTRY_BYTES;
  if (!known || (!value && length)) return uint32_t(KeyTrouble::bad_argument);
  return on_registry(registry, key, [&](const KeyStore& store) {
    store.set(key, {KeyType(type), std::string(static_cast<const char*>(value), length)});
    return 0u;
  });
}

uint32_t qvx_registry_remove(qvx_registry* registry, const char* key) {
  return on_registry(registry, key, [&](const KeyStore& store) {
    return store.remove(key) ? 0 : uint32_t(KeyTrouble::no_such_key);
  });
}
