#include "resapi/request_forms.h"

#include "qvx/clsvorel_request.h"

namespace qvx::resapi {
namespace {

using enum Source;

constexpr Field kAsync = {flag, "ASYNC", CLSVOREL_ASYNC};
constexpr Field kForce = {flag, "FORCE", CLSVOREL_FORCE};
constexpr Field kEvent = {flag, "EVENT", CLSVOREL_EVENT};
constexpr Field kQueue = {flag, "QUEUE", CLSVOREL_QUEUE};
constexpr Field kPrepare = {flag, "T_HA_PREPARE", CLSVOREL_HA_PREPARE};
constexpr Field kFinish = {flag, "T_HA_FINISH", CLSVOREL_HA_FINISH};
constexpr Field kNoWait = {flag, "NO_WAIT", CLSVOREL_NO_WAIT};
constexpr Field kGroup = {group, "CLIENT_PRIMARY_GROUP"};

constexpr Field kRegisterFields[] = {
    {names, "RESOURCE"},
    {attributes, "ATTR_LIST"},
    kGroup,
    {flag, "UPDATE", CLSVOREL_UPDATE},
    {flag, "API_REGUPDATE", CLSVOREL_UPDATE},
    {flag, "PURGE", CLSVOREL_PURGE},
    kQueue,
    kAsync,
    kForce,
    {flag, "UPGRADE", CLSVOREL_UPGRADE},
    {flag, "EVAL_ONLY", CLSVOREL_EVALUATE_ONLY},
    kNoWait,
};
constexpr Field kUnregisterFields[] = {{names_only, "RESOURCE"}, kGroup, kQueue, kAsync, kForce, kNoWait};

constexpr Field kStartFields[] = {
    {names_or_filter_or_all, "RESOURCE"},
    kGroup,
    kForce,
    kAsync,
    kQueue,
    kEvent,
    kPrepare,
    kFinish,
    kNoWait,
    {target, "HOST"},
};
constexpr Field kStopFields[] = {
    {names_or_filter_or_all, "RESOURCE"},
    kGroup,
    kForce,
    kQueue,
    kAsync,
    kEvent,
    kPrepare,
    kFinish,
    {flag, "KEEP_D_TARGETS", CLSVOREL_KEEP_TARGETS},
    kNoWait,
};
constexpr Field kStartNamedFields[] = {{names, "RESOURCE"}, {host, "HOST"}, kGroup, kForce, kAsync, kEvent};
constexpr Field kStopNamedFields[] = {{names, "RESOURCE"}, kGroup, kForce, kAsync, kEvent};
constexpr Field kAllFields[] = {{flag, "ALL", CLSVOREL_ALL}, kGroup, kAsync};
constexpr Field kFenceFields[] = {kGroup, kForce, kAsync};

constexpr Field kRelocateFields[] = {
    {names_or_filter, "RESOURCE"}, kGroup, kForce, kAsync, kQueue, kNoWait, {target, "HOST"},
};
constexpr Field kRelocateServerFields[] = {
    {names_or_filter, "HOST"}, kGroup, kForce, kAsync, kQueue, kNoWait, {target, "POOL"},
};

constexpr Field kCheckSimplyFields[] = {{names, "RESOURCE"}, {delay, "DELAY_SECS"}};
constexpr Field kCheckFields[] = {
    {names_or_filter, "RESOURCE"},
    {delay, "DELAY_SECS"},
    {target, "HOST"},
    kNoWait,
};
constexpr Field kFailFields[] = {{names, "RESOURCE"}};
constexpr Field kPermissionFields[] = {
    {names, "RESOURCE"},
    {group_if_known, "CLIENT_PRIMARY_GROUP"},
    {target, "USER"},
    {user_group, "GROUP"},
};
constexpr Field kRemoteCommandFields[] = {
    {names, "NODE_LIST"}, {time_limit, "TIMEOUT"}, {payload, "CMD_PAYLOAD"}};

constexpr Complaints kRelocateComplaints = {
    .no_names = "clsvorel_relocate no res specified",
    .bad_names = "clsvorel_relocate no resname specified",
    .no_group = "clsvorel_relocate couldnt get primary grp",
    .no_list = "clsvorel_relocate null params",
    .no_results = "clsvorel_relocate null params",
    .not_fresh = "clsvorel_relocate isempty failed",
};

}  // namespace

const Form kRegister = {
    .command = "UI_REGISTER",
    .fields = kRegisterFields,
    .complaints = {.bad_names = "clsvorel_register_internal stat failure",
                   .no_group = "clsvorel_register_internal authorization failure",
                   .not_fresh = "clsvorel_register clsvorel_reslist_isempty failed",
                   .not_built = "clsvorel_register clsvorel_register_internal failed"},
    .without_usable_names = CLSVOREL_FAILED,
    .needs_results = false,
};

const Form kUnregister = {
    .command = "UI_UNREGISTER",
    .fields = kUnregisterFields,
    .complaints = {.no_names = "clsvorel_unregister no res specified",
                   .bad_names = "clsvorel_unregister no resname available",
                   .no_group = "clsvorel_unregister could not get primary group",
                   .not_fresh = "clsvorel_unregister isempty failed"},
    .needs_results = false,
};

const Form kStart = {
    .command = "UI_START",
    .fields = kStartFields,
    .complaints = {.no_names = "clsvorel_start_resource_internal invalid resname",
                   .bad_names = "clsvorel_start_resource_internal no resource names",
                   .no_group = "clsvorel_start_resource_internal couldnt get primary group",
                   .no_list = "clsvorel_start_resource2 Invalid params",
                   .no_results = "clsvorel_start_resource2 Invalid params",
                   .not_fresh = "clsvorel_start_resource2 isempty failed",
                   .not_built = "clsvorel_start_resource2 internal start failed"},
    .without_names = CLSVOREL_FAILED,
    .tells_single_code = false,
};

const Form kStop = {
    .command = "UI_STOP",
    .fields = kStopFields,
    .complaints = {.no_names = "clsvorel_stop_resource_internal no res specified",
                   .bad_names = "clsvorel_stop_resource_internal no resname available",
                   .no_group = "clsvorel_stop_resource_internal couldnt get primary grp",
                   .no_list = "clsvorel_stop_resource2 invalid params",
                   .no_results = "clsvorel_stop_resource2 invalid params",
                   .not_fresh = "clsvorel_stop_resource2 clsvorel_reslist_isempty failed",
                   .not_built = "clsvorel_stop_resource2 stop_internal failed"},
    .without_names = CLSVOREL_FAILED,
    .tells_single_code = false,
};

const Form kStartNamed = {
    .command = "UI_START",
    .fields = kStartNamedFields,
    .complaints = {.no_names = "clsvorel_start_resource no res specified",
                   .bad_names = "clsvorel_start_resource no resname available"},
};

const Form kStopNamed = {
    .command = "UI_STOP",
    .fields = kStopNamedFields,
    .complaints = {.no_names = "clsvorel_stop_resource no res specified",
                   .bad_names = "clsvorel_stop_resource no resname available"},
};

const Form kStartAll = {
    .command = "UI_START",
    .fields = kAllFields,
    .complaints = {.no_group = "clsvorel_start_all getPrimaryGroup failed"},
};

const Form kStopAll = {
    .command = "UI_STOP",
    .fields = kAllFields,
    .complaints = {.no_group = "clsvorel_stop_all couldnt get primary grp"},
};

const Form kStartUpgrade = {.command = "UI_START_UPGRADE", .fields = {}};

const Form kFence = {.command = "FENCESERVER", .fields = kFenceFields};

const Form kRelocate = {
    .command = "UI_RELOCATE",
    .fields = kRelocateFields,
    .complaints = kRelocateComplaints,
    .without_names = CLSVOREL_FAILED,
};

const Form kRelocateServer = {
    .command = "UI_RELOCATE_SERVER",
    .fields = kRelocateServerFields,
    .complaints = kRelocateComplaints,
    .without_names = CLSVOREL_FAILED,
};

const Form kCheckSimply = {
    .command = "UI_CHECK",
    .fields = kCheckSimplyFields,
    .complaints = {.no_names = "clsvorel_check_resource no res specified",
                   .bad_names = "clsvorel_check_resource no resname specified",
                   .no_list = "clsvorel_check_resource in_splist is null",
                   .no_results = "clsvorel_check_resource op_status is null"},
    .needs_fresh_results = false,
    .needs_all_names = true,
};

const Form kCheck = {
    .command = "UI_CHECK",
    .fields = kCheckFields,
    .complaints = {.no_names = "clsvorel_check_resource2 no res specified",
                   .bad_names = "clsvorel_check_resource2 no resname available",
                   .no_list = "clsvorel_check_resource2 inlist is null",
                   .no_results = "clsvorel_check_resource2 oplist is null",
                   .not_fresh = "clsvorel_check_resource2 isempty failed"},
    .needs_all_names = true,
};

const Form kFail = {
    .command = "UI_FAIL",
    .fields = kFailFields,
    .complaints = {.no_names = "clsvorel_fail_resource no res specified",
                   .bad_names = "clsvorel_fail_resource no resname available",
                   .no_list = "clsvorel_fail_resource in_splist is null",
                   .no_results = "clsvorel_fail_resource op_status is null",
                   .not_fresh = "clsvorel_fail_resource reslist_isempty failed"},
    .needs_all_names = true,
};

const Form kPermissions = {
    .command = "UI_GETPERM",
    .fields = kPermissionFields,
    .complaints = {.no_names = "clsvorel_getperm inlist no res specified",
                   .bad_names = "clsvorel_getperm reslist is null",
                   .no_list = "clsvorel_getperm inlist is null",
                   .no_results = "clsvorel_getperm op_status is null"},
    .needs_fresh_results = false,
    .needs_all_names = true,
    .reply = ReplyKind::permissions,
};

const Form kRemoteCommand = {
    .command = "UI_RUVOD_CMD",
    .fields = kRemoteCommandFields,
    .complaints = {.no_names = "clsvorel_remote_exec no node specified",
                   .bad_names = "clsvorel_remote_exec no node specified"},
    .without_some_names = CLSVOREL_FAILED,  // 227 says that the payload wasn't taken
    .tells_single_code = false,
    .reply = ReplyKind::nodes,
};

}  // namespace qvx::resapi
