/*
 * Drives the container calls against real processes: starting, killing, moving to another home,
 * and coping with crashes, workers left behind and strangers that look like an instance. Home and
 * ScriptHome each put a program of their own into a temporary folder, and its processes report
 * their ids through files there. The first establish() of a name only makes the service and the
 * next one starts it, which is why tests call it twice. What is known between calls lies in files
 * under state_folder("services"), which some tests edit to imitate a reused id or session.
 */
#include <gtest/gtest.h>
#include <sched.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include <csignal>
#include <filesystem>
#include <optional>

#include "osd/background_service.h"
#include "platform/environment.h"
#include "platform/process.h"
#include "platform/process_info.h"
#include "platform/session.h"
#include "platform/state_dir.h"
#include "platform/text.h"
#include "qvx/scls_container.h"
#include "support/child.h"
#include "support/kill_at_call.h"
#include "support/short_of_memory.h"
#include "support/strangers_mount.h"
#include "support/temp_dir.h"

namespace qvx {
namespace {

/// A home whose instance program writes its process id and arguments to "log".
class Home {
 public:
  // The first command runs before the id is logged. A process that exits or waits in it therefore
  // leaves no line, and the log names only the real instances.
  explicit Home(const std::string& first_command = ":") {
    std::filesystem::create_directory(folder_.file("bin"));
    // A named pipe to which nobody writes. The script opens it for reading and writing at once, so
    // the open doesn't block and the read never meets an end. The chmod opens it to other accounts
    // whatever the umask is.
    const std::string silence = folder_.file("silence");
    ::mkfifo(silence.c_str(), 0);
    ::chmod(silence.c_str(), 0666);
    // It waits without a child, which would look like the instance until it is a program of its own.
    write_file(program(), "#!/bin/sh\n" + first_command + "\necho $$ \"$@\" >> " + folder_.file("log") +
                              "\nread word <> " + silence + "\n");
    ::chmod(program().c_str(), 0755);
  }
  // Runs before the folder is removed, so the log can still be read. Each id goes through find(),
  // because it may belong to somebody else by now.
  ~Home() {
    for (const pid_t id : processes()) {
      if (const auto process = find(id)) process->send(SIGKILL);
    }
  }

  const char* path() const { return folder_.path().c_str(); }
  std::string program() const { return folder_.file("bin/quarvex"); }

  /// What the instances wrote, as soon as there are so many.
  std::vector<std::string> starts(size_t count) const {
    std::vector<std::string> lines;
    const Deadline limit = Deadline::after(std::chrono::seconds(60));
    // A line counts only when its end is there, so a half-written id is never returned. The check
    // after the loop also fails on too many lines: starts(1) tells that no second instance has
    // reported so far.
    while (lines.size() < count && !limit.passed()) {
      ::usleep(1000);
      lines.clear();
      const std::string text = read_file(folder_.file("log"));
      for (std::string_view rest = text; rest.find('\n') != rest.npos;) {
        lines.emplace_back(take_field(rest, '\n'));
      }
    }
    EXPECT_EQ(lines.size(), count);
    return lines;
  }

  /// An instance that runs. Its id may have gone to a process of another test long ago.
  std::optional<Process> find(pid_t id) const {
    auto process = Process::find(id);
    return words_of(id).find(program()) == std::string::npos ? std::nullopt : std::move(process);
  }
  bool runs(pid_t id) const { return find(id).has_value(); }

  std::vector<pid_t> processes() const {
    std::vector<pid_t> found;
    std::string text = read_file(folder_.file("log"));
    for (std::string_view rest = text; !rest.empty();) {
      // The number ends at the space: "4711 db1" gives 4711. The tests read ids from the lines of
      // starts() in the same way.
      found.push_back(std::stoi(std::string(take_field(rest, '\n'))));
    }
    return found;
  }

 private:
  TempDir folder_;
};

std::string arguments_in(const std::string& line) { return line.substr(line.find(' ') + 1); }

class ContainersTest : public testing::Test {
 protected:
  ContainersTest() { scls_meta_ctx_init(&context_, &error_, 0); }

  // The error is cleared first, so that the texts checked afterwards come from this call and an
  // empty location means that it reported nothing.
  int establish(const char* name, const Home& home) {
    error_ = {};
    return scls_process_establish_container(&context_, &error_, 0, name, home.path());
  }
  int kill(const char* name, const Home& home, uint32_t flags = 0) {
    error_ = {};
    return scls_process_kill_container(&context_, &error_, flags, name, home.path());
  }

