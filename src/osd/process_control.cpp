#include <algorithm>
#include <csignal>

#include "osd/context.h"
#include "osd/spawned.h"
#include "platform/process_info.h"
#include "qvx/scls_process.h"

using namespace qvx;

namespace {

/// Leaves out each carriage return before a line feed; returns the end of what is left.
char* without_returns(char* begin, char* end) {
  char* out = begin;
  for (const char* in = begin; in != end; ++in) {
    const bool belongs_to_line_end = *in == '\r' && in + 1 != end && in[1] == '\n';
    if (!belongs_to_line_end) *out++ = *in;
  }
  return out;
}

/// Whether both mean the same moment: the clock of one of them may have been set by some seconds meanwhile.
bool is_same_start(uint64_t a, uint64_t b) {
  constexpr uint64_t kSecond = 10'000'000;
  const uint64_t apart = std::max(a, b) - std::min(a, b);
  return apart % kSecond == 0 && apart <= 60 * kSecond;
}

/// Only threads are told from later ones with their ids: a process's record may be filled by hand.
bool exists(const scls_pid& pid) try {
  if (!Process::find(pid_t(pid.process))) return false;
  return pid.thread == 0 ||
         is_same_start(thread_creation_time(pid_t(pid.process), pid_t(pid.thread)), pid.created);
} catch (const std::system_error& failure) {
  const int reason = failure.code().value();
  if (reason == ENOENT || reason == ESRCH) return false;
  throw;
}

}  // namespace

int scls_process_exists(scls_meta_ctx* context, slosError* error, uint32_t, const scls_process* process) try {
  if (!error) return SCLS_FAILURE;
  if (!is_valid(context)) {
    return fail(error, kSystemCall, EINVAL, "badarg", "procexists1", "Invalid arguement");
  }
  const Spawned* const spawned = Spawned::of(process);
  if (spawned && spawned->process) return spawned->process->has_ended() ? SCLS_FAILURE : SCLS_SUCCESS;
  return fail(error, kSystemCall, EBADF, "GetExitCodeProcess", "procexists1", "GetExitCodeProcess failed");
} catch (const std::system_error& failure) {
  return fail(error, failure, "GetExitCodeProcess", "procexists1");
} catch (const std::bad_alloc&) {
  return no_memory(error);
}

int scls_process_exists_from_pid(scls_meta_ctx* context, slosError* error, uint32_t,
                                 const scls_pid* pid) try {
  if (!usable(context, error, "procexstsid1", "proc_is_alive")) return SCLS_FAILURE;
  return exists(*pid) ? SCLS_SUCCESS : SCLS_GONE;
} catch (const std::system_error& failure) {
  if (pid->thread != 0) {
    return fail(error, failure, {kSystemCall, "OpenThread", "procexstsid2", "OpenThread failed"});
  }
  return fail(error, failure, {kSystemCall, "OpenProcess", "procexstsid5", "OpenProcess failed"});
} catch (const std::bad_alloc&) {
  return no_memory(error);
}

int scls_process_kill_by_pid(scls_meta_ctx*, slosError* error, uint32_t, const scls_pid* pid) try {
  const auto process = Process::find(pid_t(pid->process));
  if (process && process->send(SIGKILL)) return SCLS_SUCCESS;
  return fail(error, kSystemCall, process ? errno : ESRCH, "OpenProcess", "killpid1", "OpenProcess failed");
} catch (const std::system_error& failure) {
  return fail(error, failure, {kSystemCall, "OpenProcess", "killpid1", "OpenProcess failed"});
} catch (const std::bad_alloc&) {
  return no_memory(error);
}

int scls_process_join(scls_meta_ctx* context, slosError* error, uint32_t, scls_process* process,
                      uint32_t* exit_code) {
  if (!usable(context, error, "procjoin1", "Unintialized Context", "scls_process_join")) return SCLS_FAILURE;
  int reason = EBADF;
  Spawned* const spawned = Spawned::of(process);
  if (spawned && spawned->process) {
    reason = 0;
    try {
      *exit_code = uint32_t(spawned->process->wait());
    } catch (const std::system_error& failure) {
      reason = failure.code().value();
    } catch (const std::bad_alloc&) {  // for the reason
      reason = ENOMEM;
    }
    spawned->process.reset();
    Spawned::drop_if_empty(process);
  }
  if (reason == 0) return SCLS_SUCCESS;
  return fail(error, kSystemCall, reason, "GetExitCodeProcess", "procjoin3", "GetExitCodeProcess failed");
}

int scls_process_kill(scls_meta_ctx* context, slosError* error, uint32_t, const scls_process* process) {
  if (!usable(context, error, "prockill1", "Unintialized Context or slos")) return SCLS_FAILURE;
  const Spawned* const spawned = Spawned::of(process);
  if (!spawned || !spawned->process) {
    return fail(error, kMisuse, 0, "badhandle", "prockill2", "Unintialized process handle");
  }
  if (spawned->process->send(SIGKILL)) return SCLS_SUCCESS;
  return fail(error, kSystemCall, errno, "TerminateProcess", "prockill3", "TerminateProcess  failed");
}

int scls_process_get_output(scls_meta_ctx* context, slosError* error, uint32_t, scls_process* process,
                            char* buffer, uint32_t size, uint32_t* length) try {
  *length = 0;
  if (!usable(context, error, "procoutput1", "Invalid context")) return SCLS_FAILURE;
  Spawned* const spawned = Spawned::of(process);
  if (!spawned || !spawned->output.is_still_open()) {
    return fail(error, kSystemCall, EBADF, "badpipe", "procoutput2", "uninitialized process handle");
  }
  if (size < 2) return SCLS_TOO_SHORT;

  // Asked first: what an ended process has written is in the pipe by now. Its own children may keep that
  // open.
  const bool has_ended = !spawned->process || spawned->process->has_ended();
  char* end = buffer;
  if (spawned->holds_return) *end++ = '\r';
  const ssize_t count = ::read(spawned->output.get(), end, size - 1);
  if (count < 0 && errno != EAGAIN && errno != EINTR) {
    return fail(error, kSystemCall, errno, "ReadFile", "procoutput4", "ReadFile failed");
  }
  if (count > 0) {
    end += count;
    spawned->holds_return = end[-1] == '\r';
    if (spawned->holds_return) --end;
    *length = uint32_t(without_returns(buffer, end) - buffer);
    return SCLS_SUCCESS;
  }
  const bool is_over = count == 0 || (has_ended && errno == EAGAIN);
  if (!is_over) return SCLS_SUCCESS;
  if (!spawned->holds_return) return SCLS_NO_MORE;
  spawned->holds_return = false;
  *length = 1;
  return SCLS_SUCCESS;
} catch (const std::system_error& failure) {
  return fail(error, failure, "ReadFile", "procoutput4");
} catch (const std::bad_alloc&) {
  return no_memory(error);
}

int scls_process_close_output(scls_meta_ctx* context, slosError* error, uint32_t, scls_process* process) {
  if (!usable(context, error, "closeoutput1", "Unintialized Context")) return SCLS_FAILURE;
  Spawned* const spawned = Spawned::of(process);
  if (!spawned) return SCLS_SUCCESS;
  spawned->output.reset();
  Spawned::drop_if_empty(process);
  return SCLS_SUCCESS;
}
