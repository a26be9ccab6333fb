#pragma once

#include <sys/socket.h>

#include <string>

#include "platform/local_socket.h"
#include "platform/unique_fd.h"
#include "platform/wire.h"

namespace qvx {

/// Answers the challenge in a start message with the account of the calling process, as a program does that
/// doesn't care for which connection it was made.
inline bool answer_any_challenge(const std::string& start) {
  WireReader reader(start);
  reader.skip(52);
  const auto number = reader.number<uint32_t>();
  const std::string place = secret_socket_path(reader.text_field(reader.left()));
  const UniqueFd socket(::socket(AF_UNIX, SOCK_STREAM, 0));
  return connect_to_itself(socket.get(), place) &&
         ::send(socket.get(), &number, sizeof number, MSG_NOSIGNAL) == sizeof number;
}

}  // namespace qvx
