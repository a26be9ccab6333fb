#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "platform/file_mark.h"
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

  /// What this process is called among those that share the memory; never 0. A forked one gets a number of
  /// its own.
  uint32_t own_number();

  /// Whether the process with that number is gone, whatever ended it. Nothing when this can't be known, as
  /// after a change of account.
  std::optional<bool> has_ended(uint32_t number) const;

 private:
  SharedMemory(std::string path, const UniqueFd& file, size_t size);

  UniqueFd open_again() const;
  void take_number(const UniqueFd& file);

  std::string path_;
  UniqueFd nameless_;  // what is to be published
  FileMark file_;
  size_t size_;
  char* data_;

  uint32_t number_, process_;
  void* life_sign_;
};

/// Sleeps until another process has changed the word and called `wake_one`, or for a moment: one that was
/// killed in between wakes nobody, and then it says no. Comes back at once when the word doesn't hold
/// `value`.
bool sleep_on(uint32_t* word, uint32_t value);
void wake_one(uint32_t* word);

}  // namespace qvx
