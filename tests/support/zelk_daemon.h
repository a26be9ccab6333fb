#pragma once

#include <concepts>
#include <cstring>
#include <string>

#include "platform/stream.h"

namespace qvx {

/// A record between the Zelk daemon of a host and its clients: 1,032 bytes that are read and written by their
/// places, not by the code under test.
class ZelkdRecord {
 public:
  enum Place : size_t {
    kVersion = 0,
    kLength = 4,
    kType = 8,
    kCookie = 16,  ///< 8 bytes
    kStatus = 24,
    kPort = 28,
    kHaName = 92,
    kCluster = 220,
    kProcessName = 269,
    kProcessId = 333,
    kNameId = 400,  ///< 8 bytes
    kHost = 408,
    kInterfaceFlags = 536,
    kAddress = 540,  ///< 28 bytes each
    kMask = 568,
    kSubnet = 596,
    kInterfaceName = 624,
    kMac = 752,
    kState = 1008,
    kRoundTrips = 1012,
    kMeasured = 1020,
    kSent = 1024,
    kReceived = 1028,
  };

  explicit ZelkdRecord(uint32_t type);
  explicit ZelkdRecord(std::string received) : bytes(std::move(received)) {}

  template <class Number = uint32_t>
  Number get(Place place) const {
    Number number;
    std::memcpy(&number, bytes.data() + place, sizeof number);
    return number;
  }
  template <std::integral Number>
  ZelkdRecord& set(Place place, Number number) {
    std::memcpy(bytes.data() + place, &number, sizeof number);
    return *this;
  }
  std::string text(Place place) const { return bytes.c_str() + place; }
  ZelkdRecord& set(Place place, const std::string& text) {
    bytes.replace(place, text.size(), text);
    return *this;
  }
  /// IPv4.
  ZelkdRecord& set_address(Place place, const std::string& text);

  uint32_t type() const { return get(kType); }

  /// The answer to this record.
  ZelkdRecord reply(uint32_t type, uint32_t status = 0) const;

  std::string bytes;
};

/// The daemon's end of a connection.
class ZelkdClient {
 public:
  explicit ZelkdClient(Stream stream) : stream_(std::move(stream)) {}

  /// The next record; an empty one at the end of the connection, or when none comes for a long time.
  ZelkdRecord read();

  /// Whether something is there to be read, or comes within this time.
  bool is_readable(int milliseconds = 0) const;

  /// Sends any bytes as one message.
  void write(const std::string& message);
  void write(const ZelkdRecord& record) { write(record.bytes); }

 private:
  std::string read(size_t size);

  Stream stream_;
};

/// The place where the Zelk daemon listens. A test, or a daemon that it plays, takes the clients.
class ZelkdListener {
 public:
  /// `address`: as clients have it ("ipc://NAME").
  explicit ZelkdListener(const std::string& address);

  /// Waits for the next one.
  ZelkdClient accept();

  /// Whether somebody is there, or comes within this time.
  bool is_readable(int milliseconds) const;

 private:
  Stream stream_;
};

}  // namespace qvx
