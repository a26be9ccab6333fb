#include "profile/cluster/cluster_push.h"

#include <algorithm>

#include "base/exception_layer.h"
#include "platform/text.h"
#include "profile/document/profile_call.h"
#include "profile/keys/signing.h"
#include "qvx/clsk_thr.h"
#include "qvx/clskiveo_cluster.h"
#include "qvx/clskiveo_daemon.h"
#include "qvx/clskiveo_signature.h"
#include "rd/context.h"

using namespace qvx;
using namespace qvx::profile;

namespace {

constexpr uint32_t kSearchTime = 5, kPause = 5;  // seconds

/// What profiles the hosts have.
struct Holdings {
  uint32_t status = CLSKIVEO_OK;  ///< why they aren't known of all hosts
  uint32_t highest = 0;           ///< version
  OwnedProfile common = {};       ///< the cluster's
  std::string digest = {};        ///< of that
  bool differ = false;
};

/// The answer that has the cluster's profile: the newest, and of equally new ones that which most hosts have.
RemoteHosts::Answer& choose_common(std::vector<RemoteHosts::Answer>& answers) {
  const auto count = [&](const RemoteHosts::Answer& answer) {
    return std::ranges::count(answers, answer.digest, &RemoteHosts::Answer::digest);
  };
  return *std::ranges::min_element(answers, [&](const RemoteHosts::Answer& a, const RemoteHosts::Answer& b) {
    if (a.sequence != b.sequence) return newer_sequence(a.sequence, b.sequence) == a.sequence;
    return count(a) > count(b);
  });
}

Holdings clskiveo_vorel_get(RemoteHosts& hosts, bool stops) {
  const Context& context = hosts.context();
  auto answers = hosts.clskiveo_vorel_callHosts(CLSKIVEOM_GET_PROFILE, nullptr, stops);
  Holdings found;
  std::string summary;
  for (size_t i = 0; i < answers.size(); ++i) {
    const RemoteHosts::Answer& answer = answers[i];
    if (answer.status != CLSKIVEO_OK || answer.left_errors) {
      if (found.status != CLSKIVEO_OK) continue;
      found.status = answer.left_errors ? uint32_t(CLSKIVEO_ERR) : answer.status;
      KIVEO_TRACE_RESULT(context, 0, found.status, "GET profile error on node %d (%u)", int(i),
                         answer.status);
      continue;
    }
    found.highest = newer_sequence(found.highest, answer.sequence);
    summary += format("%s%s:%u", summary.empty() ? "" : ",", hosts.names()[i] ? hosts.names()[i] : "",
                      answer.sequence);
  }
  std::erase_if(answers, [](const RemoteHosts::Answer& answer) { return !answer.profile; });
  if (!answers.empty()) {
    RemoteHosts::Answer& common = choose_common(answers);
    const auto has_common = [&](const std::string& digest) { return digest == common.digest; };
    found.differ = !std::ranges::all_of(answers, has_common, &RemoteHosts::Answer::digest);
    found.digest = common.digest;
    found.common = std::move(common.profile);
  }
  if (found.status != CLSKIVEO_OK) {
    KIVEO_TRACE_RESULT(context, 0, found.status, "GET profile failed for %u nodes", hosts.count());
    context.alert(kGetsFailed, {}, true);
    return found;
  }
  KIVEO_TRACE(context, 3, "max cur profile version %u %ssame on all nodes: {%s}", found.highest,
              found.differ ? "NOT " : "", summary.c_str());
  if (found.differ) context.alert(kVersionsDiffer, {""}, true);
  return found;
}

/// Signs a profile with a new version and gives it to all hosts. Says whether it's certain that they have it:
/// not when one answers that it has this version already.
bool put(RemoteHosts& hosts, clskiveop* profile, uint32_t sequence, bool stops) {
  const Context& context = hosts.context();
  const std::string number = std::to_string(sequence);
  if (look_up<Profile>(profile)->sequence().value != sequence) {
    if (const uint32_t status = clskiveo_profileSetSequence(profile, number.c_str()))
      KIVEO_FAIL(context, status, "can't set push profile seq %u (%s)", sequence, number.c_str());
  }
  if (const uint32_t status = clskiveo_profileSign(profile, CLSKIVEO_PEER, 0, nullptr))
    KIVEO_FAIL(context, status, "can't sign the push profile seq:%u", sequence);

  const auto answers = hosts.clskiveo_vorel_callHosts(CLSKIVEOM_PUT_PROFILE, profile, stops);
  bool is_certain = true;
  uint32_t result = CLSKIVEO_OK;
  for (size_t i = 0; i < answers.size(); ++i) {
    const char* const name = hosts.names()[i] ? hosts.names()[i] : "";
    const uint32_t status = answers[i].status;
    if (status == CLSKIVEO_DUPLICATE) {
      is_certain = false;
      KIVEO_TRACE_RESULT(context, 3, status, "PUT got duplicate profile (seq %u) on host %s (%u), ignoring",
                         sequence, name, unsigned(i));
    } else if (status != CLSKIVEO_OK && result == CLSKIVEO_OK) {  // those behind it may not have been asked
      result = status;
      hosts.errors().record_refusal(i, status, name);
      KIVEO_TRACE_RESULT(context, 0, status, "PUT profile error on node %d (%u)", int(i), status);
    } else if (answers[i].is_disputed) {
      hosts.errors().record(i, kVersionsDiffer, name);
      KIVEO_TRACE(context, 0, "Several daemons announce themselves for host %s, and one refused.", name);
    }
  }
  if (std::ranges::any_of(answers, &RemoteHosts::Answer::left_errors))
    KIVEO_FAIL(context, CLSKIVEO_ERR, "PUT push profile failed for %u nodes", hosts.count());
  must(result);
  return is_certain;
}

struct Attempt {
  uint32_t status;
  uint32_t sequence;  ///< no host has a higher one
  bool was_checked = false;
};

/// Gives a profile to all hosts with a version above `highest`. When some don't say that they took it, what
/// they have then decides.
Attempt clskiveo_vorel_tryPush(RemoteHosts& hosts, clskiveop* profile, uint32_t highest, bool stops) {
  const Context& context = hosts.context();
  uint32_t own = 0;  // the caller may have raised it
  clskiveo_profileGetSequenceRef(profile, nullptr, &own);
  const uint32_t sequence = newer_sequence(highest == UINT32_MAX ? 1 : highest + 1, own);
  bool is_certain = false;
  const uint32_t status = result_of([&] { is_certain = put(hosts, profile, sequence, stops); });
  if (is_certain) {
    KIVEO_TRACE(
        context, 3,
        "1st PUSH returned success. Considering nodes updated to seq:%u on %u nodes, sleep+get skipped.",
        sequence, hosts.count());
    return {CLSKIVEO_OK, sequence};
  }
  if (status != CLSKIVEO_OK) {
    KIVEO_TRACE_RESULT(context, 0, status, "PUT profile (seq:%u  %u nodes) failed.", sequence, hosts.count());
    KIVEO_TRACE(context, 3, "sleeping %d sec before trying GET", int(kPause));
    context.wait(kPause * 1000);
  }
  KIVEO_TRACE(context, 3, "trying GET on %u nodes", hosts.count());
  Holdings found;
  bool have_it = false;
  const uint32_t result = result_of([&] {
    found = clskiveo_vorel_get(hosts, stops);
    have_it = !found.differ && found.highest == sequence &&
              found.digest == signed_digest(*look_up<Profile>(profile));
  });
  if (result != CLSKIVEO_OK) found.status = result;  // no memory: the old profile must go back all the same
  const uint32_t reached = newer_sequence(sequence, found.highest);
  if (found.status != CLSKIVEO_OK) {
    KIVEO_TRACE_RESULT(context, 0, found.status,
                       "GET profile (%u nodes) FAILED after PUT. Current state is unknown.", hosts.count());
  } else if (!have_it) {
    KIVEO_TRACE(context, 0, "PUSH profile UNSUCCESSFUL. ");
    return {CLSKIVEO_ERR, reached, true};
  } else {
    KIVEO_TRACE(context, 3, "PUSH profile SUCCEEDED, current seq %u", sequence);
  }
  return {found.status, reached, true};
}

std::string cluster_of(clskiveop* profile) {
  const std::string* const name = look_up<Profile>(profile)->value("ClusterName");
  if (!name) throw Failure(CLSKIVEO_NOT_FOUND);
  return *name;
}

std::unique_ptr<RemoteHosts> find_hosts(const std::shared_ptr<Context>& context, const std::string& cluster,
                                        HostNames names, HostErrors errors, uint32_t seconds) {
  try {
    auto hosts = std::make_unique<RemoteHosts>(context, cluster, names, errors,
                                               RemoteHosts::Patience{.seconds = seconds});
    hosts->must_be_complete();
    return hosts;
  } catch (const Failure& failure) {
    KIVEO_FAIL(*context, failure.status, "discovery failed for %u nodes", unsigned(names.size()));
  }
}

/// Whether the new profile was taken; if not, all hosts have the cluster's old one again. `step` names what
/// is being done, and nothing while the change is made. Throws Failure when it isn't known what they have.
bool push_or_roll_back(const std::shared_ptr<Context>& context, clskiveop* local,
                       const MakeChange& make_change, HostNames names, HostErrors errors, const char*& step) {
  std::unique_ptr<RemoteHosts> hosts;
  Holdings found;
  const uint32_t status = result_of([&] {
    step = "remote kiveod discovery";
    hosts = find_hosts(context, cluster_of(local), names, errors, kSearchTime);
    step = "remote kiveod get profile";
    found = clskiveo_vorel_get(*hosts, true);
    return found.status;
  });
  const char* const asking = std::exchange(step, nullptr);  // a change that can't be made is no failed push
  clskiveop* const new_profile = make_change(found.common.get());
  step = asking;
  must(status);
  // What the hosts get back has a new version, which the caller's own profile shows if it's the same. One
  // that he has changed since still has its old digest.
  Profile& old = *look_up<Profile>(local);
  const bool is_common = signed_digest(old) == found.digest &&
                         result_of([&] { verify_for_call(old, nullptr, nullptr); }) == CLSKIVEO_OK;
  clskiveop* const old_profile = is_common ? local : found.common.get();
  const Attempt push = clskiveo_vorel_tryPush(*hosts, new_profile, found.highest, true);
  if (push.status == CLSKIVEO_OK) {
    if (push.was_checked) hosts->errors().clear();  // of hosts that took it all the same
    return true;
  }

  step = "remote kiveod put-old profile";
  KIVEO_TRACE_RESULT(*context, 0, push.status,
                     "PUT new profile (seq:%u, %u nodes) failed. Will try to rollback to old profile. ",
                     push.sequence, hosts->count());
  const Attempt rollback = clskiveo_vorel_tryPush(*hosts, old_profile, push.sequence, false);
  if (rollback.status == CLSKIVEO_OK) return false;
  KIVEO_FAIL(*context, rollback.status,
             "PUT old profile (seq:%u, %u nodes) failed. Rollback to old profile FAILED, state may be "
             "inconsitent. ",
             rollback.sequence, hosts->count());
}

/// The first host that has another profile, or does not answer, decides.
uint32_t check_hosts(const std::shared_ptr<Context>& context, clskiveop* profile, HostNames names,
                     HostErrors errors, bool stops) {
  const uint32_t seconds = rd_cxGetGatherDelay(context->discovery.get());
  KIVEO_TRACE(*context, 0, "Using RD recommended discovery gather delay: %d secs", int(seconds));
  const std::string cluster = cluster_of(profile);
  const uint32_t sequence = look_up<Profile>(profile)->sequence().value;
  const std::string digest = signed_digest(*look_up<Profile>(profile));
  KIVEO_TRACE(*context, 3, "Given profile cluster \"%s\", sequence %u\n", cluster.c_str(), sequence);

  const auto hosts = find_hosts(context, cluster, names, errors, seconds);
  const auto answers = hosts->clskiveo_vorel_callHosts(CLSKIVEOM_GET_PROFILE, profile, stops);
  if (std::ranges::any_of(answers, &RemoteHosts::Answer::left_errors)) return CLSKIVEO_ERR;
  uint32_t result = CLSKIVEO_OK;
  for (size_t i = 0; i < answers.size(); ++i) {
    const RemoteHosts::Answer& answer = answers[i];
    uint32_t status = answer.status;
    const bool has_another = answer.profile && (answer.sequence != sequence || answer.digest != digest);
    if (has_taken(status) && has_another) status = CLSKIVEO_TOO_OLD;
    if (status == CLSKIVEO_TOO_OLD || answer.is_disputed)
      hosts->errors().record(i, kVersionsDiffer, names[i] ? names[i] : "");
    if (result == CLSKIVEO_OK && status != CLSKIVEO_DUPLICATE) result = status;
  }
  return result;
}

void report_failed_push(const Context& context, uint32_t status, const char* step) {
  KIVEO_TRACE_RESULT(
      context, 0, status,
      "Error(s) occurred while trying to push Kiveo profile op=(%s). State may be inconsistent.", step);
  record_message(kPushFailed);
  context.alert(kPushFailed, {}, true);
}

}  // namespace

