#pragma once

#include <cstdlib>
#include <string>

#include "msg/command_messages.h"
#include "msg/message_layer.h"
#include "platform/environment.h"
#include "qvx/clsdm.h"

namespace qvx {

/// Gives the command server of CLSDM_TEST a free port: it stays free for a while after its listener has gone.
inline void choose_command_port() {
  std::string address;
  clscdisc(LayerUser(1).listen("tcp", address));
  const int port = std::atoi(address.c_str() + address.find("PORT=") + 5);
  const int base = port - command_daemon(CLSDM_TEST)->port_offset;
  set_env("QVX_VOREL_BASEPORT", std::to_string(base).c_str());
}

}  // namespace qvx
