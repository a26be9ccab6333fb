#include <gtest/gtest.h>
#include <signal.h>
#include <unistd.h>

#include "qvx/scls_attribute.h"
#include "qvx/scls_auth.h"
#include "qvx/scls_identity.h"
#include "qvx/scls_pid.h"
#include "qvx/scls_process.h"
#include "qvx/scls_scr.h"
#include "support/short_of_memory.h"

namespace qvx {
namespace {

struct Context : scls_meta_ctx {
  Context() { scls_meta_ctx_init(this, &error, 0); }
  slosError error{};
};

TEST(NoMemory, Accounts) {
  run_short_of_memory([] {
    Context context;
    scls_user_id user, group;
    char text[200];
    uint32_t length, answer = 9;
    if (!worked(scls_iddb_get_user_id_by_name(&context, &context.error, 0, "root", &user), SCLS_FAILURE))
      return;
    if (worked(scls_iddb_get_user_name_by_id(&context, &context.error, 0, &user, text, 200, &length),
               SCLS_FAILURE)) {
      EXPECT_STREQ(text, "root");
    }
    worked(scls_idq_get_user_name(&context, &context.error, 0, text, sizeof text, &length), SCLS_FAILURE);
    worked(scls_iddb_get_privgrp_id_by_name(&context, &context.error, 0, "root", &group), SCLS_FAILURE);
    worked(scls_iddb_get_privgrp_holder_count(&context, &context.error, 0, "root", &length), SCLS_FAILURE);
    if (worked(scls_iddb_has_privgrp_by_name(&context, &context.error, 0, "root", "root", &answer),
               SCLS_FAILURE)) {
      EXPECT_EQ(answer, 1u);
    }
    if (worked(scls_iddb_has_ha_privs(&context, &context.error, 0, &user, &answer), SCLS_FAILURE)) {
      EXPECT_EQ(answer, 1u);
    }
    worked(scls_idq_get_quarvex_user_id(&context, &context.error, 0, 0, 0, &user), SCLS_FAILURE);
  });
}

TEST(NoMemory, ProcessIds) {
  sscoreserverflag = 1;
  run_short_of_memory([] {
    Context context;
    scls_pid pid{};
    char text[64];
    uint32_t length;
    if (worked(scls_pid_get_self(&context, &context.error, 0, &pid), SCLS_FAILURE)) {
      worked(scls_process_exists_from_pid(&context, &context.error, 0, &pid), SCLS_FAILURE);
    }
    worked(scls_pid_to_string(&context, &context.error, 0, &pid, text, &length), SCLS_FAILURE);
  });
}

TEST(NoMemory, ProcessThatNobodyCanAskFor) {
  run_short_of_memory([] {
    ::signal(SIGCHLD, SIG_IGN);  // the kernel forgets each child at its end
    Context context;
    scls_process process;
    uint32_t exit_code;
    {
      const EnoughMemory for_the_start;
      ASSERT_EQ(scls_process_spawn(&context, &context.error, 0, nullptr, nullptr, "/bin/true", 0, nullptr,
                                   nullptr, nullptr, &process),
                SCLS_SUCCESS);
    }
    EXPECT_EQ(scls_process_join(&context, &context.error, 0, &process, &exit_code), SCLS_FAILURE);
  });
}

TEST(NoMemory, NamedValues) {
  if (::geteuid() != 0) GTEST_SKIP() << "only administrators can create named values";
  run_short_of_memory([] {
    Context context;
    char value[300];
    uint32_t length = sizeof value;
    if (worked(scls_scr_create(&context, &context.error, "testmode"), SCLS_FAILURE)) {
      if (worked(scls_scr_setval(&context, &context.error, "testmode", "a value that is rather long"),
                 SCLS_FAILURE) &&
          worked(scls_scr_getval(&context, &context.error, "testmode", &length, value), SCLS_FAILURE)) {
        EXPECT_STREQ(value, "a value that is rather long");
      }
      if (worked(scls_scr_destroy(&context, &context.error, "testmode"), SCLS_FAILURE)) return;
    }
    const EnoughMemory for_the_next_run;
    scls_scr_destroy(&context, &context.error, "testmode");
  });
}

TEST(NoMemory, LocalAuthentication) {
  run_short_of_memory([] {
    Context context;
    scls_auth verifier{}, prover{};
    char challenge[512], user[80];
    uint32_t answer = 0;
    if (worked(scls_auth_response_prepare(&context, &context.error, 0, &verifier, "a/name", challenge),
               SCLS_FAILURE)) {
      if (worked(scls_auth_response_set(&context, &context.error, 0, &prover, challenge, 77), SCLS_FAILURE) &&
          worked(scls_auth_response_check(&context, &context.error, 0, &verifier, user, &answer),
                 SCLS_FAILURE)) {
        EXPECT_EQ(answer, 77u);
      }
      scls_auth_cleanup(&context, &context.error, 0, &prover);
    }
    scls_auth_cleanup(&context, &context.error, 0, &verifier);
  });
}

}  // namespace
}  // namespace qvx
