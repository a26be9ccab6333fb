/*
 * Throws failures that carry a code, and maps errno values to the library's codes in two steps:
 * szelkret_of gives the transports' code, zelkConvertSret the library's. ECONNREFUSED, for
 * instance, becomes 28 and then zelkretConnectionRefused.
 */
#include "zelk/core/failure.h"

#include <cerrno>
#include <cstdarg>

#include "platform/text.h"
#include "zelk/core/trace.h"

namespace qvx::zelk {

void refuse(const WorkAt& at, uint32_t code, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  std::string text = vformat(format, arguments);
  va_end(arguments);
  // The finished text is passed as an argument of "%s", so percent signs in it aren't taken for a
  // format.
  if (at.work.library->wants(kFieldException, 2))
    trace_code(at.work, kFieldException, 2, at.site, code, "%s", text.c_str());
  throw Failure(code, std::move(text));
}

uint32_t szelkret_of(int error) {
  switch (error) {
    case 0:
      return 0;
    case EAGAIN:
    case EINPROGRESS:
      return 23;
    case EPROTOTYPE:
      return 7;
    case EACCES:
      return 9;
    case ENOSYS:
      return 10;
    case ECONNRESET:
    case EPIPE:
      return 12;
    case EADDRINUSE:
      return 25;
    case ECONNREFUSED:
      return 28;
    case EADDRNOTAVAIL:
      return 29;
    case ETIMEDOUT:
      return 31;
    case EHOSTUNREACH:
    case ENETUNREACH:
      return 32;
    case ECONNABORTED:
      return 33;
    // Any other errno ends as 1, which zelkConvertSret turns into zelkretFail.
    default:
      return 1;
  }
}

// Codes returned as they are have the same number on both sides; those without a case, such as 16,
// become zelkretFail.
uint32_t zelkConvertSret(uint32_t code) {
  switch (code) {
    case 0:
    case 3:
    case 4:
    case 5:
    case 7:
    case 8:
    case 9:
    case 10:
    case 11:
    case 12:
    case 13:
    case 14:
    case 15:
      return code;
    case 6:
      return zelkretTypeMismatch;
    case 21:
      return zelkretTimeout;
    case 23:
      return zelkretRequestPending;
    case 24:
      return zelkretPosted;
    case 25:
      return zelkretAddressInUse;
    case 28:
      return zelkretConnectionRefused;
    case 29:
      return zelkretAddressNotAvailable;
    case 30:
      return zelkretEndpointNotAvailable;
    case 31:
    // ETIMEDOUT arrives here as 31 and so counts as a failed connection; zelkretTimeout comes from
    // 21 alone.
    case 33:
      return zelkretConnectionFailed;
    case 32:
      return zelkretHostUnreachable;
    default:
      return zelkretFail;
  }
}

}  // namespace qvx::zelk
