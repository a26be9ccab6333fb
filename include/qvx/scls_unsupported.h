#ifndef QVX_SCLS_UNSUPPORTED_H
#define QVX_SCLS_UNSUPPORTED_H

#include "qvx/scls.h"

// Operations of other platforms, here so that callers link everywhere. Whatever follows the error record is
// not looked at.

/// Always answer SCLS_NOT_SUPPORTED, also without an error record.
QVX_API int scls_chown(scls_meta_ctx* context, slosError* error, ...);
QVX_API int scls_tap_VC(scls_meta_ctx* context, slosError* error, ...);

/// Always answer 0 and do nothing.
QVX_API int scls_chmod(scls_meta_ctx* context, slosError* error, ...);
QVX_API int scls_mem_lockdown(scls_meta_ctx* context, slosError* error, ...);
QVX_API int scls_is_vekra(scls_meta_ctx* context, slosError* error, ...);
QVX_API int scls_closefrom(scls_meta_ctx* context, slosError* error, ...);
QVX_API int scls_set_spawn_stack_limit(scls_meta_ctx* context, slosError* error, ...);
QVX_API int scls_iddb_cache_invalidate(scls_meta_ctx* context, slosError* error, ...);
QVX_API int scls_clua_support(scls_meta_ctx* context, slosError* error, ...);

/// Answer SCLS_NOT_SUPPORTED.
QVX_API int scls_set_resource_limit(scls_meta_ctx* context, slosError* error, ...);
QVX_API int scls_get_resource_limit(scls_meta_ctx* context, slosError* error, ...);
QVX_API int scls_set_process_dumpable(scls_meta_ctx* context, slosError* error);
QVX_API int scls_set_user_id(scls_meta_ctx* context, slosError* error, ...);
QVX_API int scls_set_group_id(scls_meta_ctx* context, slosError* error, ...);

/// Fail.
QVX_API int scls_clua_create(scls_meta_ctx* context, slosError* error, ...);
QVX_API int scls_clua_join(scls_meta_ctx* context, slosError* error, ...);
QVX_API int scls_clua_leave(scls_meta_ctx* context, slosError* error, ...);
QVX_API int scls_clua_delete(scls_meta_ctx* context, slosError* error, ...);

/// Answer SCLS_NO_SUCH_INFO.
QVX_API int scls_idq_get_primary_grp_id(scls_meta_ctx* context, slosError* error, ...);
QVX_API int scls_idq_get_primary_privgrp_name(scls_meta_ctx* context, slosError* error, ...);

#endif
