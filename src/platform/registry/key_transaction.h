#pragma once

#include <map>
#include <string>

#include "platform/registry/key_files.h"
#include "platform/registry/key_value_file.h"

namespace qvx {

/// The folder below a store's root in which changes are prepared.
inline constexpr char kWorkFolder[] = ".work";

/// In a work folder: what has to be completed after a crash.
inline constexpr char kJournalFile[] = "journal";

/// A change of a store that happens whole or not at all, also when the process is killed or the machine
/// stops.
///
/// New keys are built in a work folder of their own and removed ones end there, so each appears or goes with
/// one move. A journal in the folder says what belongs together; whoever opens the store next completes it.
class KeyTransaction {
 public:
  /// `root` is the store's folder. Its owner can exchange what lies there at any moment, also while root
  /// works on it: so all is done through open folders.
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

 private:
  /// A key that moves into the work folder (removed) or out of it (created).
  struct Move {
    bool removes;
    std::string path;
    std::string aside;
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
  /// The folder in which this account prepares its changes: one that it alone can write, so what others put
  /// beside it costs nothing. An account whose name was taken by a stranger works among all others.
  static UniqueFd place_for_changes(int root);
  /// Says no when something of this account is left there, because somebody works on it or keeps a key.
  static bool recover_in(int root, int place);

  bool is_removed(const std::string& path) const;
  bool is_done(const Move& move) const;
  int folder_of(const Move& move);
  void move_key(const Move& move, bool out_of_store);
  void sync_created() const;
  void write_journal() const;
  bool read_journal();
  void end_journal() const;
  void lock_writes();
  void make_all_moves();
  void make_moves();
  void undo_moves();
  void finish();

  int root_;
  FileLock work_;
  std::string own_name_;  // of the work folder
  std::vector<Move> moves_;
  std::vector<std::string> created_;  // in the work folder
  std::vector<Write> writes_;
  std::map<std::string, UniqueFd, std::less<>> parents_;  // the folders that moves change, where they exist
};

}  // namespace qvx
