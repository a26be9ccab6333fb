#include "diag/log_file.h"

#include <utility>

#include "diag/disk_file.h"
#include "diag/patient_lock.h"
#include "platform/release.h"

namespace qvx {
namespace {

constexpr char kBanner[] = "Diagnostics of qvxruvogen11, release " QVX_RELEASE "\n";

}  // namespace

void LogFile::set_place(FilePlace place) {
  const std::lock_guard lock(place_mutex_);
  path_ = place.path();
  directory_ = place.directory;
  place_ = std::move(place);
  set_state(State::closed);
}

int LogFile::update_mode() {
  const std::lock_guard lock(mutex_);
  return store_ ? store_->set_mode(mode_) : 0;
}

LogFile::State LogFile::open(const CallerFunctions& functions, Troubles& troubles) {
  const std::lock_guard lock(mutex_);
  if (state() != State::closed) return state();
  std::unique_lock place_lock(place_mutex_);
  const FilePlace place = place_;
  place_lock.unlock();
  std::unique_ptr<LogStore> store;
  if (functions) {
    store = std::make_unique<CallerFile>(place, functions);
  } else {
    store = std::make_unique<DiskFile>(place, mode_);
  }
  constexpr size_t kLongestMessage = 2048;
  unfinished_.reserve(kLongestMessage);  // what a full disk leaves must not be lost for want of memory
  Troubles reasons;
  if (store->open(reasons)) {
    place_lock.lock();
    path_ = store->path();
    directory_ = store->directory();
    place_lock.unlock();
    store_ = std::move(store);
    finish();
    set_state(State::open);
  } else if (place.kind == FileKind::log) {
    const FileNames names{place.kind, store->path()};
    reasons.push_back(log_cannot_be_opened(names));
    reasons.push_back(logging_ended(names));
    set_state(State::failed);
  }
  if (store_ || !has_failed_) troubles = std::move(reasons);
  has_failed_ = !store_;
  return state();
}

std::optional<size_t> LogFile::write(const Messages& messages, Troubles& troubles) {
  const auto lock = patient_lock(mutex_);
  if (state() == State::ended) return messages.count();
  if (!store_) return std::nullopt;
  if (store_->look_again(troubles)) written_ = 0;  // in another file the unfinished message begins anew
  if (!finish()) return 0;
  if (copies_ > 0 && size_limit_ > 0 && store_->size() + messages.text().size() > size_limit_) {
    if (!rotate(troubles)) return messages.count();
    if (!finish()) return 0;
  }
  return write_now(messages);
}

/// False when logging has ended with that.
bool LogFile::rotate(Troubles& troubles) {
  const LogStore::Rotation result = store_->rotate(copies_, troubles);
  if (result != LogStore::Rotation::done) copies_ = 0;
  if (result != LogStore::Rotation::logging_ended) return true;
  set_state(State::ended);
  return false;
}

/// Writes what must stand before the next message. Says whether nothing of it is left.
bool LogFile::finish() {
  if (store_->begun()) {
    unfinished_.insert(0, kBanner);
    written_ = 0;
  }
  if (unfinished_.empty()) return true;
  written_ = store_->finish(unfinished_, written_);
  if (written_ < unfinished_.size()) return false;
  unfinished_.clear();
  written_ = 0;
  return true;
}

size_t LogFile::write_now(const Messages& messages) {
  const std::string_view text = messages.text();
  const size_t written = store_->write(text);
  if (written == text.size()) return messages.count();
  size_t count = 0, end = 0;
  for (; end + messages.lengths()[count] <= written; ++count) end += messages.lengths()[count];
  if (end == written) return count;
  unfinished_ = text.substr(end, messages.lengths()[count]);
  written_ = written - end;
  finish();
  return count + 1;
}

void LogFile::flush(const Deadline& deadline) {
  const auto lock = lock_until(mutex_, deadline);
  if (lock && store_ && finish()) store_->flush();
}

std::string LogFile::give_up() {
  const std::lock_guard lock(mutex_);
  if (!store_ || finish()) return {};
  written_ = 0;
  std::string message = std::exchange(unfinished_, {});
  if (message.starts_with(kBanner)) message.erase(0, std::string_view(kBanner).size());
  return message;
}

void LogFile::end() {
  const std::lock_guard lock(mutex_);
  if (state() == State::closed) set_state(State::failed);
  if (state() == State::open) set_state(State::ended);
}

void LogFile::close() {
  const std::lock_guard lock(mutex_);
  if (store_) finish();
  store_.reset();
  unfinished_.clear();
  written_ = 0;
  has_failed_ = false;
  size_limit_ = 0;
  copies_ = 0;
  mode_ = 0;
  set_state(State::none);
}

std::optional<std::string> LogFile::path() const {
  const std::lock_guard lock(place_mutex_);
  if (state() == State::none) return std::nullopt;
  return path_;
}

std::optional<std::string> LogFile::directory() const {
  const std::lock_guard lock(place_mutex_);
  if (state() == State::none) return std::nullopt;
  return directory_;
}

}  // namespace qvx
