#include "platform/registry/key_backup.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>

#include "platform/error.h"
#include "platform/registry/key_files.h"
#include "platform/registry/key_transaction.h"
#include "platform/registry/key_value_file.h"

namespace qvx {

namespace {

/// What is kept in memory, so that changes wait while keys are read, and not while they are written.
constexpr size_t kMostMemory = 64 << 20;

/// Whether a folder, a pipe or something else that is no value made this error, or the owner's lease on it or
/// a file system that he mounted.
bool is_no_value(const std::error_code& error) {
  constexpr int kErrors[] = {ELOOP, EISDIR, ESPIPE, ENXIO, ENAMETOOLONG, EAGAIN, EXDEV};
  return std::find(std::begin(kErrors), std::end(kErrors), error.value()) != std::end(kErrors);
}

class Copy {
 public:
  Copy(int from, int to) : from_(from), to_(to) {}

  void read_all() {
    std::vector<std::string> waiting = subkeys_in(from_);
    while (!waiting.empty()) {
      const std::string path = std::move(waiting.back());
      waiting.pop_back();
      if (!read(path, waiting)) damaged_.push_back(path);
      if (memory_ > kMostMemory) write();
    }
  }

  void write() {
    for (const Key& key : keys_) make_key(to_, key.path, key.value, {}, rights_of(key.file));
    keys_.clear();
    memory_ = 0;
  }

  std::vector<std::string> take_damaged() { return std::move(damaged_); }

 private:
  struct Key {
    std::string path;
    KeyValue value;
    struct stat file;
  };

  /// Adds the subkeys to `waiting`. Says no when the key isn't there as a whole.
  bool read(const std::string& path, std::vector<std::string>& waiting) try {
    const UniqueFd folder = open_below(from_, path, O_RDONLY | O_DIRECTORY);
    UniqueFd file;
    if (folder) file = open_below(folder.get(), kValueFile, O_RDONLY | O_NONBLOCK);
    if (!file) return true;  // removed meanwhile
    Key key{path, {}, {}};
    if (::fstat(file.get(), &key.file) != 0) throw_system_error("look at a key");
    bool is_whole = true;
    try {
      key.value = read_newest_slot(file.get()).value;
    } catch (const KeyStoreError&) {
      is_whole = false;
    }
    for (const std::string& name : subkeys_in(folder.get())) waiting.push_back(path + "/" + name);
    memory_ += sizeof key + path.size() + key.value.data.size();
    keys_.push_back(std::move(key));
    return is_whole;
  } catch (const std::system_error& error) {
    if (!is_no_value(error.code())) throw;
    return false;
  }

  const int from_, to_;
  std::vector<Key> keys_;  // each behind the one above it
  size_t memory_ = 0;
  std::vector<std::string> damaged_;
};

}  // namespace

std::vector<std::string> copy_keys(int from, int to) {
  Copy copy(from, to);
  {
    const FileLock hold = KeyTransaction::hold_up(from);
    copy.read_all();
    KeyTransaction::check_hold(hold);
  }
  copy.write();
  return copy.take_damaged();
}

}  // namespace qvx
