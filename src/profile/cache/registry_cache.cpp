#include "profile/cache/profile_cache.h"
#include "profile/core/calls.h"

namespace qvx::profile {
namespace {

constexpr char kTopKey[] = "SYSTEM.Kiveo";
constexpr size_t kLargestProfile = 512'000;  // with its zero byte

std::string key_of(const Context& context, uint32_t identity, uint32_t type) {
  const char* const folder = profile_folder(identity);
  std::string key = kTopKey;
  if (folder) key += std::string(".profiles.") + folder;
  if (folder && type == CLSKIVEO_CURRENT) key += ".best";
  if (folder && type == CLSKIVEO_PENDING) key += ".pending";
  KIVEO_TRACE(context, 4, "id=%u ctyp=%u prf key %s", identity, type, key.c_str());
  return key;
}

/// Other keys hold those of profiles, which would go with them.
bool has_key_of_its_own(uint32_t identity, uint32_t type) {
  return profile_folder(identity) && (type == CLSKIVEO_CURRENT || type == CLSKIVEO_PENDING);
}

}  // namespace

void RegistryCache::write(uint32_t identity, uint32_t type, std::string_view text) {
  KIVEO_TRACE(context_, 3, "%s (r/w) WRITE profile id=%u ctyp=%u", client_.name(), identity, type);
  const std::string key = key_of(context_, identity, type);
  if (text.empty()) throw Failure(CLSKIVEO_BAD_PROFILE);
  if (text.size() >= kLargestProfile) {
    result_of([&] { remove(identity, type); });  // readers would take the old one for the newest
    KIVEO_FAIL(context_, CLSKIVEO_TOO_BIG, "Profile is too big to be read again: %u bytes",
               unsigned(text.size()));
  }
  client_.use("prpegra_set_value_ext", key.c_str(), [&](const KeyStore& store) {
    if (!store.contains(kTopKey)) throw KeyStoreError(KeyTrouble::no_such_key, "no key for profiles");
    store.set(key, KeyValue::bytes(std::string(text) + '\0'));
  });
  KIVEO_TRACE_RESULT(context_, 3, CLSKIVEO_OK, "%s - profile written", client_.name());
}

std::string RegistryCache::read(uint32_t identity, uint32_t type) {
  KIVEO_TRACE(context_, 3, "%s (r/w) READ profile id=%u ctyp=%u", client_.name(), identity, type);
  const std::string key = key_of(context_, identity, type);
  const auto value = client_.use("prpegra_get_value_ext", key.c_str(),
                                 [&](const KeyStore& store) { return store.read(key); });
  if (!value || value->type == KeyType::none) {
    KIVEO_TRACE_RESULT(context_, type == CLSKIVEO_CURRENT ? 1 : 3, CLSKIVEO_NO_PROFILE,
                       "Note: Requested profile (%s) is not found in %s.", key.c_str(), client_.name());
    throw Failure(CLSKIVEO_NO_PROFILE);
  }
  const bool is_text = value->type == KeyType::text || value->type == KeyType::bytes;
  if (!is_text || value->data.size() > kLargestProfile) {
    KIVEO_FAIL(context_, CLSKIVEO_BAD_PROFILE, "%s holds no profile in %s: %u bytes", client_.name(),
               key.c_str(), unsigned(value->data.size()));
  }
  return value->data.substr(0, value->data.find('\0'));
}

void RegistryCache::remove(uint32_t identity, uint32_t type) {
  KIVEO_TRACE(context_, 3, "%s (r/w) DELETE profile id=%u ctyp=%u", client_.name(), identity, type);
  const std::string key = key_of(context_, identity, type);
  if (!has_key_of_its_own(identity, type)) throw Failure(CLSKIVEO_NO_PROFILE);
  const bool removed = client_.use("prpegra_delete_key_ext", key.c_str(),
                                   [&](const KeyStore& store) { return store.remove(key); });
  if (!removed) throw Failure(CLSKIVEO_NO_PROFILE);
}

}  // namespace qvx::profile
