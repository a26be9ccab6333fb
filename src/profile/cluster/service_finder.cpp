#include "profile/cluster/service_finder.h"

#include <algorithm>

#include "platform/clock.h"
#include "platform/text.h"
#include "profile/core/tools.h"
#include "profile/core/trace.h"
#include "rd/context.h"

namespace qvx::profile {
namespace {

constexpr uint32_t kSlice = 100, kShortest = 10, kShortestForDetails = 500, kPause = 50;  // milliseconds
constexpr uint32_t kLongestRestart = 5000;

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

bool is_known(const std::vector<OwnedIdentifier>& identifiers, rdsi* identifier) {
  return std::ranges::any_of(
      identifiers, [&](const OwnedIdentifier& known) { return rdsi_Matches(known.get(), identifier); });
}

/// One search: finds instances of a service and then what each of them says about itself.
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
  /// A search ends as soon as it has its result, which must not end the next operation too.
  ~Finder() { HandleTable<rd_cx, rd::Context>::only().find(discovery_)->stopped = false; }

  std::vector<OwnedIdentifier> run();

 private:
  struct DestroyInstance {
    void operator()(rdoi* instance) const { rdoi_Destroy(instance); }
  };
  using OwnedInstance = std::unique_ptr<rdoi, DestroyInstance>;

  void try_once(rdsi* service);
  void work(uint32_t operation, rdsi* identifier);
  bool goes_on(uint32_t operation, rdoi* instance) const;
  bool has_all(const std::vector<bool>& hosts) const {
    return !hosts.empty() && std::ranges::all_of(hosts, std::identity());
  }

  static uint32_t take_result(void* finder, rdoi*, rdsi* found, const char* text, uint32_t,
                              uint32_t operation);
  void take_instance(rdsi* found);
  void take_details(rdsi* found);
  bool names_host(std::string_view host, std::vector<bool>& seen) const;
  bool is_wanted(rdsi* found, const std::string& host, const std::string& registered, bool& is_here);

