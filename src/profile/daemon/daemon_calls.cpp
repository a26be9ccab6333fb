/*
 * Offers the daemon calls and the reading of cached profiles as functions on plain handles. Those
 * that send or fetch a profile describe their request in a lambda, which the template call() runs,
 * passes to call_daemon and answers with a new profile handle. Offline reading goes the other way:
 * it first makes sure that no local daemon answers, and only then reads the cache. The context's
 * stored daemon addresses are shared by all of this; the last functions ask for, clear or renew
 * them.
 */
#include "platform/text.h"
#include "profile/cache/caches.h"
#include "profile/daemon/daemon_call.h"
#include "profile/daemon/message_words.h"
#include "profile/document/profile_call.h"
#include "qvx/clskiveo_cache.h"
#include "qvx/clskiveo_daemon.h"
#include "qvx/clskiveo_tools.h"

using namespace qvx;
using namespace qvx::profile;

namespace {

constexpr int kNotGot = 2302;

// A null string becomes an empty one; as a URL, that makes call_daemon look for this node's
// daemon.
std::string text(const char* given) { return given ? given : ""; }

// A null handle is allowed and means that there is no profile; only others are looked up.
std::shared_ptr<Profile> profile_of(clskiveop* handle) { return handle ? look_up<Profile>(handle) : nullptr; }

/// Makes the call that `make_request` returns, and hands out what comes back.
template <class MakeRequest>
uint32_t call(const std::shared_ptr<Context>& context, const char* function, const MakeRequest& make_request,
              clskiveop** out) {
  // Cleared before anything can fail, so that callers can tell by the handle alone whether a
  // profile came, whatever the status says.
  if (out) *out = nullptr;
  return traced(*context, function, [&] {
    // Built within traced(), so that a Failure while making the request, such as a daemon that
    // isn't found, ends up as the returned status like one from the call itself.
    DaemonCall request = make_request();
    request.wants_profile = out != nullptr;
    const DaemonReply reply = call_daemon(context, std::move(request));
    if (out && reply.profile) {
      *out = add_profile(reply.profile);
      // The status may be other than CLSKIVEO_OK here, since a daemon that refuses can still send
      // its own profile.
      KIVEO_TRACE_RESULT(*context, 4, reply.status, "giving out p=%p", static_cast<void*>(*out));
    }
    return reply.status;
  });
}

/// Claims the version and the cluster that a profile names. What it lacks is only traced.
void claim_contents(Profile& profile, Claims& claims) {
  // Each claim is tried on its own, so one that fails doesn't stop the other: a profile without a
  // ClusterName still claims its sequence, and the cluster keeps the value it had.
  const auto attempt = [&](const char* missing, const auto& claim) {
    const uint32_t status = result_of(claim);
    if (status != CLSKIVEO_OK) {
      KIVEO_TRACE_RESULT(profile.context(), 0, status, "invalid profile p=%p - no %s",
                         static_cast<void*>(&profile), missing);
    }
  };
  attempt("seq", [&] { claims.version = *profile.sequence().text; });
  attempt("cluster name", [&] {
    const std::string* const name = profile.value("ClusterName");
    if (!name) throw Failure(CLSKIVEO_NOT_FOUND);
    claims.cluster = *name;
  });
}

uint32_t get_cached(const std::shared_ptr<Context>& context, uint32_t type, clskiveop** out) {
  auto profile = std::make_shared<Profile>(context);
  // A type of 0 stands for the current profile.
  profile->set_text(context->caches->read(type ? type : uint32_t(CLSKIVEO_CURRENT)));
  // Called only for its effect: if the text can't be made into a document, this fails before a
  // handle has been given out.
  profile->document();
  *out = add_profile(std::move(profile));
  return CLSKIVEO_OK;
}

uint32_t get_offline(const std::shared_ptr<Context>& context, clskiveop** out) {
  // Without this, find_local_daemon would return the stored address unprobed, and the cache would
  // stay closed after the daemon had ended.
  context->daemons.set(Daemon::local, {});  // it may have ended since it was found
  const uint32_t found = result_of([&] { find_local_daemon(*context); });
  if (found == CLSKIVEO_MEMORY) return found;  // a daemon may run all the same
  // This is the answer when a daemon was found: the cache isn't read then, and the caller is sent
  // to getProfile. If the search failed for any reason but memory, the status is replaced by that
  // of reading the cache.
  uint32_t status = CLSKIVEO_NO_PROFILE;
  if (found == CLSKIVEO_OK) {
    KIVEO_TRACE_RESULT(*context, 0, status,
                       "Can't get offline Kiveo service profile: local kiveod is up and running. Use "
                       "getProfile instead.");
  } else {
    status = result_of([&] { return get_cached(context, CLSKIVEO_CURRENT, out); });
  }
  if (status != CLSKIVEO_OK) {
    KIVEO_TRACE_RESULT(*context, 0, status, "Failed to get offline Kiveo service profile.");
  }
  return status;
}

/// Whether the caller administers the stack.
bool is_privileged(clskiveocx* context) {
  uint32_t privileged = 0;
  // A failed query throws instead of passing for "not privileged"; callers decide what that means.
  must(clskiveou_isPrivUser(context, &privileged));
  return privileged;
}

}  // namespace

