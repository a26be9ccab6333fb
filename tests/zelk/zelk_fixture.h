#pragma once

#include <gtest/gtest.h>

#include <string>
#include <utility>

#include "platform/clock.h"
#include "qvx/zelk.h"
#include "qvx/zelk_attribute.h"
#include "support/waiter.h"
#include "zelk/engine/object.h"

namespace qvx::zelk {

/// The library, started for threads. At its end nothing may be left in the table of objects.
class Started {
 public:
  explicit Started(uint32_t flags = ZELK_THREADED) {
    EXPECT_EQ(zelkInitializeF(ZELK_HERE, nullptr, flags), 0u);
  }
  Started(const Started&) = delete;
  ~Started() {
    EXPECT_EQ(zelkShutdownF(ZELK_HERE, 0), 0u);
    EXPECT_EQ(ObjectTable::size(), 0u);
  }
};

/// What a caller holds: destroyed when it goes out of scope.
class Handle {
 public:
  Handle() = default;
  explicit Handle(uint64_t id) : id_(id) {}
  Handle(Handle&& other) noexcept : id_(std::exchange(other.id_, 0)) {}
  Handle& operator=(Handle&& other) noexcept {
    reset();
    id_ = std::exchange(other.id_, 0);
    return *this;
  }
  ~Handle() { reset(); }

  void reset() {
    if (id_) zelkDestroyF(ZELK_HERE, std::exchange(id_, 0), 0);
  }
  uint64_t* place() { return &id_; }
  operator uint64_t() const { return id_; }

 private:
  uint64_t id_ = 0;
};

inline Handle make_context(uint32_t flags = 0) {
  Handle made;
  EXPECT_EQ(zelkContextF(ZELK_HERE, made.place(), flags), 0u);
  return made;
}

inline Handle make_endpoint(uint64_t context, const char* name = nullptr, uint32_t flags = 0) {
  Handle made;
  EXPECT_EQ(zelkEndpointF(ZELK_HERE, context, made.place(), name, flags), 0u);
  return made;
}

inline Handle make_address(uint64_t context, const std::string& name) {
  Handle made;
  EXPECT_EQ(zelkAddressF(ZELK_HERE, context, made.place(), name.c_str(), 0), 0u);
  return made;
}

inline Handle make_listener(uint64_t context, const char* name, uint32_t flags = 0) {
  Handle made = make_endpoint(context, name, flags);
  EXPECT_EQ(zelkListenF(ZELK_HERE, made, 0), 0u);
  return made;
}

inline std::string text_of(uint64_t object, const char* attribute) {
  char text[1024] = "";
  EXPECT_EQ(zelkGetAttributeStringF(ZELK_HERE, object, attribute, text, sizeof text, nullptr, 0), 0u)
      << attribute;
  return text;
}

inline void set_number(uint64_t object, const char* attribute, uint32_t number) {
  EXPECT_EQ(zelkSetAttributeNativeF(ZELK_HERE, object, attribute, &number, sizeof number, 0), 0u)
      << attribute;
}

/// Waits in a context until it is posted, for something that never comes: so any thread may be the one that
/// serves the network.
class Bystander {
 public:
  explicit Bystander(uint64_t context)
      : endpoint_(make_endpoint(context, "tcp://127.0.0.1", ZELK_POSTABLE)), waiter_([this] {
          zelkreqinfo record;
          uint32_t count;
          EXPECT_EQ(zelkWaitF(ZELK_HERE, endpoint_, &record, 1, &count, ZELK_INFINITE, 0),
                    uint32_t(zelkretPosted));
        }) {}
  ~Bystander() { zelkPostF(ZELK_HERE, endpoint_, 0); }

 private:
  const Handle endpoint_;
  const Waiter waiter_;
};

/// Two connected endpoints, in one context unless the client gets another one.
struct Pair {
  explicit Pair(uint64_t context, const char* name = "tcp://127.0.0.1", uint32_t flags = 0,
                uint64_t clients_context = 0) {
    if (clients_context == 0) clients_context = context;
    const Handle listener = make_listener(context, name, flags);
    const Handle address = make_address(clients_context, text_of(listener, "name"));
    client = make_endpoint(clients_context, nullptr, flags);
    EXPECT_EQ(zelkConnectSyncF(ZELK_HERE, client, address, 0), 0u);
    EXPECT_EQ(zelkAcceptSyncF(ZELK_HERE, listener, server.place(), 0), 0u);
  }

  Handle client, server;
};

inline uint32_t send(uint64_t endpoint, const std::string& text) {
  return zelkSendSyncF(ZELK_HERE, endpoint, 0, text.data(), uint32_t(text.size()), nullptr, 0);
}

/// The next `size` bytes, or less when the connection ends.
inline std::string receive(uint64_t endpoint, size_t size) {
  std::string text(size, 0);
  size_t filled = 0;
  while (filled < size) {
    void* place = text.data() + filled;
    uint32_t received = 0;
    if (zelkRecvSyncF(ZELK_HERE, endpoint, &place, uint32_t(size - filled), &received, nullptr, 0, 0)) break;
    filled += received;
  }
  text.resize(filled);
  return text;
}

}  // namespace qvx::zelk
