/*
 * Answers questions about the running process and its host, from the system and from environment
 * variables.
 */
#include "zelk/core/process.h"

#include <unistd.h>

#include <cerrno>

#include "platform/environment.h"
#include "platform/text.h"
#include "qvx/clsu.h"

namespace qvx::zelk {

std::string zelklibGetProcessName() {
  const std::string name = program_invocation_short_name;
  return name.empty() ? "ZELK" : name;
}

std::string zelklibGetProcessPid() { return std::to_string(::getpid()); }

std::string zelklibGetHostName() {
  if (const auto name = env("ZELK_HOST_NAME")) return *name;
  char name[256] = "";
  clsuhost(name, sizeof name, nullptr);
  return name;
}

// An unset variable counts as empty text, so that, "0" and "no" give true.
bool zelklibGetPassthrough() { return !iequals(env("ZELKD_PASSTHROUGH").value_or(""), "false"); }

}  // namespace qvx::zelk
