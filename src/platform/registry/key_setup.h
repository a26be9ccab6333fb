#pragma once

#include <functional>
#include <string>

#include "platform/registry/key_store.h"

namespace qvx {

/// In a store's folder while it is being filled from a backup.
inline constexpr char kImportingFile[] = ".importing";

/// The folder of a store. The first program with the right makes all stores of the machine at once, so one
/// that is absent later is out of reach (not mounted, for instance) and never replaced by an empty one.
std::string store_folder(StoreKind kind);

/// Makes the folder of a store, in which `fill` has put keys before others find it.
void make_store(int above, const std::string& path, const std::function<void(int root)>& fill);

}  // namespace qvx
