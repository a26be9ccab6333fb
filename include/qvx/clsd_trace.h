#ifndef QVX_CLSD_TRACE_H
#define QVX_CLSD_TRACE_H

#include <stdint.h>

#include "qvx/clsd_component.h"
#include "qvx/export.h"

// Binary trace records. Each component keeps its latest ones in memory, at the cost of a copy; clsdflush
// writes them to the trace file when something went wrong. Null is the default component. Without a running
// diagnostic service nothing happens.

/// Makes a record of at most 48 bytes when the component's binary tracing is on, clsdallcomp()'s too, and its
/// trace level is not below `level`.
QVX_API void clsdtrace(clsdcid* component, uint32_t id, uint32_t level, const void* data, int32_t length);

/// Writes the records of a component, or with clsdallcomp() of all. They stay in memory.
QVX_API void clsdflush(clsdcid* component);

/// What a component registers as its caller value to word its own records: one line without a line end.
typedef void (*clsdformatter)(uint32_t id, const void* data, char* output, uint32_t size);

#endif
