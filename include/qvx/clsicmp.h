#ifndef QVX_CLSICMP_H
#define QVX_CLSICMP_H

#include <stdint.h>

#include "qvx/export.h"

/// Sends one ICMP echo request from an IPv4 address of this host, through the interface that has it, and
/// waits up to a second for the answer. The process needs the right to raw sockets. Returns:
///
///   0  the host answers
///   1  no answer came within the second
///   2  there is no raw socket at the source address
///   4  the destination is unknown to the resolver
///   5  the request could not be sent
///   6  waiting failed
///   7  the destination is no IPv4 address
QVX_API uint32_t clsicmp_ping(const char* source, const char* destination);

#endif
