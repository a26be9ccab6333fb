#include "diag/serving.h"

#include <semaphore.h>

#include <algorithm>
#include <atomic>
#include <exception>
#include <list>
#include <memory>
#include <mutex>
#include <string>
#include <thread>

#include "diag/patient_lock.h"
#include "diag/service.h"
#include "diag/standard_streams.h"
#include "platform/thread.h"
#include "platform/thread_id.h"

namespace qvx {
namespace {

using std::chrono::milliseconds;

/// How many inner messages this thread is just giving to functions. If one of these waits for all, it doesn't
/// wait for its own.
constinit thread_local size_t giving = 0;

/// With the state of the thread in which it was said.
struct InnerMessage {
  void give() {
    const Meanwhile is_giving(giving, giving + 1);
    if (service && speaker != std::this_thread::get_id()) service->adopt_thread();
    const ThreadRoleScope scope(role);
    const Meanwhile is_serving(serving_outputs, serving), is_refusing(refusing_outputs, refusing);
    if (give_each(function, Message(text), output) == 0) write_standard_error(text);
  }
  bool waits() const { return giver == std::thread::id(); }  ///< nobody gives it yet

  clsdlinefn function;
  uint32_t output;
  std::string text;
  uint32_t serving = serving_outputs, refusing = refusing_outputs;
  ThreadRole role = thread_role;
  Service* service = Service::made();
  std::thread::id speaker = std::this_thread::get_id();
  Deadline patience = Deadline::never();  ///< with the speaker
  std::thread::id giver{};
};

/// Those of all threads, until they are given out.
class InnerMessages {
 public:
  InnerMessages() { ::sem_init(&wake_, 0, 0); }

  void add(clsdlinefn function, uint32_t output, std::span<const char> text) {
    const std::lock_guard lock(mutex_);
    // For the message before this one the thread wakes by itself.
    const bool is_expected =
        !messages_.empty() && messages_.back().waits() && !messages_.back().patience.is_never();
    messages_.push_back({function, output, {text.begin(), text.end()}});
    ++count_;
    if (!has_thread_) start();
    // A program with one thread of its own may rely on it that its functions are called one at a time.
    if (count_threads() > 1u + has_thread_) messages_.back().patience = Deadline::after(milliseconds(100));
    if (!is_expected) ::sem_post(&wake_);
  }

  void give_own() {
    if (count_ == 0 || giving > 0) return;  // who gives goes on with them
    std::unique_lock lock(mutex_);
    give(lock, [self = std::this_thread::get_id()](const InnerMessage& one) { return one.speaker == self; });
  }

  void wait(const Deadline& deadline) {
    if (count_ == giving) return;
    ++waiting_;
    ::sem_post(&wake_);
    while (count_ > giving && !deadline.passed()) std::this_thread::sleep_for(milliseconds(1));
    --waiting_;
  }

  /// A function that has one may be waiting for a lock, so that goes to standard error, too.
  void give_up() {
    if (count_ == giving) return;
    const auto lock = lock_until(mutex_, Deadline::after(milliseconds(100)));
    if (!lock) return;  // a signal has interrupted this thread while it held it
    for (const InnerMessage& one : messages_) {
      if (one.giver == std::this_thread::get_id()) continue;
      write_standard_error({one.text.data(), one.text.size() - 1});  // the function may have the line end
      write_standard_error("\n");
    }
  }

 private:
  void start() try {
    start_thread([this] { run(); }).detach();
    has_thread_ = true;
  } catch (const std::exception&) {  // they wait for the speaker
  }

  void run() {
    const auto is_late = [this, self = std::this_thread::get_id()](const InnerMessage& one) {
      return waiting_ > 0 || one.speaker == self || one.patience.passed();
    };
    std::unique_lock lock(mutex_);
    while (true) {
      give(lock, is_late);
      const auto next = std::ranges::find_if(messages_, &InnerMessage::waits);
      const bool is_timed = next != messages_.end() && !next->patience.is_never();
      const timespec until = monotonic_after(is_timed ? uint32_t(next->patience.poll_timeout()) : 0);
      lock.unlock();
      if (is_timed) {
        ::sem_clockwait(&wake_, CLOCK_MONOTONIC, &until);
      } else {
        ::sem_wait(&wake_);
      }
      lock.lock();
    }
  }

  /// Gives those that wait and `are_wanted`, without the lock.
  template <class Wanted>
  void give(std::unique_lock<std::mutex>& lock, const Wanted& are_wanted) {
    const auto is_next = [&](const InnerMessage& one) { return one.waits() && are_wanted(one); };
    while (true) {
      const auto next = std::ranges::find_if(messages_, is_next);
      if (next == messages_.end()) return;
      next->giver = std::this_thread::get_id();
      const Given given{*this, lock, next};
      lock.unlock();
      next->give();
    }
  }

  /// Takes the message out, also when its function throws.
  struct Given {
    ~Given() {
      lock.lock();
      all.messages_.erase(message);
      --all.count_;
    }

    InnerMessages& all;
    std::unique_lock<std::mutex>& lock;
    const std::list<InnerMessage>::iterator message;
  };

  std::mutex mutex_;
  std::list<InnerMessage> messages_;
  std::atomic<size_t> count_{0};  ///< of them, for those who can't take the lock
  std::atomic<int> waiting_{0};   ///< threads
  sem_t wake_;                    ///< for the thread that gives them out
  bool has_thread_ = false;
};

std::atomic<InnerMessages*> inner_messages{nullptr};  // never destroyed

InnerMessages& all_inner_messages() {
  InnerMessages* all = inner_messages;
  if (all) return *all;
  auto made = std::make_unique<InnerMessages>();
  return inner_messages.compare_exchange_strong(all, made.get()) ? *made.release() : *all;
}

}  // namespace

void give_inner_messages() {
  if (InnerMessages* const all = inner_messages) all->give_own();
}

void wait_for_inner_messages(const Deadline& deadline) {
  if (InnerMessages* const all = inner_messages) all->wait(deadline);
}

void give_up_inner_messages(const Deadline& deadline) {
  wait_for_inner_messages(deadline);
  if (InnerMessages* const all = inner_messages) all->give_up();
}

void forget_inner_messages() {
  inner_messages = nullptr;
  is_in_function = false;
  giving = 0;
}

size_t give_each(clsdlinefn function, Messages messages, uint32_t output) {
  size_t taken = 0;
  for (; !messages.empty(); messages = messages.without_first(1), ++taken) {
    const std::span<char> message = messages.front();
    if (is_in_function) {
      all_inner_messages().add(function, output, message);
      continue;
    }
    std::replace(message.begin(), message.end(), '\0', ' ');
    message.back() = '\0';
    int32_t result = 0;
    serve(output, [&] { result = function("%s\n", message.data()); });
    message.back() = '\n';
    if (result < 0) break;
  }
  return taken;
}

}  // namespace qvx
