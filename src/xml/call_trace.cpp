/*
 * Traces a call's entry when the object is built and its return at `exit`, from level 4 on. No
 * destructor does this, so a return that bypasses `exit` leaves no exit line.
 */
#include "xml/call_trace.h"

namespace qvx {

CallTrace::CallTrace(const TraceTarget& target, const char* function, const char* source, int line)
    : target_(target), function_(function), source_(source) {
  if (target.level < 4) return;
  clsxutil_Tprintf(target.cb, function, target.component, 4, "[at %s:%d] ENTRY", source, line);
}

uint64_t CallTrace::exit(uint64_t result, int line) const {
  if (target_.level >= 4) {
    clsxutil_Tprintf(target_.cb, function_, target_.component, 4, "[at %s:%d] EXIT return (%u) %s ", source_,
                     line, unsigned(result), clsxutil_getErrStr(result));
  }
  return result;
}

}  // namespace qvx
