#pragma once

#include <span>
#include <string>
#include <vector>

#include "profile/cluster/service_finder.h"
#include "profile/document/profile.h"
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
  /// Records that a host refuses.
  void record_refusal(size_t host, uint32_t status, const char* name);

 private:
  std::span<clskErr*> errors_;
};

/// Whether a daemon says that it has the profile that it was sent.
inline bool has_taken(uint32_t status) { return status == CLSKIVEO_OK || status == CLSKIVEO_DUPLICATE; }

/// Records a message on the thread's error stack.
void record_message(HostMessage message, const char* text = nullptr);

/// Traces the thread's error stack after a call that failed.
void trace_recorded_errors(uint32_t status);

/// Traces names after a title.
void trace_hosts(const Context& context, const char* function, uint32_t level, const std::string& title,
                 HostNames hosts);

/// Finds the profile daemons of a cluster, or of some hosts. Throws Failure.
std::vector<Service> clskiveo_vorel_discoHosts(const Context& context,
                                               const std::optional<std::string>& cluster, HostNames hosts,
                                               uint32_t seconds, uint32_t tries = 6);

/// The profile daemons of some hosts of a cluster. The exception layer must be started.
///
/// Anybody can announce a daemon under a host's name, so a host may have thousands, and the right one is
/// among them. All of them are called at the same time. A stranger can show no profile but one that the
/// cluster had: the newest one is the host's. Nor can he stop a change by refusing it: the host has taken it
/// when one of them has and none shows a newer profile.
class RemoteHosts {
 public:
  /// How long to look for daemons and to wait for them.
  struct Patience {
    uint32_t seconds, tries = 6;
    bool waits = true;  ///< for those that are busy or silent: minutes for one, less where there are many
  };

  /// What a host answered.
  struct Answer {
    uint32_t status = CLSKIVEO_ERR;
    uint32_t sequence = 0;      ///< the version that it has; 0 when that isn't known
    std::string digest = {};    ///< of the profile that it sent, as `signed_digest` gives it
    OwnedProfile profile = {};  ///< the one that it sent, if any
    bool left_errors = false;
    bool is_disputed = false;  ///< its daemons don't agree
  };

  /// Finds the daemons. Throws Failure.
  RemoteHosts(std::shared_ptr<Context> context, const std::string& cluster, HostNames hosts,
              HostErrors errors, const Patience& patience);

  /// Throws Failure unless there is one on each host.
  void must_be_complete();

  /// Calls one host after the other, a CLSKIVEOM_GET_PROFILE or CLSKIVEOM_PUT_PROFILE. Those behind the first
  /// that leaves errors are not called if `stops` is set.
  std::vector<Answer> clskiveo_vorel_callHosts(uint32_t type, clskiveop* profile, bool stops);

  const Context& context() const { return *context_; }
  HostNames names() const { return hosts_; }
  uint32_t count() const { return static_cast<uint32_t>(hosts_.size()); }
  HostErrors& errors() { return errors_; }

 private:
  struct Daemon {
    std::string host, url, text;
    bool was_silent = false;  ///< while another one of its host answered
  };
  struct Reply {
    uint32_t status = CLSKIVEO_ERR;
    uint32_t sequence = 0;
    std::string digest = {};
    std::shared_ptr<Profile> profile = {};
    OwnedErrors errors = {};
  };

  bool clskiveo_vorel_checkAllHostsFound();
  Answer clskiveo_vorel_callHost(size_t host, uint32_t type, const std::shared_ptr<Profile>& profile);
  std::vector<Reply> call_all(const std::vector<Daemon*>& daemons, uint32_t type,
                              const std::shared_ptr<Profile>& profile, uint32_t limit);
  Reply call(const Daemon& daemon, uint32_t type, const std::shared_ptr<Profile>& profile, uint32_t limit);
  static Answer choose_answer(const std::vector<Reply>& replies, uint32_t type);

  const std::shared_ptr<Context> context_;
  const std::string cluster_;
  const HostNames hosts_;
  const bool waits_;
  HostErrors errors_;
  std::vector<Daemon> daemons_;
};

}  // namespace qvx::profile
