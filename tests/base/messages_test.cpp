/*
 * Sends times, texts and typed arguments through the message generators and compares the finished
 * text, the status and the reported length. The fixture starts the exception layer before the
 * catalogue and ends them in reverse order, and its print helper carries the tests of header
 * words, layout flags and buffer sizes. Other tests call the generators for numbered styles,
 * catalogue texts, formats and error stacks directly, with arguments given as pairs of type and
 * value. The last two tests do without the fixture: one reads a message file, the other builds a
 * binary record, formats it and then damages its size.
 */
#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdlib>
#include <cstring>
#include <string>
#include <vector>

#include "osd/error.h"
#include "qvx/clsem_gen.h"
#include "qvx/clsk.h"
#include "qvx/clsn.h"
#include "qvx/clsu_message.h"
#include "support/child.h"
#include "support/fork_at_work.h"

namespace qvx {
namespace {

// The hour tells 24-hour from 12-hour words (14 against 02 PM), and the one-digit fields show the
// padding with zeros. The 45 are milliseconds, which "fff" prints as 045.
constexpr clsemtime kAfternoon{2024, 3, 5, 14, 7, 9, 45, 0};

// Matches the line callback of the generators: the first argument is the pointer handed over after
// the callback, here the vector. The text is copied into a string, so the line need not outlive
// the call.
void take_line(void* lines, char* line) { static_cast<std::vector<std::string>*>(lines)->emplace_back(line); }

class Messages : public testing::Test {
 protected:
  // No prefix is set here, which is why headers show NFAC until a test sets one. The process name
  // is given in small letters and appears in headers as MYPROC.
  Messages() {
    clskInit(0, nullptr, nullptr);
    clsem_init(&catalogue_, nullptr, CLSEM_THREADED, 0, nullptr, nullptr);
    clsem_setProcName(catalogue_, "myproc");
  }
  ~Messages() override {
    clsem_term(catalogue_);
    clskTerm();
  }

  // Formats one text at the fixed time and returns what the buffer holds up to its first zero
  // byte. The text goes in as an argument of "%s", so a percent sign in it would not be read as a
  // format. With lines given, the generator also gets take_line and the buffer serves as its
  // working space.
  std::string print(const char* header, uint32_t flags, const char* text, uint32_t expected = 0,
                    size_t size = 500, std::vector<std::string>* lines = nullptr) {
    // The filling of '#' and the length of 999 can't be mistaken for results: a terminator or a
    // length that was not written makes the length check below fail.
    std::string buffer(size, '#');
    size_t length = 999;
    EXPECT_EQ(clsem_fmtPrintfGen(catalogue_, &kAfternoon, header, flags, buffer.data(), size, &length,
                                 lines ? take_line : nullptr, lines, "%s", text),
              expected)
        << header;
    EXPECT_EQ(length, size ? std::strlen(buffer.c_str()) : 0) << header;
    return size ? buffer.c_str() : "";
  }