  scls_meta_ctx context_;
  slosError error_{};
  Home home_;
};

TEST_F(ContainersTest, AreMadeStartedAndKilled) {
  ASSERT_EQ(establish("db1:0", home_), 0);  // made
  ASSERT_EQ(establish("db1:0", home_), 0) << error_.other << error_.oserr;
  EXPECT_EQ(arguments_in(home_.starts(1)[0]), "db1");
  EXPECT_EQ(establish("db1:0", home_), 0);  // runs already
  // "db10" only begins like "db1", and "db1:1" differs in the number behind the colon. Neither may
  // reach the running instance.
  EXPECT_EQ(kill("db10:0", home_, SCLS_KILL_ONLY), 1);
  EXPECT_EQ(kill("db1:1", home_, SCLS_KILL_ONLY), 1);
  EXPECT_TRUE(home_.runs(home_.processes()[0]));

  // Without SCLS_KILL_ONLY a killed instance is started again, hence the second line in the log.
  // With the flag it stays down, and a further kill gives 1 without naming a place of error.
  EXPECT_EQ(kill("db1:0", home_), 0);
  EXPECT_EQ(home_.starts(2).size(), 2u);
  EXPECT_EQ(kill("db1:0", home_, SCLS_KILL_ONLY), 0);
  EXPECT_EQ(kill("db1:0", home_, SCLS_KILL_ONLY), 1);
  EXPECT_STREQ(error_.location, "");
  for (const pid_t process : home_.processes()) EXPECT_FALSE(home_.runs(process));
}

TEST_F(ContainersTest, MoveToAnotherHome) {
  const Home other;
  for (const char* name : {"db1:0", "asm:1"}) {
    ASSERT_EQ(establish(name, home_), 0);
    ASSERT_EQ(establish(name, home_), 0);
  }
  const auto before = home_.starts(2);
  EXPECT_EQ(establish("db1:0", other), 0);  // ended and made anew
  EXPECT_EQ(establish("asm:1", other), 0);  // keeps its home
  for (const std::string& line : before) {
    EXPECT_EQ(home_.runs(std::stoi(line)), arguments_in(line) == "asm") << line;
  }
  // The move has only made the service in the other home; this call starts it.
  EXPECT_EQ(establish("db1:0", other), 0);
  EXPECT_EQ(arguments_in(other.starts(1)[0]), "db1");
}

TEST_F(ContainersTest, StayWithTheirHomeWhileTheyDontEnd) {
  // The script ignores SIGTERM and so outlasts a limit of 100 milliseconds. The move must then
  // fail and leave both the instance and what is known about it as they were. The limit is shared
  // by all tests of the process.
  longest_end = std::chrono::milliseconds(100);
  const Home stubborn("trap '' TERM");
  ASSERT_EQ(establish("db1:0", stubborn), 0);
  ASSERT_EQ(establish("db1:0", stubborn), 0);
  const pid_t instance = std::stoi(stubborn.starts(1)[0]);
  EXPECT_EQ(establish("db1:0", home_), 1);
  EXPECT_STREQ(error_.location, "estblshcont1");  // cut to its field
  EXPECT_STREQ(error_.other, "failed to stop service. Err[4]");
  EXPECT_TRUE(stubborn.runs(instance));
  EXPECT_EQ(establish("db1:0", stubborn), 0) << "it is still known";
  EXPECT_EQ(stubborn.starts(1).size(), 1u);

  longest_end = std::chrono::seconds(10);
  EXPECT_EQ(kill("db1:0", home_), 0) << "ended, and made anew in the other home";
  EXPECT_FALSE(stubborn.runs(instance));
  EXPECT_EQ(establish("db1:0", home_), 0);
  EXPECT_EQ(home_.starts(1).size(), 1u);
}

TEST_F(ContainersTest, MustRunForAWhile) {
  // The program ends before it logs anything, and the call that starts it has to notice this.
  const Home failing("exit 0");
  ASSERT_EQ(establish("db1:0", failing), 0);
  EXPECT_EQ(establish("db1:0", failing), 1);
  EXPECT_STREQ(error_.location, "estblshcont9");
  EXPECT_STREQ(error_.other, "service stopped during startup");
}

void crash(const Process& instance) {
  instance.send(SIGKILL);
  // Waits for the end, since a call made too early could still find the instance running.
  instance.ends_before(Deadline::never());
}

/// Takes away the file into which a process writes its id.
Process take_process(const std::string& file) {
  const Deadline limit = Deadline::after(std::chrono::seconds(60));
  std::string text;
  while (!(text = read_file(file)).ends_with('\n') && !limit.passed()) ::usleep(1000);
  // The file has to go, or the next call would take the id of the former process instead of
  // waiting for the new one. The loop above waits for the line's end, so the id is complete.
  std::filesystem::remove(file);
  return Process::find(std::stoi(text)).value();
}

TEST_F(ContainersTest, EndWithTheirWorkersButNotWithTheirHelpers) {
  const TempDir folder;
  const std::string worker = folder.file("worker"), helper = folder.file("helper");
  // The exec keeps the process id, so the id in the file is that of the sleep itself.
  const auto start = [](const std::string& file) {
    return "sh -c 'echo $$ > " + file + "; exec sleep 1000' &";
  };
  // The worker stays in the instance's session, while setsid gives the helper one of its own. This
  // alone decides which of them ends with the instance.
  const Home home(start(worker) + "\nsetsid " + start(helper));
  ASSERT_EQ(establish("db1:0", home), 0);
  ASSERT_EQ(establish("db1:0", home), 0);
  const Process first_worker = take_process(worker), first_helper = take_process(helper);
  EXPECT_EQ(kill("db1:0", home), 0);
  EXPECT_TRUE(first_worker.has_ended());
  EXPECT_FALSE(first_helper.has_ended());

  // Killed by somebody else, the instance leaves its worker to the next start.
  const Process second_worker = take_process(worker), second_helper = take_process(helper);
  crash(home.find(std::stoi(home.starts(2)[1])).value());
  ASSERT_EQ(establish("db1:0", home), 0);
  EXPECT_EQ(home.starts(3).size(), 3u);
  EXPECT_TRUE(second_worker.has_ended());
  EXPECT_FALSE(second_helper.has_ended());
  EXPECT_EQ(kill("db1:0", home, SCLS_KILL_ONLY), 0);
  const Process third_helper = take_process(helper);
  // The helpers are meant to survive each kill, so the test has to end them itself.
  for (const Process* const left : {&first_helper, &second_helper, &third_helper}) left->send(SIGKILL);
}

/// A home whose instances run a script each.
class ScriptHome {
 public:
  // The instance's program is a copy of perl. Its argument, the instance's name, is what perl
  // takes for the script to run, so "db1" runs bin/db1. The scripts write their ids to "../name",
  // which is beside bin, where take() looks.
  ScriptHome() {
    std::filesystem::create_directory(folder_.file("bin"));
    std::filesystem::copy_file("/usr/bin/perl", folder_.file("bin/quarvex"));
  }

