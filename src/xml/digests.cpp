/*
 * Computes MD5 and SHA-1 digests and converts Base64, with clsxbuf buffers for the results. A
 * digest either replaces the content of its buffer or goes to a new one, which the Create calls
 * make like the source and leave to the caller. Those calls set the output pointer to null before
 * they look at the source. Failures inside are thrown and come back as codes through result_of.
 */
#include <algorithm>
#include <cstring>

#include "platform/keys/digest.h"
#include "qvx/clsxsec.h"
#include "xml/base64.h"
#include "xml/buffer_content.h"
#include "xml/failure.h"

using namespace qvx;

namespace {

// An upper bound that also covers an incomplete last group: 4 or 5 characters give 6, and none
// give 3.
constexpr uint64_t most_decoded_bytes(uint64_t characters) { return (characters / 4 + 1) * 3; }

// The block must have room for one byte more than `bytes`, which must not lie in it.
void set_content(clsxbuf& buf, std::string_view bytes) {
  std::memcpy(buf.buf_clsxbuf, bytes.data(), bytes.size());
  set_length(buf, bytes.size());
}

/// Empties a buffer and makes room for `length` bytes and the zero byte behind them.
void make_room(clsxbuf& buf, uint64_t length) {
  if (!buf.buf_clsxbuf) throw Failure(CLSXERR_NULL);
  set_length(buf, 0);
  // The test also keeps the unsigned difference from wrapping. With 16 bytes of room, a length of
  // 16 grows the block by 1 and a length of 20 by 5.
  if (buf.buflen_clsxbuf <= length) must(clsxbuf_Grow(&buf, length + 1 - buf.buflen_clsxbuf));
}

/// A new buffer of the source's kind.
clsxbuf* make_like(const clsxbuf& source, uint64_t size) {
  clsxbuf* made;
  must(clsxbuf_CreatePtr(source.cb, size, source.dfltinclen_clsxbuf, &made));
  return made;
}

std::string digest_of(Digest kind, const clsxbuf& buf) {
  try {
    return digest(kind, content(buf));
  } catch (const std::bad_alloc&) {
    // Memory running out during a digest is thus reported as an internal error.
    throw Failure(CLSXERR_INTERNAL);
  }
}

uint64_t replace_by_digest(Digest kind, clsxbuf* buf) {
  if (!buf || !buf->buf_clsxbuf) return CLSXERR_NULL;
  const uint64_t result = result_of([&] {
    // The digest is held in a string of its own, because `make_room` empties the buffer that it
    // was made from.
    const std::string made = digest_of(kind, *buf);
    make_room(*buf, made.size());
    set_content(*buf, made);
  });
  // Leaves nothing behind that could be taken for a digest.
  if (result) set_length(*buf, 0);
  return result;
}

uint64_t create_digest(Digest kind, const clsxbuf* source, clsxbuf** pbuf) {
  if (!pbuf) return CLSXERR_NULL;
  *pbuf = nullptr;
  if (!source) return CLSXERR_NULL;
  return result_of([&] {
    const std::string made = digest_of(kind, *source);
    *pbuf = make_like(*source, made.size() + 1);
    set_content(**pbuf, made);
  });
}

}  // namespace

uint64_t clsxsec_DigestMD5(clsxbuf* buf) { return replace_by_digest(Digest::md5, buf); }
uint64_t clsxsec_DigestSha1(clsxbuf* buf) { return replace_by_digest(Digest::sha1, buf); }

uint64_t clsxsec_CreateDigestMD5(const clsxbuf* source, clsxbuf** pbuf) {
  return create_digest(Digest::md5, source, pbuf);
}

uint64_t clsxsec_CreateDigestSha1(const clsxbuf* source, clsxbuf** pbuf) {
  return create_digest(Digest::sha1, source, pbuf);
}

// `text` must not lie in the block of `result`, which is emptied and perhaps grown before
// decoding.
uint64_t clsxsec_DecodeBase64Buffer(const char* text, uint64_t length, clsxbuf* result) {
  if (!result || (!text && length)) return CLSXERR_NULL;
  return result_of([&] {
    make_room(*result, most_decoded_bytes(length));
    const char* const end = base64_decode({text, length}, result->buf_clsxbuf);
    set_length(*result, uint64_t(end - result->buf_clsxbuf));
    // Input that yields no bytes is an error, but empty input succeeds with an empty result.
    if (length && !result->curlen_clsxbuf) throw Failure(CLSXERR_FAIL);
  });
}

uint64_t clsxsec_CreateDecodedBase64(const clsxbuf* source, clsxbuf** pbuf) {
  if (!pbuf) return CLSXERR_NULL;
  *pbuf = nullptr;
  if (!source) return CLSXERR_NULL;
  return result_of([&] {
    const std::string_view text = content(*source);
    *pbuf = make_like(*source, most_decoded_bytes(text.size()) + 1);
    // The code is kept rather than thrown at once, so that the new buffer can be freed first and
    // the caller gets no half-made result.
    const uint64_t result = clsxsec_DecodeBase64Buffer(text.data(), text.size(), *pbuf);
    if (result) clsxbuf_FreePtr(pbuf);
    must(result);
  });
}

uint64_t clsxsec_CreateEncodedBase64(const clsxbuf* source, uint32_t line_breaks, clsxbuf** pbuf) {
  if (!pbuf) return CLSXERR_NULL;
  *pbuf = nullptr;
  if (!source) return CLSXERR_NULL;
  return result_of([&] {
    const std::string_view bytes = content(*source);
    // Without line breaks a single step takes everything; the minimum of 1 keeps the step from
    // being zero.
    const size_t line = line_breaks ? kBase64LineBytes : std::max<size_t>(bytes.size(), 1);
    const size_t newlines = line_breaks ? bytes.size() / kBase64LineBytes + 1 : 0;
    *pbuf = make_like(*source, base64_length(bytes.size()) + newlines + 10);  // with room for what follows
    char* out = (*pbuf)->buf_clsxbuf;
    for (size_t at = 0; at < bytes.size(); at += line) {
      // Breaks go between lines, with none behind the last. Two full lines need one, though room
      // for three is counted.
      if (at) *out++ = '\n';
      // Each line is encoded by itself, so kBase64LineBytes has to be a multiple of 3, or padding
      // would appear in the middle.
      out = base64_encode(bytes.substr(at, line), out);
    }
    set_length(**pbuf, uint64_t(out - (*pbuf)->buf_clsxbuf));
  });
}
