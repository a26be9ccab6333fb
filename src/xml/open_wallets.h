#pragma once

#include "platform/handle_table.h"
#include "platform/wallet/wallet.h"
#include "qvx/wallet.h"

namespace qvx {

/// The wallets that callers hold.
inline auto& open_wallets() { return HandleTable<qvx_wallet, Wallet>::only(); }

}  // namespace qvx
