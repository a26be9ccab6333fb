#pragma once

#include <string>
#include <vector>

namespace qvx {

/// Something that went wrong with a file of the service: an alert, and the text that goes to standard error
/// when the alert cannot be written. Troubles are collected while the file is locked and told afterwards.
struct Trouble {
  int alert;
  std::vector<std::string> texts;
  std::string fallback;     ///< without the date stamp
  bool tell_without_place;  ///< the fallback is also written when no alert location is set
};
using Troubles = std::vector<Trouble>;

/// Raises the alerts, or writes only to standard error.
void tell(const Troubles& troubles);
void tell_on_standard_error(const Troubles& troubles);

enum class FileKind { trace = 1, log = 2, alert = 3 };

/// The file that a report is about.
struct FileNames {
  FileKind kind;
  std::string path;
};

enum class Phase { opening, rotation };

/// `doing` names what the file system refused with `error`, for example "open".
Trouble file_system_trouble(int alert, const char* doing, Phase phase, const FileNames& file, int error);
Trouble rename_trouble(const std::string& from, const std::string& to, int error);
Trouble reopened(const FileNames& file);
Trouble log_cannot_be_opened(const FileNames& file);
Trouble logging_ended(const FileNames& file);
Trouble rotation_ended(const FileNames& file);

/// Says on standard error that the log keeps the rights that it has.
void tell_refused_rights(int error);

}  // namespace qvx
