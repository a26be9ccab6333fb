/*
 * Checks the growing text buffer through its C interface: appending, growth, Base64 in both
 * directions and behaviour when memory runs out. Content is mostly read through text(), which also
 * checks that the length stays below the capacity and that a zero byte ends the content. Results
 * are compared as numbers: 0 is success, 10003 answers a null or freed buffer, and 10004 memory
 * that cannot be had.
 */
#include <gtest/gtest.h>

#include <string>

#include "qvx/clsxbuf.h"
#include "support/short_of_memory.h"

namespace {

const clscb* const kCallbacks = clskgcbGetDefaultCallbacks();

std::string text(const clsxbuf* buf) {
  const qvx::EnoughMemory enough;
  EXPECT_LT(buf->curlen_clsxbuf, buf->buflen_clsxbuf);
  EXPECT_EQ('\0', buf->buf_clsxbuf[buf->curlen_clsxbuf]);
  return {buf->buf_clsxbuf, buf->curlen_clsxbuf};
}

TEST(Buffer, GrowsBeforeItIsFull) {
  clsxbuf buf;
  ASSERT_EQ(0u, clsxbuf_Create(kCallbacks, 0, 0, &buf));
  EXPECT_EQ("", text(&buf));
  EXPECT_EQ(0u, clsxbuf_AppendText(&buf, std::string(4079, 'a').c_str()));
  EXPECT_EQ(0u, clsxbuf_AppendChr(&buf, 'b'));
  EXPECT_EQ(4096u, buf.buflen_clsxbuf);
  // With 4080 characters 16 of the 4096 bytes are still free, yet one more character makes the
  // buffer grow.
  EXPECT_EQ(0u, clsxbuf_AppendChr(&buf, 'c'));
  EXPECT_EQ(5152u, buf.buflen_clsxbuf);
  // A zero character is accepted but adds nothing.
  EXPECT_EQ(0u, clsxbuf_AppendChr(&buf, '\0'));
  EXPECT_EQ(std::string(4079, 'a') + "bc", text(&buf));
  clsxbuf_Free(&buf);
}

TEST(Buffer, AppendsTextsAndBuffers) {
  clsxbuf* buf;
  ASSERT_EQ(0u, clsxbuf_CreatePtr(kCallbacks, 8, 1, &buf));
  EXPECT_EQ(0u, clsxbuf_AppendText(buf, nullptr));
  // The text ends at its zero byte, and the rest of the five places is filled with zeros.
  EXPECT_EQ(0u, clsxbuf_AppendTextN(buf, "ab", 5));
  EXPECT_EQ(std::string("ab\0\0\0", 5), text(buf));
  EXPECT_EQ(0u, clsxbuf_AppendTextN(buf, "cdef", 2));
  clsxbuf copy{};
  EXPECT_EQ(0u, clsxbuf_Append(&copy, buf));
  EXPECT_EQ(0u, clsxbuf_Append(&copy, &copy));
  EXPECT_EQ(text(buf) + text(buf), text(&copy));
  EXPECT_EQ(10003u, clsxbuf_AppendText(nullptr, "a"));
  clsxbuf_Free(&copy);
  EXPECT_EQ(10003u, clsxbuf_AppendText(&copy, "a"));
  clsxbuf_FreePtr(&buf);
  EXPECT_EQ(nullptr, buf);
}

TEST(Buffer, AppendsItsOwnText) {
  clsxbuf* buf;
  ASSERT_EQ(0u, clsxbuf_CreatePtr(kCallbacks, 8, 1, &buf));
  std::string expected = "begins at once";
  clsxbuf_AppendText(buf, expected.c_str());
  for (int i = 0; i < 6; ++i) {
    // The source lies inside the buffer itself, which ends up with 839 characters. Growth may move
    // the storage, and a source pointer kept across the move would point to freed memory.
    EXPECT_EQ(0u, clsxbuf_AppendText(buf, buf->buf_clsxbuf + i));
    expected += expected.substr(size_t(i));
    EXPECT_EQ(expected, text(buf));
  }
  clsxbuf_FreePtr(&buf);
}

TEST(Buffer, RefusesToGrowBeyondAllMemory) {
  clsxbuf* buf;
  ASSERT_EQ(0u, clsxbuf_CreatePtr(kCallbacks, 0, 0, &buf));
  clsxbuf_AppendText(buf, "a");
  EXPECT_EQ(10004u, clsxbuf_Grow(buf, UINT64_MAX - 100));
  EXPECT_EQ("a", text(buf));
  // 4 times (2^62 + 1) is 2^64 + 4, which would wrap to a request for 4 bytes.
  EXPECT_EQ(nullptr, clsxutil_CAlloc(kCallbacks, UINT64_MAX / 4 + 2, 4));
  clsxbuf_FreePtr(&buf);
}

struct Base64 {
  std::string plain;
  std::string encoded;
  bool lines;
};

// With line breaks, 48 bytes fill a line of 64 characters. Each such line ends with a newline and
// the whole text with one more, so exactly 48 bytes give two newlines, but 47 bytes only one.
TEST(Buffer, EncodesBase64) {
  const std::string line(48, '\0'), encoded_line(64, 'A');
  const Base64 cases[] = {
      {"", "", false},
      {"a", "YQ==", false},
      {"ab", "YWI=", false},
      {"\xff\xfe\xfd", "//79", false},
      {"", "\n", true},
      {"a", "YQ==\n", true},
      {line.substr(1), std::string(63, 'A') + "=\n", true},
      {line, encoded_line + "\n\n", true},
      {line + "a", encoded_line + "\nYQ==\n", true},
      {line + line, encoded_line + encoded_line, false},
  };
  for (const auto& [plain, encoded, lines] : cases) {
    clsxbuf buf;
    ASSERT_EQ(0u, clsxbuf_Create(kCallbacks, 0, 0, &buf));
    // The bytes go in directly, as clsxbuf_AppendText would stop at the first zero byte of a case
    // that holds some.
    buf.curlen_clsxbuf = plain.copy(buf.buf_clsxbuf, plain.size());
    EXPECT_EQ(0u, clsxbuf_EncodeBase64(&buf, lines));
    EXPECT_EQ(encoded, text(&buf));
    EXPECT_EQ(0u, clsxbuf_DecodeBase64(&buf));
    EXPECT_EQ(plain, text(&buf));
    clsxbuf_Free(&buf);
  }
  EXPECT_EQ(10003u, clsxbuf_EncodeBase64(nullptr, 0));
  EXPECT_EQ(0u, clsxbuf_DecodeBase64(nullptr));
}

// White space is skipped, and decoding goes on after padding. A group that breaks off without
// padding gives nothing, so "YWJ" is empty. A foreign character, or '=' at the start of a group,
// ends the decoding and leaves the whole groups before it.
TEST(Buffer, DecodesWhatIsBase64) {
  const std::pair<std::string, std::string> cases[] = {
      {"AAAA", std::string(3, '\0')},
      {" Y\tWI\r\n=YWJj ", "ababc"},
      {"YQ==YQ==", "aa"},
      {"YQ=", "a"},
      {"YWJ", ""},
      {"YWJjYW!j", "abc"},
      {"YWJj=WJj", "abc"},
  };
  for (const auto& [encoded, plain] : cases) {
    clsxbuf source, *decoded;
    ASSERT_EQ(0u, clsxbuf_Create(kCallbacks, 1, 1, &source));
    clsxbuf_AppendText(&source, encoded.c_str());
    ASSERT_EQ(0u, clsxbuf_CreateDecodedBase64(&source, &decoded));
    EXPECT_EQ(plain, text(decoded)) << encoded;
    clsxbuf_FreePtr(&decoded);
    clsxbuf_Free(&source);
  }
}

TEST(Buffer, KeepsItsContentWithoutMemory) {
  qvx::run_short_of_memory([] {
    clsxbuf* buf;
    if (!qvx::worked(int64_t(clsxbuf_CreatePtr(kCallbacks, 20, 1, &buf)), 10004)) return;
    for (const char c : {'a', 'b', 'c', 'd'}) clsxbuf_AppendChr(buf, c);
    // Appending a character may have failed as well, so the content is read instead of assumed.
    const std::string before = text(buf);
    if (!qvx::worked(int64_t(clsxbuf_AppendText(buf, "a longer text than fits")), 10004)) {
      EXPECT_EQ(before, text(buf));
    }
    const std::string plain = text(buf);
    if (!qvx::worked(int64_t(clsxbuf_EncodeBase64(buf, 1)), 10004)) {
      EXPECT_EQ(plain, text(buf));
    }
    clsxbuf_FreePtr(&buf);
  });
}

}  // namespace
