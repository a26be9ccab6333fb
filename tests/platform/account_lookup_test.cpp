/*
 * Looks accounts up asynchronously and checks what is told of their names, privilege and trust.
 * `find` turns a lookup into a blocking call, while `Lookups` gathers many that stay pending.
 * Tests that change user ids do so in a `Child`, whose exit code brings the result back, because
 * failed expectations in a forked process don't reach the parent. The last two tests silence
 * directories, count the threads that are stuck, and then remove the silence so that the lookups
 * can end.
 */
#include "platform/account_lookup.h"

#include <gtest/gtest.h>
#include <pwd.h>
#include <unistd.h>

#include <atomic>
#include <functional>
#include <list>
#include <thread>

#include "support/child.h"
#include "support/silent_directory.h"

namespace qvx {
namespace {

/// Looks an account up and waits until it is told.
Account find(uid_t number, AccountLookup::Wanted wanted = AccountLookup::Wanted::name) {
  // Declared before the lookup, and so destroyed after it, because the callback refers to it.
  std::atomic<bool> is_told = false;
  const AccountLookup lookup(number, wanted, [&] {
    is_told = true;
    is_told.notify_all();
  });
  // The lookup may have ended already. If the callback comes between the two checks, the flag is
  // no longer false and `wait(false)` returns at once.
  if (!lookup.has_ended()) is_told.wait(false);
  EXPECT_TRUE(lookup.has_ended());
  return lookup.account();
}

// Needs a name that the machine knows, as `getpwnam` gives null for others.
uid_t number_of(const char* name) { return ::getpwnam(name)->pw_uid; }

TEST(AccountLookup, FindsNamesAndWhoIsPrivileged) {
  constexpr uid_t kNobodys = 3'999'999'999;
  const struct {
    uid_t number;
    const char* name;
    bool is_privileged;
  } rows[] = {{0, "root", true}, {number_of("daemon"), "daemon", false}, {kNobodys, "", false}};
  for (const auto& row : rows) {
    // A row that expects no privilege needn't hold for the account that runs the tests, unless
    // that is root.
    if (row.number == ::getuid() && row.number != 0) continue;
    const Account account = find(row.number, AccountLookup::Wanted::privilege);
    EXPECT_EQ(account.number, row.number);
    EXPECT_EQ(account.name, row.name);
    EXPECT_EQ(account.is_privileged, row.is_privileged) << row.name;
    // A number without an account is its own name: the last row gives "3999999999".
    EXPECT_EQ(remembered_name(row.number), *row.name ? row.name : std::to_string(row.number));
  }
}

/// Whoever starts a set-uid program may also have started a daemon to deceive it.
TEST(AccountLookup, DoesNotTrustTheCallerOfASetUidProgram) {
  if (::getuid() != 0) GTEST_SKIP() << "needs root, for a program that has root's rights";
  Child program([] {
    const uid_t caller = number_of("daemon");
    // The real id is the caller's, while the effective and saved ids are root's, just as after
    // starting a set-uid program.
    EXPECT_EQ(::setresuid(caller, 0, 0), 0);  // it has taken root's groups, too
    EXPECT_FALSE(find(caller, AccountLookup::Wanted::trust).is_trusted);
    EXPECT_FALSE(find(caller, AccountLookup::Wanted::privilege).is_privileged);
    EXPECT_TRUE(find(0, AccountLookup::Wanted::trust).is_trusted);
    return int(testing::Test::HasFailure());
  });
  EXPECT_EQ(program.wait(), 0);
}

TEST(AccountLookup, GivesNoPrivilegeToWhomRootActsFor) {
  if (::getuid() != 0) GTEST_SKIP() << "needs root";
  // Converted to `uid_t`, -1 tells `setreuid` to leave that id as it is.
  constexpr uid_t kKeep = -1;
  const uid_t client = number_of("daemon");
  const struct {
    const char* how;
    std::function<int()> act;
    // True only where no way back to root is left: `setuid` called by root changes all three ids,
    // while the other rows keep 0 as the real or the saved id.
    bool is_for_good = false;
  } rows[] = {{"seteuid", [=] { return ::seteuid(client); }},
              {"setreuid", [=] { return ::setreuid(kKeep, client); }},
              {"setreuid and back", [=] { return ::setreuid(kKeep, client) + ::seteuid(0); }},
              {"setresuid", [=] { return ::setresuid(client, client, 0); }},
              {"setuid", [=] { return ::setuid(client); }, true}};
  for (const auto& row : rows) {
    // Each row needs a process of its own, since ids given up for good can't be taken back for the
    // next one.
    Child daemon([&] {
      EXPECT_EQ(row.act(), 0);
      EXPECT_EQ(find(client, AccountLookup::Wanted::privilege).is_privileged, row.is_for_good) << row.how;
      return int(testing::Test::HasFailure());
    });
    EXPECT_EQ(daemon.wait(), 0);
  }
}

/// Lookups of which nobody knows when they end.
class Lookups {
 public:
  void add(uid_t number) {
    lookups_.emplace_back(number, AccountLookup::Wanted::name, [this] {
      ++told_;
      told_.notify_all();
    });
  }
  int told() const { return told_; }
  void wait() const {
    // `wait` returns only when the count differs from the one just read, so a callback that comes
    // in between isn't missed. An empty list doesn't wait.
    for (int count = told_; count < int(lookups_.size()); count = told_) told_.wait(count);
  }

 private:
  // Must stay before the list: members are destroyed in reverse order, and callbacks of the
  // lookups use this counter.
  std::atomic<int> told_ = 0;
  std::list<AccountLookup> lookups_;
};

TEST(AccountLookup, LetsNobodyElseWaitForASilentDirectory) {
  // Has the own name remembered before its directory falls silent below, where it is asked for
  // again.
  find(::getuid());
  const uid_t silent = number_of("bin"), other = number_of("daemon");
  Lookups waiting;
  {
    const SilentDirectory directory(silent), own_too(::getuid());
    for (int i = 0; i < 100; ++i) waiting.add(silent);
    SilentDirectory::wait_until_asked();
    EXPECT_EQ(find(other).name, "daemon");
    EXPECT_NE(find(::getuid()).name, "") << "it is remembered";
#ifndef __SANITIZE_THREAD__  // it lets no forked process start threads
    EXPECT_EQ(Child([&] { return find(other).name == "daemon" ? 0 : 1; }).wait(), 0);
#endif
    EXPECT_EQ(SilentDirectory::wait_until_asked(), 1) << "one thread waits for them all";
    // None of the 100 may have been told while the directory is silent. The end of this block ends
    // the silence, and only then can the wait below return.
    EXPECT_EQ(waiting.told(), 0);
  }
  waiting.wait();
}

TEST(AccountLookup, KeepsFewThreadsWaiting) {
  // Different numbers, unlike the 100 equal ones above, so that lookups can't share one waiting
  // thread.
  constexpr uid_t kFirst = 3'000'000'000;
  constexpr int kMostThreads = 32;
  Lookups waiting;
  std::list<SilentDirectory> directories;
  for (uid_t number = kFirst; number < kFirst + 100; ++number) {
    directories.emplace_back(number);
    waiting.add(number);
  }
  while (SilentDirectory::wait_until_asked() < kMostThreads) std::this_thread::yield();
  EXPECT_NE(find(::getuid()).name, "") << "there is always a thread for the process's own account";
  // Of 100 lookups 32 hold a thread, and the other 68 must not have started more.
  EXPECT_EQ(SilentDirectory::wait_until_asked(), kMostThreads);
  directories.clear();
  waiting.wait();
}

}  // namespace
}  // namespace qvx
