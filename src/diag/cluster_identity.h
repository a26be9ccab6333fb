#pragma once

#include <string>

#include "diag/last_gasp_reporter.h"
#include "diag/monitor_trace.h"
#include "platform/clock.h"
#include "qvx/clskiveo_profile.h"

namespace qvx {

/// The name and the GUID of the cluster, from its profile. Its client is started when they are first asked
/// for, and asked again a minute after a failure.
class ClusterIdentity {
 public:
  ClusterIdentity(const clscb* callbacks, const MonitorTrace& trace);
  ClusterIdentity(const ClusterIdentity&) = delete;
  ~ClusterIdentity();

  /// What is not known yet is empty.
  LastGaspFilter filter() {
    const bool is_complete = !name_.empty() && !guid_.empty();
    if (!is_complete && next_.passed()) {
      read();  // may take long itself
      next_ = Deadline::after(std::chrono::minutes(1));
    }
    return {.cluster_name = name_, .cluster_guid = guid_};
  }

 private:
  void read();
  void read(clskiveop* profile, const char* attribute, const char* what, std::string& value);

  const MonitorTrace& trace_;
  clscb callbacks_{};
  clskiveocx* service_ = nullptr;
  std::string name_, guid_;
  Deadline next_ = Deadline::after(std::chrono::milliseconds(0));
};

}  // namespace qvx
