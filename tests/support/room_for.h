#pragma once

#include "platform/unread.h"

namespace qvx {

/// How much a new connection of somebody may leave unread: less than the usual where others weren't
/// forgotten.
inline size_t room_for(const Stranger& sender) {
  Unread connection;
  connection.count_for(sender);
  while (!connection.is_too_much()) connection.add(64 << 10);
  return connection.bytes();
}

}  // namespace qvx
