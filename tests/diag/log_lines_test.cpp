#include <gmock/gmock.h>

#include <cstdarg>
#include <string>
#include <vector>

#include "diag/tracer.h"
#include "platform/text.h"
#include "qvx/clsd.h"
#include "qvx/clsd_service.h"

namespace qvx {
namespace {

using testing::ElementsAre;
using testing::EndsWith;
using testing::MatchesRegex;

std::vector<std::string> lines;

QVX_PRINTF(1, 2) int32_t keep_line(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  lines.push_back(vformat(format, arguments));
  va_end(arguments);
  return 0;
}

class LogLines : public testing::Test {
 protected:
  LogLines() {
    clsdusrcbk callbacks{};
    callbacks.log_line = keep_line;
    uint32_t status = 0;
    EXPECT_EQ(clsdinit(nullptr, nullptr, &callbacks, 0, 0, &status), 0);
  }
  ~LogLines() override { clsdterm(); }
};

TEST_F(LogLines, begin_with_time_component_and_thread) {
  clsdcid* const component = clsdcompreg("A component", "CLSE", 0, 0, 3, 0);
  const int32_t length = clsdprintft(component, 3, "number %d", 7);
  EXPECT_EQ(size_t(length) + 1, lines.at(0).size());
  EXPECT_THAT(lines.at(0), MatchesRegex("[0-9]{4}-[0-9]{2}-[0-9]{2} [0-9]{2}:[0-9]{2}:[0-9]{2}\\.[0-9]{3}: "
                                        "\\[    CLSE\\]\\[[0-9]+\\]number 7\n"));
  clsdprintf_cdesc(component, 3, "x");
  EXPECT_THAT(lines.at(1), MatchesRegex("\\[A component\\]\\[[0-9]+\\]x\n"));
  clsdset_buflvl(component, 5);
  clsdprintf(component, 5, "stamped");
  EXPECT_THAT(lines.at(2), MatchesRegex("[0-9-]+ .*: \\[    CLSE\\].*stamped\n"));
}

TEST_F(LogLines, are_refused_for_a_reason) {
  clsdcid* const component = clsdcompreg(nullptr, "CLSE", 0, 0, 3, 0);
  EXPECT_EQ(clsdprintft(component, 4, "x"), -11);
  EXPECT_EQ(clsdprintft(clsdallcomp(), 0, "x"), -1);
  clsdset_log(component, 2);
  EXPECT_EQ(clsdprintft(component, 0, "x"), -2);
  clsdterm();
  EXPECT_EQ(clsdprintft(component, 0, "x"), -4);
  EXPECT_THAT(lines, ElementsAre());
}

TEST_F(LogLines, are_split_before_a_late_space) {
  clsdprintf(nullptr, 0, "%s", "");
  const size_t prefix = lines.at(0).size() - 1, room = 1023 - prefix;
  const std::string full(room, 'a'), more(100, 'b');
  struct {
    std::string text;
    std::vector<std::string> parts;
  } const cases[] = {
      {full, {full}},
      {full + "b", {full, "b"}},
      {full + full + more, {full, full, more}},
      {full.substr(10) + " " + more, {full.substr(10), " " + more}},
      {full.substr(90) + " " + more, {full.substr(90) + " " + more.substr(11), more.substr(89)}},
  };
  for (const auto& [text, parts] : cases) {
    lines.clear();
    const int32_t length = clsdprintf(nullptr, 0, "%s", text.c_str());
    EXPECT_EQ(size_t(length), parts.size() == 1 ? 1023 : text.size());
    std::vector<std::string> texts;
    for (const std::string& line : lines) texts.push_back(line.substr(prefix, line.size() - prefix - 1));
    EXPECT_EQ(texts, parts);
  }
}

TEST_F(LogLines, say_so_when_a_text_cannot_be_formatted) {
  const wchar_t unknown[] = {0x110000, 0};
  EXPECT_EQ(clsdprintft(nullptr, 0, "begin %ls", unknown), 1023);
  EXPECT_THAT(lines, ElementsAre(testing::HasSubstr("]begin "),
                                 EndsWith("WARNING:TS log message too long,len=-1 max=1023\n")));
}

TEST_F(LogLines, trace_evaluates_arguments_only_when_wanted) {
  int evaluated = 0;
  clsdcid* const component = clsdcompreg(nullptr, "CLSE", 0, 0, 3, 0);
  Tracer tracer;
  tracer.context = component;
  QVX_TRACE(component, 4, "%d", ++evaluated);
  QVX_TRACE(tracer, 1, "%d", ++evaluated);
  EXPECT_EQ(evaluated, 0);
  tracer.level = 1;
  QVX_TRACE(tracer, 1, "%d", ++evaluated);
  QVX_TRACE(component, 3, "%d", ++evaluated);
  EXPECT_THAT(lines, ElementsAre(EndsWith("]1\n"), EndsWith("]2\n")));
}

TEST_F(LogLines, come_one_by_one_and_are_not_ended_by_a_zero_byte) {
  clsdusrcbk callbacks{};
  callbacks.log_line = keep_line;
  for (const uint32_t flags : {0, CLSD_INIT_THREAD}) {
    clsdfinalize(0);
    lines.clear();
    uint32_t status = 0;
    clsdinit(nullptr, nullptr, &callbacks, flags, 0, &status);
    clsdwrf("a%cb", 0);
    clsdwrf("two\nlines");
    clsdwrf("next");
    clsdfflush(1);
    EXPECT_THAT(lines, ElementsAre(EndsWith("]a b\n"), EndsWith("]two\nlines\n"), EndsWith("]next\n")));
  }
}

}  // namespace
}  // namespace qvx
