/*
 * Offers message tables through an interface of modules and message files, and formats dates by a
 * pattern. clsnInitialize fills the module record, clsnOpenMessageFile ties a file record to a
 * table, and clsnGetMessage reads texts through that record. Closing and terminating only
 * overwrite the records, since these don't own what they point to.
 */
#include <algorithm>

#include "base/message_table.h"
#include "platform/clock.h"
#include "platform/text.h"
#include "qvx/clsn.h"

using namespace qvx;

namespace {

constexpr uint32_t kValid = 0xc0debeef, kInvalid = 0xdeadface, kModule = 0xbaba0101, kFile = 0xbaba0202;
// Only its address matters: it is handed out as the module's language and stays valid for the
// whole run.
constexpr char kEnglish = 0;

struct DatePart {
  std::string_view name;
  std::string (*show)(const DateStamp&);
};

std::string two_digits(int number) { return format("%02d", number); }

// Indexed by the weekday, with 0 for Sunday.
constexpr const char* kDays[] = {"Sun", "Mon", "Tue", "Wed", "Thu", "Fri", "Sat"};

/// A longer name stands before one that it begins with.
constexpr DatePart kParts[] = {
    {"yyyy", [](const DateStamp& now) { return format("%04d", now.year); }},
    {"yy", [](const DateStamp& now) { return two_digits(now.year % 100); }},
    {"mon", [](const DateStamp& now) { return month_name(now.month); }},
    {"mm", [](const DateStamp& now) { return two_digits(now.month); }},
    {"dd", [](const DateStamp& now) { return two_digits(now.day); }},
    {"dy", [](const DateStamp& now) { return std::string(kDays[now.weekday]); }},
    {"hh24", [](const DateStamp& now) { return two_digits(now.hour); }},
    {"hh", [](const DateStamp& now) { return two_digits((now.hour + 11) % 12 + 1); }},
    {"mi", [](const DateStamp& now) { return two_digits(now.minute); }},
    {"ss", [](const DateStamp& now) { return two_digits(now.second); }},
};

// Replaces the parts of a pattern in any mix of cases and copies other characters as they are.
std::string date_text(std::string_view rest, const DateStamp& now) {
  std::string text;
  bool is_short = false;
  while (!rest.empty()) {
    // Each "fm" switches the dropping of leading zeros on or off. In "FMdd FMhh24" the 5th shows
    // as 5, but nine o'clock as 09.
    if (iequals(rest.substr(0, 2), "fm")) {
      is_short = !is_short;
      rest.remove_prefix(2);
      continue;
    }
    const auto* const part = std::find_if(std::begin(kParts), std::end(kParts), [&](const DatePart& one) {
      return iequals(rest.substr(0, one.name.size()), one.name);
    });
    if (part == std::end(kParts)) {
      text += rest.front();
      rest.remove_prefix(1);
      continue;
    }
    // The part hh runs from 1 to 12: hour 0 shows as 12 and hour 13 as 01.
    const std::string shown = part->show(now);
    // Drops one zero at most, so "00" becomes "0" and not an empty text.
    text += is_short && shown.front() == '0' ? shown.substr(1) : shown;
    rest.remove_prefix(part->name.size());
  }
  return text;
}

}  // namespace

const void* clsnInitialize(const clscb* callbacks, uint64_t, uint64_t, uint64_t, uint64_t, clsnCtx* module) {
  *module = {kValid, kModule, sizeof *module, callbacks, &kEnglish};
  return module->language;
}

void clsnTerminate(clsnCtx* module) {
  if (module) *module = {kInvalid, kModule, sizeof *module, nullptr, nullptr};
}

// The file record is filled in on failure too, with a null table, so a later clsnGetMessage
// answers CLSN_NO_FILE.
uint32_t clsnOpenMessageFile(const clsnCtx* module, const char* product, const char* facility,
                             clsnMessageFile* file) {
  const MessageFacility* const messages = find_messages(product, facility);
  *file = {messages ? kValid : kInvalid, kFile, sizeof *file, messages ? module : nullptr, messages};
  if (messages) return 0;
  constexpr const char* kText = "%s%sMessage file open failed (product: %s, facitlity:%s).\n";
  const clscb* const callbacks = module->callbacks;
  if (callbacks && callbacks->tracef) {
    // The trace names the function before the text, while the log below leaves both leading places
    // empty.
    callbacks->tracef(callbacks->tracectx, nullptr, 0, kText, "clsnOpenMessageFile", ": ", product, facility);
  }
  if (callbacks && callbacks->logf) callbacks->logf(callbacks->logctx, kText, "", "", product, facility);
  return CLSN_NO_FILE;
}

uint32_t clsnGetMessage(const clsnMessageFile* file, uint32_t number, char* buffer, size_t size) {
  // Empties the buffer first, so that it holds a valid string even when there is no table.
  put(buffer, size, "");
  if (!file->messages) return CLSN_NO_FILE;
  const MessageRow* const row = static_cast<const MessageFacility*>(file->messages)->find(int(number));
  // An unknown number gives an empty text and still counts as success.
  put(buffer, size, row ? row->text : "");
  return 0;
}

void clsnCloseMessageFile(clsnMessageFile* file) {
  *file = {kInvalid, kFile, sizeof *file, nullptr, nullptr};
}

uint32_t clsnGetDateString(const clsnCtx*, const char* format, char* buffer, size_t size, size_t* room) try {
  const std::string text = date_text(format ? format : "FMDy Mon dd FMhh24:mi:ss YYYY", local_now());
  // The room is reduced by the length without the terminating null character, and only on success.
  if (!put(buffer, size, text) || text.size() > *room) return CLSN_DATE_FAILED;
  *room -= text.size();
  return 0;
} catch (const std::bad_alloc&) {
  return CLSN_DATE_FAILED;
}
