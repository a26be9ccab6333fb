/*
 * Lists the files of a folder whose names fit a prefix and a suffix, if asked with the folders
 * below it, through a handle that is opened, read entry by entry and closed. The handle's tag says
 * whether it is open, and its inside pointer owns a FileList. That object holds the matches of the
 * folder read last and a stack of folders still to read, and it turns to the stack when the
 * matches run out. Opening reads the first folder at once, so a start folder that cannot be read
 * fails there and not at the first entry.
 */
#include <dirent.h>
#include <fcntl.h>
#include <fnmatch.h>
#include <sys/stat.h>

#include <algorithm>
#include <cstring>
#include <memory>
#include <string>
#include <vector>

#include "osd/context.h"
#include "platform/error.h"
#include "platform/folder.h"
#include "platform/text.h"
#include "platform/unique_fd.h"
#include "qvx/scls_file.h"

static_assert(sizeof(scls_filelist) == 1128);

namespace qvx {
namespace {

// The lowest bit of kOpen is clear and carries the recursive flag: an open handle has the tag
// 0xf000d000 or, when recursive, 0xf000d001.
constexpr uint32_t kOpen = 0xf000d000, kClosed = 0xbaad0000;
constexpr size_t kPathSize = 260;

/// The pattern for names that begin and end as given. Only "*" and "?" are wildcards.
std::string pattern_of(const std::string& prefix, const std::string& suffix) {
  // The prefix "a[1]" with the suffix ".txt" gives a\[1]*.txt, so the bracket stands for itself. A
  // "*" or "?" inside the prefix or suffix stays a wildcard.
  std::string pattern;
  for (const char c : prefix + "*" + suffix) {
    if (c == '[' || c == '\\') pattern += '\\';
    pattern += c;
  }
  return pattern;
}

/// The matching files of a folder and, when asked, of the folders below it. One folder is read at a time.
class FileList {
 public:
  FileList(const std::string& folder, std::string pattern, bool is_recursive)
      : pattern_(std::move(pattern)), is_recursive_(is_recursive) {
    // The caller's own path may lead over links.
    read(folder, UniqueFd(::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC)));
  }

  /// The path of the next file; empty when there are no more. Folders that cannot be read are passed over.
  /// Throws std::system_error when that was the last one.
  std::string next() {
    // A folder may hold no match at all, so reading goes on until one turns up or the stack is
    // empty.
    while (files_.empty()) {
      // Subfolders are stacked by read() in both modes; this test is what keeps a plain list from
      // entering them.
      if (!is_recursive_ || folders_.empty()) return "";
      // The folder leaves the stack before it is read, so one that fails is not tried again.
      const std::string folder = std::move(folders_.back());
      folders_.pop_back();
      try {
        // A folder that was replaced by a link since it was listed fails to open here and is not
        // followed.
        read(folder, UniqueFd(::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC)));
      } catch (const std::system_error& failure) {
        // A folder deleted since it was listed counts as empty, even when it was the last one.
        const bool is_gone = failure.code().value() == ENOENT;
        if (folders_.empty() && !is_gone) throw;
      }
    }
    std::string path = std::move(files_.back());
    files_.pop_back();
    return path;
  }

 private:
  void read(const std::string& path, const UniqueFd& folder) {
    if (!folder) throw_system_error("read a folder");
    // Gathered apart, so that files_ is replaced only after the whole folder has been gone
    // through.
    std::vector<std::string> files;
    for (const std::string& name : names_in(folder.get())) {
      std::string entry = path + "/" + name;
      struct stat itself {
      }, target{};
      // An entry that vanished after the names were read is left out.
      if (::fstatat(folder.get(), name.c_str(), &itself, AT_SYMLINK_NOFOLLOW) != 0) continue;
      if (S_ISDIR(itself.st_mode)) {
        // Folders whose path has 260 bytes or more are not entered.
        if (entry.size() < kPathSize) folders_.push_back(std::move(entry));
        continue;
      }
      // A link to a folder is neither listed nor entered, which also keeps links from leading the
      // search in circles. Links to files are listed, and so are links that lead nowhere.
      const bool is_link_to_folder = S_ISLNK(itself.st_mode) &&
                                     ::fstatat(folder.get(), name.c_str(), &target, 0) == 0 &&
                                     S_ISDIR(target.st_mode);
      if (!is_link_to_folder && ::fnmatch(pattern_.c_str(), name.c_str(), 0) == 0) {
        files.push_back(std::move(entry));
      }
    }
    // Stored in reverse, because next() takes from the end: the names a, b, c are kept as c, b, a
    // and handed out as a, b, c.
    files_.assign(std::make_move_iterator(files.rbegin()), std::make_move_iterator(files.rend()));
  }

