#include "css/configuration/backup.h"

#include <algorithm>
#include <span>
#include <system_error>

#include "css/daemon/ask.h"
#include "css/daemon/calls.h"
#include "platform/clock.h"
#include "platform/state_dir.h"
#include "platform/text.h"
#include "qvx/clsss_votedisk.h"

namespace qvx::css {
namespace {

constexpr char kConfigurationKey[] = "SYSTEM.css.backup_cin", kLeasesKey[] = "SYSTEM.css.backup_lease";

/// Of the keys that a backup lacks. Their owners may have made any number.
constexpr size_t kMostNamed = 20;

uint32_t level_of(ClusterRegistry& registry) {
  const std::lock_guard lock(registry.mutex);
  return registry.open().level();
}

/// Says whether the copy is whole.
bool copy_registry(ClusterRegistry& registry) {
  const DateStamp now = local_now();
  const std::string name = format("/cluster-%04d%02d%02d-%02d%02d%02d.%03d", now.year, now.month, now.day,
                                  now.hour, now.minute, now.second, now.millisecond);
  uint32_t code = uint32_t(KeyTrouble::io);
  try {
    const std::string copy = state_folder("registry_backups", 0700) + name;
    const KeyStore store(level_of(registry));  // of its own, since it may take long
    const std::vector<std::string> missing = store.back_up(copy);
    if (missing.empty()) {
      CSS_TRACE(0, "clsssBackupVDPEGRA:backup of voting file and pegra succeeded");
      return true;
    }
    const size_t named = std::min(missing.size(), kMostNamed);
    for (const std::string& key : std::span(missing).first(named))
      CSS_TRACE(0, "clsssBackupVDPEGRA: %s has no value in the backup", key.c_str());
    if (named < missing.size())
      CSS_TRACE(0, "clsssBackupVDPEGRA: %zu more keys have no value in the backup", missing.size() - named);
  } catch (const KeyStoreError& error) {
    code = error.code();
  } catch (const std::system_error&) {
    // There is no place for it.
  }
  CSS_TRACE(0, "clsssBackupVDPEGRA: Backup of voting file succeeded but failed to backup pegra - %d",
            int(code));
  return false;
}

}  // namespace

Backup fetch_backup(Connection& daemon, uint32_t flags) {
  static constexpr Outcome kOutcomes[] = {
      {kDone, CLSSRET_SUCCESS},
      {kOtherStatus, CLSSRET_FAILURE, 0, "clsssVoteDiskBack: Server returned with (%d)", Tell::status_first}};
  static constexpr Question kBackup{kReadBackup, "clsssBackVoteDisk: RPC failure, rc %d\n", kOutcomes};

  const bool wants_configuration = flags & CLSSS_BACKUP_CONFIGURATION;
  const bool wants_leases = flags & CLSSS_BACKUP_LEASES;
  Request request(kBackup.type);
  request.at(60).u32(wants_configuration | wants_leases << 1).at(80);
  const Reply reply = ask(daemon, kBackup, std::move(request));
  Backup backup;
  if (wants_configuration) backup.configuration = reply.bytes(reply.u32(68), reply.u32(64));
  if (wants_leases) backup.leases = reply.bytes(reply.u32(76), reply.u32(72));
  return backup;
}

bool back_up(Connection& daemon, ClusterRegistry& registry, uint32_t flags) {
  const Backup backup = fetch_backup(daemon, flags);
  if (flags & CLSSS_BACKUP_CONFIGURATION &&
      !clsssSetPEGRAKeys(registry, kConfigurationKey, backup.configuration)) {
    CSS_TRACE(0, "clsssBackupVDPEGRA: Failed to create and set pegra for cin backup");
    return false;
  }
  if (flags & CLSSS_BACKUP_LEASES && !clsssSetPEGRAKeys(registry, kLeasesKey, backup.leases)) {
    CSS_TRACE(0, "clsssBackupVDPEGRA: Failed to create and set pegra for lease backup");
    return false;
  }
  return flags & CLSSS_BACKUP_NO_REGISTRY || copy_registry(registry);
}

std::optional<ConfigBlock> settings_in_registry(ClusterRegistry& registry) try {
  const auto backup = find_in_registry(registry, kConfigurationKey);
  if (!backup) return std::nullopt;
  WireReader reader(backup->data);
  reader.skip(16);
  const uint32_t offset = reader.number<uint32_t>();
  WireReader settings(backup->data);
  settings.skip(offset);
  return read_settings(settings.bytes(ConfigBlock::kHeaderSize));
} catch (const WireError&) {
  throw Failure(CLSSRET_REGISTRY);
}

std::optional<std::string> leases_in_registry(ClusterRegistry& registry) {
  auto backup = find_in_registry(registry, kLeasesKey);
  if (!backup) return std::nullopt;
  return std::move(backup->data);
}

}  // namespace qvx::css
