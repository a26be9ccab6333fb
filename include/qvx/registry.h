#ifndef QVX_REGISTRY_H
#define QVX_REGISTRY_H

#include <stddef.h>
#include <stdint.h>

#include "qvx/export.h"

// The cluster's and the node's registry: keys with dotted names ("SYSTEM.css.node"), each with one value. The
// machine's own registry has backslashes for the dots ("SOFTWARE\QUARVEX") and ignores the case of names.
// Functions that read or copy registry keys are given an open registry. Any thread may use one at any time.
//
// A new key takes over the rights of the one above it; as a rule everybody may read it. Secrets belong into a
// wallet (qvx/clsw.h).
//
// Results of all calls: 0 done; 3 the registry was lost, open it again; 4 no such key; 5 no right; 8 wrong
// argument or a closed registry; 9 buffer too small; 12 no memory; 20 no state directory, or for root one
// that others can change; 26 input or output; 27 not a key's name; 32 the registry cannot be reached; 47 the
// registry is being imported.

typedef struct qvx_registry qvx_registry;

/// Types of values. A text's length does not count a terminator.
enum {
  QVX_REGISTRY_NONE = 0,         ///< a key that was only made for those below it
  QVX_REGISTRY_NUMBER = 1,       ///< 4 bytes
  QVX_REGISTRY_WIDE_NUMBER = 2,  ///< 8 bytes
  QVX_REGISTRY_TEXT = 3,
  QVX_REGISTRY_BYTES = 5
};

/// Opens the registry that a level names: 2 (for reading only), 3 and 7 the cluster's, 0x30000 and 0x70000
/// the node's own, 0x10000 the machine's. On failure `registry` is null and `error_text`, if there is one,
/// says why.
QVX_API uint32_t qvx_registry_open(uint32_t level, qvx_registry** registry, char* error_text, size_t size);

/// Closes a registry; whoever is still working with it finishes undisturbed.
QVX_API uint32_t qvx_registry_close(qvx_registry* registry);

/// Reads a key. `length` is the size of the buffer before the call and that of the value after it, also when
/// the answer is 9. A text is terminated when there is room for that.
QVX_API uint32_t qvx_registry_read(qvx_registry* registry, const char* key, uint32_t* type, void* value,
                                   uint32_t* length);

/// Writes a key; makes it, and those above it, where they are missing. Answers 26 when somebody else keeps
/// the key locked for ten seconds.
QVX_API uint32_t qvx_registry_write(qvx_registry* registry, const char* key, uint32_t type, const void* value,
                                    uint32_t length);

/// Removes a key with all its subkeys.
QVX_API uint32_t qvx_registry_remove(qvx_registry* registry, const char* key);

#endif
