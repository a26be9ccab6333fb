/*
 * Replaces the client's way to the daemon with queues in memory. While a ScriptedPeer exists, the
 * global surroundings make ScriptedRoutes, whose links record what is sent, look up an answer by
 * message type and queue the replies for wait(). One mutex guards the peer's shared state, and one
 * condition variable wakes the waiting links. The peer's own work runs under EnoughMemory in many
 * places, so that tests with failing allocations hit the client and not the script. Contexts must
 * end before the peer does, because links and routes refer to it.
 */
#include "css/scripted_peer.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <numeric>
#include <sstream>
#include <utility>

#include "css/core/context.h"
#include "platform/state_dir.h"
#include "qvx/zelk_codes.h"
#include "support/short_of_memory.h"

namespace qvx::css {
namespace {

// The hooks in the surroundings capture nothing and find their peer here, so only one peer can be
// in use at a time.
ScriptedPeer* current = nullptr;

// Copies the message into malloc() memory, because the Reply gets std::free to release it with.
Reply make_reply(const std::string& message) {
  void* const memory = std::malloc(message.size());
  std::memcpy(memory, message.data(), message.size());
  return Reply(memory, message.size(), std::free);
}

}  // namespace

class ScriptedPeer::ScriptedLink final : public Link {
 public:
  ScriptedLink(ScriptedPeer& peer, size_t number) : peer_(peer), number_(number) {}

  void send(std::string message) override {
    const EnoughMemory enough;
    Sent sent{number_, 0, std::move(message)};
    // The type is the 16-bit number at offset 4, where Bytes puts it, so a message needs at least
    // 6 bytes.
    std::memcpy(&sent.type, sent.bytes.data() + 4, sizeof sent.type);
    Answer answer;
    {
      const std::lock_guard lock(peer_.mutex_);
      if (queue().is_lost) throw Failure(CLSSRET_COMM);
      // Recorded before the answer is looked up, so messages that get no answer are also found by
      // sent(). On a lost link nothing is recorded.
      peer_.sent_.push_back(sent);
      if (const auto found = peer_.answers_.find(sent.type); found != peer_.answers_.end())
        answer = found->second;
    }
    // The answer runs on a copy and without the mutex: it may start threads that send through this
    // peer, and say() locks the mutex itself. A type that isn't in the table leaves the copy empty
    // and gets silence.
    if (!answer) return;
    for (std::string& reply : answer(sent)) peer_.say(number_, std::move(reply));
  }

  std::optional<Reply> wait(Deadline deadline) override {
    const EnoughMemory enough;
    std::unique_lock lock(peer_.mutex_);
    peer_.changed_.wait_until(lock, deadline.time(), [&] {
      return queue().is_woken || queue().is_lost || !queue().messages.empty();
    });
    // The order matters. A wake-up comes first and is used up, so it ends one wait and leaves
    // queued messages for the next. Messages come before the loss, so what was said before a
    // hang-up is still delivered. A timeout returns nothing, just like a wake-up.
    if (std::exchange(queue().is_woken, false)) return std::nullopt;
    if (!queue().messages.empty()) {
      const std::string message = std::move(queue().messages.front());
      queue().messages.pop_front();
      return make_reply(message);
    }
    if (queue().is_lost) throw LinkFailure(CLSSRET_COMM, zelkreqtypeDisconnect, zelkretConnectionLost);
    return std::nullopt;
  }

  void wake() override {
    {
      const std::lock_guard lock(peer_.mutex_);
      // The flag stays set until a wait takes it, so a wake-up that comes before the wait isn't
      // lost.
      queue().is_woken = true;
    }
    peer_.changed_.notify_all();
  }

 private:
  // To be called with the mutex held. It looks the queue up anew each time, as a reference would
  // dangle once another connection makes the vector grow.
  Queue& queue() const { return peer_.queues_[number_]; }

  ScriptedPeer& peer_;
  const size_t number_;
};

class ScriptedPeer::ScriptedRoute final : public Route {
 public:
  explicit ScriptedRoute(ScriptedPeer& peer) : peer_(peer) {}

  std::unique_ptr<Link> connect(const std::string&) override { return connect_further(); }
  std::unique_ptr<Link> connect_further() override {
    const EnoughMemory enough;
    const std::lock_guard lock(peer_.mutex_);
    if (!peer_.is_running_ || is_cut_) throw Failure(CLSSRET_COMM);
    peer_.queues_.push_back({.route = this, .messages = {}});
    // Queues are never removed, so the index stays valid and counts the links of all routes
    // together.
    return std::make_unique<ScriptedLink>(peer_, peer_.queues_.size() - 1);
  }
  void trace(uint16_t) override {}
  void leave_to_parent() noexcept override {}
  void cut() override {
    {
      const std::lock_guard lock(peer_.mutex_);
      is_cut_ = true;
      // Only links made by this route are lost, and those already lost stay so. The route pointer
      // is only compared, never followed.
      for (Queue& queue : peer_.queues_) queue.is_lost |= queue.route == this;
    }
    peer_.changed_.notify_all();
  }

