/*
 * Makes interface definitions out of a development setting and out of the node's registry.
 * WantedDefinitions tells from the uses asked for which kinds are needed. development_definitions
 * parses its text alone, while add_haip_definitions lists the subtypes, reads their addresses,
 * completes them from the discovered interfaces and appends those that match. Registry errors are
 * traced here and don't reach the caller.
 */
#include "net/definitions.h"

#include <algorithm>

#include "net/context.h"
#include "net/selection.h"
#include "platform/registry/key_store.h"
#include "platform/text.h"

namespace qvx::net {
namespace {

constexpr std::string_view kHaip = "haip", kHaipPrefix = "haip:";
constexpr char kHaipKey[] = "SYSTEM.network.haip.group";
// Stands in for the uses of a development definition that names none.
constexpr char kAllUses[] = "cluster_interconnect,public,private,storage,vip,haip,haip:cluster_interconnect";
constexpr size_t kLongestSubtype = 229;

std::string joined(const std::vector<std::string>& names) {
  std::string text;
  for (const std::string& name : names) text.append(text.empty() ? "" : ",").append(name);
  return text;
}

/// The kinds of highly available addresses that are asked for, each as "haip:KIND".
std::vector<std::string> haip_subtypes(const Context& context, const KeyStore& store,
                                       const std::vector<std::string>& uses) {
  std::vector<std::string> subtypes;
  // One "haip" without a kind asks for all kinds, so the kinds named beside it need no look.
  const bool wants_all = std::ranges::any_of(uses, [](const std::string& use) {
    return begins_with(use, kHaip) && use.find(':') == std::string::npos;
  });
  if (!wants_all) {
    for (const std::string& use : uses) {
      // "haip:" without a kind is passed over: 4 + 1 is not below its size of 5. A use without a
      // colon would wrap to 0 and pass, but wants_all has ruled that out.
      const bool has_kind = begins_with(use, kHaip) && use.find(':') + 1 < use.size();
      if (has_kind && std::ranges::find(subtypes, use) == subtypes.end()) subtypes.push_back(use);
    }
    return subtypes;
  }
  const auto keys = store.subkeys(kHaipKey);
  if (!keys || keys->empty()) trace(&context, 2, "there is no HAIP subtypes defined in Nivet %s", kHaipKey);
  for (const std::string& key : keys.value_or(std::vector<std::string>{})) {
    trace(&context, 4, "found Nivet HAIP subtype %s.%s", kHaipKey, key.c_str());
    // Same form as the uses that callers give, so read_haip_subtype can cut either at the colon.
    subtypes.push_back(std::string(kHaipPrefix) + key);
  }
  return subtypes;
}

// Catches registry errors for its own subtype, so that one unreadable key doesn't keep the others
// from being read.
void read_haip_subtype(const Context& context, const KeyStore& store, const std::string& subtype,
                       InterfaceEntries& found) try {
  if (subtype.size() > kLongestSubtype) {
    trace(&context, 1, "invalid HAIP subtype name '%s' len", subtype.c_str());
    return;
  }
  // "haip:public" leads to "SYSTEM.network.haip.group.public" and there to the value
  // "interface.valid".
  const std::string key = std::string(kHaipKey) + "." + subtype.substr(subtype.find(':') + 1);
  const auto value = store.read(key + ".interface.valid");
  // A missing value, one of another type and an empty one share a trace line; `rc` is 0 when the
  // value exists.
  if (!value || value->type != KeyType::text || value->data.empty()) {
    trace(&context, 1, "failed to open Nivet HAIP subtype %s addr value, l=%u dt=%u rc=%u", subtype.c_str(),
          value ? unsigned(value->data.size()) : 0, value ? unsigned(value->type) : 0,
          value ? 0 : unsigned(KeyTrouble::no_such_key));
    return;
  }
  trace(&context, 4, "read HAIP subtype %s='%s', len=%u", subtype.c_str(), value->data.c_str(),
        unsigned(value->data.size()));
  // The address list is split by the same function as a list of uses.
  const std::vector<std::string> addresses = split_uses(value->data);
  if (addresses.empty()) {
    trace(&context, 1, "failed to parse Nivet HAIP subtype %s addr list '%s'", subtype.c_str(),
          value->data.c_str());
  }
  for (const std::string& address : addresses)
    found.emplace_back(InterfaceTexts{.ip = address, .use = subtype});
} catch (const KeyStoreError& refusal) {
  trace(&context, 1, "failed to open Nivet HAIP subtype %s key, rc=%u", subtype.c_str(), refusal.code());
}

}  // namespace

// No uses at all means the networks without the highly available addresses. "vip" alone needs
// neither kind, "public" with "haip" both.
WantedDefinitions::WantedDefinitions(const std::vector<std::string>& uses) : of_networks(uses.empty()) {
  for (const std::string& use : uses) {
    of_networks |= !begins_with(use, "vip") && !begins_with(use, kHaip);
    of_haip |= begins_with(use, kHaip);
  }
}

InterfaceEntries development_definitions(const Context& context, std::string_view text) {
  InterfaceEntries definitions;
  while (!text.empty()) {
    const std::string_view item = take_field(text, ';');
    std::string_view uses_text = item;
    std::string_view subnet = take_field(uses_text, ',');
    const std::string name(take_field(subnet, ':'));
    if (name.empty()) {
      trace(&context, 2, "unrecognized interface information for '%s'", std::string(item).c_str());
      continue;
    }
    // Splitting and joining again may leave nothing; then all uses apply.
    const std::string uses = joined(split_uses(uses_text));
    InterfaceTexts texts{.net = "0.0.0.0", .use = uses.empty() ? kAllUses : uses};
    texts.ifname = name.find_first_of("*?") == name.npos ? with_labels(name) : name;
    subnet.empty() ? texts.mask = "0.0.0.0" : texts.net = subnet;
    definitions.emplace_back(std::move(texts));
  }
  return definitions;
}

void add_haip_definitions(const Context& context, const std::vector<std::string>& uses,
                          const InterfaceEntries& discovered, InterfaceEntries& definitions) try {
  const KeyStore store = KeyStore::local();
  // A list of its own, so that completing and removing below can't touch definitions the caller
  // already has.
  InterfaceEntries found;
  for (const std::string& subtype : haip_subtypes(context, store, uses))
    read_haip_subtype(context, store, subtype, found);
  complete(discovered, found);
  // Entries come from the registry with address and use only. One still without net or name after
  // complete matched no interface of this host.
  found.remove_if([](const InterfaceEntry& entry) { return !entry.net || !entry.ifname; });
  // The first change to `definitions`, so a registry error before it leaves them as they were.
  // Splicing moves the entries without copying.
  definitions.splice(definitions.end(), found);
} catch (const KeyStoreError& refusal) {
  trace(&context, 1, "failed to open Nivet, rc %u, %s", refusal.code(), refusal.what());
}

}  // namespace qvx::net
