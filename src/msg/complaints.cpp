#include "msg/complaints.h"

#include <utility>
#include <vector>

#include "diag/tracer.h"
#include "platform/account_lookup.h"
#include "platform/text.h"

namespace qvx {
namespace {

/// With lines of their own in an interval; further ones share that of the unknown. One user may have
/// thousands.
constexpr size_t kMostAccounts = 32;

}  // namespace

Complaints::Complaints(clsdcid* log, std::chrono::milliseconds interval)
    : Complaints([log](const std::string& line) { QVX_TRACE(log, 0, "%s", line.c_str()); }, interval) {}

bool Complaints::add(std::optional<uid_t> user, const std::string& text) {
  std::string line;
  {
    const std::lock_guard guard(mutex_);
    if (accounts_.size() >= kMostAccounts && !accounts_.contains(user)) user = std::nullopt;
    const auto [account, is_new] = accounts_.try_emplace(user);
    account->second.text = text;
    ++account->second.count;
    if (!is_new) return false;
    line = next_line(*account);
  }
  write_(line);
  return true;
}

void Complaints::write_due() {
  std::vector<std::string> lines;
  {
    const std::lock_guard guard(mutex_);
    for (auto next = accounts_.begin(); next != accounts_.end();) {
      const auto account = next++;
      if (!account->second.next_line.passed()) continue;
      if (account->second.count > 0) {
        lines.push_back(next_line(*account));
      } else {
        accounts_.erase(account);
      }
    }
  }
  for (const std::string& line : lines) write_(line);
}

bool Complaints::are_counted() const {
  const std::lock_guard guard(mutex_);
  return !accounts_.empty();
}

std::string Complaints::next_line(Accounts::value_type& account) const {
  auto& [user, state] = account;
  const std::string who = user ? remembered_name(*user) : "unknown";
  state.next_line = Deadline::after(interval_);
  return format("%s [%s][%u]", state.text.c_str(), who.c_str(), std::exchange(state.count, 0));
}

}  // namespace qvx
