#include <algorithm>

#include "platform/error.h"
#include "platform/short_name.h"
#include "platform/stream.h"
#include "zelk/transport/rows.h"

// "ipc" and "npipe": local sockets. A listener has the name to itself, else a stranger could share a daemon's
// clients.

namespace qvx::zelk {
namespace {

constexpr size_t kMostName = 254;

template <const char* prefix>
class LocalLine final : public Line {
 public:
  LocalLine() = default;
  LocalLine(Stream stream, std::string name) : stream_(std::move(stream)), name_(std::move(name)) {}

  int fd() const override { return stream_.fd(); }

  /// Only notes the name: a client may be bound to the very name that it connects to.
  void bind(const OsAddress& address) override { name_ = address.name; }
  void listen() override {
    if (is_open()) throw_system_error("listen", EINVAL);
    stream_ = Stream::listen(Endpoint::local(prefix + name_));
  }

  int connect(const OsAddress& address) override {
    if (is_open()) return EISCONN;
    if (!name_.empty() && name_ != address.name) return EPROTOTYPE;
    bool is_pending = false;
    try {
      stream_ = Stream::connect(Endpoint::local(prefix + address.name), Deadline::after({}), is_pending);
    } catch (const std::system_error& failure) {
      return without_server(failure.code().value());
    }
    name_ = address.name;
    return is_pending ? EINPROGRESS : 0;
  }
  int finish_connect() override {
    bool is_pending = false;
    const int error = stream_.finish_connect(is_pending);
    return is_pending ? EINPROGRESS : without_server(error);
  }
  bool is_in_line() const override { return stream_.is_in_line(); }

  std::unique_ptr<Line> accept() override {
    auto accepted = stream_.accept();
    return accepted ? std::make_unique<LocalLine>(std::move(*accepted), name_) : nullptr;
  }

  void take_over() override { stream_.take_over(); }

  Moved send(Pieces pieces, const OsAddress*) override {
    const auto moved = stream_.send(pieces);
    return {moved.bytes, moved.error};
  }
  Moved receive(Pieces pieces) override {
    const auto moved = stream_.receive(pieces);
    return {moved.bytes, moved.error};
  }
  void shut_down(const Guest& guest) override { stream_.shut_down(guest); }

  // Both ends have the name that was listened on.
  OsAddress local_address() const override { return {{}, name_}; }
  OsAddress peer_address() const override { return {{}, name_}; }
  OsAddress sender() const override { return {}; }

  uint32_t option(const char* name) const override { throw_system_error(name, ENOPROTOOPT); }
  void set_option(const char* name, uint32_t) override { throw_system_error(name, ENOPROTOOPT); }

 private:
  /// A name that nobody has is refused like one that its server has left behind.
  static int without_server(int error) { return error == ENOENT ? ECONNREFUSED : error; }

  /// As a listener or as a connection, which it stays.
  bool is_open() const { return stream_.fd() >= 0; }

  Stream stream_;
  std::string name_;
};

constexpr char kIpcPrefix[] = "qvx_zelk_", kNamedPipePrefix[] = "npipe_";

OsAddress resolve(const std::string& text) {
  std::string name = text;
  std::ranges::replace_if(
      name, [](char c) { return c == ':' || c == '/' || c == '\\'; }, '_');
  OsAddress address;
  address.name = short_name(name, kMostName);
  return address;
}

std::string address_text(const OsAddress& address) { return address.name; }

}  // namespace

const Transport kIpc = {"ipc",
                        6,
                        Transport::kConnections,
                        {},
                        []() -> std::unique_ptr<Line> { return std::make_unique<LocalLine<kIpcPrefix>>(); },
                        resolve,
                        address_text};
const Transport kNamedPipe = {
    "npipe",
    3,
    Transport::kConnections,
    {},
    []() -> std::unique_ptr<Line> { return std::make_unique<LocalLine<kNamedPipePrefix>>(); },
    resolve,
    address_text};

}  // namespace qvx::zelk