  clsemcx* catalogue_ = nullptr;
};

TEST_F(Messages, HeadersShowTheirWords) {
  // The bars mark where a word ends, which matters for words that are empty or padded. With 45
  // milliseconds "ff" gives the first two digits of 045, and "ffffff" still gives three digits. A
  // message without number, severity or druid shows 0, UNKNOWN and 15 blanks.
  struct {
    const char* header;
    const char* shown;
  } const cases[] = {
      {"yyyy-mm-dd hh24:mi:ss.fff: ", "2024-03-05 14:07:09.045: "},
      {"dd-mon-yy hh:mi AM ", "05-Mar-24 02:07 PM "},
      {"ff ffffff|", "04 045|"},
      {"Prod,Fac,Msgid,SevNum,SevNLS,SevLetter|", ",NFAC,0,0,UNKNOWN,U|"},
      {"Pre Proc|", "NFAC MYPROC|"},
      {"Druid|", "               |"},
  };
  for (const auto& row : cases) EXPECT_EQ(print(row.header, 0, "x"), std::string(row.shown) + "x");
  // Ten characters are accepted, but the header shows the first eight in capitals. The getter
  // returns the small letters as they were set, cut to three characters and a terminator by the
  // array of four.
  clsem_setPrefix(catalogue_, "myprefix12");
  EXPECT_EQ(print("Pre", 0, ""), "MYPREFIX");
  char prefix[4];
  clsem_getPrefix(catalogue_, prefix, sizeof prefix);
  EXPECT_STREQ(prefix, "myp");

  char text[100];
  // Twelve o'clock is the edge of the 12-hour clock: the hour has to stay 12 and not become 0, and
  // it already counts as PM.
  const clsemtime noon{2024, 1, 1, 12, 15, 0, 0, 0};
  clsem_fmtPrintfGen(catalogue_, &noon, "hh:mi AM", 0, text, sizeof text, nullptr, nullptr, nullptr, "%s",
                     "");
  EXPECT_STREQ(text, "12:15 PM");
}

TEST_F(Messages, StylesAreHeadersByNumber) {
  const std::string id = std::to_string(::getpid());
  const std::string cases[] = {"",
                               "2024-03-05 14:07:09.045\n[MYPROC(" + id + ")]NFAC-0:",
                               "2024-03-05 14:07:09.045: ",
                               "14:07:09 ",
                               "14:07:09.045 ",
                               "05-Mar-24 14:07 ",
                               "05-Mar-24 14:07:09 ",
                               "05-Mar-24 14:07:09.045 "};
  // The index in the table is the style number, so the order of the rows matters. Style 0 has no
  // header at all and leaves just the "7".
  for (uint32_t style = 0; style < std::size(cases); ++style) {
    char text[100];
    EXPECT_EQ(clsem_fmtPrintfEnum(catalogue_, &kAfternoon, style, 0, text, sizeof text, nullptr, nullptr,
                                  nullptr, "%d", 7),
              0u);
    EXPECT_EQ(text, cases[style] + "7");
  }
}

TEST_F(Messages, TellTheProcessAlsoInAForkedOne) {
  // The comparison runs in the child, where getpid() gives a new number. A process number
  // remembered from the parent's clsem_init would make the child end with 1.
  Child child([this] { return print("Pid", 0, "") == std::to_string(::getpid()) ? 0 : 1; });
  EXPECT_EQ(child.wait(), 0);
}

TEST_F(Messages, HaveHeadersInForkedProcesses) {
  // The child uses the catalogue that the fixture opened in the parent, without a clsem_init of
  // its own.
  expect_children_can([this] { EXPECT_EQ(print("Proc|", 0, ""), "MYPROC|"); });
}

TEST_F(Messages, NameErrorsInForkedProcesses) {
  // Creating, filling and deleting an error stack has to work in a child that relies on the
  // parent's clskInit.
  expect_children_can([] {
    clskErr* const stack = clskErrCreate();
    clskErrRecord(stack, "RUVO:TEST:ERR:NAME", nullptr, "module", "place", "text");
    clskErrDelete(stack);
  });
}

TEST_F(Messages, DruidsFillFifteenPlaces) {
  // A short druid is filled up with blanks: "abc" gets 12 of them. One of 20 characters becomes
  // "(:" and its last 13 characters, which again makes 15.
  for (const auto& [druid, shown] :
       {std::pair("abc", "abc            "), std::pair("0123456789abcdefghij", "(:789abcdefghij")}) {
    char text[100];
    clsem_nlsLSFGen(catalogue_, nullptr, "Druid|", 0, nullptr, nullptr, "ruvo", "clsu", 220, 0, druid, text,
                    sizeof text, nullptr, nullptr, nullptr, CLSEM_TEXT, "x", CLSEM_END);
    EXPECT_EQ(text, std::string(shown) + "|x");
  }
  char text[100];
  // The second line is indented by 21 blanks, 20 for the characters of the full druid and one for
  // the bar, although the header shows just 16 characters.
  clsem_nlsLSFGen(catalogue_, nullptr, "Druid|", CLSEM_INDENT, nullptr, nullptr, "ruvo", "clsu", 220, 0,
                  "0123456789abcdefghij", text, sizeof text, nullptr, nullptr, nullptr, CLSEM_TEXT, "x\ny",
                  CLSEM_END);
  EXPECT_EQ(text, "(:789abcdefghij|x\n" + std::string(21, ' ') + "y");  // a long one counts whole
}

TEST_F(Messages, FlagsLayOutTheLines) {
  // The header has two lines itself. Repeating it repeats both, indenting uses the width of its
  // last line (">> " gives three blanks), and joining into one line replaces the breaks of the
  // body but keeps the one in the header.
  struct {
    uint32_t flags;
    const char* expected;
  } const cases[] = {
      {0, "top\n>> a\nb\nc"},
      {CLSEM_HDR_EVERY_LINE, "top\n>> a\ntop\n>> b\ntop\n>> c"},
      {CLSEM_INDENT, "top\n>> a\n   b\n   c"},
      {CLSEM_ONE_LINE, "top\n>> a b c"},
  };
  for (const auto& row : cases) {
    EXPECT_EQ(print("top\n>> ", row.flags, "a\nb\nc"), row.expected);
    std::vector<std::string> lines;
    // The same message goes through the callback. Joining its lines with single breaks has to give
    // the buffer's text again, so the lines must arrive in order and without a line break of their
    // own.
    print("top\n>> ", row.flags, "a\nb\nc", 0, 500, &lines);
    std::string joined;
    for (const std::string& line : lines) joined += (joined.empty() ? "" : "\n") + line;
    EXPECT_EQ(joined, row.expected);
  }
  // Repeating the header and indenting exclude each other. The call is refused and leaves an empty
  // string, not a text laid out by one of the flags.
  EXPECT_EQ(print("top", CLSEM_HDR_EVERY_LINE | CLSEM_INDENT, "a", CLSEM_BAD_FLAGS), "");
}

TEST_F(Messages, SmallBuffersGetNothingOrPieces) {
  // The header alone needs 11 characters and a terminator, so none of these sizes can hold it. The
  // result is then empty and not a piece of the date; with size 0 the length must still be set to
  // 0.
  for (const size_t size : {0, 1, 2, 10})
    EXPECT_EQ(print("yyyy-mm-dd ", 0, "body", CLSEM_TOO_SHORT, size), "") << size;
  // The first line would fit into 12 bytes, but the whole text has 17 characters. Without wrapping
  // a message is given whole or not at all.
  EXPECT_EQ(print("", 0, "first\nsecond line", CLSEM_TOO_SHORT, 12), "");
  std::vector<std::string> lines;
  // Five bytes hold four characters and the terminator, so ten characters arrive in pieces of 4, 4
  // and 2.
  print("", CLSEM_WRAP, "0123456789", 0, 5, &lines);
  EXPECT_EQ(lines, (std::vector<std::string>{"0123", "4567", "89"}));
  // More characters than a 16-bit count can hold. Without the wrap flag a callback does not help
  // against a small buffer: 500 bytes are too few, 80000 take the line in one piece.
  const std::string huge(70000, 'x');
  print("", 0, huge.c_str(), CLSEM_TOO_SHORT, 500, &lines);
  EXPECT_EQ(print("", 0, huge.c_str(), 0, 80000, &lines), huge);
}

TEST_F(Messages, AHeaderThatFillsTheBufferEndsTheMessage) {
  std::vector<std::string> lines;
  // The header becomes "U: ", which with its terminator fills the four bytes. No character of the
  // body would fit behind it, so wrapping could never get ahead; the call has to stop with
  // CLSEM_TOO_SHORT.
  EXPECT_EQ(print("SevLetter: ", CLSEM_WRAP | CLSEM_HDR_EVERY_LINE, "body", CLSEM_TOO_SHORT, 4, &lines), "");
}

TEST_F(Messages, CatalogueTextsTakeTypedArguments) {
  // Each value follows its type and CLSEM_END closes the list. The arguments are variadic and not
  // converted to the type the reader expects, so numbers are passed as int64_t explicitly.
  const auto generate = [&](uint32_t number, auto... items) {
    char text[300];
    EXPECT_EQ(clsem_nlsLSFGen(catalogue_, nullptr, "Pre-Msgid: SevNLS ", 0, nullptr, nullptr, "VOREL",
                              "vorel", number, 0, nullptr, text, sizeof text, nullptr, nullptr, nullptr,
                              items..., CLSEM_END),
              0u);
    return std::string(text);
  };
  // The four calls show one good text and three fallbacks. An unknown number, a wrong count and a
  // wrong type (2003 wants a number before its text) still return 0, and the arguments follow in
  // brackets so that nothing is lost.
  EXPECT_EQ(generate(4, CLSEM_TEXT, "a.log"), "VOREL-4: WARN Logging ended. Log file: \"a.log\"");
  EXPECT_EQ(generate(777, CLSEM_TEXT, "a", CLSEM_NUMBER, int64_t(-5)),
            "VOREL-777: UNKNOWN No msg for VOREL:vorel-777 [a][-5]");
  EXPECT_EQ(generate(12, CLSEM_TEXT, "a"), "VOREL-12: ERR (Bad argc for VOREL:vorel-12) [a]");
  EXPECT_EQ(generate(2003, CLSEM_TEXT, "a", CLSEM_TEXT, "b"),
            "VOREL-2003: ERR (Bad type given to VOREL:vorel-2003) [a][b]");
  char text[100];
  // Unlike the generator, which returned 0 for the same number, this call reports the missing text
  // by its status. The substitute text is written all the same.
  EXPECT_EQ(clsem_getMsgStr(catalogue_, nullptr, nullptr, "VOREL", "VOREL", 777, text, sizeof text),
            CLSEM_NO_MESSAGE);
  EXPECT_STREQ(text, "No msg for VOREL:VOREL-777");
}

TEST_F(Messages, FormatsShowWhatTheyCannotPlace) {
  const auto generate = [&](const char* format, auto... items) {
    char text[100];
    EXPECT_EQ(clsem_fmtLSFGen(catalogue_, nullptr, "", 0, text, sizeof text, nullptr, nullptr, nullptr,
                              format, items..., CLSEM_END),
              0u);
    return std::string(text);
  };
  // Arguments are used just when their count and types fit the format. Otherwise the whole format,
  // including fixed parts such as "0x", gives way to the reason and the arguments in brackets;
  // "%x" takes neither a number nor a text here.
  EXPECT_EQ(generate("%d%% of %s", CLSEM_NUMBER, int64_t(5), CLSEM_TEXT, "a"), "5% of a");
  EXPECT_EQ(generate("0x%x", CLSEM_NUMBER, int64_t(255)), "(Bad type) [255]");
  EXPECT_EQ(generate("%x", CLSEM_TEXT, "a"), "(Bad type) [a]");
  EXPECT_EQ(generate("%s", CLSEM_TEXT, "a", CLSEM_TEXT, "b"), "(Bad argc) [a][b]");
}

TEST_F(Messages, AnErrorStackIsToldFromTheNewestRecord) {
  clskErr* const stack = clskErrCreate();
  slosError error;
  // Recorded first, this error becomes entry 1 and is told last.
  fail(&error, kSystemCall, 2, "open", "here");
  clskErrRecordSLOS(stack, "module", "place", &error);
  clskErrRecord(stack, "RUVO:TEST:ERR:NAME", nullptr, "module", "place", std::string(500, 'x').c_str());
  char text[2000];
  EXPECT_EQ(clsem_nlsCLSKErrGen(catalogue_, nullptr, ">", 0, nullptr, nullptr, nullptr, text, sizeof text,
                                nullptr, nullptr, nullptr, stack),
            0u);
  const std::string all = text;
  // A missing entry gives npos, and the searches below that start from there then find nothing
  // either.
  const size_t first = all.find("> [2] "), second = all.find("> [1] ");
  EXPECT_TRUE(all.starts_with(">Error stack with 2 entries")) << all;
  EXPECT_LT(first, second);
  EXPECT_NE(all.find("RUVO:TEST:ERR:NAME", first), all.npos) << all;
  // The text recorded has 500 characters; at least 200 of them in a row have to reach the output.
  EXPECT_NE(all.find(std::string(200, 'x'), first), all.npos) << all;
  EXPECT_NE(all.find("Operating-system call \"open\" failed", second), all.npos) << all;
  clskErrDelete(stack);
}

TEST_F(Messages, MisuseIsThrown) {
  // Runs a call inside a try statement and returns the code it threw, or 0 if it threw nothing.
  // The return stands behind clskEndTry because a return from inside the statement ends the
  // process.
  const auto code_of = [](const auto& call) {
    uint32_t code = 0;
    clskTry { call(); }
    clskCatchAll { code = clskThrGetEcode(); }
    clskEndTry;
    return code;
  };
  clsemcx* other = nullptr;
  char text[100];
  // The catalogue was opened without a language, and naming one in a later call is refused by a
  // throw.
  EXPECT_EQ(code_of([&] {
              clsem_getMsgStr(catalogue_, "ENGLISH", nullptr, "VOREL", "VOREL", 4, text, sizeof text);
            }),
            220u);
  EXPECT_EQ(code_of([&] { clsem_getTraceLevel(nullptr); }), 220u);
  clsem_init(&other, nullptr, 0, 0, "ENGLISH", nullptr);  // only the first user's language is looked at
  EXPECT_EQ(other, catalogue_);
  // Gives back the second reference only. The fixture still holds the first, so the catalogue has
  // to answer afterwards.
  clsem_term(other);
  EXPECT_EQ(clsem_getTraceLevel(catalogue_), 0u);
}

TEST(MessageFiles, ReadOneFacility) {
  clsnCtx module;
  clsnMessageFile file;
  clsnInitialize(nullptr, 0, 0, 0, 0, &module);
  EXPECT_EQ(clsnOpenMessageFile(&module, "ruvo", "none", &file), CLSN_NO_FILE);
  // The failed open has still written its mark into the structure.
  EXPECT_EQ(file.magic1, 0xdeadface);
  ASSERT_EQ(clsnOpenMessageFile(&module, "ruvo", "clsu", &file), 0u);
  char text[100];
  EXPECT_EQ(clsnGetMessage(&file, 106, text, sizeof text), 0u);
  EXPECT_STREQ(text, "No operating-system error was recorded");
  clsnCloseMessageFile(&file);
  // A closed file must answer with a status and not read what it had open.
  EXPECT_EQ(clsnGetMessage(&file, 106, text, sizeof text), CLSN_NO_FILE);
  // Goes in as the room left and comes back smaller by what was written: a year, a dash and a
  // month are 7 characters, so 50 becomes 43.
  size_t room = 50;
  EXPECT_EQ(clsnGetDateString(&module, "YYYY-mm", text, sizeof text, &room), 0u);
  EXPECT_EQ(room, 43u);
  EXPECT_EQ(clsnGetDateString(&module, nullptr, text, 5, &room), CLSN_DATE_FAILED);
}

// Keeps the latest problem only, as each report replaces the one before.
void note_error(void* text, const char* problem) { *static_cast<std::string*>(text) = problem; }

TEST(MessageRecord, TravelsBetweenProcesses) {
  std::string problem;
  void* record = nullptr;
  // These functions return 1 for success and 0 for failure. Types and values alternate until a
  // type of 0 ends the list.
  ASSERT_EQ(clsuCreateNLSDataBuf(1234, nullptr, nullptr, note_error, &problem, &record, CLSU_MESSAGE_TEXT,
                                 "node1", CLSU_MESSAGE_NUMBER, -5, 0),
            1);
  // A record begins with its own size in bytes as a 32-bit number; the loop at the end of this
  // test changes that number.
  EXPECT_EQ(*static_cast<uint32_t*>(record), 45u);
  clsuDestroyNLSMsgData(record);
  // The bad type 3 stands in the second pair, and the report calls it 1 because it counts from 0.
  EXPECT_EQ(clsuCreateNLSDataBuf(1, nullptr, nullptr, note_error, &problem, &record, 2, "a", 3, 0), 0);
  EXPECT_EQ(problem, "clsuCreateNLSDataBuf: Invalid data type 3 passed as the 1 datatype argument");

  ASSERT_EQ(clsuCreateNLSDataBuf(2003, nullptr, nullptr, note_error, &problem, &record, 1, 9, 2, "voreld", 0),
            1);
  char text[200];
  uint32_t size = sizeof text;
  EXPECT_EQ(clsuFormatNLSMsgData(record, text, &size, nullptr, nullptr, nullptr, note_error, &problem), 1);
  EXPECT_STREQ(text, "VOREL-2003: The connection failed with status 9: daemon \"voreld\"");

  // Records of a broken process: every length that ends inside the real one.
  const uint32_t whole = *static_cast<uint32_t*>(record);
  // Only the size word is lowered while the bytes behind it stay. Each value from 0 to one below
  // the true size has to be refused, also those too small for the size word itself.
  for (uint32_t shorter = 0; shorter < whole; ++shorter) {
    *static_cast<uint32_t*>(record) = shorter;
    // The size is both input and output, so the full room is set again before each call.
    size = sizeof text;
    EXPECT_EQ(clsuFormatNLSMsgData(record, text, &size, nullptr, nullptr, nullptr, note_error, &problem), 0)
        << shorter;
  }
  clsuDestroyNLSMsgData(record);
}

}  // namespace
}  // namespace qvx
