/*
 * Plays the server of a tiny FUSE file system with one folder and one executable file, whose
 * content is `program`. serve() reads one request at a time from the descriptor of the mount,
 * builds the body for its kind and writes it back behind a header.
 */
#include "support/strangers_mount.h"

#include <linux/fuse.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

namespace qvx {
namespace {

constexpr uint64_t kFolder = FUSE_ROOT_ID, kFile = 2;

fuse_attr attributes_of(uint64_t node, const std::string& program) {
  fuse_attr found{};
  found.ino = node;
  found.size = node == kFile ? program.size() : 0;
  found.mode = (node == kFile ? S_IFREG : S_IFDIR) | 0755;
  found.nlink = 1;
  return found;
}

std::string bytes_of(const auto& record) { return {reinterpret_cast<const char*>(&record), sizeof record}; }

}  // namespace

void StrangersMount::serve(const std::string& program) const {
  static char question[1 << 20];
  for (;;) {
    if (::read(server_.get(), question, sizeof question) < 0) continue;
    fuse_in_header asked;
    std::memcpy(&asked, question, sizeof asked);
    // The kernel matches an answer to its request by this number.
    fuse_out_header head{0, 0, asked.unique};
    std::string answer;
    if (asked.opcode == FUSE_INIT) {
      fuse_init_out version{};
      version.major = FUSE_KERNEL_VERSION;
      version.minor = FUSE_KERNEL_MINOR_VERSION;
      version.max_write = 4096;
      answer = bytes_of(version);
    } else if (asked.opcode == FUSE_LOOKUP) {
      fuse_entry_out entry{};
      entry.nodeid = kFile;
      entry.attr = attributes_of(kFile, program);
      answer = bytes_of(entry);
    } else if (asked.opcode == FUSE_GETATTR) {
      answer = bytes_of(fuse_attr_out{0, 0, 0, attributes_of(asked.nodeid, program)});
    } else if (asked.opcode == FUSE_OPEN) {
      answer = bytes_of(fuse_open_out{});
    } else if (asked.opcode == FUSE_READ) {
      fuse_read_in part;
      std::memcpy(&part, question + sizeof asked, sizeof part);
      // An offset past the end gives an empty answer, the end of the file, where substr would
      // throw. From 5000 bytes, a read of 4096 at 4096 gets 904.
      answer = program.substr(std::min<size_t>(part.offset, program.size()), part.size);
    } else {
      head.error = -ENOSYS;
    }
    // The length includes the header itself, so it is set once the body is complete.
    head.len = uint32_t(sizeof head + answer.size());
    answer.insert(0, bytes_of(head));
    (void)!::write(server_.get(), answer.data(), answer.size());
  }
}

}  // namespace qvx
