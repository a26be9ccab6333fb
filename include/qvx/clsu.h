#ifndef QVX_CLSU_H
#define QVX_CLSU_H

#include <stddef.h>
#include <stdint.h>

#include "qvx/clsd_component.h"
#include "qvx/export.h"
#include "qvx/scls_pid.h"

// Small helpers that many components share. They keep no state. Unless said otherwise 1 is success and 0
// failure, and memory that is handed out is freed with free().

/// The TCP port from which the ports of the stack's local daemons are counted: 61000, or what
/// QVX_VOREL_BASEPORT says.
QVX_API uint32_t clsutcpbase(void);

/// The host's name, lower case and without domain. When the environment variables QVX_ENVIRON_OPTS and
/// QVX_NODE_EMULATION are "true", it's the one in QVX_EMULATED_HOST, if that fits. The buffer needs room for
/// the domain, too. `length` may be null.
QVX_API int clsuhost(char* buffer, size_t size, size_t* length);

/// Cuts a host name at its first dot and makes it lower case. IPv4 addresses stay, but "::ffff:10.0.0.1" is
/// cut, too. Null is ignored.
QVX_API void clsublesshost(char* name);

/// New objects with the id of the calling process and its text. Each pointer may be null.
QVX_API int clsugetpid(scls_pid** pid);
QVX_API int clsugetpidstring(char** text, size_t* length);
QVX_API int clsugetpidandpidstring(scls_pid** pid, char** text, size_t* length);

/// Writes a name so that it holds no dot, as one part of a key's name can be. `*size` is the size of the
/// buffer and then the length of the text; without success it is the size that is needed.
QVX_API int clsuencodekey(const char* name, char* buffer, size_t* size);
QVX_API int clsudecodekey(const char* escaped, char* buffer, size_t* size);

/// Reads hexadecimal digits, passing over the characters in `skip` (may be null). `*count` is the room for
/// bytes and then their number, also when there was no room for all. An odd digit at the end is left out;
/// without `skip` it's a failure.
QVX_API int clsuchar2hex(const char* text, uint8_t* bytes, size_t* count, const char* skip);

/// Writes bytes as hexadecimal digits. `*size` is the size of the buffer and then that of the text with its
/// terminator.
QVX_API int clsuhex2char(const uint8_t* bytes, size_t count, char* text, size_t* size);

/// Whether this is a development environment.
QVX_API int clsuInDevelopmentMode(void);

/// The value of an environment variable, in a development environment only. `*size` becomes that of the text
/// with its terminator.
QVX_API int clsuGetDevEnv(const char* name, char* buffer, size_t* size);

/// 16 random bytes in the form of a version 4 UUID.
QVX_API int clsuGenerateGUID(uint8_t* buffer, size_t size);

/// How the registries of the node are configured: 2 not at all, 3 for this node only, 4 for a cluster. 0 is
/// success here. `registry` is only looked at for being there.
QVX_API int clsugetconf(void* registry, clsdcid* component, uint32_t* type);

/// malloc, calloc and free in the form of a callback record (qvx/clscb.h).
QVX_API void* clsuslmmalloc(void* context, size_t size);
QVX_API void* clsuslmcalloc(void* context, size_t size);
QVX_API void clsuslmfree(void* context, void* memory);

#endif
