// Status queries of the resource API beside a plain socket exchange of the same bytes. Both connect anew for
// each query. The argument is the number of resources in the reply.

#include <arpa/inet.h>
#include <benchmark/benchmark.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include <atomic>
#include <cstdlib>
#include <cstring>
#include <string>
#include <thread>

#include "platform/unique_fd.h"
#include "platform/wire.h"
#include "qvx/clsc_select.h"
#include "qvx/clsc_server.h"
#include "qvx/clsvorel_status.h"

namespace {

// Times a status query against a bare TCP exchange, with a reply built by the same function for
// both. StatusQuery starts a Daemon, which listens on a free loopback port, publishes it through
// the environment and answers from its own thread; the query then finds it there and parses the
// reply into a list. PlainExchange does the same with raw sockets and a thread that sends the
// bytes unparsed. Either way the server's thread must be woken and joined before what it uses goes
// away.
constexpr uint32_t kLongestRequest = 4096;

void write_text(qvx::WireWriter& writer, std::string_view text) {
  writer.number<uint32_t>(uint32_t(text.size())).bytes(text);
}

void write_attribute(qvx::WireWriter& writer, std::string_view key, std::string_view value) {
  write_text(writer, key);
  write_text(writer, "TextMessage");
  write_text(writer, value);
}

/// What a daemon answers: each resource with four attributes.
std::string reply_with(int64_t resources) {
  qvx::WireWriter writer;
  // The first and the last four zeros are placeholders for lengths that are known only once the
  // body is written.
  writer.zeros(4)
      .bytes("QZ")
      .zeros(42)
      .number<uint32_t>(0)
      .number<uint32_t>(9)
      .text_field("Container", 80)
      .zeros(4);
  const size_t header_size = writer.size();
  writer.number<uint32_t>(uint32_t(resources));
  write_text(writer, "REPLY");
  for (int64_t i = 0; i < resources; ++i) {
    const std::string name = "resource_" + std::to_string(i);
    write_text(writer, name);
    write_text(writer, "Container");
    writer.number<uint32_t>(4);
    write_text(writer, name);
    write_attribute(writer, "NAME", name);
    write_attribute(writer, "TYPE", "application");
    write_attribute(writer, "STATE", "ONLINE on node1");
    write_attribute(writer, "TARGET", "ONLINE");
  }
  // The whole message's size goes to the very start. The body's size goes into the header's last
  // four bytes, which begin at header_size - 4.
  writer.patch<uint32_t>(0, uint32_t(writer.size()));
  writer.patch<uint32_t>(header_size - 4, uint32_t(writer.size() - header_size));
  return writer.take();
}

/// Answers every request over the message layer.
class Daemon {
 public:
  explicit Daemon(int64_t resources) : reply_(reply_with(resources)) {
    clscinit(nullptr, nullptr, &context_, 1);
    clscugblmini(context_, &block_, 0);
    clsclisten(block_, "(ADDRESS=(PROTOCOL=tcp)(HOST=127.0.0.1)(PORT=0))", nullptr, &listener_, 0);
    char address[256] = "";
    clscgetaddr(listener_, address, sizeof address, 0);
    // Skips the five characters of "PORT="; atoi stops at the closing bracket. The listener lies
    // three above the base port, so port 40003 gives a base of 40000. This has to be set before
    // the first query.
    setenv("QVX_VOREL_BASEPORT", std::to_string(std::atoi(std::strstr(address, "PORT=") + 5) - 3).c_str(), 1);
    // Started last, when the listener and the reply are ready for serve() to use.
    thread_ = std::thread([this] { serve(); });
  }
  Daemon(const Daemon&) = delete;
  ~Daemon() {
    // The flag comes before the post: a thread woken first could still see false and block in the
    // select again. The context may end only after the join, since serve() works with it until
    // then.
    stopping_ = true;
    clscpost(block_);
    thread_.join();
    clscterm(context_);
  }

