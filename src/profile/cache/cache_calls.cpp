#include <cstring>

#include "platform/text.h"
#include "profile/cache/profile_cache.h"
#include "profile/core/provider_handle.h"
#include "profile/core/tools.h"
#include "profile/document/profile_call.h"

using namespace qvx;
using namespace qvx::profile;

namespace {

using CacheHandles = ProviderHandle<clskiveoc, ProfileCache>;

void hand_out(const Context& context, const std::string& text, char** out, uint32_t* length) {
  *out = context.copy(text);
  *length = uint32_t(text.size());
}

/// The text that a caller means: his length may count the zero byte, but not more.
std::string_view given_text(const char* text, uint32_t length) {
  if (!text) throw Failure(CLSKIVEO_NO_PROFILE);
  const size_t real = ::strnlen(text, length);
  return {text, length > real + 1 ? real : length};
}

template <class Cache>
uint32_t write(clskiveoc* handle, uint32_t type, const char* text, uint32_t length) {
  return CacheHandles::use<Cache>(handle, "writef", [&](Cache& cache, const Context& context) {
    cache.write(context.identity, type, given_text(text, length));
  });
}

template <class Cache>
uint32_t read(clskiveoc* handle, uint32_t type, char** text, uint32_t* length) {
  *text = nullptr;
  *length = 0;
  return CacheHandles::use<Cache>(handle, "readf", [&](Cache& cache, const Context& context) {
    hand_out(context, cache.read(context.identity, type), text, length);
  });
}

template <class Cache>
uint32_t remove(clskiveoc* handle, uint32_t type) {
  return CacheHandles::use<Cache>(
      handle, "deletef", [&](Cache& cache, const Context& context) { cache.remove(context.identity, type); });
}

template <class Cache>
constexpr clskiveocops kOperations{write<Cache>, read<Cache>, remove<Cache>,
                                   CacheHandles::set_trace_level<Cache>, CacheHandles::end<Cache>};

/// Hands out a cache that is made with these arguments.
template <class Cache, class... Arguments>
uint32_t open(clskiveocx* context, const char* function, const clskiveocops** operations,
              clskiveoc** provider, const Arguments&... arguments) {
  return CacheHandles::open(
      context, function, kOperations<Cache>, CLSKIVEO_PEGRA_NOSRV, operations, provider,
      [&](const Context& owner) { return std::make_unique<Cache>(owner, arguments...); });
}

}  // namespace

uint32_t clskiveocfProviderInit(clskiveocx* context, const char*, const clskiveocops** operations,
                                clskiveoc** provider) {
  return open<FileCache>(context, __func__, operations, provider);
}

uint32_t clskiveocfProviderDirInit(clskiveocx* context, const char*, const char* directory,
                                   const clskiveocops** operations, clskiveoc** provider) {
  if (!directory || !*directory) return CLSKIVEO_ERR;
  return open<FileCache>(context, __func__, operations, provider, directory);
}

uint32_t clskiveocolProviderInit(clskiveocx* context, const char*, const clskiveocops** operations,
                                 clskiveoc** provider) {
  return open<RegistryCache>(context, __func__, operations, provider, Registry::local);
}

uint32_t clskiveocogProviderInit(clskiveocx* context, const char*, const clskiveocops** operations,
                                 clskiveoc** provider) {
  return open<RegistryCache>(context, __func__, operations, provider, Registry::cluster);
}

uint32_t clskiveocf_getProfilePath(clskiveoc* provider, uint32_t identity, char* buffer, uint64_t size) {
  return CacheHandles::use<FileCache>(provider, __func__, [&](const FileCache&, const Context& context) {
    if (!put(buffer, size, own_folder(context, "profiles", profile_folder(identity)))) {
      throw Failure(CLSKIVEO_ERR);
    }
  });
}

uint32_t clskiveoco_profile2pegra(clskiveoc* provider, uint32_t identity, uint32_t type, const char* text,
                                  uint32_t length) {
  return CacheHandles::use<RegistryCache>(provider, __func__, [&](RegistryCache& cache, const Context&) {
    cache.write(identity, type, given_text(text, length));
  });
}

uint32_t clskiveoco_pegra2profile(clskiveoc* provider, uint32_t identity, uint32_t type, char** text,
                                  uint32_t* length) {
  *text = nullptr;
  *length = 0;
  return CacheHandles::use<RegistryCache>(provider, __func__,
                                          [&](RegistryCache& cache, const Context& context) {
                                            hand_out(context, cache.read(identity, type), text, length);
                                          });
}

uint32_t clskiveoco_pegradelprofile(clskiveoc* provider, uint32_t identity, uint32_t type) {
  return CacheHandles::use<RegistryCache>(
      provider, __func__, [&](RegistryCache& cache, const Context&) { cache.remove(identity, type); });
}

uint32_t clskiveoc_profileToCache(clskiveocx* context, clskiveop* profile, const clskiveocprov* cache,
                                  uint32_t type) {
  return traced(*look_up<Context>(context), __func__, [&]() -> uint32_t {
    if (!cache || !cache->operations) return CLSKIVEO_INIT_FAILED;
    if (!profile) return CLSKIVEO_NO_PROFILE;
    const char* text;
    uint32_t length;
    const uint32_t status = clskiveo_profileGetXmlTextRef(profile, &text, &length);
    return text && length ? cache->operations->writef(cache->provider, type, text, length) : status;
  });
}

uint32_t clskiveoc_cacheToProfile(clskiveocx* handle, const clskiveocprov* cache, uint32_t type,
                                  clskiveop** profile) {
  *profile = nullptr;
  const auto context = look_up<Context>(handle);
  return traced(*context, __func__, [&]() -> uint32_t {
    if (!cache || !cache->operations) return CLSKIVEO_INIT_FAILED;
    char* text = nullptr;
    uint32_t length = 0;
    must(cache->operations->readf(cache->provider, type, &text, &length));
    const auto release = [&](char* memory) { context->release(memory); };
    const std::unique_ptr<char, decltype(release)> owned(text, release);
    if (!text || length == 0) return CLSKIVEO_NO_PROFILE;
    context->trace_cached(__func__, 4, {text, length});
    auto read = std::make_shared<Profile>(context);
    read->set_text({text, ::strnlen(text, length)});
    *profile = add_profile(std::move(read));
    return CLSKIVEO_OK;
  });
}

uint32_t clskiveoc_profileCacheDelete(clskiveocx* context, const clskiveocprov* cache, uint32_t type) {
  return traced(*look_up<Context>(context), __func__, [&]() -> uint32_t {
    if (!cache || !cache->operations) return CLSKIVEO_INIT_FAILED;
    return cache->operations->deletef(cache->provider, type);
  });
}
