/*
 * Keeps what is known of a host's interfaces as entries that own their texts, and shows them to
 * callers as plain C structures that point into those texts. An entry rebuilds its pointers
 * whenever its texts are set. Choosing moves entries between the lists of a NetData: finalize
 * publishes the selected ones and puts the leftovers with the excluded, and reset takes them back
 * for another round. The exported functions copy and free such objects, recognised by their tag,
 * and convert entries into fixed-size records with parsed addresses.
 */
#include "net/net_data.h"

#include <algorithm>
#include <cstring>

#include "net/address.h"
#include "net/context.h"
#include "net/failure.h"
#include "platform/split.h"
#include "platform/text.h"

static_assert(sizeof(clsinet_infdata) == 80 && sizeof(clsinet_interface) == 408, "callers keep them");

namespace qvx::net {
namespace {

constexpr std::string_view kSeparators = ", ";

/// "IPv4" or "IPv6", as the first text says that is an address.
std::optional<std::string> family_of(const InterfaceTexts& texts) {
  for (const auto* const text : {&texts.ip, &texts.net, &texts.mask}) {
    if (text == &texts.mask && !texts.net) break;  // a mask alone says nothing
    const auto address = *text ? parse_address(**text) : std::nullopt;
    if (address && address->type == CLSINET_IPV4) return "IPv4";
    if (address && address->type == CLSINET_IPV6) return "IPv6";
  }
  return std::nullopt;
}

// Points into the string itself, so the pointer lasts only until that text is set again. Null
// means absent, which differs from a text that is present but empty.
char* pointer_to(std::optional<std::string>& text) { return text ? text->data() : nullptr; }

// is_equal and complete walk this table. A text added to InterfaceTexts but not here would be
// neither compared nor filled in.
constexpr std::optional<std::string> InterfaceTexts::*kTexts[] = {
    &InterfaceTexts::ip,  &InterfaceTexts::mac,    &InterfaceTexts::mask,
    &InterfaceTexts::net, &InterfaceTexts::ifname, &InterfaceTexts::use};

/// Whether each text begins with the given one.
bool is_equal(const InterfaceTexts& texts, const InterfaceTexts& given) {
  // The comparison runs one way and minds case: an entry's "eth01" matches a given "eth0", but not
  // the reverse. A text must be present in both or absent in both, which is checked first so that
  // neither dereference meets an empty optional.
  return std::ranges::all_of(kTexts, [&](auto text) {
    const auto &own = texts.*text, &other = given.*text;
    return own.has_value() == other.has_value() && (!own || own->starts_with(*other));
  });
}

std::optional<clsinet_addr> address_of(const InterfaceTexts& texts) {
  return texts.ip ? parse_address(*texts.ip) : std::nullopt;
}

const char* shown(const char* text) { return text ? text : ""; }

/// Reads one of an entry's addresses; an absent one stays empty.
bool read(const char* text, clsinet_addr& record) {
  // An absent text counts as read and leaves a zeroed record. False means that a text is there but
  // is no address; the record is untouched then.
  const auto address = text ? parse_address(text) : clsinet_addr{};
  if (address) record = *address;
  return address.has_value();
}

}  // namespace

std::vector<std::string> split_uses(std::string_view text) { return split(text, kSeparators); }

bool begins_with(std::string_view text, std::string_view start) {
  return text.size() >= start.size() && iequals(text.substr(0, start.size()), start);
}

void InterfaceEntry::set(InterfaceTexts texts) {
  texts_ = std::move(texts);
  use_names_ = split_uses(texts_.use.value_or(""));
  // The family becomes one more use, so has_use can choose entries by "ipv4" just as by "public".
  if (auto family = family_of(texts_)) use_names_.push_back(std::move(*family));
  use_array_.clear();
  for (std::string& name : use_names_) use_array_.push_back(name.data());
  use_array_.push_back(nullptr);
  ip = pointer_to(texts_.ip);
  mac = pointer_to(texts_.mac);
  mask = pointer_to(texts_.mask);
  net = pointer_to(texts_.net);
  ifname = pointer_to(texts_.ifname);
  use = pointer_to(texts_.use);
  use_count = uint32_t(use_names_.size());
  uses = use_count > 0 ? use_array_.data() : nullptr;
}

bool InterfaceEntry::has_use(std::string_view name) const {
  return std::ranges::any_of(use_names_, [&](const std::string& own) { return begins_with(own, name); });
}

void copy_used(const InterfaceEntries& from, const std::vector<std::string>& names, InterfaceEntries& to) {
  // An entry that matches several names is still added once, and an empty list of names adds
  // nothing. Each copy is built from the texts, so it has its own strings and pointers.
  for (const InterfaceEntry& entry : from) {
    const bool is_used = std::ranges::any_of(names, [&](const auto& name) { return entry.has_use(name); });
    if (is_used) to.emplace_back(entry.texts());
  }
}

void copy_all(const InterfaceEntries& from, InterfaceEntries& to) {
  for (const InterfaceEntry& entry : from) to.emplace_back(entry.texts());
}

void remove_equal(const InterfaceEntries& given, InterfaceEntries& from) {
  from.remove_if([&](const InterfaceEntry& entry) {
    return std::ranges::any_of(given, [&](const auto& one) { return is_equal(entry.texts(), one.texts()); });
  });
}

void complete(const InterfaceEntries& known, InterfaceEntries& entries) {
  for (InterfaceEntry& entry : entries) {
    // Entries that already name an interface, or whose ip is missing or unreadable, are left as
    // they are.
    const auto address = entry.texts().ifname ? std::nullopt : address_of(entry.texts());
    if (!address) continue;
    // The search goes on after a match, so several known entries of one address can each add
    // something. If the first has only a mac and the second a mac and a mask, the entry takes the
    // mac of the first and the mask of the second. Texts it had before are never replaced.
    for (const InterfaceEntry& source : known) {
      const auto other = address_of(source.texts());
      if (!other || clsinet_addr_compare(&*address, &*other, CLSINET_IGNORE_PORT) != 0) continue;
      InterfaceTexts texts = entry.texts();
      for (const auto text : kTexts) {
        if (!(texts.*text)) texts.*text = source.texts().*text;
      }
      entry.set(std::move(texts));
    }
  }
}

NetData* NetData::of(clsinet_netdata* data) {
  // The cast proves nothing by itself; the tag behind the public part decides. The pointer must
  // therefore be null or lead to memory readable as far as the tag.
  auto* const found = static_cast<NetData*>(data);
  return found && found->tag == kTag ? found : nullptr;
}

void NetData::finalize(const Context* context) {
  // The array holds pointers to list nodes, which stay put when lists are spliced. It must be
  // rebuilt after any change to the selected list, since count and interfaces describe only this
  // moment.
  shown_.clear();
  for (InterfaceEntry& entry : selected) shown_.push_back(&entry);
  shown_.push_back(nullptr);
  count = uint32_t(selected.size());
  interfaces = shown_.data();
  // With one entry selected and two still in discovered, count is 1 and excluded grows by two.
  // Nothing is copied, and discovered is empty afterwards.
  excluded.splice(excluded.end(), discovered);
  trace(context, 4, "Returning NETDATA: %u interfaces", count);
  for (uint32_t i = 0; i < count; ++i) {
    const clsinet_infdata& entry = *interfaces[i];
    trace(context, 4, "# %u Interface '%s',ip='%s',mac='%s',mask='%s',net='%s',use='%s'", i,
          shown(entry.ifname), shown(entry.ip), shown(entry.mac), shown(entry.mask), shown(entry.net),
          shown(entry.use));
  }
}

void NetData::reset(bool with_excluded) {
  // The caller's view is withdrawn before the entries move. Until finalize runs again there are no
  // interfaces to see; the definitions stay in place.
  count = 0;
  interfaces = nullptr;
  discovered.splice(discovered.end(), selected);
  if (with_excluded) discovered.splice(discovered.end(), excluded);
}

uint32_t clsinet_IntAttrStr2Flags(std::string_view uses) {
  constexpr struct {
    std::string_view name;
    uint32_t bits;
  } kUses[] = {{"public", CLSINET_USE_PUBLIC},
               {"private", CLSINET_USE_PRIVATE},
               {"cluster_interconnect", CLSINET_USE_CLUSTER_INTERCONNECT},
               {"storage", CLSINET_USE_STORAGE},
               {"vip", CLSINET_USE_VIP},
               {"haip", CLSINET_USE_HAIP},
               {"haip:cluster_interconnect", CLSINET_USE_HAIP | CLSINET_USE_HAIP_INTERCONNECT}};
  uint32_t flags = 0;
  for (const std::string& token : split_uses(uses)) {
    // There is no stop at the first match: "haip:cluster_interconnect" begins with both haip names
    // and collects the bits of both rows, but not those of plain "cluster_interconnect". Unknown
    // names add nothing.
    for (const auto& [name, bits] : kUses) {
      if (begins_with(token, name)) flags |= bits;
    }
  }
  return flags;
}

}  // namespace qvx::net

