/*
 * Turns a header pattern into text and measures it on the way. The constructor walks the pattern
 * from left to right, replaces the first word of kWords that matches and copies other characters.
 * Each word gets its values from a Source, which joins catalogue, subject and time. The functions
 * at the end supply ready patterns and names for severities and results, with a fallback text for
 * numbers out of range.
 */
#include "base/message_header.h"

#include <algorithm>

#include "platform/clock.h"
#include "platform/text.h"
#include "platform/thread_id.h"

namespace qvx {
namespace {

struct Source {
  const Catalogue& catalogue;
  const MessageHeader::Subject& subject;
  clsemtime time;
};

// Negative, so that they can't be mistaken for a fixed width, which may be zero.
constexpr int kOwnLength = -1, kDruidLength = -2;

/// A word of a header and what it shows. `width` is what it counts for.
struct Word {
  std::string_view name;
  std::string (*show)(const Source&);
  int width;

  // A druid of 30 characters is shown with 15 but counts for 30, while one of 5 is padded to 15
  // and counts for 15.
  size_t counted(const Source& from, const std::string& shown) const {
    if (width == kDruidLength) return std::max(shown.size(), from.subject.druid.size());
    return width == kOwnLength ? shown.size() : size_t(width);
  }
};

constexpr size_t kLongestName = 999, kLongestFacility = 8;

std::string two_digits(int number) { return format("%02d", number); }

// There are only three digits to cut from: 42 milliseconds give "04" for two digits and "042" for
// three or more.
std::string fraction(const Source& from, size_t digits) {
  return format("%03d", from.time.millisecond).substr(0, digits);
}

std::string half_of_day(const Source& from) { return from.time.hour >= 12 ? "PM" : "AM"; }

std::string severity_name(const Source& from) { return clsem_getSevString(from.subject.severity); }

std::string facility(const Source& from) {
  const std::string_view name = from.subject.facility;
  return name.empty() ? "NFAC" : upper(name.substr(0, kLongestFacility));
}

// The prefix of the catalogue comes first; without one the facility stands in, or "NFAC" if that
// is empty as well.
std::string prefix(const Source& from) {
  const std::string prefix = from.catalogue.text(&Catalogue::prefix);
  return prefix.empty() ? facility(from) : upper(prefix.substr(0, kLongestFacility));
}

std::string severity_number(const Source& from) {
  // Keeps the number to two digits at most; anything larger is treated as fatal.
  if (from.subject.severity >= 100) {
    catalogue_fatal(format("absurd severity value %d\n", int(from.subject.severity)));
  }
  return std::to_string(from.subject.severity);
}

std::string druid(const Source& from) {
  const std::string text(from.subject.druid);
  // Both forms are 15 characters wide: a short text is padded with spaces, a longer one keeps its
  // last 13 characters behind "(:".
  return text.size() < 16 ? format("%-15s", text.c_str()) : "(:" + text.substr(text.size() - 13);
}

/// Tried in this order, so a longer word stands before one that it begins with.
constexpr Word kWords[] = {
    {"Prod", [](const Source& from) { return upper(from.subject.product.substr(0, kLongestName)); },
     kOwnLength},
    {"Pre", prefix, kOwnLength},
    {"Fac", facility, kOwnLength},
    {"Msgid", [](const Source& from) { return std::to_string(int(from.subject.number)); }, kOwnLength},
    {"SevNum", severity_number, kOwnLength},
    {"SevLetter", [](const Source& from) { return severity_name(from).substr(0, 1); }, 0},
    {"SevEnglish", severity_name, kOwnLength},
    {"SevNLS", severity_name, kOwnLength},
    {"Druid", druid, kDruidLength},
    {"yyyy", [](const Source& from) { return format("%04d", from.time.year); }, 4},
    {"yy", [](const Source& from) { return two_digits(from.time.year % 100); }, 2},
    {"mon", [](const Source& from) { return month_name(from.time.month); }, 3},
    {"mm", [](const Source& from) { return two_digits(from.time.month); }, 2},
    {"dd", [](const Source& from) { return two_digits(from.time.day); }, 2},
    {"hh24", [](const Source& from) { return two_digits(from.time.hour); }, 2},
    {"hh",
     [](const Source& from) {
       // Hour 0 stays 00 and 12 stays 12, while 13 becomes 01.
       return two_digits(from.time.hour > 12 ? from.time.hour - 12 : from.time.hour);
     },
     2},
    {"mi", [](const Source& from) { return two_digits(from.time.minute); }, 2},
    {"ss", [](const Source& from) { return two_digits(from.time.second); }, 2},
    {"fffffff", [](const Source& from) { return fraction(from, 7); }, 6},
    {"ffffff", [](const Source& from) { return fraction(from, 6); }, 6},
    {"ffff", [](const Source& from) { return fraction(from, 4); }, 6},
    {"fff", [](const Source& from) { return fraction(from, 3); }, 6},
    {"ff", [](const Source& from) { return fraction(from, 2); }, 6},
    {"f", [](const Source& from) { return fraction(from, 1); }, 6},
    {"PM", half_of_day, 2},
    {"AM", half_of_day, 2},
    {"Proc",
     [](const Source& from) {
       return upper(from.catalogue.text(&Catalogue::process_name).substr(0, kLongestName));
     },
     kOwnLength},
    {"Pid", [](const Source&) { return std::to_string(process_id()); }, kOwnLength},
    {"Tid",
     [](const Source& from) { return from.catalogue.is_threaded ? std::to_string(thread_id()) : "00000000"; },
     kOwnLength},
    {"Host", [](const Source& from) { return from.catalogue.host; }, kOwnLength},
};

clsemtime now() {
  const DateStamp stamp = local_now();
  return {int16_t(stamp.year),   int16_t(stamp.month),  int16_t(stamp.day),         int16_t(stamp.hour),
          int16_t(stamp.minute), int16_t(stamp.second), int16_t(stamp.millisecond), 0};
}

}  // namespace

MessageHeader::MessageHeader(const Catalogue& catalogue, const clsemtime* time, const char* text,
                             const Subject& subject) {
  // The time is taken once, so that all words of a header show the same moment.
  const Source source{catalogue, subject, time ? *time : now()};
  for (std::string_view rest = text ? text : ""; !rest.empty();) {
    // Case matters and words are found anywhere, even inside other text, so a single small f in a
    // pattern is replaced by a digit.
    const auto* const word = std::find_if(std::begin(kWords), std::end(kWords),
                                          [&](const Word& one) { return rest.starts_with(one.name); });
    size_t width = 1;
    if (word == std::end(kWords)) {
      text_ += rest.front();
      rest.remove_prefix(1);
    } else {
      const std::string shown = word->show(source);
      width = word->counted(source, shown);
      text_ += shown;
      rest.remove_prefix(word->name.size());
    }
    width_ += width;
    last_line_width_ += width;
    // Only a line end written in the pattern starts a new line. It counts in the whole width, but
    // the reset comes before the widest line is updated, so it isn't counted there.
    if (word == std::end(kWords) && text_.back() == '\n') last_line_width_ = 0;
    widest_line_width_ = std::max(widest_line_width_, last_line_width_);
  }
}

}  // namespace qvx

const char* clsem_getStyleString(clsemcx*, uint32_t style) {
  constexpr const char* kStyles[] = {"",
                                     "yyyy-mm-dd hh24:mi:ss.fff\n[Proc(Pid)]Pre-Msgid:",
                                     "yyyy-mm-dd hh24:mi:ss.fff: ",
                                     "hh24:mi:ss ",
                                     "hh24:mi:ss.fff ",
                                     "dd-mon-yy hh24:mi ",
                                     "dd-mon-yy hh24:mi:ss ",
                                     "dd-mon-yy hh24:mi:ss.fff "};
  // This text contains none of the header words, so it appears unchanged when used as a header.
  return style < std::size(kStyles) ? kStyles[style] : "clsem_getStyleString oops ";
}

const char* clsem_getSevString(uint32_t severity) {
  constexpr const char* kNames[] = {"UNKNOWN", "ERR", "WARN", "INFO"};
  return severity < std::size(kNames) ? kNames[severity] : "BogusSev";
}

const char* clsem_getErrString(uint32_t result) {
  constexpr const char* kTexts[] = {"ok", "ERR", "buffer too short", "bad flag combination",
                                    "no message found"};
  return result < std::size(kTexts) ? kTexts[result] : "clsem_getErrString oops";
}
