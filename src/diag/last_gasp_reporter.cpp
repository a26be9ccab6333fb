/*
 * Decides which last-gasp records reach the alert log and writes them there. take() parses the
 * bytes, passes over records that the filter excludes or that were reported before, and spreads
 * the others over several alerts. The memory of reported records belongs to one reporter and has
 * no lock, so calls must come from one thread at a time.
 */
#include "diag/last_gasp_reporter.h"

#include <algorithm>

#include "platform/clock.h"
#include "platform/text.h"
#include "qvx/clsd.h"
#include "qvx/clsd_alert.h"

namespace qvx {
namespace {

using std::chrono::days;

/// Anybody in the network can send records with a date in the future, which are not forgotten before.
constexpr size_t kMostSeen = 10'000;

constexpr size_t kBytesPerLine = 16;

/// Each record takes up to 260 alerts, and no more than 4096 can wait for the log's thread.
constexpr uint32_t kReportedAtOnce = 8, kAlerts = 3, kPatience = 1000;

std::chrono::sys_days today() {
  const DateStamp now = local_now();
  return std::chrono::year_month_day(std::chrono::year(now.year), std::chrono::month(unsigned(now.month)),
                                     std::chrono::day(unsigned(now.day)));
}

// A name that is empty on either side excludes nothing. With an oldest of 3 days, a record of 10
// May still passes on the 13th but not on the 14th; one dated in the future has a negative age and
// passes.
bool is_of_interest(const ParsedLastGasp& record, const LastGaspFilter& filter) {
  const auto is_other = [](std::string_view wanted, std::string_view given) {
    return !wanted.empty() && !given.empty() && !iequals(wanted, given);
  };
  return !(filter.oldest && today() - record.date > *filter.oldest) && !is_other(filter.host, record.host) &&
         !is_other(filter.cluster_name, record.cluster_name) &&
         !is_other(filter.cluster_guid, record.cluster_guid);
}

// The alerts get C strings, which a zero byte would cut short.
std::string printable(std::string_view text) {
  std::string result(text);
  std::replace(result.begin(), result.end(), '\0', '?');
  return result;
}

std::string hex_line(std::string_view bytes) {
  std::string line;
  for (size_t i = 0; i < bytes.size(); ++i) {
    // The cast keeps a byte such as E9 from being widened as a negative char and printed with
    // leading Fs.
    line += format("%02X", uint8_t(bytes[i]));
    if (i % 4 == 3) line += ' ';
  }
  return line;
}

void report(const ParsedLastGasp& record) {
  if (record.kind == LastGaspKind::record) {
    clsd_alertprintft(8011, printable(record.host).c_str(), printable(record.identifier).c_str(),
                      printable(record.time_stamp).c_str());
  } else {
    clsd_alertprintft(8012, int(record.extra_length));
  }
  clsd_alertprintf(8013, printable(record.text).c_str());
  if (record.extra.empty()) return;
  // The asterisk marks extra data of which less arrived than the record announced.
  clsd_alertprintf(8014, int(record.extra.size()), record.extra.size() < record.extra_length ? "*" : "");
  // Each line starts with its offset: 40 bytes make lines at 0, 16 and 32, the last with 8 bytes.
  for (size_t place = 0; place < record.extra.size(); place += kBytesPerLine)
    clsd_alertprintf(8015, int(place), hex_line(record.extra.substr(place, kBytesPerLine)).c_str());
}

}  // namespace

LastGaspReporter::Outcome LastGaspReporter::take(std::string_view bytes, const LastGaspFilter& filter) {
  const ParsedLastGasp record = parse_last_gasp(bytes);
  if (record.kind == LastGaspKind::no_record) return {Outcome::no_record, record.stage};
  if (record.kind == LastGaspKind::malformed) return {Outcome::malformed, record.stage};
  // A record of another version has no fields to filter or recognize, so it is reported each time.
  // The filter comes first, so that only records of interest are remembered.
  if (record.kind == LastGaspKind::record && (!is_of_interest(record, filter) || !is_new(record)))
    return {Outcome::passed_over, 0};
  report(record);
  if (++reported_ % kReportedAtOnce == 0) clsdfflush_to(kAlerts, kPatience);
  return {Outcome::reported, 0};
}

// Forgets by the date in the record, not by its arrival: on 12 May those of the 10th go and those
// of the 11th stay.
bool LastGaspReporter::is_new(const ParsedLastGasp& record) {
  std::erase_if(seen_, [now = today()](const Seen& seen) { return now - seen.date > days(1); });
  const bool is_known = std::any_of(seen_.begin(), seen_.end(), [&](const Seen& seen) {
    return seen.time_stamp == record.time_stamp && seen.identifier == record.identifier &&
           iequals(seen.host, record.host);
  });
  if (is_known) return false;
  // At the limit, the one remembered first makes room.
  if (seen_.size() == kMostSeen) seen_.pop_front();
  // Copied, because the record's texts lie in bytes that belong to the caller.
  seen_.push_back({std::string(record.identifier), std::string(record.time_stamp), std::string(record.host),
                   record.date});
  return true;
}

}  // namespace qvx