  /// `run` shows a name as its title, which lies where the process's variables were, and goes on for long.
  void write(const std::string& instance, const std::string& script) const {
    // into_background() forks twice. The process in the middle makes the session and exits, so the
    // instance that remains is not its leader, and the session bears the number of a process that
    // is gone.
    write_file(folder_.file("bin/" + instance),
               "use POSIX;\n"
               "sub run {\n"
               "  my $name = shift;\n"
               "  $0 = $name x 1000;\n"
               "  open my $file, '>', \"../$name\";\n"
               "  print $file \"$$\\n\";\n"
               "  close $file;\n"
               "  sleep 1000;\n"
               "}\n"
               "sub into_background { fork and exit; POSIX::setsid(); fork and exit }\n" +
                   script);
  }

  void start(const std::string& instance, const std::string& script) const {
    write(instance, script);
    EXPECT_EQ(establish(instance), 0);  // made
    EXPECT_EQ(establish(instance), 0);
  }
  int establish(const std::string& instance) const {
    return call(scls_process_establish_container, instance, 0);
  }
  int kill(const std::string& instance) const {
    return call(scls_process_kill_container, instance, SCLS_KILL_ONLY);
  }
  std::string program() const { return folder_.file("bin/quarvex"); }
  Process take(const std::string& name) const { return take_process(folder_.file(name)); }

 private:
  int call(decltype(scls_process_kill_container)* function, const std::string& instance,
           uint32_t flags) const {
    // Each call gets a fresh context, so no call can rely on what an earlier one kept there.
    scls_meta_ctx context;
    slosError error{};
    scls_meta_ctx_init(&context, &error, 0);
    return function(&context, &error, flags, (instance + ":0").c_str(), folder_.path().c_str());
  }

