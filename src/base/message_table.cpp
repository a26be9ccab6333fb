#include "base/message_table.h"

#include <algorithm>

#include "base/message_texts.h"
#include "platform/text.h"

namespace qvx {
namespace {

constexpr MessageFacility kFacilities[] = {
    {"ruvo", "CLSU", kClsuMessages},       {"ruvo", "CLSW", kWalletMessages},
    {"VOREL", "VOREL", kVorelMessages},    {"ruvo", "RDE", kRdeMessages},
    {"ruvo", "CLSDNSSD", kDnsSdMessages},  {"ruvo", "ZELK", kZelkMessages},
    {"ruvo", "CLSINET", kNetworkMessages},
};

constexpr bool is_ascending(const MessageFacility& facility) {
  return std::adjacent_find(facility.rows.begin(), facility.rows.end(), [](const auto& a, const auto& b) {
           return a.number >= b.number;
         }) == facility.rows.end();
}
static_assert(std::all_of(std::begin(kFacilities), std::end(kFacilities), is_ascending));

}  // namespace

const MessageRow* MessageFacility::find(int number) const {
  const auto row = std::lower_bound(rows.begin(), rows.end(), number,
                                    [](const MessageRow& row, int wanted) { return row.number < wanted; });
  return row != rows.end() && row->number == number ? &*row : nullptr;
}

const MessageFacility* find_messages(std::string_view product, std::string_view facility) {
  for (const MessageFacility& entry : kFacilities) {
    if (iequals(entry.product, product) && iequals(entry.facility, facility)) return &entry;
  }
  return nullptr;
}

}  // namespace qvx
