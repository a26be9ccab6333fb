#pragma once

#include <atomic>
#include <map>
#include <thread>

#include "css/scripted_peer.h"

namespace qvx::css {

/// A daemon at the end of a real connection: it listens where this process's client looks for it, and answers
/// as a ScriptedPeer does from the start. Who asks for a lock gets it.
class SynchronizationDaemon {
 public:
  SynchronizationDaemon();
  SynchronizationDaemon(const SynchronizationDaemon&) = delete;
  ~SynchronizationDaemon();

  /// How many connections and logical endpoints there were.
  int endpoints() const { return endpoints_; }
  /// How many locks and groups the clients are in now.
  int members() const { return members_; }

 private:
  void serve();
  void answer(uint64_t endpoint, std::string message);

  uint64_t context_ = 0, listener_ = 0, all_ = 0;
  std::atomic<int> endpoints_ = 0, members_ = 0;
  std::atomic<bool> is_stopping_ = false;
  const std::map<uint16_t, ScriptedPeer::Answer> answers_ = ScriptedPeer::first_answers();
  std::thread thread_;
};

}  // namespace qvx::css
