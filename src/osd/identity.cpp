/*
 * Answers questions about the accounts of this host: the caller's id and name, names for ids and
 * back, the members of a group, and whether a user is in a group or is an administrator. An id is
 * a kind, user or group, with a number. Names given by callers lose this host's prefix in
 * bare_name before they are looked up, and names found for a number are checked by exact_name.
 * Failed lookups travel as std::system_error up to the entry point, where they become an error
 * record and a return value.
 */
#include <unistd.h>

#include <algorithm>
#include <optional>

#include "osd/context.h"
#include "platform/accounts.h"
#include "platform/error.h"
#include "platform/host.h"
#include "platform/text.h"
#include "platform/trust.h"
#include "qvx/scls_identity.h"
#include "qvx/scls_scr.h"

using namespace qvx;

namespace {

// Neither kind is 0, so an id that was merely cleared is refused by the lookups from id to name.
constexpr uint32_t kUser = 1, kGroup = 2;
constexpr const char* kNoContext = "Unintialized Context";

// Callers supply the memory for ids, so the size is part of the interface.
static_assert(sizeof(scls_user_id) == 256);

// The unused part is zeroed, so no leftover bytes reach the caller.
scls_user_id make_id(uint32_t kind, uint32_t number) {
  return {.kind = kind, .number = number, .unused = {}};
}

/// The name of an account without what may stand before it: this host's name, or nothing but the sign.
std::string bare_name(std::string_view name) {
  const size_t sign = name.find('\\');
  if (sign == name.npos) return std::string(name);
  const std::string_view domain = name.substr(0, sign);
  const std::string host = host_name();
  // The last comparison takes the host name up to its first dot; without a dot it takes the whole
  // name.
  const bool is_here = domain.empty() || domain == "." || iequals(domain, host) ||
                       iequals(domain, std::string_view(host).substr(0, host.find('.')));
  return std::string(is_here ? name.substr(sign + 1) : name);
}

/// Says whether the buffer had room; the length is the name's in both cases.
bool put_name(const std::string& name, char* buffer, uint32_t size, uint32_t* length) {
  *length = uint32_t(name.size());
  return put(buffer, size, name);
}

/// Runs an operation's work on accounts. When an account isn't there or accounts cannot be read,
/// the error record tells it under this label and the answer is 1.
template <class Work>
int with_accounts(slosError* error, const Label& label, Work work) {
  try {
    return work();
  } catch (const std::system_error& failure) {
    // The code of the exception goes into the record along with the label, so a missing account
    // and a failed read differ there by their code.
    return fail(error, failure, label);
  } catch (const std::bad_alloc&) {
    return no_memory(error);
  }
}

// The next four throw std::system_error when the account isn't there, as when accounts cannot be read.

template <class Number>
Number existing(std::optional<Number> number) {
  // A missing account becomes an exception here, so callers need to handle only one kind of
  // failure.
  if (!number) throw_system_error("account", ENOENT);
  return *number;
}

// A null name ends as ENOENT too; it must not reach bare_name, whose string_view cannot be made
// from null.
uid_t known_user(const char* name) { return existing(name ? user_id(bare_name(name)) : std::nullopt); }
gid_t known_group(const char* name) { return existing(name ? group_id(bare_name(name)) : std::nullopt); }

/// The name that belongs to a number, if the number belongs to it too: an account that is gone has none.
template <class Number>
std::string exact_name(Number number, std::string (*name_of)(Number),
                       std::optional<Number> (*number_of)(const std::string&)) {
  // The name is looked up again as a check. If the name found for 1005 belongs to no account, or
  // to 1006, the result is ENOENT and not a misleading name.
  std::string name = name_of(number);
  if (existing(number_of(name)) != number) throw_system_error("account", ENOENT);
  return name;
}

// Starts from the groups of the user and not from the members of the group.
bool is_member(uid_t user, gid_t group) {
  const std::vector<gid_t> groups = groups_of(user);
  return std::find(groups.begin(), groups.end(), group) != groups.end();
}

// The owner is root, number 0, unless the setting "testmode" begins with "1"; then it is the user
// running the process. A setting that cannot be read counts as not set.
int owner_id(scls_meta_ctx* context, slosError* error, scls_user_id* id) {
  char value[256];
  uint32_t length = sizeof value;
  // A record of its own, so that a missing setting leaves no trace in the caller's record.
  slosError unset{};
  const int result = scls_scr_getval(context, &unset, "testmode", &length, value);
  // Running out of memory says nothing about the setting, so it is the one failure that is passed
  // on.
  if (result == SCLS_FAILURE && unset.oserr == ENOMEM) return no_memory(error);
  *id = make_id(kUser, result == SCLS_SUCCESS && value[0] == '1' ? ::getuid() : 0);
  return SCLS_SUCCESS;
}

}  // namespace

