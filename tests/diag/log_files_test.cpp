#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/file.h>
#include <sys/resource.h>
#include <sys/stat.h>

#include <csignal>
#include <fstream>
#include <thread>

#include "diag/service.h"
#include "diag/service_fixture.h"
#include "platform/text.h"
#include "platform/unique_fd.h"
#include "support/child.h"

namespace qvx {
namespace {

using testing::AllOf;
using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

class LogFiles : public ServiceTest {
 protected:
  void start_with_copies(uint32_t copies, uint64_t size) {
    start(0, [=, this] {
      clsdset_alertloc(dir_.path().c_str(), "s");
      clsdset_logrollover(copies);
      clsdset_maxlogfilesz(size);
    });
  }

  /// Writes a line that makes any log of 1000 bytes too large for another one.
  void write_long_line(char letter) { clsdprintft(nullptr, 0, "%s", std::string(600, letter).c_str()); }
};

TEST_F(LogFiles, move_into_numbered_copies) {
  start_with_copies(2, 1000);
  for (const char letter : {'a', 'b', 'c', 'd'}) write_long_line(letter);
  EXPECT_THAT(read_file(file("test.log")), AllOf(StartsWith("Diagnostics"), EndsWith("ddd\n")));
  EXPECT_THAT(read_file(file("test.l01")), EndsWith("ccc\n"));
  EXPECT_THAT(read_file(file("test.l02")), EndsWith("bbb\n"));
  EXPECT_FALSE(std::filesystem::exists(file("test.l03")));
}

TEST_F(LogFiles, are_all_kept_when_callers_set_no_real_limit) {
  start_with_copies(UINT32_MAX, 1000);
  for (const char letter : {'a', 'b', 'c', 'd'}) write_long_line(letter);
  EXPECT_THAT(read_file(file("test.log")), EndsWith("ddd\n"));
  EXPECT_THAT(read_file(file("test.l03")), EndsWith("aaa\n"));
}

TEST_F(LogFiles, go_on_when_a_copy_cannot_be_renamed) {
  std::filesystem::create_directories(file("test.l01/not_empty"));
  start_with_copies(2, 1000);
  write_file(file("test.l02"), "");  // a directory can't replace it
  for (const char letter : {'a', 'b', 'c'}) write_long_line(letter);
  EXPECT_THAT(read_file(file("test.log")), AllOf(HasSubstr("aaa\n"), HasSubstr("bbb\n"), EndsWith("ccc\n")));
  const std::string alerts = read_file(file("alerts.log"));
  for (const char* alert : {"VOREL-0012:", "VOREL-0009:", "VOREL-0019:"})
    EXPECT_THAT(alerts, HasSubstr(alert));
  EXPECT_THAT(alerts, HasSubstr("Not a directory"));
}

TEST_F(LogFiles, go_on_rotating_when_the_trace_file_cannot) {
  std::filesystem::create_directories(file("test.t01/not_empty"));
  start(0, [this] {
    clsdset_traceloc(dir_.path().c_str(), "test", 1);
    clsdset_logrollover(1), clsdset_trcrollover(1);
    clsdset_maxlogfilesz(1000), clsdset_maxtrcfilesz(1000);
  });
  Outputs& outputs = Service::current().outputs();
  ASSERT_EQ(outputs.open_trace(), LogFile::State::open);
  testing::internal::CaptureStderr();
  for (int i = 0; i < 3; ++i) EXPECT_TRUE(outputs.write_trace(std::string(600, 't') + "\n"));
  EXPECT_THAT(testing::internal::GetCapturedStderr(), HasSubstr("to rename file \"" + file("test.trc")));
  EXPECT_GT(std::filesystem::file_size(file("test.trc")), 1800u);
  for (const char letter : {'a', 'b'}) write_long_line(letter);
  EXPECT_THAT(read_file(file("test.l01")), EndsWith("aaa\n"));
}

TEST_F(LogFiles, without_an_alert_log_tell_on_standard_error) {
  std::filesystem::create_directories(file("test.log"));
  start();
  testing::internal::CaptureStderr();
  EXPECT_EQ(clsdprintft(nullptr, 0, "x"), -8);
  EXPECT_EQ(clsdprintft(nullptr, 0, "x"), -8);
  EXPECT_THAT(testing::internal::GetCapturedStderr(),
              AllOf(HasSubstr("attempting to open file \"" + file("test.log")), HasSubstr("Is a directory"),
                    HasSubstr("(:CLSD00157:)")));
}

TEST_F(LogFiles, keep_lines_whole_when_the_disk_is_full) {
  // A limit on the size of files stands for the disk: the write that reaches it takes a part of a line.
  std::signal(SIGXFSZ, SIG_IGN);
  for (const uint32_t flags : {0, CLSD_INIT_THREAD}) {
    std::filesystem::remove(file("test.log"));
    start(flags);
    clsdprintft(nullptr, 0, "first");
    clsdfflush(1);
    rlimit before;
    ::getrlimit(RLIMIT_FSIZE, &before);
    const rlimit full{std::filesystem::file_size(file("test.log")) + 100, before.rlim_max};
    ::setrlimit(RLIMIT_FSIZE, &full);
    for (int i = 0; i < 5; ++i) clsdprintft(nullptr, 0, "line %d of some length", i);
    if (flags == 0) ::setrlimit(RLIMIT_FSIZE, &before);
    if (flags != 0) {
      clsdfflush_to(1, 20);
      ::setrlimit(RLIMIT_FSIZE, &before);
    }
    clsdprintft(nullptr, 0, "last");
    clsdterm();

    std::ifstream log(file("test.log"));
    std::vector<std::string> texts;
    for (std::string line; std::getline(log, line);) texts.push_back(line.substr(line.rfind(']') + 1));
    if (flags == 0) {
      EXPECT_THAT(texts, ElementsAre(StartsWith("Diag"), "first", "line 0 of some length",
                                     "line 1 of some length", "last", "WARNING: 3 log messages dropped"));
    } else {
      EXPECT_EQ(texts.size(), 8u);
      EXPECT_EQ(texts.back(), "last");
    }
  }
}

TEST_F(LogFiles, that_may_not_grow_end_no_process) {
  for (const size_t room : {0, 100}) {
    Child child([&] {
      start();
      clsdwrf("first");
      std::this_thread::sleep_for(std::chrono::milliseconds(20));  // it looks for limits now and then
      const size_t size = std::filesystem::file_size(file("test.log")) + room;
      const rlimit full{size, size};
      ::setrlimit(RLIMIT_FSIZE, &full);
      for (int i = 0; i < 5; ++i) clsdwrf("line %d of some length", i);
      return std::filesystem::file_size(file("test.log")) == size ? 0 : 1;
    });
    EXPECT_EQ(child.wait(), 0) << room;
  }
}

TEST_F(LogFiles, are_rotated_once_when_processes_share_them) {
  constexpr int kProcesses = 4, kLines = 3000, kOld = 60;
  for (const bool is_locked : {false, true}) {  // by somebody who may only read them
    for (const std::string& log : logs()) std::filesystem::remove(log);
    for (int i = 1; i <= kOld; ++i) write_file(file(format("test.l%02d", i)), format("<old %d>\n", i));
    write_file(file("test.log"), "");
    const UniqueFd reader(::open(file("test.log").c_str(), O_RDONLY));
    ASSERT_EQ(::flock(reader.get(), is_locked ? LOCK_SH : LOCK_UN), 0);
    const auto begin = std::chrono::steady_clock::now();
    std::vector<std::unique_ptr<Child>> children;
    for (int process = 0; process < kProcesses; ++process) {
      children.push_back(std::make_unique<Child>([=, this] {
        start_with_copies(200, 20'000);
        for (int line = 0; line < kLines; ++line) {
          if (is_locked && line == 500)
            std::this_thread::sleep_until(begin + std::chrono::milliseconds(1500));
          clsdprintft(nullptr, 0, "<%d %d>", process, line);
        }
        clsdterm();
        return 0;
      }));
    }
    for (const auto& child : children) EXPECT_EQ(child->wait(), 0);
    std::set<std::string> texts;
    size_t count = 0;
    for (const std::string& path : logs()) {
      std::ifstream log(path);
      for (std::string line; std::getline(log, line);) {
        if (line.ends_with('>')) texts.insert(line.substr(line.find('<'))), ++count;
      }
    }
    EXPECT_EQ(texts.size(), size_t(kOld + kProcesses * kLines)) << is_locked;
    EXPECT_EQ(count, texts.size());
    EXPECT_LT(logs().size(), kOld + 60u);  // 12,000 lines of 60 bytes fill about 36 files
  }
}

TEST_F(LogFiles, are_rotated_though_a_reader_keeps_them_locked) {
  start_with_copies(1, 1000);
  write_long_line('a');
  const UniqueFd reader(::open(file("test.log").c_str(), O_RDONLY));
  ASSERT_EQ(::flock(reader.get(), LOCK_EX), 0);
  write_long_line('b');
  EXPECT_FALSE(std::filesystem::exists(file("test.l01"))) << "another process may be at it";
  std::this_thread::sleep_for(std::chrono::milliseconds(1100));
  write_long_line('c');
  EXPECT_THAT(read_file(file("test.l01")), EndsWith("bbb\n"));
  EXPECT_THAT(read_file(file("test.log")), EndsWith("ccc\n"));
}

TEST_F(LogFiles, are_rotated_though_a_copy_has_two_names) {
  start_with_copies(2, 1000);
  write_file(file("test.l01"), "old\n");
  std::filesystem::create_hard_link(file("test.l01"), file("test.l02"));
  for (const char letter : {'a', 'b', 'c'}) write_long_line(letter);
  EXPECT_THAT(read_file(file("test.l02")), EndsWith("aaa\n"));
  EXPECT_THAT(read_file(file("test.l01")), EndsWith("bbb\n"));
  EXPECT_THAT(read_file(file("test.log")), EndsWith("ccc\n"));
}

TEST_F(LogFiles, that_were_there_keep_no_rights_of_a_group_that_is_to_have_none) {
  const struct {
    unsigned before, after;
    uint16_t group, others;
  } cases[] = {
      {0644, 0600, 0, 0}, {0664, 0660, 4, 0}, {0606, 0606, 0, 4}, {0664, 0604, 0, 4}, {0666, 0666, 4, 4}};
  const auto rights = [this](const char* name) {
    return unsigned(std::filesystem::status(file(name)).permissions());
  };
  for (const auto& row : cases) {
    for (const char* const name : {"test.log", "test.trc"}) {
      write_file(file(name), "old\n");
      std::filesystem::permissions(file(name), std::filesystem::perms(row.before));
    }
    start(0, [&] {
      clsdset_traceloc(dir_.path().c_str(), "test", 1);
      clsdset_logperm(6, row.group, row.others);
      clsdset_trcperm(6, row.group, row.others);
    });
    clsdwrft("x");
    EXPECT_EQ(Service::current().outputs().open_trace(), LogFile::State::open);
    clsdterm();
    EXPECT_EQ(rights("test.log"), row.after);
    EXPECT_EQ(rights("test.trc"), row.before);
  }
}

/// A program that shares a log with a private one, or doesn't know of an operator's chmod or chgrp, rotates
/// it.
TEST_F(LogFiles, are_no_more_open_than_those_in_whose_place_they_come) {
  const struct {
    unsigned before, after;
    uint16_t group, others;
  } cases[] = {{0600, 0600, 4, 4}, {0640, 0640, 4, 4}, {0604, 0604, 4, 4},
               {0644, 0644, 4, 4}, {0600, 0600, 6, 6}, {0666, 0660, 6, 0}};
  for (const auto& row : cases) {
    for (const bool is_deleted : {false, true}) {
      for (const std::string& log : logs()) std::filesystem::remove(log);
      start(0, [&] {
        clsdset_logrollover(1);
        clsdset_maxlogfilesz(1000);
        clsdset_logperm(6, row.group, row.others);
      });
      write_long_line('a');
      const gid_t readers = ::getuid() == 0 ? 65534 : ::getgid();
      EXPECT_EQ(::chown(file("test.log").c_str(), uid_t(-1), readers), 0);
      std::filesystem::permissions(file("test.log"), std::filesystem::perms(row.before));
      if (is_deleted) std::filesystem::remove(file("test.log"));
      std::this_thread::sleep_for(std::chrono::milliseconds(20));  // it looks for its file now and then
      write_long_line('b');
      EXPECT_EQ(std::filesystem::exists(file("test.l01")), !is_deleted);
      struct stat made {};
      EXPECT_EQ(::stat(file("test.log").c_str(), &made), 0);
      EXPECT_EQ(made.st_mode & 0777, row.after) << std::oct << row.before;
      EXPECT_EQ(made.st_gid, row.before == 0640 ? readers : ::getgid());

      // Who opens it again has it open for good.
      std::filesystem::permissions(file("test.log"), std::filesystem::perms(0644));
      write_long_line('c');
      clsdterm();
      EXPECT_EQ(::stat(file("test.log").c_str(), &made), 0);
      EXPECT_EQ(made.st_mode & 0777, 0600u | row.group << 3 | row.others);
    }
  }
}

TEST_F(LogFiles, are_made_where_an_operators_link_leads) {
  std::filesystem::create_symlink("large_disk/own.log", file("test.log"));
  std::filesystem::create_directory(file("large_disk"));
  for (int i = 0; i < 2; ++i) {
    start();
    EXPECT_GT(clsdwrft("line %d", i), 0);
    clsdterm();
  }
  EXPECT_THAT(read_file(file("large_disk/own.log")),
              AllOf(StartsWith("Diagnostics"), HasSubstr("]line 0\n"), EndsWith("]line 1\n")));
}

TEST_F(LogFiles, go_on_in_a_new_line_behind_one_that_was_cut_off) {
  write_file(file("test.log"), "whole\nhalf a li");
  start();
  clsdprintft(nullptr, 0, "next");
  EXPECT_THAT(read_file(file("test.log")), AllOf(StartsWith("whole\nhalf a li\n20"), EndsWith("]next\n")));
}

TEST_F(LogFiles, begin_anew_when_someone_removes_them) {
  start();
  clsdprintft(nullptr, 0, "first");
  std::filesystem::rename(file("test.log"), file("moved"));
  const auto deadline = std::chrono::steady_clock::now() + std::chrono::seconds(20);
  while (!std::filesystem::exists(file("test.log")) && std::chrono::steady_clock::now() < deadline) {
    clsdprintft(nullptr, 0, "next");
  }
  EXPECT_THAT(read_file(file("test.log")), AllOf(StartsWith("Diagnostics"), EndsWith("next\n")));
}

TEST_F(LogFiles, find_a_free_name_unless_they_are_continued) {
  write_file(file("own.log"), "old\n");
  write_file(file("own1.log"), "old\n");
  const auto configure = [](void* context, uint32_t, uint32_t) {
    return clsdset_logloc(static_cast<const char*>(context), "own", 0);
  };
  const std::string directory = file("");
  clsdinit(configure, const_cast<char*>(directory.c_str()), nullptr, 0, 0, &status_);
  clsdprintft(nullptr, 0, "new");
  EXPECT_THAT(read_file(file("own2.log")), EndsWith("new\n"));
  EXPECT_EQ(read_file(file("own.log")), "old\n");
}

}  // namespace
}  // namespace qvx
