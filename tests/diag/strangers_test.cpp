/*
 * Runs a client as root in a directory tree that belongs to another account, and checks what root
 * writes, makes and tells there when links, a fifo or foreign files lie in its way. The fixture
 * builds the tree, hands it over and keeps a second directory with a secret as root's own. A test
 * then plants something, lets a forked client run over it and looks at both directories. Two tests
 * do without the fixture: one follows links of the process's own account, the other starts itself
 * again with a real user that differs from the effective one, to see which environment variables
 * still count.
 */
#include <fcntl.h>
#include <gmock/gmock.h>
#include <pwd.h>
#include <sys/auxv.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <unistd.h>

#include <csignal>

#include "platform/environment.h"
#include "platform/home.h"
#include "platform/registry/key_store.h"
#include "platform/regular_file.h"
#include "platform/whole_file.h"
#include "qvx/clscfp.h"
#include "qvx/clsd.h"
#include "qvx/clsd_service.h"
#include "qvx/clsd_settings.h"
#include "qvx/clse.h"
#include "qvx/clsp.h"
#include "qvx/clsu.h"
#include "qvx/clsu_level.h"
#include "qvx/sclslg.h"
#include "support/child.h"
#include "support/temp_dir.h"

namespace qvx {
namespace {

using testing::HasSubstr;
using testing::Not;

// Both lines hold the word "secret", so the search in the log finds either of them if the client
// quotes it, as it does with settings lines it can't read.
constexpr char kSecret[] = "a secret line\nkey=secret\n";

/// A home that belongs to "nobody", in which root starts a client with log, settings and process file. What
/// is in their places is nobody's.
class HomeOfAnother : public testing::Test {
 protected:
  void SetUp() override {
    if (::geteuid() != 0) GTEST_SKIP() << "only root can act for two accounts";
    const passwd* const account = ::getpwnam("nobody");
    ASSERT_TRUE(account);
    stranger_ = account->pw_uid;
    char host[256];
    clsuhost(host, sizeof host, nullptr);
    // Parents come before their children, since create_directory makes one level only. Each level
    // is handed over, or the client would meet folders of root on its way.
    for (const std::string& folder :
         {std::string("log"), std::string("log/") + host, std::string("log/") + host + "/client",
          std::string("log/") + host + "/admin"}) {
      std::filesystem::create_directory(home_.file(folder));
      give(home_.file(folder));
    }
    give(home_.path());
    logs_ = home_.file(std::string("log/") + host);
    // This directory is never given away. The secret stays its only entry, which is why tests
    // count exactly one here afterwards.
    std::filesystem::permissions(roots_.path(), std::filesystem::perms(0700));
    write_file(roots_.file("secret"), kSecret);
  }

  // lchown changes a link itself and not its target, so a planted link can belong to the stranger
  // while the file behind it stays root's.
  void give(const std::string& path) const { ASSERT_EQ(::lchown(path.c_str(), stranger_, stranger_), 0); }

  // Clears the place first, because create_symlink fails if anything is there. remove_all takes
  // away a link without following it, so an earlier link into root's directory costs nothing
  // there.
  void link(const std::string& target, const std::string& path) const {
    std::filesystem::remove_all(path);
    std::filesystem::create_symlink(target, path);
    give(path);
  }

  /// Root's client. It ends, whatever it finds.
  void run_client() const { run_client_in(home_.path()); }
  // Works in a child, so that the changed environment and the library's state stay out of the
  // test. The alarm ends a client that blocks, on a fifo without a reader for instance. The steps'
  // own results are not looked at, since a planted link may well make one fail; only the end with
  // 0 counts.
  static void run_client_in(const std::string& home) {
    Child client([&] {
      ::alarm(20);
      set_env("QUARVEX_HOME", home.c_str());
      clscfpinit("app", nullptr, nullptr, nullptr, 0, 0, nullptr);
      clsdwrft("a line");
      clsp_createFile(home.c_str(), "host", "pid");
      clsp_writeText((home + "/host.pid").c_str(), "17");
      clscfpterm(nullptr);
      try {
        // A refusal comes as std::system_error and is swallowed, because the client has to end
        // with 0 in that case, too.
        replace_file(home, {"profile", "profile.new", "profile.old"}, "a profile");
      } catch (const std::system_error&) {
      }
      return 0;
    });
    EXPECT_EQ(client.wait(), 0);
  }