int scls_idq_get_user_id(scls_meta_ctx* context, slosError* error, uint32_t, scls_user_id* id) {
  if (!usable(context, error, "getuserid1", kNoContext, "badctx")) return SCLS_FAILURE;
  *id = make_id(kUser, ::getuid());
  // The id holds the real user, which stays the same in a set-user-ID program, and needs no
  // account lookup.
  return SCLS_SUCCESS;
}

int scls_idq_get_user_name(scls_meta_ctx* context, slosError* error, uint32_t, char* name, uint32_t size,
                           uint32_t* length) {
  if (!usable(context, error, "getusrname1", kNoContext, "badctx")) return SCLS_FAILURE;
  const Label label{kMisuse, "GetUserName_scls", "getusrname2", "GetUserName_scls failed"};
  return with_accounts(error, label, [&] {
    // A process may run under a number without an account; exact_name then throws and the label
    // above is reported.
    if (put_name(exact_name(::getuid(), user_name, user_id), name, size, length)) return SCLS_SUCCESS;
    *length = 0;
    // The length is back at 0 by now, so the caller does not learn how much room the name needs.
    fail(error, kMisuse, 0, "scls_idq_get_user_name", "getusrname3", "out buffer to small");
    return SCLS_TOO_SHORT;
  });
}

int scls_iddb_get_user_id_by_name(scls_meta_ctx* context, slosError* error, uint32_t, const char* name,
                                  scls_user_id* id) {
  if (!usable(context, error, "usridbynam1", kNoContext, "badctx")) return SCLS_FAILURE;
  // Checked before the id is cleared: a null name leaves the caller's id as it was, while a failed
  // lookup leaves it with kind 0.
  if (!name)
    return fail(error, kMisuse, 0, "PrependDomainName_scls", "usridbynam2", "failed to convert username");
  *id = {};
  const Label label{kAccountLookup, "scls_iddb_get_user_id_by_name", "LookupAccountName",
                    "LookupAccountName failed"};
  return with_accounts(error, label, [&] {
    *id = make_id(kUser, known_user(name));
    return SCLS_SUCCESS;
  });
}

int scls_iddb_get_user_name_by_id(scls_meta_ctx* context, slosError* error, uint32_t, const scls_user_id* id,
                                  char* name, uint32_t size, uint32_t* length) {
  if (!usable(context, error, "usrnambyid1", kNoContext, "badctx")) return SCLS_FAILURE;
  const Label label{kSystemCall, "LookupAccountSid", "usrnambyid2", "LookupAccountSid failed"};
  return with_accounts(error, label, [&] {
    // Thrown inside the work, so a wrong kind is reported under the same label as an unknown
    // account. Without the test, the number of a group would be taken for a user's.
    if (!id || id->kind != kUser) throw_system_error("user", EINVAL);
    if (put_name(exact_name(uid_t(id->number), user_name, user_id), name, size, length)) return SCLS_SUCCESS;
    // Unlike in scls_idq_get_user_name the length keeps the full size of the name, so the caller
    // can try again with a larger buffer.
    fail(error, kMisuse, 0, "buf2short", "usrnambyid3", "user_name buffer to short");
    return SCLS_TOO_SHORT;
  });
}

