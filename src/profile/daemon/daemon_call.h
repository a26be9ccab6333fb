#pragma once

#include "profile/daemon/message.h"

namespace qvx::profile {

/// One call to a daemon.
struct DaemonCall {
  uint32_t type;         ///< CLSKIVEOM_GET_PROFILE, CLSKIVEOM_PUT_PROFILE or CLSKIVEOM_KILL
  std::string url = {};  ///< empty: this node's daemon
  std::string discovery = {};
  std::shared_ptr<Profile> profile = {};  ///< to be sent, or null
  uint32_t flags = 0;
  bool verifies = true;
  bool wants_profile = false;  ///< the daemon's own
  bool alerts = true;          ///< when the profile isn't valid
  uint32_t limit = 0;          ///< milliseconds for a daemon that is busy or silent; 0: minutes
  Claims claims = {};
};

struct DaemonReply {
  uint32_t status = CLSKIVEO_OK;
  std::shared_ptr<Profile> profile = {};  ///< null when the daemon sent none
};

/// What the calls to a known address claim.
Claims own_claims(const Context& context);

/// Makes the call. A reply that refuses is no exception when it brings a profile. Throws Failure.
DaemonReply call_daemon(const std::shared_ptr<Context>& context, DaemonCall call);

/// Asks this node's daemon to end. Throws Failure, also when it refuses.
void end_local_daemon(const std::shared_ptr<Context>& context);

/// Makes sure that this node's daemon is known, and returns its URL. Throws Failure.
std::string find_local_daemon(const Context& context);

/// The URL that this node's daemon has when it runs.
std::string local_daemon_url(const Context& context);

}  // namespace qvx::profile
