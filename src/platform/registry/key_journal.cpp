#include <fcntl.h>
#include <sys/stat.h>

#include "platform/error.h"
#include "platform/folder.h"
#include "platform/registry/key_transaction.h"
#include "platform/wire.h"

namespace qvx {

namespace {

constexpr char kUnfinishedFile[] = "journal.new";

void sync_file(int file) {
  if (::fsync(file) != 0) throw_system_error("bring the journal of a key store to disk");
}

void add_text(WireWriter& out, const std::string& text) {
  out.number<uint32_t>(uint32_t(text.size())).bytes(text);
}

std::string next_text(WireReader& in) { return std::string(in.bytes(in.number<uint32_t>())); }

}  // namespace

void KeyTransaction::write_journal() const try {
  if (has_name(work_.file(), kJournalFile)) return;
  WireWriter out;
  out.number<uint32_t>(uint32_t(moves_.size())).number<uint32_t>(uint32_t(writes_.size()));
  for (const Move& move : moves_) {
    out.number<uint8_t>(move.kind);
    add_text(out, move.path);
    add_text(out, move.aside);
    if (move.kind == Move::replaces) out.number<uint64_t>(move.inode);
  }
  for (const Write& write : writes_) {
    out.number<uint64_t>(write.slot.sequence).number<uint32_t>(uint32_t(write.slot.value.type));
    add_text(out, write.path);
    add_text(out, write.slot.value.data);
  }

  const int folder = work_.file();
  const UniqueFd file(::openat(folder, kUnfinishedFile, O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
  if (!file) throw_system_error("make the journal of a key store");
  std::string_view rest = out.bytes();
  while (!rest.empty()) {
    const ssize_t done = ::write(file.get(), rest.data(), rest.size());
    if (done < 0 && errno != EINTR) throw_system_error("write the journal of a key store");
    if (done > 0) rest.remove_prefix(size_t(done));
  }
  sync_file(file.get());
  const UniqueFd above(::openat(folder, "..", O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  sync_file(above.get());
  {
    const FileLock turn = wait_for_backups();
    if (::renameat(folder, kUnfinishedFile, folder, kJournalFile) != 0) {
      throw_system_error("complete the journal of a key store");
    }
  }
  sync_file(folder);
} catch (...) {
  end_journal();
  throw;
}

bool KeyTransaction::read_journal() {
  const UniqueFd file = open_below(work_.file(), kJournalFile, O_RDONLY);
  if (!file) return false;
  struct stat found;
  if (::fstat(file.get(), &found) != 0) throw_system_error("read the journal of a key store");
  std::string bytes(size_t(found.st_size), '\0');
  for (size_t done = 0; done < bytes.size();) {
    const ssize_t got = ::read(file.get(), bytes.data() + done, bytes.size() - done);
    if (got == 0 || (got < 0 && errno != EINTR)) throw_system_error("read the journal of a key store", EIO);
    if (got > 0) done += size_t(got);
  }

  WireReader in(bytes);
  const auto moves = in.number<uint32_t>();
  const auto writes = in.number<uint32_t>();
  for (uint32_t i = 0; i < moves; ++i) {
    Move move;
    move.kind = Move::Kind(in.number<uint8_t>());
    move.path = next_text(in);
    move.aside = next_text(in);
    if (move.kind == Move::replaces) move.inode = in.number<uint64_t>();
    moves_.push_back(std::move(move));
  }
  for (uint32_t i = 0; i < writes; ++i) {
    const auto sequence = in.number<uint64_t>();
    const auto type = KeyType(in.number<uint32_t>());
    std::string path = next_text(in);
    writes_.push_back({std::move(path), {sequence, {type, next_text(in)}}, std::nullopt});
  }
  return true;
}

void KeyTransaction::end_journal() const {
  if (::unlinkat(work_.file(), kJournalFile, 0) != 0) {
    if (errno == ENOENT) return;
    throw_system_error("end the journal of a key store");
  }
  // What was removed may be deleted for good only after this: a second run would take it for still to be
  // done.
  sync_file(work_.file());
}

}  // namespace qvx
