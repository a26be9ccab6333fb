#pragma once

#include <cstdint>
#include <span>

#include "resapi/runner.h"

namespace qvx::resapi {

/// Where a field of a request comes from.
enum class Source {
  names,                   // a filter's tokens too
  names_only,              // a filter is refused
  names_or_filter,         // a filter goes under a key of its own
  names_or_filter_or_all,  // with CLSVOREL_ALL names are not needed
  attributes,              // of the records that are registered
  delay,
  host,
  target,      // a host, a server pool or a user; announced by a tag
  user_group,  // announced by a tag
  time_limit,
  payload,
  group,  // the caller's, without which the request is refused
  group_if_known,
  flag,
};

struct Field {
  Source source;
  const char* key;
  uint32_t bit = 0;
};

/// What is traced when a request is refused.
struct Complaints {
  const char* no_names = "";
  const char* bad_names = "";
  const char* no_group = "";
  const char* no_list = "";
  const char* no_results = "";
  const char* not_fresh = "";
  const char* not_built = nullptr;  // behind each of the others, when the request was to be run
};

/// A request as the daemon knows it, and how its function treats lists and results.
struct Form {
  const char* command;
  std::span<const Field> fields;  // in the order in which they are sent
  Complaints complaints = {};
  uint32_t without_names = CLSVOREL_NO_INPUT;           // the answer when there is no list of names
  uint32_t without_usable_names = CLSVOREL_BAD_ENTITY;  // when none of them can be sent
  uint32_t without_some_names = CLSVOREL_BAD_ENTITY;    // when all went well for those that can
  bool needs_results = true;
  bool needs_fresh_results = true;
  bool needs_all_names = false;   // one that cannot be sent refuses the request, and so does an empty text
  bool tells_single_code = true;  // else a failure is 184 or 200
  ReplyKind reply = ReplyKind::outcomes;
};

extern const Form kRegister, kUnregister, kStart, kStop, kStartNamed, kStopNamed, kStartAll, kStopAll,
    kStartUpgrade, kFence, kRelocate, kRelocateServer, kCheckSimply, kCheck, kFail, kPermissions,
    kRemoteCommand;

}  // namespace qvx::resapi
