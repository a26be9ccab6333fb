#ifndef QVX_CLSKIVEO_KEY_H
#define QVX_CLSKIVEO_KEY_H

#include "qvx/clskiveo.h"
#include "qvx/wallet.h"

// Keys of the profile service: wallets, providers that know where one kind of wallet lies, and the keys with
// which a context signs and verifies. Identities are those of qvx/clskiveo.h. One thread at a time may use a
// wallet, a record or a provider.
//
// A node's wallets lie in HOME/kiveo/HOST/wallets/NAME/cwallet.sso, where HOME is what QVX_VOREL_HOME says,
// or else QUARVEX_HOME, and HOST this node's name without its domain:
//
//   NAME   identity              its own certificate   the one that it trusts
//   peer   CLSKIVEO_PEER         CN=Kiveo_peer         CN=Kiveo_pa
//   pa     CLSKIVEO_AUTHORITY    CN=Kiveo_pa           CN=Kiveo_peer
//   prdr   CLSKIVEO_PRODUCER     CN=Kiveo_peer         CN=Kiveo_peer
//   root   CLSKIVEO_ROOT         CN=Kiveo_root         CN=Kiveo_root
//
// That of root has a password and is ewallet.p12. qvx/wallet.h makes such files. In a registry the wallets
// are called "kiveo_wallet_NAME"; the first one is made with clsw_OpenWallet and CLSW_CREATE (qvx/clsw.h).

/// What a key record (qvx/clsxsec.h) is asked for.
enum {
  CLSKIVEO_KEY_NONE = 0,
  CLSKIVEO_KEY_PRIVATE = 1,
  CLSKIVEO_KEY_PUBLIC = 2,
  CLSKIVEO_KEY_CERTIFICATE = 3,
  CLSKIVEO_KEY_TRUSTED_PUBLIC = 4,       ///< of somebody whom the wallet's owner trusts
  CLSKIVEO_KEY_TRUSTED_CERTIFICATE = 5,  ///< the same
  CLSKIVEO_KEY_IMAGE = 6,                ///< the wallet's bytes
  CLSKIVEO_KEY_WALLET = 7                ///< the wallet itself
};

// Wallets
// ----------------------------------------------------------------------------------------------------------
//
// `call` and `code` (may be null) receive the name of the step that failed and its number. `security` may be
// anything.

/// Gives a pointer that stands for the security functions, and takes it back.
QVX_API uint32_t clskiveowu_DrovaInit(clskiveocx* context, void** security, const char** call,
                                      uint32_t* code);
QVX_API uint32_t clskiveowu_DrovaTerm(clskiveocx* context, void** security, const char** call,
                                      uint32_t* code);

/// Opens the wallet in a directory ("/some/where" or "file:/some/where"): ewallet.p12 with a password,
/// cwallet.sso without one. 66 when there is none. `locking` has no effect.
QVX_API uint32_t clskiveowu_walletfopen(clskiveocx* context, void* security, const char* directory,
                                        const char* password, uint32_t locking, qvx_wallet** wallet);
QVX_API uint32_t clskiveowu_walletcreate(clskiveocx* context, void* security, const void* image,
                                         uint32_t size, const char* password, qvx_wallet** wallet,
                                         const char** call, uint32_t* code);
QVX_API uint32_t clskiveowu_walletterminate(clskiveocx* context, void* security, qvx_wallet** wallet,
                                            const char** call, uint32_t* code);

/// Takes what `type` (CLSKIVEO_KEY_...) names out of a wallet. `subject` ("CN=Kiveo_peer") picks one of its
/// identities; null is the wallet's own. A record of the wallet itself owns it, and `*wallet` is null then;
/// after a failure the record is empty and the wallet the caller's.
QVX_API uint32_t clskiveowu_getcertkey(clskiveocx* context, uint32_t identity, uint32_t type, void* security,
                                       qvx_wallet** wallet, const char* subject, clsxsecCK* record,
                                       const char** call, uint32_t* code);
QVX_API uint32_t clskiveowu_copycertkey(clskiveocx* context, void* security, const clsxsecCK* source,
                                        clsxsecCK* destination, const char** call, uint32_t* code);
QVX_API uint32_t clskiveowu_freecertkey(clskiveocx* context, void* security, clsxsecCK* record,
                                        const char** call, uint32_t* code);

// Providers
// ----------------------------------------------------------------------------------------------------------

