#ifndef QVX_CLSXBUF_H
#define QVX_CLSXBUF_H

#include "qvx/clsxutil.h"

/// A growable byte buffer. A zero byte always follows the bytes in use, so text can be read in place. The
/// record lives in the caller's memory or, with CLSXBUF_ALLOCATED, was made here. One thread at a time may
/// use a buffer.
typedef struct clsxbuf {
  uint64_t curlen_clsxbuf;  ///< bytes in use
  uint64_t buflen_clsxbuf;  ///< size of the block
  char* buf_clsxbuf;
  uint64_t dfltinclen_clsxbuf;  ///< the block grows by this at least
  const clscb* cb;
  uint32_t flags;
} clsxbuf;

#define CLSXBUF_ALLOCATED 0x40000000u

/// Makes the caller's record ready. A capacity of 0 means 4096, a growth step of 0 means 1024.
QVX_API uint64_t clsxbuf_Create(const clscb* cb, uint64_t capacity, uint64_t step, clsxbuf* buf);

/// The same for a record in which the caller has set callback record, capacity and growth step.
QVX_API uint64_t clsxbuf_Create2(clsxbuf* buf);

/// Makes record and block.
QVX_API uint64_t clsxbuf_CreatePtr(const clscb* cb, uint64_t capacity, uint64_t step, clsxbuf** pbuf);

/// Releases the block only.
QVX_API uint64_t clsxbuf_Free(clsxbuf* buf);

/// Releases the block; the record too when it was made here, and then the caller's pointer becomes null.
QVX_API uint64_t clsxbuf_FreePtr(clsxbuf** pbuf);

/// Makes the block larger by `increment` (0: 1024) and 16 bytes.
QVX_API uint64_t clsxbuf_Grow(clsxbuf* buf, uint64_t increment);

/// Appends a character, but not a zero byte.
QVX_API uint64_t clsxbuf_AppendChr(clsxbuf* buf, int character);

/// `text` may be null.
QVX_API uint64_t clsxbuf_AppendText(clsxbuf* buf, const char* text);

/// Appends exactly `length` bytes: the text up to its zero byte, then zero bytes.
QVX_API uint64_t clsxbuf_AppendTextN(clsxbuf* buf, const char* text, uint64_t length);

/// Appends the content of another buffer. A destination without a block gets one.
QVX_API uint64_t clsxbuf_Append(clsxbuf* dstbuf, const clsxbuf* srcbuf);

/// Base64, into a new buffer or in place. With line breaks a newline follows every 64 characters and the end,
/// so a text that fills its last line ends with two.
QVX_API uint64_t clsxbuf_CreateEncodedBase64(const clsxbuf* source, uint32_t line_breaks, clsxbuf** pbuf);
QVX_API uint64_t clsxbuf_EncodeBase64(clsxbuf* buf, uint32_t line_breaks);

/// Blanks and line ends are skipped. Anything else that is not Base64 ends the text, which is no failure.
QVX_API uint64_t clsxbuf_CreateDecodedBase64(const clsxbuf* source, clsxbuf** pbuf);
QVX_API uint64_t clsxbuf_DecodeBase64(clsxbuf* buf);

#endif
