#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <cstring>
#include <functional>
#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

#include "platform/unique_fd.h"

namespace qvx {

/// Why a key store refused. Callers of the library get to see the numbers.
enum class KeyTrouble : uint32_t {
  handle_gone = 3,  // this KeyStore is of no use any more: open another
  no_such_key = 4,
  no_right = 5,
  bad_argument = 8,
  no_home = 20,  // there is no state directory, or none that root may use
  io = 26,
  bad_name = 27,
  unreachable = 32,  // the store's directory is absent
  importing = 47,    // the store is being filled from a backup
};

class KeyStoreError : public std::runtime_error {
 public:
  KeyStoreError(KeyTrouble trouble, const std::string& text, int system_error = 0)
      : std::runtime_error(text), trouble_(trouble), system_error_(system_error) {}

  KeyTrouble trouble() const { return trouble_; }
  uint32_t code() const { return uint32_t(trouble_); }
  /// Whether there is no store that could say anything, rather than one that can't be read just now.
  bool says_none() const { return trouble_ == KeyTrouble::no_home || trouble_ == KeyTrouble::unreachable; }
  /// The kernel's number when it was the kernel that refused, else 0.
  int system_error() const { return system_error_; }

 private:
  KeyTrouble trouble_;
  int system_error_;
};

enum class KeyType : uint32_t { none = 0, number = 1, wide_number = 2, text = 3, bytes = 5 };

/// What a key holds. A text has no terminator here; numbers are 4 and 8 bytes as they lie in memory.
struct KeyValue {
  KeyType type = KeyType::none;
  std::string data;

  static KeyValue text(std::string_view value) { return {KeyType::text, std::string(value)}; }
  static KeyValue bytes(std::string_view value) { return {KeyType::bytes, std::string(value)}; }
  static KeyValue number(uint32_t value) {
    return {KeyType::number, std::string(reinterpret_cast<const char*>(&value), sizeof value)};
  }

  /// The 32-bit number; nothing when the value is of another type.
  std::optional<uint32_t> as_number() const {
    uint32_t value = 0;
    if (type != KeyType::number || data.size() != sizeof value) return std::nullopt;
    std::memcpy(&value, data.data(), sizeof value);
    return value;
  }

  bool operator==(const KeyValue&) const = default;
};

/// Who may do what with a key and who owns it. Each permission word grants reading with any bit of `read` and
/// reading and writing with any bit of `write`; creating a subkey is writing. All of it zero and empty stands
/// for the rights of the parent key.
struct KeyRights {
  static constexpr uint32_t kRead = 3;
  static constexpr uint32_t kWrite = 52;
  static constexpr uint32_t kAll = 63;

  uint32_t user = 0;
  uint32_t group = 0;
  uint32_t other = 0;
  std::string owner = {};
  std::string owner_group = {};

  bool operator==(const KeyRights&) const = default;
};

/// A key that is to be made.
struct NewKey {
  std::string name;
  KeyValue value = {};
  KeyRights rights = {};
};

/// A key as it was found: value and rights belong together, whatever takes its place meanwhile.
class FoundKey {
 public:
  FoundKey(std::string_view name, UniqueFd value) : name_(name), value_(std::move(value)) {}

  KeyValue value() const;
  KeyRights rights() const;

 private:
  std::string name_;
  UniqueFd value_;
};

enum class StoreKind : uint32_t { machine = 0x10000, cluster = 0x20000, local = 0x40000 };

/// One of the machine's registries: keys with dotted names ("SYSTEM.css.node"), each with one value. In the
/// machine's own store the levels are separated by backslashes and the case of letters doesn't matter.
///
/// Everything is on disk before a call returns, and the kernel checks each key's rights. Any thread may use
/// one store at any time. Calls throw KeyStoreError; a missing key is an answer of those that only look. A
/// key that somebody else keeps locked for ten seconds cannot be written.
///
/// A change that was cut off by a crash is completed before the same account opens or changes the store
/// again.
class KeyStore {
 public:
  static constexpr size_t kMaxValueSize = 716'800;

