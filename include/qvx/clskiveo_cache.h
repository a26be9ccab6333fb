#ifndef QVX_CLSKIVEO_CACHE_H
#define QVX_CLSKIVEO_CACHE_H

#include "qvx/clskiveo_profile.h"

// A node's cached profiles. Providers keep them in files or in a registry, those of the context's identity
// apart from others. One thread at a time may use a provider.

/// Which profile.
enum { CLSKIVEO_CURRENT = 1, CLSKIVEO_PENDING = 2 };

typedef struct clskiveoc clskiveoc;

/// What every provider can do. Texts that it reads are released with clskiveoFree. 26 when there is no such
/// profile to read; deleting one that is absent answers 0 in a directory, and 26 in a registry.
typedef struct clskiveocops {
  uint32_t (*writef)(clskiveoc* provider, uint32_t type, const char* text, uint32_t length);
  uint32_t (*readf)(clskiveoc* provider, uint32_t type, char** text, uint32_t* length);
  uint32_t (*deletef)(clskiveoc* provider, uint32_t type);
  uint32_t (*settracef)(clskiveoc* provider, uint32_t level);
  uint32_t (*termf)(clskiveoc* provider);
} clskiveocops;

/// A provider as callers of the calls below put it together.
typedef struct clskiveocprov {
  const char* locator;
  uint32_t kind;  ///< 5
  const clskiveocops* operations;
  clskiveoc* provider;
} clskiveocprov;

/// Make a provider: for files below the home, or in a directory of the caller's.
QVX_API uint32_t clskiveocfProviderInit(clskiveocx* context, const char* locator,
                                        const clskiveocops** operations, clskiveoc** provider);
QVX_API uint32_t clskiveocfProviderDirInit(clskiveocx* context, const char* locator, const char* directory,
                                           const clskiveocops** operations, clskiveoc** provider);

/// The same for the node's own (l) and the cluster's (g) registry. With result 59 there is a provider too:
/// the registry cannot be reached yet, and is tried again every three seconds. Only a context with
/// clskiveo_InitDaemon ever reaches the cluster's.
QVX_API uint32_t clskiveocolProviderInit(clskiveocx* context, const char* locator,
                                         const clskiveocops** operations, clskiveoc** provider);
QVX_API uint32_t clskiveocogProviderInit(clskiveocx* context, const char* locator,
                                         const clskiveocops** operations, clskiveoc** provider);

/// The directory below the home in which the files of an identity are, also for a provider with a directory
/// of the caller's.
QVX_API uint32_t clskiveocf_getProfilePath(clskiveoc* provider, uint32_t identity, char* buffer,
                                           uint64_t size);

/// What a registry provider does, for any identity.
QVX_API uint32_t clskiveoco_profile2pegra(clskiveoc* provider, uint32_t identity, uint32_t type,
                                          const char* text, uint32_t length);
QVX_API uint32_t clskiveoco_pegra2profile(clskiveoc* provider, uint32_t identity, uint32_t type, char** text,
                                          uint32_t* length);
QVX_API uint32_t clskiveoco_pegradelprofile(clskiveoc* provider, uint32_t identity, uint32_t type);

// Moving profiles to and from a provider. 3 for a record without operations.

QVX_API uint32_t clskiveoc_profileToCache(clskiveocx* context, clskiveop* profile, const clskiveocprov* cache,
                                          uint32_t type);
QVX_API uint32_t clskiveoc_cacheToProfile(clskiveocx* context, const clskiveocprov* cache, uint32_t type,
                                          clskiveop** profile);
QVX_API uint32_t clskiveoc_profileCacheDelete(clskiveocx* context, const clskiveocprov* cache, uint32_t type);

#endif
