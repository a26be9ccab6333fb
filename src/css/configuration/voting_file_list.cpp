/*
 * Works out a new configuration block from the present one and the ids to drop and to add, leaving
 * the present one untouched. The counts are checked first, then the ids to drop are looked up, and
 * then a fresh block is built from the old settings, the entries that stay and the new ones. A
 * wrong id ends the work with an exception, so the caller gets the whole change or nothing.
 */
#include "css/configuration/voting_file_list.h"

#include <algorithm>
#include <string>
#include <vector>

#include "css/daemon/failure.h"
#include "platform/release.h"
#include "qvx/clsu.h"

namespace qvx::css {
namespace {

/// The bytes of an id; nothing when it hasn't the length of an entry.
std::string bytes_of(const char* text, const char* passed_over, size_t entry_size) {
  std::string bytes(entry_size, '\0');
  size_t count = bytes.size();
  if (!text || !clsuchar2hex(text, reinterpret_cast<uint8_t*>(bytes.data()), &count, passed_over) ||
      count != entry_size)
    return {};
  return bytes;
}

/// The list without the files to be removed.
std::vector<std::string_view> remaining(const ConfigBlock& current, const FileChange& change) {
  std::vector<std::string_view> entries;
  for (size_t i = 0; i < current.file_count; ++i) entries.push_back(current.entry(i));
  size_t found = 0;
  for (const char* const text : change.removed) {
    const auto entry = std::ranges::find(entries, bytes_of(text, "-/|#", current.entry_size));
    // An id given twice isn't found the second time, as its entry is gone by then: dropping A and
    // A from A, B finds 1 of 2 and aborts.
    if (entry == entries.end()) continue;
    entries.erase(entry);
    ++found;
  }
  if (found == change.removed.size()) return entries;
  CSS_FAIL(CLSSRET_BADARG,
           "clsssVoteDiskUpdate: Found %u of %u voting files to be dropped in the current configuration.  "
           "Voting file change aborted",
           unsigned(found), unsigned(change.removed.size()));
}

bool has_file(const ConfigBlock& block, std::string_view entry) {
  for (size_t i = 0; i < block.file_count; ++i) {
    if (block.entry(i) == entry) return true;
  }
  return false;
}

void trace_files(const ConfigBlock& block) {
  CSS_TRACE(0,
            "clsssVoteDiskUpdate: misscount(%u), reboot latency(%u), long I/O timeout(%u), diagnostic wait "
            "time(%u) Unique voting files(%u), active version(%s)",
            block.misscount, block.reboot_latency, block.disk_timeout, block.diagnostic_wait,
            block.file_count, release_text(block.active_version).c_str());
  for (int i = 0; i < block.file_count; ++i)
    CSS_TRACE(0, "  disk(%d): (%s)", i, id_text(block.entry(size_t(i))).c_str());
}

}  // namespace

ConfigBlock change_files(const ConfigBlock& current, const FileChange& change) {
  const size_t before = change.purges ? 0 : current.file_count;
  const size_t gone = change.purges ? 0 : change.removed.size();
  // Three files with three to drop and none to add give 3 + 0 == 3, which needs may_remove_all. A
  // purge counts as 0 and 0, so it needs that too when it adds nothing.
  if (before + change.added.size() == gone && !change.may_remove_all)
    CSS_FAIL(CLSSRET_BADARG, "clsssVoteDiskUpdate: Delete of all voting files not permitted\n");
  // This runs for a purge as well, so ids to drop must exist even then. The views point into
  // `current`.
  const std::vector<std::string_view> entries = remaining(current, change);

  ConfigBlock changed = read_settings(current.bytes());
  if (change.profile_sequence != 0) {
    CSS_TRACE(2, "clsssVoteDiskUpdate: sending profile sequence %d", int(change.profile_sequence));
    changed.profile_sequence = change.profile_sequence;
  }
  if (!change.purges) {
    for (const std::string_view entry : entries) changed.add(entry);
  }
  for (const char* const text : change.added) {
    const std::string entry = bytes_of(text, "-", current.entry_size);
    // The new block is searched, not the old one: a file that this change drops may come back, but
    // an id given twice in `added` is refused.
    if (entry.empty() || has_file(changed, entry) || !changed.add(entry)) throw Failure(CLSSRET_BADARG);
  }
  trace_files(changed);
  return changed;
}

}  // namespace qvx::css
