#include "msg/complaints.h"

#include <algorithm>
#include <mutex>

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

}  // namespace

Complaints::Complaints(clsdcid* log, std::chrono::milliseconds interval)
    : Complaints([log](const std::string& line) { QVX_TRACE(log, 0, "%s", line.c_str()); }, interval) {}

bool Complaints::add(std::optional<uid_t> user, const std::string& text) {
  {
    const std::lock_guard guard(mutex);
    if (accounts_.size() >= kMostAccounts && !accounts_.contains(user)) user = std::nullopt;
    const auto [account, is_new] = accounts_.try_emplace(user, Account{Deadline::after(interval_)});
    if (!is_new) {
      account->second.text = text;
      ++account->second.count;
      return false;
    }
  }
  write(user, text, 1);
  return true;
}

void Complaints::write_due() {
  Accounts due;
  {
    const std::lock_guard guard(mutex);
    for (auto next = accounts_.begin(); next != accounts_.end();) {
      const auto account = next++;
      if (!account->second.next_line.passed()) continue;
      if (account->second.count > 0) {
        due.insert(*account);
        account->second = {Deadline::after(interval_)};
      } else {
        accounts_.erase(account);
      }
    }
  }
  for (const auto& [user, account] : due) write(user, account.text, account.count);
}

Deadline Complaints::due() const {
  const std::lock_guard guard(mutex);
  Deadline first = Deadline::never();
  for (const auto& [user, account] : accounts_) first = std::min(first, account.next_line);
  return first;
}

bool Complaints::are_counted() const {
  const std::lock_guard guard(mutex);
  return !accounts_.empty();
}

void Complaints::write(std::optional<uid_t> user, const std::string& text, uint32_t count) const {
  const std::string who = user ? remembered_name(*user) : "unknown";
  write_(format("%s [%s][%u]", text.c_str(), who.c_str(), count));
}

}  // namespace qvx
