#pragma once

#include <chrono>
#include <string>
#include <vector>

#include "platform/file_lock.h"
#include "platform/registry/key_files.h"

namespace qvx {

/// In a work folder: what has to be completed after a crash.
inline constexpr char kJournalFile[] = "journal";

/// A change of one key and all below it that happens whole or not at all, also when the process is killed or
/// the machine stops.
///
/// New keys are built in a work folder of their own and removed ones end there, so a tree appears, goes or is
/// exchanged with one move. Only a folder that can't be moved, because it comes from a container's image,
/// takes several: then a journal in the work folder says what belongs together, and whoever opens the store
/// next completes it.
class KeyTransaction {
 public:
  /// `root` is the store's folder, and `path` that of the key in it, as key_path() makes it. Owners of keys
  /// can exchange what lies there at any moment: so all is done through open folders.
  KeyTransaction(int root, std::string path);
  KeyTransaction(const KeyTransaction&) = delete;
  ~KeyTransaction();

  // What can be refused is refused here, before anything has changed.

  /// Removes what is there, if anything. With create() behind it, that is replaced.
  void remove();
  /// Makes the key itself first, then those below it.
  void create(const std::string& path, const KeyValue& value, const KeyRights& rights);
  /// Those of the key that was created last.
  KeyRights rights_of_created() const { return read_rights(work_.file(), created_.back()); }

  /// Makes it happen. When it throws, the store is as it was; only when the disk fails in the middle it's
  /// left to whoever opens the store next.
  void commit();

  /// Completes what killed processes of this account have begun. In the time that is given for it, deletes
  /// what is left of removed keys.
  static void recover(int root, std::chrono::milliseconds time_to_clear);

 private:
  using WorkFolder = std::pair<FileLock, std::string>;  // with its name, seen from there

  KeyTransaction(int root, WorkFolder work)
      : root_(root), work_(std::move(work.first)), own_name_(std::move(work.second)) {}

  /// Locks it, which tells others that somebody is working there.
  static WorkFolder make_folder_in(int place);
  /// The folder in which this account prepares its changes. One whose name was taken by a stranger works
  /// among all others.
  static UniqueFd place_for_changes(int root);
  /// Says no when something of this account is left there that somebody works on, or that nobody may change.
  static bool recover_in(int root, int place, const Deadline& time_to_clear, size_t most = -1);
  bool recover_one(const Deadline& time_to_clear);
  void finish();
  void set_aside(const char* reason);
  /// Leaves the work folder where nobody looks again.
  void leave();

  KeyRights rights_above() const;
  void sync_created() const;
  void open_place();
  void make_change();
  void put_in();
  void replace();
  void take_out();
  void take_back();
  void give_back();

  void write_journal() const;
  bool read_journal();
  void end_journal() const;

  int root_;
  FileLock work_;
  std::string own_name_;  // of the work folder; empty when that is to stay
  std::string path_;
  // Names in the work folder: where the new key is built, and where the removed one goes. Empty without one.
  std::string new_, old_;
  std::vector<std::string> created_;  // in the work folder
  UniqueFd place_;                    // the folder that holds the key
  bool is_exchanged_ = false;         // the old one lies under the name of the new one
};

}  // namespace qvx
