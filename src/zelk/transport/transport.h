#pragma once

#include <memory>
#include <optional>
#include <span>
#include <string>

#include "platform/fork.h"
#include "platform/socket.h"
#include "zelk/engine/module.h"

namespace qvx::zelk {

/// An address as a transport understands it.
struct OsAddress {
  sockaddr_in ip{};
  std::string name;  ///< of a local socket; mcast: the interface's IP address; inf: its MAC address
};

/// What a transfer did. No bytes and no error after a receive are the end of a connection, or an empty
/// datagram.
using Moved = Socket::Moved;

/// A socket of some transport: a connection, or datagrams that come and go whole. No call waits. What the
/// kernel refuses is a std::system_error.
class Line {
 public:
  virtual ~Line() = default;

  virtual int fd() const = 0;  ///< -1 as long as there is none

  virtual void bind(const OsAddress& address) = 0;
  /// Told before the bind when nobody will listen, nor ask for the port before the connect.
  virtual void will_connect() {}
  virtual void listen() = 0;

  /// 0 when the connection is there, EINPROGRESS when the line becomes writable at the end; else why it
  /// failed.
  virtual int connect(const OsAddress& address) = 0;
  virtual int finish_connect() = 0;

  /// The line doesn't become writable: finish_connect has to be called from time to time.
  virtual bool is_in_line() const { return false; }

  /// The next connection; null when there is none now.
  virtual std::unique_ptr<Line> accept() = 0;

  /// Somebody wants to accept. In a forked process the listener may be its parent's.
  virtual void take_over() {}

  /// `to`: where a datagram goes; null for the line's own peer.
  virtual Moved send(Pieces pieces, const OsAddress* to) = 0;
  virtual Moved receive(Pieces pieces) = 0;

  /// Who sent what was received last; nobody when the transport doesn't tell.
  virtual OsAddress sender() const { return peer_address(); }

  /// Ends the connection for both sides. Nothing more comes in or goes out. Never done to a parent's. `peer`
  /// has its place among the descriptors.
  virtual void shut_down(const Guest& peer) = 0;

  /// In a forked process: the parent may go on with it, and here only a copy is given up.
  bool is_parents() const { return process_ != fork_depth(); }

  virtual OsAddress local_address() const = 0;
  virtual OsAddress peer_address() const = 0;

  /// A caller's option by its name ("nodelay").
  virtual uint32_t option(const char* name) const = 0;
  virtual void set_option(const char* name, uint32_t value) = 0;

 private:
  const uint32_t process_ = fork_depth();
};

/// A row of the table of transports.
struct Transport {
  enum Capability : uint32_t {
    kNeedsConnection = 0x20,  ///< without it: datagrams
    kFailureDisconnects = 0x40,
    kMayAccept = 0x80,
    kConnections = kNeedsConnection | kFailureDisconnects | kMayAccept,
  };

  const char* name;  ///< "tcp"
  uint32_t number;
  uint32_t capabilities;
  std::span<const char* const> options;

  std::unique_ptr<Line> (*open)();
  OsAddress (*resolve)(const std::string& name);          ///< may ask the resolver
  std::string (*address_text)(const OsAddress& address);  ///< what follows "tcp://"

  /// Of endpoints and addresses, besides the options; null for none.
  std::span<const Attribute> (*attributes)() = nullptr;
};

std::span<const Transport* const> transports();

}  // namespace qvx::zelk
