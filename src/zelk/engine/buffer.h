#pragma once

#include <cstdint>
#include <memory>

#include "zelk/engine/object.h"

namespace qvx::zelk {

/// Received bytes. They become an object with a handle only when a caller gets them.
class Buffer {
 public:
  Buffer() = default;
  explicit Buffer(uint32_t size);

  char* data() const { return head_ ? reinterpret_cast<char*>(head_.get() + 1) : nullptr; }
  uint32_t size() const { return head_ ? head_->size : 0; }
  explicit operator bool() const { return bool(head_); }

  /// Hands the bytes to a caller, who gives them back by their address. Returns it.
  static void* give_out(const Work& work, Buffer& buffer, uint32_t used,
                        const std::shared_ptr<Context>& context, const Site& site);

 private:
  friend class BufferObject;

  /// What stands before the bytes. Its size and the places of its fields are fixed.
  struct Head {
    uint64_t handle;
    uint32_t size, used;
  };
  static_assert(sizeof(Head) == 16);
  struct Free {
    void operator()(Head* head) const { ::operator delete(head); }
  };

  std::unique_ptr<Head, Free> head_;
};

/// Bytes that a caller holds.
class BufferObject final : public Object {
 public:
  BufferObject(std::shared_ptr<Context> context, const Site& site);

  void hold(Buffer buffer, uint32_t used);

  /// The object of the bytes at `data`; refused when there is none. `what`: "release" or "dump", for the
  /// text.
  static Use find(const Work& work, const void* data, const char* what);

  const ObjectKind& kind() const override;
  std::string text() const override;
  void dump(Work& work, uint32_t dump_flags) override;
  const void* data() const { return buffer_.data(); }
  uint32_t used() const { return buffer_.head_ ? buffer_.head_->used : 0; }

 private:
  bool end(Work&, uint32_t) override { return true; }

  Buffer buffer_;
};

}  // namespace qvx::zelk
