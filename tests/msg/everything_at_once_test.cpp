/*
 * Lets eight threads connect, answer, send, receive, select, mute and give up handles at two ends
 * for a second, and then ends both blocks. There are no expectations on statuses: the test passes
 * if nothing crashes and each thread can be joined. The handles of an End are shared by its
 * threads, so a call may well get one that another thread has just given up, or null.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <functional>
#include <list>
#include <mutex>
#include <optional>
#include <random>
#include <string>
#include <thread>
#include <tuple>
#include <vector>

#include "msg/message_layer.h"
#include "qvx/clsc_select.h"
#include "qvx/clsc_send.h"

namespace qvx {
namespace {

/// Handles that several threads use, and give up while others use them.
class Handles {
 public:
  void add(clsccon* handle) {
    const std::lock_guard lock(mutex_);
    // A connect or answer that failed leaves null, which is dropped here, so callers pass on
    // whatever they got.
    if (handle) handles_.push_back(handle);
  }

  clsccon* any(uint32_t number) {
    const std::lock_guard lock(mutex_);
    // With 3 handles the number 7 picks the one at index 1. Without handles the layer gets the
    // null.
    return handles_.empty() ? nullptr : handles_[number % handles_.size()];
  }

  clsccon* take(uint32_t number) {
    // any() locks the mutex itself, and a std::mutex can't be locked twice by one thread, so the
    // lock comes after it. Two threads can therefore take the same handle; the second erase then
    // finds nothing.
    clsccon* const handle = any(number);
    const std::lock_guard lock(mutex_);
    std::erase(handles_, handle);
    return handle;
  }

  bool has_many() {
    const std::lock_guard lock(mutex_);
    // Only connect() heeds this. Handles from answer() and clscconnectshr are added beyond it.
    return handles_.size() > 20;
  }

 private:
  std::mutex mutex_;
  std::vector<clsccon*> handles_;
};

/// One end: threads that do whatever the layer can, in any order. It shows crashes, waits without end and,
/// with the sanitizers, more.
class End {
 public:
  End(const LayerUser& user, uint32_t flags) : block_(user.block()), flags_(flags) {}

  void connect(const std::string& address) {
    clsccon* made = nullptr;
    if (!handles_.has_many())
      clscconnect(block_, address.c_str(), nullptr, &made, nullptr, nullptr, nullptr, 0, 0, flags_);
    handles_.add(made);
    // One short wait, so that the thread comes back to its loop soon, whether or not the other end
    // has answered.
    if (flags_ & CLSC_CON_ASYNC_CONNECT) clscwaitconnectcompl(made, 1, 0);
  }

  void answer(clsccon* listener) {
    clsccon* made = nullptr;
    // This blocks until a client comes or the block is ended, which is why the test ends the
    // blocks before it joins.
    clscanswer(listener, nullptr, &made, nullptr, nullptr, nullptr, 0, 0, CLSC_ANSWER_BLOCK);
    handles_.add(made);
  }

  void do_something(std::mt19937& random) {
    clsccon* const handle = handles_.any(uint32_t(random()));
    clsccon* made = nullptr;
    // Of the twelve numbers two send, two receive, and 10 and 11 fall to the select.
    switch (random() % 12) {
      case 0:
        clscconnectshr(handle, nullptr, &made, 0);
        return handles_.add(made);
      case 1:
        clscdisc(handles_.take(uint32_t(random())));
        return;
      case 2:
        clscconquiesce(handle, 1);
        return;
      case 3:
        clscmute(handle, 1);
        clscpost(block_);
        clscmute(handle, 0);
        return;
      case 4:
        clscpostcon(handle);
        return;
      case 5:
        // One in ten of these draws, so about one step in 120.
        if (random() % 10 == 0) clscconquiesce(handle, 0);
        return;
      case 6:
      case 7:
        // About one message in fifty has 2,000,000 bytes, which is just the size of the buffer in
        // receive().
        return send(handle, random() % 50 ? 5000 : 2'000'000);
      case 8:
      case 9:
        receive(handle, random() % 3);
        return;
      default:
        clscselect(block_, take_event, uint32_t(random() % 3), 0, 0);
    }
  }

 private:
  void send(clsccon* handle, uint32_t size) {
    std::string* bytes;
    {
      const std::lock_guard lock(mutex_);
      // A list never moves its elements, so the pointer stays good after the lock is released,
      // while other threads add theirs.
      bytes = &sent_.emplace_back(message(size));
    }
    clscsendrqh* request = nullptr;
    // The request that comes back here is ignored. collect() asks the handle for finished ones,
    // whoever started them.
    clscsendx(handle, bytes->data(), size, flags_ & CLSC_CON_ASYNC_SEND ? &request : nullptr, 0, 0);
    collect(handle);
  }

  static void collect(clsccon* handle) {
    clscsendrqh* request = nullptr;
    while (clscsendcompl(handle, &request, 0) == 0 && request) clscsendrqhdest(request, 0);
  }

  static uint32_t receive(clsccon* handle, uint32_t limit) {
    // One buffer for each thread, so that receives at the same time don't write over each other.
    thread_local std::string bytes(2'000'000, '\0');
    return clscreceive(handle, bytes.data(), uint32_t(bytes.size()), limit, 0, 0);
  }

  static void take_event(clsccon* handle, uint32_t event, clscugblm*, void*) {
    if (event == CLSC_EVENT_SENT) collect(handle);
    // The handle stays in handles_, so later steps go on using one that was given up.
    if (event == CLSC_EVENT_MESSAGE && receive(handle, 0) == CLSC_DISCONNECTED) clscdisc(handle);
  }

  clscugblm* const block_;
  const uint32_t flags_;
  Handles handles_;
  std::mutex mutex_;
  std::list<std::string> sent_;  ///< requests keep their messages to the end
};

class EverythingAtOnce : public testing::TestWithParam<std::tuple<uint32_t, uint32_t>> {};

TEST_P(EverythingAtOnce, HoldsTogether) {
  const auto [mode, flags] = GetParam();
  // Declared before the users and so destroyed after them: the messages in sent_ outlive both
  // users, whose requests may still point to them.
  std::optional<End> ends[2];
  LayerUser server(mode), client(mode);
  ends[0].emplace(server, 0);
  ends[1].emplace(client, flags);
  std::string address;
  clsccon* const listener = server.listen("IPC", address);
  std::atomic<bool> is_over{false};
  std::vector<std::thread> threads;
  const auto repeat = [&](const std::function<void(std::mt19937&)>& step) {
    // The step is copied because the function passed to repeat is gone when the statement ends,
    // while the thread runs on. The seeds are 0 to 7, so each thread draws the same numbers in
    // every run.
    threads.emplace_back([&, step, seed = threads.size()] {
      std::mt19937 random{uint32_t(seed)};
      while (!is_over) step(random);
    });
  };
  repeat([&](std::mt19937&) { ends[0]->answer(listener); });
  repeat([&](std::mt19937&) { ends[1]->connect(address); });
  for (int i = 0; i < 6; ++i) repeat([&, i](std::mt19937& random) { ends[i % 2]->do_something(random); });
  std::this_thread::sleep_for(std::chrono::seconds(1));
  // Set before the blocks are ended, so that a thread whose wait is broken off leaves its loop and
  // doesn't start another.
  is_over = true;
  // Ends whatever still waits.
  server.end_block();
  client.end_block();
  for (auto& thread : threads) thread.join();
}

INSTANTIATE_TEST_SUITE_P(Modes, EverythingAtOnce,
                         testing::Combine(testing::Values(1u, 2u),
                                          testing::Values(0u, CLSC_CON_ASYNC_SEND, CLSC_CON_ASYNC_CONNECT)));

}  // namespace
}  // namespace qvx
