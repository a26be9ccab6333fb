#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>

#include "osd/error.h"
#include "platform/registry/key_store.h"
#include "qvx/scls_node.h"

using namespace qvx;

namespace {

constexpr uint32_t kTag = 0x0525636b;
constexpr uint32_t kResetRequest = 0x830020cc;

/// Of the device that was opened last. Daemons close all descriptors on their way into the background, and
/// contexts have no room for it.
constinit std::atomic<ino_t> inode = 0;

bool is_device(const struct stat& status) { return S_ISCHR(status.st_mode) || S_ISFIFO(status.st_mode); }

bool is_still_open(int device) {
  struct stat status {};
  return ::fstat(device, &status) == 0 && is_device(status) && status.st_ino == inode;
}

/// The descriptor, or -1 with the reason in errno.
int open_device() {
  const auto path = KeyStore::machine().read("SOFTWARE\\QUARVEX\\fence_device");
  if (!path || path->type != KeyType::text) {
    errno = ENOENT;
    return -1;
  }
  UniqueFd device(::open(path->data.c_str(), O_RDWR | O_NOCTTY | O_CLOEXEC));
  struct stat status {};
  if (!device || ::fstat(device.get(), &status) != 0) return -1;
  if (!is_device(status)) {
    errno = ENODEV;  // a plain file would take the request and do nothing
    return -1;
  }
  inode = status.st_ino;
  return device.release();
}

}  // namespace

int scls_node_reboot_init(scls_node_reboot_ctx* context, slosError* error) try {
  if (!error) return SCLS_FAILURE;
  if (!context) return fail(error, kSystemCall, EINVAL, "badarg", "rebootini1", "a NULL context was passed");
  *context = {kTag, -1};
  context->device = open_device();
  if (context->device >= 0) return SCLS_SUCCESS;
  return fail(error, kSystemCall, errno, "CreateFile", "rebootini2", "CreateFile failed");
} catch (const KeyStoreError& failure) {
  return fail(error, kSystemCall, failure.system_error(), "CreateFile", "rebootini2", "CreateFile failed");
} catch (const std::bad_alloc&) {
  return no_memory(error);
}

int scls_node_reboot(scls_node_reboot_ctx* context, slosError* error) try {
  if (!error) return SCLS_FAILURE;
  if (!context) {
    return fail(error, kSystemCall, EINVAL, "badarg", "nodereboot1", "a NULL context was passed");
  }
  if (context->tag != kTag) return fail(error, kMisuse, 0, "badmagic", "nodereboot2", "invalid magic number");
  const auto refuse = [&] {
    return fail(error, kSystemCall, errno, "DeviceIoControl", "nodereboot3", "DeviceIoControl failed");
  };
  if (context->device >= 0 && !is_still_open(context->device)) {
    const int anew = open_device();
    if (anew < 0) return refuse();
    context->device = anew;
  }
  if (::write(context->device, &kResetRequest, sizeof kResetRequest) != sizeof kResetRequest) return refuse();
  return SCLS_SUCCESS;
} catch (const KeyStoreError& failure) {
  return fail(error, kSystemCall, failure.system_error(), "DeviceIoControl", "nodereboot3",
              "DeviceIoControl failed");
} catch (const std::bad_alloc&) {
  return no_memory(error);
}
