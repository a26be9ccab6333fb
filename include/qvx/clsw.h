#ifndef QVX_CLSW_H
#define QVX_CLSW_H

#include <stdint.h>

#include "qvx/export.h"
#include "qvx/wallet.h"

// Wallets in the cluster's or the node's registry, where every node or every program finds them. One thread
// at a time may use a context. Error buffers may be null; they are filled after a failure. What the registry
// said stands behind the message: "CLSW-12: The caller has no right to the wallet: 5, ...".

/// Results of this header and of qvx/clswwlm.h.
enum {
  CLSW_OK = 0,
  CLSW_NAME_TOO_LONG = 1,  ///< not in use: such a name is CLSW_INVALID
  CLSW_NO_MEMORY = 2,      ///< also: the buffer for a secret is too small
  CLSW_REGISTRY = 3,
  CLSW_WALLET = 4,  ///< a wallet cannot be read, written or closed
  CLSW_NULL = 5,
  CLSW_NO_CONTEXT = 6,  ///< the context was terminated
  CLSW_INVALID = 7,     ///< an argument, a name that is too long, or a password that doesn't fit
  CLSW_EXISTS = 8,      ///< there was such a wallet already, and it was opened
  CLSW_NOT_FOUND = 9,
  CLSW_LANGUAGE = 10,
  CLSW_WRONG_TYPE = 11,  ///< the registry's key holds something else
  CLSW_NO_RIGHT = 12,
  CLSW_SYSTEM = 13
};

/// Flags of clsw_Initialize.
enum {
  CLSW_CLUSTER = 1,
  CLSW_LOCAL = 2,
  CLSW_UNTHREADED = 8,
  CLSW_THREADED = 16,
  CLSW_OWN_SECURITY = 128  ///< for callers without a security context
};

/// Flags of work on a wallet.
enum { CLSW_CREATE = 0x20, CLSW_GROUP_READ = 0x40, CLSW_GROUP_WRITE = 0x100, CLSW_CHANGE_PASSWORD = 0x200 };

typedef struct clswctx clswctx;

/// `security_context` may be anything; null only with CLSW_OWN_SECURITY.
QVX_API uint32_t clsw_Initialize(clswctx** context, void* security_context, char* error, uint64_t error_size,
                                 uint32_t flags);
QVX_API uint32_t clsw_Terminate(clswctx* context, uint32_t flags);

/// Opens a wallet, which the caller closes with qvx_wallet_close. It's a copy: what is put into it stays only
/// when it's saved. A password is needed for one that was stored with it. A name has no dot and at most 255
/// bytes, of which all but ASCII letters, digits, "-" and "_" count three times.
///
/// With CLSW_CREATE a missing wallet is made. The answer is then CLSW_EXISTS for one that was there, and
/// CLSW_REGISTRY in place of CLSW_NO_RIGHT for one that the caller may not read. The owner of a new wallet
/// may do all with it, `group` what the flags say, others nothing.
QVX_API uint32_t clsw_OpenWallet(clswctx* context, const char* name, const char* password, const char* group,
                                 qvx_wallet** wallet, char* error, uint64_t error_size, uint32_t flags);

/// Stores a wallet in the place of the one that is there and has this password, which it keeps: null for one
/// without. Of two programs that save at once, the last one wins.
QVX_API uint32_t clsw_SaveWallet(clswctx* context, const char* name, const char* password, qvx_wallet* wallet,
                                 char* error, uint64_t error_size, uint32_t flags);

/// The same; with CLSW_CHANGE_PASSWORD the wallet gets a new password, or none.
QVX_API uint32_t clsw_SaveWallet2(clswctx* context, const char* name, const char* password,
                                  const char* new_password, qvx_wallet* wallet, char* error,
                                  uint64_t error_size, uint32_t flags);
QVX_API uint32_t clsw_DeleteWallet(clswctx* context, const char* name, const char* password, char* error,
                                   uint64_t error_size);

#endif
