/*
 * Takes a last-gasp record apart without copying it. Fields cuts the bytes at their commas and
 * refuses a field of the wrong length; read() checks one field after the other and raises the
 * stage as it goes, so that a malformed record tells where it broke. parse_last_gasp() sets the
 * stage to 0 for records that could be used. The texts in the result are views, so the bytes must
 * outlive it.
 */
#include "diag/last_gasp_parser.h"

#include <algorithm>
#include <optional>

#include "platform/text.h"

namespace qvx {
namespace {

constexpr size_t kShortestRecord = 43, kLongestRecord = 4096;
constexpr size_t kTimeStampLength = 25;  // "L-YYYY-MM-DD-hh:mm:ss.mmm"

/// The fields of a record, one after the other.
class Fields {
 public:
  explicit Fields(std::string_view bytes) : bytes_(bytes) {}

  /// What stands before the next comma, when its length is allowed.
  std::optional<std::string_view> next(size_t shortest, size_t longest) {
    if (place_ > bytes_.size()) return std::nullopt;
    const size_t comma = bytes_.find(',', place_);
    // A missing comma is tested first, as the subtractions would be meaningless then. A refused
    // field leaves place_ where it was. In "QLG01,120," next(5, 5) gives "QLG01" and moves on to
    // place 6.
    if (comma == bytes_.npos || comma - place_ < shortest || comma - place_ > longest) return std::nullopt;
    const std::string_view field = bytes_.substr(place_, comma - place_);
    place_ = comma + 1;
    return field;
  }

  // Four digits at most, so the number stays below 10000 and can't overflow. An empty field, a
  // sign or a blank is refused.
  std::optional<size_t> next_number() {
    const auto digits = next(1, 4);
    if (!digits || !std::all_of(digits->begin(), digits->end(), is_digit)) return std::nullopt;
    return to_number<size_t>(*digits);
  }

  size_t place() const { return place_; }

 private:
  std::string_view bytes_;
  size_t place_ = 0;
};

// Indexes without a test of its own: the caller passes exactly 25 characters. Only the date is
// checked; what follows the hour's hyphen is free, apart from zero bytes.
std::optional<std::chrono::sys_days> date_of(std::string_view stamp) {
  const bool has_form = (stamp[0] == 'L' || stamp[0] == 'U') && stamp[1] == '-' && stamp[6] == '-' &&
                        stamp[9] == '-' && stamp[12] == '-' && stamp.find('\0') == stamp.npos;
  const auto year = to_number<unsigned>(stamp.substr(2, 4));
  const auto month = to_number<unsigned>(stamp.substr(7, 2));
  const auto day = to_number<unsigned>(stamp.substr(10, 2));
  if (!has_form || !year || !month || !day || *year < 2009 || *month > 12 || *day > 31) return std::nullopt;
  const std::chrono::year_month_day first(std::chrono::year(int(*year)),
                                          std::chrono::month(std::max(*month, 1u)), std::chrono::day(1));
  // Days are added to the first of the month, so a day that the month lacks runs into the next
  // one: 2024-02-31 becomes 2 March 2024. Month 0 counts as January.
  return std::chrono::sys_days(first) + std::chrono::days(int(*day) - 1);
}

/// Reads on until something is wrong; `stage` counts what was right.
LastGaspKind read(std::string_view bytes, ParsedLastGasp& result) {
  Fields fields(bytes);
  const auto magic = fields.next(5, 5);
  // Anything without this beginning is foreign rather than damaged, and the stage stays at 1.
  if (!magic || !magic->starts_with("QLG")) return LastGaspKind::no_record;
  result.stage = 2;
  const auto length = fields.next_number();
  // The length counts from the magic on. It may not exceed the bytes at hand, which also keeps the
  // substr() calls below within range.
  if (!length || *length < kShortestRecord || *length > std::min(bytes.size(), kLongestRecord))
    return LastGaspKind::malformed;
  result.stage = 3;
  const auto extra_length = fields.next_number();
  if (!extra_length) return LastGaspKind::malformed;
  result.extra_length = *extra_length;
  // Cut off at the end of the bytes: with 200 bytes, a length of 150 and 80 announced, extra has
  // 50 while extra_length stays 80.
  result.extra = bytes.substr(*length, *extra_length);
  // The fields of another version aren't known, so its whole text is kept, magic included.
  if (!magic->ends_with("01")) {
    result.text = bytes.substr(0, *length);
    return LastGaspKind::other_version;
  }

  const struct {
    std::string_view& field;
    size_t shortest, longest;
  } texts[] = {{result.cluster_name, 0, 15},
               {result.cluster_guid, 0, 32},
               {result.host, 1, 63},
               {result.identifier, 1, 8}};
  // Stages 4 to 7 belong to these four fields, 8 to the time stamp and 9 to the text.
  for (const auto& [field, shortest, longest] : texts) {
    ++result.stage;
    const auto text = fields.next(shortest, longest);
    if (!text) return LastGaspKind::malformed;
    field = *text;
  }
  ++result.stage;
  const auto stamp = fields.next(kTimeStampLength, kTimeStampLength);
  const auto date = stamp ? date_of(*stamp) : std::nullopt;
  if (!date) return LastGaspKind::malformed;
  result.time_stamp = *stamp;
  result.date = *date;
  ++result.stage;
  // next() searches all bytes, so a comma behind the record's end may have been taken; this
  // refuses it and keeps the subtraction below from wrapping. With the shortest fields the text
  // begins at 6+3+2+1+1+2+2+26 = 43, so a length of 44 leaves it one character.
  if (fields.place() >= *length) return LastGaspKind::malformed;
  result.text = bytes.substr(fields.place(), *length - fields.place());
  return LastGaspKind::record;
}

}  // namespace

ParsedLastGasp parse_last_gasp(std::string_view bytes) {
  ParsedLastGasp result;
  result.kind = read(bytes, result);
  if (result.kind == LastGaspKind::record || result.kind == LastGaspKind::other_version) result.stage = 0;
  return result;
}

}  // namespace qvx
