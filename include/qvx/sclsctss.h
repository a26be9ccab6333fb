#ifndef QVX_SCLSCTSS_H
#define QVX_SCLSCTSS_H

#include "qvx/clsd_component.h"
#include "qvx/scls.h"

// The node's clock, for a service that keeps the clocks of a cluster together. All answer 0, or 1 with the
// reason in the error record, or 9 when an argument is missing.

typedef struct sclsctss_time {
  int32_t seconds;  ///< since 1970, UTC; or an amount, of which both parts may be negative
  int32_t microseconds;
} sclsctss_time;

/// Whether another service sets this node's clock.
enum { SCLSCTSS_NO_SERVICE = 1, SCLSCTSS_OTHER_SERVICE = 3 };

/// Traces go to `component`.
QVX_API int sclsctss_get_vendor_sw_status(slosError* error, clsdcid* component, scls_meta_ctx* context,
                                          uint32_t* status);

/// Lets the clock run faster or slower until it has gained or lost the amount, less than 215 seconds; it
/// never jumps. Returns when that is done, after about eleven times the amount. A process that is killed
/// meanwhile leaves the clock at that speed until the next call. One call at a time.
QVX_API int sclsctss_set_time_adj(slosError* error, sclsctss_time amount);

/// The most to ask for at once, in microseconds.
QVX_API int sclsctss_get_adj_limit(slosError* error, uint32_t* limit);

QVX_API int sclsctss_set_timeofday(slosError* error, const sclsctss_time* time);
QVX_API int sclsctss_get_timeofday(slosError* error, sclsctss_time* time);

#endif
