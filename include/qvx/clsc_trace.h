#ifndef QVX_CLSC_TRACE_H
#define QVX_CLSC_TRACE_H

#include "qvx/clsc.h"

// A look into the message layer.

/// Sets the trace level (0 to 4) and that of the network below. Level 0 takes the number in CLSC_TRACE_LVL,
/// or CLSC_NSTRACE_LVL. The network's lines go to "clscns_PID.trc" in `directory`, else in the log directory.
QVX_API void clsctrace(clscctx* context, uint16_t level, uint16_t option, uint32_t network_level,
                       const char* directory, const char* file);

/// Takes over the level that the named component ("COMMVOREL", "COMMNS") now has in the diagnostic service.
QVX_API void clscparse_dbgcmd(const char* component, void* unused, uint32_t caller);

/// Dump what a record holds, through a printf-like writer or, without one, the trace.
QVX_API void clscctxDump(clsctracefn writer, void* argument, const char* label, clscctx* context);
QVX_API void clscugblmDump(clsctracefn writer, void* argument, const char* label, clscugblm* block);
QVX_API void clscconDump(clsctracefn writer, void* argument, const char* label, clsccon* connection);

/// The name of a generic cluster return code.
QVX_API const char* clsret_translate(uint32_t code);

#endif
