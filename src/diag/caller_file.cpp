#include "diag/caller_file.h"

#include <algorithm>

#include "diag/service.h"
#include "diag/thread_role.h"

namespace qvx {

bool CallerFile::open(Troubles&) { return open_again(); }

bool CallerFile::open_again() {
  const ThreadRoleScope scope(ThreadRole::locked_out);
  const std::string name = place_.file_name();
  const bool is_new = functions_.exists && Service::call(functions_.exists, context_, name.c_str()) == 0;
  int32_t status = 0;
  file_ = Service::call(functions_.open, context_, name.c_str(), &status);
  if (!file_) return false;
  if (is_new && functions_.made) functions_.made(context_, name.c_str(), 0, 0, 0);
  char directory[256] = "";
  if (functions_.directory && functions_.directory(context_, file_, directory, sizeof directory) == 0) {
    directory[sizeof directory - 1] = '\0';
    if (*directory) place_.directory = directory;
  }
  size_ = 0;
  begun_ = is_new;
  return true;
}

size_t CallerFile::write(std::string_view text) {
  if (!file_ && !open_again()) return 0;
  const ThreadRoleScope scope(ThreadRole::locked_out);
  const std::string lines(text.substr(0, text.size() - 1));  // the caller ends the last line
  size_t written = 0;
  do {
    const size_t rest = lines.size() - written;
    size_t length = rest;
    const int32_t failure =
        Service::call(functions_.write, context_, file_, lines.c_str() + written, &length, 0);
    if (failure != 0) {
      size_ += written;
      return written;
    }
    written += length == 0 ? rest : std::min(length, rest);
  } while (written < lines.size());
  size_ += text.size();
  return text.size();
}

LogStore::Rotation CallerFile::rotate(uint32_t copies, Troubles&) {
  if (!functions_.exists || !functions_.remove || !functions_.rename) return Rotation::done;
  close();
  {
    const ThreadRoleScope scope(ThreadRole::locked_out);
    const auto exists = [this](const std::string& name) {
      return functions_.exists(context_, name.c_str()) != 0;
    };
    const std::vector<std::string> names = place_.names_to_rotate(place_.file_name(), copies, exists);
    for (size_t i = names.size() - 1; i > 0; --i) {
      if (exists(names[i])) functions_.remove(context_, names[i].c_str());
      if (!exists(names[i - 1])) continue;
      const bool is_moved = functions_.rename(context_, names[i - 1].c_str(), names[i].c_str()) == 0;
      if (!is_moved && exists(names[i - 1])) break;  // the next step would remove it
    }
  }
  open_again();
  return Rotation::done;
}

void CallerFile::flush() {
  if (!file_ || !functions_.flush) return;
  const ThreadRoleScope scope(ThreadRole::locked_out);
  functions_.flush(context_, file_);
}

void CallerFile::close() {
  if (!file_) return;
  const ThreadRoleScope scope(ThreadRole::locked_out);
  functions_.close(context_, std::exchange(file_, nullptr));
}

}  // namespace qvx
