#pragma once

#include <cstdint>
#include <string>

namespace qvx {

/// Both ends of a stream connection as one side sees them. No other connection of this host has the same ones
/// at the time, also not one that somebody makes to look like it.
class ConnectionEnds {
 public:
  /// None: for an exchange that doesn't know what carries it.
  ConnectionEnds() = default;

  /// Those of a connected socket, which are best noted while it's new. When it isn't connected, or the kernel
  /// has no name for an end, nobody else sees the same ones.
  explicit ConnectionEnds(int socket);

  ConnectionEnds seen_from_there() const;

  /// Different for different ends.
  std::string bytes() const;

 private:
  std::string own_, peers_;
  uint64_t network_ = 0;  ///< in which the addresses are: several namespaces may have the same ones
};

/// Gives a local socket that is about to connect a name for its end, which no other has. Where that is
/// forbidden, the connection stands without, but can't prove accounts.
void name_end(int socket);

}  // namespace qvx