// The same with no flags, so a failure also raises the alert.
uint32_t clskiveo_getProfile(clskiveocx* context, clskiveop** profile) {
  return clskiveo_getProfileEx(context, 0, profile);
}

uint32_t clskiveo_getProfileEx(clskiveocx* handle, uint32_t flags, clskiveop** profile) {
  constexpr uint32_t kSilent = 0x2;
  *profile = nullptr;
  const auto context = look_up<Context>(handle);
  return traced(*context, __func__, [&] {
    // The URL is looked up here rather than left empty, so a missing daemon fails before
    // call_daemon starts: its own alert and error record are skipped, and the one below is raised
    // instead.
    const auto make_request = [&] {
      return DaemonCall{.type = CLSKIVEOM_GET_PROFILE, .url = find_local_daemon(*context), .flags = flags};
    };
    const uint32_t status = call(context, __func__, make_request, profile);
    // A profile counts as success even if the daemon attached another status to it; that status is
    // dropped.
    if (*profile) return uint32_t(CLSKIVEO_OK);
    KIVEO_TRACE_RESULT(*context, 3, status, "Can't get Kiveo service profile from local Kiveo daemon %s",
                       context->daemons.get(Daemon::local).c_str());
    // The flag only silences the alert. The trace is still written, and the flags, this one
    // included, go to the daemon unchanged.
    if (!(flags & kSilent)) context->alert(kNotGot, {clskiveo_getErrStr(status), status_text(status)}, true);
    return status;
  });
}

// Reads the cache directly, whether or not a daemon runs.
uint32_t clskiveo_getCachedProfile(clskiveocx* handle, uint32_t type, clskiveop** profile) {
  *profile = nullptr;
  const auto context = look_up<Context>(handle);
  return traced(*context, __func__, [&] { return get_cached(context, type, profile); });
}

// The two unnamed numbers have no effect; the current profile is read, and only if no local daemon
// answers.
uint32_t clskiveo_getCachedProfileEx(clskiveocx* handle, uint32_t, uint32_t, clskiveop** profile) {
  *profile = nullptr;
  const auto context = look_up<Context>(handle);
  return traced(*context, __func__, [&] { return get_offline(context, profile); });
}

uint32_t clskiveo_getOfflineProfile(clskiveocx* handle, clskiveop** profile) {
  *profile = nullptr;
  const auto context = look_up<Context>(handle);
  return traced(*context, __func__, [&] {
    // Asked within traced(), so that a failed query is returned as a status too.
    if (is_privileged(handle)) return get_offline(context, profile);
    KIVEO_FAIL(*context, CLSKIVEO_PERMS, "Must be a privileged user to get an offline Kiveo profile.");
  });
}

// Unlike clskiveo_getProfileEx this goes to any URL, claims the own host and authority, and raises
// no alert of its own. As there, a profile that was received turns any status into CLSKIVEO_OK.
uint32_t clskiveo_reqProfile(clskiveocx* handle, uint32_t, const char* url, uint32_t, clskiveop** profile) {
  if (!profile) return CLSKIVEO_ERR;
  const auto context = look_up<Context>(handle);
  const auto make_request = [&] {
    return DaemonCall{.type = CLSKIVEOM_GET_PROFILE, .url = text(url), .claims = own_claims(*context)};
  };
  const uint32_t status = call(context, __func__, make_request, profile);
  return *profile ? uint32_t(CLSKIVEO_OK) : status;
}

