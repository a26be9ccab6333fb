#include "diag/registry_helper.h"
#include "platform/registry/registry.h"
#include "qvx/clso.h"

using namespace qvx;

namespace {

constexpr uint32_t kBadArgument = 2;
constexpr uint32_t kCannotCopy = 3;
constexpr uint32_t kExists = 5;
constexpr size_t kLongestName = 1023;

/// Does a step of the copy; when a registry refuses it, `line` says which.
template <class Step>
auto attempt(const std::string& line, Step step) {
  try {
    return step();
  } catch (const KeyStoreError& error) {
    throw registry_failure(line, error);
  }
}

/// One copy on its way: everything is read first, and then made in one step.
class KeyCopy {
 public:
  KeyCopy(clsdcid* log, const KeyStore& from, const KeyStore& to, uint32_t flags)
      : log_(log), from_(from), to_(to), flags_(flags) {}

  void run(const std::string& from_key, const std::string& to_key) {
    const auto [parent, name] = split_key(to_key);
    parent_ = parent;
    check_names(from_key, to_key);
    learn_rights();
    check_place(to_key);
    if (!add(from_key, name)) throw HelperFailure{kRegistryFailed, cannot_open(from_key)};
    const bool replaces = flags_ & CLSO_COPY_REPLACE;
    attempt("batchexecute() failed", [&] { replaces ? to_.replace_tree(keys_) : to_.create_tree(keys_); });
    clsdprintft(log_, 2, "[INFO] Batch executed");
  }

 private:
  void check_names(const std::string& from_key, const std::string& to_key) const {
    if (split_key(from_key).first.empty()) {
      throw HelperFailure{kBadArgument, format("source key can't be a rootkey (%s)", from_key.c_str())};
    }
    const std::string no_source = format("open_key() for src_keyname [%s] failed", from_key.c_str());
    if (!attempt(no_source, [&] { return from_.contains(from_key); })) {
      throw HelperFailure{kRegistryFailed, no_source};
    }
    if (parent_.empty()) {
      throw HelperFailure{kBadArgument, format("destination key can't be a rootkey [%s]", to_key.c_str())};
    }
    const std::string no_parent = format("open_key() for dst_keyname's parent [%s] failed", parent_.c_str());
    if (!attempt(no_parent, [&] { return to_.contains(parent_); })) {
      throw HelperFailure{kRegistryFailed, no_parent};
    }
  }

  /// Finds out whom the destination lets own a new key.
  void learn_rights() {
    const std::string probe = parent_ + ".__clso_copykey__";
    rights_ = attempt(format("create_key() for t_clsokey key [%s] failed", probe.c_str()),
                      [&] { return to_.rights_when_created(probe); });
  }

  void check_place(const std::string& to_key) {
    const char* const name = to_key.c_str();
    const auto failed = format("open_key() for dst_keyname [%s] failed", name);
    if (!attempt(failed, [&] { return to_.contains(to_key); })) return;
    if (!(flags_ & CLSO_COPY_REPLACE)) {
      throw HelperFailure{kExists, format("dst_keyname: [%s] exists, RMDEST flag is not set", name)};
    }
    clsdprintft(log_, 2, "[INFO] dst_keyname=%s and its subkeys are being deleted", name);
  }

  static std::string cannot_open(const std::string& key) {
    return format("open_key() for keyname [%s] failed", key.c_str());
  }

  /// Adds a key and, if they were asked for, its subkeys. `name` is the new one below the destination's
  /// parent. Says no when there is no such key: others may remove some of them meanwhile.
  bool add(const std::string& from_key, const std::string& name) {
    const auto found = attempt(cannot_open(from_key), [&] { return from_.find(from_key); });
    if (!found) return false;
    add_one(from_key, *found, name);
    if (!(flags_ & CLSO_COPY_SUBKEYS)) return true;
    const auto subkeys = attempt(cannot_open(from_key), [&] { return from_.subkeys(from_key); });
    for (const std::string& subkey : subkeys.value_or(std::vector<std::string>())) {
      add(from_key + "." + subkey, name + "." + subkey);
    }
    return true;
  }