// A null name gets no message of its own here: known_group turns it into ENOENT, and the id stays
// cleared.
int scls_iddb_get_privgrp_id_by_name(scls_meta_ctx* context, slosError* error, uint32_t, const char* name,
                                     scls_user_id* id) {
  if (!usable(context, error, "grpidbynam1", kNoContext, "badctx")) return SCLS_FAILURE;
  *id = {};
  const Label label{kAccountLookup, "scls_iddb_get_privgrp_id_by_name", "LookupAccountName",
                    "LookupAccountName failed"};
  return with_accounts(error, label, [&] {
    *id = make_id(kGroup, known_group(name));
    return SCLS_SUCCESS;
  });
}

int scls_iddb_get_privgrp_name_by_id(scls_meta_ctx* context, slosError* error, uint32_t,
                                     const scls_user_id* id, char* name, uint32_t size, uint32_t* length) {
  if (!usable(context, error, "grpidbyid1", "Invalid Context", "bacctx")) return SCLS_FAILURE;
  const Label label{kSystemCall, "LookupAccountSid", "grpidbyid2", "LookupAccountSid failed"};
  return with_accounts(error, label, [&] {
    // The counterpart of the test for users: the number of a user must not be looked up among the
    // groups.
    if (!id || id->kind != kGroup) throw_system_error("group", EINVAL);
    if (put_name(exact_name(gid_t(id->number), group_name, group_id), name, size, length))
      return SCLS_SUCCESS;
    fail(error, kSystemCall, 0, "buf2short", "grpidbyid3", "group_name buffer to short");
    return SCLS_TOO_SHORT;
  });
}

int scls_iddb_get_privgrp_holder_count(scls_meta_ctx* context, slosError* error, uint32_t, const char* group,
                                       uint32_t* count) try {
  if (!usable(context, error, "privgrpcnt1", kNoContext, "badctx")) return SCLS_FAILURE;
  // Handled here and not by with_accounts, because the message contains the reason: a group that
  // does not exist gives "failed [2]", ENOENT on Linux. A std::bad_alloc passes this block and
  // reaches the outer handler.
  try {
    *count = uint32_t(group_members(known_group(group)).size());
    return SCLS_SUCCESS;
  } catch (const std::system_error& failure) {
    const int reason = failure.code().value();
    return fail(error, kSystemCall, reason, "NetLocalGroupGetMembers", "privgrpcnt2",
                "NetLocalGroupGetMembers failed [%d]", reason);
  }
} catch (const std::bad_alloc&) {
  return no_memory(error);
}

int scls_iddb_get_privgrp_holder_info(scls_meta_ctx* context, slosError* error, uint32_t, const char* group,
                                      uint32_t index, char* text, uint32_t size, uint32_t* length) {
  if (!usable(context, error, "grphldrnfo1", kNoContext, "badctx")) return SCLS_FAILURE;
  const Label label{kSystemCall, "NetLocalGroupGetMembers", "grphldrnfo2", "NetLocalGroupGetMembers failed"};
  return with_accounts(error, label, [&]() -> int {
    // The members are read anew at each call, so an index may mean somebody else once the group
    // has changed. A null group throws here, before bare_name below would use it.
    const std::vector<std::string> members = group_members(known_group(group));
    // The index starts at 0: with three members 2 is the last good one, and 3 fails.
    if (index >= members.size()) {
      return fail(error, kSystemCall, 0, "NetLocalGroupGetMem", "grphldrnfo4", "NetLocalGroupGetMem failed");
    }
    if (put_name(bare_name(group) + "\\" + members[index], text, size, length)) return SCLS_SUCCESS;
    *length = 0;
    fail(error, kSystemCall, 0, "buf2short", "grphldrnfo3", "group_name buffer is too short");
    return SCLS_TOO_SHORT;
  });
}

