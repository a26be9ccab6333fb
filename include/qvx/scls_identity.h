#ifndef QVX_SCLS_IDENTITY_H
#define QVX_SCLS_IDENTITY_H

#include "qvx/scls.h"

// Accounts and groups. A name is that of the account alone; "host\name", ".\name" and "\name" are understood
// too. Lengths that come out are those of the text; with SCLS_TOO_SHORT it is what the text needs besides its
// terminating zero.

/// The id of a user or of a privileged group.
typedef struct scls_user_id {
  uint32_t kind;
  uint32_t number;
  uint8_t unused[248];
} scls_user_id;

/// The account that runs the calling process.
QVX_API int scls_idq_get_user_id(scls_meta_ctx* context, slosError* error, uint32_t reserved,
                                 scls_user_id* id);

/// Its name; with SCLS_TOO_SHORT the length is 0.
QVX_API int scls_idq_get_user_name(scls_meta_ctx* context, slosError* error, uint32_t reserved, char* name,
                                   uint32_t size, uint32_t* length);

QVX_API int scls_iddb_get_user_id_by_name(scls_meta_ctx* context, slosError* error, uint32_t reserved,
                                          const char* name, scls_user_id* id);
QVX_API int scls_iddb_get_user_name_by_id(scls_meta_ctx* context, slosError* error, uint32_t reserved,
                                          const scls_user_id* id, char* name, uint32_t size,
                                          uint32_t* length);
QVX_API int scls_iddb_get_privgrp_id_by_name(scls_meta_ctx* context, slosError* error, uint32_t reserved,
                                             const char* name, scls_user_id* id);
QVX_API int scls_iddb_get_privgrp_name_by_id(scls_meta_ctx* context, slosError* error, uint32_t flags,
                                             const scls_user_id* id, char* name, uint32_t size,
                                             uint32_t* length);

/// The members of a group, counted from 0; each as "group\user".
QVX_API int scls_iddb_get_privgrp_holder_count(scls_meta_ctx* context, slosError* error, uint32_t reserved,
                                               const char* group, uint32_t* count);
QVX_API int scls_iddb_get_privgrp_holder_info(scls_meta_ctx* context, slosError* error, uint32_t reserved,
                                              const char* group, uint32_t index, char* text, uint32_t size,
                                              uint32_t* length);

/// `answer` is 1 when the user is a member, also by a supplementary group, else 0.
QVX_API int scls_iddb_has_privgrp_by_name(scls_meta_ctx* context, slosError* error, uint32_t flags,
                                          const char* user, const char* group, uint32_t* answer);
QVX_API int scls_iddb_is_a_privgrp_member_by_id(scls_meta_ctx* context, slosError* error, uint32_t flags,
                                                const scls_user_id* user, const scls_user_id* group,
                                                uint32_t* answer);

/// Whether a user may administer the high-availability stack: root, and the members of the administrators
/// group. That is group 0 unless the text "administrators" below "SOFTWARE\QUARVEX" in the machine's registry
/// names another; one that does not exist has no members.
QVX_API int scls_iddb_has_ha_privs(scls_meta_ctx* context, slosError* error, uint32_t reserved,
                                   const scls_user_id* user, uint32_t* answer);

/// The accounts that own the stack: root, or the caller's own when the named value "testmode" is 1.
QVX_API int scls_idq_get_quarvex_user_id(scls_meta_ctx* context, slosError* error, uint32_t reserved,
                                         uint32_t unused1, uint32_t unused2, scls_user_id* id);
QVX_API int scls_idq_get_vorel_user_id(scls_meta_ctx* context, slosError* error, uint32_t reserved,
                                       scls_user_id* id);

/// 0 when both are there and equal, else 1.
QVX_API int scls_iddb_compare_user_id(const scls_user_id* a, const scls_user_id* b);
QVX_API int scls_iddb_compare_privgrp_id(const scls_user_id* a, const scls_user_id* b);

#endif
