#ifndef QVX_CLSKIVEO_SIGNATURE_H
#define QVX_CLSKIVEO_SIGNATURE_H

#include "qvx/clskiveo_profile.h"
#include "qvx/clsxsec.h"

// Signatures of profiles. A profile has one, over all that it holds, made by a node (CLSKIVEO_PEER) or by the
// profile authority (CLSKIVEO_AUTHORITY).

/// Signs a profile, in place of the signature that it has. With `copy` the profile stays as it is, and
/// `signed_profile` (may be null) gets a signed one. 28 when the text would be longer than 1 MiB; after a
/// failure the profile is as before.
QVX_API uint32_t clskiveo_profileSign(clskiveop* profile, uint32_t identity, uint32_t copy,
                                      clskiveop** signed_profile);

/// The same with a key of the caller's:
///
///   const clsxsecCK key = {.kind = CLSXSEC_RSA_PRIVATE, .data = der, .length = size};
QVX_API uint32_t clskiveo_profileCKSign(clskiveop* profile, uint32_t identity, const clsxsecCK* key,
                                        uint32_t copy, clskiveop** signed_profile);

/// Tells who of `identities` (bits) signed a profile: CLSKIVEO_SIG_VALPEER or CLSKIVEO_SIG_VALAUTH. Every
/// other result means that it must not be believed; 0 that nobody was asked for.
QVX_API uint32_t clskiveo_profileVerify(clskiveop* profile, uint32_t identities);

/// The same with a key of the caller's. Ask for the one identity that it belongs to: the key doesn't tell.
QVX_API uint32_t clskiveo_profileCKVerify(clskiveop* profile, uint32_t identities, const clsxsecCK* key);

/// The canonical text (qvx/clsxc14n.h), released with clskiveoFree. `prefixes` stand between commas and may
/// be null. With `discard_whitespace` texts of nothing else are left out.
QVX_API uint32_t clskiveo_profileC14N(clskiveop* profile, uint32_t exclusive, const char* prefixes,
                                      uint32_t comments, uint32_t discard_whitespace, char** text);

#endif
