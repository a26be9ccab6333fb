#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/resource.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <cstdlib>
#include <thread>

#include "diag/alerts.h"
#include "diag/log_file.h"
#include "diag/service_fixture.h"
#include "platform/text.h"
#include "support/child.h"
#include "support/refuse_call.h"

namespace qvx {
namespace {

using testing::AllOf;
using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;

/// How often a text occurs.
int count(const std::string& all, std::string_view text) {
  int result = 0;
  for (size_t at = 0; (at = all.find(text, at)) != all.npos; ++at) ++result;
  return result;
}

/// A limit on the size of files stands for a disk that is full when `path` has grown by `room` bytes.
class FullDisk {
 public:
  FullDisk(const std::string& path, size_t room) {
    std::signal(SIGXFSZ, SIG_IGN);
    ::getrlimit(RLIMIT_FSIZE, &before_);
    const rlimit full{std::filesystem::file_size(path) + room, before_.rlim_max};
    ::setrlimit(RLIMIT_FSIZE, &full);
  }
  ~FullDisk() { ::setrlimit(RLIMIT_FSIZE, &before_); }

 private:
  rlimit before_;
};

class LogTroubles : public ServiceTest {
 protected:
  std::string log() const { return read_file(file("test.log")); }
};

TEST_F(LogTroubles, a_log_that_is_deleted_on_a_full_disk_begins_anew) {
  start();
  clsdwrf("%s", std::string(500, 'x').c_str());
  const FullDisk full(file("test.log"), 40);
  clsdwrf("%s", std::string(100, 'y').c_str());
  clsdwrf("lost");
  std::filesystem::remove(file("test.log"));
  std::this_thread::sleep_for(std::chrono::milliseconds(20));
  clsdwrf("next");
  clsdterm();
  EXPECT_THAT(log(), AllOf(HasSubstr("]" + std::string(100, 'y') + "\n["), HasSubstr("]next\n"),
                           EndsWith("WARNING: 1 log messages dropped\n")));
}

TEST_F(LogTroubles, a_log_in_whose_place_is_something_else_is_told_once) {
  start(0, [this] { clsdset_alertloc(dir_.path().c_str(), "s"); });
  const auto write = [](const char* line) {
    std::this_thread::sleep_for(std::chrono::milliseconds(20));  // a tick of the clock
    clsdwrf("%s", line);
  };
  write("first");
  std::filesystem::remove(file("test.log"));
  std::filesystem::create_directory(file("test.log"));  // where even root can't write
  for (int i = 0; i < 3; ++i) write("lost");
  EXPECT_EQ(count(read_file(file("alerts.log")), "/test.log\" could not be opened"), 1);
  std::filesystem::remove(file("test.log"));
  write("next");
  EXPECT_THAT(log(), HasSubstr("]next\n"));
}

TEST_F(LogTroubles, exit_writes_what_a_stop_would_write) {
  Child child([this] {
    start();
    clsdwrf("first");
    {
      const FullDisk full(file("test.log"), 30);
      clsdwrf("%s", std::string(100, 'y').c_str());
      clsdwrf("lost");
    }
    std::exit(0);
    return 1;
  });
  EXPECT_EQ(child.wait(), 0);
  EXPECT_THAT(log(), EndsWith("]" + std::string(100, 'y') + "\nWARNING: 1 log messages dropped\n"));
}

TEST_F(LogTroubles, at_the_end_are_told_on_standard_error) {
  start(CLSD_INIT_THREAD, [this] { clsdset_alertloc(dir_.path().c_str(), "s"); });
  clsdwrf("%s", std::string(2000, 'x').c_str());
  write_alert({}, std::string(900, 'x'));
  clsdfflush(4);
  const FullDisk full(file("alerts.log"), 30);
  write_alert({}, std::string(100, 'y'));
  for (int i = 0; i < 5; ++i) clsdwrf("one\ntwo\nthree");
  testing::internal::CaptureStderr();
  clsdterm();
  EXPECT_THAT(testing::internal::GetCapturedStderr(),
              AllOf(HasSubstr("[unknown process"), HasSubstr("]" + std::string(100, 'y') + "\n"),
                    HasSubstr("WARNING: 5 log messages dropped\n")));
}

TEST_F(LogTroubles, do_not_end_a_program_whose_standard_error_nobody_reads) {
  Child child([] {
    std::signal(SIGPIPE, SIG_DFL);
    int ends[2];
    if (::pipe(ends) != 0 || ::close(ends[0]) != 0 || ::dup2(ends[1], STDERR_FILENO) < 0) return 1;
    return clsdserr("nobody\n") == -2 ? 0 : 1;
  });
  EXPECT_EQ(child.wait(), 0);
}

TEST_F(LogTroubles, let_threads_be_cancelled_that_tell_them) {
  Child child([] {
    if (!std::freopen("/dev/null", "w", stderr)) return 1;
    for (int i = 0; i < 200; ++i) {
      std::thread thread([] {
        while (true) clsdserr("trouble\n");
      });
      std::this_thread::sleep_for(std::chrono::microseconds(i));
      ::pthread_cancel(thread.native_handle());
      thread.join();
    }
    return 0;
  });
  EXPECT_EQ(child.wait(), 0);
}

TEST_F(LogTroubles, can_be_told_on_standard_error_before_errno_is_read) {
  errno = ENOENT;
  clsdserr("it can't be opened\n");
  EXPECT_EQ(errno, ENOENT);
}

TEST_F(LogTroubles, a_text_with_line_ends_is_written_whole) {
  start();
  const auto size = [this] { return std::filesystem::file_size(file("test.log")); };
  clsdwrf("one\ntwo");
  const size_t before = size();
  clsdwrf("one\ntwo");
  {
    const FullDisk full(file("test.log"), size() - before - 4);
    clsdwrf("one\ntwo");
  }
  clsdwrf("last");
  EXPECT_EQ(count(log(), "]one\ntwo\n["), 3) << log();
}

TEST_F(LogTroubles, rights_that_cannot_be_changed_are_told) {
  Child child([this] {
    start();
    clsdwrf("x");
    if (!refuse_call(SYS_fchmod, EPERM)) return 77;
    testing::internal::CaptureStderr();
    clsdset_logperm(6, 4, 4);  // it has them already
    if (!testing::internal::GetCapturedStderr().empty()) return 1;
    testing::internal::CaptureStderr();
    clsdset_logperm(6, 0, 0);
    const std::string text = testing::internal::GetCapturedStderr();
    return count(text, "change log file permissions") == 1 && count(text, "CLSU-00806: ") == 1 &&
                   count(text, "Operation not permitted") == 1
               ? 0
               : 2;
  });
  const int result = child.wait();
  if (result == 77) GTEST_SKIP() << "no system call filters";
  EXPECT_EQ(result, 0);
}

TEST_F(LogTroubles, without_the_right_to_change_rights_new_files_are_private_and_old_ones_told) {
  Child child([this] {
    if (!refuse_call(SYS_fchmod, EPERM)) return 77;
    const auto log_privately = [this] {
      testing::internal::CaptureStderr();
      start(0, [] {
        clsdset_logperm(6, 0, 0);
        clsdset_logrollover(1);
        clsdset_maxlogfilesz(1000);
      });
      for (int i = 0; i < 2; ++i) clsdwrf("%s", std::string(900, 'x').c_str());
      clsdterm();
      return count(testing::internal::GetCapturedStderr(), "change access permissions");
    };
    const auto rights = [this](const char* name) {
      return unsigned(std::filesystem::status(file(name)).permissions());
    };
    if (log_privately() != 0 || rights("test.l01") != 0600 || rights("test.log") != 0600) return 1;
    write_file(file("test.log"), "");
    std::filesystem::permissions(file("test.log"), std::filesystem::perms(0644));
    return log_privately() == 1 ? 0 : 2;
  });
  const int result = child.wait();
  if (result == 77) GTEST_SKIP() << "no system call filters";
  EXPECT_EQ(result, 0);
}

TEST_F(LogTroubles, of_a_folder_name_the_reason_once) {
  if (::access("/sys/kernel", F_OK) != 0) GTEST_SKIP() << "/sys is not mounted";
  // Nobody can make a folder there, not even root.
  const auto configure = [](void*, uint32_t, uint32_t) {
    return clsdset_logloc("/sys/none/logs", "test", 1) | clsdset_alertloc("/sys/none/alerts", "s");
  };
  ASSERT_EQ(clsdinit(configure, nullptr, nullptr, 0, 0, &status_), 0);
  testing::internal::CaptureStderr();
  EXPECT_EQ(clsdwrf("x"), -8);
  const std::string text = testing::internal::GetCapturedStderr();
  EXPECT_EQ(count(text, "/sys/none/alerts/alerts.log\" during alert open"), 1) << text;
  EXPECT_EQ(count(text, "/sys/none/logs/test.log\" during log open"), 1) << text;
  EXPECT_THAT(text, Not(HasSubstr("No such file or directory")));
}

TEST_F(LogTroubles, no_line_follows_a_file_that_others_have_rotated_away) {
  const auto start_with_copy = [this] {
    start(0, [] {
      clsdset_logrollover(1);
      clsdset_maxlogfilesz(1000);
    });
  };
  start_with_copy();
  for (int i = 0; i < 5; ++i) {
    clsdwrf("first");
    Child other([&] {
      start_with_copy();
      for (int line = 0; line < 4; ++line) clsdwrf("%s", std::string(900, 'x').c_str());
      clsdterm();
      return 0;
    });
    EXPECT_EQ(other.wait(), 0);
    clsdwrf("line %d", i);
    EXPECT_THAT(log(), EndsWith(format("]line %d\n", i)));
  }
}

TEST_F(LogTroubles, rotation_waits_for_free_descriptors) {
  start(0, [] {
    clsdset_logrollover(1);
    clsdset_maxlogfilesz(1000);
  });
  const auto write = [](char letter) { clsdwrf("%s", std::string(900, letter).c_str()); };
  write('a');
  {
    rlimit before;
    ::getrlimit(RLIMIT_NOFILE, &before);
    const rlimit none{0, before.rlim_max};
    ::setrlimit(RLIMIT_NOFILE, &none);
    write('b');
    ::setrlimit(RLIMIT_NOFILE, &before);
  }
  write('c');
  EXPECT_THAT(read_file(file("test.l01")), EndsWith("b\n"));
  EXPECT_THAT(log(), EndsWith("c\n"));
}

TEST_F(LogTroubles, of_a_full_disk_tear_no_lines_of_others_who_share_the_log) {
  struct Sharer {
    explicit Sharer(const std::string& directory) {
      log.set_place(FilePlace::in(directory, FileKind::log, "test", true));
      log.open({}, troubles);
      write("begin");
    }
    void write(std::string line) { log.write(Message(line += '\n'), troubles); }

    LogFile log;
    Troubles troubles;
  };
  const std::string cut_off(100, 'x');
  for (const bool next_was_refused : {true, false}) {
    std::filesystem::remove(file("test.log"));
    Sharer first(dir_.path()), next(dir_.path());
    {
      const FullDisk full(file("test.log"), 30);
      first.write(cut_off);
      if (next_was_refused) next.write("lost");
    }
    if (!next_was_refused) std::this_thread::sleep_for(std::chrono::milliseconds(20));  // a tick of the clock
    next.write("next");
    first.write("last");
    EXPECT_THAT(log(),
                EndsWith("begin\nbegin\n" + cut_off.substr(0, 30) + "\nnext\n" + cut_off + "\nlast\n"));
  }
}

TEST_F(LogTroubles, a_line_that_is_being_written_is_not_cut_off) {
  write_file(file("test.log"), "begin\n");
  Child writer([this] {
    std::string batch;
    while (batch.size() < 57'000) batch.append(2000, 'x').append("\n");
    const int log = ::open(file("test.log").c_str(), O_WRONLY | O_APPEND);
    while (::write(log, batch.data(), batch.size()) > 0) ::usleep(20);
    return 1;
  });
  for (int i = 0; i < 400; ++i) {
    start();
    clsdwrf("x");
    clsdterm();
  }
  writer.kill(SIGKILL);
  writer.wait();
  EXPECT_EQ(count(log(), "\n\n"), 0);
}

}  // namespace
}  // namespace qvx
