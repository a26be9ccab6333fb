#ifndef QVX_CLSP_H
#define QVX_CLSP_H

#include <stddef.h>
#include <stdint.h>

#include "qvx/export.h"

// Helpers for small text files and their names. 0 is success and CLSP_FAILED a failure, unless said
// otherwise. What is made or written is a regular file, and a link of another account than root and the own
// one is followed there only to what belongs to him.

#define CLSP_FAILED 0xFFFFFFFEu
#define CLSP_NO_FILE 2u

/// Joins a directory and further components; a null pointer ends them. The path ends with a separator.
QVX_API uint32_t clsp_addToPath(char* path, size_t size, const char* directory, ...)
    __attribute__((sentinel));

/// Joins a directory, a file's name and its extension, which may be null or empty.
QVX_API uint32_t clsp_getFile(char* path, size_t size, const char* directory, const char* name,
                              const char* extension);

/// 0 when the file exists, CLSP_NO_FILE when it does not.
QVX_API uint32_t clsp_fileExists(const char* path);

/// Makes an empty file unless it exists. Fails when a folder has its name.
QVX_API uint32_t clsp_createFile(const char* directory, const char* name, const char* extension);

/// Makes a directory unless it exists. Fails when a file has its name.
QVX_API uint32_t clsp_createDir(const char* path);

/// Reads the beginning of a file, up to `size` bytes; no terminator is added.
QVX_API uint32_t clsp_readText(const char* path, char* buffer, size_t size);

/// Writes what a file holds, or makes it. One that is there stays the same, with its rights, further names
/// and locks (but for the process's own of fcntl(), which the kernel drops then), and keeps its old text when
/// there is no room for the new one.
QVX_API uint32_t clsp_writeText(const char* path, const char* text);

/// Reads lines from standard input up to a line "." or the end, each followed by the byte 1, as long as they
/// fit.
QVX_API uint32_t clsp_readStdin(char* buffer, size_t size);

#endif
