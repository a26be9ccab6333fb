#pragma once

#include <span>
#include <string>
#include <vector>

#include "profile/cluster/service_finder.h"
#include "qvx/clsk_err.h"
#include "qvx/clskiveo_profile.h"

namespace qvx::profile {

/// Names as callers give them; null for one that is missing.
using HostNames = std::span<const char* const>;

/// Messages of the profile service about hosts.
enum HostMessage : uint32_t {
  kDiscoveryFailed = 2305,
  kHostNotFound = 2306,
  kHostsNotFound = 2307,
  kPushFailed = 2324,
  kGetsFailed = 2325,
  kVersionsDiffer = 2326,
  kGetFailed = 2331
};

struct DestroyErrors {
  void operator()(clskErr* errors) const { clskErrDelete(errors); }
};
using OwnedErrors = std::unique_ptr<clskErr, DestroyErrors>;

struct DestroyProfile {
  void operator()(clskiveop* profile) const { clskiveo_profileDestroy(profile); }
};
using OwnedProfile = std::unique_ptr<clskiveop, DestroyProfile>;

/// An array of the caller's with an error object for each host, or none: then errors stay on the thread's
/// stack.
class HostErrors {
 public:
  HostErrors(clskErr** errors, size_t count);

  /// The first errors of a host stay: what comes later is often their consequence.
  void put(size_t host, OwnedErrors errors);
  void clear();

  /// Records a message that names the host.
  void record(size_t host, HostMessage message, const char* name);

 private:
  std::span<clskErr*> errors_;
};

/// Records a message on the thread's error stack.
void record_message(HostMessage message, const char* text = nullptr);

/// Traces the thread's error stack after a call that failed.
void trace_recorded_errors(uint32_t status);

/// Traces names after a title.
void trace_hosts(const Context& context, const char* function, uint32_t level, const std::string& title,
                 HostNames hosts);

/// Finds the profile daemons of a cluster, or of some hosts. The caller holds the context's discovery mutex.
/// Throws Failure.
std::vector<OwnedIdentifier> clskiveo_vorel_discoHosts(const Context& context,
                                                       const std::optional<std::string>& cluster,
                                                       HostNames hosts, uint32_t seconds, uint32_t tries = 6);

/// The profile daemons of some hosts of a cluster. The exception layer must be started.
class RemoteHosts {
 public:
  /// What a host answered.
  struct Answer {
    uint32_t status = CLSKIVEO_ERR;
    uint32_t sequence = 0;      ///< the version that it has; 0 when that isn't known
    OwnedProfile profile = {};  ///< the one that it sent, if any
    bool left_errors = false;
  };

  /// Finds the daemons. Throws Failure unless there is one on each host.
  RemoteHosts(std::shared_ptr<Context> context, const std::string& cluster, HostNames hosts,
              HostErrors errors, uint32_t seconds);
  RemoteHosts(const RemoteHosts&) = delete;
  ~RemoteHosts();

  /// Calls one host after the other, a CLSKIVEOM_GET_PROFILE or CLSKIVEOM_PUT_PROFILE. Those behind the first
  /// that leaves errors are not called if `stops` is set.
  std::vector<Answer> clskiveo_vorel_callHosts(uint32_t type, clskiveop* profile, bool stops);

  const Context& context() const { return *context_; }
  HostNames names() const { return hosts_; }
  uint32_t count() const { return static_cast<uint32_t>(hosts_.size()); }
  HostErrors& errors() { return errors_; }

 private:
  bool clskiveo_vorel_checkAllHostsFound();
  Answer clskiveo_vorel_callHost(const char* host, uint32_t type, clskiveop* profile);

  const std::shared_ptr<Context> context_;
  const HostNames hosts_;
  HostErrors errors_;
  std::vector<OwnedIdentifier> daemons_;
};

}  // namespace qvx::profile