uint32_t qvx::profile::push_change(const std::shared_ptr<Context>& context, clskiveop* local,
                                   const MakeChange& make_change, HostNames hosts, clskErr** errors,
                                   uint32_t* pushed) {
  *pushed = 0;
  const ExceptionLayer layer;
  clskThrClear();
  return traced(*context, "clskiveo_vorel_ensuredSignAndPush", [&] {
    KIVEO_TRACE(*context, 3, "Using RD discovery gather delay: %d secs", int(kSearchTime));
    const HostErrors host_errors(errors, hosts.size());
    const char* step = "general error";
    const uint32_t status = result_of([&] {
      if (!local || !hosts.data() || hosts.empty()) throw Failure(CLSKIVEO_ERR);
      *pushed = push_or_roll_back(context, local, make_change, hosts, host_errors, step);
    });
    if (status != CLSKIVEO_OK && step) report_failed_push(*context, status, step);
    return status;
  });
}

void qvx::profile::find_all(const std::shared_ptr<Context>& context, clskiveop* local, HostNames hosts) {
  const ExceptionLayer layer;
  clskThrClear();
  const uint32_t status = result_of(
      [&] { find_hosts(context, cluster_of(local), hosts, HostErrors(nullptr, hosts.size()), kSearchTime); });
  if (status != CLSKIVEO_NOT_FOUND) return;  // a responder that refuses so many at once says nothing of hosts
  report_failed_push(*context, status, "remote kiveod discovery");
  throw Failure(status);
}

