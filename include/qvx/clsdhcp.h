#ifndef QVX_CLSDHCP_H
#define QVX_CLSDHCP_H

#include <stdint.h>

#include "qvx/export.h"

// Leases of IPv4 addresses for the cluster's virtual addresses. A lease belongs to a client identifier, a
// text of at most 63 characters. Messages leave from the given address of this host, through its interface,
// to the server port (67); answers are awaited at the next one. One exchange runs at a time in a process. It
// waits at least 5 seconds, longer after one that failed, and 15 at most.
//
// Addresses, masks and lease times are handed over as they stand in the messages; two functions translate
// them.

enum clsdhcp_status {
  CLSDHCP_DONE = 0,
  CLSDHCP_NO_MEMORY = 1,
  CLSDHCP_NO_SOCKET = 2,        ///< the local address is not this host's, or its port is taken
  CLSDHCP_UNKNOWN_ADDRESS = 5,  ///< the destination
  CLSDHCP_NOT_SENT = 6,
  CLSDHCP_NO_ANSWER = 7,
  CLSDHCP_REFUSED = 8,  ///< no usable answer; also an identifier that is too long, or a missing buffer
};

/// Asks for an address, without taking it. An offer for another subnet than that of the local address counts
/// only when no other comes.
QVX_API uint32_t clsdhcp_discover(const char* identifier, uint32_t server_port, const char* local_address,
                                  const char* destination, uint32_t* address, uint32_t* server,
                                  uint32_t* subnet_mask, uint32_t* lease_time);

/// Takes an address: 0 only when the server acknowledged it.
QVX_API uint32_t clsdhcp_request(const char* identifier, uint32_t server_port, const char* local_address,
                                 const char* destination, uint32_t* address, uint32_t* server,
                                 uint32_t* subnet_mask, uint32_t* lease_time);

/// Extends the identifier's lease, or gives it back. Where several servers make an offer, the one counts
/// whose address this host has: give it back before the address is taken away. While the host has the address
/// that was leased, an offer of another one is no renewal (CLSDHCP_REFUSED): somebody else may have it by
/// now.
QVX_API uint32_t clsdhcp_renewlease(const char* identifier, uint32_t server_port, const char* local_address,
                                    const char* destination);
QVX_API uint32_t clsdhcp_releaselease(const char* identifier, uint32_t server_port, const char* local_address,
                                      const char* destination);

enum { CLSDHCP_MESSAGE_SIZE = 368 };

/// Sends a message of CLSDHCP_MESSAGE_SIZE bytes and waits for the answer to it.
QVX_API uint32_t clsdhcp_sendmessage(const void* message, const char* local_address, const char* destination,
                                     uint32_t server_port, void* reply);

/// Makes the identifier for a resource's address in a buffer of 64 bytes: cluster "my_clu" and resource
/// "qvx.node_1.vip" give "my-clu-node-1-vip". Resources whose type begins with "qvx.cluster_vip" go without
/// the cluster's name. Returns 0, or 8 when the text is too long or the cluster has no name.
QVX_API uint32_t clsdhcp_generatecid(const char* cluster, const char* resource, const char* resource_type,
                                     char* identifier);

/// Writes an address as text, which needs 16 bytes. Returns 0, or 8 without a buffer.
QVX_API uint32_t clsdhcp_translate_address(uint32_t address, char* text);

/// In seconds.
QVX_API uint32_t clsdhcp_translate_leasetime(uint32_t lease_time);

#endif
