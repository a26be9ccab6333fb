// When no descriptor is left, accounts cannot be read.

#include <gtest/gtest.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cstdlib>
#include <functional>

#include "msg/daemon_ports.h"
#include "qvx/clsdm.h"
#include "qvx/clso.h"
#include "qvx/clsu_level.h"
#include "qvx/registry.h"
#include "qvx/scls_identity.h"
#include "support/child.h"
#include "support/refuse_call.h"

namespace qvx {
namespace {

/// From now on this thread and those that it starts can open no file, as when no descriptor is left. Sockets
/// they get.
bool refuse_files() { return refuse_call(SYS_openat, EMFILE); }

TEST(NoAccounts, EveryFunctionThatNeedsThemAnswersAnError) {
  scls_meta_ctx context;
  slosError error{};
  scls_meta_ctx_init(&context, &error, 0);
  const scls_user_id root{.kind = 1, .number = 0, .unused = {}}, group{.kind = 2, .number = 0, .unused = {}};
  scls_user_id found;
  qvx_registry* registry = nullptr;
  char text[600];
  uint32_t length, answer;

  const struct {
    const char* name;
    std::function<int64_t()> call;
  } calls[] = {
      {"own name", [&] { return scls_idq_get_user_name(&context, &error, 0, text, 600, &length); }},
      {"user's number", [&] { return scls_iddb_get_user_id_by_name(&context, &error, 0, "root", &found); }},
      {"user's name",
       [&] { return scls_iddb_get_user_name_by_id(&context, &error, 0, &root, text, 600, &length); }},
      {"group's number",
       [&] { return scls_iddb_get_privgrp_id_by_name(&context, &error, 0, "root", &found); }},
      {"group's name",
       [&] { return scls_iddb_get_privgrp_name_by_id(&context, &error, 0, &group, text, 600, &length); }},
      {"members", [&] { return scls_iddb_get_privgrp_holder_count(&context, &error, 0, "root", &answer); }},
      {"a member",
       [&] { return scls_iddb_get_privgrp_holder_info(&context, &error, 0, "root", 0, text, 600, &length); }},
      {"membership by name",
       [&] { return scls_iddb_has_privgrp_by_name(&context, &error, 0, "root", "root", &answer); }},
      {"membership by number",
       [&] { return scls_iddb_is_a_privgrp_member_by_id(&context, &error, 0, &root, &group, &answer); }},
      {"the stack's owner",
       [&] {
         length = sizeof text;
         return clso_get_vorel_user(registry, text, &length, nullptr, nullptr);
       }},
      {"a client for commands",
       [&] {
         int32_t reason = 0;
         clsdmc_term(clsdmc_init(nullptr, nullptr, CLSDM_TEST, 0, &reason));
         return reason;
       }},
  };
  // In a process of its own: the C library may know root without files once it has looked for somebody.
  Child usually([&] {
    qvx_registry_open(0x30000, &registry, nullptr, 0);
    qvx_registry_write(registry, "DATABASE.DATABASES", QVX_REGISTRY_NONE, nullptr, 0);
    for (const auto& [name, call] : calls) EXPECT_EQ(call(), 0) << name;
    return int(HasFailure());
  });
  ASSERT_EQ(usually.wait(), 0);
  ASSERT_EQ(qvx_registry_open(0x30000, &registry, nullptr, 0), 0u);
  if (!refuse_files()) GTEST_SKIP() << "this machine has no system call filters";
  for (const auto& [name, call] : calls) EXPECT_NE(call(), 0) << name;
  EXPECT_EQ(clsu_set_daemon_levels(nullptr, CLSDM_TEST, 1, "default=1"), 1);
}

TEST(NoAccounts, ARequestDoesNotEndTheDaemon) {
  choose_daemon_ports();
  int ready[2], over[2];
  ASSERT_TRUE(::pipe(ready) == 0 && ::pipe(over) == 0);
  Child daemon([&] {
    ::close(over[1]);
    int32_t error = 0;
    if (!refuse_files()) return 1;
    clsdmctx* const server = clsdms_init(nullptr, nullptr, nullptr, CLSDM_TEST, 0, nullptr, nullptr, &error);
    char end;
    const bool waited = server && ::write(ready[1], "", 1) == 1 && ::read(over[0], &end, 1) == 0;
    clsdms_term(server);
    return waited ? 0 : 2;
  });
  char start;
  ASSERT_EQ(::read(ready[0], &start, 1), 1);

  int32_t error = 0;
  clsdmctx* const client = clsdmc_init(nullptr, nullptr, CLSDM_TEST, 0, &error);
  for (int i = 0; i < 2; ++i) {
    char text[500];
    uint32_t length = sizeof text;
    clsdmlist* const list =
        clsdmc_msgfab(client, "default", 7, "1", 1, CLSDM_COMMAND_SET_LOG, &error, text, &length);
    void* const answer = clsdmc_send(client, list, 20'000, &error, text, &length);
    EXPECT_EQ(answer, nullptr);
    std::free(answer);
  }
  clsdmc_term(client);
  ::close(over[1]);
  EXPECT_EQ(daemon.wait(), 0);
}

}  // namespace
}  // namespace qvx
