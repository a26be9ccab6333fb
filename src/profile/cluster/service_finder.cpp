#include "profile/cluster/service_finder.h"

#include <algorithm>
#include <deque>
#include <functional>
#include <set>
#include <span>

#include "platform/clock.h"
#include "platform/text.h"
#include "profile/core/tools.h"
#include "profile/core/trace.h"

namespace qvx::profile {
namespace {

// Milliseconds. The responders of a network take up to a fifth of a second to answer.
constexpr uint32_t kShortest = 10, kPause = 50, kGathering = 300;
constexpr uint32_t kSlice = 20, kSliceForDetails = 5;  ///< known ones come at once
constexpr uint32_t kShortestForDetails = 500, kLongestForDetails = 1500;
constexpr uint32_t kLongestRestart = 5000;
constexpr uint32_t kLongest = 60'000;  ///< then no further try begins

// How many services are asked for details at once: one, since the responder serves few requests and hundreds
// of programs may search. There are more while many are silent: anybody can publish thousands that nobody
// offers.
constexpr size_t kMostAtOnce = 64;

constexpr size_t kLongestName = 63;  ///< of an instance; daemons cut theirs to that

/// Takes a text over.
std::string taken(rd_cx* discovery, char* text) {
  if (!text) return {};
  std::string copy = text;
  rd_cxStrFree(discovery, text);
  return copy;
}

/// The value of a word such as "c:" in a URL; it ends with the next blank.
std::optional<std::string_view> word(std::string_view url, std::string_view beginning) {
  const size_t place = url.find(beginning);
  if (place == url.npos) return std::nullopt;
  const std::string_view rest = url.substr(place + beginning.size());
  return rest.substr(0, rest.find(' '));
}

/// Whether an announced name can be this one. It may be cut, so as much is compared as it has.
bool can_be(std::string_view name, std::string_view announced) {
  return iequals(name.substr(0, announced.size()), announced);
}

/// Whether discovery can do no more, or somebody has stopped it.
bool is_final(uint32_t code) {
  return code == RDRET_INTR || code == RDRET_NO_PROVIDERS || code == RDRET_NO_PROVIDERS_FOR_UNIVERSE;
}

/// One search: finds instances of a service and then what each of them says about itself. Whatever touches
/// discovery holds its mutex, but nobody holds it while time passes. So whoever works with the context may
/// bring the results of others, too.
class Finder {
 public:
  Finder(const Context& context, Search search)
      : context_(context),
        discovery_(context.discovery.get()),
        search_(std::move(search)),
        is_profile_service_(iequals(search_.service, "kiveo")),
        has_instance_(search_.hosts.size()),
        is_resolved_(search_.hosts.size()) {}
  Finder(const Finder&) = delete;

  std::vector<Service> run();

 private:
  struct Instance {
    OwnedIdentifier identifier;
    bool has_details = false;
  };

  /// An operation of discovery, as long as it runs.
  struct Operation {
    Operation(Finder& finder, uint32_t kind, Instance* instance)
        : finder(finder), kind(kind), instance(instance) {}
    Operation(const Operation&) = delete;
    ~Operation() {
      const std::lock_guard lock(finder.context_.discovery_mutex);
      if (running) rdoi_Destroy(running);
    }

    Finder& finder;
    const uint32_t kind;
    Instance* const instance;  ///< of which details are wanted
    rdoi* running = nullptr;
  };

  void try_once(rdsi* service);
  size_t find_details(std::span<Instance* const> instances);
  void start(Operation& operation, rdsi* identifier);
  void work(uint32_t kind, uint32_t limit, const std::function<bool(uint32_t passed)>& is_done);
  bool has_all(const std::vector<bool>& hosts) const {
    return !hosts.empty() && std::ranges::all_of(hosts, std::identity());
  }

  static uint32_t take_result(void* self, rdoi*, rdsi* found, const char* text, uint32_t, uint32_t);
  void take_instance(rdsi* found);
  bool note_instance(std::string_view announced, bool is_cut);
  void take_details(rdsi* found);
  bool note_resolved(std::string_view host);
  bool is_wanted(const Service& service, const std::string& cluster, bool& is_here);
  OwnedIdentifier owned(rdsi* identifier) const {
    return OwnedIdentifier(identifier, {&context_.discovery_mutex});
  }

  const Context& context_;
  rd_cx* const discovery_;
  Search search_;
  const bool is_profile_service_;
  size_t at_once_ = 1;
  bool hangs_ = false;  ///< the responder, which took longer to fail than one that has just restarted
  uint32_t last_code_ = RDRET_OK;