using namespace qvx;
using namespace qvx::net;

uint32_t clsinet_CopyNetData(clsinetctx* handle, clsinet_netdata** copy, const clsinet_netdata* source,
                             uint32_t) {
  const auto context = find(handle);
  return answer(__func__, [&]() -> uint32_t {
    if (!copy) {
      trace(context.get(), 1, "Invalid NULL netdata destination");
      return clsretFail;
    }
    *copy = nullptr;
    if (!context) {
      trace(nullptr, 1, "Invalid ctx %p", static_cast<void*>(handle));
      return clsretInvalidContext;
    }
    const NetData* const given = NetData::of(source);
    if (!given) {
      trace(context.get(), 1, "NULL/invalid netdata src cannot be supported %p",
            static_cast<const void*>(source));
      return clsretInvalidArgument;
    }
    // The new object stays owned here until finalize is through, so an exception frees it and the
    // caller keeps the null set above. As finalize empties discovered, entries the source still
    // had there turn up in the copy's excluded list.
    auto made = std::make_unique<NetData>();
    copy_all(given->definitions, made->definitions);
    copy_all(given->discovered, made->discovered);
    copy_all(given->selected, made->selected);
    copy_all(given->excluded, made->excluded);
    made->finalize(context.get());
    *copy = made.release();
    return clsretSuccess;
  });
}

