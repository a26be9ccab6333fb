#pragma once

#include <functional>
#include <list>
#include <string_view>

#include "zelk/ha/daemon_record.h"
#include "zelk/ha/name_service.h"

namespace qvx::zelk::ha {

/// What this process asks its daemon, and what the daemon says, without a connection or a thread.
class DaemonDialogue {
 public:
  struct Question {
    DaemonRecord record;
    std::function<void(const DaemonRecord& reply)> answer;  ///< called once; its status says how it went
  };
  using Questions = std::list<Question>;

  /// Answers all of them with a code.
  static void answer_all(Questions& questions, uint32_t code);

  DaemonDialogue(const Work& work, NameService::User& user) : work_(work), user_(user) {}

  /// The daemon knows this process and takes questions.
  bool is_established() const { return is_established_; }

  /// For a record of its own.
  uint64_t new_cookie() { return ++last_cookie_; }

  /// Has the first question wait for its answer. What is returned must be sent.
  const DaemonRecord& ask(Questions& questions);

  /// Answers all of them with success, as bootstrap mode does. For any thread.
  void answer_here(Questions& questions) const;

  /// The same with what the daemon was asked before bootstrap mode began, since it is lost now.
  void answer_asked_here() { answer_here(asked_); }

  /// Of the question with this cookie, if it still waits.
  void could_not_send(uint64_t cookie, uint32_t code);

  /// Takes what the daemon has sent. What is no sound record, or answers nothing, changes nothing.
  void received(std::string_view message);

  /// The daemon is lost.
  void give_up() { answer_all(asked_, zelkretDaemonLost); }

 private:
  void take(const DaemonRecord& record);
  void establish(const DaemonRecord& record);
  void update_interface(const DaemonRecord& record);
  void invalidate(const DaemonRecord& record);
  void check(const DaemonRecord& record, const char* refusal) const;
  std::string text(std::string text, const DaemonRecord& record) const;
  Questions::iterator find(uint64_t cookie);
  static void answer(Questions& questions, Questions::iterator question, const DaemonRecord& reply);

  const Work& work_;
  NameService::User& user_;
  bool is_established_ = false;
  Questions asked_;
  uint64_t last_cookie_ = 0;
};

}  // namespace qvx::zelk::ha
