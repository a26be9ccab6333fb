/*
 * Runs registry calls, process lookups and group lookups while memory runs out, and checks that
 * they either give the full result or report the shortage. Most bodies go to run_short_of_memory,
 * which may repeat them, so a body puts back what it has changed. Steps that must not fail, such
 * as clean-up and checks, stand behind an EnoughMemory object. The group test sets a limit on the
 * address space itself instead.
 */
#include <gtest/gtest.h>
#include <sched.h>
#include <sys/mount.h>
#include <sys/resource.h>
#include <unistd.h>

#include <cerrno>
#include <filesystem>

#include "platform/accounts.h"
#include "platform/interfaces.h"
#include "platform/process.h"
#include "platform/process_info.h"
#include "platform/registry/key_store.h"
#include "platform/state_dir.h"
#include "qvx/registry.h"
#include "support/child.h"
#include "support/short_of_memory.h"
#include "support/temp_dir.h"
#include "support/work_folders.h"

namespace qvx {
namespace {

TEST(NoMemory, FirstOpeningOfARegistry) {
  run_short_of_memory([] {
    qvx_registry* registry = nullptr;
    if (worked(qvx_registry_open(3, &registry, nullptr, 0), 12)) {
      qvx_registry_close(registry);
    } else {
      EXPECT_EQ(registry, nullptr);
    }
    // Without the removal, the next run would find the folder and no longer be a first opening.
    const EnoughMemory for_the_next_run;
    std::filesystem::remove_all(state_dir() + "/registry");
  });
}

/// A forked process looks for it again.
TEST(NoMemory, ProcessThatTheParentKnew) {
  const auto parent = Process::find(::getpid());
  ASSERT_TRUE(parent);
  run_short_of_memory([&] { worked(parent->send(0) ? 0 : errno, ENOMEM); });
}

TEST(NoMemory, Registry) {
  const KeyStore store(3);
  run_short_of_memory([&] {
    qvx_registry* registry = nullptr;
    if (!worked(qvx_registry_open(3, &registry, nullptr, 0), 12)) return;
    constexpr char kAbove[] = "VOREL.a_key_with_a_long_name", kKey[] = "VOREL.a_key_with_a_long_name.below";
    constexpr char kText[] = "a text that is rather long";
    char value[100] = "";
    uint32_t type, length = sizeof value;
    // The 26 bytes go in without a terminator. The array for reading starts out zeroed, so the
    // text read back ends anyway.
    if (worked(qvx_registry_write(registry, kKey, QVX_REGISTRY_TEXT, kText, sizeof kText - 1), 12)) {
      if (worked(qvx_registry_read(registry, kKey, &type, value, &length), 12)) {
        EXPECT_STREQ(value, kText);
      }
      worked(qvx_registry_remove(registry, kAbove), 12);
    }
    qvx_registry_close(registry);
    const EnoughMemory for_the_next_run;
    // A run may fail after the write, so what it left is removed with enough memory.
    store.remove(kAbove);
  });
}

/// Whether `read` finds the same as with enough memory, or says that there is none.
template <class Read>
void expect_all_or_nothing(Read read) {
  const auto whole = read();
  run_short_of_memory([&] {
    try {
      // A throwing read skips the expectation; a shortened result without an exception fails it.
      const bool is_whole = read() == whole;
      EXPECT_TRUE(is_whole);
    } catch (const std::bad_alloc&) {
    }
  });
}

TEST(NoMemory, WhatTheKernelTells) {
  expect_all_or_nothing([id = ::getpid()] { return words_of(id); });
  expect_all_or_nothing([id = ::getpid()] { return start_ticks(id); });
  expect_all_or_nothing([] { return ipv4_routes().value().size(); });
}

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)  // which need memory of their own
TEST(NoMemory, GroupsOfAnAccount) {
  const TempDir folder;
  const std::string others(1'000'000, 'm');  // the C library needs memory to read such a line
  write_file(folder.file("group"), "large:x:70000:" + others + ",nobody\nsmall:x:70001:nobody\n");
  // A mount namespace of its own, made private, keeps the false group file from the rest of the
  // system.
  const bool is_put_into_groups =
      ::unshare(CLONE_NEWNS) == 0 && ::mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0 &&
      ::mount(folder.file("group").c_str(), "/etc/group", nullptr, MS_BIND, nullptr) == 0;
  if (!is_put_into_groups) GTEST_SKIP() << "only root can do that, and not in every container";
  const uid_t nobody = *user_id("nobody");
  // 70000, 70001 and the account's own group make three. A child looks them up, so its allocations
  // don't enlarge the heap of this process before the limit is set.
  EXPECT_EQ(Child([=] { return int(groups_of(nobody).size()); }).wait(), 3);
  const rlimit no_more{0, RLIM_INFINITY};
  ASSERT_EQ(::setrlimit(RLIMIT_AS, &no_more), 0);
  EXPECT_THROW(groups_of(nobody), std::bad_alloc);
}
#endif

TEST(NoMemory, RegistryTrees) {
  const KeyStore store(3);
  store.set("VOREL.a_key_that_is_replaced.old", {});
  run_short_of_memory([&] {
    std::vector<NewKey> tree;
    {
      const EnoughMemory for_the_tree;
      tree = {{"VOREL.a_key_that_is_replaced"}, {"VOREL.a_key_that_is_replaced.new"}};
    }
    bool done = true;
    try {
      store.replace_tree(tree);
    } catch (const std::bad_alloc&) {
      done = false;
    }
    const EnoughMemory for_the_checks;
    const KeyStore seen(3);
    // Exactly one of the two keys may exist: the new one after success, the old one after a
    // shortage.
    EXPECT_EQ(seen.contains("VOREL.a_key_that_is_replaced.new"), done);
    EXPECT_EQ(seen.contains("VOREL.a_key_that_is_replaced.old"), !done);
    EXPECT_TRUE(nothing_is_left(state_dir()));
    // Puts the old key back, so the next run has something to replace again.
    if (done) seen.replace_tree({{"VOREL.a_key_that_is_replaced"}, {"VOREL.a_key_that_is_replaced.old"}});
  });
}

}  // namespace
}  // namespace qvx