Survey qvx::profile::ask_all(const std::shared_ptr<Context>& context, clskiveop* local, HostNames hosts,
                             const std::function<bool(Profile&)>& is_so) {
  const ExceptionLayer layer;
  Survey survey{.all_agree = true, .is_complete = false};
  const uint32_t status = result_of([&] {
    RemoteHosts daemons(context, cluster_of(local), hosts, HostErrors(nullptr, hosts.size()),
                        {.seconds = 1, .tries = 1, .waits = false});
    const auto answers = daemons.clskiveo_vorel_callHosts(CLSKIVEOM_GET_PROFILE, nullptr, false);
    const auto has_profile = [](const RemoteHosts::Answer& answer) { return answer.profile != nullptr; };
    survey.is_complete = std::ranges::all_of(answers, has_profile);
    for (const RemoteHosts::Answer& answer : answers) {
      if (answer.status == CLSKIVEO_MEMORY) throw Failure(CLSKIVEO_MEMORY);
      if (answer.profile && !is_so(*look_up<Profile>(answer.profile.get()))) survey.all_agree = false;
    }
  });
  clskThrClear();
  if (status == CLSKIVEO_MEMORY) throw Failure(status);
  return survey;
}

uint32_t clskiveo_vorel_ensuredSignAndPush(clskiveop* old_profile, clskiveop* new_profile, uint32_t count,
                                           const char* const* hosts, clskErr** errors, uint32_t* pushed) {
  *pushed = 0;
  if (!new_profile) return CLSKIVEO_ERR;
  return push_change(
      look_up<Profile>(new_profile)->shared_context(), old_profile, [&](clskiveop*) { return new_profile; },
      {hosts, count}, errors, pushed);
}

