// When no descriptor is left, the names of accounts cannot be read.

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cstdlib>
#include <functional>

#include "msg/command_port.h"
#include "platform/unique_fd.h"
#include "qvx/clso.h"
#include "qvx/clsu_level.h"
#include "qvx/registry.h"
#include "qvx/scls_auth.h"
#include "qvx/scls_identity.h"
#include "support/child.h"
#include "support/refuse_call.h"

namespace qvx {
namespace {

/// As long as it exists, this process can open nothing.
class NoDescriptors {
 public:
  NoDescriptors() {
    ::getrlimit(RLIMIT_NOFILE, &usual_);
    const UniqueFd next(::open("/", O_PATH | O_CLOEXEC));
    const rlimit none{rlim_t(next.get()), usual_.rlim_max};
    ::setrlimit(RLIMIT_NOFILE, &none);
  }
  NoDescriptors(const NoDescriptors&) = delete;
  ~NoDescriptors() { ::setrlimit(RLIMIT_NOFILE, &usual_); }

 private:
  rlimit usual_;
};

TEST(NoAccounts, EveryFunctionThatNeedsThemAnswersAnError) {
  scls_meta_ctx context;
  slosError error{};
  scls_meta_ctx_init(&context, &error, 0);
  scls_user_id root{}, group{}, found;
  ASSERT_EQ(scls_iddb_get_user_id_by_name(&context, &error, 0, "root", &root), 0);
  ASSERT_EQ(scls_iddb_get_privgrp_id_by_name(&context, &error, 0, "root", &group), 0);
  qvx_registry* registry = nullptr;
  ASSERT_EQ(qvx_registry_open(0x30000, &registry, nullptr, 0), 0u);
  ASSERT_EQ(qvx_registry_write(registry, "DATABASE.DATABASES", QVX_REGISTRY_NONE, nullptr, 0), 0u);
  char text[600];
  uint32_t length, answer;
  scls_auth handle;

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
      {"a challenge",
       [&] {
         const int result = scls_auth_response_prepare(&context, &error, 0, &handle, "a/name", text);
         if (result == 0) scls_auth_cleanup(&context, &error, 0, &handle);
         return result;
       }},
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
  for (const auto& [name, call] : calls) {
    {
      const NoDescriptors while_it_is_called;
      EXPECT_NE(call(), 0) << name;
    }
    EXPECT_EQ(call(), 0) << name;
  }
  const NoDescriptors while_it_is_called;
  EXPECT_EQ(clsu_set_daemon_levels(nullptr, CLSDM_TEST, 1, "default=1"), 1);
}

TEST(NoAccounts, ARequestDoesNotEndTheDaemon) {
  choose_command_port();
  int ready[2], over[2];
  ASSERT_TRUE(::pipe(ready) == 0 && ::pipe(over) == 0);
  Child daemon([&] {
    ::close(over[1]);
    int32_t error = 0;
    if (!refuse_call(SYS_openat, EMFILE)) return 1;  // sockets are there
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
