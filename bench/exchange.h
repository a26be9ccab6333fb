#pragma once

// What the benchmarks of the communication layers share: the plain baseline, and how loads are carried and
// compared.

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sched.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <memory>
#include <span>
#include <string>
#include <vector>

constexpr int kRounds = 15;

struct Load {
  const char* name;
  uint32_t size;
  int messages;
  bool is_echoed;
};

inline void check(bool is_good, const char* what) {
  if (is_good) return;
  std::fprintf(stderr, "%s failed\n", what);
  std::_Exit(1);
}

struct PlainEnd {
  void send(char* message, uint32_t size) const {
    for (ssize_t sent; size > 0; message += sent, size -= uint32_t(sent)) {
      check((sent = ::send(socket, message, size, MSG_NOSIGNAL)) > 0, "send");
    }
  }
  void receive(char* message, uint32_t size) const {
    for (ssize_t got; size > 0; message += got, size -= uint32_t(got)) {
      check((got = ::recv(socket, message, size, 0)) > 0, "recv");
    }
  }

  int socket;
};

/// Two ends of a plain connection over the same transport.
inline std::array<PlainEnd, 2> plain_ends(bool is_tcp) {
  int ends[2];
  if (!is_tcp) {
    check(::socketpair(AF_UNIX, SOCK_STREAM, 0, ends) == 0, "socketpair");
    const int room = 512 * 1024;  // as the layer has
    for (const int end : ends) ::setsockopt(end, SOL_SOCKET, SO_SNDBUF, &room, sizeof room);
    return {PlainEnd{ends[0]}, PlainEnd{ends[1]}};
  }
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  auto* const any = reinterpret_cast<sockaddr*>(&address);
  socklen_t size = sizeof address;
  const int listener = ::socket(AF_INET, SOCK_STREAM, 0);
  check(!::bind(listener, any, size) && !::listen(listener, 1) && !::getsockname(listener, any, &size),
        "listen");
  ends[0] = ::socket(AF_INET, SOCK_STREAM, 0);
  check(::connect(ends[0], any, size) == 0, "connect");
  ends[1] = ::accept(listener, nullptr, nullptr);
  ::close(listener);
  const int on = 1;
  for (const int end : ends) ::setsockopt(end, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
  return {PlainEnd{ends[0]}, PlainEnd{ends[1]}};
}

/// Carries a load once and returns how many messages passed per second. Both sides call it.
template <class End>
double carry(End& end, const Load& load, bool is_server) {
  static std::vector<char> message(1 << 20);
  char* const bytes = message.data();
  const auto start = std::chrono::steady_clock::now();
  for (int i = 0; i < load.messages; ++i) {
    if (!is_server) end.send(bytes, load.size);
    if (is_server || load.is_echoed) end.receive(bytes, load.size);
    if (is_server && load.is_echoed) end.send(bytes, load.size);
  }
  if (!load.is_echoed) {  // the end of the last message counts too
    if (is_server) end.send(bytes, 64);
    if (!is_server) end.receive(bytes, 64);
  }
  return load.messages / std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

inline double median(std::vector<double> values) {
  std::nth_element(values.begin(), values.begin() + kRounds / 2, values.end());
  return values[kRounds / 2];
}

/// Runs `body` in this process and in a forked one, the server, at the same time. It is told whether it is
/// the server's, and has a pipe for its address.
template <class Body>
void on_both_sides(const Body& body) {
  int pipe[2];
  check(::pipe(pipe) == 0, "pipe");
  std::fflush(stdout);
  const pid_t child = ::fork();
  body(child == 0, pipe);
  if (child == 0) std::_Exit(0);
  ::waitpid(child, nullptr, 0);
  for (const int end : pipe) ::close(end);
}

/// Carries all loads between this process and a forked one, by turns over what `make_plain` and what `make`
/// returns, and prints how they compare. Each makes the end of a connection, from whether it is the server's
/// and a pipe for its address.
template <class MakePlain, class Make>
void compare(const char* name, std::span<const Load> loads, const MakePlain& make_plain, const Make& make) {
  on_both_sides([&](bool is_server, const int(&pipe)[2]) {
    const auto plain = make_plain(is_server, pipe);
    const auto layer = make(is_server, pipe);
    for (const Load& load : loads) {
      std::vector<double> plain_rates, rates;
      for (int round = 0; round < kRounds; ++round) {
        plain_rates.push_back(carry(*plain, load, is_server));
        rates.push_back(carry(*layer, load, is_server));
      }
      if (is_server) continue;
      const double rate = median(rates), plain_rate = median(plain_rates);
      std::printf("%-14s %-18s %10.0f/s %10.0f/s  %3.0f %%\n", name, load.name, plain_rate, rate,
                  100 * rate / plain_rate);
    }
  });
}

/// The same beside plain sockets.
template <class Make>
void compare(const char* name, bool is_tcp, std::span<const Load> loads, const Make& make) {
  const auto plain = plain_ends(is_tcp);
  compare(
      name, loads, [&](bool is_server, const int(&)[2]) { return &plain[is_server]; }, make);
  for (const PlainEnd& end : plain) ::close(end.socket);
}

/// Puts both ends on one CPU, so that the figures tell the work that a message makes and not how fast threads
/// wake, and gives the library a state directory of its own.
template <class Body>
void run_on_one_cpu(const Body& body, const char* baseline = "plain loop") {
  std::string state = std::filesystem::temp_directory_path() / "bench-XXXXXX";
  check(::mkdtemp(state.data()) != nullptr, "mkdtemp");
  for (const char* const home : {"QVX_STATE_DIR", "QUARVEX_HOME"}) ::setenv(home, state.c_str(), 1);
  cpu_set_t one;
  CPU_ZERO(&one);
  CPU_SET(::sched_getcpu(), &one);
  check(::sched_setaffinity(0, sizeof one, &one) == 0, "sched_setaffinity");
  std::printf("%-33s %12s %12s  share\n", "", baseline, "layer");
  body();
  std::filesystem::remove_all(state);
}
