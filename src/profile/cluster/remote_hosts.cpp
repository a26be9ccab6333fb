#include "profile/cluster/remote_hosts.h"

#include <algorithm>
#include <exception>
#include <functional>
#include <thread>

#include "platform/text.h"
#include "platform/thread.h"
#include "profile/daemon/daemon_call.h"
#include "profile/daemon/message_words.h"
#include "profile/document/profile_call.h"
#include "profile/keys/signing.h"
#include "qvx/clsk_thr.h"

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

/// Whether a daemon has told what profile it has.
bool is_answer(uint32_t status) {
  return status == CLSKIVEO_OK || status == CLSKIVEO_DUPLICATE || status == CLSKIVEO_TOO_OLD;
}
bool is_silence(uint32_t status) {
  return status == CLSKIVEO_NO_DAEMON || status == CLSKIVEO_CALL_AGAIN || status == CLSKIVEO_COMM_TIMEOUT ||
         status == CLSKIVEO_COMM_ERR || status == CLSKIVEO_TIMEOUT;
}

// Where several daemons announce themselves for one host, each gets five seconds to answer, or two where
// there are too many for that. Only when all are silent they get a minute: the right one may be busy.
constexpr size_t kFew = 8, kMostAtOnce = 128;
constexpr uint32_t kShortLimit = 2000, kLimit = 5000, kLongLimit = 60'000;  // milliseconds

/// Does some work for each number below `count`, with up to `most` threads.
void for_each_at_once(size_t count, size_t most, const std::function<void(size_t)>& work) {
  std::atomic<size_t> next = 0;
  const auto take_turns = [&] {
    for (size_t i = next++; i < count; i = next++) work(i);
  };
  std::vector<std::thread> helpers;
  helpers.reserve(std::min(count, most));
  try {
    while (helpers.size() + 1 < std::min(count, most)) helpers.push_back(start_thread(take_turns));
  } catch (const std::exception&) {  // there may be no more: fewer do it
  }
  take_turns();
  for (std::thread& helper : helpers) helper.join();
}

