#include "stand_in_daemon.h"

#include <algorithm>
#include <cstring>
#include <stdexcept>

#include "platform/environment.h"
#include "qvx/clsc_server.h"
#include "support/short_of_memory.h"

namespace qvx::resapi_test {
namespace {

void check(uint32_t code, const char* what) {
  if (code != CLSC_DONE) throw std::runtime_error(std::string(what) + " answered " + std::to_string(code));
}

int port_of(const std::string& address) { return std::stoi(address.substr(address.find("PORT=") + 5)); }

class Parser {
 public:
  explicit Parser(const std::string& bytes) : bytes_(bytes) {}

  uint32_t number() {
    uint32_t value = 0;
    std::memcpy(&value, bytes_.substr(at_, 4).c_str(), 4);
    at_ += 4;
    return value;
  }
  std::string text() {
    const uint32_t size = number();
    at_ += size;
    return bytes_.substr(at_ - size, size);
  }

  void container(std::vector<std::string>& out) {
    const uint32_t count = number();
    out.push_back(text());
    for (uint32_t i = 0; i < count; ++i) {
      const std::string key = text();
      if (text() == "Container") {
        out.push_back(key + "=container");
        container(out);
      } else {
        out.push_back(key + "=" + text());
      }
    }
  }

 private:
  const std::string& bytes_;
  size_t at_ = 140;
};

}  // namespace

std::vector<std::string> contents_of_message(const std::string& bytes) {
  std::vector<std::string> contents;
  Parser(bytes).container(contents);
  for (std::string& line : contents) {
    std::ranges::replace(line, '\1', '|');
    std::ranges::replace(line, '\2', '~');
  }
  return contents;
}

StandInDaemon::StandInDaemon(std::vector<std::string> script, End end, std::chrono::seconds busy)
    : script_(std::move(script)), end_(end), busy_(busy) {
  check(clscinit(nullptr, nullptr, &context_, 1), "clscinit");
  check(clscugblmini(context_, &block_, 0), "clscugblmini");
  check(clsclisten(block_, "(ADDRESS=(PROTOCOL=tcp)(HOST=127.0.0.1)(PORT=0))", nullptr, &listener_, 0),
        "clsclisten");
  char address[256] = "";
  check(clscgetaddr(listener_, address, sizeof address, 0), "clscgetaddr");
  set_env("QVX_VOREL_BASEPORT", std::to_string(port_of(address) - 3).c_str());
  thread_ = std::thread([this] { serve(); });
}

StandInDaemon::~StandInDaemon() {
  {
    const std::lock_guard lock(mutex_);
    stopping_ = true;
  }
  clscpost(block_);
  thread_.join();
  clscterm(context_);
}

void StandInDaemon::answer_with(std::vector<std::string> script) {
  const std::lock_guard lock(mutex_);
  script_ = std::move(script);
}

bool StandInDaemon::has_request() {
  const std::lock_guard lock(mutex_);
  return !requests_.empty();
}

std::string StandInDaemon::take_request() {
  std::unique_lock lock(mutex_);
  request_came_.wait(lock, [&] { return !requests_.empty(); });
  std::string request = std::move(requests_.front());
  requests_.pop_front();
  return request;
}

void StandInDaemon::serve() {
  const EnoughMemory always;
  std::this_thread::sleep_for(busy_);
  for (;;) {
    clscselect(block_, nullptr, 0, 0, CLSC_SELECT_BLOCK);
    {
      const std::lock_guard lock(mutex_);
      if (stopping_) return;
    }
    clsccon* connection = nullptr;
    char user[256] = "";
    const auto anybody = [](void*, const char*) { return 1; };
    const uint32_t code = clscanswer(listener_, nullptr, &connection, "stand-in", anybody, user, sizeof user,
                                     15, uint32_t(CLSC_ANSWER_KNOWN) | CLSC_CON_AUTHENTICATE);
    if (code != CLSC_DONE) continue;
    if (end_ != End::before_request) serve_connection(connection);
    clscdisc(connection);
  }
}

void StandInDaemon::serve_connection(clsccon* connection) {
  const auto answer = [&](std::vector<std::string> script) {
    for (std::string& message : script) clscsend(connection, message.data(), uint32_t(message.size()));
  };
  if (end_ == End::refusal) return answer(script_);
  std::string buffer(1 << 20, '\0');
  if (clscreceive(connection, buffer.data(), uint32_t(buffer.size()), 0, 0, CLSC_RECEIVE_BLOCK) != CLSC_DONE)
    return;
  std::vector<std::string> script;
  {
    const std::lock_guard lock(mutex_);
    uint32_t length = 0;
    std::memcpy(&length, buffer.data(), sizeof length);
    requests_.push_back(buffer.substr(0, length));
    request_came_.notify_one();
    script = script_;
  }
  answer(std::move(script));
  if (end_ == End::wait_for_client) {
    clscreceive(connection, buffer.data(), uint32_t(buffer.size()), 0, 0, CLSC_RECEIVE_BLOCK);
  }
}

}  // namespace qvx::resapi_test
