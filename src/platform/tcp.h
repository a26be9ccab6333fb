#pragma once

#include <netinet/tcp.h>

#include <chrono>

#ifndef TCP_RTO_MAX_MS
#define TCP_RTO_MAX_MS 44  // since Linux 6.15
#endif

namespace qvx {

/// How long the kernel hears nothing of a peer before it takes its host for gone. Only tests change that.
struct TcpPatience {
  /// A connection that rests is asked for a sign of life after the first, and then after each of the others.
  std::chrono::seconds rest{60}, pause{10};
  int signs = 6;
};
inline constinit TcpPatience tcp_patience;

/// Prepares a TCP socket that will connect, or listen: those that a listener accepts have its options. Small
/// messages go out at once, and who waits for a host that is gone hears of it.
void prepare_tcp(int socket);

/// How a connect has gone: 0 or errno. Where nobody listens, the kernel may give a client just the port that
/// it calls, and so connects it with itself: then the port is given back, and the answer is ECONNREFUSED.
int outcome_of_connect(int socket);

}  // namespace qvx