uint32_t clskiveo_vorel_checkHosts(clskiveocx* handle, clskiveop* profile, uint32_t count,
                                   const char* const* hosts, clskErr** errors, uint32_t flags) {
  const auto context = look_up<Context>(handle);
  const ExceptionLayer layer;
  clskThrClear();
  return traced(*context, __func__, [&]() -> uint32_t {
    const HostErrors host_errors(errors, count);
    if (!profile || !hosts || count == 0) return CLSKIVEO_ERR;
    return check_hosts(context, profile, {hosts, count}, host_errors, flags & 1);
  });
}

uint32_t clskiveo_vorel_checkMatch(clskiveocx* context, clskiveop* profile, const char* host) {
  const ExceptionLayer layer;
  const uint32_t status =
      host ? clskiveo_vorel_checkHosts(context, profile, 1, &host, nullptr, 0) : uint32_t(CLSKIVEO_ERR);
  if (status == CLSKIVEO_OK) return status;
  KIVEO_TRACE_RESULT(*look_up<Context>(context), 0, status,
                     "Error occurred while trying to match profile on host \"%s\" ", host ? host : "");
  trace_recorded_errors(status);
  return status;
}

uint32_t clskiveo_vorel_gethosts(clskiveocx* handle, uint32_t most, char** hosts, uint32_t* count,
                                 const char* cluster, uint32_t seconds) {
  const auto context = look_up<Context>(handle);
  const ExceptionLayer layer;
  clskThrClear();
  std::fill_n(hosts, most, nullptr);
  *count = 0;
  return traced(*context, __func__, [&]() -> uint32_t {
    std::vector<std::string> names;
    try {
      for (Service& daemon : clskiveo_vorel_discoHosts(
               *context, cluster ? std::optional<std::string>(cluster) : std::nullopt, {}, seconds)) {
        if (std::ranges::find(names, daemon.node) == names.end()) names.push_back(std::move(daemon.node));
      }
    } catch (const Failure& failure) {
      record_message(kDiscoveryFailed);
      KIVEO_FAIL(*context, failure.status, "Error(s) ccured while trying to discover Kiveo hosts. %s", "");
    }
    if (names.empty()) return CLSKIVEO_NOT_FOUND;
    *count = static_cast<uint32_t>(names.size());
    const std::lock_guard lock(context->discovery_mutex);
    const auto discovery = HandleTable<rd_cx, rd::Context>::only().find(context->discovery.get());
    for (size_t i = 0; i < std::min<size_t>(names.size(), most); ++i) hosts[i] = discovery->copy(names[i]);
    return names.size() > most ? CLSKIVEO_BUFSIZ : CLSKIVEO_OK;
  });
}
