/*
 * Records a change on disk so that a later process can complete it or take it back after a crash.
 * write_journal() fills a file under another name, syncs it and then renames it, so a journal
 * under its final name was written in full. read_journal() sets path_, old_ and new_ from it
 * again, and end_journal() removes it once the change is done or taken back.
 */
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

/// What a journal says of a key: first that the old one goes, then that the new one comes. Earlier releases
/// had one word for both, with a number behind it.
enum class Move : uint8_t { creates, removes, replaces };

void add_text(WireWriter& out, const std::string& text) {
  out.number<uint32_t>(uint32_t(text.size())).bytes(text);
}

void add_move(WireWriter& out, Move move, const std::string& path, const std::string& aside) {
  out.number<uint8_t>(uint8_t(move));
  add_text(out, path);
  add_text(out, aside);
}

std::string next_text(WireReader& in) { return std::string(in.bytes(in.number<uint32_t>())); }

}  // namespace

void KeyTransaction::write_journal() const try {
  // take_out() may ask for it again after replace() has already written it.
  if (has_name(work_.file(), kJournalFile)) return;
  WireWriter out;
  // Two numbers lead: the count of moves, 2 when a key is replaced and 1 when it is just removed
  // or made, and a 0 that read_journal() insists on.
  out.number<uint32_t>(!old_.empty() + !new_.empty()).number<uint32_t>(0);
  if (!old_.empty()) add_move(out, Move::removes, path_, old_);
  if (!new_.empty()) add_move(out, Move::creates, path_, new_);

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
  // The work folder's own entry must be on disk too, or the journal could be lost together with
  // it.
  const UniqueFd above(::openat(folder, "..", O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  sync_file(above.get());
  if (::renameat(folder, kUnfinishedFile, folder, kJournalFile) != 0) {
    throw_system_error("complete the journal of a key store");
  }
  sync_file(folder);
} catch (...) {
  // A journal left here would make recovery go on with a change that the caller was told had
  // failed.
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
  const auto moves = in.number<uint32_t>(), values = in.number<uint32_t>();
  for (uint32_t i = 0; i < moves; ++i) {
    const auto move = Move(in.number<uint8_t>());
    const std::string path = next_text(in), aside = next_text(in);
    // The moves of a journal concern one key: a second path or an unknown move means damage.
    if (move > Move::replaces || (i > 0 && path != path_)) throw WireError("a damaged journal");
    path_ = path;
    (move == Move::removes ? old_ : new_) = aside;
    if (move != Move::replaces) continue;
    // The old word named one folder for both: "k" means "k" for new_ and "k~" for old_. The 8
    // bytes of its number are skipped.
    old_ = aside + '~';
    in.skip(sizeof(uint64_t));
  }
  if (path_.empty() || values != 0 || !in.at_end()) throw WireError("a damaged journal");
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
