#pragma once

#include <gtest/gtest.h>

#include <condition_variable>
#include <deque>
#include <mutex>
#include <string>
#include <vector>

#include "net/address.h"
#include "platform/random.h"
#include "platform/text.h"
#include "qvx/zelk.h"
#include "qvx/zelkha.h"
#include "zelk/ha/name_service.h"
#include "zelk/ha/own_interfaces.h"

namespace qvx::zelk::ha {

/// Takes the daemon's place in this process: every layer that starts gets an address of the loopback device,
/// see `loopback_interface`. Tests may run side by side: each is a cluster of its own.
struct Town {
  Town();
  Town(const Town&) = delete;
  ~Town() { make_name_service = real_; }

  std::string cluster = format("%08x", random_number<uint32_t>());
  uint32_t published = zelkretSuccess;  ///< what publishing a name ends with
  bool is_silent = false;               ///< no question is answered before the name service ends
  std::atomic<bool> is_lost = false;    ///< as soon as somebody asks
  std::atomic<int> deleted = 0;         ///< names

 private:
  const NameServiceMaker real_ = make_name_service;
};

/// As long as it lasts, bootstrap mode finds these interfaces in place of the machine's.
class PlayedInterfaces {
 public:
  explicit PlayedInterfaces(const InterfaceFinder& finder) {
    make_interface_finder = [finder](const Work&) { return finder; };
  }
  PlayedInterfaces(const PlayedInterfaces&) = delete;
  ~PlayedInterfaces() { make_interface_finder = real_; }

 private:
  const std::function<InterfaceFinder(const Work&)> real_ = make_interface_finder;
};

/// Of the loopback device, by the first letter of the host.
Interface loopback_interface(const std::string& host);

/// An event as a callback told it.
struct Told {
  uint32_t type = zelkhaRequestTypeUnknown, code = zelkretUnknown;
  uint64_t cookie = 0, accepted = 0;
  std::string data{}, sender{};
};

/// Whether it tells of `type`, with all else as expected.
bool is(const Told& told, uint32_t type, uint32_t code = zelkretSuccess, uint64_t cookie = 0);

/// The layer of another process, only that it is in this one. All have the name "ha".
class Party {
 public:
  explicit Party(const std::string& host);
  Party(const Party&) = delete;
  ~Party() { shut_down(); }

  void shut_down() {
    if (context == 0) return;
    EXPECT_EQ(zelkhaShutdownF(ZELK_HERE, std::exchange(context, 0), 0), 0u);
  }
  void set(const char* name, const char* value) const {
    EXPECT_EQ(zelkhaSetAttributeStringF(ZELK_HERE, context, context, name, value, 1000, 0), 0u) << name;
  }

  const std::string host;
  uint64_t context = 0, group = 0;
};

/// An endpoint, and what its callback was told.
class Caller {
 public:
  explicit Caller(const Party& party, const char* port = nullptr);
  Caller(const Party& party, uint64_t accepted);
  Caller(const Caller&) = delete;
  ~Caller();

  /// The next event. After a while it is one of unknown type.
  Told next();

  uint32_t connect(const Party& to, const char* port, uint64_t cookie = 1) const {
    return zelkhaConnectF(ZELK_HERE, party.context, handle, to.host.c_str(), port, "ha", cookie, 0);
  }
  uint32_t send(const std::string& data, uint64_t cookie = 1) const {
    return zelkhaSendF(ZELK_HERE, party.context, handle, nullptr, nullptr, nullptr, data.data(),
                       uint32_t(data.size()), cookie, 0);
  }
  uint32_t close(uint32_t flags = 0) const {
    return zelkhaEndpointCloseF(ZELK_HERE, party.context, handle, flags);
  }

  const Party& party;
  uint64_t handle = 0;

 private:
  static void take(uint64_t context, uint64_t cookie, const zelkhaCbInfo* info);

  std::mutex mutex_;
  std::condition_variable changed_;
  std::deque<Told> told_;
  bool has_ended_ = false;
};

}  // namespace qvx::zelk::ha
