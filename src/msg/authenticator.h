#pragma once

#include <list>
#include <memory>
#include <string>

#include "msg/listener.h"
#include "msg/proof.h"
#include "platform/thread.h"

namespace qvx {

/// The thread of a listener that authenticates its new connections in the background. It waits for their
/// messages as everybody does and never for a single peer.
class Authenticator : public std::enable_shared_from_this<Authenticator> {
 public:
  Authenticator(std::shared_ptr<Block> block, std::weak_ptr<Listener> listener)
      : block_(std::move(block)), listener_(std::move(listener)) {}

  void start();

  /// For a forked process, with the lock held. The proof that a thread of its parent worked on has failed.
  void begin_anew();

  /// The same, when its listener is used there.
  void resume();

  /// Ends the thread; connections that it still has fail. Called without the lock, also by the thread itself.
  void stop();

  /// Takes a connection over. Called with the lock held.
  void add(std::shared_ptr<Handle> handle, const char* repository, clscauthfn authorise, uint32_t user_size,
           Deadline deadline);

 private:
  struct Job {
    bool is_due() const;

    std::shared_ptr<Handle> handle;
    Listener::Queue report;  ///< what the listener gets at the end: that needs no memory then
    std::string repository;
    bool has_repository;
    Deadline deadline;
    std::unique_ptr<Proof> proof;
    bool is_started = false;
  };

  void run();
  void work(Lock& lock, Job& job);
  void finish(Job& job);

  std::shared_ptr<Block> block_;
  std::weak_ptr<Listener> listener_;
  std::list<Job> jobs_;
  Job* at_work_ = nullptr;  ///< without the lock
  bool is_stopping_ = false;
  OwnedThread thread_;
};

}  // namespace qvx
