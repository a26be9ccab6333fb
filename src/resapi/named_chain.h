#pragma once

#include <cstdint>
#include <memory>
#include <string_view>
#include <unordered_map>
#include <utility>

namespace qvx::resapi {

/// Owns items in the order in which they were added and finds them by name. An item stays at its address and
/// carries the links: members `name`, `next` and `previous`.
template <class Item>
class NamedChain {
 public:
  NamedChain() = default;
  NamedChain(const NamedChain&) = delete;
  ~NamedChain() {
    while (first_) delete std::exchange(first_, first_->next);
  }

  Item* first() const { return first_; }
  Item* last() const { return last_; }
  uint32_t count() const { return count_; }

  /// The first item of that name, or null.
  Item* find(std::string_view name) const {
    if (index_) {
      const auto found = index_->find(name);
      return found == index_->end() ? nullptr : found->second;
    }
    return find_from(first_, name);
  }

  /// Takes the item, unless it throws.
  void append(std::unique_ptr<Item>&& item) {
    if (!index_ && count_ == kLongestUnindexed) make_index();
    if (index_) add_to(*index_, item.get());
    item->previous = last_;
    (last_ ? last_->next : first_) = item.get();
    last_ = item.release();
    ++count_;
  }

  void remove(Item* item) {
    if (index_ && find(item->name) == item) {
      auto entry = index_->extract(item->name);
      if (Item* const same = repeats_names_ ? find_from(item->next, item->name) : nullptr) {
        entry.key() = same->name;
        entry.mapped() = same;
        index_->insert(std::move(entry));
      }
    }
    (item->previous ? item->previous->next : first_) = item->next;
    (item->next ? item->next->previous : last_) = item->previous;
    --count_;
    delete item;
  }

 private:
  using Index = std::unordered_map<std::string_view, Item*>;

  static constexpr uint32_t kLongestUnindexed = 16;  // walking a short chain costs less than an index

  static Item* find_from(Item* item, std::string_view name) {
    while (item && item->name != name) item = item->next;
    return item;
  }

  void make_index() {
    auto index = std::make_unique<Index>();
    for (Item* item = first_; item; item = item->next) add_to(*index, item);
    index_ = std::move(index);
  }

  void add_to(Index& index, Item* item) {
    if (!index.try_emplace(item->name, item).second) repeats_names_ = true;
  }

  Item* first_ = nullptr;
  Item* last_ = nullptr;
  uint32_t count_ = 0;
  std::unique_ptr<Index> index_;  // the first item of each name
  bool repeats_names_ = false;
};

}  // namespace qvx::resapi
