#pragma once

#include <vector>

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

/// Stands for further connections of somebody on which much waits, so that each real one may have less.
class Crowd {
 public:
  Crowd(const Stranger& sender, size_t size) : connections_(size) {
    for (Unread& connection : connections_) {
      connection.count_for(sender);
      connection.add(Unread::kLittle + 1);
    }
  }

 private:
  std::vector<Unread> connections_;
};

}  // namespace qvx
