/*
 * Takes the place of getpwuid_r and holds back callers that ask for a silenced account until the
 * last SilentDirectory for it is gone. One mutex and one condition variable serve both sides.
 */
#include "support/silent_directory.h"

#include <dlfcn.h>
#include <pwd.h>

#include <condition_variable>
#include <mutex>
#include <set>

namespace {

std::mutex mutex;
std::condition_variable& changed = *new std::condition_variable;  // threads may still ask at the exit
// A multiset, so that two objects for one account each count.
std::multiset<uid_t> silent;
int asking = 0;

}  // namespace

/// In place of the C library's.
extern "C" int getpwuid_r(uid_t account, passwd* record, char* room, size_t size, passwd** found) {
  using Ask = int (*)(uid_t, passwd*, char*, size_t, passwd**);
  static const auto ask = reinterpret_cast<Ask>(::dlsym(RTLD_NEXT, "getpwuid_r"));
  {
    std::unique_lock lock(mutex);
    // The lock is released only while a thread waits below, so callers that pass straight through
    // are never seen in this count.
    ++asking;
    changed.notify_all();
    changed.wait(lock, [&] { return !silent.contains(account); });
    --asking;
  }
  return ask(account, record, room, size, found);
}

namespace qvx {

SilentDirectory::SilentDirectory(uid_t account) : account_(account) {
  const std::lock_guard lock(mutex);
  silent.insert(account);
}

SilentDirectory::~SilentDirectory() {
  const std::lock_guard lock(mutex);
  silent.erase(silent.find(account_));
  changed.notify_all();
}

int SilentDirectory::wait_until_asked() {
  std::unique_lock lock(mutex);
  changed.wait(lock, [] { return asking > 0; });
  return asking;
}

}  // namespace qvx
