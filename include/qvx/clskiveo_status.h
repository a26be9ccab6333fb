#ifndef QVX_CLSKIVEO_STATUS_H
#define QVX_CLSKIVEO_STATUS_H

#include <stdint.h>

#include "qvx/export.h"

/// Results of the profile service. Message 7000 + code of the product VOREL says what each one means.
typedef enum clskiveoerr {
  CLSKIVEO_OK = 0,
  CLSKIVEO_ERR = 1,  ///< a failure without a more precise code
  CLSKIVEO_MEMORY = 2,
  CLSKIVEO_INIT_FAILED = 3,  ///< something that the call needs was never set up
  CLSKIVEO_UNSUPPORTED = 4,
  CLSKIVEO_NOT_FOUND = 5,
  CLSKIVEO_BUFSIZ = 6,  ///< a buffer is too small
  CLSKIVEO_IO = 7,
  CLSKIVEO_PERMS = 8,   ///< the caller has no right to do that
  CLSKIVEO_BAD_ID = 9,  ///< an identity that doesn't exist
  CLSKIVEO_NO_KEY = 10,
  CLSKIVEO_BAD_KEY = 11,
  CLSKIVEO_NO_HOSTNAME = 12,
  CLSKIVEO_NO_DAEMON = 13,  ///< no profile daemon was found
  CLSKIVEO_BAD_VALUE = 14,
  CLSKIVEO_BAD_HOST = 15,
  CLSKIVEO_BAD_AUTH = 16,
  CLSKIVEO_NOT_MEMBER = 17,
  CLSKIVEO_DUPLICATE = 25,    ///< the same version of the profile is there already
  CLSKIVEO_NO_PROFILE = 26,   ///< there is none to hand out or to send
  CLSKIVEO_BAD_PROFILE = 27,  ///< not XML, or without what every profile has
  CLSKIVEO_TOO_BIG = 28,
  CLSKIVEO_TOO_OLD = 29,  ///< there is a newer version of the profile
  CLSKIVEO_NOT_SAVED = 30,
  CLSKIVEO_CALL_AGAIN = 31,
  CLSKIVEO_DUPLICATE_VAL = 32,
  CLSKIVEO_TIMEOUT = 33,
  CLSKIVEO_XML_ERR = 40,
  CLSKIVEO_XML_NWF = 41,
  CLSKIVEO_XML_SOAP = 42,
  CLSKIVEO_COMM_TIMEOUT = 47,
  CLSKIVEO_COMM_ERR = 48,
  CLSKIVEO_RD_ERR = 53,  ///< resource discovery failed
  CLSKIVEO_RD_URL = 54,
  CLSKIVEO_PEGRA_INIT = 56,    ///< a registry cannot be opened
  CLSKIVEO_PEGRA_REINIT = 57,  ///< a registry cannot be opened again
  CLSKIVEO_PEGRA_ERR = 58,
  CLSKIVEO_PEGRA_NOSRV = 59,  ///< a registry cannot be reached yet
  CLSKIVEO_WALLET_ERR = 65,
  CLSKIVEO_WALLET_NONE = 66,
  CLSKIVEO_WALLET_PASS = 67,
  CLSKIVEO_WALLET_BIG = 68,
  CLSKIVEO_WALLET_BAD = 69,
  CLSKIVEO_WALLET_VKEY = 70,  ///< no such private key in the wallet
  CLSKIVEO_WALLET_UKEY = 71,  ///< no such public key in the wallet
  CLSKIVEO_WALLET_CERT = 72,  ///< no such certificate in the wallet
  CLSKIVEO_CRYPTO_INIT = 76,
  CLSKIVEO_CRYPTO_ERR = 77,
  CLSKIVEO_DSIG_TOO_MANY = 80,
  CLSKIVEO_SIG_UNSIGNED = 85,
  CLSKIVEO_SIG_INVALID = 86,
  CLSKIVEO_SIG_VALPEER = 87,  ///< signed by the node's own identity
  CLSKIVEO_SIG_VALAUTH = 88,  ///< signed by the profile authority
  CLSKIVEO_SIG_WALLETDIF = 89,
  CLSKIVEO_USAGE = 95,
  CLSKIVEO_VERSION = 96
} clskiveoerr;

/// The name of a result; "CLSKIVEO_unknown" for any other number.
QVX_API const char* clskiveo_getErrStr(uint32_t code);

#endif
