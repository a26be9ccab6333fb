#pragma once

#include <map>
#include <string>

#include "platform/file_lock.h"
#include "platform/registry/key_files.h"
#include "platform/registry/key_value_file.h"

namespace qvx {

/// In a work folder: what has to be completed after a crash.
inline constexpr char kJournalFile[] = "journal";

/// A change of a store that happens whole or not at all, also when the process is killed or the machine
/// stops.
///
/// New keys are built in a work folder of their own and removed ones end there, so each appears or goes with
/// one move. A journal in the folder says what belongs together; whoever opens the store next completes it.
class KeyTransaction {
 public:
  /// `root` is the store's folder. Owners of keys can exchange what lies there at any moment: so all is done
  /// through open folders.
  explicit KeyTransaction(int root);
  KeyTransaction(const KeyTransaction&) = delete;
  ~KeyTransaction();

  // All paths are those of key_path(). What can be refused is refused here, before anything has changed.
  void remove(const std::string& path);
  void create(const std::string& path, const KeyValue& value, const KeyRights& rights);
  /// Those of the key that was created last.
  KeyRights rights_of_created() const { return read_rights(work_.file(), created_.back()); }
  void write(const std::string& path, const KeyValue& value);

  /// Makes it happen. When it throws, the store is as it was; only when the disk fails in the middle it's
  /// left to whoever opens the store next.
  void commit();

  /// Completes or clears away what killed processes of this account left behind.
  static void recover(int root);

  /// Keeps this account from committing anything, and waits until nothing is half done. Throws
  /// std::system_error with EBUSY when that takes too long.
  static FileLock hold_up(int root);
  /// Throws the same when a change didn't wait for the end of the hold.
  static void check_hold(const FileLock& hold);

 private:
  /// A key that moves between the store and the work folder.
  struct Move {
    enum Kind : uint8_t { creates, removes, replaces };
    Kind kind;
    std::string path;
    std::string aside;
    uint64_t inode = 0;  ///< of a key that replaces another: tells which of the two is aside
  };
  struct Write {
    std::string path;
    KeySlot slot;
    std::optional<LockedValue> target;
  };

  using WorkFolder = std::pair<FileLock, std::string>;  // with its name, seen from there

  KeyTransaction(int root, WorkFolder work)
      : root_(root), work_(std::move(work.first)), own_name_(std::move(work.second)) {}

  /// Locks it, which tells others that somebody is working there.
  static WorkFolder make_folder_in(int place);
  /// The folder in which this account prepares its changes. One whose name was taken by a stranger works
  /// among all others.
  static UniqueFd place_for_changes(int root);
  /// Says no when something of this account is left there, because somebody works on it or keeps a key.
  static bool recover_in(int root, int place, size_t most = -1);

  bool is_removed(const std::string& path) const;
  FileLock wait_for_backups() const;
  void sync_created() const;
  void write_journal() const;
  bool read_journal();
  void end_journal() const;
  void lock_writes();
  void finish();

  bool is_done(const Move& move) const;
  int folder_of(const Move& move);
  void make_all_moves();
  void sync_moves() const;
  void take_back();
  void make(const Move& move, int folder);
  void replace(const Move& move, int folder);
  void take_out(int folder, const std::string& path, const std::string& aside);
  void undo_moves();
  void undo(const Move& move, int folder);
  void give_back(int folder, const std::string& path, const std::string& aside);

  int root_;
  FileLock work_;
  std::string own_name_;  // of the work folder
  std::vector<Move> moves_;
  std::vector<std::string> created_;  // in the work folder
  std::vector<Write> writes_;
  std::map<std::string, UniqueFd, std::less<>> parents_;  // the folders that moves change, where they exist
};

}  // namespace qvx