 private:
  void serve() {
    char user[256];
    std::string request(kLongestRequest, '\0');
    const auto anybody = [](void*, const char*) { return 1; };
    while (!stopping_) {
      clscselect(block_, nullptr, 0, 0, CLSC_SELECT_BLOCK);
      clsccon* connection = nullptr;
      const uint32_t flags = uint32_t(CLSC_ANSWER_KNOWN) | CLSC_CON_AUTHENTICATE;
      // Nonzero means that there is no connection to serve, as when the destructor's post ended
      // the select; the loop then looks at stopping_ again.
      if (clscanswer(listener_, nullptr, &connection, "bench", anybody, user, sizeof user, 15, flags))
        continue;
      clscreceive(connection, request.data(), kLongestRequest, 0, 0, CLSC_RECEIVE_BLOCK);
      clscsend(connection, reply_.data(), uint32_t(reply_.size()));
      // Waits on the connection once more, so that the daemon does not hang up the moment it has
      // sent its reply.
      clscreceive(connection, request.data(), kLongestRequest, 0, 0, CLSC_RECEIVE_BLOCK);
      clscdisc(connection);
    }
  }

  std::string reply_;
  std::atomic<bool> stopping_ = false;
  clscctx* context_ = nullptr;
  clscugblm* block_ = nullptr;
  clsccon* listener_ = nullptr;
  std::thread thread_;
};

void StatusQuery(benchmark::State& state) {
  // Comes before the library's context, so that the port is in the environment by then. It is
  // destroyed at the end of the function, which stops its thread.
  const Daemon daemon(state.range(0));
  clsvorel_ctx context = {};
  clsvorel_init(&context, 0, nullptr);
  for (auto _ : state) {
    clsvorel_reslist* results = nullptr;
    clsvorel_reslist_create(&context, &results);
    const uint32_t result = clsvorel_stat2(nullptr, CLSVOREL_RESOURCE, nullptr, nullptr, nullptr, 0, results);
    uint32_t count = 0;
    clsvorel_reslist_count(results, &count);
    // Destroyed before the check, so that a failed query leaves no list behind. The count shows
    // that the whole reply was understood: for an argument of 100 it must be 100.
    clsvorel_reslist_destroy(&results);
    if (result != CLSVOREL_OK || count != state.range(0)) return state.SkipWithError("the query failed");
  }
  state.SetItemsProcessed(state.iterations());
  clsvorel_term(&context);
}

void receive_all(int socket, std::string& buffer) {
  // MSG_WAITALL blocks until the buffer is full, so the buffer must have exactly the size of the
  // expected message. A peer that closes early makes the result short, and the program aborts.
  if (recv(socket, buffer.data(), buffer.size(), MSG_WAITALL) != ssize_t(buffer.size())) std::abort();
}

void PlainExchange(benchmark::State& state) {
  std::string reply = reply_with(state.range(0));
  const std::string request(400, 'r');  // as long as that of the query
  const qvx::UniqueFd listener(socket(AF_INET, SOCK_STREAM, 0));
  sockaddr_in address = {};
  socklen_t size = sizeof address;
  address.sin_family = AF_INET;
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  if (bind(listener.get(), reinterpret_cast<sockaddr*>(&address), size) || listen(listener.get(), 5))
    std::abort();
  // The bind left the port at zero, so the kernel chose one; this puts it into address, which the
  // client connects to below.
  getsockname(listener.get(), reinterpret_cast<sockaddr*>(&address), &size);
  std::thread daemon([&] {
    std::string received(request.size(), '\0');
    for (;;) {
      const qvx::UniqueFd connection(accept(listener.get(), nullptr, nullptr));
      // accept fails once the listener is shut down, and that ends the thread.
      if (!connection) return;
      receive_all(connection.get(), received);
      send(connection.get(), reply.data(), reply.size(), MSG_NOSIGNAL);
    }
  });
  std::string received(reply.size(), '\0');
  for (auto _ : state) {
    const qvx::UniqueFd connection(socket(AF_INET, SOCK_STREAM, 0));
    if (connect(connection.get(), reinterpret_cast<sockaddr*>(&address), size)) std::abort();
    send(connection.get(), request.data(), request.size(), MSG_NOSIGNAL);
    receive_all(connection.get(), received);
  }
  state.SetItemsProcessed(state.iterations());
  // Must come before the join: the thread would otherwise wait in accept for ever.
  shutdown(listener.get(), SHUT_RDWR);
  daemon.join();
}

// Much of the work is done in the server's thread, which the CPU time of the benchmark's own
// thread leaves out; wall time covers both.
BENCHMARK(PlainExchange)->Arg(1)->Arg(100)->Arg(10'000)->UseRealTime();
BENCHMARK(StatusQuery)->Arg(1)->Arg(100)->Arg(10'000)->UseRealTime();

}  // namespace

BENCHMARK_MAIN();
