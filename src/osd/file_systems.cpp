/*
 * Flushes the mounted disk file systems to storage and keeps the location of the cluster key store
 * in the context. Init stores that location as the context's volume. Sync flushes the volume
 * first, if there is one, and then goes through the list of mounts; its answer depends on the
 * mounts.
 */
#include <fcntl.h>

#include <cerrno>
#include <cstdlib>
#include <cstring>

#include "osd/context.h"
#include "platform/mounts.h"
#include "platform/registry/key_store.h"
#include "platform/unique_fd.h"
#include "qvx/scls_file.h"

using namespace qvx;

namespace {

// O_NONBLOCK keeps the open from waiting, for instance when the path leads to a pipe.
UniqueFd open_volume(const char* path) { return UniqueFd(::open(path, O_RDONLY | O_NONBLOCK | O_CLOEXEC)); }

bool sync_volume(const DiskMount& mount, slosError* error) {
  const char* const path = mount.place.c_str();
  // For a mount that is not seen no open is tried, so this value is what the error record gets.
  errno = ENXIO;  // when something else is found there
  const UniqueFd volume = mount.is_seen ? open_volume(path) : UniqueFd();
  if (!volume) {
    fail(error, kSystemCall, errno, "CreateFileW", "fssync3", "failed vol =[%s]", path);
  } else if (::syncfs(volume.get()) != 0) {
    fail(error, kSystemCall, errno, "FlushFileBuffers", "fssync2", "failed vol =[%s]", path);
  } else {
    return true;
  }
  return false;
}

}  // namespace

int scls_filesystems_init(scls_meta_ctx* context, slosError* error) try {
  if (!error) return SCLS_FAILURE;
  if (!context) return fail(error, kMisuse, 0, "badarg", "fsinit1", "invalid parameter");
  const std::string location = store_setup(StoreKind::cluster).location;
  char* const volume = ::strdup(location.c_str());
  if (!volume) throw std::bad_alloc();
  // In a context that is not valid yet the field may hold anything, so it is not freed. The copy
  // is made before this, so running out of memory leaves the old volume in place.
  if (is_valid(context)) std::free(context->volume);
  context->volume = volume;
  return SCLS_SUCCESS;
} catch (const KeyStoreError& failure) {
  return fail(error, kMisuse, 0, "prpegra_get_conf", "fsinit3", "failed [%u]", failure.code());
} catch (const std::bad_alloc&) {
  return fail(error, kMisuse, 0, "malloc", "fsinit2", "out of memory [%d]", 16);
}

int scls_filesystems_sync(scls_meta_ctx* context, slosError* error) try {
  if (!error) return SCLS_FAILURE;
  if (!context) return fail(error, kMisuse, 0, "badarg", "fssync1", "invalid parameter");
  if (is_valid(context) && context->volume) {
    if (const UniqueFd first = open_volume(context->volume)) ::syncfs(first.get());
  }
  bool all_done = true;
  // The &= does not cut short: after a failure the remaining mounts are still flushed.
  for (const DiskMount& mount : disk_mounts()) all_done &= sync_volume(mount, error);
  return all_done ? SCLS_SUCCESS : SCLS_FAILURE;
} catch (const std::system_error&) {
  ::sync();  // without a list of the file systems all of them
  return SCLS_SUCCESS;
} catch (const std::bad_alloc&) {
  return no_memory(error);
}
