#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace qvx {

/// Messages as they are written, one behind the other: each ends with a line end and may hold others. What is
/// written or lost is counted in messages. The bytes belong to somebody else, who lets them be changed
/// meanwhile.
class Messages {
 public:
  Messages(std::span<char> text, std::span<const uint32_t> lengths) : text_(text), lengths_(lengths) {}

  bool empty() const { return lengths_.empty(); }
  size_t count() const { return lengths_.size(); }
  std::string_view text() const { return {text_.data(), text_.size()}; }
  std::span<const uint32_t> lengths() const { return lengths_; }

  std::span<char> front() const { return text_.first(lengths_.front()); }
  Messages without_first(size_t count) const {
    size_t length = 0;
    for (const uint32_t one : lengths_.first(count)) length += one;
    return {text_.subspan(length), lengths_.subspan(count)};
  }

  /// The first ones that fit into `bytes`, at least one.
  Messages first_within(size_t bytes) const {
    if (text_.size() <= bytes) return *this;
    size_t count = 1, length = lengths_.front();
    while (length + lengths_[count] <= bytes) length += lengths_[count++];
    return {text_.first(length), lengths_.first(count)};
  }

 private:
  std::span<char> text_;
  std::span<const uint32_t> lengths_;
};

/// A message that stands alone.
class Message {
 public:
  explicit Message(std::span<char> text) : text_(text), length_(uint32_t(text.size())) {}
  operator Messages() const { return {text_, {&length_, 1}}; }

 private:
  std::span<char> text_;
  uint32_t length_;
};

/// Messages that wait to be written.
class MessageList {
 public:
  size_t count() const { return lengths_.size(); }

  /// Throws std::bad_alloc, and is unchanged then.
  void add(std::string_view message) {
    if (lengths_.size() == lengths_.capacity()) lengths_.reserve(2 * lengths_.size() + 64);
    text_.append(message);
    lengths_.push_back(uint32_t(message.size()));
  }
  void clear() {
    text_.clear();
    lengths_.clear();
  }
  void swap(MessageList& other) {
    text_.swap(other.text_);
    lengths_.swap(other.lengths_);
  }
  Messages all() { return {text_, lengths_}; }

 private:
  std::string text_;
  std::vector<uint32_t> lengths_;
};

}  // namespace qvx
