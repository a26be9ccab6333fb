#include "diag/log_file.h"

#include "diag/disk_file.h"
#include "diag/patient_lock.h"

namespace qvx {
namespace {

constexpr char kBanner[] = "Diagnostics of qvxruvogen11, release 11.1.0.0.0\n";

}  // namespace

void LogFile::set_place(FilePlace place) {
  const std::lock_guard lock(mutex_);
  place_ = std::move(place);
  set_state(State::closed);
}

void LogFile::set_size_limit(uint64_t bytes) {
  const std::lock_guard lock(mutex_);
  size_limit_ = bytes;
}

void LogFile::set_copies(uint32_t copies) {
  const std::lock_guard lock(mutex_);
  copies_ = copies;
}

void LogFile::set_mode(uint32_t mode) {
  const std::lock_guard lock(mutex_);
  mode_ = mode;
  if (store_) store_->set_mode(mode);
}

LogFile::State LogFile::open(const CallerFunctions& functions, Troubles& troubles) {
  const std::lock_guard lock(mutex_);
  if (state() != State::closed) return state();
  std::unique_ptr<LogStore> store;
  if (functions) {
    store = std::make_unique<CallerFile>(place_, functions);
  } else {
    store = std::make_unique<DiskFile>(place_, mode_);
  }
  constexpr size_t kLongestLine = 1024;
  rest_.reserve(kLongestLine);  // what a full disk leaves of a line must not be lost for want of memory
  if (store->open(troubles)) {
    store_ = std::move(store);
    write_banner();
    set_state(State::open);
  } else if (place_.kind == FileKind::log) {
    const FileNames names{place_.kind, store->path()};
    troubles.push_back(log_cannot_be_opened(names));
    troubles.push_back(logging_ended(names));
    set_state(State::failed);
  }
  return state();
}

ssize_t LogFile::write(std::string_view lines, Troubles& troubles) {
  const auto lock = patient_lock(mutex_);
  if (state() == State::ended) return ssize_t(lines.size());
  if (!store_) return -1;
  if (!write_rest()) return 0;
  store_->look_again();
  if (copies_ > 0 && size_limit_ > 0 && store_->size() + lines.size() > size_limit_) {
    const LogStore::Rotation result = store_->rotate(copies_, troubles);
    if (result != LogStore::Rotation::done) copies_ = 0;
    if (result == LogStore::Rotation::logging_ended) {
      set_state(State::ended);
      return ssize_t(lines.size());
    }
  }
  write_banner();
  return rest_.empty() ? ssize_t(write_lines(lines)) : 0;
}

void LogFile::write_banner() {
  if (store_->begun()) write_lines(kBanner);
}

bool LogFile::write_rest() {
  if (rest_.empty()) return true;
  rest_.erase(0, store_->write(rest_));
  return rest_.empty();
}

size_t LogFile::write_lines(std::string_view lines) {
  const size_t written = store_->write(lines);
  if (written == 0 || written == lines.size() || lines[written - 1] == '\n') return written;
  const size_t end = lines.find('\n', written) + 1;
  rest_ = lines.substr(written, end - written);
  return end;
}

void LogFile::flush() {
  const std::lock_guard lock(mutex_);
  if (store_ && write_rest()) store_->flush();
}

void LogFile::end() {
  const std::lock_guard lock(mutex_);
  if (state() == State::closed) set_state(State::failed);
  if (state() == State::open) set_state(State::ended);
}

void LogFile::close() {
  const std::lock_guard lock(mutex_);
  if (store_) write_rest();
  store_.reset();
  rest_.clear();
  size_limit_ = 0;
  copies_ = 0;
  mode_ = 0;
  set_state(State::none);
}

std::optional<std::string> LogFile::path() const {
  const std::lock_guard lock(mutex_);
  if (state() == State::none) return std::nullopt;
  return store_ ? store_->path() : place_.path();
}

std::optional<std::string> LogFile::directory() const {
  const std::lock_guard lock(mutex_);
  if (state() == State::none) return std::nullopt;
  return store_ ? store_->directory() : place_.directory;
}

}  // namespace qvx
