#ifndef QVX_SCLS_FILE_H
#define QVX_SCLS_FILE_H

#include "qvx/scls.h"

// Listings of folders, raw blocks of files and devices, and what else callers ask of files. Conventions and
// results as in qvx/scls.h.

/// A listing of a folder. The caller owns the memory, which may hold anything before it is opened.
typedef struct scls_filelist {
  uint32_t tag;
  void* inside;
  uint64_t unused[139];
} scls_filelist;

enum { SCLS_FILELIST_RECURSIVE = 1 };

/// Opens a listing of the files in `directory` whose names begin with `prefix` and end in `suffix` (each may
/// be null, and may hold the wildcards "*" and "?"). Together they have at most 256 characters. In
/// `directory` "\" separates names as "/" does. For a folder that cannot be read the result is SCLS_FAILURE,
/// and the error record stays as it was.
QVX_API int scls_filelist_open(scls_meta_ctx* context, slosError* error, uint32_t flags,
                               const char* directory, const char* prefix, const char* suffix,
                               scls_filelist* list);

/// Writes the path of the next file to `path`, which has room for 520 bytes; SCLS_NO_MORE behind the last
/// one. Links to folders are passed over, and so are folders whose path is longer than 259 characters or that
/// cannot be read; only when the last one cannot, the result is SCLS_FAILURE, again without a reason.
QVX_API int scls_filelist_getentry(scls_meta_ctx* context, slosError* error, uint32_t reserved, char* path,
                                   scls_filelist* list);

/// Needed after a successful open; harmless at any other time.
QVX_API int scls_filelist_close(scls_meta_ctx* context, slosError* error, uint32_t reserved,
                                scls_filelist* list);

/// A file or device that is read and written in whole blocks, past the kernel's cache. Offsets, lengths and
/// the addresses of buffers are multiples of the block size.
typedef struct scls_block {
  uint32_t tag;
  int32_t file;
  uint64_t mark[2];  ///< tells whether `file` is still the one that was opened
  uint64_t unused[32];
} scls_block;

enum { SCLS_BLOCK_CREATE = 1 };

QVX_API int scls_block_open(scls_meta_ctx* context, slosError* error, uint32_t flags, scls_block* device,
                            const char* path);

/// Both move all `length` bytes or fail. Offsets end at 2 GiB. What was written is on disk.
QVX_API int scls_block_read(scls_meta_ctx* context, slosError* error, uint32_t reserved, scls_block* device,
                            uint32_t offset, void* buffer, uint32_t length);
QVX_API int scls_block_write(scls_meta_ctx* context, slosError* error, uint32_t reserved, scls_block* device,
                             uint32_t offset, const void* buffer, uint32_t length);
QVX_API int scls_block_size(scls_meta_ctx* context, slosError* error, uint32_t reserved, scls_block* device,
                            uint32_t* size);
QVX_API int scls_block_close(scls_meta_ctx* context, slosError* error, uint32_t reserved, scls_block* device);

/// Lets scls_filesystems_sync begin with the file system that holds the cluster's registry.
QVX_API int scls_filesystems_init(scls_meta_ctx* context, slosError* error);

/// Writes what the kernel still holds for the file systems of this machine's disks. Fails when one of them
/// could not be reached or written; the others are done all the same.
QVX_API int scls_filesystems_sync(scls_meta_ctx* context, slosError* error);

enum { SCLS_STDIN = 1, SCLS_STDOUT = 2, SCLS_STDERR = 4 };

/// Leads standard streams to /dev/null.
QVX_API int scls_stdio_nullify(scls_meta_ctx* context, slosError* error, uint32_t flags);

/// 0 when two paths agree in their first `length` characters; "\" and "/" are the same.
QVX_API int scls_comp_path(scls_meta_ctx* context, slosError* error, const char* path, const char* other,
                           uint32_t length);

/// Answers 1 for an absolute path, else 0.
QVX_API int scls_path_is_rooted(slosError* error, uint32_t reserved, const char* path, uint32_t* answer);

/// 0 when standard output is a terminal, else 1.
QVX_API int scls_tty_is_stdout(void);

#endif