uint32_t clsinet_FreeNetData(clsinetctx*, clsinet_netdata* data) {
  if (!data) return clsretFail;
  NetData* const found = NetData::of(data);
  delete found;
  return found ? clsretSuccess : clsretInvalidArgument;
}

uint32_t clsinet_infdata_to_interface(clsinet_interface* record, const clsinet_infdata* entry) {
  // Two nulls count as nothing to do, a single one as a failure.
  if (!record || !entry) return record || entry ? clsretFail : clsretSuccess;
  return answer(__func__, [&]() -> uint32_t {
    *record = {};
    const bool fits = std::string_view(shown(entry->mac)).size() < sizeof record->mac - 1 &&
                      std::string_view(shown(entry->ifname)).size() < sizeof record->name - 1;
    if (entry->mac && entry->ifname && !fits) return clsretNotSupported;
    if (!read(entry->ip, record->ip) || !read(entry->mask, record->mask) ||
        !read(entry->net, record->subnet)) {
      return clsretInvalidArgument;
    }
    // The subnet takes its prefix from the mask and is flagged as having one, even if the entry
    // has no net. Without a mask it keeps what parsing the net gave.
    if (entry->mask) {
      if (clsinet_CalculateSubnetPrefix(&record->mask) != clsretSuccess) return clsretInvalidArgument;
      record->subnet.prefix = record->mask.prefix;
      record->subnet.flags |= CLSINET_ADDR_PREFIX;
    }
    record->use_flags = clsinet_IntAttrStr2Flags(shown(entry->use));
    put(record->use, sizeof record->use, shown(entry->use));
    put(record->mac, sizeof record->mac, shown(entry->mac));
    put(record->name, sizeof record->name, shown(entry->ifname));
    return clsretSuccess;
  });
}

uint32_t clsinet_infdata_to_inf_array(clsinet_interface* records, clsinet_infdata* const* entries,
                                      uint32_t count) {
  if (!records || !entries || count == 0) return clsretFail;
  // Conversion stops at the first entry that fails. Records before it are complete, and those
  // after it stay zeroed.
  std::memset(records, 0, count * sizeof *records);
  for (uint32_t i = 0; i < count; ++i) {
    const uint32_t code = clsinet_infdata_to_interface(&records[i], entries[i]);
    if (code == clsretSuccess) continue;
    return answer(__func__, [&] {
      trace(nullptr, 1, "(:CLSINE0013:)failed to convert clsinet_infdata_to_inf_array[%u] of %u, rc=%u", i,
            count, code);
      return code;
    });
  }
  return clsretSuccess;
}
