#pragma once

#include <gtest/gtest.h>

#include <cstring>
#include <string>
#include <utility>

#include "qvx/clsc.h"
#include "qvx/clsc_server.h"

namespace qvx {

/// A message layer user with one block, ended in the right order.
class LayerUser {
 public:
  explicit LayerUser(uint32_t mode, uint32_t block_flags = 0) {
    EXPECT_EQ(clscinit(nullptr, nullptr, &context_, mode), 0u);
    EXPECT_EQ(clscugblmini(context_, &block_, block_flags), 0u);
  }
  LayerUser(const LayerUser&) = delete;
  ~LayerUser() {
    end_block();
    clscterm(context_);
  }

  /// The test has ended it.
  void forget_block() { block_ = nullptr; }

  void end_block() {
    if (!block_) return;
    EXPECT_EQ(clscugblmterm(std::exchange(block_, nullptr)), 0u);
  }

  clscugblm* block() const { return block_; }
  clscctx* context() const { return context_; }

  /// A listener on a free address of the transport ("tcp" or "IPC"), and that address.
  clsccon* listen(const std::string& transport, std::string& address, uint32_t flags = 0) const {
    const std::string wanted = transport == "tcp" ? "(ADDRESS=(PROTOCOL=tcp)(HOST=127.0.0.1)(PORT=0))"
                                                  : "(ADDRESS=(PROTOCOL=IPC)(KEY=test listener))";
    clsccon* listener = nullptr;
    EXPECT_EQ(clsclisten(block_, wanted.c_str(), nullptr, &listener, flags), 0u);
    char text[512] = "";
    EXPECT_EQ(clscgetaddr(listener, text, sizeof text, 0), 0u);
    address = text;
    return listener;
  }

  clsccon* connect(const std::string& address, uint32_t flags = 0, uint32_t expected = 0) const {
    clsccon* connection = nullptr;
    EXPECT_EQ(
        clscconnect(block_, address.c_str(), nullptr, &connection, nullptr, nullptr, nullptr, 0, 0, flags),
        expected);
    EXPECT_EQ(connection != nullptr, expected == 0);
    return connection;
  }

  static clsccon* answer(clsccon* listener) {
    clsccon* connection = nullptr;
    EXPECT_EQ(clscanswer(listener, nullptr, &connection, nullptr, nullptr, nullptr, 0, 0, CLSC_ANSWER_BLOCK),
              0u);
    return connection;
  }

 private:
  clscctx* context_;
  clscugblm* block_;
};

/// A message of the application: a header and a body.
inline std::string message(uint32_t size, uint16_t type = 100, char fill = 'x') {
  std::string bytes(size, fill);
  clscmsghdr header{};
  header.length = size;
  header.type = type;
  std::memcpy(bytes.data(), &header, std::min<size_t>(size, sizeof header));
  return bytes;
}

inline uint32_t send(clsccon* connection, std::string bytes) {
  return clscsend(connection, bytes.data(), uint32_t(bytes.size()));
}

/// Receives with a limit that only a fault reaches.
inline uint32_t receive(clsccon* connection, std::string& bytes, uint32_t room = 6'000'000) {
  bytes.resize(room);
  const uint32_t status = clscreceive(connection, bytes.data(), room, 20'000, 0, 0);
  if (status == CLSC_DONE) bytes.resize(reinterpret_cast<const clscmsghdr*>(bytes.data())->length);
  return status;
}

}  // namespace qvx