void trace_profile(const Context& context, const char* function, Profile* profile) {
  if (!context.wants(6)) return;
  if (!profile) return context.trace(function, 6, "null profile");
  clskiveo_Txml(context.handle, function, 6, context.xml.get(), "rprofile", &profile->document(), 0);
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

void HostErrors::record_refusal(size_t host, uint32_t status, const char* name) {
  if (errors_.empty()) return;
  OwnedErrors errors(clskErrCreate());
  clskErrRecordPrintf(errors.get(), "VOREL", nullptr, "kiveo", __func__,
                      "Result: (%u) %s. The profile was not taken by host \"%s\"", status,
                      clskiveo_getErrStr(status), name);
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

std::vector<Service> clskiveo_vorel_discoHosts(const Context& context,
                                               const std::optional<std::string>& cluster, HostNames hosts,
                                               uint32_t seconds, uint32_t tries) {
  const auto count = static_cast<uint32_t>(hosts.size());
  if (!hosts.empty()) trace_hosts(context, __func__, 0, "Cluster " + cluster.value_or(""), hosts);
  try {
    auto daemons = find_services(
        context, {.limit = seconds * 1000, .tries = tries, .cluster = cluster, .hosts = known_names(hosts)});
    KIVEO_TRACE(context, 0, "found %d entries for remote %u hosts", int(daemons.size()), count);
    for (const Service& daemon : daemons) KIVEO_TRACE(context, 0, "  si %s\n", daemon.text.c_str());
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
                         HostErrors errors, const Patience& patience)
    : context_(std::move(context)),
      cluster_(cluster),
      hosts_(hosts),
      waits_(patience.waits),
      errors_(errors) {
  for (Service& found :
       clskiveo_vorel_discoHosts(*context_, cluster, hosts, patience.seconds, patience.tries)) {
    if (!found.url.empty())
      daemons_.push_back({std::move(found.node), std::move(found.url), std::move(found.text)});
  }
}

void RemoteHosts::must_be_complete() {
  if (clskiveo_vorel_checkAllHostsFound()) return;
  record_message(kHostsNotFound);
  KIVEO_FAIL(*context_, CLSKIVEO_NOT_FOUND,
             "Some hosts requested for Kiveo operation were not found in discovery results (found %u of %u).",
             unsigned(daemons_.size()), count());
}

bool RemoteHosts::clskiveo_vorel_checkAllHostsFound() {
  bool all_found = true;
  for (size_t i = 0; i < hosts_.size(); ++i) {
    const char* const host = hosts_[i];
    if (!host && !daemons_.empty()) {
      clskThrRecordPrintf("VOREL", nullptr, "kiveo", __func__,
                          "Result: (%u) %s. Null hostname (%u) is not valid for discovery.",
                          uint32_t(CLSKIVEO_BAD_HOST), clskiveo_getErrStr(CLSKIVEO_BAD_HOST), unsigned(i));
      continue;
    }
    if (std::ranges::any_of(daemons_, [&](const Daemon& daemon) { return iequals(daemon.host, host); }))
      continue;
    KIVEO_TRACE(*context_, 0, "Host \"%s\" was not found in discovery results.", host ? host : "");
    errors_.record(i, kHostNotFound, host ? host : "");
    all_found = false;
  }
  KIVEO_TRACE(*context_, 5, "EXIT returns %s %s", all_found ? "TRUE" : "FALSE", "");
  return all_found;
}

std::vector<RemoteHosts::Answer> RemoteHosts::clskiveo_vorel_callHosts(uint32_t type, clskiveop* handle,
                                                                       bool stops) {
  const std::shared_ptr<Profile> profile = handle ? look_up<Profile>(handle) : nullptr;
  std::vector<Answer> answers(hosts_.size());
  uint32_t failures = 0;
  for (size_t i = 0; i < hosts_.size() && !(stops && failures > 0); ++i) {
    answers[i] = clskiveo_vorel_callHost(i, type, profile);
    failures += answers[i].left_errors;
  }
  clskThrClear();
  if (failures == 0) return answers;
  KIVEO_TRACE_RESULT(*context_, 0, CLSKIVEO_ERR, "%u Error(s) ccured while trying %s on %d remote hosts",
                     failures, type_text(type), int(count()));
  if (type == CLSKIVEOM_GET_PROFILE) record_message(kGetsFailed);
  return answers;
}

RemoteHosts::Reply RemoteHosts::call(const Daemon& daemon, uint32_t type,
                                     const std::shared_ptr<Profile>& given, uint32_t limit) {
  clskThrClear();
  Reply reply;
  reply.status = result_of([&] {
    // Nobody else may look at a profile while it's verified.
    const auto profile = given && limit ? std::make_shared<Profile>(*given) : given;
    const DaemonReply received =
        call_daemon(context_, {.type = type,
                               .url = daemon.url,
                               .discovery = daemon.text,
                               .profile = profile,
                               .wants_profile = true,
                               .alerts = limit == 0,  // of strangers there may be many
                               .limit = limit,
                               .claims = own_claims(*context_)});
    reply.profile = received.profile;
    if (reply.profile) {
      // Strangers can have signed profiles of other clusters.
      const std::string* const name = reply.profile->value("ClusterName");
      if (!name || !iequals(*name, cluster_)) throw Failure(CLSKIVEO_BAD_PROFILE);
      reply.digest = signed_digest(*reply.profile);
    }
    const bool has_sent = has_taken(received.status) && (type == CLSKIVEOM_PUT_PROFILE || !reply.profile);
    Profile* const current = has_sent ? profile.get() : reply.profile.get();
    if (current) reply.sequence = current->sequence().value;
    return type == CLSKIVEOM_GET_PROFILE && reply.profile ? uint32_t(CLSKIVEO_OK) : received.status;
  });
  KIVEO_TRACE_RESULT(*context_, 3, reply.status, "clskiveo_profileCallSi %s from \"%s\" completed",
                     type_text(type), daemon.text.c_str());
  trace_profile(*context_, __func__, reply.profile.get());
  if (!is_answer(reply.status)) trace_recorded_errors(reply.status);
  if (clskThrGetCount() > 0) reply.errors.reset(clskThrToErr(nullptr));
  clskThrClear();
  return reply;
}

std::vector<RemoteHosts::Reply> RemoteHosts::call_all(const std::vector<Daemon*>& daemons, uint32_t type,
                                                      const std::shared_ptr<Profile>& profile,
                                                      uint32_t limit) {
  const size_t count = daemons.size(), at_once = context_->is_threaded() ? kMostAtOnce : 1;
  const bool are_many = count > std::max(at_once, kFew);
  std::vector<Reply> replies(count);
  for_each_at_once(count, at_once, [&](size_t i) {
    const bool hurries = are_many || daemons[i]->was_silent;
    replies[i] = call(*daemons[i], type, profile, hurries ? kShortLimit : limit);
  });
  const bool is_answered = std::ranges::any_of(replies, is_answer, &Reply::status);
  for (size_t i = 0; i < count; ++i) daemons[i]->was_silent = is_answered && is_silence(replies[i].status);
  return replies;
}

/// Asks all daemons of a host, and makes one answer of theirs.
RemoteHosts::Answer RemoteHosts::clskiveo_vorel_callHost(size_t host, uint32_t type,
                                                         const std::shared_ptr<Profile>& profile) {
  const char* const name = hosts_[host] ? hosts_[host] : "";
  std::vector<Daemon*> daemons;
  for (Daemon& daemon : daemons_) {
    if (iequals(daemon.host, name)) daemons.push_back(&daemon);
  }
  const bool is_one = daemons.size() == 1;
  std::vector<Reply> replies = call_all(daemons, type, profile, !waits_ ? kShortLimit : is_one ? 0 : kLimit);
  const bool are_silent = std::ranges::all_of(replies, is_silence, &Reply::status);
  if (are_silent && waits_ && !is_one) replies = call_all(daemons, type, profile, kLongLimit);
  if (std::ranges::any_of(replies, is_answer, &Reply::status)) return choose_answer(replies, type);

  // Who says why tells more than those who are silent.
  const auto reason = std::ranges::find_if_not(replies, is_silence, &Reply::status);
  Reply failure;
  if (!replies.empty()) failure = std::move(reason != replies.end() ? *reason : replies.front());
  KIVEO_TRACE_RESULT(
      *context_, 0, failure.status, "%s failed on \"%s\" %s %s", type_text(type), name,
      daemons.empty() ? "" : "advertised as:", daemons.empty() ? "" : daemons.front()->text.c_str());
  if (type == CLSKIVEOM_GET_PROFILE) {
    if (!failure.errors) failure.errors.reset(clskErrCreate());
    record(failure.errors.get(), kGetFailed, name);
  }
  const bool left_errors = failure.errors != nullptr;
  errors_.put(host, std::move(failure.errors));
  return {.status = failure.status, .left_errors = left_errors};
}

/// What a host says whose daemons have answered: that of them which has the newest profile.
RemoteHosts::Answer RemoteHosts::choose_answer(const std::vector<Reply>& replies, uint32_t type) {
  const auto is_better = [](const Reply& a, const Reply& b) {
    if (a.sequence != b.sequence) return newer_sequence(a.sequence, b.sequence) == a.sequence;
    return has_taken(a.status) && !has_taken(b.status);
  };
  const Reply* chosen = nullptr;
  for (const Reply& reply : replies) {
    if (is_answer(reply.status) && (!chosen || is_better(reply, *chosen))) chosen = &reply;
  }
  const bool is_disputed = std::ranges::any_of(replies, [&](const Reply& reply) {
    if (type == CLSKIVEOM_PUT_PROFILE) return !is_silence(reply.status) && !has_taken(reply.status);
    return is_answer(reply.status) && reply.digest != chosen->digest;
  });
  return {.status = chosen->status,
          .sequence = chosen->sequence,
          .digest = chosen->digest,
          .profile = OwnedProfile(chosen->profile ? add_profile(chosen->profile) : nullptr),
          .is_disputed = is_disputed};
}

}  // namespace qvx::profile
