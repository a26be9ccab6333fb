#include <fcntl.h>
#include <unistd.h>

#include <tuple>

#include "osd/child_environment.h"
#include "osd/context.h"
#include "osd/spawned.h"
#include "platform/accounts.h"
#include "platform/environment.h"
#include "platform/error.h"
#include "platform/memory_file.h"
#include "platform/program.h"
#include "qvx/scls_process.h"

using namespace qvx;

namespace {

/// An argument without the quotes that callers put around it for other systems' command lines; one that holds
/// nothing else is empty.
std::string_view without_quotes(std::string_view argument) {
  if (argument.find_first_not_of('"') == argument.npos) return {};
  const bool is_quoted = argument.size() > 1 && argument.front() == '"' && argument.back() == '"';
  return is_quoted ? argument.substr(1, argument.size() - 2) : argument;
}

std::string_view input_bytes(uint32_t flags, const void* input) {
  if (!(flags & SCLS_SPAWN_INPUT_BUFFER)) return static_cast<const char*>(input);
  const auto* const counted = static_cast<const scls_process_input*>(input);
  return {static_cast<const char*>(counted->data), counted->length};
}

/// Both ends of the pipe for a process's output; reading it never waits. It belongs to the process's account,
/// if possible, which can then open it as /dev/stderr.
std::pair<UniqueFd, UniqueFd> output_pipe(std::optional<uid_t> account) {
  int ends[2];
  if (::pipe2(ends, O_CLOEXEC) != 0) throw_system_error("pipe");
  std::pair<UniqueFd, UniqueFd> pipe{UniqueFd(ends[0]), UniqueFd(ends[1])};
  if (::fcntl(ends[0], F_SETFL, O_NONBLOCK) != 0) throw_system_error("pipe");
  // Who may start programs of others need not have the right to give files away. They can write all the same.
  if (account) std::ignore = ::fchown(ends[1], *account, gid_t(-1));
  return pipe;
}

/// Whether the caller may start processes as `user`; else the error record tells why not.
bool may_become(scls_meta_ctx* context, slosError* error, const scls_user_id* user, const char* password) {
  char name[1024];
  uint32_t length;
  if (scls_iddb_get_user_name_by_id(context, error, 0, user, name, sizeof name, &length) != SCLS_SUCCESS) {
    return false;
  }
  int reason = EACCES;
  try {
    if (!password || is_password_of(name, password)) return true;
  } catch (const std::system_error& failure) {
    reason = failure.code().value();
  }
  fail(error, kSystemCall, reason, "LoginUser", "procspawn12", "LoginUser failed");
  return false;
}

/// Answers 0 when the arguments go together, else what `fail` does.
int check_arguments(slosError* error, uint32_t flags, const char* program, const void* input,
                    const scls_process* process) {
  const bool is_detached = flags & SCLS_SPAWN_DETACHED, is_redirected = flags & SCLS_SPAWN_REDIRECT;
  if (!program) return fail(error, kMisuse, 0, "badarg", "procspawn1", "Bad arguements");
  if (is_detached && is_redirected) {
    return fail(error, kMisuse, 0, "badflags", "procspawn2", "invalid flag with REDIRECT and DETACHED set");
  }
  if (!is_detached && !process) {
    return fail(error, kMisuse, 0, "badhndl", "procspawn3", "invalid process handle");
  }
  if ((flags & SCLS_SPAWN_INPUT_BUFFER) && !input) {
    return fail(error, kMisuse, 0, "badbuf", "procspawn4", "invalid input data buffer (NULL)");
  }
  if (input && !is_redirected) {
    return fail(error, kSystemCall, EBADF, "WriteFile", "procspawn31", "unable to stream input to pipe");
  }
  return SCLS_SUCCESS;
}

/// Starts a program; `process` is null when nobody will wait for it.
void start(Program& child, bool is_redirected, scls_process* process) {
  auto spawned = std::make_unique<Spawned>();
  UniqueFd child_end;
  if (is_redirected) {
    UniqueFd own_end;
    std::tie(own_end, child_end) = output_pipe(child.account);
    spawned->output = LastingFd(std::move(own_end));
    child.output = child.errors = child_end.get();
  }
  if (!process) {
    child.start_detached();
    return;
  }
  spawned->process = child.start();
  *process = {.state = 1, .pid = uint32_t(spawned->process->id()), .inside = spawned.get(), .unused = {}};
  spawned.release();
}

int not_started(slosError* error, int reason, bool is_somebody_else, bool is_redirected) {
  if (is_somebody_else && (reason == EPERM || !is_redirected)) {
    return fail(error, kSystemCall, reason, "CreateProcessAsUserW", "procspawn26",
                "CreateProcessAsUserW failed");
  }
  if (is_redirected) {
    return fail(error, kSystemCall, reason, "GetHandleInformation", "procspawn30",
                "failed getting child process handle");
  }
  return fail(error, kSystemCall, reason, "CreateProcess", "procspawn11", "CreateProcess failed");
}

}  // namespace

int scls_process_spawn(scls_meta_ctx* context, slosError* error, uint32_t flags, const scls_user_id* user,
                       const char* password, const char* program, uint32_t argument_count,
                       const char* const* arguments, const char* const* environment, const void* input,
                       scls_process* process) try {
  if (process) *process = {};
  if (!usable(context, error, "procspawn1", "Bad arguements")) return SCLS_FAILURE;
  if (const int refused = check_arguments(error, flags, program, input, process)) return refused;

  Program child{.path = program};
  child.directory = child.path.substr(0, child.path.rfind('/') + 1);
  for (uint32_t i = 0; i < argument_count; ++i) child.arguments.emplace_back(without_quotes(arguments[i]));

  scls_user_id caller;
  scls_idq_get_user_id(context, error, 0, &caller);
  const bool is_somebody_else = user && scls_iddb_compare_user_id(user, &caller) != 0;
  if (is_somebody_else && !may_become(context, error, user, password)) return SCLS_FAILURE;
  if (user) child.account = user->number;
  child.environment = child_environment(
      flags & SCLS_SPAWN_INHERIT_ENV ? env_for_children(child.account) : std::vector<std::string>(),
      environment);

  UniqueFd input_file;
  if (input) {
    const std::string_view bytes = input_bytes(flags, input);
    try {
      input_file = memory_file(bytes);
    } catch (const std::system_error& failure) {
      return fail(error, kSystemCall, failure.code().value(), "_alloca", "procspawn11", "out of memory [%d]",
                  int(bytes.size()));
    }
    child.input = input_file.get();
  }

  const bool is_redirected = flags & SCLS_SPAWN_REDIRECT;
  try {
    start(child, is_redirected, process);
    return SCLS_SUCCESS;
  } catch (const std::system_error& failure) {
    return not_started(error, failure.code().value(), is_somebody_else, is_redirected);
  }
} catch (const std::bad_alloc&) {
  return no_memory(error);
}
