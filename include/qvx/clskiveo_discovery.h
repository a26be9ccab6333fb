#ifndef QVX_CLSKIVEO_DISCOVERY_H
#define QVX_CLSKIVEO_DISCOVERY_H

#include "qvx/clskiveo.h"

// Finding the services that profile daemons and others register.

/// How results are given; identifiers by default.
enum {
  CLSKIVEO_FIND_URLS = 0x2,   ///< texts
  CLSKIVEO_FIND_HOSTS = 0x4,  ///< texts: the nodes
};
#define CLSKIVEO_FIND_OTHERS 0x1u  ///< flag: leave out this node, unless hosts are named

/// Adds to `results` what is found, each once. A try searches for `limit` milliseconds (0: as long as answers
/// usually take) and then asks each instance that it found for its details, which takes up to 1.5 s when one
/// is silent. `tries` 0 is 2. `service` may be null for the profile daemon. Only those of a cluster and of
/// `count` hosts count, when these are not null; none of the hosts may be. The cluster matters for profile
/// daemons only. Other searches of the context go on meanwhile. A list of identifiers is destroyed with
/// clskiveou_rdlDestroySIL (qvx/clskiveo_tools.h).
QVX_API uint32_t clskiveo_findSrv2(clskiveocx* context, uint32_t limit, uint32_t tries, const char* service,
                                   const char* cluster, const char* const* hosts, uint32_t count,
                                   uint32_t flags, uint32_t form, rdl* results);

/// The same in a simple form: `seconds` for each search, one host or null, and URLs.
QVX_API uint32_t clskiveo_findSrv(clskiveocx* context, uint32_t seconds, const char* service,
                                  const char* host, uint32_t flags, rdl* results);

/// Drives the context's discovery, which others may use meanwhile. Ends with the time, with discovery or with
/// the context.
QVX_API void clskiveo_rd_cxWork_Safe(clskiveocx* context, uint32_t milliseconds);

/// Whether the name that a service was registered under names this host, spelt the same, and whether it's a
/// local one. The host is a word behind the first " on ", which ends there, or before a blank or ":" and a
/// port. A local one is called "localhost", or "localhost (HOST)".
QVX_API uint32_t clskiveo_chkHostNameInUnivPart(clskiveocx* context, rdsi* identifier, const char* host,
                                                uint32_t* match, uint32_t* local);

#endif
