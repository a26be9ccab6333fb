#pragma once

#include <string>
#include <system_error>

#include "osd/error.h"
#include "qvx/scls.h"

namespace qvx {

// On a developer's emulated nodes instances are plain processes of the caller's account, not services.

bool uses_plain_instances();

/// Ends the instance, if it runs. Says whether one was ended. Throws std::system_error when that can't be
/// found out; plain_instances_unknown tells it.
bool end_plain_instance(slosError* error, const std::string& program, const std::string& instance);
int plain_instances_unknown(slosError* error, const std::system_error& failure);

int start_plain_instance(scls_meta_ctx* context, slosError* error, const std::string& program,
                         const std::string& instance, const char* location);

/// How an instance's end is told that the kernel refused.
inline constexpr Label not_killed = {kSystemCall, "TerminateProcess", "killpid2", "TerminateProcess failed"};

}  // namespace qvx
