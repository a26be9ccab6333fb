#include "platform/host_lookup.h"

#include <cerrno>
#include <cstring>
#include <map>
#include <mutex>
#include <optional>
#include <utility>
#include <vector>

#include "platform/clock.h"
#include "platform/error.h"
#include "platform/fork.h"
#include "platform/immortal.h"
#include "platform/name_lookup.h"
#include "platform/thread.h"

namespace qvx {
namespace {

/// Long enough for those who asked.
constexpr auto kRemembered = std::chrono::seconds(1);

struct Answer {
  std::optional<in_addr> address;
  Deadline until;
};

/// What threads find out for others: one for each host, since none can be stopped while a name server is
/// silent. They outlast whoever asked.
struct Questions {
  std::mutex mutex;
  std::map<std::string, Answer> answers;
  std::map<std::string, std::vector<std::function<void()>>> open;  ///< who waits for which host
  uint32_t process = fork_depth();                                 ///< that asks them
};

Questions& questions() {
  static Immortal<Questions> questions;
  return *questions;
}

const bool is_held_over_forks = hold_over_forks([]() -> auto& { return questions().mutex; });

constinit thread_local WithoutNameServer* current = nullptr;

std::optional<in_addr> ask_name_server(const std::string& host) {
  const NameLookup lookup(host.c_str(), AF_INET);
  if (lookup.error) return std::nullopt;
  in_addr address;
  std::memcpy(&address, lookup.addresses.front().bytes.data(), sizeof address);
  return address;
}

/// Nothing when nobody has asked for the host lately.
std::optional<Answer> remembered(const std::string& host) {
  const std::lock_guard guard(questions().mutex);
  const auto known = questions().answers.find(host);
  if (known == questions().answers.end() || known->second.until.passed()) return std::nullopt;
  return known->second;
}

/// Who finds no answer, for want of memory, asks again.
void answer(const std::string& host) {
  std::map<std::string, Answer> found;
  try {
    found.emplace(host, Answer{ask_name_server(host), Deadline::after(kRemembered)});
  } catch (const std::bad_alloc&) {
  }
  std::vector<std::function<void()>> waiting;
  {
    const std::lock_guard guard(questions().mutex);
    auto& answers = questions().answers;
    std::erase_if(answers,
                  [&](const auto& known) { return known.first == host || known.second.until.passed(); });
    answers.merge(found);
    const auto asked = questions().open.find(host);
    waiting = std::move(asked->second);
    questions().open.erase(asked);
  }
  for (const auto& told : waiting) told();
}

}  // namespace

WithoutNameServer::WithoutNameServer() : outer_(std::exchange(current, this)) {}
WithoutNameServer::~WithoutNameServer() { current = outer_; }

in_addr look_up_host(const std::string& host) {
  std::optional<in_addr> address;
  if (current) {
    const auto answer = remembered(host);
    if (!answer) {
      current->unknown_host_ = host;
      return {};
    }
    address = answer->address;
  } else {
    address = ask_name_server(host);
  }
  if (!address) throw_system_error("host name", ENXIO);
  return *address;
}

void ask_for_host(const std::string& host, std::function<void()> told) {
  const std::lock_guard guard(questions().mutex);
  auto& open = questions().open;
  if (std::exchange(questions().process, fork_depth()) != fork_depth()) open.clear();
  auto& waiting = open[host];
  waiting.push_back(std::move(told));
  if (waiting.size() > 1) return;
  try {
    start_thread([host] { answer(host); }).detach();
  } catch (...) {
    open.erase(host);
    throw;
  }
}

}  // namespace qvx