  TempDir home_, roots_;
  std::string logs_;
  // give() uses it as the number of the group as well.
  uid_t stranger_ = 0;
};

// Links to "secret" try to have an existing file changed or quoted, links to "new" try to have a
// file made, as nothing is there yet. The third case doesn't use link(), so its link remains
// root's in a folder of the stranger. Only the log is cleared between cases: the settings link,
// once planted, is there for all later ones.
TEST_F(HomeOfAnother, leads_nowhere) {
  const std::string log = logs_ + "/client/app.log", folder = logs_ + "/client";
  const std::string settings = logs_ + "/admin/app.ini", secret = roots_.file("secret");
  struct {
    const char* trick;
    std::function<void()> play;
  } const cases[] = {
      {"a link for the log", [&] { link(secret, log); }},
      {"a link to a log that is to be made", [&] { link(roots_.file("new"), log); }},
      {"somebody else's link to a log that is to be made",
       [&] { std::filesystem::create_symlink(roots_.file("new"), log); }},
      {"a fifo for the log", [&] { ASSERT_EQ(::mkfifo(log.c_str(), 0666), 0); }},
      {"a link for the settings", [&] { link(secret, settings); }},
      {"a link for the process file", [&] { link(secret, home_.file("host.pid")); }},
      {"a link to a process file that is to be made",
       [&] { link(roots_.file("new"), home_.file("host.pid")); }},
      {"a link for the next profile", [&] { link(secret, home_.file("profile.new")); }},
      {"a link for a folder", [&] { link(roots_.path(), folder); }},
  };
  for (const auto& row : cases) {
    SCOPED_TRACE(row.trick);
    // Takes away the link or fifo itself and is content if there is none. Without it mkfifo and
    // the bare create_symlink would fail on what the case before has left.
    std::filesystem::remove(log);
    row.play();
    run_client();
    EXPECT_EQ(read_file(secret), kSecret);
    // A file made through a link to "new", or a log made behind the linked folder, would be a
    // second entry.
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(roots_.path()), {}), 1);
    // symlink_status doesn't follow a link at the end of the path. So neither the secret itself is
    // read as if it were the log, nor a fifo, which would block without a writer.
    if (std::filesystem::symlink_status(log).type() == std::filesystem::file_type::regular) {
      EXPECT_THAT(read_file(log), Not(HasSubstr("secret")));
    }
  }
}

TEST_F(HomeOfAnother, is_shared_when_its_files_are_files) {
  const std::string log = logs_ + "/client/app.log", settings = logs_ + "/admin/app.ini";
  write_file(log, "a line of nobody\n");
  // The second line has no "=", and the client quotes it in the log between angle brackets.
  // Finding it there proves that the settings were read.
  write_file(settings, "mesg_logging_level=1\nno setting\n");
  give(log);
  run_client();
  EXPECT_THAT(read_file(log),
              testing::AllOf(HasSubstr("nobody\n"), HasSubstr("<no setting>\n"), HasSubstr("a line\n")));
  EXPECT_EQ(read_file(home_.file("host.pid")), "17");
}

