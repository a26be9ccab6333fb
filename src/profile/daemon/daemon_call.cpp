/*
 * Carries one request to a daemon from start to end and turns the answer into a status, a profile
 * or a Failure. call_daemon fills in a missing URL, checks and claims the profile to be sent, lets
 * ask() exchange the messages, has judge() sort the result, and only then takes the profile out of
 * the reply. The address of this node's daemon is kept in the context's `daemons`:
 * find_local_daemon stores it after a successful probe, and failures drop it so that the next
 * lookup probes again. end_local_daemon uses ask() directly, without the checks, reports and
 * alerts of call_daemon.
 */
#include "profile/daemon/daemon_call.h"

#include "base/exception_layer.h"
#include "profile/daemon/daemon_connection.h"
#include "profile/daemon/message_words.h"
#include "profile/keys/signing.h"
#include "qvx/clsk_thr.h"

namespace qvx::profile {
namespace {

constexpr size_t kLongestUrl = 255;
constexpr int kNoLocalDaemon = 2303, kInvalidProfile = 2304;

/// What a reply's result means, and whether its profile may be handed out.
DaemonReply judge(const clskiveom_msgparts& parts) {
  // The first four results return, so that a profile that came with them can still be handed out
  // beside a status other than CLSKIVEO_OK: after CLSKIVEOM_TOO_OLD the caller gets that status
  // and the daemon's profile. The others throw, and a profile in such a reply is dropped, because
  // call_daemon takes it only after this has returned. A result not listed counts as CLSKIVEO_ERR.
  switch (parts.result) {
    case CLSKIVEOM_OK:
    case CLSKIVEOM_TOO_OLD:
    case CLSKIVEOM_DUPLICATE:
    case CLSKIVEOM_NOT_SAVED:
      return {status_of_result(parts.result)};
    case CLSKIVEOM_BAD_SIGNATURE:
    case CLSKIVEOM_RETRY:
      throw Failure(status_of_result(parts.result));
    default:
      throw Failure(CLSKIVEO_ERR);
  }
}

/// Sends the request and returns what is said in the reply.
clskiveom_msgparts ask(Message& message, const DaemonCall& call) {
  const Context& context = message.context();
  // The type can come straight from a caller of the public functions, so it is checked here,
  // before anything is written into the message.
  const bool is_known =
      call.type == CLSKIVEOM_GET_PROFILE || call.type == CLSKIVEOM_PUT_PROFILE || call.type == CLSKIVEOM_KILL;
  if (!is_known) KIVEO_FAIL(context, CLSKIVEO_ERR, "Invalid message type %d", int(call.type));
  // A kill request carries no profile, even when the call holds one.
  const bool sends_profile = call.profile && call.type != CLSKIVEOM_KILL;
  message.write(
      {call.type, {}, call.flags, call.claims, sends_profile ? &call.profile->document() : nullptr});
  try {
    exchange(message, call.url.c_str(), call.profile, call.limit);
  } catch (const Failure& failure) {
    // Only traced here; the record and the forgetting of the daemon are left to call_daemon's own
    // handler, which sees the same Failure.
    KIVEO_TRACE_RESULT(context, 0, failure.status, "Error in %s SOAP exchange to callurl \"%s\".",
                       type_text(call.type), call.url.c_str());
    throw;
  }
  clskiveom_msgparts parts;
  const xml::Node& element = message.element(CLSKIVEOM_REPLY);
  const uint32_t status = read_parts(context, &element, parts);
  // A get that reports success without a profile is an error of its own, and is told apart before
  // the general complaint about a malformed reply.
  if (call.type == CLSKIVEOM_GET_PROFILE && parts.result == CLSKIVEOM_OK && !find_profile(element))
    KIVEO_FAIL(context, CLSKIVEO_ERR, "The daemon has sent no profile.");
  if (status != CLSKIVEO_OK) {
    KIVEO_FAIL(context, status, "malformed elt %p in kiveo-message %p; ignored",
               static_cast<const void*>(&element), static_cast<void*>(&message));
  }
  return parts;
}

/// The profile in a reply, checked if that is wanted.
std::shared_ptr<Profile> take_profile(const std::shared_ptr<Context>& context, const DaemonCall& call,
                                      std::unique_ptr<xml::Document> reply, xml::Node& element) {
  // The node `element` lies within the reply, so the new profile takes over the whole document
  // together with it.
  auto profile = std::make_shared<Profile>(context);
  profile->adopt(std::move(reply), element);
  if (!call.verifies) return profile;
  try {
    // No version is passed here, only the claimed cluster; a profile to be sent is checked against
    // the claimed version too.
    verify_for_call(*profile, call.claims.cluster.c_str(), nullptr);
  } catch (const Failure& failure) {
    KIVEO_TRACE_RESULT(*context, 0, failure.status, "kiveo call %s got invalid profile %p. call discarded.",
                       type_text(call.type), static_cast<void*>(profile.get()));
    if (call.alerts) context->alert(kInvalidProfile, {type_text(call.type), ""}, true);
    throw;
  }
  return profile;
}

void verify_what_is_sent(const Context& context, const DaemonCall& call) {
  try {
    verify_for_call(*call.profile, call.claims.cluster.c_str(), call.claims.version.c_str());
  } catch (const Failure& failure) {
    KIVEO_TRACE_RESULT(context, 0, failure.status,
                       "profile %p is invalid to use in kiveo %s call. call discarded.",
                       static_cast<void*>(call.profile.get()), type_text(call.type));
    context.alert(kInvalidProfile, {type_text(call.type), ""}, true);
    throw;
  }
}

void claim(const Context& context, DaemonCall& call) {
  // The failure is caught as a status first, so that what is thrown on carries a trace naming the
  // call type and the profile.
  const uint32_t status = result_of([&] { complete(call.claims, context, call.profile.get()); });
  if (status != CLSKIVEO_OK) {
    KIVEO_FAIL(context, status, "failed to initialize claimed %s msg args for p=%p", type_text(call.type),
               static_cast<void*>(call.profile.get()));
  }
}

/// Leaves a record on the thread's error stack, and forgets a daemon that is gone.
void report_failure(const Context& context, const DaemonCall& call, uint32_t status) {
  const char* const name = clskiveo_getErrStr(status);
  // The layer lives until the end of this if statement, so it is still there while the record is
  // written; when it can't be started the record is left out and only the trace remains.
  if (const StartedLayer layer; layer) {
    clskThrRecordPrintf("VOREL", nullptr, "kiveo", "2239",
                        "Result: (%u) %s. Error %s (%u) occured while trying to %s from \"%s\" (\"%s\")",
                        status, name, name, status, type_text(call.type), call.url.c_str(),
                        call.discovery.c_str());
  }
  KIVEO_TRACE_RESULT(context, 0, status, "Error %s CALL to remote \"%s\" disco \"%s\"", type_text(call.type),
                     call.url.c_str(), call.discovery.c_str());
  // find_local_daemon returns a stored address without trying it, so a dead one must go, or later
  // calls would run into it again.
  if (status == CLSKIVEO_NO_DAEMON) context.daemons.forget(call.url);
}

}  // namespace

std::string local_daemon_url(const Context& context) {
  const std::string url = "ipc://KIVEOD_" + context.host;
  return context.has_test_options && context.is_test ? url + "_" + context.test_cluster : url;
}

std::string find_local_daemon(const Context& context) {
  // A stored address is returned as it is, without a new probe; whoever needs to know that the
  // daemon still runs must clear it first, as get_offline does.
  std::string url = context.daemons.get(Daemon::local);
  if (!url.empty()) return url;
  url = local_daemon_url(context);
  // The fixed part has 13 characters, so outside a test environment a host name of up to 242 fits.
  if (url.size() > kLongestUrl) {
    KIVEO_TRACE(context, 0, "Error getting local KIVEOD address %s", url.c_str());
    throw Failure(CLSKIVEO_BUFSIZ);
  }
  // The constructor throws when nothing answers, so the line that stores the URL is reached only
  // after a connection was made. The probe itself is closed on return; flags of 0 mean that no
  // other addresses are tried.
  const DaemonConnection probe(context, url.c_str(), nullptr, 0);
  context.daemons.set(Daemon::local, url);
  return url;
}

void end_local_daemon(const std::shared_ptr<Context>& context) {
  DaemonCall kill{.type = CLSKIVEOM_KILL, .url = find_local_daemon(*context)};
  // There is no profile to take anything from, so the claims are completed from the context alone.
  complete(kill.claims, *context, nullptr);
  Message message(context);
  uint32_t result;
  try {
    result = ask(message, kill).result;
  } catch (const Failure&) {
    // After a failed exchange neither stored address is relied on any longer; the next lookup has
    // to probe again.
    for (const Daemon daemon : {Daemon::local, Daemon::remote}) context->daemons.set(daemon, {});
    throw;
  }
  if (result != CLSKIVEOM_OK) throw Failure(CLSKIVEO_ERR);
}

Claims own_claims(const Context& context) {
  // Cluster and version stay empty here; callers that have a profile add them.
  return {.host = context.host, .authority = clskiveom_clskiveoid2authnam(context.identity)};
}

// The call is taken by value because its URL and claims are filled in on the way, and the final
// traces and reports show these filled-in values.
DaemonReply call_daemon(const std::shared_ptr<Context>& context, DaemonCall call) {
  const char* const type = type_text(call.type);
  KIVEO_TRACE(*context, 4,
              "%s p=%p to url \"%s\" disco \"%s\" flags=%u claimed- host:%s cname:%s seq:%s auth:%s ", type,
              static_cast<void*>(call.profile.get()), call.url.c_str(), call.discovery.c_str(), call.flags,
              call.claims.host.c_str(), call.claims.cluster.c_str(), call.claims.version.c_str(),
              call.claims.authority.c_str());
  Message message(context);
  DaemonReply reply;
  xml::Node* element;
  try {
    if (call.url.empty()) {
      try {
        call.url = find_local_daemon(*context);
      } catch (const Failure& failure) {
        KIVEO_TRACE_RESULT(*context, 0, failure.status, "No local kiveod found. %s request failed", type);
        context->alert(kNoLocalDaemon, {}, true);
        throw;
      }
    }
    // Checked before claim() runs, so the check gets the cluster and version as the caller gave
    // them, not as complete() leaves them.
    if (call.profile && call.verifies) verify_what_is_sent(*context, call);
    if (!call.profile && call.type == CLSKIVEOM_PUT_PROFILE) throw Failure(CLSKIVEO_NO_PROFILE);
    if (call.profile) claim(*context, call);
    const clskiveom_msgparts parts = ask(message, call);
    reply = judge(parts);
    // This points into the reply that `message` owns, so `message` must live until take_reply()
    // hands the document on.
    element = parts.profile;
  } catch (const Failure& failure) {
    report_failure(*context, call, failure.status);
    throw;
  }
  // Outside the try block: a reply whose profile turns out invalid still throws, but leaves no
  // record through report_failure and doesn't make the daemon forgotten.
  if (element && call.wants_profile)
    reply.profile = take_profile(context, call, message.take_reply(), *element);
  KIVEO_TRACE_RESULT(*context, 1, reply.status, "Successful %s CALL to remote \"%s\" disco \"%s\"", type,
                     call.url.c_str(), call.discovery.c_str());
  return reply;
}

}  // namespace qvx::profile
