/*
 * Turns failures around log files into Trouble values and reports them. The makers pair an alert
 * number and its texts with a ready fallback line; tell raises the alert and falls back to
 * standard error when that doesn't work. The last field of a Trouble decides whether a result of 0
 * from the alert also calls for the fallback. tell_refused_rights goes its own way and writes
 * straight to standard error.
 */
#include "diag/trouble.h"

#include <system_error>

#include "base/message_table.h"
#include "diag/alerts.h"
#include "diag/line_prefix.h"
#include "diag/standard_streams.h"
#include "osd/error.h"
#include "platform/text.h"
#include "qvx/clsu_slos.h"

namespace qvx {
namespace {

const char* kind_text(FileKind kind) {
  switch (kind) {
    case FileKind::log:
      return "log";
    case FileKind::alert:
      return "alert";
    default:
      return "trace";
  }
}

std::string process() {
  const std::string name = process_name();
  return name.empty() ? "UNKNOWN" : name;
}

std::string reason(int error) { return std::generic_category().message(error); }

// Shared by the two reports of something that has ended; the false at the end keeps them off
// standard error when the alert returns 0.
Trouble ended(int alert, const char* what, const FileNames& file) {
  return {alert,
          {file.path},
          format("CLSD:%s terminated for process %s. Log file: \"%s\"\n", what, process().c_str(),
                 file.path.c_str()),
          false};
}

void write_fallback(const Trouble& trouble) {
  char stamp[kStampLength];
  // The stamp has no terminator, so the string is built from its start and the end that put_stamp
  // returns.
  std::string text(stamp, put_stamp(stamp));
  write_standard_error(text.append("\n").append(trouble.fallback));
}

}  // namespace

void tell(const Troubles& troubles) {
  for (const Trouble& trouble : troubles) {
    try {
      const int32_t result = raise_alert(trouble.alert, trouble.texts);
      // A negative result writes the fallback in any case, 0 only if the trouble asks for it. A
      // positive one writes nothing here.
      if (result < 0 || (result == 0 && trouble.tell_without_place)) write_fallback(trouble);
    } catch (const std::bad_alloc&) {
      // Without memory the line goes out bare: putting a stamp before it would need another
      // allocation. The loop then goes on with the next trouble.
      write_standard_error(trouble.fallback);
    }
  }
}

void tell_on_standard_error(const Troubles& troubles) {
  for (const Trouble& trouble : troubles) write_fallback(trouble);
}

// The words in `doing` are set into the sentence after "attempting to", so they must be a verb.
// The texts for the alert are the path and then the reason, in that order.
Trouble file_system_trouble(int alert, const char* doing, Phase phase, const FileNames& file, int error) {
  const char* const phase_text = phase == Phase::rotation ? "file rotation" : "open";
  return {
      alert,
      {file.path, reason(error)},
      format(
          "CLSD: A file system error occured while attempting to %s file \"%s\" during %s %s processing for "
          "process \"%s\". Additional diagnostic data: %s\n",
          doing, file.path.c_str(), kind_text(file.kind), phase_text, process().c_str(),
          reason(error).c_str()),
      true};
}

Trouble rename_trouble(const std::string& from, const std::string& to, int error) {
  // The alert gets old name, new name and reason; swapping the first two would turn the message
  // round.
  return {
      12,
      {from, to, reason(error)},
      format("CLSD:A file system error occurred while attempting to rename file \"%s\" to \"%s\". Additional "
             "diagnostic data: %s\n",
             from.c_str(), to.c_str(), reason(error).c_str()),
      true};
}

Trouble reopened(const FileNames& file) {
  return {9,
          {file.path},
          format("CLSD:%s file \"%s\" reopened\n", kind_text(file.kind), file.path.c_str()),
          false};
}

Trouble log_cannot_be_opened(const FileNames& file) {
  return {
      36,
      {file.path},
      format(
          "CLSD:An error was encountered while attempting to open log file \"%s\". Additional diagnostics: "
          "(:CLSD00157:)\n",
          file.path.c_str()),
      true};
}

Trouble logging_ended(const FileNames& file) { return ended(4, "Logging", file); }
Trouble rotation_ended(const FileNames& file) { return ended(19, "File rotation", file); }

void tell_refused_rights(int error) {
  constexpr int kRightsNotChanged = 806;
  // Hides the function reason() within this body.
  slosError reason{};
  fail(&reason, kSystemCall, error, "fchmod", "clsdset_logperm");
  char text[1024];
  // Goes in as the room in the array and is passed by address, so it must be set before the call.
  size_t size = sizeof text;
  clsuSlosFormatUser(&reason, nullptr, nullptr, nullptr, text, &size);
  // Message 806 must be in the table, as its text is used without a check; the number is printed
  // with five digits, as 00806.
  write_standard_error(format(
      "An error occurred while attempting to change log file permissions. Logging may not be active for "
      "this process.\nCLSU-%05d: %s\n%s",
      kRightsNotChanged, find_messages("ruvo", "CLSU")->find(kRightsNotChanged)->text, text));
}

}  // namespace qvx
