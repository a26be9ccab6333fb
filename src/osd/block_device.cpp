#include <fcntl.h>
#include <linux/fs.h>
#include <sys/ioctl.h>
#include <sys/stat.h>

#include <bit>
#include <cerrno>
#include <climits>
#include <cstring>

#include "osd/error.h"
#include "platform/file_mark.h"
#include "platform/unique_fd.h"
#include "qvx/scls_file.h"

using namespace qvx;

static_assert(sizeof(scls_block) == 280 && sizeof(scls_block::mark) == sizeof(FileMark));

namespace {

constexpr uint32_t kOpen = 0xcafef00d;

UniqueFd open_device(const char* path, int flags) {
  flags |= O_RDWR | O_DSYNC | O_NOCTTY | O_CLOEXEC;
  UniqueFd file(::open(path, flags | O_DIRECT, 0666));
  if (!file && errno == EINVAL) file = UniqueFd(::open(path, flags, 0666));  // it has no direct access
  return file;
}

bool is_open(const scls_meta_ctx* context, const scls_block* device) {
  return context && device && device->tag == kOpen;
}

/// A daemon may have closed the file on its way into the background, and have one of its own there by now.
bool is_still_there(const scls_block* device) {
  return std::bit_cast<FileMark>(device->mark).is_on(device->file);
}

bool is_usable(const scls_meta_ctx* context, const scls_block* device) {
  return is_open(context, device) && is_still_there(device);
}

/// Repeats `move`, which is given the number of bytes that are done and those that are left, until all have
/// been moved. Returns how many were; errno is 0 when a file simply ended.
template <class Move>
uint32_t move_all(uint32_t length, Move move) {
  uint32_t done = 0;
  while (done < length) {
    errno = 0;
    const ssize_t moved = move(done, length - done);
    if (moved < 0 && errno == EINTR) continue;
    if (moved <= 0) break;
    done += uint32_t(moved);
  }
  return done;
}

}  // namespace

int scls_block_open(scls_meta_ctx* context, slosError* error, uint32_t flags, scls_block* device,
                    const char* path) {
  if (!error) return SCLS_FAILURE;
  if (!context || !device || !path) {
    return fail(error, kMisuse, 0, "blockopen", "blockopen1", "invalid context, slose or handle");
  }
  *device = {};
  device->file = -1;
  UniqueFd file = open_device(path, flags & SCLS_BLOCK_CREATE ? O_CREAT : 0);
  // Where nothing may be created, what is there already can still be opened.
  if (!file && flags & SCLS_BLOCK_CREATE) file = open_device(path, 0);
  if (!file) {
    return fail(error, kSystemCall, errno, "CreateFile", "blockopen2", "unable to open file [%s]", path);
  }
  const FileMark mark(file.get());
  std::memcpy(device->mark, &mark, sizeof mark);
  device->file = file.release();
  device->tag = kOpen;
  return SCLS_SUCCESS;
}

int scls_block_read(scls_meta_ctx* context, slosError* error, uint32_t, scls_block* device, uint32_t offset,
                    void* buffer, uint32_t length) {
  if (!error) return SCLS_FAILURE;
  if (!is_usable(context, device)) {
    return fail(error, kSystemCall, EINVAL, "badarg", "blockread1", "invalid parameters");
  }
  if (offset > INT_MAX) {
    return fail(error, kSystemCall, EINVAL, "SetFilePointer", "blockread2",
                "unable to set file pointer to (%u)", offset);
  }
  const uint32_t done = move_all(length, [&](uint32_t from, uint32_t left) {
    return ::pread(device->file, static_cast<char*>(buffer) + from, left, off_t(offset) + from);
  });
  if (done == length) return SCLS_SUCCESS;
  return fail(error, kSystemCall, errno, "ReadFile", "blockread3", "unable to ReadFile block [%u]", done);
}

int scls_block_write(scls_meta_ctx* context, slosError* error, uint32_t, scls_block* device, uint32_t offset,
                     const void* buffer, uint32_t length) {
  if (!error) return SCLS_FAILURE;
  if (!is_usable(context, device)) {
    return fail(error, kSystemCall, EINVAL, "badarg", "blockwrite1", "invalid parameters");
  }
  if (offset > INT_MAX) {
    return fail(error, kSystemCall, EINVAL, "SetFilePointer", "blockwrite2", "unable to write block");
  }
  const uint32_t done = move_all(length, [&](uint32_t from, uint32_t left) {
    return ::pwrite(device->file, static_cast<const char*>(buffer) + from, left, off_t(offset) + from);
  });
  if (done == length) return SCLS_SUCCESS;
  return fail(error, kSystemCall, errno, "WriteFile", "blockwrite3", "unable to write block [%u]", length);
}

int scls_block_size(scls_meta_ctx* context, slosError* error, uint32_t, scls_block* device, uint32_t* size) {
  if (!error) return SCLS_FAILURE;
  if (!is_usable(context, device) || !size) {
    return fail(error, kMisuse, 0, "badarg", "blocksize1", "invalid arguement");
  }
  int sector = 0;
  struct stat status {};
  if (::ioctl(device->file, BLKSSZGET, &sector) == 0) {
    *size = uint32_t(sector);
  } else if (::fstat(device->file, &status) == 0) {
    *size = uint32_t(status.st_blksize);
  } else {
    return fail(error, kSystemCall, errno, "GetDiskFreeSpace", "blocksize2", "couldn't determine block size");
  }
  return SCLS_SUCCESS;
}

int scls_block_close(scls_meta_ctx* context, slosError* error, uint32_t, scls_block* device) {
  if (!error) return SCLS_FAILURE;
  if (!is_open(context, device)) {
    return fail(error, kMisuse, 0, "badarg", "blockclose1", "invalid arguement");
  }
  if (is_still_there(device)) ::close(device->file);
  device->file = -1;
  device->tag = 0;
  return SCLS_SUCCESS;
}