typedef struct clskiveok clskiveok;

/// What every provider can do. `readf` fills a record of one of the types above, `termf` ends the provider.
typedef struct clskiveokops {
  uint32_t (*readf)(clskiveok* provider, uint32_t identity, uint32_t type, clsxsecCK* record);
  uint32_t (*settracef)(clskiveok* provider, uint32_t level);
  uint32_t (*termf)(clskiveok* provider);
} clskiveokops;

/// Make a provider: for files with keys (which delivers none), for the wallet files of an identity below the
/// home, for the wallets of a directory, and for wallets in the node's own (L) and the cluster's (G)
/// registry. `locator` and `password` may be null. 56 may come with a provider, which tries again when it's
/// used; only a context with clskiveo_InitDaemon ever reaches the cluster's.
QVX_API uint32_t clskiveokFProviderInit(clskiveocx* context, uint32_t identity, const char* password,
                                        const char* locator, const clskiveokops** operations,
                                        clskiveok** provider);
QVX_API uint32_t clskiveokWFProviderInit(clskiveocx* context, uint32_t identity, const char* password,
                                         const char* locator, const clskiveokops** operations,
                                         clskiveok** provider);
QVX_API uint32_t clskiveokWFProviderDirInit(clskiveocx* context, const char* password, const char* locator,
                                            const char* directory, const clskiveokops** operations,
                                            clskiveok** provider);
QVX_API uint32_t clskiveokWWLProviderInit(clskiveocx* context, uint32_t identity, const char* password,
                                          const char* locator, const clskiveokops** operations,
                                          clskiveok** provider);
QVX_API uint32_t clskiveokWWGProviderInit(clskiveocx* context, uint32_t identity, const char* password,
                                          const char* locator, const clskiveokops** operations,
                                          clskiveok** provider);

/// Open, store and remove an identity's wallet in a provider's registry. Only one that is there can be
/// stored.
QVX_API uint32_t clskiveokww_clsw2wallet(clskiveok* provider, uint32_t identity, const char* password,
                                         qvx_wallet** wallet);
QVX_API uint32_t clskiveokww_wallet2clsw(clskiveok* provider, uint32_t identity, const char* password,
                                         qvx_wallet* wallet);
QVX_API uint32_t clskiveokww_clswdelwallet(clskiveok* provider, uint32_t identity, const char* password);

/// Reads an identity's wallet from where a text says: "file:" or "w-fs:" with a directory, or "cw-fs:" (the
/// home), "cw-lr:" (the node's registry) or "cw-cr:" (the cluster's) with "peer", "pa", "prdr" or "root". In
/// the home any other name, also a misspelt one, stands for the context's own identity; in a registry
/// `identity` decides. A text without such a beginning is a directory. clskiveokCKFree releases the record.
QVX_API uint32_t clskiveokRLGetCK(clskiveocx* context, const char* locator, const char* password,
                                  uint32_t identity, clsxsecCK** record);

/// Release a record that was handed out; what is in the caller's own record; and copy one.
QVX_API uint32_t clskiveokCKFree(clskiveocx* context, clsxsecCK** record);
QVX_API uint32_t clskiveokCKDispose(clskiveocx* context, clsxsecCK* record);
QVX_API uint32_t clskiveokCKCopy(clskiveocx* context, const clsxsecCK* source, clsxsecCK* destination);

// The keys of a context
// ----------------------------------------------------------------------------------------------------------

/// Asks the context's providers in turn. clskiveokCKFree releases the record.
QVX_API uint32_t clskiveo_getCK(clskiveocx* context, uint32_t identity, uint32_t type, clsxsecCK** record);

/// The security context of CLSKIVEO_PEER or CLSKIVEO_AUTHORITY, which stays the context's. 9 for others, 3
/// when there is none. From now on its keys are the caller's affair: otherwise wallets that are renewed, or
/// made later, are read when a signature needs them.
QVX_API uint32_t clskiveo_GetSecCtx(clskiveocx* context, uint32_t identity, clsxsecctx** security);

/// Gives an identity other keys, which stay also when wallets are renewed; null removes one. No other thread
/// may sign or verify meanwhile.
QVX_API uint32_t clskiveo_setAuthority(clskiveocx* context, uint32_t identity, const clsxsecCK* private_key,
                                       const clsxsecCK* public_key);

#endif
