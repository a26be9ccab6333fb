#pragma once

#include <cstddef>
#include <string>
#include <string_view>

namespace qvx {

// Small files that are read and replaced as a whole. They may lie where others can put something in their
// place (platform/regular_file.h). What the kernel refuses throws std::system_error.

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

/// The same without a previous file. One whose folder this account can't change, that has a link for its name
/// or that is mounted there is written in place once there is room for the text.
void write_whole_file(const std::string& path, std::string_view text);

/// Removes a file, if there is one.
void remove_file(const std::string& folder, const std::string& name);

}  // namespace qvx