/// As stacks have it that keep one folder for each of their releases.
TEST_F(HomeOfAnother, may_lie_behind_a_link_of_its_owner) {
  std::filesystem::create_directory(home_.file("release"));
  give(home_.file("release"));
  // The target is relative to the folder of the link, so "current" leads to "release" beside it.
  // Nothing is below "release" yet: the client has to make the folders for its log on its own.
  link("release", home_.file("current"));
  run_client_in(home_.file("current"));
  // Cuts the home off the log folder and puts the rest below "release": with a home /h, /h/log/n
  // becomes /h/release/log/n.
  const std::string logs = home_.file("release") + logs_.substr(home_.path().size());
  EXPECT_THAT(read_file(logs + "/client/app.log"), HasSubstr("a line\n"));
  EXPECT_EQ(read_file(home_.file("release/host.pid")), "17");
  // Set in the test's own process this time, since the next call is made here and not in a child.
  set_env("QUARVEX_HOME", home_.file("current").c_str());
  char place[300];
  EXPECT_EQ(sclslgGetLocation(nullptr, place, sizeof place, "host"), 0u);
  EXPECT_TRUE(std::filesystem::is_directory(home_.file("release/log/host/lastgasp")));

  // He has root make nothing elsewhere.
  link(roots_.file("new"), home_.file("current"));
  run_client_in(home_.file("current"));
  link(roots_.path(), home_.file("current"));
  run_client_in(home_.file("current"));
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(roots_.path()), {}), 1);
}

/// Only what is written or obeyed needs care.
TEST_F(HomeOfAnother, is_read_where_its_links_lead) {
  // Has room for exactly the secret and its terminating zero, 26 bytes.
  char text[sizeof kSecret] = "";
  link(roots_.path(), home_.file("current"));
  EXPECT_EQ(clsp_readText(home_.file("current/secret").c_str(), text, sizeof text), 0u);
  EXPECT_STREQ(text, kSecret);
  link("/dev/null", home_.file("host.pid"));
  EXPECT_EQ(clsp_readText(home_.file("host.pid").c_str(), text, sizeof text), 0u);
  const std::string watchdog = roots_.file("watchdog");
  // Behind a link /dev/null could be read, but this device node must be refused. Even root may be
  // unable to make one, in a container for instance, and then the rest is skipped.
  if (::mknod(watchdog.c_str(), S_IFCHR | 0600, ::makedev(1, 3)) != 0) GTEST_SKIP() << "no devices here";
  link(watchdog, home_.file("next.pid"));
  EXPECT_EQ(clsp_readText(home_.file("next.pid").c_str(), text, sizeof text), CLSP_FAILED);
}

TEST_F(HomeOfAnother, has_links_to_files_of_its_owner) {
  const std::string log = logs_ + "/client/app.log", settings = logs_ + "/admin/app.ini";
  const TempDir elsewhere;
  // Makes a file of the stranger outside his home and a link of his to it. Link and target have
  // the same owner, which is what sets these links apart from those that lead to the secret.
  const auto lead = [&](const std::string& from, const char* name) {
    write_file(elsewhere.file(name), "key\n");
    give(elsewhere.file(name));
    link(elsewhere.file(name), from);
  };
  lead(log, "log");
  lead(settings, "settings");
  lead(home_.file("host.pid"), "process file");
  run_client();
  EXPECT_THAT(read_file(elsewhere.file("log")), testing::AllOf(HasSubstr("string <"), HasSubstr("a line\n")));
  EXPECT_EQ(read_file(elsewhere.file("process file")), "17");

  // From here on the folder is root's, while the links in it are still the stranger's.
  ASSERT_EQ(::chown(home_.path().c_str(), 0, 0), 0);
  link(elsewhere.file("none"), home_.file("new"));
  const int flags = O_WRONLY | O_CREAT | O_EXCL;
  // O_EXCL with O_CREAT fails on a link, even on one whose target is missing, and nothing is made
  // behind it. The next line needs errno as this call has left it.
  EXPECT_FALSE(open_regular_file(AT_FDCWD, home_.file("new").c_str(), flags, 0644));
  EXPECT_EQ(errno, EEXIST) << "a new log takes another name then";

  // In a folder for everybody a link may be anybody's.
  std::filesystem::permissions(home_.path(), std::filesystem::perms(0777));
  // The link is the one through which "17" was written above. Only the folder's owner and mode
  // have changed, and now the write has to fail and leave the old text.
  EXPECT_EQ(clsp_writeText(home_.file("host.pid").c_str(), "18"), CLSP_FAILED);
  EXPECT_EQ(read_file(elsewhere.file("process file")), "17");
}

