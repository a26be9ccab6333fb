#include "msg/complaints.h"

#include "diag/tracer.h"
#include "platform/account_lookup.h"

namespace qvx {

void Complaints::add(std::optional<uid_t> user, const std::string& text) {
  const auto known = accounts_.find(user);
  if (known != accounts_.end()) {
    known->second.text = text;
    ++known->second.count;
    return;
  }
  Account account{user ? remembered_name(*user) : "unknown", text, 1, Deadline::never()};
  write(accounts_.emplace(user, std::move(account)).first->second);
}

void Complaints::write_due() {
  for (auto next = accounts_.begin(); next != accounts_.end();) {
    const auto account = next++;
    if (!account->second.next_line.passed()) continue;
    if (account->second.count > 0) {
      write(account->second);
    } else {
      accounts_.erase(account);
    }
  }
}

void Complaints::write(Account& account) {
  QVX_TRACE(log_, 0, "%s [%s][%u]", account.text.c_str(), account.name.c_str(), account.count);
  account.count = 0;
  account.next_line = Deadline::after(interval_);
}

}  // namespace qvx
