#include "osd/plain_instances.h"

#include <unistd.h>

#include <csignal>

#include "osd/background_service.h"
#include "platform/environment.h"
#include "platform/session.h"
#include "platform/text.h"
#include "qvx/scls_process.h"

namespace qvx {

bool uses_plain_instances() {
  const auto options = env("QVX_ENVIRON_OPTS", 255);
  return options && lower(*options) == "true" && env("QVX_NODE_EMULATION") && env("QVX_XARP_NONSRVCINST");
}

bool end_plain_instance(slosError* error, const std::string& program, const std::string& instance) {
  const std::vector<std::string> words = {program, "quarvex", instance, "noservice"};
  const Deadline limit = Deadline::after(longest_end);
  bool is_ended = false;
  // A worker of the instance may end it and start it anew; the instance itself ends with that.
  const auto is_to_end = [](pid_t id) { return is_own(id) && (id != ::getpid() || session_of(id) == id); };
  while (const auto process = find_process(words, is_to_end)) {
    // One that somebody started by hand has his session.
    const pid_t id = process->id(), session = session_of(id) == id ? id : 0;
    try {
      if (!end_with_session(*process, session, SIGKILL, limit)) break;
    } catch (const std::system_error& failure) {
      fail(error, failure, not_killed);
      break;
    }
    is_ended = true;
  }
  return is_ended;
}

int plain_instances_unknown(slosError* error, const std::system_error& failure) {
  return fail(error, kAccountLookup, failure.code().value(), "SidToPid_scls", "EnumProcesses",
              "EnumProcesses failed");
}

int start_plain_instance(scls_meta_ctx* context, slosError* error, const std::string& program,
                         const std::string& instance, const char* location) {
  const char* const arguments[] = {"quarvex", instance.c_str(), "noservice"};
  if (scls_process_spawn(context, error, SCLS_SPAWN_DETACHED | SCLS_SPAWN_INHERIT_ENV, nullptr, nullptr,
                         program.c_str(), 3, arguments, nullptr, nullptr, nullptr) == SCLS_SUCCESS) {
    return SCLS_SUCCESS;
  }
  return fail(error, kMisuse, 0, "spawn", location, "Unabled to spawn quarvex instances SID=%s",
              instance.c_str());
}

}  // namespace qvx
