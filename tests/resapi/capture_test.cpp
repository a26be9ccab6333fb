#include "resapi/capture.h"

#include <gmock/gmock.h>
#include <sys/stat.h>

#include <filesystem>
#include <future>
#include <regex>

#include "platform/environment.h"
#include "qvx/clsvorel_request.h"
#include "reply_bytes.h"
#include "resapi/context.h"
#include "stand_in_daemon.h"
#include "support.h"
#include "support/temp_dir.h"

using namespace qvx::resapi;
using namespace qvx::resapi_test;

namespace {

struct Capture : testing::Test {
  Capture() { qvx::set_env("TMPDIR", folder.path().c_str()); }

  CaptureSettings& settings() { return find(context)->capture; }
  Texts files() const {
    Texts names;
    for (const auto& file : std::filesystem::directory_iterator(folder.path())) names.push_back(file.path());
    return names;
  }

  const qvx::TempDir folder;
  TestContext context;
  Texts lines;
  const Display display = {.text = TestContext::keep, .argument = &lines};
};

void append(const std::string& path, const std::string& text) {
  std::ofstream(path, std::ios::binary | std::ios::app) << text;
}

TEST_F(Capture, IsSuppressedUnlessTheContextWantsIt) {
  clsvorel_channel channel(context, display);
  EXPECT_EQ(0u, channel.clsvorelcapStart("UI_START", "stdout"));
  EXPECT_EQ("", channel.file_name());
  EXPECT_EQ(Texts(), files());
}

TEST_F(Capture, LettersChangeTheContextForGood) {
  const struct {
    const char* format;
    bool suppress, strip;
  } steps[] = {
      {"s", true, true}, {"qv", false, true}, {"", false, true}, {"x", false, true}, {"vq", true, true}};
  for (const auto& [format, suppress, strip] : steps) {
    settings().format = format;
    const clsvorel_channel channel(context, display);
    EXPECT_EQ(suppress, settings().suppress) << format;
    EXPECT_EQ(strip, settings().strip) << format;
  }
}

TEST_F(Capture, HandsOverEachLineBeforeItStops) {
  const std::string longest(20'000, 'l');
  const struct {
    bool strip;
    Disposition to;
    std::string written;
    Texts shown, told_to_context;
  } cases[] = {
      {false, Disposition::display, "one\n\nthree\n", {"one", "", "three"}, {}},
      {false, Disposition::display, longest + "\nno end", {longest, "no end"}, {}},
      {true, Disposition::display, "a:b:text:more\na:text\n", {"text:more", ""}, {}},
      {false, Disposition::context_callback, "100%s\n", {}, {"100%s\n"}},
      {false, Disposition::nowhere, "one\n", {}, {}},
  };
  settings().suppress = false;
  for (const auto& [strip, to, written, shown, told_to_context] : cases) {
    settings().strip = strip;
    lines.clear();
    context.texts.clear();
    clsvorel_channel channel(context, display, to);
    ASSERT_EQ(0u, channel.clsvorelcapStart("UI_START", "stdout"));
    append(channel.file_name(), written);
    channel.clsvorelcapStop();
    EXPECT_EQ(shown, lines);
    EXPECT_EQ(told_to_context, context.texts);
    EXPECT_EQ(Texts(), files());
  }
}

TEST_F(Capture, FollowsTheFileAndKeepsTheBeginningOfALine) {
  struct Reader {
    std::promise<void> got_first;
    Texts lines;
  } reader;
  const auto take = [](void* argument, const char* text, size_t length) {
    Reader& reader = *static_cast<Reader*>(argument);
    reader.lines.emplace_back(text, length);
    if (reader.lines.size() == 1) reader.got_first.set_value();
    return 0;
  };
  settings().suppress = false;
  clsvorel_channel channel(context, {.text = take, .argument = &reader});
  ASSERT_EQ(0u, channel.clsvorelcapStart("UI_START", "stdout"));
  append(channel.file_name(), "first\nsec");
  reader.got_first.get_future().wait();
  append(channel.file_name(), "ond\n");
  channel.clsvorelcapStop();
  EXPECT_EQ((Texts{"first", "second"}), reader.lines);
}

TEST_F(Capture, FileOfAChannelWithoutThreadStays) {
  settings().suppress = false;
  clsvorel_channel channel(context, display);
  ASSERT_EQ(0u, channel.clsvorelcapStart("UI_STOP", "stderr", false));
  channel.clsvorelcapStop();
  EXPECT_EQ(Texts{channel.file_name()}, files());
  struct stat status = {};
  ASSERT_EQ(0, ::stat(channel.file_name().c_str(), &status));
  EXPECT_EQ(0640u, status.st_mode & 07777);
}

TEST_F(Capture, RequestNamesItsFilesToTheDaemon) {
  StandInDaemon daemon({message("REPLY", {attribute("r1", "0")})});
  const char* const names[] = {"r1"};
  const auto start = [&] {
    EXPECT_EQ(0u, clsvorel_start_resource(context, names, 1, nullptr, nullptr, TestContext::keep, &lines, 0));
    return testing::PrintToString(contents_of_message(daemon.take_request()));
  };
  settings().suppress = false;
  const std::regex both_files("STDOUT=" + folder.path() + R"(/UI_START\w{6}\.stdout", "STDERR=)" +
                              folder.path() + R"(/UI_START\w{6}\.stderr")");
  EXPECT_TRUE(std::regex_search(start(), both_files));
  EXPECT_EQ(Texts(), files());
  EXPECT_EQ(Texts(), lines);

  qvx::set_env("TMPDIR", folder.file("missing").c_str());
  EXPECT_THAT(start(), testing::HasSubstr(R"("STDOUT=", "STDERR=")"));
  ASSERT_EQ(2u, lines.size());
  EXPECT_THAT(lines[0], testing::MatchesRegex("VOREL-0224: .*/missing/UI_START......\\.stdout: 200\n"));
}

}  // namespace