// The status comes back as the daemon's answer gave it, so it may be an error while `reply` holds
// a profile; callers must look at both. With a null `reply` the daemon's profile is ignored.
uint32_t clskiveo_profileCallUrl(clskiveocx* handle, clskiveop* profile, const char* url,
                                 const char* discovery, uint32_t type, clskiveop** reply) {
  const auto context = look_up<Context>(handle);
  const auto make_request = [&] {
    DaemonCall request{.type = type,
                       .url = text(url),
                       .discovery = text(discovery),
                       .profile = profile_of(profile),
                       .claims = own_claims(*context)};
    if (request.profile) claim_contents(*request.profile, request.claims);
    return request;
  };
  return call(context, __func__, make_request, reply);
}

// The caller states each claim itself and nothing is read from the profile here. A `verify` of 0
// turns off both checks, that of the profile sent and that of the one received.
uint32_t clskiveo_profileCallUrlInt(clskiveocx* context, clskiveop* profile, const char* url,
                                    const char* discovery, uint32_t type, uint32_t flags, uint32_t verify,
                                    const char* host, const char* authority, const char* cluster,
                                    const char* version, clskiveop** reply) {
  const auto make_request = [&] {
    return DaemonCall{.type = type,
                      .url = text(url),
                      .discovery = text(discovery),
                      .profile = profile_of(profile),
                      .flags = flags,
                      .verifies = verify != 0,
                      .claims = {.host = text(host),
                                 .cluster = text(cluster),
                                 .authority = text(authority),
                                 .version = text(version)}};
  };
  return call(look_up<Context>(context), __func__, make_request, reply);
}

uint32_t clskiveo_profileUpdate(clskiveop* handle) {
  const auto profile = profile_of(handle);
  if (!profile) return CLSKIVEO_ERR;
  // With neither URL nor claims given, this goes to the local daemon, and call_daemon completes
  // the claims from the context and the profile.
  const auto make_request = [&] { return DaemonCall{.type = CLSKIVEOM_PUT_PROFILE, .profile = profile}; };
  return call(profile->shared_context(), __func__, make_request, nullptr);
}

uint32_t clskiveo_killServer(clskiveocx* handle) {
  const auto context = look_up<Context>(handle);
  return traced(*context, __func__, [&] {
    bool is_allowed = context->has_test_options && context->is_test;
    // In a test environment the query is skipped. Elsewhere a query that fails leaves `is_allowed`
    // false, so it counts as a refusal.
    result_of([&] { is_allowed = is_allowed || is_privileged(handle); });
    if (!is_allowed) {
      KIVEO_FAIL(*context, CLSKIVEO_PERMS,
                 "Must be a priveleged user or run in test environment to use kill");
    }
    // Looked up ahead of end_local_daemon to give a missing daemon its own message; other failures
    // are passed on by must(). The address is stored by then, so end_local_daemon doesn't probe a
    // second time.
    const uint32_t found = result_of([&] { find_local_daemon(*context); });
    if (found == CLSKIVEO_NO_DAEMON)
      KIVEO_FAIL(*context, found, "Can't find Kiveo service - nothing to kill.");
    must(found);
    end_local_daemon(context);
  });
}

// Tells only whether an address is stored; no daemon is contacted.
uint32_t clskiveoDaemonFound(clskiveocx* context, uint32_t local) {
  return look_up<Context>(context)->daemons.has(local ? Daemon::local : Daemon::remote);
}

// The next search for the local daemon has to probe again after this.
void clskiveoDaemonLost(clskiveocx* context, uint32_t local) {
  look_up<Context>(context)->daemons.set(local ? Daemon::local : Daemon::remote, {});
}

uint32_t clskiveo_getDaemon(clskiveocx* handle) {
  const auto context = look_up<Context>(handle);
  return traced(*context, __func__, [&] { find_local_daemon(*context); });
}

// Tells the name the local daemon would have, without checking that it runs.
uint32_t clskiveo_getDaemonLocalName(clskiveocx* handle, char* buffer, uint64_t size) {
  if (!buffer || size == 0) return CLSKIVEO_ERR;
  *buffer = '\0';
  const auto context = look_up<Context>(handle);
  return result_of([&] {
    const std::string url = local_daemon_url(*context);
    const bool is_whole = put(buffer, size, url);
    const bool has_part =
        is_whole || put(buffer, size, "ipc://KIVEOD_" + context->host) || put(buffer, size, "ipc://KIVEOD_");
    if (!has_part) *buffer = '\0';
    KIVEO_TRACE(*context, 3, "Local kiveo connect: '%s'", buffer);
    return is_whole ? CLSKIVEO_OK : CLSKIVEO_BUFSIZ;
  });
}
