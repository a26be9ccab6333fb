/*
 * Manages a growing buffer of bytes with room for a zero byte behind its content. The appending
 * functions check their arguments, let make_room() replace the block if it is too small, then copy
 * and set the new length. The Base64 functions write into a new buffer of the right size, and
 * those that convert in place swap its block in with take_over(). The structure may be the
 * caller's or come from clsxbuf_CreatePtr; the flag CLSXBUF_ALLOCATED tells clsxbuf_FreePtr which.
 */
#include <algorithm>
#include <cstring>
#include <utility>

#include "xml/base64.h"
#include "xml/buffer_content.h"
#include "xml/check.h"

using namespace qvx;

namespace {

constexpr uint64_t kCapacity = 4096, kStep = 1024, kSlack = 16;

uint64_t make_block(clsxbuf& buf) {
  buf.curlen_clsxbuf = 0;
  buf.buf_clsxbuf = static_cast<char*>(clsxutil_Alloc(buf.cb, buf.buflen_clsxbuf));
  if (!buf.buf_clsxbuf) return CLSXERR_MEMORY;
  *buf.buf_clsxbuf = '\0';
  return CLSXERR_OK;
}

// The old block is freed only when the new one is filled, so an overflow or a failed allocation
// leaves the buffer unchanged. Pointers into the old block are invalid after a success.
uint64_t enlarge(clsxbuf& buf, uint64_t increment) {
  uint64_t capacity;
  if (__builtin_add_overflow(buf.buflen_clsxbuf, increment, &capacity)) return CLSXERR_MEMORY;
  auto* const block = static_cast<char*>(clsxutil_Alloc(buf.cb, capacity));
  if (!block) return CLSXERR_MEMORY;
  std::memcpy(block, buf.buf_clsxbuf, buf.curlen_clsxbuf);
  block[buf.curlen_clsxbuf] = '\0';
  clsxutil_Free(buf.cb, buf.buf_clsxbuf);
  buf.buf_clsxbuf = block;
  buf.buflen_clsxbuf = capacity;
  return CLSXERR_OK;
}

/// Makes room for `length` more bytes when fewer than those and `slack` are free.
uint64_t make_room(clsxbuf& buf, uint64_t length, uint64_t slack = kSlack) {
  const uint64_t room = buf.buflen_clsxbuf - buf.curlen_clsxbuf;
  // The slack is subtracted from the room, not added to the length, because that sum could
  // overflow. With 4096 bytes of which 4000 are used, 80 more fit beside a slack of 16, but 100 do
  // not; with a step of 1024 the block then grows by 1056 to 5152.
  if (room >= slack && length <= room - slack) return CLSXERR_OK;
  uint64_t increment;
  // The extra 32 bytes are more than the slacks in use, 16 and 17, so the request fits after one
  // enlargement.
  if (__builtin_add_overflow(std::max(length, buf.dfltinclen_clsxbuf), 32, &increment)) return CLSXERR_MEMORY;
  return enlarge(buf, increment);
}

/// A new buffer with room for `length` bytes and the zero byte behind them.
uint64_t make_like(const clsxbuf& source, uint64_t length, clsxbuf** pbuf) {
  return clsxbuf_CreatePtr(source.cb, length + 1, source.dfltinclen_clsxbuf, pbuf);
}

/// Replaces the content of `buf` by that of a buffer made from it.
uint64_t take_over(clsxbuf& buf, uint64_t result, clsxbuf* made) {
  // After a failure `made` must not be touched, as it need not point to a buffer.
  if (result) return result;
  std::swap(buf.curlen_clsxbuf, made->curlen_clsxbuf);
  std::swap(buf.buflen_clsxbuf, made->buflen_clsxbuf);
  std::swap(buf.buf_clsxbuf, made->buf_clsxbuf);
  std::swap(buf.dfltinclen_clsxbuf, made->dfltinclen_clsxbuf);
  // This frees the old block along with the temporary structure. The flags were not swapped, so
  // `buf` keeps its own answer to whether its structure is allocated.
  return clsxbuf_FreePtr(&made);
}

}  // namespace

// The structure is overwritten without being read, so it may be uninitialized, but a block it
// already owns would be lost. A capacity or step of 0 selects the default, 4096 or 1024.
uint64_t clsxbuf_Create(const clscb* cb, uint64_t capacity, uint64_t step, clsxbuf* buf) {
  CLSX_REQUIRE_POINTER(buf, CLSXERR_NULL);
  *buf = {.curlen_clsxbuf = 0,
          .buflen_clsxbuf = capacity ? capacity : kCapacity,
          .buf_clsxbuf = nullptr,
          .dfltinclen_clsxbuf = step ? step : kStep,
          .cb = cb,
          .flags = 0};
  return make_block(*buf);
}

