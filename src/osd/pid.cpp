#include <unistd.h>

#include <charconv>
#include <cstring>

#include "osd/context.h"
#include "platform/process_info.h"
#include "platform/text.h"
#include "platform/thread_id.h"
#include "qvx/scls_attribute.h"
#include "qvx/scls_pid.h"

using namespace qvx;

namespace {

constexpr size_t kTextSize = 64;
constexpr const char* kNoContext = "Unintialized Context";

/// The number at the start of the text, 0 when there is none.
template <class Number>
Number leading_number(std::string_view text) {
  Number number = 0;
  std::from_chars(text.data(), text.data() + text.size(), number);
  return number;
}

/// The next part of a text whose parts are separated by dashes; runs of dashes count as one.
std::string_view take_part(std::string_view& text) {
  text.remove_prefix(std::min(text.find_first_not_of('-'), text.size()));
  const std::string_view part = text.substr(0, text.find('-'));
  text.remove_prefix(part.size());
  return part;
}

void put_text(const std::string& value, char* text, uint32_t* length) {
  put(text, kTextSize, value);
  *length = uint32_t(value.size());
}

}  // namespace

static_assert(sizeof(scls_pid) == 16 && sizeof(scls_process) == 56);

int scls_pid_get_self(scls_meta_ctx* context, slosError* error, uint32_t, scls_pid* pid) try {
  if (!usable(context, error, "pidgetself1", kNoContext)) return SCLS_FAILURE;
  pid->process = uint32_t(::getpid());
  pid->thread = 0;
  if (!sscoreserverflag) return SCLS_SUCCESS;
  pid->thread = uint32_t(thread_id());
  pid->created = thread_creation_time(::getpid(), thread_id());
  return SCLS_SUCCESS;
} catch (const std::system_error& failure) {
  return fail(error, failure, "GetThreadTimes", "pidgetself3");
} catch (const std::bad_alloc&) {
  return no_memory(error);
}

int scls_pid_get_parent(scls_meta_ctx*, slosError* error, uint32_t, scls_pid* pid) {
  if (!pid) return fail(error, kMisuse, 0, "badpid", "pidgetprnt4", "pid == NULL");
  pid->process = uint32_t(::getppid());
  pid->thread = 0;
  return SCLS_SUCCESS;
}

int scls_pid_from_hdl(scls_meta_ctx* context, slosError* error, uint32_t, const scls_process* process,
                      scls_pid* pid) {
  if (!usable(context, error, "pidfromhdl1", kNoContext, "scls_pid_from_hdl")) return SCLS_FAILURE;
  pid->process = process->pid;
  pid->thread = 0;
  return SCLS_SUCCESS;
}

int scls_pid_to_string(scls_meta_ctx* context, slosError* error, uint32_t, const scls_pid* pid, char* text,
                       uint32_t* length) try {
  if (!usable(context, error, "pid2str1", kNoContext)) return SCLS_FAILURE;
  put_text(sscoreserverflag
               ? format("%u-%u-%llu", pid->process, pid->thread, (unsigned long long)pid->created)
               : format("%d", int(pid->process)),
           text, length);
  return SCLS_SUCCESS;
} catch (const std::bad_alloc&) {
  return no_memory(error);
}

int scls_tid_to_string(scls_meta_ctx* context, slosError* error, uint32_t, const uint32_t* tid, char* text,
                       uint32_t* length) {
  if (!usable(context, error, "tid2str1", kNoContext)) return SCLS_FAILURE;
  put_text(format("%d", int(*tid)), text, length);
  return SCLS_SUCCESS;
}

int scls_pid_from_string(scls_meta_ctx* context, slosError* error, uint32_t, scls_pid* pid,
                         const char* text) {
  if (!usable(context, error, "pidfromstr1", kNoContext)) return SCLS_FAILURE;
  if (!text) return fail(error, kMisuse, 0, "badbuf", "pidfromstr2", "string argument is NULL");
  pid->process = pid->thread = 0;
  std::string_view rest = std::string_view(text).substr(0, kTextSize - 1);
  const std::string_view process = take_part(rest);
  if (process.empty()) {
    return fail(error, kMisuse, 0, "badformat", "pidfromstr3", "string not in correct pid format");
  }
  pid->process = leading_number<uint32_t>(process);
  const std::string_view thread = take_part(rest);
  if (thread.empty()) return SCLS_SUCCESS;
  pid->thread = leading_number<uint32_t>(thread);
  const std::string_view created = take_part(rest);
  if (created.empty()) {
    return fail(error, kMisuse, 0, "badformat", "pidfromstr4", "string not in correct pid format");
  }
  pid->created = uint64_t(leading_number<int64_t>(created));
  return SCLS_SUCCESS;
}

int scls_tid_from_string(scls_meta_ctx* context, slosError* error, uint32_t, uint32_t* tid,
                         const char* text) {
  if (!usable(context, error, "tid2str1", kNoContext)) return SCLS_FAILURE;
  if (!text) return fail(error, kMisuse, 0, "badstr", "tid2str2", "string is NULL");
  *tid = 0;
  if (std::from_chars(text, text + std::strlen(text), *tid).ec == std::errc()) return SCLS_SUCCESS;
  return fail(error, kMisuse, 0, "badstr", "tid2str3", "string does not begin with a thread id");
}
