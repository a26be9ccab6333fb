#include "css/daemon/inbox.h"

#include <limits>
#include <utility>

namespace qvx::css {

void Inbox::add(Reply message) {
  auto entry = room_.extract(room_.begin());
  entry.key() = {message.type(), ++count_};
  entry.mapped() = std::move(message);
  messages_.insert(std::move(entry));
}

std::optional<Reply> Inbox::take(uint16_t type) {
  const auto found = messages_.lower_bound({type, 0});
  return found != messages_.end() && found->first.type == type ? take(found) : std::nullopt;
}

std::optional<Reply> Inbox::take_any(std::optional<uint16_t> but) {
  constexpr uint64_t kLast = std::numeric_limits<uint64_t>::max();
  auto oldest = messages_.end();
  for (auto first = messages_.begin(); first != messages_.end();
       first = messages_.upper_bound({first->first.type, kLast})) {
    if (first->first.type == but) continue;
    if (oldest == messages_.end() || first->first.number < oldest->first.number) oldest = first;
  }
  return oldest != messages_.end() ? take(oldest) : std::nullopt;
}

std::optional<Reply> Inbox::take(Messages::iterator found) {
  std::optional<Reply> message = std::move(found->second);
  messages_.erase(found);
  return message;
}

}  // namespace qvx::css
