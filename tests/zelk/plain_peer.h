#pragma once

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <poll.h>

#include <string>
#include <utility>

#include "platform/socket.h"
#include "zelk/zelk_fixture.h"

// For tests that speak to endpoints with sockets of their own.

namespace qvx::zelk {

inline sockaddr_in loopback(uint16_t port) {
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  address.sin_port = htons(port);
  return address;
}

/// Where an endpoint on 127.0.0.1 can be reached.
inline sockaddr_in place_of(uint64_t endpoint) {
  return loopback(uint16_t(std::stoi(text_of(endpoint, "port"))));
}

class PlainListener {
 public:
  PlainListener() {
    socket_.bind(loopback(0));
    socket_.listen(1);
  }

  std::string port() const { return std::to_string(ntohs(socket_.local_address().sin_port)); }

  Socket accept() {
    pollfd readable{socket_.fd(), POLLIN, 0};
    EXPECT_EQ(::poll(&readable, 1, 5000), 1);
    return std::move(socket_.accept().value());
  }

 private:
  Socket socket_ = Socket::open(SOCK_STREAM);
};

}  // namespace qvx::zelk