TEST(OwnLinks, are_followed) {
  const TempDir dir;
  std::filesystem::create_directory(dir.file("real"));
  std::filesystem::create_symlink("real", dir.file("folder"));
  // Leads from real/ up to new.txt, which doesn't exist before the write. Two links are followed
  // on the way, one for the folder and one for the file.
  std::filesystem::create_symlink("../new.txt", dir.file("real/file"));
  EXPECT_EQ(clsp_writeText(dir.file("folder/file").c_str(), "text"), 0u);
  EXPECT_EQ(read_file(dir.file("new.txt")), "text");
  // This link leads to itself, so following it must come to an end with a failure.
  std::filesystem::create_symlink("round", dir.file("round"));
  EXPECT_EQ(clsp_writeText(dir.file("round").c_str(), "text"), CLSP_FAILED);
}

/// Runs itself again in a program that has root's rights and was started by "nobody".
TEST(MoreRightsThanTheCaller, take_nothing_from_his_environment) {
  // The first run takes this branch, starts the second one and only judges its end. The second has
  // the stranger as real and root as effective user, skips the branch and does the actual checks.
  if (!has_more_rights_than_caller()) {
    if (::geteuid() != 0) GTEST_SKIP() << "only root can give its rights to another account's program";
    const uid_t stranger = ::getpwnam("nobody")->pw_uid;
    Child program([=] {
      for (const char* variable : {"QUARVEX_HOME", "QVX_STATE_DIR"}) ::setenv(variable, "/tmp/home", 1);
      ::setenv("QVX_DAEMON_LOGGING_LEVELS", "RD=5", 1);
      ::setenv("QVX_VOREL_BASEPORT", "7000", 1);
      // Changes the real user only; exec then keeps both, as if the stranger had started a
      // set-user-ID program of root. The variables set before are what he hands over. The results
      // 1 and 2 tell which of the two steps failed.
      if (::setresuid(stranger, 0, 0) != 0) return 1;
      ::execl("/proc/self/exe", "test", "--gtest_filter=MoreRightsThanTheCaller.*", nullptr);
      return 2;
    });
    EXPECT_EQ(program.wait(), 0);
    return;
  }
  clseCtx context;
  clse_init(&context);
  char home[256];
  EXPECT_EQ(clse_get_quarvex_home(&context, home, sizeof home), CLSE_NOT_SET);
  uint32_t level;
  EXPECT_EQ(clsu_get_ENV_level("QVX_DAEMON_LOGGING_LEVELS", "RD", &level), 1);
  EXPECT_EQ(env("QVX_VOREL_BASEPORT"), std::nullopt);
  EXPECT_EQ(env("QVX_STATE_DIR"), std::nullopt);

  const TempDir state;
  set_env("QVX_STATE_DIR", state.path().c_str());  // what the program itself chooses counts
  const KeyStore machine = KeyStore::machine();
  machine.set("SOFTWARE\\QUARVEX\\registry\\local\\home", KeyValue::text("/home/of/the/stack"));
  // The caller's QUARVEX_HOME is still in the environment, yet the home has to come from the entry
  // just stored.
  EXPECT_EQ(home_from("QUARVEX_HOME", 100), "/home/of/the/stack");
  EXPECT_TRUE(machine.create("SOFTWARE\\QUARVEX\\new", KeyValue::text("value")))
      << "it is prepared where the caller cannot look";
  clse_set_quarvex_home(&context, "/own/choice");
  EXPECT_EQ(clse_get_quarvex_home(&context, home, sizeof home), CLSE_SUCCESS);
  EXPECT_STREQ(home, "/own/choice");
  clse_close(&context);
}

}  // namespace
}  // namespace qvx
