#pragma once

#include <list>
#include <memory>
#include <string>

#include "msg/connect.h"
#include "msg/listener.h"
#include "msg/proof.h"
#include "platform/thread.h"

namespace qvx {

/// The thread of a listener that authenticates its new connections in the background. It waits for their
/// messages as everybody does and never for a single peer.
class Authenticator : public std::enable_shared_from_this<Authenticator> {
 public:
  explicit Authenticator(std::shared_ptr<Block> block) : block_(std::move(block)) {}

  void start();

  /// For a forked process, with the lock held. The proof that a thread of its parent worked on has failed.
  void begin_anew();

  /// The same, when its listener is used there.
  void resume();

  /// Ends the thread; connections that it still has fail, and their peers hear it. Called without the lock,
  /// also by the thread itself.
  void stop();

  /// Takes a connection over. Called with the lock held.
  void add(std::shared_ptr<Handle> handle, const Authentication& wanted);

 private:
  struct Job {
    bool is_due() const;

    std::shared_ptr<Handle> handle;
    std::string repository;
    Deadline deadline;
    std::unique_ptr<Proof> proof;
    bool is_started = false;
  };

  void run();
  void work(Lock& lock, Job& job);
  void finish(Job& job);
  void give_up_jobs();

  std::shared_ptr<Block> block_;
  std::list<Job> jobs_;
  Job* at_work_ = nullptr;  ///< without the lock
  bool is_stopping_ = false;
  OwnedThread thread_;
};

}  // namespace qvx
