#pragma once

#include <cstdint>
#include <memory>

#include "zelk/engine/object.h"

namespace qvx::zelk {

/// Received bytes. They become an object with a handle only when a caller gets them.
class Buffer {
 public:
  Buffer() = default;

  /// `taken_off`: how much will be taken off its front. What follows is aligned.
  explicit Buffer(uint32_t size, uint32_t taken_off = 0);

  char* data() const { return memory_ ? memory_.get() + at_ : nullptr; }
  uint32_t size() const { return memory_ ? size_ : 0; }
  explicit operator bool() const { return bool(memory_); }

  /// Keeps a part only.
  void trim(uint32_t from, uint32_t size) {
    at_ += from;
    size_ = size;
  }

  /// Hands the bytes to a caller, who gives them back by their address. Returns it.
  static void* give_out(const Work& work, Buffer& buffer, uint32_t used,
                        const std::shared_ptr<Context>& context, const Site& site);

 private:
  friend class BufferObject;

  /// What stands before the bytes that a caller has. Its size and the places of its fields are fixed.
  struct Head {
    uint64_t handle;
    uint32_t size, used;
  };
  static_assert(sizeof(Head) == 16);
  struct Free {
    void operator()(char* memory) const { ::operator delete(memory); }
  };

  std::unique_ptr<char, Free> memory_;
  uint32_t at_ = 0, size_ = 0;  ///< the bytes in it; there is always room for a head before them
};

/// Bytes that a caller holds.
class BufferObject final : public Object {
 public:
  static constexpr const char* kName = "zelkBuffer";

  BufferObject(std::shared_ptr<Context> context, const Site& site);

  void hold(Buffer buffer, uint32_t used);

  /// The handle that stands in front of bytes which a caller holds.
  static uint64_t handle_of(const void* data);

  /// Refuses `data` that has this object's handle in front, but isn't its data. `what`: "release" or "dump",
  /// for the text.
  void check_data(const Work& work, const void* data, const char* what) const;

  const ObjectKind& kind() const override;
  std::string text() const override;
  void dump(Work& work, uint32_t dump_flags) override;
  const void* data() const { return buffer_.data(); }
  uint32_t used() const { return used_; }

 private:
  bool end(Work&, uint32_t) override { return true; }

  Buffer buffer_;
  uint32_t used_ = 0;
};

}  // namespace qvx::zelk
