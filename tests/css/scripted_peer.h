#pragma once

#include <condition_variable>
#include <cstdint>
#include <cstring>
#include <deque>
#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "css/daemon/link.h"
#include "qvx/clsss.h"

namespace qvx::css {

/// A message as its layout says, number by number at its offset. Written without the library's own means.
class Bytes {
 public:
  /// What the client sends: header and zeros.
  static Bytes request(uint16_t type, size_t size) { return Bytes(type, size, 1); }
  /// What a daemon of version 11.2 sends.
  static Bytes reply(uint16_t type, size_t size, int32_t status = 0) { return Bytes(type, size, status); }

  Bytes& u16(size_t at, uint16_t value) { return put(at, &value, sizeof value); }
  Bytes& u32(size_t at, uint32_t value) { return put(at, &value, sizeof value); }
  Bytes& text(size_t at, std::string_view value) { return put(at, value.data(), value.size()); }

  operator std::string() const { return bytes_; }

 private:
  Bytes(uint16_t type, size_t size, int32_t status) : bytes_(size, '\0') {
    u32(0, uint32_t(size)).u16(4, type).text(8, "\x0b\x02\x01\x04").u32(52, uint32_t(status));
  }
  Bytes& put(size_t at, const void* value, size_t size) {
    std::memcpy(&bytes_.at(at + size - 1) - size + 1, value, size);
    return *this;
  }

  std::string bytes_;
};

/// Plays the synchronization-services daemon for all contexts that are made while it exists. It keeps what it
/// is sent and answers from a table. Meanwhile nobody sleeps, but time passes as if they did.
class ScriptedPeer {
 public:
  struct Sent {
    size_t link;  ///< 0 is the process's own, then one for each registration
    uint16_t type;
    std::string bytes;
  };
  /// The messages that come back on the same link, if any.
  using Answer = std::function<std::vector<std::string>(const Sent&)>;

  /// To introductions, the question for the cluster's name ("cluster"), joins and exits.
  static std::map<uint16_t, Answer> first_answers();

  ScriptedPeer();
  ScriptedPeer(const ScriptedPeer&) = delete;
  ~ScriptedPeer();

  void answer(uint16_t type, Answer answer);
  void answer(uint16_t type, std::string reply) {
    answer(type, [=](const Sent&) { return std::vector{reply}; });
  }

  /// Says something unasked.
  void say(size_t link, std::string message);
  void hang_up(size_t link);
  /// Whether there is a daemon to connect to.
  void set_running(bool running);

  /// All that was sent with a type, in order.
  std::vector<std::string> sent(uint16_t type) const;
  std::vector<uint16_t> types() const;  ///< of everything that was sent
  size_t links() const;                 ///< how many there ever were
  size_t routes() const;                ///< how often the way to the daemon was made
  std::vector<uint32_t> slept() const;  ///< milliseconds

 private:
  class ScriptedLink;
  class ScriptedRoute;
  struct Queue {
    const ScriptedRoute* route;
    std::deque<std::string> messages;
    bool is_woken = false, is_lost = false;
  };

  const Surroundings real_;
  mutable std::mutex mutex_;
  std::condition_variable changed_;
  std::map<uint16_t, Answer> answers_;
  std::vector<Sent> sent_;
  std::vector<Queue> queues_;
  size_t routes_ = 0;
  std::vector<uint32_t> slept_;
  bool is_running_ = true;
};

/// A context for tests. What it hands out is to be freed with free().
class TestContext {
 public:
  explicit TestContext(uint32_t flags = CLSSS_CONNECT);
  TestContext(const TestContext&) = delete;
  ~TestContext() { end(); }

  void end();
  operator clsssctx*() const { return context_; }

 private:
  clsssctx* context_ = nullptr;
};

/// All that the client has logged.
std::string logged();

}  // namespace qvx::css
