/*
 * Translates results of other libraries into the statuses of the exported functions, and a status
 * into text for people. Several foreign results share one status, so the way back isn't possible.
 */
#include "profile/core/failure.h"

#include "base/message_table.h"
#include "qvx/clsxutil.h"
#include "qvx/zelk_codes.h"

namespace qvx::profile {

uint32_t status_of_xml(uint64_t result) {
  switch (result) {
    case CLSXERR_OK:
      return CLSKIVEO_OK;
    case CLSXERR_MEMORY:
      return CLSKIVEO_MEMORY;
    case CLSXERR_IO:
      return CLSKIVEO_IO;
    case CLSXERR_XMLERR:
      return CLSKIVEO_XML_ERR;
    case CLSXERR_SEC_NO_WALLET:
    case CLSXERR_SEC_NO_PRIVATE_KEY:
    case CLSXERR_SEC_NO_PUBLIC_KEY:
      return CLSKIVEO_NO_KEY;
    case CLSXERR_SEC_NO_PERSONA:
    case CLSXERR_SEC_NO_IDENTITY:
    case CLSXERR_SEC_NO_CERTIFICATE:
      return CLSKIVEO_BAD_KEY;
    case CLSXERR_SEC_BSAFE_ERROR:
      return CLSKIVEO_CRYPTO_ERR;
    case CLSXERR_SEC_BSAFE_DATA:
      return CLSKIVEO_SIG_WALLETDIF;
    default:
      return CLSKIVEO_ERR;
  }
}

// A result without a case of its own counts as a failed communication, whereas status_of_xml falls
// back to the general CLSKIVEO_ERR.
uint32_t status_of_zelk(uint32_t result) {
  switch (result) {
    case zelkretSuccess:
      return CLSKIVEO_OK;
    case zelkretInitialization:
    case zelkretInvalidObject:
    case zelkretInvalidType:
    case zelkretInvalidAttribute:
    case zelkretAddressMismatch:
    case zelkretTypeMismatch:
    case zelkretPermissions:
    case zelkretNotImplemented:
    case zelkretNotSupported:
      return CLSKIVEO_ERR;
    case zelkretMoreData:
      return CLSKIVEO_BUFSIZ;
    case zelkretTimeout:
    case zelkretDaemonTimeout:
      return CLSKIVEO_COMM_TIMEOUT;
    case zelkretOutOfMemory:
      return CLSKIVEO_MEMORY;
    default:
      return CLSKIVEO_COMM_ERR;
  }
}

// The message number is 7000 plus the status, so status 5 reads message 7005. When the table has
// no such row, the short name from clskiveo_getErrStr stands in.
const char* status_text(uint32_t status) {
  constexpr int kFirst = 7000;
  const MessageRow* const row = find_messages("VOREL", "VOREL")->find(kFirst + int(status));
  return row ? row->text : clskiveo_getErrStr(status);
}

}  // namespace qvx::profile
