/*
 * Finds the networks of one host, or of all hosts, in a profile's Network-Profile section and lets
 * a caller read, change, add and remove them by index. The constructor picks or creates the
 * HostNetwork element and lists its networks; after that an index keeps its meaning, because a
 * removed network stays in the list while its node moves to a fragment of the same document. Every
 * access by index goes through network(), which gives null for what is gone. Changes call modify()
 * first, which provides that fragment, and then mark the profile as changed. tidy() is the last
 * step, for networks that were left without content.
 */
#include "profile/document/host_networks.h"

#include <algorithm>
#include <cstring>

#include "net/address.h"
#include "platform/text.h"
#include "profile/core/tools.h"
#include "profile/core/trace.h"
#include "profile/document/network_uses.h"
#include "qvx/clsu.h"

namespace qvx::profile {
namespace {

constexpr char kEveryHost[] = "*";
constexpr char kAdapter[] = "Adapter", kAddress[] = "IP", kUse[] = "Use";

// A field that is filled to the end has no closing null, so the length stops at 256.
std::string_view text_in(const char (&field)[256]) { return {field, ::strnlen(field, sizeof field)}; }

/// What was taken out stands in a fragment.
bool is_in_profile(const xml::Node& node) { return node.parent()->is_element(); }

/// Whether one of the names is the other one without its domain.
bool differ_in_domain(const std::string& a, const std::string& b) {
  // The host is taken by value because clsublesshost gets a buffer it can write to. c_str() then
  // reads up to the first null, while the string itself still has its old length. So node1 fits
  // node1.example.org, but node1.a.org doesn't fit node1.b.org.
  const auto is_short_for = [](const std::string& name, std::string host) {
    clsublesshost(host.data());
    return iequals(name, host.c_str());
  };
  return is_short_for(a, b) || is_short_for(b, a);
}

/// Whether a network has no attribute, or only its identifier.
bool says_nothing(const xml::Node& network) {
  const xml::Node* const first = network.first_attribute();
  // The first attribute must be the only one: a network with an id and a use is kept.
  return !first || (!first->next() && *first->name()->qualified == "id");
}

// A missing override is traced at level 3 when there are networks for all hosts, since that is an
// ordinary case. With nothing to fall back on, the level is 0.
void trace_missing_host(const Profile& profile, const std::string& host, bool has_generic) {
  const void* const place = &profile;
  if (host.empty()) {
    KIVEO_TRACE(profile.context(), 0,
                "profile %p Network-Profile section: no HostNetwork info specified for generic host", place);
  } else if (has_generic) {
    KIVEO_TRACE(profile.context(), 3,
                "profile %p Network-Profile section: HostNetwork info does not specify '%s' host-specific "
                "override; there is a generic host info.",
                place, host.c_str());
  } else {
    KIVEO_TRACE(profile.context(), 0,
                "profile %p Network-Profile section: no HostNetwork info specified for neither generic host, "
                "nor for '%s' host",
                place, host.c_str());
  }
}

}  // namespace

std::vector<xml::Node*> elements(xml::Node& above, const char* name) {
  return xml::elements_named(above, CLSKIVEO_PROFILE_URI, name);
}

xml::Node* only_element(const Context& context, xml::Node& above, const char* name) {
  const auto found = elements(above, name);
  if (found.size() > 1) {
    KIVEO_FAIL(context, CLSKIVEO_BAD_PROFILE, "Multiple %s elements (%u) defined in profile", name,
               unsigned(found.size()));
  }
  return found.empty() ? nullptr : found.front();
}

xml::Node& append_element(xml::Node& parent, const char* name) {
  // Takes over the parent's prefix, so a child of "p:HostNetwork" becomes "p:Network". A parent
  // without one gives a child without one.
  const xml::Atom prefix = parent.name()->prefix;
  parent.insert(parent.document().element(prefix ? *prefix + ":" + name : name, CLSKIVEO_PROFILE_URI));
  return *parent.last_child();
}

// A name that is equal but for case wins over one that differs in its domain. If neither is found,
// the host is created or the call fails with CLSKIVEO_NOT_FOUND, depending on create.
HostNetworks::HostNetworks(std::shared_ptr<Profile> profile, std::string host, bool create)
    : profile_(std::move(profile)), host_(std::move(host)) {
  xml::Node* section = only_element(context(), profile_->root(), "Network-Profile");
  if (!section) {
    if (!create)
      KIVEO_FAIL(context(), CLSKIVEO_NOT_FOUND, "%s element was not found in profile", "Network-Profile");
    section = &append_element(profile_->root(), "Network-Profile");
    profile_->changed();
  }
  bool has_generic = false;
  std::vector<xml::Node*> similar;
  for (xml::Node* const one : elements(*section, "HostNetwork")) {
    const xml::Node* const name = one->find_attribute("HostName");
    if (!name || name->value().empty()) {
      KIVEO_TRACE(context(), 0, "profile %p Network-Profile section has HostNetwork w/o HostName attr",
                  static_cast<void*>(profile_.get()));
      continue;
    }
    const bool is_generic = name->value() == kEveryHost;
    has_generic |= is_generic;
    if (iequals(name->value(), shown_host())) {
      element_ = one;
    } else if (!is_generic && !host_.empty() && differ_in_domain(name->value(), host_)) {
      similar.push_back(one);
    }
    // Even after a match the search goes on until "*" was seen too. Nothing more can be learned
    // once both are known.
    if (element_ && has_generic) break;
  }
  // With two candidates the choice would be a guess: node1 against both node1.a.org and
  // node1.b.org counts as not found.
  if (!element_ && similar.size() == 1) element_ = similar.front();
  if (!element_) {
    if (!create) {
      trace_missing_host(*profile_, host_, has_generic);
      throw Failure(CLSKIVEO_NOT_FOUND);
    }
    // Checked before the element is appended, so a bad name leaves no half-made host behind.
    if (!host_.empty()) check_text(context(), host_);
    element_ = &append_element(*section, "HostNetwork");
    // The id takes at most 256 characters of the host, while HostName below gets all of it.
    element_->set_attribute("id", {}, host_.empty() ? "hnet" : "hnet-" + host_.substr(0, 256));
    element_->set_attribute("HostName", {}, host_.empty() ? kEveryHost : host_);
    profile_->changed();
  }
  section_ = section;
  networks_ = elements(*element_, "Network");
  // Kept to notice later that the profile has been given another document. Holding it also keeps
  // the nodes in the list alive.
  document_ = profile_->shared_document();
}

bool HostNetworks::are_there() const {
  // After remove() took the last network the element is out of the profile, yet the host still
  // counts as there, so that a network can be added again. remove_all() doesn't set that flag, so
  // after it nothing is found any more.
  return document_ == profile_->shared_document() && (is_emptied_ || is_in_profile(*element_));
}

void HostNetworks::modify() {
  // One fragment serves all changes; later calls only set the flag that tidy() looks at.
  if (!taken_out_) taken_out_ = document_->keep(document_->fragment());
  modified_ = true;
}

void HostNetworks::take_out(xml::Node& node) {
  // Does nothing for a node that is already out, so callers needn't check. modify() must have run
  // before, or there is no fragment to insert into. The node itself lives on, and pointers to it
  // stay valid.
  if (is_in_profile(node)) taken_out_->insert(node.detach());
}

// Walks the document and not the list, so networks that were added through another open
// HostNetworks count too.
bool HostNetworks::has_networks() const {
  const xml::Node* node = element_;
  while (node && !node->is_element(CLSKIVEO_PROFILE_URI, "Network")) node = node->next_below(element_);
  return node;
}

// Null for an index beyond the list, for a removed network and for a host that is gone, so callers
// need no other check.
xml::Node* HostNetworks::network(uint32_t index) const {
  const bool is_there = are_there() && index < count() && is_in_profile(*networks_[index]);
  return is_there ? networks_[index] : nullptr;
}

const std::string* HostNetworks::value(uint32_t index, const char* name) const {
  const xml::Node* const element = network(index);
  const xml::Node* const attribute = element ? element->find_attribute(name) : nullptr;
  KIVEO_TRACE(context(), 4, "host %s net %u GET attr %s=%s", shown_host(), index, name,
              attribute ? attribute->value().c_str() : "");
  return attribute ? &attribute->value() : nullptr;
}

const char* HostNetworks::kept_value(uint32_t index, const char* name) {
  const std::string* const found = value(index, name);
  // A deque leaves its elements in place when it grows at the end, so texts handed out before stay
  // where they are. A vector would move them.
  return found ? texts_.emplace_back(*found).c_str() : nullptr;
}

std::string HostNetworks::free_identifier() const {
  const auto is_taken = [&](const std::string& identifier) {
    return std::ranges::any_of(networks_, [&](const xml::Node* network) {
      const xml::Node* const attribute = network->find_attribute("id");
      return attribute && iequals(attribute->value(), identifier);
    });
  };
  // Starts at the count, as the likeliest free number. With net0 and net2 in the list it tries
  // net2, finds it taken and gives net3. Removed networks are still in the list, so their
  // identifiers aren't given out again.
  uint32_t number = count();
  std::string identifier;
  do identifier = "net" + std::to_string(number++);
  while (is_taken(identifier));
  KIVEO_TRACE(context(), 4, "taking net unique id=\"%s\"", identifier.c_str());
  return identifier;
}

/// Makes a network at the end, or in the place of one that was removed.
xml::Node& HostNetworks::make_network(uint32_t index) {
  if (!are_there()) throw Failure(CLSKIVEO_NOT_FOUND);
  // A new network may only follow the last one: with 3 in the list, index 3 is accepted and 4 is
  // not.
  if (index > count()) {
    KIVEO_FAIL(context(), CLSKIVEO_NOT_FOUND,
               "host %s -- invalid non-contigious new net index %u cur net cnt=%u", shown_host(), index,
               count());
  }
  // Removed networks count towards the limit, but filling the place of one is still possible, as
  // the list doesn't grow.
  if (index == count() && count() >= kMost) {
    KIVEO_FAIL(context(), CLSKIVEO_UNSUPPORTED,
               "Can't add Network: Profile already has too many networks (%u >= %u max) for host %s", count(),
               kMost, shown_host());
  }
  modify();
  const std::string identifier = free_identifier();
  networks_.reserve(index + 1);  // one that the list doesn't have would stay when memory ends
  xml::Node& made = append_element(*element_, "Network");
  if (index == count()) networks_.push_back(&made);
  networks_[index] = &made;
  // The element was appended at the end, so it is moved before the next network that is still in
  // the profile. With index 1 of three removed, the new one lands before network 2, and the
  // document keeps the order of the indexes.
  const auto next = std::find_if(networks_.begin() + index + 1, networks_.end(),
                                 [](const xml::Node* network) { return is_in_profile(*network); });
  if (next != networks_.end()) element_->insert(made.detach(), *next);
  // The host's element left with its last network; now that it has one again, it returns to the
  // section.
  if (std::exchange(is_emptied_, false)) section_->insert(element_->detach());
  made.set_attribute("id", {}, identifier);
  return made;
}

// A null value deletes the attribute. Without create only an attribute that exists can be changed;
// with it, a missing attribute or even the network is made.
void HostNetworks::set_value(uint32_t index, bool create, const char* name, const char* value) {
  constexpr std::string_view kKnown[] = {kAddress, kUse, kAdapter, "NameTempl", "AutoIP", "id"};
  if (std::ranges::find(kKnown, std::string_view(name)) == std::end(kKnown)) {
    KIVEO_FAIL(context(), CLSKIVEO_UNSUPPORTED, "host %s net %u unknown attr \"%s\" -- unsupported",
               shown_host(), index, name);
  }
  if (value) check_text(context(), value);
  xml::Node* element = network(index);
  if (!element) {
    // Deleting from a network that isn't there is no failure, while deleting a missing attribute
    // of an existing one is.
    if (!value) return;
    if (!create) {
      KIVEO_FAIL(context(), CLSKIVEO_NOT_FOUND, "host %s net %u attr %s -- network elt not found, isdel:%u",
                 shown_host(), index, name, index < count());
    }
    element = &make_network(index);
  }
  xml::Node* const attribute = element->find_attribute(name);
  if (!attribute && (!value || !create)) {
    KIVEO_FAIL(context(), CLSKIVEO_NOT_FOUND, "host %s net %u attr %s not found, isdel:0", shown_host(),
               index, name);
  }
  KIVEO_TRACE(context(), 3, "host %s net %u SET attr %s=\"%s\", old val=\"%s\"", shown_host(), index, name,
              value ? value : "<none>", attribute ? attribute->value().c_str() : "<none>");
  modify();
  if (value) {
    element->set_attribute(name, {}, value);
  } else {
    attribute->detach();
  }
  profile_->changed();
}

void HostNetworks::set(uint32_t index, bool create, const clskiveox_netintf& network) {
  const auto uses = names_of_uses(network.use);
  if (!uses) {
    KIVEO_FAIL(context(), CLSKIVEO_UNSUPPORTED, "failed to convert net intf use flags (%u) to string (%s)",
               unsigned(network.use), clskiveo_getErrStr(CLSKIVEO_UNSUPPORTED));
  }
  const std::string adapter(text_in(network.adapter)), address(text_in(network.address));
  // Nothing is changed unless all can be.
  check_text(context(), address);
  // From here on the network exists or may be made. The calls below can therefore pass true, which
  // also adds attributes that an existing network lacks.
  if (!create && !this->network(index)) {
    KIVEO_FAIL(context(), CLSKIVEO_NOT_FOUND,
               "failed to create a new network (requested index: %d, total nets: %d)", int(index),
               int(count()));
  }
  set_value(index, true, kAdapter, adapter.c_str());
  set_value(index, true, kAddress, address.c_str());
  if (!uses->empty()) {
    set_value(index, true, kUse, uses->c_str());
  } else if (value(index, kUse)) {
    set_value(index, true, kUse, nullptr);
  }
}

/// At once: the profile may be signed before they are closed. Without any network an element would stand for
/// a host that has none.
void HostNetworks::remove(uint32_t index) {
  xml::Node* const removed = network(index);
  if (!removed) {
    KIVEO_FAIL(context(), CLSKIVEO_NOT_FOUND,
               "failed to delete a network (requested index: %d, total nets: %d)", int(index), int(count()));
  }
  modify();
  // The entry stays in the list. After removing index 1 of three, count() is still 3, index 2
  // means the same network as before, and index 1 gives null.
  take_out(*removed);
  is_emptied_ = !has_networks();
  if (is_emptied_) take_out(*element_);
  profile_->changed();
}

std::optional<clskiveox_netintf> HostNetworks::read(uint32_t index, uint64_t uses) const {
  const std::string* const adapter = value(index, kAdapter);
  const std::string* const address = value(index, kAddress);
  const std::string* const use = value(index, kUse);
  if (!adapter) {
    KIVEO_TRACE(context(), 0, "clskiveox_prfGetNetAttrVal(%d,%s) N/A %s", int(index), kAdapter, "MANDATORY");
    return std::nullopt;
  }
  clskiveox_netintf network{};
  network.use = use ? read_uses(*use).bits : 0;
  // With uses given, one common bit is enough: 5 fits 4 but not 2. With 0 any use will do, though
  // a network must have at least one that is known.
  const bool matches = uses ? network.use & uses : network.use != 0;
  KIVEO_TRACE(context(), 4, "%s net {%s,%s} -%s", shown_host(), adapter->c_str(),
              address ? address->c_str() : "", matches ? "matched" : "rejected");
  const auto parsed = address ? net::parse_address(*address) : std::nullopt;
  // The order protects the later terms: parsed is set only when there is an address, so the
  // address may be read at the end. An empty adapter is refused here, a missing one above.
  const bool is_valid = matches && parsed && (parsed->type == CLSINET_IPV4 || parsed->type == CLSINET_IPV6) &&
                        !adapter->empty() && put(network.adapter, sizeof network.adapter, *adapter) &&
                        put(network.address, sizeof network.address, *address);
  if (!is_valid) return std::nullopt;
  network.is_generic = host_.empty();
  network.family = parsed->type;
  return network;
}

void HostNetworks::tidy() {
  // A profile that was only read is left alone, even if it has such networks. modified_ also means
  // that take_out has its fragment.
  if (!modified_ || !are_there()) return;
  for (xml::Node* const network : networks_) {
    if (says_nothing(*network)) take_out(*network);
  }
  if (!has_networks()) take_out(*element_);
  profile_->changed();
}

void HostNetworks::remove_all() {
  if (!are_there()) throw Failure(CLSKIVEO_NOT_FOUND);
  modify();
  take_out(*element_);
  profile_->changed();
}

}  // namespace qvx::profile