// For a structure that the caller has filled in: capacity, step and `cb` are used as they stand,
// and there must be no block yet.
uint64_t clsxbuf_Create2(clsxbuf* buf) {
  CLSX_REQUIRE_POINTER(buf, CLSXERR_NULL);
  CLSX_CHECK(!buf->buf_clsxbuf, "(((void *)0) == buf->buf_clsxbuf)", CLSXERR_NULL);
  CLSX_REQUIRE(0 != buf->buflen_clsxbuf, CLSXERR_NULL);
  CLSX_REQUIRE(0 != buf->dfltinclen_clsxbuf, CLSXERR_NULL);
  return make_block(*buf);
}

uint64_t clsxbuf_CreatePtr(const clscb* cb, uint64_t capacity, uint64_t step, clsxbuf** pbuf) {
  CLSX_REQUIRE_POINTER(pbuf, CLSXERR_NULL);
  *pbuf = nullptr;
  auto* const buf = static_cast<clsxbuf*>(clsxutil_Alloc(cb, sizeof(clsxbuf)));
  if (!buf) return CLSXERR_MEMORY;
  if (const uint64_t result = clsxbuf_Create(cb, capacity, step, buf)) {
    clsxutil_Free(cb, buf);
    return result;
  }
  // The flag is set after clsxbuf_Create, which resets the flags to 0.
  buf->flags = CLSXBUF_ALLOCATED;
  *pbuf = buf;
  return CLSXERR_OK;
}

// Frees the block but not the structure. The pointer becomes null, so a second call does nothing.
uint64_t clsxbuf_Free(clsxbuf* buf) {
  CLSX_REQUIRE_POINTER(buf, CLSXERR_OK);
  if (buf->buf_clsxbuf) clsxutil_Free(buf->cb, std::exchange(buf->buf_clsxbuf, nullptr));
  return CLSXERR_OK;
}

uint64_t clsxbuf_FreePtr(clsxbuf** pbuf) {
  CLSX_REQUIRE_POINTER(pbuf, CLSXERR_OK);
  CLSX_REQUIRE_POINTER(*pbuf, CLSXERR_OK);
  clsxbuf_Free(*pbuf);
  // The structure is cleared before it may be freed, so `cb` and the flags are read from the copy.
  // A structure that belongs to the caller stays in place, zeroed, and the pointer to it is kept.
  const clsxbuf old = std::exchange(**pbuf, {});
  if (old.flags & CLSXBUF_ALLOCATED) clsxutil_Free(old.cb, std::exchange(*pbuf, nullptr));
  return CLSXERR_OK;
}

uint64_t clsxbuf_Grow(clsxbuf* buf, uint64_t increment) {
  CLSX_REQUIRE_POINTER(buf, CLSXERR_NULL);
  CLSX_REQUIRE_POINTER(buf->buf_clsxbuf, CLSXERR_NULL);
  CLSX_REQUIRE(buf->curlen_clsxbuf < buf->buflen_clsxbuf, CLSXERR_NULL);
  // The block grows however much room is free. An increment of 0 stands for kStep, not for the
  // buffer's own step, and adds 1024 + 16 = 1040 bytes.
  if (__builtin_add_overflow(increment ? increment : kStep, kSlack, &increment)) return CLSXERR_MEMORY;
  return enlarge(*buf, increment);
}

uint64_t clsxbuf_AppendChr(clsxbuf* buf, int character) {
  CLSX_REQUIRE_POINTER(buf, CLSXERR_NULL);
  CLSX_REQUIRE_POINTER(buf->buf_clsxbuf, CLSXERR_NULL);
  // A zero character is ignored and counts as success; clsxbuf_AppendTextN can add zero bytes.
  if (character == 0) return CLSXERR_OK;
  if (const uint64_t result = make_room(*buf, 1)) return result;
  buf->buf_clsxbuf[buf->curlen_clsxbuf] = char(character);
  set_length(*buf, buf->curlen_clsxbuf + 1);
  return CLSXERR_OK;
}

uint64_t clsxbuf_AppendText(clsxbuf* buf, const char* text) {
  return clsxbuf_AppendTextN(buf, text, text ? std::strlen(text) : 0);
}

uint64_t clsxbuf_AppendTextN(clsxbuf* buf, const char* text, uint64_t length) {
  CLSX_REQUIRE_POINTER(buf, CLSXERR_NULL);
  CLSX_REQUIRE_POINTER(buf->buf_clsxbuf, CLSXERR_NULL);
  if (length == 0) return CLSXERR_OK;
  CLSX_REQUIRE_POINTER(text, CLSXERR_NULL);
  const size_t copied = ::strnlen(text, length);
  // The offset must be taken before make_room(), which may free the block that the text lies in.
  // For a text in front of the block the unsigned difference wraps to a huge number, so one
  // comparison covers both sides.
  const uint64_t place = uintptr_t(text) - uintptr_t(buf->buf_clsxbuf);
  const bool is_own = place < buf->buflen_clsxbuf;  // then it moves with the block
  if (const uint64_t result = make_room(*buf, length)) return result;
  if (is_own) text = buf->buf_clsxbuf + place;
  char* const end = buf->buf_clsxbuf + buf->curlen_clsxbuf;
  std::memcpy(end, text, copied);
  // The length grows by what was asked for, even if the text ends earlier: "ab" with length 5 adds
  // two letters and three zero bytes.
  std::memset(end + copied, 0, length - copied);
  set_length(*buf, buf->curlen_clsxbuf + length);
  return CLSXERR_OK;
}

