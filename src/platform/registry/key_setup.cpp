#include "platform/registry/key_setup.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <filesystem>

#include "platform/error.h"
#include "platform/folder.h"
#include "platform/registry/key_names.h"
#include "platform/registry/key_transaction.h"
#include "platform/state_dir.h"

namespace qvx {

namespace {

constexpr const char* kFirstKeys[] = {"SYSTEM",     "SYSTEM.WALLET", "SYSTEM.Kiveo",
                                      "SYSTEM.css", "DATABASE",      "VOREL"};

const char* name_of(StoreKind kind) {
  return kind == StoreKind::cluster ? "cluster" : kind == StoreKind::local ? "local" : "machine";
}

/// Makes a folder with exactly this mode, whatever the umask.
void make_folder(const std::string& path, mode_t mode) {
  if (::mkdir(path.c_str(), mode) != 0 || ::chmod(path.c_str(), mode) != 0)
    throw_system_error("make a store");
}

void make_first_keys(const std::string& folder) {
  const UniqueFd root(::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  KeyTransaction change(root.get(), folder);
  for (const char* const key : kFirstKeys) change.create(key_path(key, '.', false), {}, {});
  change.commit();
}

/// Makes all stores aside and moves them to `top`, unless somebody else was faster.
void make_stores(const std::string& top) {
  std::string fresh = top + "-XXXXXX";
  if (!::mkdtemp(fresh.data())) throw_system_error("make the registries");
  try {
    for (const auto kind : {StoreKind::machine, StoreKind::cluster, StoreKind::local}) {
      const std::string folder = fresh + "/" + name_of(kind);
      make_store(folder, [](int) {});
      if (kind != StoreKind::machine) make_first_keys(folder);
    }
    std::filesystem::permissions(fresh, std::filesystem::perms(0755));
    std::filesystem::rename(fresh, top);
  } catch (const std::exception&) {
    remove_tree(fresh.c_str());
    if (!std::filesystem::exists(top)) throw;
  }
  const UniqueFd above(::open(parent_of(top).c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
  sync_folder(above.get(), ".");
}

}  // namespace

void make_store(const std::string& folder, const std::function<void(int root)>& fill) {
  make_folder(folder, 01775);
  try {
    const UniqueFd root(::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    if (!root) throw_system_error("open a new store");
    fill(root.get());
    make_folder(folder + "/" + kWorkFolder, 01777);  // what has none is no store
    sync_folder(root.get(), ".");
  } catch (...) {
    remove_tree(folder.c_str());
    throw;
  }
}

std::string store_folder(StoreKind kind) {
  const std::string home = made_state_dir();
  const std::string top = home + "/registry";
  try {
    if (!std::filesystem::exists(home)) throw KeyStoreError(KeyTrouble::no_home, "there is no " + home);
    if (!std::filesystem::exists(top)) make_stores(top);
  } catch (const std::system_error& error) {
    throw KeyStoreError(KeyTrouble::unreachable, top + ": " + error.what(), error.code().value());
  }
  return top + "/" + name_of(kind);
}

StoreSetup store_setup(StoreKind kind) {
  const KeyStore machine = KeyStore::machine();
  const std::string record = std::string("SOFTWARE\\QUARVEX\\registry\\") + name_of(kind);
  const auto text = [&](const char* name) { return machine.read(record + name).value_or(KeyValue()).data; };
  return {machine.contains(record), text("\\local_only") == "1", text("\\home"), store_folder(kind)};
}

}  // namespace qvx
