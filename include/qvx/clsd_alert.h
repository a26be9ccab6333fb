#ifndef QVX_CLSD_ALERT_H
#define QVX_CLSD_ALERT_H

#include <stdint.h>

#include "qvx/export.h"

// Alerts: the few messages that an operator must see. An alert is a numbered message; the arguments that
// follow the number are what its text asks for: const char* for %s, int for %d, unsigned for %u. Line ends
// within them cannot forge another alert. clsem_getMsgStr (qvx/clsem_gen.h) tells the text of a number;
// without one the alert says that there is no such message.
//
// Results: the length of the alert; 1023 when it was too long and was cut; 0 when there is no alert log; -4
// when the diagnostic service (qvx/clsd_service.h) is not running, or the call comes from a file function of
// the caller's, or back from his function for alerts; -1 without memory. What the alert log doesn't take
// later goes to standard error.

/// Messages of the product VOREL, with a date stamp or without.
QVX_API int32_t clsd_alertprintft(int32_t number, ...);
QVX_API int32_t clsd_alertprintf(int32_t number, ...);

/// Messages of any product and facility; null is "VOREL".
QVX_API int32_t clsd_malertprintft(const char* product, const char* facility, int32_t number, ...);
QVX_API int32_t clsd_malertprintf(const char* product, const char* facility, int32_t number, ...);

#endif