  /// Opens the store that a level names: 2 (for reading only), 3 and 7 the cluster's, 0x30000 and 0x70000 the
  /// node's own, 0x10000 the machine's.
  explicit KeyStore(uint32_t level);

  static KeyStore machine() { return KeyStore(0x10000); }
  static KeyStore local() { return KeyStore(0x30000); }

  KeyStore(KeyStore&& other) noexcept;

  StoreKind kind() const { return kind_; }
  uint32_t level() const { return level_; }
  /// The level without what tells the stores apart: 1, 2, 3 or 7.
  uint32_t boot_level() const { return level_ > 0xffff ? level_ >> 16 : level_; }

  bool contains(std::string_view key) const { return find(key).has_value(); }
  // Nothing when there is no such key.
  std::optional<FoundKey> find(std::string_view key) const;
  std::optional<KeyValue> read(std::string_view key) const;
  /// The last name parts of the subkeys, in a stable order.
  std::optional<std::vector<std::string>> subkeys(std::string_view key) const;
  KeyRights rights(std::string_view key) const;

  /// Replaces the value of a key.
  void write(std::string_view key, const KeyValue& value) const;
  /// Replaces it by what `make` makes of it. Nobody else writes the key meanwhile.
  void change(std::string_view key, const std::function<KeyValue(const KeyValue&)>& make) const;
  /// Makes a key with its value below an existing one. Says no, and changes nothing, when it is there
  /// already.
  bool create(std::string_view key, const KeyValue& value, const KeyRights& rights = {}) const;
  /// The rights that a key would get if it were created now without any of its own.
  KeyRights rights_when_created(std::string_view key) const;
  /// Writes a key; makes it first, with these rights, and those above it, where they are missing.
  void set(std::string_view key, const KeyValue& value, const KeyRights& rights = {}) const;
  /// Says no when there is no such key. A key that has subkeys goes only together with them. Whatever its
  /// owner put into the key's place goes too.
  bool remove(std::string_view key, bool with_subkeys = true) const;

  /// Makes a key and others below it, each behind the one above it, in one step.
  void create_tree(const std::vector<NewKey>& keys) const { make_tree(keys, false); }
  /// The same in the place of what is there, with all its subkeys.
  void replace_tree(const std::vector<NewKey>& keys) const { make_tree(keys, true); }

  /// Copies the whole store, all of which the caller must be able to read, to a new folder. Nobody waits
  /// meanwhile, and no tree is half the old one and half the new; changes of several trees may be there in
  /// part. Answers the names of the keys that aren't there as a whole: the value is damaged, or the owner
  /// keeps it with a lease or put something else in its place or the key's, and then the subkeys are missing
  /// too; or the key was replaced again and again for ten seconds.
  std::vector<std::string> back_up(const std::string& folder) const;

  /// For tests of a fail-over: the next call finds the handle gone.
  void lose_handle() const { lost_ = true; }

 private:
  UniqueFd begin() const;
  UniqueFd begin_change() const;
  void recover(int root, std::chrono::milliseconds time_to_clear) const;
  char separator() const { return kind_ == StoreKind::machine ? '\\' : '.'; }
  std::string path_of(std::string_view key) const;
  bool create_if_missing(const std::vector<NewKey>& keys) const;
  void make_tree(const std::vector<NewKey>& keys, bool replaces) const;
  std::vector<NewKey> missing_above(std::string_view key) const;

  StoreKind kind_;
  uint32_t level_;
  std::string folder_;
  uint64_t inode_;  // of the folder: tells whether the store at its place is still this one
  mutable std::atomic<bool> lost_ = false;
};

/// How the stack was set up on this node. Whoever installs it records that in the machine's registry: the
/// texts "home" and "local_only" ("1" or "0") below "SOFTWARE\QUARVEX\registry\cluster" and "...\local".
struct StoreSetup {
  bool configured = false;  // whether there is such a record
  bool local_only = false;  // a cluster's registry that no other node shares
  std::string home;         // where the stack is installed
  std::string location;     // the directory of the registry's files
};
StoreSetup store_setup(StoreKind kind);

/// Splits a dotted name into the parent's name (empty for a top key) and the last part.
std::pair<std::string, std::string> split_key(std::string_view key);

}  // namespace qvx
