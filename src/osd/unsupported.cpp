#include "osd/context.h"
#include "qvx/scls_unsupported.h"

using namespace qvx;

int scls_chown(scls_meta_ctx*, slosError*, ...) { return SCLS_NOT_SUPPORTED; }
int scls_tap_VC(scls_meta_ctx*, slosError*, ...) { return SCLS_NOT_SUPPORTED; }

int scls_chmod(scls_meta_ctx*, slosError*, ...) { return SCLS_SUCCESS; }
int scls_mem_lockdown(scls_meta_ctx*, slosError*, ...) { return SCLS_SUCCESS; }
int scls_is_vekra(scls_meta_ctx*, slosError*, ...) { return SCLS_SUCCESS; }
int scls_closefrom(scls_meta_ctx*, slosError*, ...) { return SCLS_SUCCESS; }
int scls_set_spawn_stack_limit(scls_meta_ctx*, slosError*, ...) { return SCLS_SUCCESS; }
int scls_iddb_cache_invalidate(scls_meta_ctx*, slosError*, ...) { return SCLS_SUCCESS; }
int scls_clua_support(scls_meta_ctx*, slosError*, ...) { return SCLS_SUCCESS; }

int scls_set_resource_limit(scls_meta_ctx*, slosError* error, ...) {
  return error ? SCLS_NOT_SUPPORTED : SCLS_FAILURE;
}
int scls_get_resource_limit(scls_meta_ctx*, slosError* error, ...) {
  return error ? SCLS_NOT_SUPPORTED : SCLS_FAILURE;
}

int scls_set_process_dumpable(scls_meta_ctx* context, slosError* error) {
  if (!error) return SCLS_FAILURE;
  if (context) return SCLS_NOT_SUPPORTED;
  return fail(error, kAccountLookup, 0, "scls_set_process_dumpable", "param_validate", "invalid parameters");
}

namespace {

int refuse_identity(const scls_meta_ctx* context, slosError* error, const char* no_context,
                    const char* location) {
  if (!usable(context, error, no_context, "invalid parameter")) return SCLS_FAILURE;
  fail(error, kMisuse, 0, "unimplemented", location, "Not supported on Windows");
  return SCLS_NOT_SUPPORTED;
}

int refuse_cluster_alias(const scls_meta_ctx* context, slosError* error, const char* no_context,
                         const char* location) {
  if (!usable(context, error, no_context, "Invalid parameter")) return SCLS_FAILURE;
  return fail(error, kMisuse, 0, "unimplemented", location, "function is unimplemented");
}

}  // namespace

int scls_set_user_id(scls_meta_ctx* context, slosError* error, ...) {
  return refuse_identity(context, error, "setusrid1", "setusrid2");
}
int scls_set_group_id(scls_meta_ctx* context, slosError* error, ...) {
  return refuse_identity(context, error, "setgrpid1", "setgrpid2");
}

int scls_clua_create(scls_meta_ctx* context, slosError* error, ...) {
  return refuse_cluster_alias(context, error, "cluacreate1", "cluacreate2");
}
int scls_clua_join(scls_meta_ctx* context, slosError* error, ...) {
  return refuse_cluster_alias(context, error, "cluajoin1", "cluajoin2");
}
int scls_clua_leave(scls_meta_ctx* context, slosError* error, ...) {
  return refuse_cluster_alias(context, error, "clualeave1", "clualeave2");
}
int scls_clua_delete(scls_meta_ctx* context, slosError* error, ...) {
  return refuse_cluster_alias(context, error, "cluadelete1", "cluadelete2");
}

int scls_idq_get_primary_grp_id(scls_meta_ctx* context, slosError* error, ...) {
  return usable(context, error, "getprimgrpid1", "invalid parameter", "badctx") ? SCLS_NO_SUCH_INFO
                                                                                : SCLS_FAILURE;
}
int scls_idq_get_primary_privgrp_name(scls_meta_ctx* context, slosError* error, ...) {
  return usable(context, error, "getprimgrpnam1", "invalid parameter", "badctx") ? SCLS_NO_SUCH_INFO
                                                                                 : SCLS_FAILURE;
}
