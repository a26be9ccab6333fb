#include "css/configuration/backup.h"
#include "css/configuration/configuration.h"
#include "css/configuration/voting_file_list.h"
#include "css/core/context.h"
#include "css/daemon/ask.h"
#include "css/daemon/calls.h"
#include "css/daemon/daemon_attribute.h"
#include "qvx/clsss_config.h"
#include "qvx/clsss_votedisk.h"

// The exported functions that change, format and back up voting files.

namespace qvx::css {
namespace {

constexpr uint32_t kMayLackFiles = 1;  ///< the node mode in which a cluster may have no voting files

/// The configuration that is in force. Traces a failure.
ConfigBlock fetch_configuration(const Context& context, const char* function) {
  try {
    return fetch_configuration(context.global->daemon());
  } catch (const Failure& failure) {
    CSS_FAIL(failure.code, "%s: failed to retrieve current configuration, return code %d\n", function,
             int(failure.code));
  }
}

/// The configuration to be changed. A cluster without voting files has its settings from the registry;
/// without a backup there, the daemon's own hold. They must not be taken for the cluster's when it can't be
/// read.
ConfigBlock current_configuration(const Context& context) {
  const ConfigBlock current = fetch_configuration(context, "clsssVoteDiskUpdate");
  if (context.global->node_mode != kMayLackFiles || current.file_count > 0) return current;
  std::optional<ConfigBlock> settings;
  const uint32_t code = code_of([&] { settings = settings_in_registry(context.global->registry); });
  if (!settings) {
    const uint32_t reason = code == CLSSRET_SUCCESS ? uint32_t(CLSSRET_REGISTRY) : code;  // it has no backup
    CSS_TRACE(0, "clsssVoteDiskUpdate: failed to retrieve current configuration from PEGRA, return code %d\n",
              int(reason));
    must(code);
    return current;
  }
  CSS_TRACE(0,
            "clsssConfigPegraRetrieve: misscount(%u), reboot latency(%u), long I/O timeout(%u), diagnostic "
            "wait time(%u) Unique voting files(%u)",
            settings->misscount, settings->reboot_latency, settings->disk_timeout, settings->diagnostic_wait,
            settings->file_count);
  return *settings;
}

/// The leases for a new voting file of a cluster that has none. Empty when they can't be had: voting files
/// are also made anew when the registry is gone.
std::string leases_for_format(const Context& context) {
  if (context.global->node_mode != kMayLackFiles) return {};
  try {
    if (fetch_configuration(context, "clsssVoteDiskFormat").file_count > 0) return {};
  } catch (const Failure&) {
    return {};
  }
  uint32_t code = CLSSRET_REGISTRY;
  try {
    if (const auto leases = leases_in_registry(context.global->registry)) {
      CSS_TRACE(0, "clsssVoteDiskFormat: succ to obtain backuped Lease from CSSD with size %d",
                int(leases->size()));
      return *leases;
    }
  } catch (const Failure& failure) {
    code = failure.code;
  }
  CSS_TRACE(0, "clsssVoteDiskFormat: Fails to obtain backuped Lease from CSSD with error code %d", int(code));
  return {};
}

void begin_format(const Context& context, const char* cluster_id, uint32_t cluster_id_size,
                  uint32_t block_size, clsscfgfmt** format) {
  const std::string leases = leases_for_format(context);
  const void* const data = leases.empty() ? nullptr : leases.data();
  CSS_TRACE(0, "clsssVoteDiskFormat: call clsscfgfmtbegin with leasedata %p, size %d", data,
            int(leases.size()));
  const auto id_size = uint16_t(cluster_id_size);
  const uint32_t failure =
      clsscfgVFFormatBegin(format, block_size, nullptr, nullptr, data, uint32_t(leases.size()), nullptr,
                           nullptr, 0, cluster_id, &id_size, 0);
  if (failure) {
    CSS_FAIL(CLSSRET_FAILURE, "clsssVoteDiskFormat: Failed to format the Voting Disk with error code %d",
             int(failure));
  }
  CSS_TRACE(0, "clsssVoteDiskFormat: succ-ly format the Voting Disk");
}

uint32_t yes_or_no(uint32_t code) { return code == 0 ? 0 : 1; }

}  // namespace
}  // namespace qvx::css

using namespace qvx;
using namespace qvx::css;

uint32_t clsssvotedisk(clsssctx* context, uint32_t operation, uint32_t disk, const char* name) {
  static constexpr Outcome kOutcomes[] = {
      {kDone, CLSSRET_SUCCESS, 0, "clsssvotedisk: successfully changed voting disk %d/%s\n"},
      {kNotSupported, CLSSRET_NOTSUPPORTED, 0,
       "clsssvotedisk: version incompatability on some node for disk change operation (%d/%s)\n"},
      {kRejected, CLSSRET_8, 0, "clsssvotedisk: disk change rejected for (%d/%s)\n"},
      {kInternalError, CLSSRET_FAILURE, 0,
       "clsssvotedisk: internal server error processing change (%d/%s)\n"},
      {kOtherStatus, CLSSRET_FAILURE, 0, "clsssvotedisk: failure %d changing voting disk %d/%s\n",
       Tell::status_first}};
  static constexpr Question kChange{kChangeVotingFile, "clsssvotedisk: RPC failure, rc %d\n", kOutcomes};
  constexpr uint16_t kFixedSize = 328;

  return code_of([&] {
    const auto found = look_up<Context>(context, CLSSRET_FAILURE);
    if (operation < 1 || operation > 3) throw Failure(CLSSRET_BADARG);
    Request request(kChange.type);
    request.u32(kFixedSize).u32(operation).u32(disk).at(kFixedSize - 4);
    if (name) {
      request.u16(kFixedSize).size(std::strlen(name) + 1).text(name);
    } else {
      request.u32(0);
    }
    ask(found->global->daemon(), kChange, std::move(request), {disk, name ? name : ""});
  });
}

