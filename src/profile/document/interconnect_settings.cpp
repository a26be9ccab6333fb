/*
 * Reads and writes the HAIP settings in a profile's Network-Profile section: multicast addresses,
 * boot modes and a subnet. Reading gathers the attributes into one block that the caller receives
 * as a record. Writing checks all texts of a record first, then creates the elements that are
 * missing and sets the attributes. Both run inside on_profile and leave by a failure when
 * something is wrong, so the profile is marked as changed only after a complete write.
 */
#include <algorithm>

#include "platform/split.h"
#include "platform/text.h"
#include "profile/core/tools.h"
#include "profile/document/host_networks.h"
#include "profile/document/profile_call.h"

using namespace qvx;
using namespace qvx::profile;

namespace {

constexpr char kSection[] = "Network-Profile", kSettings[] = "HAIP";
constexpr char kMulticast[] = "MulticastAddress", kBootMode[] = "BootMode", kSubnet[] = "Subnet";

constexpr std::pair<const char*, uint32_t> kBootModes[] = {{"multicast", CLSKIVEO_BOOT_MULTICAST},
                                                           {"broadcast", CLSKIVEO_BOOT_BROADCAST}};

/// Splits the value of an attribute. One that is there must not be empty.
std::vector<std::string> words(const xml::Node* settings, const char* name) {
  const xml::Node* const attribute = settings ? settings->find_attribute(name) : nullptr;
  // This holds even when the caller allows missing settings: only an absent attribute counts as
  // nothing to tell.
  if (attribute && attribute->value().empty()) throw Failure(CLSKIVEO_NOT_FOUND);
  return split(attribute ? std::string_view(attribute->value()) : "", " ,");
}

uint32_t boot_modes_in(const std::vector<std::string>& names) {
  uint32_t bits = 0;
  for (const std::string& name : names) {
    for (const auto& mode : kBootModes) {
      // Case is ignored. Names that aren't in the table add no bit, and a repeated one changes
      // nothing.
      if (iequals(name, mode.first)) bits |= mode.second;
    }
  }
  return bits;
}

clskiveox_haipinfo* make_record(const Context& context, const xml::Node* settings) {
  std::vector<std::string> texts = words(settings, kMulticast);
  // Counted before the subnet joins the list, so that it isn't taken for an address.
  const auto count = uint32_t(texts.size());
  const uint32_t boot_modes = boot_modes_in(words(settings, kBootMode));
  const xml::Node* const subnet = settings ? settings->find_attribute(kSubnet) : nullptr;
  if (subnet) texts.push_back(subnet->value());

  void* const block = block_of_texts(context, texts, sizeof(clskiveox_haipinfo));
  auto* const record = static_cast<clskiveox_haipinfo*>(block);
  record->count = count;
  // The pointers to the texts start right behind the record, in the same block, so releasing the
  // record releases them too.
  record->multicast = reinterpret_cast<char**>(record + 1);
  // The subnet was the last text, so its pointer stands behind those of the addresses. With two
  // addresses it is multicast[2]: it moves to subnet, and the null left in its place ends the
  // list.
  record->subnet = std::exchange(record->multicast[count], nullptr);  // null when there is none
  record->boot_modes = boot_modes;
  return record;
}

void check_texts(const Context& context, const clskiveox_haipinfo& record) {
  for (uint32_t i = 0; i < record.count; ++i) {
    if (record.multicast[i]) check_text(context, record.multicast[i]);
  }
  if (record.subnet) check_text(context, record.subnet);
}

// Sets only what the record gives. Without addresses, subnet or boot modes, an attribute that is
// already there keeps its value.
void write(const clskiveox_haipinfo& record, xml::Node& settings) {
  std::string addresses, modes;
  const auto add = [](std::string& list, const char* text) {
    // Null and empty texts are skipped, so "a", "" and "b" give "a,b" without a double comma.
    if (text && *text) list += (list.empty() ? "" : ",") + std::string(text);
  };
  for (uint32_t i = 0; i < record.count; ++i) add(addresses, record.multicast[i]);
  for (const auto& [name, bit] : kBootModes) {
    if (record.boot_modes & bit) add(modes, name);
  }
  if (!addresses.empty()) settings.set_attribute(kMulticast, {}, addresses);
  if (record.subnet) settings.set_attribute(kSubnet, {}, record.subnet);
  if (!modes.empty()) settings.set_attribute(kBootMode, {}, modes);
  const xml::Node* const identifier = settings.find_attribute("id");
  if (!identifier || identifier->value().empty()) settings.set_attribute("id", {}, "haip");
}

}  // namespace

uint32_t clskiveox_prfGetNetHAIPInfo(clskiveop* handle, uint32_t allow_missing, clskiveox_haipinfo** out) {
  // Cleared before the handle is looked at, so after any failure the caller holds null.
  if (out) *out = nullptr;
  return on_profile(handle, __func__, [&](Profile& profile) {
    const Context& context = profile.context();
    xml::Node* const section = only_element(context, profile.root(), kSection);
    const xml::Node* const settings = section ? only_element(context, *section, kSettings) : nullptr;
    // An element with nothing but an id counts as missing. If that is allowed, the record comes
    // back with a count of 0, no subnet and no boot modes.
    const bool has_any =
        settings && std::ranges::any_of(std::initializer_list<const char*>{kMulticast, kBootMode, kSubnet},
                                        [&](const char* name) { return settings->find_attribute(name); });
    if (!has_any && !allow_missing) throw Failure(CLSKIVEO_NOT_FOUND);
    // Made even when the caller wants no record, so that an empty attribute is still reported; the
    // block is then released at once.
    clskiveox_haipinfo* const record = make_record(context, settings);
    if (out) {
      *out = record;
    } else {
      context.release(record);
    }
  });
}

uint32_t clskiveox_prfSetNetHAIPInfo(clskiveop* handle, const clskiveox_haipinfo* record) {
  return on_profile(handle, __func__, [&](Profile& profile) {
    const Context& context = profile.context();
    xml::Node* section = only_element(context, profile.root(), kSection);
    xml::Node* settings = section ? only_element(context, *section, kSettings) : nullptr;
    // A null record means removal, which fails if there are no settings.
    if (!record) {
      if (!settings)
        KIVEO_FAIL(context, CLSKIVEO_NOT_FOUND, "%s element was not found in profile", kSettings);
      settings->detach();
    } else {
      // Must stay before the two appends: a bad text then ends the call while the profile is still
      // untouched.
      check_texts(context, *record);
      if (!section) section = &append_element(profile.root(), kSection);
      if (!settings) settings = &append_element(*section, kSettings);
      write(*record, *settings);
    }
    profile.changed();
  });
}
