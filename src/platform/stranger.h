#pragma once

#include <sys/types.h>

#include <array>
#include <compare>
#include <cstdint>
#include <optional>
#include <string>
#include <variant>

namespace qvx {

/// Somebody who may not use up what this process needs for everybody: another account, or another host whose
/// peers the kernel doesn't know. `Guest` and `Unread` count by this what he has.
class Stranger {
 public:
  /// Nobody.
  Stranger() = default;

  /// Root and the process's own account are nobody's strangers.
  Stranger(uid_t user);

  /// Who is at the other end of a new connection. Without a `user` it's the host.
  Stranger(std::optional<uid_t> user, int socket);
  static Stranger at(int socket);  ///< asks the kernel for the user

  explicit operator bool() const { return !std::holds_alternative<std::monostate>(who_); }
  bool is_host() const { return std::holds_alternative<Host>(who_); }
  std::string text() const;  ///< "user 1000", "host ::ffff:192.0.2.1"

  auto operator<=>(const Stranger&) const = default;

 private:
  /// An IPv6 address, or an IPv4 address as IPv6 writes it.
  using Host = std::array<uint8_t, 16>;

  std::variant<std::monostate, uid_t, Host> who_;
};

}  // namespace qvx
