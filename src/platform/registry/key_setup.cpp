/*
 * Finds the folder of a store and, where the state directory has no registry yet, makes it with
 * all three stores at once. store_folder gives back a path without looking whether that one store
 * is there; the KeyStore constructor finds that out. make_store also serves backups, which fill
 * the new folder with copied keys instead of first ones. store_setup opens the machine's store to
 * read how another one was set up, so it too may be the call that makes the registry.
 */
#include "platform/registry/key_setup.h"

#include <fcntl.h>

#include <filesystem>

#include "platform/error.h"
#include "platform/folder.h"
#include "platform/registry/key_names.h"
#include "platform/registry/key_places.h"
#include "platform/registry/key_transaction.h"
#include "platform/state_dir.h"

namespace qvx {

namespace {

constexpr char kRegistry[] = "registry";  // in the state directory

const char* name_of(StoreKind kind) {
  return kind == StoreKind::cluster ? "cluster" : kind == StoreKind::local ? "local" : "machine";
}

// Each tree gets a transaction of its own, which is bound to the tree's top key. Within a list the
// parent comes first, because create reads the parent's rights.
void make_first_keys(int root) {
  const std::vector<const char*> trees[] = {
      {"SYSTEM", "SYSTEM.WALLET", "SYSTEM.Kiveo", "SYSTEM.css"}, {"DATABASE"}, {"VOREL"}};
  for (const auto& keys : trees) {
    KeyTransaction change(root, key_path(keys.front(), '.', false));
    for (const char* const key : keys) change.create(key_path(key, '.', false), {}, {});
    change.commit();
  }
}

/// Makes all stores, unless somebody else was faster.
void make_stores(const std::string& home) {
  const UniqueFd above(::open(home.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
  if (!above) throw_system_error("open the state directory");
  try {
    make_folder(above.get(), kRegistry, 0755, [](int registry) {
      for (const auto kind : {StoreKind::machine, StoreKind::cluster, StoreKind::local}) {
        make_store(registry, name_of(kind), [&](int root) {
          if (kind != StoreKind::machine) make_first_keys(root);
        });
      }
    });
  } catch (const std::exception&) {
    // If the name is there in spite of the failure, somebody else made the registry and theirs is
    // used.
    if (!has_name(above.get(), kRegistry)) throw;
  }
  sync_folder(above.get(), ".");
}

std::string home_of_stores() {
  try {
    std::string home = made_state_dir();
    if (std::filesystem::exists(home)) return home;
  } catch (const std::system_error& refusal) {
    const int reason = refusal.code().value();
    // Another reason than these doesn't say that there is no registry to use.
    const auto trouble = reason == EACCES ? KeyTrouble::no_home : KeyTrouble::io;
    // ENOENT and ENOTDIR go on to the throw at the end, as does a directory that turns out not to
    // exist. EACCES becomes no_home, and something like EIO becomes io.
    if (reason != ENOENT && reason != ENOTDIR) throw KeyStoreError(trouble, refusal.what(), reason);
  }
  throw KeyStoreError(KeyTrouble::no_home, "there is no " + state_dir(), ENOENT);
}

}  // namespace

void make_store(int above, const std::string& path, const std::function<void(int root)>& fill) {
  make_folder(above, path, 01775, [&](int root) {
    make_folder(root, kWorkFolder, 01777);  // what has none is no store
    make_own_place(root);                   // before strangers can put something in its way
    fill(root);
    sync_folder(root, ".");
  });
}

std::string store_folder(StoreKind kind) {
  const std::string home = home_of_stores();
  const std::string top = home + "/" + kRegistry;
  try {
    if (!std::filesystem::exists(top)) make_stores(home);
  } catch (const std::system_error& error) {
    // A KeyStoreError is no system_error, so one thrown while the stores are made passes through
    // with its own trouble.
    throw KeyStoreError(KeyTrouble::unreachable, top + ": " + error.what(), error.code().value());
  }
  return top + "/" + name_of(kind);
}

StoreSetup store_setup(StoreKind kind) {
  const KeyStore machine = KeyStore::machine();
  const std::string record = std::string("SOFTWARE\\QUARVEX\\registry\\") + name_of(kind);
  // A missing key reads as an empty text, so without a record local_only is false and home is
  // empty.
  const auto text = [&](const char* name) { return machine.read(record + name).value_or(KeyValue()).data; };
  return {machine.contains(record), text("\\local_only") == "1", text("\\home"), store_folder(kind)};
}

}  // namespace qvx
