#pragma once

#include <cstddef>
#include <string>
#include <string_view>

#include "platform/unique_fd.h"

namespace qvx {

// Small files that are read and replaced as a whole. They are written with care where others can put
// something in their place (platform/regular_file.h). What the kernel refuses throws std::system_error.

/// Opens what the caller or the administrator names, whoever made the links on the way. Never waits for the
/// other end of a pipe. Of devices only those that everybody may read: to open another may do something, as a
/// watchdog then begins to count. Nothing, with the reason in errno, when it can't be opened.
UniqueFd open_to_read(const char* path) noexcept;

/// EFBIG for more than `most` bytes.
std::string read_whole_file(const std::string& path, size_t most);

/// Names that a file has while it's being replaced, in the same folder.
struct ReplacedFile {
  std::string name;
  std::string next;      ///< the new one while it's written; each writer needs a name of his own
  std::string previous;  ///< the old one, which is kept
};

/// Replaces a file, or makes it, so that readers find the old one or the new one whole, also after a crash.
void replace_file(const std::string& folder, const ReplacedFile& file, std::string_view text);

/// Writes what a file holds, or makes it. One that is there stays the same, with its locks, rights and
/// further names, and keeps its old text when there is no room for the new one.
void write_whole_file(const std::string& path, std::string_view text);

/// Removes a file, if there is one.
void remove_file(const std::string& folder, const std::string& name);

}  // namespace qvx
