#ifndef QVX_WALLET_H
#define QVX_WALLET_H

#include <stdint.h>

#include "qvx/export.h"

// Wallets: keys, certificates and secrets that are kept together. The functions of qvx/clsw.h keep them in a
// registry. A key record (qvx/clsxsec.h) with an open wallet signs and verifies; examples/signed_document.c
// shows all of it. One thread at a time may use a wallet.
//
// Results: 0 done; 10000 the wallet has too many keys; 10003 nowhere to put what was asked for; 10004 no
// memory; 10005 input or output; 10010 not an open wallet, not a wallet's image, or a password that doesn't
// fit; 10013 not a private key, or not the certificate's; 10014 not a certificate.

typedef struct qvx_wallet qvx_wallet;

/// An empty wallet; null when there is no memory.
QVX_API qvx_wallet* qvx_wallet_create(void);

/// Opens the bytes of a wallet: a PKCS #12 file, as `openssl pkcs12 -export` makes it, or what
/// qvx_wallet_image made. One that would take minutes to decrypt is refused, and one that is encrypted with
/// RC2, as OpenSSL did before version 3. On failure `wallet` is null.
QVX_API uint64_t qvx_wallet_open(const void* image, uint32_t length, const char* password,
                                 qvx_wallet** wallet);

/// Puts in a private key (PKCS #8 or PKCS #1) with its certificate (X.509, DER), in the place of those with
/// the same name. The first one is the wallet's own.
QVX_API uint64_t qvx_wallet_put_key(qvx_wallet* wallet, const void* key, uint32_t key_length,
                                    const void* certificate, uint32_t certificate_length);

/// Puts in the certificate of somebody whom the wallet's owner trusts.
QVX_API uint64_t qvx_wallet_put_trusted(qvx_wallet* wallet, const void* certificate, uint32_t length);

/// Gives the bytes of a wallet, which the caller releases with free(). Without a password they open for
/// everybody who can read them, so keep them where few can.
QVX_API uint64_t qvx_wallet_image(qvx_wallet* wallet, const char* password, void** image, uint32_t* length);

QVX_API uint64_t qvx_wallet_close(qvx_wallet* wallet);

#endif