 private:
  ScriptedPeer& peer_;
  bool is_cut_ = false;
};

std::map<uint16_t, ScriptedPeer::Answer> ScriptedPeer::first_answers() {
  const auto always = [](std::string reply) { return [=](const Sent&) { return std::vector{reply}; }; };
  const auto let_in = [](const Sent& join) {  // as member 4 of 2, with master 3 and incarnation 5
    // The four bytes at offset 56 are copied from the request. They tell what kind is joined, so
    // this one answer serves groups and locks alike.
    Bytes reply = Bytes::reply(6, 540).u32(60, 4).u32(64, 5).u32(68, 2).u32(72, 3);
    return std::vector<std::string>{reply.text(56, std::string_view(join.bytes).substr(56, 4))};
  };
  return {{3, always(Bytes::reply(15, 80).u32(60, 1).u32(72, 1))},  // node 1, mode 1
          {30, always(Bytes::reply(30, 88).u16(74, 80).u16(76, 8).text(80, "cluster"))},
          {6, let_in},
          {7, always(Bytes::reply(7, 56))}};
}

ScriptedPeer::ScriptedPeer() : real_(surroundings), answers_(first_answers()) {
  // Set before the hooks are installed, as they follow this pointer.
  current = this;
  surroundings.make_route = [](bool) -> std::unique_ptr<Route> {
    const std::lock_guard lock(current->mutex_);
    ++current->routes_;
    return std::make_unique<ScriptedRoute>(*current);
  };
  surroundings.sleep = [](uint32_t milliseconds) {
    const EnoughMemory enough;
    const std::lock_guard lock(current->mutex_);
    current->slept_.push_back(milliseconds);
  };
  surroundings.tick = [] {
    const std::lock_guard lock(current->mutex_);
    // Time is the sum of all pauses so far: after sleeps of 100 and 200 the tick is 300. Without
    // sleeping it stands still.
    return std::accumulate(current->slept_.begin(), current->slept_.end(), 0u);
  };
}

ScriptedPeer::~ScriptedPeer() {
  // The hooks go before the pointer they use. This also undoes what a test has changed in the
  // surroundings since, such as the patience.
  surroundings = real_;
  current = nullptr;
}

void ScriptedPeer::answer(uint16_t type, Answer answer) {
  const std::lock_guard lock(mutex_);
  answers_[type] = std::move(answer);
}

void ScriptedPeer::say(size_t link, std::string message) {
  {
    const std::lock_guard lock(mutex_);
    // A link that was never made throws std::out_of_range.
    queues_.at(link).messages.push_back(std::move(message));
  }
  changed_.notify_all();
}

void ScriptedPeer::hang_up(size_t link) {
  {
    const std::lock_guard lock(mutex_);
    queues_.at(link).is_lost = true;
  }
  changed_.notify_all();
}

void ScriptedPeer::set_running(bool running) {
  const std::lock_guard lock(mutex_);
  // This affects new connections only; links that exist go on working.
  is_running_ = running;
}

std::vector<std::string> ScriptedPeer::sent(uint16_t type) const {
  const std::lock_guard lock(mutex_);
  std::vector<std::string> messages;
  for (const Sent& sent : sent_) {
    if (sent.type == type) messages.push_back(sent.bytes);
  }
  return messages;
}

std::vector<uint16_t> ScriptedPeer::types() const {
  const std::lock_guard lock(mutex_);
  std::vector<uint16_t> types;
  for (const Sent& sent : sent_) types.push_back(sent.type);
  return types;
}

size_t ScriptedPeer::links() const {
  const std::lock_guard lock(mutex_);
  return queues_.size();
}

size_t ScriptedPeer::routes() const {
  const std::lock_guard lock(mutex_);
  return routes_;
}

std::vector<uint32_t> ScriptedPeer::slept() const {
  const std::lock_guard lock(mutex_);
  return slept_;
}

TestContext::TestContext(uint32_t flags) {
  slosError error{};
  const uint16_t version[] = {2, 1};
  const clsssinitrec record = own_record();
  EXPECT_EQ(clsssinit(&error, &context_, version, &record, flags), 0u);
}

void TestContext::end() {
  slosError error{};
  // The pointer is cleared before the call's result is checked, so the destructor may call end()
  // again after a test has done so.
  EXPECT_EQ(clsssterm(&error, std::exchange(context_, nullptr)), 0u);  // null is fine, too
}

std::string logged() {
  std::ostringstream text;
  // Files come in no particular order, so only the order within one file can be relied on.
  for (const auto& entry : std::filesystem::recursive_directory_iterator(state_dir() + "/log")) {
    if (entry.path().extension() == ".log") text << std::ifstream(entry.path()).rdbuf();
  }
  return text.str();
}

}  // namespace qvx::css
