#ifndef QVX_CLSU_PRIVATE_IP_H
#define QVX_CLSU_PRIVATE_IP_H

#include "qvx/clsd_component.h"
#include "qvx/clsinet.h"

// The addresses of this node's private interconnect: those that the cluster uses for "cluster_interconnect".
// `context` may be null. Both return:
//
//   0  done
//   3  an argument is null
//   6  an address doesn't fit; `*length` is the length that is needed
//   7  there is no such address, or it could not be found out
//   8  there are more addresses than buffers; those that are there are filled

/// Copies the addresses as texts into `*count` buffers of `*length` bytes each. `*count` becomes the number
/// of addresses.
QVX_API uint32_t clsu_get_private_ip_addresses(clsinetctx* context, clsdcid* component, char* const* buffers,
                                               uint64_t* length, uint32_t* count);

/// Copies the first address; never returns 8.
QVX_API uint32_t clsu_get_private_ip_addr(clsinetctx* context, clsdcid* component, char* buffer,
                                          uint64_t* length);

#endif
