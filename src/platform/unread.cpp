#include "platform/unread.h"

#include <algorithm>
#include <cstdint>
#include <functional>
#include <iterator>
#include <string>

namespace qvx {
namespace {

constexpr size_t kShared = 512 << 20;  ///< by all strangers, and as much by all others

/// Hundreds of a daemon's own clients may each have a burst unread when they ask something.
constexpr size_t kLeastOfTrusted = 8 << 20;

std::atomic<int> trusted;          ///< connections on which more than a little waits
std::atomic<int> strangers[4096];  ///< the same, by the hashes of their names: two may count as one
std::atomic<int> present;          ///< how many of these aren't 0

}  // namespace

void Unread::count_for(const Stranger& sender) {
  sender_ = sender ? &strangers[std::hash<std::string>()(sender.text()) % std::size(strangers)] : &trusted;
}

void Unread::add(size_t bytes) noexcept {
  const size_t before = bytes_.fetch_add(bytes, std::memory_order_relaxed);
  if (!sender_ || before > kLittle || before + bytes <= kLittle) return;
  if ((*sender_)++ == 0 && sender_ != &trusted) ++present;
}

void Unread::remove(size_t bytes) noexcept {
  const size_t before = bytes_.fetch_sub(bytes, std::memory_order_relaxed);
  if (!sender_ || before <= kLittle || before - bytes > kLittle) return;
  if (--*sender_ == 0 && sender_ != &trusted) --present;
}

size_t Unread::share() const noexcept {
  if (!sender_) return SIZE_MAX;
  // Another thread may have added bytes and not counted yet.
  const auto connections = size_t(std::max(sender_->load(), 1));
  if (sender_ == &trusted) return std::max(kLeastOfTrusted, kShared / connections);
  return std::max(kLittle, kShared / size_t(std::max(present.load(), 1)) / connections);
}

}  // namespace qvx
