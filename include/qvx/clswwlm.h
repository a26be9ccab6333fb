#ifndef QVX_CLSWWLM_H
#define QVX_CLSWWLM_H

#include "qvx/clsw.h"

// Secrets under aliases, in wallets of three types: "DOLMARADMIN", "DOLMARUSER" and, one for each database,
// "DOLMARDB". `database` matters only for the last, and its case doesn't: "db1" and "DB1" share a wallet,
// where the second secret under an alias replaces the first. The wallets have no password; their keys' rights
// protect them. Aliases are UTF-8 texts. Without an alias a call is about the whole wallet.

enum {
  CLSWWLM_ASK = 0x400000,         ///< clswwlm_ManageWallet: ask for the secret on the terminal
  CLSWWLM_GIVE_SECRET = 0x800000  ///< clswwlm_QueryWallet
};

/// Whether there is such a wallet or alias: CLSW_NOT_FOUND only when there is none. Gives the secret if asked
/// to; `length` is the size of the buffer before the call and the secret's length after it, also when it
/// didn't fit. A zero byte follows when there is room.
QVX_API uint32_t clswwlm_QueryWallet(clswctx* context, const char* type, const char* database,
                                     const char* alias, char* secret, uint32_t* length, uint32_t flags,
                                     char* error, uint32_t error_size);

/// Stores a secret of at most 511 characters. With CLSW_CREATE a missing wallet is made.
QVX_API uint32_t clswwlm_ManageWallet(clswctx* context, const char* type, const char* database,
                                      const char* alias, const char* secret, uint32_t unused, uint32_t flags,
                                      char* error, uint32_t error_size);

/// CLSW_WALLET when the wallet has no such alias.
QVX_API uint32_t clswwlm_DeleteWallet(clswctx* context, const char* type, const char* database,
                                      const char* alias, char* error, uint32_t error_size);

#endif
