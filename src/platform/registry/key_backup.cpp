#include "platform/registry/key_backup.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <map>
#include <set>
#include <tuple>

#include "platform/clock.h"
#include "platform/error.h"
#include "platform/folder.h"
#include "platform/random.h"
#include "platform/registry/key_files.h"
#include "platform/registry/key_places.h"
#include "platform/registry/key_transaction.h"
#include "platform/registry/key_value_file.h"
#include "platform/text.h"

namespace qvx {

namespace {

/// Whether a folder, a pipe or something else that is no value made this error, or the owner's lease on it or
/// a file system that he mounted.
bool is_no_value(const std::error_code& error) {
  constexpr int kErrors[] = {ELOOP, EISDIR, ESPIPE, ENXIO, ENAMETOOLONG, EAGAIN, EXDEV};
  return std::find(std::begin(kErrors), std::end(kErrors), error.value()) != std::end(kErrors);
}

/// Tells a key from all others that ever take its place: inode and birth of its value's file.
using KeyId = std::tuple<uint64_t, int64_t, uint32_t>;

/// All paths end with "/" here: so those of a tree follow each other when they are sorted.
class Copy {
 public:
  Copy(int from, int to) : from_(from), to_(to) {}

  void add(std::vector<std::string> waiting) {
    while (!waiting.empty()) {
      const std::string path = std::move(waiting.back());
      waiting.pop_back();
      unchecked_[path] = id_of(path);
      if (!add_key(path, waiting)) damaged_.insert(path);
    }
  }

  /// Takes out the trees that were replaced or removed since: some of their keys may be old and some new.
  std::vector<std::string> take_out_changed() {
    std::vector<std::string> changed;
    for (auto key = unchecked_.begin(); key != unchecked_.end();) {
      const std::string path = key->first;
      if (id_of(path) == key->second) {
        ++key;
        continue;
      }
      std::string end = path;
      ++end.back();
      take_out(path);
      damaged_.erase(damaged_.lower_bound(path), damaged_.lower_bound(end));
      key = unchecked_.erase(key, unchecked_.lower_bound(end));
      changed.push_back(path);
    }
    std::erase_if(unchecked_, [&](const auto& key) {  // all but those above what is copied again
      const auto next = std::lower_bound(changed.begin(), changed.end(), key.first);
      return next == changed.end() || !next->starts_with(key.first);
    });
    return changed;
  }

  /// The keys that aren't there as a whole, and those that go on changing.
  std::vector<std::string> missing(const std::vector<std::string>& changing) const {
    std::set<std::string> all = damaged_;
    all.insert(changing.begin(), changing.end());
    std::vector<std::string> paths;
    for (const std::string& path : all) paths.push_back(path.substr(0, path.size() - 1));
    return paths;
  }

 private:
  /// A large tree may take longer to delete than there is time, and then it isn't in the way.
  void take_out(const std::string& path) const {
    const std::string aside = format("%s/%016lx", kWorkFolder, random_number<uint64_t>());
    if (::renameat(to_, path.c_str(), to_, aside.c_str()) == 0) {
      remove_tree(to_, aside.c_str());
    } else if (errno != ENOENT) {
      throw_system_error("take a changed key out of a backup");
    }
  }

  /// Nothing when there is no such key.
  KeyId id_of(const std::string& path) const try {
    constexpr int kFlags = AT_SYMLINK_NOFOLLOW | AT_NO_AUTOMOUNT | AT_STATX_DONT_SYNC;
    const UniqueFd folder = open_below(from_, path, O_PATH | O_DIRECTORY);
    struct statx found {};
    if (!folder || ::statx(folder.get(), kValueFile, kFlags, STATX_INO | STATX_BTIME, &found) != 0) return {};
    return {found.stx_ino, found.stx_btime.tv_sec, found.stx_btime.tv_nsec};
  } catch (const std::system_error& error) {
    if (!is_no_value(error.code())) throw;
    return {};
  }

  /// Adds the subkeys to `waiting`. Says no when the key isn't there as a whole.
  bool add_key(const std::string& path, std::vector<std::string>& waiting) try {
    const UniqueFd folder = open_below(from_, path, O_RDONLY | O_DIRECTORY);
    UniqueFd file;
    if (folder) file = open_below(folder.get(), kValueFile, O_RDONLY | O_NONBLOCK);
    if (!file) return true;  // removed meanwhile
    struct stat found;
    if (::fstat(file.get(), &found) != 0) throw_system_error("look at a key");
    KeyValue value;
    bool is_whole = true;
    try {
      value = read_newest_slot(file.get()).value;
    } catch (const KeyStoreError&) {
      is_whole = false;
    }
    make_key(to_, path.substr(0, path.size() - 1), value, {}, rights_of(found));
    for (const std::string& name : subkeys_in(folder.get())) waiting.push_back(path + name + "/");
    return is_whole;
  } catch (const std::system_error& error) {
    if (!is_no_value(error.code())) throw;
    return false;
  }

  const int from_, to_;
  std::map<std::string, KeyId> unchecked_;
  std::set<std::string> damaged_;
};

}  // namespace

std::vector<std::string> copy_keys(int from, int to) {
  constexpr int kFewestRounds = 5;  // each may take long
  KeyTransaction::recover(from, {});
  std::vector<std::string> all = subkeys_in(from);
  for (std::string& path : all) path += "/";
  Copy copy(from, to);
  copy.add(std::move(all));
  const Deadline limit = Deadline::after(kPatience);
  for (int round = 1;; ++round) {
    const std::vector<std::string> changed = copy.take_out_changed();
    if (changed.empty()) return copy.missing({});
    KeyTransaction::recover(from, {});  // a key that is only half replaced may look as if it were removed
    copy.add(changed);
    if (round >= kFewestRounds && limit.passed()) return copy.missing(changed);
  }
}

}  // namespace qvx