uint32_t clsssVoteDiskUpdateX(clsssctx* context, const char* const* removed, uint32_t removed_count,
                              const char* const* added, uint32_t added_count, uint32_t flags,
                              uint32_t profile_sequence) {
  return on<Context>(context, [&](Context& found) {
    const bool may_lack_files = found.global->node_mode == kMayLackFiles;
    const bool purges = flags & CLSSS_VOTEDISK_PURGE;
    if (purges && added_count == 0 && !may_lack_files) {
      CSS_FAIL(CLSSRET_BADARG,
               "clsssVoteDiskUpdate: Purge of existing voting files requested, but no voting files added.  "
               "Change rejected\n");
    }
    if (flags > CLSSS_VOTEDISK_PURGE)
      CSS_FAIL(CLSSRET_BADARG, "clsssVoteDiskUpdate: unsupported flag(s) passed, 0x%x", flags);
    if ((removed_count > 0 && !removed) || (added_count > 0 && !added)) throw Failure(CLSSRET_BADARG);
    const FileChange change{.removed = {removed, removed_count},
                            .added = {added, added_count},
                            .purges = purges,
                            .may_remove_all = may_lack_files,
                            .profile_sequence = profile_sequence};
    const ConfigBlock changed = change_files(current_configuration(found), change);
    return push_configuration(context, &changed, CLSSS_NO_LIMIT);
  });
}

uint32_t clsssVoteDiskUpdate(clsssctx* context, const char* const* removed, uint32_t removed_count,
                             const char* const* added, uint32_t added_count, uint32_t flags) {
  constexpr uint32_t kUsualSequence = 1234;
  return clsssVoteDiskUpdateX(context, removed, removed_count, added, added_count, flags, kUsualSequence);
}

uint32_t clsssVoteDiskFormat(clsssctx* context, clsscfgfmt** format, uint32_t block_size) {
  return on<Context>(context, [&](Context& found) {
    if (!format) throw Failure(CLSSRET_BADARG);
    *format = nullptr;
    char cluster_id[CLSSCFG_CLUSTER_ID_SIZE];
    uint32_t size = sizeof cluster_id;
    const uint32_t failure = clsssGetClusterGUID(context, cluster_id, &size, 0);
    if (failure) {
      CSS_FAIL(failure, "clsssVoteDiskFormat: Fails to obtain Cluster GUID from CSSD with error code %d",
               int(failure));
    }
    begin_format(found, cluster_id, size, block_size, format);
  });
}

uint32_t clsssVoteDiskFormatSize(clsscfgfmt* format, uint32_t* blocks, uint32_t* ratio) {
  return yes_or_no(clsscfgVFFormatSize(format, blocks, ratio));
}
uint32_t clsssVoteDiskFormatBlock(clsscfgfmt* format, void* block, uint32_t number) {
  constexpr uint32_t kNewFile = 2;
  return yes_or_no(clsscfgVFFormatBlock(format, block, number, kNewFile));
}
uint32_t clsssVoteDiskFormatVDIN(clsscfgfmt* format, const char** id) {
  return yes_or_no(clsscfgVFFormatVDIN(format, id));
}
uint32_t clsssVoteDiskFormatDone(clsscfgfmt* format) { return yes_or_no(clsscfgVFFormatEnd(format)); }

uint32_t clsssVoteDiskBack(clsssctx* context, clsssvdbackup* backup, uint32_t flags) {
  if (backup) *backup = {};
  const uint32_t code = on<Context>(context, [&](Context& found) {
    if (!backup) throw Failure(CLSSRET_BADARG);
    const Backup fetched = fetch_backup(found.global->daemon(), flags);
    if (flags & CLSSS_BACKUP_CONFIGURATION) {
      backup->configuration = found.copy(fetched.configuration);
      backup->configuration_size = uint32_t(fetched.configuration.size());
    }
    if (!fetched.leases.empty()) {
      backup->leases = found.copy(fetched.leases);
      backup->leases_size = uint32_t(fetched.leases.size());
    }
  });
  if (code != CLSSRET_SUCCESS) clsssVoteDiskBackFree(context, backup);
  return code;
}

uint32_t clsssVoteDiskBackFree(clsssctx* context, clsssvdbackup* backup) {
  return on<Context>(context, [&](Context& found) {
    if (!backup) return;
    found.release(backup->configuration);
    found.release(backup->leases);
    *backup = {};
  });
}

uint32_t clsssBackupVDPEGRA(clsssctx* context, uint32_t flags) {
  return yes_or_no(on<Context>(context, [&](Context& found) -> uint32_t {
    return back_up(found.global->daemon(), found.global->registry, flags) ? CLSSRET_SUCCESS : CLSSRET_FAILURE;
  }));
}
