#pragma once

#include <sys/types.h>

#include <cstdint>
#include <optional>
#include <utility>
#include <variant>

namespace qvx {

/// The place among this process's descriptors that is taken for somebody else: by a connection of his that
/// was accepted, or by a challenge. No other account, and no other host whose connections nobody knows yet,
/// holds more than half of those that the others leave, and all together leave an eighth.
class Guest {
 public:
  Guest() = default;
  Guest(Guest&& other) noexcept : who_(std::exchange(other.who_, {})) {}
  Guest& operator=(Guest&& other) noexcept {
    std::swap(who_, other.who_);
    return *this;
  }
  ~Guest() { leave(); }

  /// Takes a place for this account; nothing when it holds too many. Root and the process's own account are
  /// not counted.
  static std::optional<Guest> admit(uid_t user);

  /// The same for a new connection. Without a `user` the host at its other end is counted.
  static std::optional<Guest> admit(std::optional<uid_t> user, int socket);

  /// The peer has introduced itself as it should. A host isn't counted for it any more: one address may stand
  /// for many, and the caller sees the connection.
  void accept();

 private:
  /// An IPv4 address, or the first half of an IPv6 address: a host may have the whole rest.
  enum class Host : uint64_t {};
  using Who = std::variant<std::monostate, uid_t, Host>;
  struct Places;
  static const bool is_held_over_forks;

  explicit Guest(Who who) : who_(who) {}
  static std::optional<Guest> take_place(Who who);
  static Who host_of(int socket);
  void leave();

  Who who_;  ///< nobody: it is not counted
};

}  // namespace qvx
