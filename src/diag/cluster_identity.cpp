#include "diag/cluster_identity.h"

#include "qvx/clskiveo_daemon.h"

namespace qvx {

ClusterIdentity::ClusterIdentity(const clscb* callbacks, const MonitorTrace& trace) : trace_(trace) {
  if (!callbacks || !callbacks->tracef) return;
  callbacks_ = *clskgcbGetDefaultCallbacks();  // the caller's own may lack an allocator
  callbacks_.tracef = callbacks->tracef;
  callbacks_.tracectx = callbacks->tracectx;
}

ClusterIdentity::~ClusterIdentity() {
  if (service_) clskiveo_Term(service_);
}

void ClusterIdentity::read() {
  if (!service_) {
    clskiveoinitparams parameters{};
    if (callbacks_.tracef) parameters.callbacks = &callbacks_;
    const uint32_t result =
        clskiveo_Init(&service_, CLSKIVEO_THREADED | CLSKIVEO_NO_ALERTS, CLSKIVEO_PEER, 0, &parameters);
    if (result != CLSKIVEO_OK) return trace_.write(4, "failed to initialize kiveo with grv %u", result);
  }
  constexpr uint32_t kSilent = 2;
  clskiveop* profile = nullptr;
  const uint32_t result = clskiveo_getProfileEx(service_, kSilent, &profile);
  if (result != CLSKIVEO_OK) {
    return trace_.write(4, "failed to retrieve profile with grv %s (%u)", clskiveo_getErrStr(result), result);
  }
  read(profile, "ClusterName", "name", name_);
  read(profile, "ClusterUId", "guid", guid_);
  clskiveo_profileDestroy(profile);
}

void ClusterIdentity::read(clskiveop* profile, const char* attribute, const char* what, std::string& value) {
  constexpr clsxutil_step kRoot{"Kiveo-Profile", 13, CLSKIVEO_PROFILE_URI, sizeof CLSKIVEO_PROFILE_URI - 1,
                                0};
  if (!value.empty()) return;
  const char* text = nullptr;
  const uint32_t result =
      clskiveo_profileGetXmlAttrValRef(profile, &text, nullptr, attribute, &kRoot, nullptr);
  if (result != CLSKIVEO_OK) {
    return trace_.write(4, "failed to retrieve cluster %s with grv %s (%u)", what, clskiveo_getErrStr(result),
                        result);
  }
  value = text;
  trace_.write(0, "retrieved cluster%s of '%s'", what == std::string_view("name") ? "Name" : "Guid", text);
}

}  // namespace qvx
