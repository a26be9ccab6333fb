/*
 * Checks how accounts, groups and privileges are looked up by the scls_iddb and scls_idq calls,
 * using accounts found on an ordinary Linux system, root and nobody. The tests share a fixture
 * with one context and one error record; a test reads the record straight after the call that
 * failed. In these calls 0 is success, and the answer proper comes back through a pointer. Where a
 * test refuses a system call, it does its ordinary lookups first, because the refusal is not
 * lifted again within the test.
 */
#include <grp.h>
#include <gtest/gtest.h>
#include <pwd.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cstring>
#include <string>

#include "platform/host.h"
#include "platform/registry/key_store.h"
#include "qvx/scls_identity.h"
#include "qvx/scls_scr.h"
#include "support/child.h"
#include "support/refuse_call.h"

namespace qvx {
namespace {

class Identity : public testing::Test {
 protected:
  Identity() { scls_meta_ctx_init(&context_, &error_, 0); }

  scls_user_id user(const char* name, int expected = 0) {
    scls_user_id id;
    // Bytes of 0xff instead of zeros, so that a part the call leaves unset can show up in a later
    // comparison.
    std::memset(&id, 0xff, sizeof id);
    EXPECT_EQ(scls_iddb_get_user_id_by_name(&context_, &error_, 0, name, &id), expected) << name;
    return id;
  }

  uint32_t has_privileges(const scls_user_id& id) {
    // Neither 0 nor 1, so a call that succeeds without writing its answer fails the comparison in
    // the test.
    uint32_t answer = 9;
    EXPECT_EQ(scls_iddb_has_ha_privs(&context_, &error_, 0, &id, &answer), 0);
    return answer;
  }

