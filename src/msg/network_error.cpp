/*
 * Sorts errno values into the pairs of numbers that traces show; several errors may share one
 * pair.
 */
#include "msg/network_error.h"

#include <cerrno>

namespace qvx {

NetworkError network_error(int error) {
  switch (error) {
    case 0:
      return {kEndOfStream, 0};
    case ECONNREFUSED:
    case ENOENT:
      return {kNoListener, 0};
    case ETIMEDOUT:
      return {kConnectTimedOut, kTransport};
    case EADDRINUSE:
      return {kAddressInUse, 0};
    case EINVAL:
    case EADDRNOTAVAIL:
    case ENAMETOOLONG:
      return {kBadAddress, 0};
    case EACCES:
    case EPERM:
      return {kNoPermission, 0};
    case ECONNRESET:
    case EPIPE:
      return {kStreamBroken, 0};
    // An errno that is not listed has kTransport as its second number, unlike ECONNRESET and
    // EPIPE.
    default:
      return {kStreamBroken, kTransport};
  }
}

}  // namespace qvx
