#include <cstdarg>
#include <cstring>
#include <memory>
#include <thread>

#include "base/exception_fixture.h"
#include "qvx/slos.h"

namespace qvx {
namespace {

constexpr clskFac kFacility = {"ruvo", "TEST"};

struct Release {
  void operator()(clskErr* err) const { clskErrDelete(err); }
};
using Stack = std::unique_ptr<clskErr, Release>;

class ErrorStack : public ExceptionLayer {
 protected:
  static Stack stack(uint32_t capacity = 4096) {
    clskSetAttr("errspace", &capacity);
    return Stack(clskErrCreate());
  }
};

std::string text_of(const Stack& stack, int flags = 0) {
  std::string text(8192, '\0');
  clskbem(stack.get(), flags, text.data(), text.size());
  return text.c_str();
}

/// Records one parameter of `length` bytes.
void push_raw(const Stack& stack, uint32_t code, uint32_t length) {
  const std::string bytes(length, 'x');
  const clskParm parameter = {CLSK_RAW, length, reinterpret_cast<uint64_t>(bytes.data())};
  clskerva(stack.get(), &kFacility, code, 1, &parameter);
}

void push_list(const Stack& stack, uint32_t more, ...) {
  va_list list;
  va_start(list, more);
  clskpdva(stack.get(), &kFacility, 5, 0, nullptr, more, list);
  va_end(list);
}

uint64_t stored_length(const Stack& stack, int parameter) {
  uint32_t type = 0;
  uint64_t length = 0, value = 0;
  EXPECT_EQ(clskgep(stack.get(), 1, parameter, &type, &length, &value), 1);
  return length;
}

constexpr char kNotice[] =
    "1: clskec:ruvo:CLSU:910 4 args[RUVO:CLSU:ERR:ERRSPACE][mod=clskNoSpace][loc=(:CLSK00001:)]"
    "[msg=out of space in clskErr, losing new errors]\n";

TEST_F(ErrorStack, WithoutRoomTheOldestRecordsStayAndANoticeTellsOfTheLoss) {
  const Stack full = stack(1024);
  for (uint32_t code = 1; code <= 4; ++code) push_raw(full, code, 200);
  const std::string bytes(200, 'x');
  const std::string expected = std::string(kNotice) + "2: clskec:ruvo:TEST:2 1 args[" + bytes + "]\n" +
                               "3: clskec:ruvo:TEST:1 1 args[" + bytes + "]\n";
  EXPECT_EQ(text_of(full), expected);
  push_raw(full, 5, 1);
  EXPECT_EQ(text_of(full), expected);
  clskcen(full.get(), 3);  // as a try statement does, also when it removes nothing
  push_raw(full, 5, 1);
  EXPECT_EQ(clskges(full.get()), 4);

  clskcen(full.get(), 1);
  push_raw(full, 6, 1);
  EXPECT_EQ(text_of(full), "1: clskec:ruvo:TEST:6 1 args[x]\n2: clskec:ruvo:TEST:1 1 args[" + bytes + "]\n");
}

TEST_F(ErrorStack, ANinthParameterCountsAsNoRoom) {
  const Stack errors = stack();
  push_raw(errors, 1, 1);
  clskParm parameters[9];
  for (clskParm& parameter : parameters) parameter = {CLSK_SB8, 8, 7};
  clskerva(errors.get(), &kFacility, 5, 9, parameters);
  EXPECT_EQ(text_of(errors), std::string(kNotice) + "2: clskec:ruvo:TEST:1 1 args[x]\n");
}

TEST_F(ErrorStack, KeepsEveryKindOfParameter) {
  const Stack errors = stack();
  slosError os_error = {};
  os_error.category = -2;
  os_error.oserr = 13;
  push_list(errors, 5, CLSK_RAW, "raw\0more", uint64_t(8), CLSK_ZSTR, "hello", CLSK_PTR, &os_error, CLSK_SB8,
            int64_t(-5), CLSK_SLOS, &os_error);

  uint32_t type = 0;
  uint64_t length = 0, value = 0;
  ASSERT_EQ(clskgep(errors.get(), 1, 1, &type, &length, &value), 1);
  EXPECT_EQ(std::string(reinterpret_cast<char*>(value), length), std::string("raw\0more\0", 9));
  EXPECT_EQ(stored_length(errors, 2), 7u);  // two zero bytes, unlike a text that is given with its length
  ASSERT_EQ(clskgep(errors.get(), 1, 3, &type, &length, &value), 1);
  EXPECT_EQ(value, reinterpret_cast<uint64_t>(&os_error));
  ASSERT_EQ(clskgep(errors.get(), 1, 4, &type, &length, &value), 1);
  EXPECT_EQ(int64_t(length), -5);
  ASSERT_EQ(clskgep(errors.get(), 1, 5, &type, &length, &value), 1);
  EXPECT_EQ(value % alignof(slosError), 0u);
  EXPECT_EQ(reinterpret_cast<slosError*>(value)->oserr, 13u);
  EXPECT_EQ(length, sizeof os_error);

  char text[22];
  EXPECT_EQ(clskgeps(errors.get(), 1, 4, text, 21), 0);
  EXPECT_EQ(clskgeps(errors.get(), 1, 4, text, 22), 1);
  EXPECT_STREQ(text, "-5");
  EXPECT_EQ(clskgeps(errors.get(), 1, 2, text, 6), 0);
  EXPECT_EQ(clskgeps(errors.get(), 1, 6, text, 22), 0);

  push_list(errors, 1, CLSK_ZSTR, std::string(2000, 'x').c_str());
  EXPECT_EQ(stored_length(errors, 1), 1025u);
}

TEST_F(ErrorStack, RecordsThatAreNotThereSayNothing) {
  const Stack errors = stack();
  push_raw(errors, 5, 1);
  for (const int record : {0, 2}) {
    EXPECT_EQ(clskgef(errors.get(), record), nullptr);
    EXPECT_EQ(clskgeprod(errors.get(), record), nullptr);
    EXPECT_EQ(clskgec(errors.get(), record), 0u);
    EXPECT_EQ(clskgen(errors.get(), record), 0);
  }
  clskThrClear();
  EXPECT_EQ(clskThrGetEcode(), 0u);
  EXPECT_EQ(clskThrGetFac(), nullptr);
  EXPECT_STREQ(clskThrGetEx(), "");
}

TEST_F(ErrorStack, NamesAndTexts) {
  const Stack errors = stack();
  EXPECT_EQ(text_of(errors), "");
  clskErrRecord(errors.get(), "RUVO:CLSU:ERR:BADPARM", nullptr, "m", "l", "x");
  EXPECT_EQ(text_of(errors), "1: clskec:ruvo:CLSU:910 4 args[RUVO:CLSU:ERR:BADPARM][mod=m][loc=l][msg=x]\n");
  EXPECT_STREQ(clskErrGetEx(errors.get()), "RUVO:CLSU:ERR:BADPARM");
  EXPECT_STREQ(clskErrGetMod(errors.get()), "m");
  EXPECT_STREQ(clskErrGetLoc(errors.get()), "l");
  EXPECT_STREQ(clskErrGetMsg(errors.get()), "x");

  clskErrRecordCode(errors.get(), "ruvo", "CLSDNSSD", nullptr, nullptr, 5, 9, CLSK_SB8, int64_t(1), CLSK_SB8,
                    int64_t(2), CLSK_SB8, int64_t(3), CLSK_SB8, int64_t(4), CLSK_SB8, int64_t(5), CLSK_SB8,
                    int64_t(6), CLSK_ZSTR, "seven", CLSK_ZSTR, "eight", CLSK_ZSTR, "nine");
  EXPECT_EQ(text_of(errors, CLSK_NEWEST_ONLY | CLSK_ONE_LINE),
            "1: clskec:ruvo:CLSDNSSD:5 8 args[ruvo:CLSDNSSD:5][1][2][3][4][5][6][seven] ");
  EXPECT_STREQ(clskErrGetEx(errors.get()), "clskec:ruvo:CLSDNSSD:5");
  EXPECT_STREQ(clskErrGetMod(errors.get()), "(no mod)");
  EXPECT_STREQ(clskErrGetLoc(errors.get()), "(no loc)");
  EXPECT_EQ(clskErrGetMsg(errors.get()), nullptr);

  const uint32_t length = 3;
  clskErrRecordCodeLSF(errors.get(), "ruvo", "TEST", nullptr, "x", 7, 1, int64_t(-1), 25, "text", 30, "abcd",
                       &length, 0);
  EXPECT_EQ(text_of(errors, CLSK_NEWEST_ONLY),
            "1: clskec:ruvo:TEST:7 5 args[ruvo:TEST:7][loc=x][-1][text][abc]\n");
  clskErrRecordCodeLSF(errors.get(), "ruvo", "TEST", "m", "l", 7, 25, "1", 25, "2", 25, "3", 25, "4", 25, "5",
                       25, "no room", 0);
  EXPECT_EQ(text_of(errors, CLSK_NEWEST_ONLY),
            "1: clskec:ruvo:TEST:7 8 args[ruvo:TEST:7][mod=m][loc=l][1][2][3][4][5]\n");

  char cut[12];
  EXPECT_STREQ(clskErrGetBufFormatted(errors.get(), cut, sizeof cut), "1: clskec:r");
  clskErrRecord(errors.get(), std::string(80, 'n').c_str(), nullptr, nullptr, nullptr, nullptr);
  EXPECT_STREQ(clskErrGetEx(errors.get()), "");
}

std::string extended(const Stack& stack, uint32_t start = 1, uint64_t size = 8192) {
  std::string text(size + 1, 'x');
  clskErrGetBufExt(stack.get(), start, text.data(), size);
  EXPECT_EQ(text.back(), 'x');
  return text.c_str();
}

TEST_F(ErrorStack, MessagesForPeopleGoDownAStaircase) {
  const Stack errors = stack();
  EXPECT_EQ(extended(errors), "");
  slosError os_error = {};
  os_error.category = -2;
  os_error.oserr = 13;
  std::strcpy(os_error.operation, "open");
  clskErrRecord(errors.get(), "RUVO:CLSU:ERR:BADPARM", &os_error, "m", "l", "bad input");
  clskErrRecordCode(errors.get(), "VOREL", "VOREL", "m", "l", 9, 1, CLSK_ZSTR, "a.log");
  clskErrRecordCode(errors.get(), "VOREL", "VOREL", "m", "l", 9, 1, CLSK_SB8, int64_t(1));
  clskErrRecordCode(errors.get(), "ruvo", "NOWHERE", "m", "l", 0, 0);
  clskErrRecord(errors.get(), "clskec:ruvo:CLSDNSSD:5", nullptr, "m", "l", "from elsewhere");
  clskErrRecord(errors.get(), "PLAIN", nullptr, "m", "l", nullptr);
  const std::string newest =
      "CLSU-00912: An operating-system call failed (ruvo:CLSU:912): "
      "CLSU-00100: Operating-system call \"open\" failed with error 13\n"
      "CLSU-00101: Error message of the operating system: Permission denied\n";
  const std::string rest =
      "  ERR-00910: bad input\n"
      "    VOREL-00009: File \"a.log\" was opened again\n"
      "      VOREL-00009: LSF error -10 with fmt 'File \"%s\" was opened again'\n"
      "        NOWHERE: NO MESSAGE FOUND\n";
  EXPECT_EQ(extended(errors),
            newest + rest + "          CLSDNSSD-00005: from elsewhere\n            PLAIN:  [PLAIN]");
  EXPECT_EQ(extended(errors, 3) + "\n", newest + rest);
  EXPECT_EQ(extended(errors, 9), "");
  EXPECT_EQ(extended(errors, 1, 20), newest.substr(0, 16));
  EXPECT_EQ(extended(errors, 1, 3), "");
}

TEST_F(ErrorStack, AnOperatingSystemErrorLiesBelowTheNamedOne) {
  slosError os_error = {};
  clskThrRecord("RUVO:TEST:A", &os_error, nullptr, nullptr, nullptr);
  EXPECT_EQ(clskThrGetCount(), 1);
  os_error.category = 2;
  clskThrRecord("RUVO:TEST:B", &os_error, nullptr, nullptr, nullptr);
  EXPECT_EQ(clskThrGetCount(), 3);
  EXPECT_EQ(clskgec(clskThrGetErr(), 2), 912u);
  EXPECT_STREQ(clskThrGetEx(), "RUVO:TEST:B");
}

TEST_F(ErrorStack, CopiesKeepNamesAndLengths) {
  const std::string name(79, 'n');
  const Stack source = stack(), copy = stack(), copy_of_copy = stack(), other = stack(8192);
  push_raw(source, 1, 10);
  clskErrRecord(source.get(), name.c_str(), nullptr, "m", "l", "x");
  clskErrAppend(source.get(), copy.get());
  clskErrAppend(copy.get(), copy_of_copy.get());
  EXPECT_EQ(text_of(copy_of_copy), text_of(source));
  EXPECT_EQ(clskErrGetEx(copy_of_copy.get()), name);
  EXPECT_EQ(stored_length(copy_of_copy, 1), stored_length(source, 1));

  push_raw(copy, 2, 20);
  EXPECT_EQ(clskErrCopy(source.get(), copy.get()), copy.get());
  EXPECT_EQ(text_of(copy), text_of(source));

  EXPECT_EQ(thrown_by([&] { clskErrCopy(source.get(), other.get()); }),
            "RUVO:CLSU:ERR:BADPARM err copy dest space 8192 != src 4096");
  EXPECT_EQ(thrown_by([&] { clskThrToErr(other.get()); }),
            "RUVO:CLSU:ERR:BADPARM err copy dest space 8192 != src 4096");
  EXPECT_EQ(text_of(other), "");
}

TEST_F(ErrorStack, NullIsTheThreadsOwn) {
  const Stack other = stack(), copy = stack();
  clskErrRecord(other.get(), "RUVO:TEST:OTHER", nullptr, nullptr, nullptr, nullptr);
  clskThrRecord("RUVO:TEST:OWN", nullptr, nullptr, nullptr, nullptr);
  clskErrAppend(nullptr, copy.get());
  EXPECT_STREQ(clskErrGetEx(copy.get()), "RUVO:TEST:OWN");
  clskErrAppend(other.get(), nullptr);
  clskErrAppend(nullptr, nullptr);
  EXPECT_EQ(clskThrGetCount(), 2);
  EXPECT_EQ(clskErrCopy(nullptr, copy.get()), copy.get());
  EXPECT_EQ(clskErrGetCount(copy.get()), 2);
  EXPECT_EQ(thrown_by([] { clskErrThrow(nullptr); }), "RUVO:TEST:OTHER");
  EXPECT_EQ(clskErrCopy(other.get(), nullptr), clskThrGetErr());
  EXPECT_EQ(clskThrGetCount(), 1);
}

TEST_F(ErrorStack, AFullStackCanStillBeThrown) {
  clskErr* story = stack(1024).release();
  for (int i = 0; i < 9; ++i) clskErrRecord(story, "RUVO:TEST:OLD", nullptr, nullptr, nullptr, "some text");
  clskThrRecord("RUVO:TEST:OLDEST", nullptr, nullptr, nullptr, nullptr);
  const int records = clskErrGetCount(story);
  int thrown = 0;
  clskTry { clskErrThrow(story); }
  clskCatchName("RUVO:CLSU:ERR:ERRSPACE") { thrown = clskThrGetCount(); }
  clskEndTry;
  EXPECT_EQ(thrown, records + 1);
  EXPECT_EQ(clskThrGetCount(), 1);
}

TEST_F(ErrorStack, AThrowFindsItsPlaceOnAFullStack) {
  const auto fill = [] {
    for (int i = 0; i < 100; ++i)
      clskThrRecord("RUVO:TEST:OLD", nullptr, "m", "l", std::string(50, 'o').c_str());
    EXPECT_STREQ(clskThrGetEx(), "RUVO:CLSU:ERR:ERRSPACE");
  };
  slosError os_error = {};
  os_error.category = 1;
  fill();
  const int before = clskThrGetCount();
  for (int i = 0; i < 3; ++i) {
    clskTry { clskThrowPrintf("RUVO:TEST:NEW", &os_error, 0, "m", "l", "%s", std::string(500, 'n').c_str()); }
    clskCatchName("RUVO:TEST:NEW") {
      EXPECT_EQ(clskgec(clskThrGetErr(), 2), 912u);
      clskThrRecord("RUVO:TEST:LATER", nullptr, nullptr, nullptr,
                    nullptr);  // lost: it must not hide the error
      EXPECT_STREQ(clskThrGetEx(), "RUVO:TEST:NEW");
    }
    clskEndTry;
    // The frame was entered when there were more records than now: none of the caught error may stay behind.
    EXPECT_STREQ(clskThrGetEx(), "RUVO:TEST:OLD");
    EXPECT_LT(clskThrGetCount(), before);
  }
}

TEST_F(ErrorStack, AFullStackKeepsTheErrorsThatAreBeingHandled) {
  const std::string longest(5000, 'm');
  for (int i = 0; i < 100; ++i) clskThrRecord("RUVO:TEST:OLD", nullptr, "m", "l", nullptr);
  std::string seen;
  const auto handle = [&](int depth, const auto& handle_next) -> void {
    clskTry { clskThrowCodeFunc("ruvo", "TEST", "f", "1", uint32_t(depth), 1, CLSK_ZSTR, longest.c_str()); }
    clskCatchAll {
      clskThrRecord("RUVO:TEST:ON_THE_WAY", nullptr, "m", "l", longest.c_str());
      if (depth < 12) handle_next(depth + 1, handle_next);
      seen += std::to_string(clskThrGetEcode()) + " ";
    }
    clskEndTry;
  };
  int outer = 0;
  clskTry {
    clskTry {
      clskTry { throw_code(77); }
      clskCatchCode("ruvo", "TEST", 1) {}
      clskEndTry;
    }
    clskCatchAll {
      handle(1, handle);
      clskRethrow;
    }
    clskEndTry;
  }
  clskCatchCode("ruvo", "TEST", 77) { outer = 77; }
  clskEndTry;
  EXPECT_EQ(seen, "12 11 10 9 8 7 6 5 4 3 2 1 ");
  EXPECT_EQ(outer, 77);
}

TEST_F(ErrorStack, ANamedErrorKeepsItsCauseOnANearlyFullStack) {
  for (int i = 0; i < 100; ++i) clskThrRecord("RUVO:TEST:OLD", nullptr, "m", "l", nullptr);
  clskErr* const story = clskErrCreate();
  slosError os_error = {};
  os_error.category = 1;
  clskErrRecord(story, "RUVO:TEST:NEW", &os_error, "m", "l", "text");
  clskTry { clskErrThrow(story); }
  clskCatchName("RUVO:TEST:NEW") { EXPECT_EQ(clskgec(clskThrGetErr(), 2), 912u); }
  clskEndTry;
}

TEST_F(ErrorStack, ACopyOfAThrownErrorTellsOfLossesToo) {
  Stack copy;
  clskTry { throw_code(5); }
  clskCatchAll { copy.reset(clskThrToErr(nullptr)); }
  clskEndTry;
  push_raw(copy, 1, 5000);
  EXPECT_EQ(text_of(copy), std::string(kNotice) + "2: clskec:ruvo:TEST:5 1 args[ruvo:TEST:5]\n");
}

TEST_F(ErrorStack, WhatNoStackCanHoldIsCut) {
  uint32_t smallest = 1024;
  clskSetAttr("errspace", &smallest);
  std::thread([] {
    const std::string endless(5000, 'e');
    clskThrRecord("RUVO:TEST:OLD", nullptr, nullptr, nullptr, nullptr);
    clskTry { clskThrowPrintf("RUVO:TEST:NEW", nullptr, 0, "m", "l", "%s", endless.c_str()); }
    clskCatchAll {
      EXPECT_STREQ(clskThrGetEx(), "RUVO:TEST:NEW");
      EXPECT_STREQ(clskThrGetMod(), "m");
      EXPECT_GT(std::string(clskThrGetMsg()).size(), 800u);
      EXPECT_EQ(clskThrGetCount(), 1);
    }
    clskEndTry;
    EXPECT_EQ(clskThrGetCount(), 0);
  }).join();
}

}  // namespace
}  // namespace qvx