  std::string pattern_;
  bool is_recursive_;
  std::vector<std::string> files_;    // of the folder that was read last, the next one at the end
  std::vector<std::string> folders_;  // still to be read
};

bool is_open(const scls_filelist& list) { return (list.tag & ~1u) == kOpen; }

}  // namespace
}  // namespace qvx

using namespace qvx;

int scls_filelist_open(scls_meta_ctx* context, slosError* error, uint32_t flags, const char* directory,
                       const char* prefix, const char* suffix, scls_filelist* list) try {
  if (!usable(context, error, "filelistopn1", "invalid context or slos")) return SCLS_FAILURE;
  if (!list) return fail(error, kMisuse, 0, "bararg", "filelistopn2", "invalid list handle arguement");
  *list = {};
  // From here on a failed open leaves a closed handle, for which reading reports no more entries
  // and closing does nothing.
  list->tag = kClosed;
  if (!directory) return fail(error, kMisuse, 0, "badarg", "filelistopn3", "invalid path arguement");
  std::string folder = directory;
  const std::string begin = prefix ? prefix : "", end = suffix ? suffix : "";
  // With a folder of 250 bytes, a prefix of 3 and a suffix of 4 the sum is 260, which is refused;
  // one byte less passes.
  if (folder.size() + begin.size() + end.size() + 3 >= kPathSize) {
    return fail(error, kMisuse, 0, "badarg", "filelistopn4", "path too long");
  }
  std::replace(folder.begin(), folder.end(), '\\', '/');
  const bool is_recursive = flags & SCLS_FILELIST_RECURSIVE;
  list->inside = new FileList(folder, pattern_of(begin, end), is_recursive);
  // Set after the constructor has succeeded, so an open tag goes with a valid inside pointer.
  list->tag = kOpen | uint32_t(is_recursive);
  return SCLS_SUCCESS;
} catch (const std::system_error&) {
  return SCLS_FAILURE;
} catch (const std::bad_alloc&) {
  return no_memory(error);
}

int scls_filelist_getentry(scls_meta_ctx* context, slosError* error, uint32_t, char* path,
                           scls_filelist* list) try {
  if (!usable(context, error, "lstgetentry1", "invalid parameter")) return SCLS_FAILURE;
  // A closed handle counts as exhausted; a tag that is neither open nor closed is misuse.
  if (list && list->tag == kClosed) return SCLS_NO_MORE;
  if (!list || !is_open(*list)) {
    return fail(error, kMisuse, 0, "badarg", "lstgetentry2", "filelist handle arguement is invalid");
  }
  const std::string next = static_cast<FileList*>(list->inside)->next();
  if (next.empty()) return SCLS_NO_MORE;
  std::memcpy(path, next.c_str(), next.size() + 1);
  return SCLS_SUCCESS;
} catch (const std::system_error&) {
  return SCLS_FAILURE;
} catch (const std::bad_alloc&) {
  return no_memory(error);
}

int scls_filelist_close(scls_meta_ctx* context, slosError* error, uint32_t, scls_filelist* list) {
  if (!usable(context, error, "flistclose1", "invalid context or slos")) return SCLS_FAILURE;
  // Closing twice, or closing a handle whose opening failed, succeeds without doing anything.
  if (!list || !is_open(*list)) return SCLS_SUCCESS;
  delete static_cast<FileList*>(list->inside);
  list->inside = nullptr;
  list->tag = kClosed;
  return SCLS_SUCCESS;
}