  TempDir folder_;
};

TEST_F(ContainersTest, EndTheirWorkersAlsoWhenTheseShowTitles) {
  const ScriptHome home;
  // fork gives the child's id to the parent and 0 to the child, so the parent becomes the
  // instance. Both stay in one session, and their titles cover the words and variables by which
  // they could be known.
  home.start("db1", "run(fork ? 'instance' : 'worker');\n");
  const Process worker = home.take("worker");
  crash(home.take("instance"));
  EXPECT_EQ(home.establish("db1"), 0);
  EXPECT_TRUE(worker.has_ended());
  EXPECT_EQ(home.kill("db1"), 0);
}

TEST_F(ContainersTest, MayShowATitleInTheBackground) {
  const ScriptHome home;
  ASSERT_EQ(home.establish("db1"), 0);
  // The select without files just sleeps for 0.8 seconds. The instance thus goes into the
  // background once immediately and once when the start is already being watched.
  for (const std::string preparation : {"", "select undef, undef, undef, 0.8;\n"}) {
    home.write("db1", preparation + "into_background();\nrun('instance');\n");
    ASSERT_EQ(home.establish("db1"), 0);
    const Process instance = home.take("instance");
    EXPECT_EQ(home.establish("db1"), 0) << "it runs already";
    EXPECT_FALSE(instance.has_ended());
    EXPECT_EQ(home.kill("db1"), 0);
    EXPECT_TRUE(instance.has_ended()) << preparation;
  }
}

/// Only a new instance may still wait for the one that it puts into the background.
TEST_F(ContainersTest, LeaveAWorkerThatShowsATitle) {
  latest_background = std::chrono::milliseconds(0);
  const ScriptHome home;
  // Only the child gets past the "or": it makes its own session before it shows its title, so
  // neither session nor words connect it with the instance.
  home.start("db1", "fork or (POSIX::setsid(), run('worker'));\nrun('instance');\n");
  const Process worker = home.take("worker");
  ::sleep(2);
  // By now the instance has run for two seconds, so it no longer counts as new and the worker is
  // not taken for its successor.
  EXPECT_EQ(home.kill("db1"), 0);
  EXPECT_FALSE(worker.has_ended());
  worker.send(SIGKILL);
}

/// Databases have a process for each client, which may be busy when the instance is killed.
TEST_F(ContainersTest, StartAgainBesideAWorkerThatShowsATitle) {
  latest_background = std::chrono::milliseconds(0);
  const ScriptHome home;
  // The two seconds at the beginning let the start succeed before there is a worker. After the
  // crash the first worker still runs, and it must neither prevent the new start nor pass for the
  // instance.
  home.start("db1", "sleep 2;\nfork or (POSIX::setsid(), run('worker'));\nrun('instance');\n");
  const Process first = home.take("worker");
  crash(home.take("instance"));
  EXPECT_EQ(home.establish("db1"), 0);
  const Process second = home.take("worker");
  // Waits until the new instance has shown its title too, so that the kill meets it in that state.
  home.take("instance");
  EXPECT_EQ(home.kill("db1"), 0);
  for (const Process* const worker : {&first, &second}) worker->send(SIGKILL);
}

TEST_F(ContainersTest, LeaveNothingWhenTheyFailToStart) {
  const ScriptHome home;
  const std::string time = std::to_string(100'000 + ::getpid());  // no other test has it
  // The starter exits and leaves three processes in sessions of their own: two with titles, either
  // of which could be the instance, and one that has become another program. The failed start must
  // end all of them.
  home.write("db1",
             "for my $name ('one', 'two') { fork or (POSIX::setsid(), run($name)) }\n"
             "fork or (POSIX::setsid(), exec '/bin/sleep', '" +
                 time + "');\n");
  ASSERT_EQ(home.establish("db1"), 0);
  EXPECT_EQ(home.establish("db1"), 1) << "nobody knows which one is the instance";
  EXPECT_FALSE(find_process({}, [&](pid_t id) { return runs_program(id, home.program()); }));
  EXPECT_FALSE(find_process({"/bin/sleep", time}, everybody));
}

/// Daemons leave the session that they have made to the next process with its number.
TEST_F(ContainersTest, LeaveAnotherOneAloneThatHasTheirOldSession) {
  const ScriptHome home;
  for (const std::string name : {"db1", "db2"}) {
    home.start(name, "into_background();\nrun('" + name + "');\n");
  }
  const Process first = home.take("db1"), second = home.take("db2");
  // The number of a session whose maker has already exited, so the kernel could give it to a new
  // process.
  const std::string old_session = std::to_string(session_of(first.id()));
  crash(first);
  const std::string file = state_folder("services") + "/quarvexservicedb1";
  std::string text = read_file(file);
  // The file's last occurrence of the number is replaced by the session of db2. To the next start
  // it looks as if db2 lived in the session that db1 has left, and still db2 must not be ended.
  const size_t place = text.rfind(old_session);
  ASSERT_NE(place, text.npos);
  write_file(file, text.replace(place, old_session.size(), std::to_string(session_of(second.id()))));
  EXPECT_EQ(home.establish("db1"), 0);
  EXPECT_FALSE(second.has_ended());
  for (const char* const name : {"db1", "db2"}) EXPECT_EQ(home.kill(name), 0);
}

/// The instance's account may have put something that looks like it into the session of who ends it.
TEST_F(ContainersTest, EndNobodyElseInTheSessionOfAWorker) {
  if (::geteuid() != 0) GTEST_SKIP() << "only root can start programs of others";
  constexpr uid_t kNobody = 65534;
  const std::string folder = home_.path();
  for (const std::string& path : {folder, folder + "/bin", home_.program()}) {
    ASSERT_EQ(::chown(path.c_str(), kNobody, kNobody), 0);
  }
  ASSERT_EQ(establish("db1:0", home_), 0);
  ASSERT_EQ(establish("db1:0", home_), 0);
  const std::string variables = variables_of(std::stoi(home_.starts(1)[0]));
  // The variables are separated by zero bytes, so c_str() ends after this one, which leaves just
  // "QVX_SERVICE_START=" and its value for putenv().
  const std::string start = variables.substr(variables.find("QVX_SERVICE_START"));
  // Root's process leads a new session, and into it comes a process of nobody that has the
  // program, the argument and the start variable of the real instance.
  Child root([&] {
    ::setsid();
    const Child worker([&] {
      if (::setresuid(kNobody, kNobody, kNobody) != 0) return 1;
      ::putenv(const_cast<char*>(start.c_str()));
      return ::execl(home_.program().c_str(), home_.program().c_str(), "db1", nullptr);
    });
    return ::pause();
  });
  // Waits until the second process has logged itself. The kill has to end both of them but not
  // root's process, although it leads the session of one.
  home_.starts(2);
  EXPECT_EQ(kill("db1:0", home_, SCLS_KILL_ONLY), 0);
  for (const pid_t process : home_.processes()) EXPECT_FALSE(home_.runs(process));
  EXPECT_TRUE(Process::find(root.pid()));
}

/// Everybody can see the family's number of root's instances.
TEST_F(ContainersTest, OfRootAreNotTakenForRunningWhenAStrangerPlaysThem) {
  if (::geteuid() != 0) GTEST_SKIP() << "only root can start programs of others";
  ASSERT_EQ(establish("db1:0", home_), 0);
  ASSERT_EQ(establish("db1:0", home_), 0);
  const Process instance = home_.find(std::stoi(home_.starts(1)[0])).value();
  // The same 16 hexadecimal digits that a real instance has in its variable.
  const std::string start = format("%016llx", (unsigned long long)(family_of(instance.id())));
  const Child stranger([&] {
    ::setsid();
    ::setenv("QVX_SERVICE_START", start.c_str(), 1);
    if (::setresuid(65534, 65534, 65534) != 0) return 1;
    // Perl ignores the last two arguments, but they give the process the words of an instance.
    // Only its owner tells it from a real one.
    return ::execl("/usr/bin/perl", "perl", "-e", "sleep 1000", home_.program().c_str(), "db1", nullptr);
  });
  while (words_of(stranger.pid()).find("sleep") == std::string::npos) ::usleep(1000);
  // The stranger's exec is over by now, so from here on it does look like the instance. The next
  // call must see through it and start a second one.
  crash(instance);
  EXPECT_EQ(establish("db1:0", home_), 0);
  EXPECT_EQ(home_.starts(2).size(), 2u);
  EXPECT_TRUE(Process::find(stranger.pid()));
}

/// A look at a stranger's program may never end.
TEST_F(ContainersTest, StartAgainWhileAStrangersFileSystemHangs) {
  if (!StrangersMount::can_be_had()) GTEST_SKIP() << StrangersMount::kNeeds;
  ASSERT_EQ(establish("db1:0", home_), 0);
  ASSERT_EQ(establish("db1:0", home_), 0);
  const TempDir folder;
  const std::string place = folder.file("mount");
  const StrangersMount mount(place, StrangersMount::keeps_others_waiting);
  Child server([&]() -> int { mount.serve(read_file("/usr/bin/sleep")); });
  // The program must be running before its server is stopped, since loading it needs answers from
  // the server.
  const Child stranger([&] { return ::execl((place + "/program").c_str(), "a stranger", "1000", nullptr); },
                       "nobody");
  while (!words_of(stranger.pid()).starts_with("a stranger")) ::usleep(1000);
  stranger.let_sleep();
  // From here on, whoever looks at the stranger's file waits for an answer that doesn't come.
  server.kill(SIGSTOP);

  crash(home_.find(std::stoi(home_.starts(1)[0])).value());
  // Runs in a child, so that a call that hangs shows as a missed limit of 20 seconds and doesn't
  // stop the whole test. No process found means that it has already ended.
  const Child root([&] { return establish("db1:0", home_); });
  const auto process = Process::find(root.pid());
  EXPECT_TRUE(!process || process->ends_before(Deadline::after(std::chrono::seconds(20))));
  server.kill(SIGCONT);  // else nobody could end
}

TEST_F(ContainersTest, MayGoIntoTheBackground) {
  // The first run finds IN_BACKGROUND empty, starts the same program and arguments again in a new
  // session and exits before it logs. The second run skips this part and becomes the instance.
  const Home daemon("[ \"$IN_BACKGROUND\" ] || { IN_BACKGROUND=1 setsid $0 $@ & exit; }");
  ASSERT_EQ(establish("db1:0", daemon), 0);
  ASSERT_EQ(establish("db1:0", daemon), 0);
  const pid_t instance = std::stoi(daemon.starts(1)[0]);
  EXPECT_EQ(establish("db1:0", daemon), 0);
  EXPECT_EQ(daemon.starts(1).size(), 1u) << "it runs already";
  EXPECT_EQ(kill("db1:0", daemon, SCLS_KILL_ONLY), 0);
  EXPECT_FALSE(daemon.runs(instance));
}

TEST_F(ContainersTest, EndWhileTheirStarterWaitsForTheOneInTheBackground) {
  const Home daemon(
      "[ \"$IN_BACKGROUND\" ] || { IN_BACKGROUND=1 setsid $0 $@ & read word <> ${0%/bin/*}/silence; }");
  ASSERT_EQ(establish("db1:0", daemon), 0);
  ASSERT_EQ(establish("db1:0", daemon), 0);
  const pid_t instance = std::stoi(daemon.starts(1)[0]);
  EXPECT_EQ(kill("db1:0", daemon, SCLS_KILL_ONLY), 0);
  EXPECT_FALSE(daemon.runs(instance));

  const ScriptHome home;  // the same for one that shows a title
  home.write("db2", "fork or (POSIX::setsid(), run('instance'));\nsleep 1000;\n");
  ASSERT_EQ(home.establish("db2"), 0);
  ASSERT_EQ(home.establish("db2"), 0);
  const Process titled = home.take("instance");
  EXPECT_EQ(home.kill("db2"), 0);
  EXPECT_TRUE(titled.has_ended());
}

/// One that shows a title, while its starter waits.
TEST_F(ContainersTest, CanBeEndedByTheOneInTheBackground) {
  constexpr rlim_t kFamily = 12345;
  const Child starter([] { return ::setsid() < 0 ? 1 : ::pause(); });
  starter.let_sleep();
  ASSERT_EQ(session_of(starter.pid()), starter.pid());
  // The service's file written by hand: these texts in this order, each ended by a zero byte. The
  // fourth one marks the starter, so that the service knows it as its process.
  const std::string texts[] = {std::filesystem::read_symlink("/proc/self/exe"),
                               "db1",
                               std::to_string(::geteuid()),
                               Process::find(starter.pid()).value().mark(),
                               format("QVX_SERVICE_START=%016llx", (unsigned long long)(kFamily)),
                               ""};
  const UniqueFd services = open_services();
  std::string service;
  for (const std::string& text : texts) service.append(text) += '\0';
  write_file(state_folder("services") + "/service", service);
  Child instance([&] {
    ::setsid();
    // The family's number travels as the soft limit for locks, which Linux no longer enforces and
    // which children inherit. It matches the number in the start variable above.
    const rlimit family{kFamily, RLIM_INFINITY};
    if (::setrlimit(RLIMIT_LOCKS, &family) != 0) return 1;
    // The instance itself asks for the end of its service. It must end the starter but not the
    // caller, who could not return 0 otherwise.
    const auto end = BackgroundService(services.get(), "service").end(SIGKILL);
    return end == BackgroundService::End::has_ended ? 0 : 2;
  });
  EXPECT_EQ(instance.wait(), 0);
  EXPECT_FALSE(Process::find(texts[3]));
}

TEST_F(ContainersTest, AreNotTakenForTheWorkersThatTheyLeave) {
  const std::string silence = "read word <> ${0%/bin/*}/silence", worker = "(" + silence + ") &\n";
  const std::string own_session = "WORKER=1 setsid $0 $@ &\n";
  // In the first script the instance goes into the background and leaves a subshell with the same
  // words as its own. In the second it starts itself twice more in separate sessions, where WORKER
  // makes the copies wait without logging.
  const std::string commands[] = {
      "[ \"$IN_BACKGROUND\" ] || { IN_BACKGROUND=1 setsid $0 $@ & exit; }\n" + worker,
      "[ \"$WORKER\" ] && " + silence + "\n" + own_session + own_session,
  };
  for (const std::string& command : commands) {
    const Home home(command);
    establish("db1:0", home);  // ends the one before
    ASSERT_EQ(establish("db1:0", home), 0);
    ASSERT_EQ(establish("db1:0", home), 0);
    // The workers outlive the crash and look like the instance. The next call must still start a
    // new one, which the second line in the log proves.
    crash(home.find(std::stoi(home.starts(1)[0])).value());
    EXPECT_EQ(establish("db1:0", home), 0);
    EXPECT_EQ(home.starts(2).size(), 2u) << command;
    EXPECT_EQ(kill("db1:0", home, SCLS_KILL_ONLY), 0);
    EXPECT_FALSE(find_process({home.program(), "db1"}, [](pid_t) { return true; })) << command;
  }
}

TEST_F(ContainersTest, EndAlsoWhenTheDiskIsFull) {
  ASSERT_EQ(establish("db1:0", home_), 0);
  ASSERT_EQ(establish("db1:0", home_), 0);
  const pid_t instance = std::stoi(home_.starts(1)[0]);
  Child killer([&] {
    // A file size limit of 0 makes writing to files fail much as a full disk would. SIGXFSZ has to
    // be ignored, because it would end the process at the first attempt. Only the child has the
    // limit.
    const rlimit nothing{0, 0};
    ::signal(SIGXFSZ, SIG_IGN);
    ::setrlimit(RLIMIT_FSIZE, &nothing);
    return kill("db1:0", home_, SCLS_KILL_ONLY);
  });
  EXPECT_EQ(killer.wait(), 0);
  EXPECT_FALSE(home_.runs(instance));
  EXPECT_EQ(kill("db1:0", home_, SCLS_KILL_ONLY), 1) << "it has ended";
}

TEST_F(ContainersTest, TakeNothingFromTheirStarter) {
  ASSERT_EQ(establish("db1:0", home_), 0);
  cpu_set_t all, one, own;
  ASSERT_EQ(::sched_getaffinity(0, sizeof all, &all), 0);
  Child starter([&] {
    rlimit files;
    // The starter gets a single processor, an empty umask, a lower priority and room for 64
    // descriptors. The instance must show none of this: its values are checked against the test's
    // own processors and the fixed 0022, 0 and 1024.
    CPU_ZERO(&one);
    CPU_SET(::sched_getcpu(), &one);
    ::umask(0);
    ::sched_setaffinity(0, sizeof one, &one);
    if (::geteuid() == 0) ::setpriority(PRIO_PROCESS, 0, 10);  // others couldn't take it back
    ::getrlimit(RLIMIT_NOFILE, &files);
    files.rlim_cur = 64;
    ::setrlimit(RLIMIT_NOFILE, &files);
    return establish("db1:0", home_);
  });
  ASSERT_EQ(starter.wait(), 0);
  const pid_t instance = std::stoi(home_.starts(1)[0]);
  rlimit files{};
  EXPECT_EQ(::prlimit(instance, RLIMIT_NOFILE, nullptr, &files), 0);
  EXPECT_EQ(files.rlim_cur, 1024u);
  EXPECT_EQ(::getpriority(PRIO_PROCESS, id_t(instance)), 0);
  EXPECT_EQ(::sched_getaffinity(instance, sizeof own, &own), 0);
  EXPECT_TRUE(CPU_EQUAL(&own, &all));
  const std::string status = read_file("/proc/" + std::to_string(instance) + "/status");
  EXPECT_NE(status.find("\nUmask:\t0022\n"), status.npos);
}

TEST_F(ContainersTest, NeverKillAStrangerWithAReusedId) {
  ASSERT_EQ(establish("db1:0", home_), 0);
  ASSERT_EQ(establish("db1:0", home_), 0);
  const pid_t instance = std::stoi(home_.starts(1)[0]);
  const std::string first = std::to_string(instance);
  // An id together with its start time names one process for good; the stranger below must
  // therefore differ in its start time.
  const uint64_t began = start_ticks(instance);
  crash(home_.find(instance).value());

  // The kernel gives an id anew only after all others, so never in the same tick.
  std::optional<Child> stranger;
  do stranger.emplace([] { return ::setsid() < 0 || ::pause(); });
  while (start_ticks(stranger->pid()) == began);
  const std::string file = state_folder("services") + "/quarvexservicedb1";
  std::string text = read_file(file);
  // In the file the id follows a zero byte and ends with a space. Searching for all three avoids a
  // hit inside a longer number, and the + 1 below keeps the zero byte.
  const std::string mark = std::string(1, '\0') + first + " ";
  ASSERT_NE(text.find(mark), text.npos);
  write_file(file, text.replace(text.find(mark) + 1, first.size(), std::to_string(stranger->pid())));
  // The file now has the stranger's id with the start time of the dead instance. This must count
  // as not running, so there is nothing to kill.
  EXPECT_EQ(kill("db1:0", home_, SCLS_KILL_ONLY), 1);
  EXPECT_TRUE(Process::find(stranger->pid()));
  EXPECT_EQ(establish("db1:0", home_), 0);
  EXPECT_EQ(home_.starts(2).size(), 2u);
}

TEST_F(ContainersTest, RunOnceWhereverTheirStarterWasKilled) {
  ASSERT_EQ(establish("db1:0", home_), 0);
  shortest_run = std::chrono::milliseconds(5);
  uint32_t call = 0;
  // Each round kills establish() one call later than the round before, until it finishes before
  // its turn comes. After each interruption a plain establish() must lead to a running instance,
  // which the successful kill confirms.
  while (kill_at_call(++call, [&] { establish("db1:0", home_); })) {
    ASSERT_EQ(establish("db1:0", home_), 0) << call;
    ASSERT_EQ(kill("db1:0", home_, SCLS_KILL_ONLY), 0) << "it did not run, call " << call;
  }
  // Guards against a loop that ended at once and tested nothing. The last establish() was not
  // interrupted, so its instance still has to be killed below.
  EXPECT_GT(call, 20u);
  EXPECT_EQ(kill("db1:0", home_, SCLS_KILL_ONLY), 0);
  for (const pid_t process : home_.processes()) EXPECT_FALSE(home_.runs(process));
}

TEST_F(ContainersTest, RefuseWhatIsNoContainer) {
  struct Case {
    const char* name;
    const char *establish, *kill;
  };
  // The first two names have no number behind a colon, and the third has one other than 0 and 1.
  // The last name is valid but not known yet, so the kill must come before establish() makes it.
  // An empty location stands for success.
  const Case cases[] = {{"db1", "estblshcont2", "killcont1"},
                        {"an_instance_name_of_thirty_char:", "estblshcont2", "killcont1"},
                        {"db1:2", "estblshcont3", "killcont4"},
                        {"db1:0", "", "killcont5"}};
  for (const Case& row : cases) {
    EXPECT_EQ(kill(row.name, home_), 1);
    EXPECT_STREQ(error_.location, row.kill) << row.name;
    EXPECT_EQ(establish(row.name, home_), *row.establish != 0);
    EXPECT_STREQ(error_.location, row.establish) << row.name;
  }
  const Home empty;
  std::filesystem::remove(empty.program());
  EXPECT_EQ(establish("db2:0", empty), 1);
  EXPECT_STREQ(error_.location, "estblshcont7");
}

TEST_F(ContainersTest, RunAsTheProgramsOwner) {
  if (::geteuid() != 0) GTEST_SKIP() << "only root can give files to others";
  const std::string folder = home_.path(), program = home_.program();
  for (const std::string& path : {folder, folder + "/bin", program}) {
    ASSERT_EQ(::chown(path.c_str(), 65534, 65534), 0);
  }
  ASSERT_EQ(establish("db1:0", home_), 0);
  ASSERT_EQ(establish("db1:0", home_), 0) << error_.oserr;
  const std::string line = home_.starts(1)[0];
  struct stat status;
  // The folder of a process in /proc belongs to the user as whom the process runs.
  ASSERT_EQ(::stat(("/proc/" + line.substr(0, line.find(' '))).c_str(), &status), 0);
  EXPECT_EQ(status.st_uid, 65534u);

  // The owner of the folder must not choose what root runs.
  ASSERT_EQ(::chown(program.c_str(), 0, 0), 0);
  EXPECT_EQ(establish("db2:0", home_), 1);
  EXPECT_STREQ(error_.location, "estblshcont7");
  // A link that root made to a program of root is refused in the same way.
  std::filesystem::remove(program);
  std::filesystem::create_symlink("/bin/sh", program);
  EXPECT_EQ(establish("db2:0", home_), 1);
  EXPECT_STREQ(error_.location, "estblshcont7");
}

TEST_F(ContainersTest, AreNoBusinessOfOrdinaryUsers) {
  if (::geteuid() != 0) GTEST_SKIP() << "everybody is an ordinary user here";
  ASSERT_EQ(establish("db1:0", home_), 0);
  ASSERT_EQ(establish("db1:0", home_), 0);
  // The child cannot report failed expectations to this process, so its exit status tells which of
  // the three refusals was not as expected.
  Child stranger(
      [&] {
        if (establish("db1:0", home_) != 1 || std::string(error_.location) != "estblshcont1") return 1;
        if (kill("db1:0", home_) != 1 || std::string(error_.location) != "killcont2") return 2;
        return kill("db1:0", home_, SCLS_KILL_ONLY) == 1 && std::string(error_.location) == "sidtopid1" ? 0
                                                                                                        : 3;
      },
      "nobody");
  EXPECT_EQ(stranger.wait(), 0);
  EXPECT_TRUE(home_.runs(std::stoi(home_.starts(1)[0])));
}

TEST_F(ContainersTest, SurviveShortMemory) {
  shortest_run = std::chrono::milliseconds(5);
  // Any of the calls may fail, and the next one then has to cope with whatever state it has left.
  const auto scenario = [&] {
    worked(establish("db1:0", home_), SCLS_FAILURE);
    worked(establish("db1:0", home_), SCLS_FAILURE);
    worked(kill("db1:0", home_, SCLS_KILL_ONLY), SCLS_FAILURE);
  };
  run_short_of_memory(scenario, MayEnd::never, 5);  // looking at each process takes some allocations
}

TEST_F(ContainersTest, RunWithoutServicesOnEmulatedNodes) {
  set_env("QVX_ENVIRON_OPTS", "TRUE");
  set_env("QVX_NODE_EMULATION", "1");
  set_env("QVX_XARP_NONSRVCINST", "1");
  // With these variables one call is enough to start an instance, as no service has to be made
  // first. The program gets other arguments too.
  ASSERT_EQ(establish("DB10:0", home_), 0);
  EXPECT_EQ(arguments_in(home_.starts(1)[0]), "quarvex DB10 noservice");
  // "DB10" begins with "DB1" and must not be taken for it. The same is checked below, when killing
  // DB1 restarts it and leaves DB10 running.
  EXPECT_EQ(kill("DB1:0", home_, SCLS_KILL_ONLY), 1);
  EXPECT_EQ(establish("DB1:0", home_), 0);
  const auto first = home_.starts(2);
  EXPECT_EQ(kill("DB1:0", home_), 0);
  home_.starts(3);
  EXPECT_TRUE(home_.runs(std::stoi(first[0])));
  EXPECT_FALSE(home_.runs(std::stoi(first[1])));
  EXPECT_EQ(kill("DB1:0", home_, SCLS_KILL_ONLY), 0);
  EXPECT_EQ(kill("DB1:0", home_, SCLS_KILL_ONLY), 1);
}

TEST_F(ContainersTest, NamesAreCutToTheirRoom) {
  char name[32];
  EXPECT_EQ(scls_process_make_container_name(&context_, &error_, 0, 1, "db1", name), 0);
  EXPECT_STREQ(name, "db1:1");
  const std::string instance(40, 'x');
  EXPECT_EQ(scls_process_make_container_name(&context_, &error_, 0, 1, instance.c_str(), name), 0);
  // Of the 32 bytes one is for the final zero, so 31 characters remain and the ":1" is lost.
  EXPECT_EQ(name, instance.substr(0, 31));
}

uint32_t answer(void* context, uint32_t state, uint32_t domain) {
  EXPECT_EQ(state, 7u);
  EXPECT_EQ(domain, 1u);
  // The context is not a pointer to anything here but the number to answer with, so a null context
  // answers 0.
  return uint32_t(reinterpret_cast<uintptr_t>(context));
}

TEST_F(ContainersTest, StateGoesToAllCallbacks) {
  uint32_t state = 0;
  EXPECT_EQ(scls_container_get_state(&context_, &error_, 0, &state, 1), 0);
  EXPECT_EQ(state, 1u);
  EXPECT_EQ(scls_container_set_state(&context_, &error_, 7, 1), 0);
  struct Case {
    uintptr_t answer;
    int result;  // with all callbacks so far; the newest is called first
  };
  // Callbacks pile up from row to row. A newer 6 prevails over the 5, and a 1 over both; once a 0
  // is among them, even a newer 1 leaves the result at 0.
  const Case cases[] = {{5, 5}, {6, 6}, {1, 1}, {0, 0}, {1, 0}};
  size_t count = 0;
  for (const auto& [number, result] : cases) {
    ++count;
    EXPECT_EQ(
        scls_container_set_state_callback(&context_, &error_, 0, answer, reinterpret_cast<void*>(number)), 0);
    EXPECT_EQ(scls_container_set_state(&context_, &error_, 7, 1), result) << count;
  }
  error_ = {};
  // Five callbacks are there already, and 15 more fill the room for 20. The next one is refused
  // without a place of error.
  for (; count < 20; ++count) {
    EXPECT_EQ(scls_container_set_state_callback(&context_, &error_, 0, answer, nullptr), 0);
  }
  EXPECT_EQ(scls_container_set_state_callback(&context_, &error_, 0, answer, nullptr), 1);
  EXPECT_STREQ(error_.location, "");
  // Domain 0 is refused before any callback is asked, since answer() expects domain 1 and would
  // fail the test.
  EXPECT_EQ(scls_container_set_state(&context_, &error_, 7, 0), 1);
  EXPECT_STREQ(error_.location, "contsetstate");
  EXPECT_EQ(scls_container_get_state(&context_, &error_, 0, &state, 2), 1);
  EXPECT_STREQ(error_.location, "contstate4");
}

}  // namespace
}  // namespace qvx