  // These are guarded by the discovery mutex, since other threads may bring results.
  std::vector<bool> has_instance_, is_resolved_;  ///< for each host that is named
  std::deque<Instance> instances_;
  std::vector<Service> resolved_;
  std::set<std::string> instance_texts_, resolved_texts_;  ///< each is found once for each interface
};

std::vector<Service> Finder::run() {
  if (search_.limit == 0) search_.limit = rd_cxGetGatherDelay(discovery_) * 1000;
  search_.limit = std::max(search_.limit, kShortest);
  rdsi* parsed = nullptr;
  uint32_t result;
  {
    const std::lock_guard lock(context_.discovery_mutex);
    result = rd_cxStringToSi(discovery_, 0, ("mdns:" + search_.service).c_str(), &parsed);
  }
  const OwnedIdentifier service = owned(parsed);
  if (result != RDRET_OK) throw Failure(status_of_discovery(result));

  uint32_t status = CLSKIVEO_OK;
  const uint32_t start = time_source.tick();
  for (uint32_t done = 1; done <= search_.tries && !context_.is_stopped(); ++done) {
    try {
      try_once(service.get());
      status = CLSKIVEO_OK;
    } catch (const Failure& failure) {
      status = failure.status;
      if (status == CLSKIVEO_MEMORY || hangs_) break;
    }
    if (time_source.tick() - start > kLongest) break;
    if (search_.tries - done < 2) continue;
    if (has_all(has_instance_) && has_all(is_resolved_)) {
      KIVEO_TRACE(context_, 3,
                  "FIND COMPLETE: Found and resolved all '%s' services for requested %u host(s) - abandoning "
                  "further discovery after %u of %u tries.",
                  search_.service.c_str(), unsigned(search_.hosts.size()), done, search_.tries);
      break;
    }
    if (!search_.hosts.empty()) {
      KIVEO_TRACE(context_, 0,
                  "FIND INCOMPLETE: Not all requested '%s' services on %u host(s) were found/resolved - "
                  "discovery retries (%u of %u) will continue after short sleep.",
                  search_.service.c_str(), unsigned(search_.hosts.size()), done - 1, search_.tries);
    }
    context_.wait(kPause);
  }
  if (last_code_ == RDRET_NO_PROVIDERS_FOR_UNIVERSE || last_code_ == RDRET_UNIVERSE_INIT_FAILED) {
    KIVEO_TRACE(context_, 0, "%s for \"%s\". Make sure mDNS responder is up and running.",
                rdret_ToString(last_code_), search_.service.c_str());
  }
  if (status != CLSKIVEO_OK) {
    KIVEO_TRACE(context_, 0, "error trying to find '%s'", search_.service.c_str());
    throw Failure(status);
  }
  return std::move(resolved_);
}

void Finder::try_once(rdsi* service) {
  KIVEO_TRACE(context_, 3, "RD discover %s service instances...", search_.service.c_str());
  const bool ends_when_complete = is_profile_service_ && search_.cluster;
  {
    Operation search(*this, RDOP_FIND_SERVERS, nullptr);
    start(search, service);
    work(search.kind, search_.limit, [&](uint32_t passed) {
      // A host may have several: a stranger who answers first must not be the only one.
      return ends_when_complete && passed >= kGathering && has_all(has_instance_);
    });
  }
  std::vector<Instance*> silent;
  for (Instance& instance : instances_) {
    if (!instance.has_details) silent.push_back(&instance);
  }
  KIVEO_TRACE(context_, 3, "RD discover %s: %d found on ilist, %d on ulist", search_.service.c_str(),
              int(instances_.size()), int(resolved_.size()));
  for (std::span<Instance* const> rest = silent; !rest.empty() && !context_.is_stopped();)
    rest = rest.subspan(find_details(rest));
  KIVEO_TRACE(context_, 3, "RD find details for %d found on ilist, %d resolved on ulist",
              int(instances_.size()), int(resolved_.size()));
}

/// Asks as many of them as may be asked at once, and says how many that were.
size_t Finder::find_details(std::span<Instance* const> instances) {
  std::deque<Operation> operations;
  for (Instance* const instance : instances.first(std::min(at_once_, instances.size()))) {
    try {
      start(operations.emplace_back(*this, RDOP_FIND_DETAILS, instance), instance->identifier.get());
    } catch (const Failure& failure) {
      operations.pop_back();
      if (operations.empty() || failure.status == CLSKIVEO_MEMORY) throw;
      break;  // the responder serves no more at once
    }
  }
  const auto is_done = [&](uint32_t) {
    return std::ranges::all_of(operations,
                               [](const Operation& asked) { return asked.instance->has_details; });
  };
  work(RDOP_FIND_DETAILS, std::clamp(search_.limit, kShortestForDetails, kLongestForDetails), is_done);
  const std::lock_guard lock(context_.discovery_mutex);
  if (!is_done(0)) at_once_ = std::min(4 * at_once_, kMostAtOnce);
  return operations.size();
}

void Finder::start(Operation& operation, rdsi* identifier) {
  const std::lock_guard lock(context_.discovery_mutex);
  const uint32_t start_of_call = time_source.tick();
  last_code_ = rd_cxFind(discovery_, operation.kind, identifier, take_result, &operation, &operation.running);
  if (last_code_ == RDRET_OK) return;
  hangs_ = time_source.tick() - start_of_call > kLongestRestart;
  trace_discovery_error(context_, discovery_, "rd_cxFind", last_code_);
  const uint32_t status = status_of_discovery(last_code_);
  if (operation.instance) {
    KIVEO_FAIL(context_, status, "error finding details on %p", static_cast<void*>(identifier));
  }
  KIVEO_FAIL(context_, status, "error finding %s service", search_.service.c_str());
}

/// Drives discovery until all that is wanted is there or the time is over.
void Finder::work(uint32_t kind, uint32_t limit, const std::function<bool(uint32_t passed)>& is_done) {
  const uint32_t start = time_source.tick();
  const uint32_t slice = std::min(limit, kind == RDOP_FIND_DETAILS ? kSliceForDetails : kSlice);
  uint32_t passed = 0;
  while (passed < limit && !context_.is_stopped()) {
    const uint32_t slice_start = time_source.tick();
    {
      const std::lock_guard lock(context_.discovery_mutex);
      last_code_ = rd_cxWork(discovery_, slice);
      if (is_final(last_code_) || is_done(time_source.tick() - start)) break;
    }
    // Others who wait for the mutex get it meanwhile. Without a responder the work ends at once.
    const uint32_t worked = time_source.tick() - slice_start;
    context_.wait(last_code_ != RDRET_OK && worked < slice ? slice - worked : 1);
    passed = time_source.tick() - start;
  }
  KIVEO_TRACE(context_, 3, "RD work for %s returns %s (%u) in %d millis (%d millis gather)",
              kind == RDOP_FIND_SERVERS ? "RDOP_FIND_SERVERS" : "RDOP_FIND_DETAILS",
              rdret_ToString(last_code_), last_code_, int(time_source.tick() - start), int(limit));
}

uint32_t Finder::take_result(void* self, rdoi*, rdsi* found, const char* text, uint32_t, uint32_t) {
  const Operation& operation = *static_cast<Operation*>(self);
  if (operation.kind == RDOP_FIND_SERVERS) {
    if (found && text && text == std::string_view("found")) operation.finder.take_instance(found);
  } else if (!std::exchange(operation.instance->has_details, true) && found) {
    operation.finder.take_details(found);
  }
  return RDRET_OK;
}

/// Notes which of the hosts that are wanted an instance is for. False: for none of them.
bool Finder::note_instance(std::string_view announced, bool is_cut) {
  bool is_wanted = false;
  for (size_t i = 0; i < search_.hosts.size(); ++i) {
    const std::string& host = search_.hosts[i];
    if (!can_be(host, announced)) continue;
    is_wanted = true;
    if (is_cut || host.size() == announced.size()) has_instance_[i] = true;  // "node1" isn't yet "node10"
  }
  return is_wanted;
}

void Finder::take_instance(rdsi* found) {
  const std::string url = text_of(found);
  KIVEO_TRACE(context_, 3, "discovered si url \"%s\" ", url.c_str());
  if (is_profile_service_ && search_.cluster) {
    const auto cluster = word(url, "c:");
    if (!cluster || !can_be(*search_.cluster, *cluster)) return;
  }
  if (is_profile_service_ && !search_.hosts.empty()) {
    const auto host = word(url, "h:");
    const bool is_cut = field_of(found, RDSIT_UNIVPART).value_or("").size() >= kLongestName;
    if (!host || !note_instance(*host, is_cut)) return;
  }
  rdsi* copy = nullptr;
  if (instance_texts_.contains(url) || rdsi_Clone(found, &copy) != RDRET_OK) return;
  instances_.push_back({owned(copy)});
  instance_texts_.insert(url);
  KIVEO_TRACE(context_, 3, "discovered SI ADDED to a ilist: \"%s\" sicp:%p", url.c_str(),
              static_cast<void*>(copy));
}

/// The same for the name in the details, which is whole.
bool Finder::note_resolved(std::string_view host) {
  const auto found =
      std::ranges::find_if(search_.hosts, [&](const std::string& wanted) { return iequals(wanted, host); });
  if (found == search_.hosts.end()) return false;
  is_resolved_[size_t(found - search_.hosts.begin())] = true;
  return true;
}

/// `is_here`: the service runs on this node.
bool Finder::is_wanted(const Service& service, const std::string& cluster, bool& is_here) {
  const bool is_local = iequals(service.host, "localhost");
  if (!is_profile_service_) {
    is_here = is_local || iequals(context_.host, service.host);
    return search_.hosts.empty() || note_resolved(service.host);
  }
  is_here = iequals(service.node, context_.host);
  if (!is_here && is_local) return false;  // somebody else's registration with an address that is nowhere
  if (search_.cluster && !iequals(cluster, *search_.cluster)) return false;
  return search_.hosts.empty() || (!service.node.empty() && note_resolved(service.node));
}

void Finder::take_details(rdsi* found) {
  const auto host = field_of(found, RDSIT_HOST);
  Service service{owned(nullptr), text_of(found), url_of(found), host.value_or(""), {}};
  if (service.text.empty() || resolved_texts_.contains(service.text)) return;
  if (!host) {
    KIVEO_TRACE(context_, 0, "failed to get host for si=%p", static_cast<void*>(found));
    return;
  }
  if (is_profile_service_) service.node = registered_value(context_, found, "host");
  const std::string cluster = search_.cluster ? registered_value(context_, found, "cname") : "";
  bool is_here = false;
  if (!is_wanted(service, cluster, is_here)) {
    KIVEO_TRACE(context_, 3, "not the host we're looking for - skipping url=\"%s\"", service.text.c_str());
  } else if (is_here && search_.leaves_out_this_node && search_.hosts.empty()) {
    KIVEO_TRACE(context_, 3, "excluding \"%s\" with current host %s from results per flag",
                service.text.c_str(), context_.host.c_str());
  } else {
    rdsi* copy = nullptr;
    if (rdsi_Clone(found, &copy) != RDRET_OK) return;
    service.identifier = owned(copy);
    resolved_texts_.insert(service.text);
    KIVEO_TRACE(context_, 4, "resolved SI ADDED to a ulist: \"%s\"", service.text.c_str());
    resolved_.push_back(std::move(service));
  }
}

}  // namespace

uint32_t status_of_discovery(uint32_t result) {
  return result == RDRET_OK ? CLSKIVEO_OK : result == RDRET_NO_MEMORY ? CLSKIVEO_MEMORY : CLSKIVEO_RD_ERR;
}

std::optional<std::string> field_of(rdsi* identifier, uint32_t field) {
  char* text = nullptr;
  if (rdsi_Get(identifier, field, 1, &text) != RDRET_OK || !text) return std::nullopt;
  return taken(rdsi_GetCtx(identifier), text);
}

std::string text_of(rdsi* identifier) {
  char* text = nullptr;
  return rdsi_ToString(identifier, 0, &text) == RDRET_OK ? taken(rdsi_GetCtx(identifier), text) : "";
}

std::string url_of(rdsi* identifier) {
  const auto host = field_of(identifier, RDSIT_HOST), port = field_of(identifier, RDSIT_PORT);
  return host && port ? "tcp://" + *host + ":" + *port : "";
}

std::string registered_value(const Context& context, rdsi* identifier, const char* name) {
  char* text = nullptr;
  uint32_t user;
  const uint32_t result = rdsi_GetAttrString(identifier, name, &text, &user);
  if (result != RDRET_OK) {
    KIVEO_TRACE(context, 0, "RD %s (%u) rdsi_GetAttrString '%s' attr for si=%p", rdret_ToString(result),
                result, name, static_cast<void*>(identifier));
  }
  return taken(rdsi_GetCtx(identifier), text);
}

std::vector<Service> find_services(const Context& context, Search search) {
  if (!context.discovery) KIVEO_FAIL(context, CLSKIVEO_RD_ERR, "there is no resource discovery");
  return Finder(context, std::move(search)).run();
}

}  // namespace qvx::profile
