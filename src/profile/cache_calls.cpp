#include <cstring>

#include "platform/text.h"
#include "profile/calls.h"
#include "profile/profile_cache.h"
#include "profile/tools.h"

using namespace qvx;
using namespace qvx::profile;

namespace {

/// What callers hold of a cache.
struct OpenCache {
  std::shared_ptr<Context> context;
  std::unique_ptr<ProfileCache> cache;
  uint32_t identity;
};
using OpenCaches = HandleTable<clskiveoc, OpenCache>;

/// A cache of the right kind, as each kind has operations of its own.
template <class Cache>
std::pair<std::shared_ptr<OpenCache>, Cache*> look_up_cache(const clskiveoc* handle) {
  constexpr uint32_t kAlive = 0xc0debeef, kFile = 0xf00dcccc, kRegistry = 0xf00ddddd;
  auto open = OpenCaches::only().find(handle);
  auto* const cache = open ? dynamic_cast<Cache*>(open->cache.get()) : nullptr;
  clsuassertmsg(cache != nullptr, "invalid clskiveoc context tag %x-%x", kAlive,
                std::is_same_v<Cache, FileCache> ? kFile : kRegistry);
  return {std::move(open), cache};
}

template <class Cache, class Work>
uint32_t on_cache(clskiveoc* handle, const char* function, const Work& work) {
  const auto [open, cache] = look_up_cache<Cache>(handle);
  return traced(*open->context, function, [&, &open = *open, &cache = *cache] { return work(cache, open); });
}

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
  return on_cache<Cache>(handle, "writef", [&](Cache& cache, const OpenCache& open) {
    cache.write(open.identity, type, given_text(text, length));
  });
}

template <class Cache>
uint32_t read(clskiveoc* handle, uint32_t type, char** text, uint32_t* length) {
  *text = nullptr;
  *length = 0;
  return on_cache<Cache>(handle, "readf", [&](Cache& cache, const OpenCache& open) {
    hand_out(*open.context, cache.read(open.identity, type), text, length);
  });
}

template <class Cache>
uint32_t remove(clskiveoc* handle, uint32_t type) {
  return on_cache<Cache>(handle, "deletef",
                         [&](Cache& cache, const OpenCache& open) { cache.remove(open.identity, type); });
}

/// A cache has no trace level of its own.
template <class Cache>
uint32_t set_trace_level(clskiveoc* handle, uint32_t) {
  look_up_cache<Cache>(handle);
  return CLSKIVEO_OK;
}

template <class Cache>
uint32_t end(clskiveoc* handle) {
  look_up_cache<Cache>(handle);
  OpenCaches::only().remove(handle);
  return CLSKIVEO_OK;
}

template <class Cache>
constexpr clskiveocops kOperations{write<Cache>, read<Cache>, remove<Cache>, set_trace_level<Cache>,
                                   end<Cache>};

/// Hands a cache out that `make` makes.
template <class Cache, class Make>
uint32_t open(clskiveocx* handle, const char* function, const clskiveocops** operations, clskiveoc** provider,
              const Make& make) {
  *operations = nullptr;
  *provider = nullptr;
  const auto context = look_up<Context>(handle);
  return traced(*context, function, [&] {
    std::unique_ptr<Cache> cache = make(*context);
    uint32_t status = CLSKIVEO_OK;
    if constexpr (std::is_same_v<Cache, RegistryCache>) status = cache->open();
    if (status != CLSKIVEO_PEGRA_NOSRV) must(status);
    *provider = OpenCaches::only().add(
        std::make_shared<OpenCache>(OpenCache{context, std::move(cache), context->identity}));
    *operations = &kOperations<Cache>;
    return status;
  });
}

uint32_t open_registry(clskiveocx* context, const char* function, Registry registry,
                       const clskiveocops** operations, clskiveoc** provider) {
  return open<RegistryCache>(context, function, operations, provider, [&](const Context& owner) {
    return std::make_unique<RegistryCache>(owner, registry);
  });
}

}  // namespace

uint32_t clskiveocfProviderInit(clskiveocx* context, const char*, const clskiveocops** operations,
                                clskiveoc** provider) {
  return open<FileCache>(context, __func__, operations, provider,
                         [](const Context& owner) { return std::make_unique<FileCache>(owner); });
}

uint32_t clskiveocfProviderDirInit(clskiveocx* context, const char*, const char* directory,
                                   const clskiveocops** operations, clskiveoc** provider) {
  return open<FileCache>(context, __func__, operations, provider, [&](const Context& owner) {
    if (!directory || !*directory) throw Failure(CLSKIVEO_ERR);
    return std::make_unique<FileCache>(owner, directory);
  });
}

uint32_t clskiveocolProviderInit(clskiveocx* context, const char*, const clskiveocops** operations,
                                 clskiveoc** provider) {
  return open_registry(context, __func__, Registry::local, operations, provider);
}

uint32_t clskiveocogProviderInit(clskiveocx* context, const char*, const clskiveocops** operations,
                                 clskiveoc** provider) {
  return open_registry(context, __func__, Registry::cluster, operations, provider);
}

uint32_t clskiveocf_getProfilePath(clskiveoc* provider, uint32_t identity, char* buffer, uint64_t size) {
  return on_cache<FileCache>(provider, __func__, [&](const FileCache&, const OpenCache& open) {
    if (!put(buffer, size, own_folder(*open.context, "profiles", profile_folder(identity)))) {
      throw Failure(CLSKIVEO_ERR);
    }
  });
}

uint32_t clskiveoco_profile2pegra(clskiveoc* provider, uint32_t identity, uint32_t type, const char* text,
                                  uint32_t length) {
  return on_cache<RegistryCache>(provider, __func__, [&](RegistryCache& cache, const OpenCache&) {
    cache.write(identity, type, given_text(text, length));
  });
}

uint32_t clskiveoco_pegra2profile(clskiveoc* provider, uint32_t identity, uint32_t type, char** text,
                                  uint32_t* length) {
  *text = nullptr;
  *length = 0;
  return on_cache<RegistryCache>(provider, __func__, [&](RegistryCache& cache, const OpenCache& open) {
    hand_out(*open.context, cache.read(identity, type), text, length);
  });
}

uint32_t clskiveoco_pegradelprofile(clskiveoc* provider, uint32_t identity, uint32_t type) {
  return on_cache<RegistryCache>(
      provider, __func__, [&](RegistryCache& cache, const OpenCache&) { cache.remove(identity, type); });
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
    context->trace_text(__func__, 4, {text, length});
    must(clskiveo_makeProfile(handle, profile));
    return clskiveo_profileSetXmlText(*profile, std::string(text, length).c_str());
  });
}

uint32_t clskiveoc_profileCacheDelete(clskiveocx* context, const clskiveocprov* cache, uint32_t type) {
  return traced(*look_up<Context>(context), __func__, [&]() -> uint32_t {
    if (!cache || !cache->operations) return CLSKIVEO_INIT_FAILED;
    return cache->operations->deletef(cache->provider, type);
  });
}
