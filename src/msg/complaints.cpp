/*
 * Decides for each kind of line and each account whether a line may go out now or is only counted,
 * and later turns what was counted into one line with the number. All bookkeeping is done under
 * one mutex, but the writer is called without it. The earliest end of an interval is kept apart in
 * an atomic, so that a caller can see without the lock that nothing is due.
 */
#include "msg/complaints.h"

#include <algorithm>
#include <mutex>
#include <new>
#include <utility>

#include "diag/tracer.h"
#include "platform/account_lookup.h"
#include "platform/fork.h"
#include "platform/text.h"

namespace qvx {
namespace {

constinit std::mutex mutex;  // of all complaints
const bool is_held_over_forks = hold_over_forks([]() -> auto& { return mutex; });

/// With lines of their own in an interval; further ones share that of the unknown. One user may have
/// thousands.
constexpr size_t kMostAccounts = 32;

constexpr auto kMemoryPause = std::chrono::milliseconds(100);

}  // namespace

Complaints::Complaints(clsdcid* log, std::chrono::milliseconds interval)
    : Complaints([log](const std::string& line) { QVX_TRACE(log, 0, "%s", line.c_str()); }, interval) {}

bool Complaints::add(Who who, const std::string& text, Kind kind) {
  const bool is_first = may_write(who, text, kind, 1);
  if (is_first) write_(text);
  return is_first;
}

/// With the lock held. What a parent has counted it writes itself; who had his lines there has had them here.
Complaints::Kinds& Complaints::own_kinds() {
  // The exchange makes this happen once per process: in a child at depth 1 the first call gets 0
  // back and clears the counts, the next gets 1. `written` stays.
  if (std::exchange(counted_in_, fork_depth()) == fork_depth()) return kinds_;
  for (auto& [kind, accounts] : kinds_) {
    for (auto& [who, account] : accounts) account.count = 0;
  }
  return kinds_;
}

bool Complaints::may_write(Who& who, const std::string& text, Kind kind, uint32_t most) {
  const std::lock_guard guard(mutex);
  Accounts& accounts = own_kinds()[kind];
  // With 32 accounts in this kind a new one is turned into the unknown, which may itself become
  // the 33rd entry.
  if (accounts.size() >= kMostAccounts && !accounts.contains(who)) who = {};
  // An existing account keeps its deadline, so the interval runs from its first line and further
  // reasons don't prolong it.
  Account& account = accounts.try_emplace(who, Account{Deadline::after(interval_)}).first->second;
  due_ = std::min(due(), account.next_line);
  if (account.written < most) {
    ++account.written;
    return true;
  }
  account.text = text;
  ++account.count;
  return false;
}

void Complaints::write_counted(bool are_all_due) noexcept {
  while (auto due = take_due(are_all_due)) {
    try {
      write_repeated(due->who, due->text, due->count);
    } catch (const std::bad_alloc&) {
      // Stops altogether: with everything due, the loop would otherwise take the same account
      // again at once.
      return give_back(*due);
    }
  }
}

/// Needs no memory.
std::optional<Complaints::Counted> Complaints::take_due(bool are_all_due) {
  const std::lock_guard guard(mutex);
  Deadline next_due = Deadline::never();
  for (auto& [kind, accounts] : own_kinds()) {
    for (auto next = accounts.begin(); next != accounts.end();) {
      // Steps on before the entry may be erased, which would invalidate its iterator.
      const auto place = next++;
      auto& [who, account] = *place;
      if (!are_all_due && !account.next_line.passed()) {
        next_due = std::min(next_due, account.next_line);
      } else if (account.count == 0) {
        accounts.erase(place);
      } else {
        Counted due{kind, who, std::move(account.text), account.count};
        // The line about to be written is the first of a new interval, hence 1. With everything
        // due the next pass finds a count of 0 and erases the account, so the loop ends.
        account = {Deadline::after(interval_), 1};
        return due;
      }
    }
  }
  // Reached only when a whole pass found nothing to write, so `next_due` has seen all accounts
  // that remain.
  std::erase_if(kinds_, [](const auto& kind) { return kind.second.empty(); });
  due_ = next_due;
  return std::nullopt;
}

void Complaints::give_back(Counted& counted) {
  const std::lock_guard guard(mutex);
  due_ = Deadline::after(kMemoryPause);
  const auto accounts = kinds_.find(counted.kind);
  if (accounts == kinds_.end()) return;
  const auto account = accounts->second.find(counted.who);
  if (account == accounts->second.end()) return;
  account->second.next_line = due_;
  // More may have been counted while the lock was free: 7 given back and 2 new ones make 9, and
  // the newer text stays.
  account->second.count += counted.count;
  if (account->second.text.empty()) account->second.text = std::move(counted.text);
}

void Complaints::write_repeated(const Who& who, const std::string& text, uint32_t count) const {
  const std::string name = who.user       ? remembered_name(*who.user)
                           : who.stranger ? who.stranger.text()
                                          : "unknown";
  write_(format("%s [%s][%u]", text.c_str(), name.c_str(), count));
}

}  // namespace qvx