  const Context& context_;
  rd_cx* const discovery_;
  Search search_;
  const bool is_profile_service_;
  std::vector<bool> has_instance_, is_resolved_;  ///< for each host that is named
  std::vector<OwnedIdentifier> instances_, resolved_;
  bool has_details_ = false;
  bool hangs_ = false;  ///< the responder, which took longer to fail than one that has just restarted
  uint32_t last_code_ = RDRET_OK;
};

std::vector<OwnedIdentifier> Finder::run() {
  if (search_.limit == 0) search_.limit = rd_cxGetGatherDelay(discovery_) * 1000;
  search_.limit = std::max(search_.limit, kShortest);
  rdsi* parsed = nullptr;
  const uint32_t result = rd_cxStringToSi(discovery_, 0, ("mdns:" + search_.service).c_str(), &parsed);
  const OwnedIdentifier service(parsed);
  if (result != RDRET_OK) throw Failure(status_of_discovery(result));

  uint32_t status = CLSKIVEO_OK;
  for (uint32_t done = 1; done <= search_.tries && !context_.is_stopped(); ++done) {
    try {
      try_once(service.get());
      status = CLSKIVEO_OK;
    } catch (const Failure& failure) {
      status = failure.status;
      if (status == CLSKIVEO_MEMORY || hangs_) break;
    }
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
  instances_.clear();
  KIVEO_TRACE(context_, 3, "RD discover %s service instances...", search_.service.c_str());
  work(RDOP_FIND_SERVERS, service);
  KIVEO_TRACE(context_, 3, "RD discover %s: %d found on ilist, %d on ulist", search_.service.c_str(),
              int(instances_.size()), int(resolved_.size()));
  if (instances_.empty()) return;
  search_.limit = std::max(search_.limit, kShortestForDetails);
  for (const OwnedIdentifier& instance : instances_) work(RDOP_FIND_DETAILS, instance.get());
  KIVEO_TRACE(context_, 3, "RD find details for %d found on ilist, %d resolved on ulist",
              int(instances_.size()), int(resolved_.size()));
}

/// Drives one operation until it has all that is wanted or its time is over.
void Finder::work(uint32_t operation, rdsi* identifier) {
  has_details_ = false;
  rdoi* started = nullptr;
  const uint32_t start_of_call = time_source.tick();
  const uint32_t result = rd_cxFind(discovery_, operation, identifier, take_result, this, &started);
  const OwnedInstance instance(started);
  last_code_ = result;
  if (result != RDRET_OK) {
    hangs_ = time_source.tick() - start_of_call > kLongestRestart;
    trace_discovery_error(context_, discovery_, "rd_cxFind", result);
    KIVEO_FAIL(context_, status_of_discovery(result), "error finding %s service", search_.service.c_str());
  }
  rdoi_SetTTL(instance.get(), search_.limit);
  const uint32_t start = time_source.tick();
  uint32_t& code = last_code_;
  do {
    const uint32_t slice = std::min(search_.limit, kSlice), slice_start = time_source.tick();
    code = rd_cxWork(discovery_, slice);
    if (code == RDRET_INTR || code == RDRET_NO_PROVIDERS || code == RDRET_NO_PROVIDERS_FOR_UNIVERSE) break;
    const uint32_t passed = time_source.tick() - slice_start;
    if (code != RDRET_OK && passed < slice)
      context_.wait(slice - passed);  // without a responder it's at once
  } while (!context_.is_stopped() && goes_on(operation, instance.get()) &&
           time_source.tick() - start < search_.limit);
  KIVEO_TRACE(context_, 3, "RD work for %s returns %s (%u) in %d millis (%d millis gather)",
              operation == RDOP_FIND_SERVERS ? "RDOP_FIND_SERVERS" : "RDOP_FIND_DETAILS",
              rdret_ToString(code), code, int(time_source.tick() - start), int(search_.limit));
}

bool Finder::goes_on(uint32_t operation, rdoi* instance) const {
  uint32_t is_expired = 0;
  rdoi_IsExpired(instance, &is_expired);
  if (is_expired || has_details_) return false;
  const bool ends_when_complete = is_profile_service_ && search_.cluster;
  return !(ends_when_complete && has_all(operation == RDOP_FIND_SERVERS ? has_instance_ : is_resolved_));
}

uint32_t Finder::take_result(void* self, rdoi*, rdsi* found, const char* text, uint32_t, uint32_t operation) {
  Finder& finder = *static_cast<Finder*>(self);
  if (operation == RDOP_FIND_DETAILS) {
    if (found) finder.take_details(found);
    finder.has_details_ = true;
    rd_cxStop(finder.discovery_);
  } else if (found && text && text == std::string_view("found")) {
    finder.take_instance(found);
  }
  return RDRET_OK;
}

bool Finder::names_host(std::string_view host, std::vector<bool>& seen) const {
  const auto found =
      std::ranges::find_if(search_.hosts, [&](const std::string& wanted) { return iequals(wanted, host); });
  if (found == search_.hosts.end()) return false;
  seen[size_t(found - search_.hosts.begin())] = true;
  return true;
}

void Finder::take_instance(rdsi* found) {
  const std::string url = text_of(found);
  KIVEO_TRACE(context_, 3, "discovered si url \"%s\" ", url.c_str());
  if (is_profile_service_ && search_.cluster) {
    // Names may be cut there, so as much is compared as the name has.
    const auto cluster = word(url, "c:");
    if (!cluster || !iequals(std::string_view(*search_.cluster).substr(0, cluster->size()), *cluster)) return;
  }
  if (is_profile_service_ && !search_.hosts.empty()) {
    const auto host = word(url, "h:");
    if (!host || !names_host(*host, has_instance_)) return;
  }
  rdsi* copy = nullptr;
  if (is_known(instances_, found) || rdsi_Clone(found, &copy) != RDRET_OK) return;  // once for each interface
  instances_.emplace_back(copy);
  KIVEO_TRACE(context_, 3, "discovered SI ADDED to a ilist: \"%s\" sicp:%p", url.c_str(),
              static_cast<void*>(copy));
}

/// `is_here`: the service runs on this node.
bool Finder::is_wanted(rdsi* found, const std::string& host, const std::string& registered, bool& is_here) {
  const bool is_local = iequals(host, "localhost");
  if (!is_profile_service_) {
    is_here = is_local || iequals(context_.host, host);
    return search_.hosts.empty() || names_host(host, is_resolved_);
  }
  is_here = iequals(registered, context_.host);
  if (!is_here && is_local) return false;  // somebody else's registration with an address that is nowhere
  if (search_.cluster && !iequals(registered_value(context_, found, "cname"), *search_.cluster)) return false;
  return search_.hosts.empty() || (!registered.empty() && names_host(registered, is_resolved_));
}

void Finder::take_details(rdsi* found) {
  const std::string url = text_of(found);
  if (url.empty() || is_known(resolved_, found)) return;
  const auto host = field_of(found, RDSIT_HOST);
  if (!host) {
    KIVEO_TRACE(context_, 0, "failed to get host for si=%p", static_cast<void*>(found));
    return;
  }
  const std::string registered = is_profile_service_ ? registered_value(context_, found, "host") : "";
  bool is_here = false;
  if (!is_wanted(found, *host, registered, is_here)) {
    KIVEO_TRACE(context_, 3, "not the host we're looking for - skipping url=\"%s\"", url.c_str());
  } else if (is_here && search_.leaves_out_this_node && search_.hosts.empty()) {
    KIVEO_TRACE(context_, 3, "excluding \"%s\" with current host %s from results per flag", url.c_str(),
                context_.host.c_str());
  } else {
    rdsi* copy = nullptr;
    if (rdsi_Clone(found, &copy) == RDRET_OK) resolved_.emplace_back(copy);
    KIVEO_TRACE(context_, 4, "resolved SI ADDED to a ulist: \"%s\"", url.c_str());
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

std::vector<OwnedIdentifier> find_services(const Context& context, Search search) {
  if (!context.discovery) KIVEO_FAIL(context, CLSKIVEO_RD_ERR, "there is no resource discovery");
  return Finder(context, std::move(search)).run();
}

}  // namespace qvx::profile