int scls_iddb_has_privgrp_by_name(scls_meta_ctx* context, slosError* error, uint32_t, const char* user,
                                  const char* group, uint32_t* answer) {
  if (!usable(context, error, "privgrpnam1", kNoContext, "badctx")) return SCLS_FAILURE;
  *answer = 0;
  if (!user)
    return fail(error, kMisuse, 0, "PrependDomainName_scls", "privgrpnam2", "failed to convert username");
  if (!group)
    return fail(error, kMisuse, 0, "PrependDomainName_scls", "privgrpnam18", "failed to convert groupname");
  const Label label{kSystemCall, "NetLocalGroupGetMembers", "privgrpnam6", "failed to enumerate"};
  return with_accounts(error, label, [&] {
    // The group comes first and must exist. An unknown user is no error but simply not a member,
    // so the answer stays 0 and the call succeeds.
    const gid_t group_number = known_group(group);
    const std::optional<uid_t> user_number = user_id(bare_name(user));
    *answer = user_number && is_member(*user_number, group_number);
    return SCLS_SUCCESS;
  });
}

// Turns both ids into names and leaves the decision to the check by name. The answer is 0 from the
// start, so it also reads as no when one of the ids has the wrong kind or no account.
int scls_iddb_is_a_privgrp_member_by_id(scls_meta_ctx* context, slosError* error, uint32_t flags,
                                        const scls_user_id* user, const scls_user_id* group,
                                        uint32_t* answer) {
  *answer = 0;
  char user_text[1024], group_text[1024];
  uint32_t length;
  if (const int result =
          scls_iddb_get_user_name_by_id(context, error, 0, user, user_text, sizeof user_text, &length)) {
    return result;
  }
  if (const int result = scls_iddb_get_privgrp_name_by_id(context, error, flags, group, group_text,
                                                          sizeof group_text, &length)) {
    return result;
  }
  return scls_iddb_has_privgrp_by_name(context, error, flags, user_text, group_text, answer);
}

int scls_iddb_has_ha_privs(scls_meta_ctx* context, slosError* error, uint32_t, const scls_user_id* user,
                           uint32_t* answer) {
  *answer = error && user->kind == kUser && user->number == 0;  // root needs no context
  // This comes before the context check, so root gets its answer even with a context that is
  // unusable.
  if (*answer) return SCLS_SUCCESS;
  if (!usable(context, error, "usrnambyid1", kNoContext, "badctx")) return SCLS_FAILURE;
  const scls_user_id caller = make_id(kUser, ::getuid());
  // The caller's own id skips the lookup and so may lack a name. Any other id passes through the
  // lookup, which refuses ids that are not users, so the check below works on a user's number in
  // both cases.
  if (scls_iddb_compare_user_id(user, &caller) != 0) {  // anybody else must be an account that has a name
    char name[1024];
    uint32_t length;
    const int result = scls_iddb_get_user_name_by_id(context, error, 0, user, name, sizeof name, &length);
    if (result != SCLS_SUCCESS) return result;
  }
  const Label label{kSystemCall, "CheckTokenMembership", "hashapriv4",
                    "CheckTokenMembership for Admin Group failed"};
  return with_accounts(error, label, [&] {
    *answer = is_administrator(user->number);
    return SCLS_SUCCESS;
  });
}

// The three numbers are ignored; the answer is the one that scls_idq_get_vorel_user_id gives.
int scls_idq_get_quarvex_user_id(scls_meta_ctx* context, slosError* error, uint32_t, uint32_t, uint32_t,
                                 scls_user_id* id) {
  return owner_id(context, error, id);
}

int scls_idq_get_vorel_user_id(scls_meta_ctx* context, slosError* error, uint32_t, scls_user_id* id) {
  return owner_id(context, error, id);
}

// Tells equal, 0, from different, 1, and gives no order to sort by. A null pointer differs from
// everything, even from another null.
int scls_iddb_compare_user_id(const scls_user_id* a, const scls_user_id* b) {
  return a && b && a->kind == b->kind && a->number == b->number ? 0 : 1;
}

// The kind is compared too, so a user and a group with the same number are different.
int scls_iddb_compare_privgrp_id(const scls_user_id* a, const scls_user_id* b) {
  return scls_iddb_compare_user_id(a, b);
}
