#include "platform/account_lookup.h"

#include <sys/auxv.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <list>
#include <map>
#include <mutex>
#include <new>
#include <system_error>
#include <utility>

#include "platform/accounts.h"
#include "platform/fork.h"
#include "platform/immortal.h"
#include "platform/thread.h"
#include "platform/trust.h"

namespace qvx {

struct AccountQuestion {
  Account account;
  const AccountLookup::Wanted wanted;
  const std::function<void()> told;
  std::atomic<bool> has_ended{false};
  std::atomic<bool> is_settled{false};  ///< and who asked has heard of it
  const uint32_t process = fork_depth();
};

namespace {

/// So many accounts may keep threads waiting; further ones stand in line.
constexpr size_t kMostThreads = 32;

constexpr size_t kMostNames = 1000;

/// Whom nobody else's silence may hold up: root, and the account that the process belongs to. One for which
/// it only acts, or has acted, is not named by two of the other ids.
bool is_own(uid_t number) {
  uid_t real, effective, saved;
  ::getresuid(&real, &effective, &saved);
  const uid_t others[] = {real, saved, uid_t(::getauxval(AT_EUID))};  // the last one is that of the start
  return number == 0 || (number == effective && std::count(std::begin(others), std::end(others), number) > 1);
}

/// The questions of all servers of the process. A thread that waits in vain for an answer can't be stopped:
/// it has nothing but its question, and outlasts even the server that asked.
class Desk {
 public:
  static Desk& only() {
    static Immortal<Desk> desk;
    return *desk;
  }

  void ask(const std::shared_ptr<AccountQuestion>& question);

  void remember(const Account& account);
  std::string name_of(uid_t number);  ///< empty when it isn't remembered

  std::mutex mutex;  ///< held over forks

 private:
  struct Entry {
    uid_t number;
    std::weak_ptr<AccountQuestion> question;  ///< its server may have given it up
  };
  using Entries = std::list<Entry>;

  void work(Entries::iterator entry);
  Entries::iterator next();
  bool may_start(uid_t number) const;

  Entries running_, waiting_;
  uint32_t fork_depth_ = 0;
  std::map<uid_t, std::string> names_;
};

const bool is_held_over_forks = hold_over_forks([]() -> auto& { return Desk::only().mutex; });

void answer(AccountQuestion& question) noexcept {
  Account& account = question.account;
  try {
    if (question.wanted == AccountLookup::Wanted::trust) {
      account.is_trusted = is_trusted_account(account.number);
    } else {
      account = look_up_account(account.number);
      if (!account.name.empty()) Desk::only().remember(account);
    }
    account.is_privileged = is_own(account.number) || (question.wanted == AccountLookup::Wanted::privilege &&
                                                       is_administrator(account.number));
  } catch (const std::bad_alloc&) {
    account.error = ENOMEM;
  } catch (const std::system_error& failure) {
    account.error = failure.code().value();
  }
  question.has_ended = true;
  question.told();
  question.is_settled = true;
}

/// Whether an account may have a thread: one, and not when too many others have theirs.
bool Desk::may_start(uid_t number) const {
  return (running_.size() < kMostThreads || is_own(number)) &&
         std::none_of(running_.begin(), running_.end(),
                      [&](const Entry& entry) { return entry.number == number; });
}

/// The next question for a thread that is free. Forgets those that were given up.
Desk::Entries::iterator Desk::next() {
  waiting_.remove_if([](const Entry& entry) { return entry.question.expired(); });
  return std::find_if(waiting_.begin(), waiting_.end(),
                      [&](const Entry& entry) { return may_start(entry.number); });
}

void Desk::ask(const std::shared_ptr<AccountQuestion>& question) {
  const uid_t number = question->account.number;
  Entries entry{{number, question}};
  const std::lock_guard lock(mutex);
  if (std::exchange(fork_depth_, fork_depth()) != fork_depth()) {  // the threads are its parent's
    running_.clear();
    waiting_.clear();
  }
  if (!may_start(number)) {
    next();  // or those that were given up would pile up
    return waiting_.splice(waiting_.end(), entry);
  }
  running_.splice(running_.begin(), entry);
  try {
    start_thread([this, mine = running_.begin()] { work(mine); }).detach();
  } catch (...) {
    running_.pop_front();
    throw;
  }
}

void Desk::work(Entries::iterator entry) {
  for (;;) {
    if (const auto question = entry->question.lock()) answer(*question);
    const std::lock_guard lock(mutex);
    running_.erase(entry);
    entry = next();
    if (entry == waiting_.end()) return;
    running_.splice(running_.end(), waiting_, entry);
  }
}

void Desk::remember(const Account& account) {
  const std::lock_guard lock(mutex);
  if (names_.size() >= kMostNames)
    std::erase_if(names_, [](const auto& known) { return !is_own(known.first); });
  names_.insert_or_assign(account.number, account.name);
}

std::string Desk::name_of(uid_t number) {
  const std::lock_guard lock(mutex);
  const auto known = names_.find(number);
  return known == names_.end() ? "" : known->second;
}

}  // namespace

Account look_up_account(uid_t number) {
  Account account{number};
  std::string name = user_name(number);
  // A number, or the name of somebody else, would stand for the wrong account.
  if (user_id(name) == number) account.name = std::move(name);
  return account;
}

std::string remembered_name(uid_t number) {
  const std::string name = Desk::only().name_of(number);
  return name.empty() ? std::to_string(number) : name;
}

AccountLookup::AccountLookup(uid_t number, Wanted wanted, std::function<void()> told)
    : question_(new AccountQuestion{{number}, wanted, std::move(told)}) {
  if (is_own(number)) {
    question_->account.name = Desk::only().name_of(number);
    question_->account.is_privileged = question_->account.is_trusted = true;
    question_->has_ended = question_->is_settled =
        wanted == Wanted::trust || !question_->account.name.empty();
  }
  if (question_->has_ended) return;
  try {
    Desk::only().ask(question_);
  } catch (const std::system_error& failure) {  // there is no thread
    question_->account.error = failure.code().value();
    question_->has_ended = question_->is_settled = true;
  }
}

/// The parent's thread may have been writing its answer, so that question is left alone: the thread's share
/// in it is never given back.
void AccountLookup::begin_anew() {
  if (question_->is_settled || question_->process == fork_depth()) return;
  std::shared_ptr<AccountQuestion> anew(
      new AccountQuestion{{question_->account.number}, question_->wanted, question_->told});
  Desk::only().ask(anew);
  question_ = std::move(anew);
}

bool AccountLookup::has_ended() const { return question_->has_ended; }

const Account& AccountLookup::account() const { return question_->account; }

}  // namespace qvx
