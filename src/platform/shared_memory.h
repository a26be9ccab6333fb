#pragma once

#include <cstdint>
#include <string>

#include "platform/unique_fd.h"

namespace qvx {

/// Memory that the processes of one account share under a name. The name is free again when the last of them
/// has closed it or is gone. What the kernel refuses is a std::system_error.
class SharedMemory {
 public:
  /// Makes memory full of zeros, for a name that nobody finds before it is published.
  static SharedMemory create(const std::string& name, size_t size);

  /// EEXIST when the name is taken.
  void publish();

  /// ENOENT when nobody has it.
  static SharedMemory open(const std::string& name);

  SharedMemory(SharedMemory&& other) noexcept;
  SharedMemory& operator=(SharedMemory&&) = delete;
  ~SharedMemory();

  char* data() const { return data_; }
  size_t size() const { return size_; }

 private:
  SharedMemory(std::string path, const UniqueFd& file, size_t size);

  std::string path_;
  UniqueFd nameless_;  // what is to be published
  size_t size_;
  char* data_;
};

/// Sleeps until another process has changed the word and called `wake_one`, or for a moment: one that was
/// killed in between wakes nobody. Comes back at once when the word doesn't hold `value`.
void sleep_on(uint32_t* word, uint32_t value);
void wake_one(uint32_t* word);

}  // namespace qvx