  void add_one(const std::string& from_key, const FoundKey& found, const std::string& name) {
    if (name.size() > kLongestName) {
      throw HelperFailure{kCannotCopy, format("dst_keyname exceeds %d characters", int(kLongestName))};
    }
    const char* const from_name = from_key.c_str();
    KeyRights rights = rights_;
    const bool with_rights = !(flags_ & CLSO_COPY_WITHOUT_RIGHTS);
    if (with_rights) {
      const KeyRights source = attempt(format("get_key_security() for keyname [%s] failed", from_name),
                                       [&] { return found.rights(); });
      rights.user = source.user;
      rights.group = source.group;
      rights.other = source.other;
    }
    KeyValue value;
    const bool with_value = !(flags_ & CLSO_COPY_WITHOUT_VALUES);
    if (with_value) value = read(from_key, found);
    keys_.push_back({parent_ + "." + name, std::move(value), rights});
    clsdprintft(log_, 2, "[INFO] Copied %s%s%s to %s.%s", from_name, with_value ? " +val" : "",
                with_rights ? " +perm" : "", parent_.c_str(), name.c_str());
  }

  static KeyValue read(const std::string& key, const FoundKey& found) {
    KeyValue value =
        attempt(format("get_value() for key [%s] failed", key.c_str()), [&] { return found.value(); });
    switch (value.type) {
      case KeyType::none:
      case KeyType::number:
      case KeyType::wide_number:
      case KeyType::text:
      case KeyType::bytes:
        return value;
    }
    throw HelperFailure{kCannotCopy, "Unhandled datatype"};
  }

  clsdcid* log_;
  const KeyStore& from_;
  const KeyStore& to_;
  uint32_t flags_;
  std::string parent_;  // of the destination key
  KeyRights rights_;
  std::vector<NewKey> keys_;
};

void check_levels(const KeyStore& from, const KeyStore& to) {
  const auto refuse = [](const std::string& line) { throw HelperFailure{kBadArgument, line}; };
  if (from.kind() == to.kind()) {
    refuse(format("source and destination context types are identical, ctx_type=0x%x", uint32_t(to.kind())));
  }
  const uint32_t level = to.boot_level();
  if (level != 3 && level != 7) refuse(format("invalid dst_bootlevel [%d]", int(level)));
}

}  // namespace

uint32_t clso_copykey(const void* meta, qvx_registry* from, qvx_registry* to, const char* from_key,
                      const char* to_key, uint32_t flags) {
  return run_helper("clso_copykey", [&](clsdcid* log) {
    if (!meta) throw HelperFailure{kBadArgument, "metactx is NULL"};
    const auto source = open_registry(from);
    const auto destination = open_registry(to);
    if (!source || !destination) {
      throw HelperFailure{kBadArgument, "source and/or destination context is NULL"};
    }
    if (!from_key || !to_key) {
      throw HelperFailure{kBadArgument, "source and/or destination keyname is NULL"};
    }
    check_levels(*source, *destination);
    if (flags != 0 && (flags & 15) == 0) {
      throw HelperFailure{kBadArgument, format("invalid flags passed: 0x%x", flags)};
    }
    clsdprintft(log, 2, "[INFO] clso_copykey: src_keyname = %s", from_key);
    clsdprintft(log, 2, "[INFO] clso_copykey: dst_keyname = %s", to_key);
    clsdprintft(log, 2, "[INFO] clso_copykey: src_bootlevel = %d", int(source->boot_level()));
    clsdprintft(log, 2, "[INFO] clso_copykey: dst_bootlevel = %d", int(destination->boot_level()));
    clsdprintft(log, 2, "[INFO] clso_copykey: src_ctx_type = 0x%x", uint32_t(source->kind()));
    clsdprintft(log, 2, "[INFO] clso_copykey: dst_ctx_type = 0x%x", uint32_t(destination->kind()));
    clsdprintft(log, 2, "[INFO] clso_copykey: flags = 0x%x", flags);
    KeyCopy(log, *source, *destination, flags).run(from_key, to_key);
  });
}