uint64_t clsxbuf_Append(clsxbuf* dstbuf, const clsxbuf* srcbuf) {
  CLSX_REQUIRE_POINTER(srcbuf, CLSXERR_NULL);
  CLSX_REQUIRE_POINTER(srcbuf->buf_clsxbuf, CLSXERR_NULL);
  CLSX_REQUIRE_POINTER(dstbuf, CLSXERR_NULL);
  // The length is read before anything changes, and the source block only after make_room(). A
  // buffer can therefore be appended to itself: the first `length` bytes are copied behind
  // themselves, from the new block if there is one.
  const uint64_t length = srcbuf->curlen_clsxbuf;
  if (length == 0) return CLSXERR_OK;
  if (!dstbuf->buf_clsxbuf) {
    // clsxbuf_Create clears the flags. Without putting them back, clsxbuf_FreePtr would no longer
    // free an allocated structure.
    const uint32_t flags = dstbuf->flags;
    const uint64_t result =
        clsxbuf_Create(srcbuf->cb, srcbuf->buflen_clsxbuf, srcbuf->dfltinclen_clsxbuf, dstbuf);
    dstbuf->flags = flags;
    if (result) return result;
  }
  if (const uint64_t result = make_room(*dstbuf, length, kSlack + 1)) return result;
  std::memcpy(dstbuf->buf_clsxbuf + dstbuf->curlen_clsxbuf, srcbuf->buf_clsxbuf, length);
  set_length(*dstbuf, dstbuf->curlen_clsxbuf + length);
  return CLSXERR_OK;
}

uint64_t clsxbuf_CreateEncodedBase64(const clsxbuf* source, uint32_t line_breaks, clsxbuf** pbuf) {
  CLSX_REQUIRE_POINTER(source, CLSXERR_NULL);
  const std::string_view bytes = content(*source);
  // Each line of 48 bytes ends in a newline, and so does the rest, even an empty one. 100 bytes
  // give 136 characters and 3 newlines; 48 bytes give 64 characters and 2 newlines; no bytes give
  // a single newline.
  const uint64_t newlines = line_breaks ? bytes.size() / kBase64LineBytes + 1 : 0;
  if (const uint64_t result = make_like(*source, base64_length(bytes.size()) + newlines, pbuf)) return result;
  char* out = (*pbuf)->buf_clsxbuf;
  if (line_breaks) {
    // An empty line ends a text that fills its last one.
    for (size_t at = 0; at <= bytes.size(); at += kBase64LineBytes) {
      out = base64_encode(bytes.substr(at, kBase64LineBytes), out);
      *out++ = '\n';
    }
  } else {
    out = base64_encode(bytes, out);
  }
  set_length(**pbuf, uint64_t(out - (*pbuf)->buf_clsxbuf));
  return CLSXERR_OK;
}

uint64_t clsxbuf_EncodeBase64(clsxbuf* buf, uint32_t line_breaks) {
  if (!buf) return CLSXERR_NULL;
  clsxbuf* encoded;
  const uint64_t result = clsxbuf_CreateEncodedBase64(buf, line_breaks, &encoded);
  return take_over(*buf, result, encoded);
}

uint64_t clsxbuf_CreateDecodedBase64(const clsxbuf* source, clsxbuf** pbuf) {
  CLSX_REQUIRE_POINTER(source, CLSXERR_NULL);
  const std::string_view text = content(*source);
  // The last group may lack its padding.
  if (const uint64_t result = make_like(*source, (text.size() + 3) / 4 * 3, pbuf)) return result;
  // The size above is an upper limit, as white space counts in it too: 5 characters reserve 6
  // bytes. Text that is not Base64 is no error; the content ends before the first group that
  // cannot be decoded.
  const char* const end = base64_decode(text, (*pbuf)->buf_clsxbuf);
  set_length(**pbuf, uint64_t(end - (*pbuf)->buf_clsxbuf));
  return CLSXERR_OK;
}

uint64_t clsxbuf_DecodeBase64(clsxbuf* buf) {
  // Null counts as success here, while clsxbuf_EncodeBase64 answers it with CLSXERR_NULL.
  if (!buf) return CLSXERR_OK;
  clsxbuf* decoded;
  const uint64_t result = clsxbuf_CreateDecodedBase64(buf, &decoded);
  return take_over(*buf, result, decoded);
}
