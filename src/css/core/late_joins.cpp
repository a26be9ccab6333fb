#include "css/core/late_joins.h"

#include "css/daemon/calls.h"
#include "css/daemon/language.h"
#include "platform/thread.h"

namespace qvx::css {
namespace {

void leave_when_joined(Connection& connection, Registration::Kind kind) {
  code_of_vital([&] {
    const Reply reply = connection.late_reply(kJoin);
    if (reply.status() != kDone) return;
    const uint32_t member = reply.u32(kJoinedMember);
    code_of_vital([&] { connection.call(exit_request(kind, member)); });
  });
}

}  // namespace

void LateJoins::await_answers(Deadline deadline) {
  std::unique_lock lock(mutex_);
  if (!changed_.wait_until(lock, deadline.time(), [&] { return open_ == 0; })) throw Failure(CLSSRET_NOMSG);
}

void LateJoins::add(std::unique_ptr<Connection> connection, Registration::Kind kind) noexcept {
  code_of([&] { start(connection, kind); });
}

void LateJoins::start(std::unique_ptr<Connection>& connection, Registration::Kind kind) {
  std::list<Join> added(1), answered;
  {
    const std::lock_guard lock(mutex_);
    added.front().thread = start_thread([this, kind, &connection = *connection] {
      leave_when_joined(connection, kind);
      const std::lock_guard lock(mutex_);
      --open_;
      changed_.notify_all();
    });
    if (open_ == 0) answered.swap(joins_);  // after what may fail: their threads must be joined
    added.front().connection = std::move(connection);
    joins_.splice(joins_.end(), added);
    ++open_;
  }
  for (Join& join : answered) join.thread.join();
}

void LateJoins::end() {
  for (Join& join : joins_) join.thread.join();
  joins_.clear();
}

}  // namespace qvx::css
