#pragma once

#include <string>

#include "platform/unique_fd.h"

namespace qvx {

// Changes of a store are prepared in folders that only their account can write, so what others put beside
// them costs nothing.

/// The folder below a store's root where all accounts may work.
inline constexpr char kWorkFolder[] = ".work";

/// The name of this account's folder in the shared one.
std::string own_number();

UniqueFd open_shared_place(int root);

// The folder of this account. Strangers can take its name in the shared one, but who has rights to the store
// itself gets one beside that. Nothing when there is none, or it can't be made.
UniqueFd open_own_place(int root);
UniqueFd make_own_place(int root);

}  // namespace qvx