  scls_meta_ctx context_;
  slosError error_{};
};

TEST_F(Identity, NamesAndIdsLeadToEachOther) {
  const scls_user_id root = user("root");
  // An empty host, a dot and the machine's own name before the backslash all mean this machine, so
  // each must give the same id as plain root.
  for (const std::string& name : {std::string("\\root"), std::string(".\\root"), host_name() + "\\root"}) {
    const scls_user_id same = user(name.c_str());
    EXPECT_EQ(scls_iddb_compare_user_id(&root, &same), 0) << name;
  }
  user((host_name() + "root").c_str(), 1);  // the host's name without its sign belongs to the account's
  EXPECT_STREQ(error_.operation, "scls_iddb_get_user_id_by_name");
  user("elsewhere\\root", 1);

  char name[5];
  uint32_t length = 0;
  // The name needs five bytes with its terminator. With room for four the call returns 2 and still
  // reports the length, 4, without the terminator, so a caller can retry with length + 1.
  EXPECT_EQ(scls_iddb_get_user_name_by_id(&context_, &error_, 0, &root, name, 4, &length), 2);
  EXPECT_EQ(length, 4u);
  EXPECT_EQ(scls_iddb_get_user_name_by_id(&context_, &error_, 0, &root, name, 5, &length), 0);
  EXPECT_STREQ(name, "root");
  // Keeps root's kind and changes only the number, to one that no account is expected to have.
  const scls_user_id gone{root.kind, 4'000'000'000, {}};
  EXPECT_EQ(scls_iddb_get_user_name_by_id(&context_, &error_, 0, &gone, name, 5, &length), 1);
  EXPECT_EQ(scls_iddb_compare_user_id(&root, nullptr), 1);
}

TEST_F(Identity, MembershipCountsPrimaryAndSupplementaryGroups) {
  const passwd* const nobody = ::getpwnam("nobody");
  // The group is looked up and not spelled out, since systems differ in what they call it, such as
  // nogroup or nobody.
  const std::string group = ::getgrgid(nobody->pw_gid)->gr_name;
  uint32_t answer = 9, count = 0;
  EXPECT_EQ(scls_iddb_has_privgrp_by_name(&context_, &error_, 0, "nobody", group.c_str(), &answer), 0);
  EXPECT_EQ(answer, 1u);
  EXPECT_EQ(scls_iddb_has_privgrp_by_name(&context_, &error_, 0, "nobody", "root", &answer), 0);
  EXPECT_EQ(answer, 0u);
  // An unknown group is a failure and not the answer 0, which is kept for a group that exists
  // without the account in it.
  EXPECT_EQ(scls_iddb_has_privgrp_by_name(&context_, &error_, 0, "nobody", "no such group", &answer), 1);
  ASSERT_EQ(scls_iddb_get_privgrp_holder_count(&context_, &error_, 0, group.c_str(), &count), 0);
  // Accounts that have the group only as their primary one must be counted too: nobody is often
  // missing from the group's own member list.
  ASSERT_GE(count, 1u);
  char text[300];
  uint32_t length;
  EXPECT_EQ(
      scls_iddb_get_privgrp_holder_info(&context_, &error_, 0, group.c_str(), 0, text, sizeof text, &length),
      0);
  EXPECT_TRUE(std::string(text).starts_with(group + "\\")) << text;
  // Holders are numbered from 0 to count - 1, so count itself is the first index that must fail.
  EXPECT_EQ(scls_iddb_get_privgrp_holder_info(&context_, &error_, 0, group.c_str(), count, text, sizeof text,
                                              &length),
            1);
}

TEST_F(Identity, AccountsThatCannotBeReadAreAFailure) {
  scls_user_id id;
  uint32_t value, length;
  char text[300];
  user("root");  // loads what the C library needs for the answer
  const scls_user_id root = user("root");
  if (!refuse_call(SYS_openat, EMFILE)) GTEST_SKIP() << "this machine has no system call filters";
  EXPECT_EQ(scls_iddb_get_user_id_by_name(&context_, &error_, 0, "root", &id), 1);
  // An account that doesn't exist also gives 1. Only the system error tells a caller that the
  // accounts could not be read.
  EXPECT_EQ(error_.oserr, uint32_t(EMFILE));
  EXPECT_EQ(scls_iddb_get_user_name_by_id(&context_, &error_, 0, &root, text, sizeof text, &length), 1);
  EXPECT_EQ(scls_iddb_get_privgrp_id_by_name(&context_, &error_, 0, "root", &id), 1);
  EXPECT_EQ(scls_iddb_get_privgrp_holder_count(&context_, &error_, 0, "root", &value), 1);
  EXPECT_EQ(scls_iddb_has_privgrp_by_name(&context_, &error_, 0, "nobody", "root", &value), 1);
  // The answer is 0 even when the question failed, so a caller that overlooks the result does not
  // take the account for a member.
  EXPECT_EQ(value, 0u);
}

TEST_F(Identity, AdministratorsAreRootAndTheMembersOfTheirGroup) {
  EXPECT_EQ(has_privileges(user("root")), 1u);
  EXPECT_EQ(has_privileges(user("nobody")), 0u);
  const std::string group = ::getgrgid(::getpwnam("nobody")->pw_gid)->gr_name;
  // Names the group whose members count as administrators. It is nobody's primary group, so the
  // same account that was turned down above is now accepted.
  KeyStore::machine().set("SOFTWARE\\QUARVEX\\administrators", KeyValue::text(group));
  EXPECT_EQ(has_privileges(user("nobody")), 1u);
  const scls_user_id gone{user("root").kind, 4'000'000'000, {}};
  uint32_t answer = 9;
  EXPECT_EQ(scls_iddb_has_ha_privs(&context_, &error_, 0, &gone, &answer), 1);
  EXPECT_EQ(answer, 0u);

  const scls_user_id nobody = user("nobody");
  if (!refuse_call(SYS_openat2, EMFILE)) return;  // this machine has no system call filters
  // Failing to read the setting must not pass for a setting that is absent, which would quietly
  // give the answer 0 with success.
  EXPECT_EQ(scls_iddb_has_ha_privs(&context_, &error_, 0, &nobody, &answer), 1);
  EXPECT_EQ(error_.oserr, uint32_t(EMFILE)) << "nobody can read which group was chosen";
}

TEST_F(Identity, TheTestModeMakesTheCallerTheOwner) {
  if (::geteuid() != 0) GTEST_SKIP() << "only administrators create named values";
  scls_user_id owner, self;
  EXPECT_EQ(scls_idq_get_user_id(&context_, &error_, 0, &self), 0);
  scls_user_id root = user("root");
  for (const auto& [value, expected] : {std::pair("0", &root), std::pair("1", &self)}) {
    // The result is not checked: in the second round the value is already there from the first.
    scls_scr_create(&context_, &error_, "testmode");
    ASSERT_EQ(scls_scr_setval(&context_, &error_, "testmode", value), 0) << error_.other;
    // Asked again after each change, so the owner has to follow the value's present content: root
    // for 0, the caller for 1.
    EXPECT_EQ(scls_idq_get_vorel_user_id(&context_, &error_, 0, &owner), 0);
    EXPECT_EQ(scls_iddb_compare_user_id(&owner, expected), 0) << value;
    EXPECT_EQ(scls_idq_get_vorel_user_id(&context_, nullptr, 0, &owner), 0) << "needs no error record";
  }
}

}  // namespace
}  // namespace qvx
