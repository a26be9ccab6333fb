#include "profile/cluster/remote_hosts.h"

#include <algorithm>

#include "platform/text.h"
#include "profile/daemon/message_words.h"
#include "profile/document/profile_call.h"
#include "qvx/clsk_thr.h"
#include "qvx/clskiveo_daemon.h"
#include "qvx/clskiveo_tools.h"

namespace qvx::profile {
namespace {

void record(clskErr* errors, HostMessage message, const char* text) {
  constexpr char kModule[] = "kiveo";
  clskErrRecordCode(errors, "VOREL", "VOREL", kModule, kModule, message, text ? 1 : 0, CLSK_ZSTR, text);
}

std::vector<std::string> known_names(HostNames hosts) {
  std::vector<std::string> names;
  for (const char* host : hosts) {
    if (host) names.emplace_back(host);
  }
  return names;
}

/// Whether a daemon's answer settles what its host says; otherwise the host may have others.
bool is_answer(uint32_t status) {
  return status == CLSKIVEO_OK || status == CLSKIVEO_DUPLICATE || status == CLSKIVEO_TOO_OLD;
}
bool is_silence(uint32_t status) {
  return status == CLSKIVEO_NO_DAEMON || status == CLSKIVEO_CALL_AGAIN || status == CLSKIVEO_COMM_TIMEOUT ||
         status == CLSKIVEO_COMM_ERR;
}

uint32_t sequence_of(clskiveop* profile) {
  uint32_t sequence = 0;
  clskiveo_profileGetSequenceRef(profile, nullptr, &sequence);
  return sequence;
}

void trace_profile(const Context& context, const char* function, clskiveop* profile) {
  if (!context.wants(6)) return;
  qvx_xml_node* document = nullptr;
  if (!profile) return context.trace(function, 6, "null profile");
  clskiveo_profileGetXmlDom(profile, &document);
  clskiveo_Txml(context.handle, function, 6, context.xml.get(), "rprofile", document, 0);
}

}  // namespace

HostErrors::HostErrors(clskErr** errors, size_t count) {
  if (!errors) return;
  errors_ = {errors, count};
  std::ranges::fill(errors_, nullptr);
}

void HostErrors::put(size_t host, OwnedErrors errors) {
  if (errors_.empty() || errors_[host]) return;
  errors_[host] = errors.release();
}

void HostErrors::clear() {
  for (clskErr*& errors : errors_) const OwnedErrors ended(std::exchange(errors, nullptr));
}

void HostErrors::record(size_t host, HostMessage message, const char* name) {
  OwnedErrors errors(errors_.empty() ? nullptr : clskErrCreate());
  profile::record(errors.get(), message, name);
  put(host, std::move(errors));
}

void record_message(HostMessage message, const char* text) { record(nullptr, message, text); }

void trace_recorded_errors(uint32_t status) {
  clskThrTrace(3, "Kiveo recorded exception \"%s\", rv=%d. Exeption dump: ", clskThrGetEx(), int(status));
}

void trace_hosts(const Context& context, const char* function, uint32_t level, const std::string& title,
                 HostNames hosts) {
  if (!context.wants(level)) return;
  const auto shown = [](const char* host) { return host ? host : ""; };
  context.trace(function, level, "%s, Hosts:", title.c_str());
  if (hosts.size() < 2) {
    return context.trace(function, level, " [%u] { %s }", unsigned(hosts.size()),
                         hosts.empty() ? "" : shown(hosts[0]));
  }
  context.trace(function, level, " [%u] { ", unsigned(hosts.size()));
  for (const char* host : hosts) context.trace(function, level, "   %s", shown(host));
  context.trace(function, level, " } ");
}

std::vector<OwnedIdentifier> clskiveo_vorel_discoHosts(const Context& context,
                                                       const std::optional<std::string>& cluster,
                                                       HostNames hosts, uint32_t seconds, uint32_t tries) {
  const auto count = static_cast<uint32_t>(hosts.size());
  if (!hosts.empty()) trace_hosts(context, __func__, 0, "Cluster " + cluster.value_or(""), hosts);
  try {
    auto daemons = find_services(
        context, {.limit = seconds * 1000, .tries = tries, .cluster = cluster, .hosts = known_names(hosts)});
    KIVEO_TRACE(context, 0, "found %d entries for remote %u hosts", int(daemons.size()), count);
    for (const OwnedIdentifier& daemon : daemons) {
      KIVEO_TRACE(context, 0, "  si %s\n", text_of(daemon.get()).c_str());
    }
    return daemons;
  } catch (const Failure& failure) {
    KIVEO_TRACE_RESULT(context, 0, failure.status,
                       "Resource Discovery failed (clskiveo_findSrv2) on local node for given host names; "
                       "gather %u secs, %u hosts",
                       seconds, count);
    record_message(failure.status == CLSKIVEO_NOT_FOUND ? kHostsNotFound : kDiscoveryFailed);
    throw;
  }
}

RemoteHosts::RemoteHosts(std::shared_ptr<Context> context, const std::string& cluster, HostNames hosts,
                         HostErrors errors, uint32_t seconds)
    : context_(std::move(context)), hosts_(hosts), errors_(errors) {
  const std::lock_guard lock(context_->discovery_mutex);
  daemons_ = clskiveo_vorel_discoHosts(*context_, cluster, hosts, seconds);
  if (clskiveo_vorel_checkAllHostsFound()) return;
  record_message(kHostsNotFound);
  const size_t found = daemons_.size();
  daemons_.clear();  // while the mutex is held
  KIVEO_FAIL(*context_, CLSKIVEO_NOT_FOUND,
             "Some hosts requested for Kiveo operation were not found in discovery results (found %u of %u).",
             unsigned(found), count());
}

RemoteHosts::~RemoteHosts() {
  const std::lock_guard lock(context_->discovery_mutex);
  daemons_.clear();
}

bool RemoteHosts::clskiveo_vorel_checkAllHostsFound() {
  std::vector<std::string> found;
  for (const OwnedIdentifier& daemon : daemons_) {
    found.push_back(registered_value(*context_, daemon.get(), "host"));
  }
  bool all_found = true;
  for (size_t i = 0; i < hosts_.size(); ++i) {
    const char* const host = hosts_[i];
    if (!host && !found.empty()) {
      clskThrRecordPrintf("VOREL", nullptr, "kiveo", __func__,
                          "Result: (%u) %s. Null hostname (%u) is not valid for discovery.",
                          uint32_t(CLSKIVEO_BAD_HOST), clskiveo_getErrStr(CLSKIVEO_BAD_HOST), unsigned(i));
      continue;
    }
    if (std::ranges::any_of(found, [&](const std::string& name) { return iequals(name, host); })) continue;
    KIVEO_TRACE(*context_, 0, "Host \"%s\" was not found in discovery results.", host ? host : "");
    errors_.record(i, kHostNotFound, host ? host : "");
    all_found = false;
  }
  KIVEO_TRACE(*context_, 5, "EXIT returns %s %s", all_found ? "TRUE" : "FALSE", "");
  return all_found;
}

std::vector<RemoteHosts::Answer> RemoteHosts::clskiveo_vorel_callHosts(uint32_t type, clskiveop* profile,
                                                                       bool stops) {
  std::vector<Answer> answers(hosts_.size());
  uint32_t failures = 0;
  for (size_t i = 0; i < hosts_.size() && !(stops && failures > 0); ++i) {
    clskThrClear();
    Answer& answer = answers[i] = clskiveo_vorel_callHost(hosts_[i], type, profile);
    answer.left_errors = clskThrGetCount() > 0;
    if (!answer.left_errors) continue;
    ++failures;
    errors_.put(i, OwnedErrors(clskThrToErr(nullptr)));
    clskThrClear();
  }
  if (failures == 0) return answers;
  KIVEO_TRACE_RESULT(*context_, 0, CLSKIVEO_ERR, "%u Error(s) ccured while trying %s on %d remote hosts",
                     failures, type_text(type), int(count()));
  if (type == CLSKIVEOM_GET_PROFILE) record_message(kGetsFailed);
  return answers;
}

RemoteHosts::Answer RemoteHosts::clskiveo_vorel_callHost(const char* host, uint32_t type,
                                                         clskiveop* profile) {
  Answer answer;
  std::string tried;
  for (const OwnedIdentifier& daemon : daemons_) {
    {
      const std::lock_guard lock(context_->discovery_mutex);
      uint32_t is_there = 0;
      const uint32_t result = clskiveou_chkRegAttr(context_->handle, daemon.get(), "host", host, &is_there);
      if (result != RDRET_OK) answer.status = status_of_discovery(result);
      if (!is_there) continue;
      tried = text_of(daemon.get());
    }
    clskiveop* received = nullptr;
    answer.status = clskiveo_profileCallSi(context_->handle, profile, daemon.get(), type, &received);
    answer.profile.reset(received);
    KIVEO_TRACE_RESULT(*context_, 3, answer.status, "clskiveo_profileCallSi %s from \"%s\" completed",
                       type_text(type), tried.c_str());
    trace_profile(*context_, __func__, received);
    if (received || (answer.status == CLSKIVEO_OK && profile)) {
      answer.sequence = sequence_of(received ? received : profile);
    }
    if (is_answer(answer.status)) {
      clskThrClear();  // of other daemons that were silent
      return answer;
    }
    if (!is_silence(answer.status)) break;
    KIVEO_TRACE(*context_, 3, "trying rget using different si");
  }
  KIVEO_TRACE_RESULT(*context_, 0, answer.status, "%s failed on \"%s\" %s %s", type_text(type),
                     host ? host : "", tried.empty() ? "" : "advertised as:", tried.c_str());
  if (type == CLSKIVEOM_GET_PROFILE) record_message(kGetFailed, host ? host : "");
  trace_recorded_errors(answer.status);
  return answer;
}

}  // namespace qvx::profile
