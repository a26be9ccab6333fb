#ifndef QVX_CLSXSEC_H
#define QVX_CLSXSEC_H

#include "qvx/clsxbuf.h"

// Keys, and what is done with them. Results are those of qvx/clsxutil.h. A context, and the records and
// buffers handed to a call, are used by one thread at a time.

/// What a key record holds. Private keys sign, public ones verify.
enum {
  CLSXSEC_EMPTY = 0,
  CLSXSEC_RSA_PRIVATE = 1,   ///< PKCS #8 or PKCS #1
  CLSXSEC_RSA_PUBLIC = 2,    ///< SubjectPublicKeyInfo or PKCS #1
  CLSXSEC_DSA_PRIVATE = 3,   ///< PKCS #8 or OpenSSL's own form
  CLSXSEC_DSA_PUBLIC = 4,    ///< SubjectPublicKeyInfo
  CLSXSEC_CERTIFICATE = 5,   ///< X.509, DER: only for clsxsec_SetCtxCK, whose context then verifies
  CLSXSEC_WALLET_IMAGE = 6,  ///< gives the public key of the trusted certificate that `name` names; so does 7
  CLSXSEC_OWN_WALLET = 8,    ///< an open wallet (`qvx_wallet*`), for its own key: signs and verifies
  CLSXSEC_TRUSTING_WALLET = 9  ///< an open wallet, for the trusted certificate that `name` names
};

/// A key, a certificate or a wallet. A certificate is named by its whole subject, as
/// `openssl x509 -noout -subject -nameopt RFC2253` shows it.
typedef struct clsxsecCK {
  uint32_t kind;
  void* data;
  uint32_t length;       ///< of the data; 0 for an open wallet
  const char* password;  ///< of a wallet image; null for one that needs none. Never owned by the record.
  const char* name;      ///< "CN=Kiveo_peer", or null: picks or checks a certificate
  uint32_t identity;     ///< this and the next word belong to the profile service
  uint32_t record_type;
} clsxsecCK;

/// Has room for one private and one public key.
typedef struct clsxsecctx clsxsecctx;

/// What a key is asked for, and the only method for that.
enum { CLSXSEC_SIGN = 1, CLSXSEC_VERIFY = 2 };
enum { CLSXSEC_METHOD = 1 };

/// What a signature turned out to be.
enum { CLSXSEC_UNDECIDED = 0, CLSXSEC_VALID = 1, CLSXSEC_INVALID = 2 };

/// `security_context` may be anything or null. `level` is that of the traces.
QVX_API uint64_t clsxsec_Init(const clscb* cb, uint32_t flags, uint32_t level, void* security_context,
                              clsxsecctx** context);
QVX_API uint64_t clsxsec_Term(clsxsecctx** context);

/// The security context that was given to clsxsec_Init, or a pointer that stands for one.
QVX_API void* clsxsec_GetDrovaContext(const clsxsecctx* context);

/// Number and name of the step at which the last key could not be loaded; 0 and null when it could, or when
/// it was refused before any step. What fails with a key that was loaded is only traced.
QVX_API uint64_t clsxsec_GetDrovaErrorInfo(const clsxsecctx* context, uint32_t* number,
                                           const char** function);

/// Loads a record: a key takes its place, a wallet both. Nothing happens with a record without data. DSA keys
/// cannot be loaded, clsxsec_CKSign and clsxsec_CKVerify take them directly.
QVX_API uint64_t clsxsec_SetCtxCK(clsxsecctx* context, const clsxsecCK* key);

/// Loads both records; the place of one that is null becomes empty.
QVX_API uint64_t clsxsec_SetCtxCKPair(clsxsecctx* context, const clsxsecCK* private_key,
                                      const clsxsecCK* public_key);
QVX_API uint64_t clsxsec_ClearCtxCK(clsxsecctx* context, uint32_t clear_private, uint32_t clear_public);

/// Makes a copy with memory and wallet of its own, empty after a failure. Only the password is shared, and
/// the words of the profile service stay as they are. `function` and `number` may be null; they hear of the
/// step that failed.
QVX_API uint64_t clsxsec_CopyCK(const clscb* cb, void* security_context, const clsxsecCK* source,
                                clsxsecCK* destination, const char** function, uint32_t* number);

/// Releases what a copy holds: data and name from malloc(), or an open wallet. A record without data is left
/// alone.
QVX_API uint64_t clsxsec_DisposeCK(const clscb* cb, void* security_context, clsxsecCK* key,
                                   const char** function, uint32_t* number);

/// Whether a record, or what a context has loaded, can serve to sign or to verify.
QVX_API uint64_t clsxsec_CKCheckDSigReady(clsxsecctx* context, uint32_t method, uint32_t operation,
                                          const clsxsecCK* key);
QVX_API uint64_t clsxsec_CheckCtxDSigReady(clsxsecctx* context, uint32_t method, uint32_t operation);

/// Sign with SHA-1, with a record or with the private key of the context. The buffer has 64 bytes at least
/// (48 for DSA) and room for the whole signature. clsxsec_CKSign refuses an open wallet (10013), as
/// clsxsec_CKVerify does (10015): clsxsec_SetCtxCK loads it for the other two.
QVX_API uint64_t clsxsec_CKSign(clsxsecctx* context, const clsxsecCK* key, const void* data, uint32_t length,
                                void* signature, uint32_t size, uint32_t* signature_length);
QVX_API uint64_t clsxsec_CtxCKSign(clsxsecctx* context, const void* data, uint32_t length, void* signature,
                                   uint32_t size, uint32_t* signature_length);

/// Verify with a record or with the public key of the context. An invalid signature is told by `status`, not
/// by the result; only one that no such key could have made gives CLSXERR_SEC_BSAFE_DATA too.
QVX_API uint64_t clsxsec_CKVerify(clsxsecctx* context, const clsxsecCK* key, const void* data,
                                  uint32_t length, const void* signature, uint32_t signature_length,
                                  uint32_t* status);
QVX_API uint64_t clsxsec_CtxCKVerify(clsxsecctx* context, const void* data, uint32_t length,
                                     const void* signature, uint32_t signature_length, uint32_t* status);

/// Replace the content of a buffer by its digest; it is empty after a failure.
QVX_API uint64_t clsxsec_DigestMD5(clsxbuf* buf);
QVX_API uint64_t clsxsec_DigestSha1(clsxbuf* buf);

// These make a buffer, or null.
QVX_API uint64_t clsxsec_CreateDigestMD5(const clsxbuf* source, clsxbuf** pbuf);
QVX_API uint64_t clsxsec_CreateDigestSha1(const clsxbuf* source, clsxbuf** pbuf);

/// Base64. With line breaks a newline stands between lines of 64 characters, none at the end. Decoding skips
/// white space and fails only when nothing could be decoded.
QVX_API uint64_t clsxsec_CreateEncodedBase64(const clsxbuf* source, uint32_t line_breaks, clsxbuf** pbuf);
QVX_API uint64_t clsxsec_CreateDecodedBase64(const clsxbuf* source, clsxbuf** pbuf);
QVX_API uint64_t clsxsec_DecodeBase64Buffer(const char* text, uint64_t length, clsxbuf* result);

#endif
