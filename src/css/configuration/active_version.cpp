#include "css/configuration/backup.h"
#include "css/configuration/configuration.h"
#include "css/core/context.h"
#include "css/daemon/calls.h"
#include "css/daemon/time_limit.h"
#include "platform/release.h"
#include "qvx/clsss_config.h"
#include "qvx/clsss_votedisk.h"

namespace qvx::css {
namespace {

/// What isn't told by a code of its own has failed.
uint32_t plain(uint32_t code) {
  if (code == CLSSRET_SUCCESS) return code;
  return code == CLSSRET_NOMSG ? CLSSRET_24 : CLSSRET_FAILURE;
}

void push(clsssctx* context, const ConfigBlock& block, const char* version, uint32_t limit) {
  const uint32_t code = push_configuration(context, &block, limit);
  if (code == CLSSRET_24) {
    CSS_TRACE(0,
              "clsssSetActiveVersion: Cluster version of %s not accepted due to timeout on waiting for CSSD "
              "to respond",
              version);
  }
  must(code);
}

void back_up(const Context& context, const char* version) {
  constexpr uint32_t kBoth = CLSSS_BACKUP_CONFIGURATION | CLSSS_BACKUP_LEASES | CLSSS_BACKUP_NO_REGISTRY;
  const uint32_t code = code_of([&]() -> uint32_t {
    return back_up(context.global->daemon(), context.global->registry, kBoth) ? CLSSRET_SUCCESS
                                                                              : CLSSRET_FAILURE;
  });
  if (code != CLSSRET_SUCCESS) {
    CSS_FAIL(CLSSRET_REGISTRY,
             "clsssSetActiveVersion: Cluster version of %s configuration change was done successfully, but "
             "failed to back up the configuration.",
             version);
  }
  CSS_TRACE(0, "clsssSetActiveVersion: Cluster version of %s configuration change was backed up on pegra",
            version);
}

/// With the configuration lock held.
void raise_version(clsssctx* handle, const Context& context, uint32_t version, uint32_t limit) {
  const std::string text = release_text(version);
  ConfigBlock block;
  must(plain(code_of([&] { block = fetch_configuration(context.global->daemon()); })));
  if (version == block.active_version) {
    CSS_TRACE(0, "clsssSetActiveVersion: Cluster version of %s is already set for this node ", text.c_str());
    return;
  }
  if (version < block.active_version) {
    CSS_FAIL(CLSSRET_FAILURE,
             "clsssSetActiveVersion: New cluster version of %s cannot be lower than the current version of "
             "this node %s",
             text.c_str(), release_text(block.active_version).c_str());
  }
  block.active_version = version;
  push(handle, block, text.c_str(), limit);
  back_up(context, text.c_str());
}

}  // namespace
}  // namespace qvx::css

using namespace qvx::css;

uint32_t clsssSetActiveVersion(clsssctx* context, const uint32_t* version, uint32_t limit, uint32_t flags) {
  return on<Context>(context, [&](Context& found) -> uint32_t {
    constexpr uint32_t kLimited = 1;
    if (!version) return CLSSRET_BADARG;
    if (!(flags & kLimited)) limit = CLSSS_NO_LIMIT;
    const TimeLimit time(deadline_after(limit));
    if (const uint32_t code = plain(clsssConfigLock(context, CLSSS_LOCK_EXCLUSIVE))) return code;
    const uint32_t code = code_of([&] { raise_version(context, found, *version, limit); });
    clsssConfigUnlock(context, 0);
    return code;
  });
}
