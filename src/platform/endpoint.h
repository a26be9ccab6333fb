#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace qvx {

/// Where a stream leads: a TCP port, or a local socket. As text it is
/// "(ADDRESS=(PROTOCOL=tcp)(HOST=h)(PORT=n))" or "(ADDRESS=(PROTOCOL=IPC)(KEY=k))"; names and the protocol
/// are read in any case, with blanks where they don't matter.
struct Endpoint {
  static Endpoint tcp(std::string host, uint16_t port) { return {std::move(host), port, {}}; }
  static Endpoint local(std::string key) { return {{}, 0, std::move(key)}; }

  /// Nothing when the text is no address.
  static std::optional<Endpoint> parse(std::string_view text);

  bool is_local() const { return !key.empty(); }
  std::string text() const;

  std::string host;
  uint16_t port = 0;
  std::string key;
};

}  // namespace qvx
