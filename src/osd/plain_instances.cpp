#include "osd/plain_instances.h"

#include <csignal>

#include "osd/background_service.h"
#include "platform/environment.h"
#include "platform/text.h"
#include "qvx/scls_process.h"

namespace qvx {

bool uses_plain_instances() {
  const auto options = env("QVX_ENVIRON_OPTS", 255);
  return options && lower(*options) == "true" && env("QVX_NODE_EMULATION") && env("QVX_XARP_NONSRVCINST");
}

bool end_plain_instance(slosError* error, const std::string& program, const std::string& instance) {
  const auto process = find_own_process({program, "quarvex", instance, "noservice"});
  return process && end_now(error, *process);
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

bool end_now(slosError* error, const Process& process) {
  if (process.send(SIGKILL)) {
    process.ends_before(Deadline::after(longest_end));
    return true;
  }
  fail(error, kSystemCall, errno, "TerminateProcess", "killpid2", "TerminateProcess failed");
  return false;
}

}  // namespace qvx
