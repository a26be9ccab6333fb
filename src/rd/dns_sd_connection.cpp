// The provider's connection to the responder.

#include <poll.h>

#include <algorithm>

#include "platform/text.h"
#include "rd/dns_sd_provider.h"

namespace qvx::rd {
namespace {

constexpr const char* kUniverses[] = {"mdns", "zeroconf", "dns-sd"};
constexpr const char* kProtocols[] = {"tcp", "udp"};
constexpr uint32_t kCannotReach = 2001;
constexpr uint32_t kIdleWait = 500, kWithdrawalTime = 1500;  // milliseconds

constexpr std::pair<const char*, const char*> kProperties[] = {
    {"srd.apple.providerName", "Quarvex Apple DNS-SD Provider"},
    {"srd.apple.providerUniverse", "mdns"},
    {"srd.apple.procPersistent", "false"},
    {"srd.apple.hostPersistent", "false"},
    {"srd.apple.mustCallWork", "true"},
    {"srd.apple.trulyAsync", "true"},
    {"srd.apple.maxDNSServiceConnects", "100"}};

}  // namespace

DnsSd& dns_sd() {
  static DnsSd calls;
  return calls;
}

std::shared_ptr<Provider> make_dns_sd_provider(Context& context) {
  return std::make_shared<DnsSdProvider>(context);
}

DnsSdProvider::~DnsSdProvider() { terminate(); }

const char* DnsSdProvider::name() const { return "Quarvex Apple DNS-SD Provider"; }
std::span<const char* const> DnsSdProvider::universes() const { return kUniverses; }
std::span<const char* const> DnsSdProvider::protocols() const { return kProtocols; }

const char* DnsSdProvider::property(std::string_view name) const {
  for (const auto& [property, value] : kProperties) {
    if (iequals(property, name)) return value;
  }
  return nullptr;
}

uint32_t DnsSdProvider::initialise() {
  srd_apple_conevent(Event::start);
  return link_ == Link::up || !(context_.flags & RD_NEEDS_RESPONDER) ? RDRET_OK : RDRET_PROVIDER_ERR;
}

void DnsSdProvider::terminate() {
  for (const OperationPtr& operation : operations_) close(*operation);
  operations_.clear();
  if (!connection_) return;
  dns_sd().deallocate(std::exchange(connection_, nullptr));
  --references_;
}

uint32_t DnsSdProvider::find_domains(uint32_t, List&) {
  context_.trace("srd_apple_cxFindDomains", 0, "EnumerateDomains failed with error %u.\n", RDRET_ERR);
  return RDRET_ERR;
}

bool DnsSdProvider::retries() const {
  return (context_.flags & (RD_KEEP_TRYING | RD_NO_RECONNECTION)) == RD_KEEP_TRYING;
}

void DnsSdProvider::srd_apple_conevent(Event event) {
  if (event == Event::lost) srd_appleAllClean();
  if (event == Event::needed || event == Event::tick || event == Event::connected) {
    last_error_ = kDNSServiceErr_NoError;
  }
  if (event == Event::connected) ever_connected_ = true;

  switch (link_) {
    case Link::idle:
      link_ = Link::down;
      return srd_apple_contry();
    case Link::down:
      if (event == Event::replayed) return;  // the connection was lost again meanwhile
      if (event == Event::needed && retries()) return connect_patiently();
      if (event != Event::connected) return srd_apple_contry();
      link_ = std::exchange(after_connecting_, Link::up);
      if (link_ != Link::replaying) return;
      if (!(context_.flags & RD_NO_RECONNECTION)) return srd_apple_replay();
      context_.trace("srd_apple_replay", 0, "replay disabled - will not try\n");
      return srd_apple_conevent(Event::replayed);
    case Link::up:
      if (event != Event::lost) return;
      link_ = Link::down;
      after_connecting_ = Link::replaying;
      return srd_apple_contry();
    case Link::replaying:
      if (event == Event::replayed) link_ = Link::up;
      if (event != Event::lost) return;
      link_ = Link::down;
      after_connecting_ = Link::replaying;
  }
}

/// One attempt to connect.
void DnsSdProvider::srd_apple_contry() {
  constexpr char kFunction[] = "srd_apple_contry";
  context_.clear_errors();
  const DNSServiceErrorType error = dns_sd().create_connection(&connection_);
  if (error == kDNSServiceErr_NoError) {
    ++references_;
    return srd_apple_conevent(Event::connected);
  }
  context_.trace(kFunction, 4, "DNSServiceCreateConnection returned %d\n", int(error));
  context_.record_for(this, "RDE", kFunction, kCannotReach);
  record_dns_sd(nullptr, error);
  last_error_ = error;
}

void DnsSdProvider::connect_patiently() {
  uint32_t wait = srd_apple_cxGetNextTime(0, false, false);
  for (srd_apple_contry(); link_ != Link::up; srd_apple_contry()) {
    context_.wait(wait);
    wait = srd_apple_cxGetNextTime(wait, false, false);
    if (link_ == Link::up) return;
  }
}

/// Closes all references. Each operation keeps its request, to be made again.
void DnsSdProvider::srd_appleAllClean() {
  ++losses_;
  context_.trace(__func__, 3, "cleaning all poi connections\n");
  if (connection_) {
    dns_sd().deallocate(std::exchange(connection_, nullptr));
    --references_;
  }
  bool published = false;
  for (const OperationPtr& operation : operations_) {
    published |= operation->operation == RDOP_REGISTER || operation->operation == RDOP_UNREGISTER;
    if (!operation->reference) continue;
    dns_sd().deallocate(std::exchange(operation->reference, nullptr));
    --references_;
  }
  if (published) wait_for_withdrawal();
}

void DnsSdProvider::wait_for_withdrawal() {
  context_.trace("srd_apple_waitRegFlush", 5, "sleeping %u millis to allow server flush registration\n",
                 kWithdrawalTime);
  context_.wait(kWithdrawalTime);
}

/// After a lost connection: makes all requests again.
void DnsSdProvider::srd_apple_replay() {
  context_.trace(__func__, 0, "replay started\n");
  const uint32_t losses = losses_;
  const auto operations = operations_;
  bool complete = true;
  for (const OperationPtr& operation : operations) {
    if (losses != losses_) break;
    if (operation->request == Request::none || operation->reference) continue;
    context_.trace("srd_apple_replay_poi", 0, "Replaying poi %p op %u active %d (replayed %u times)\n",
                   static_cast<void*>(operation.get()), operation->operation, operation->active,
                   operation->replays);
    ++operation->replays;
    const DNSServiceErrorType error = issue(*operation);
    operation->status = error ? RDRET_ERR : RDRET_OK;
    if (error == kDNSServiceErr_NoError) continue;
    complete = false;
    srd_apple_concheck(error, "srd_apple_replay_poi");
    record_dns_sd(this, error);
  }
  srd_apple_conevent(Event::replayed);
  uint32_t wait = 5;
  while (complete && losses == losses_ && work(wait) == RDRET_OK && wait == 0) {
  }
  context_.trace(__func__, 0, "replay completed\n");
}

/// Looks what a refused call means. Only a lost responder touches other operations. Says whether to try
/// again.
bool DnsSdProvider::srd_apple_concheck(DNSServiceErrorType error, const char* location) {
  const bool lost = error == kDNSServiceErr_Unknown;
  context_.trace(__func__, 0, "*** Got error %d from mdns in %s\n", int(error), location);
  if (lost) srd_apple_conevent(Event::lost);
  return lost && retries();
}

uint32_t DnsSdProvider::srd_applePDErr(DNSServiceErrorType error, const char* call) {
  context_.trace(__func__, 3, "*** %s returned %d (RD error %d)\n", call, int(error), RDRET_PROVIDER_ERR);
  record_dns_sd(this, error);
  return RDRET_PROVIDER_ERR;
}

void DnsSdProvider::record_dns_sd(Provider* provider, DNSServiceErrorType error) {
  constexpr uint32_t kUnknownError = 3999;
  constexpr char kLocation[] = "srd_apple";
  const uint32_t number = clsdnssdErrorToQuarvex(error);
  if (number == kUnknownError) {
    context_.record_for(provider, "CLSDNSSD", kLocation, number, int64_t{error});
  } else {
    context_.record_for(provider, "CLSDNSSD", kLocation, number);
  }
}

uint32_t srd_apple_cxGetNextTime(uint32_t current, bool more_coming, bool processed) {
  if (more_coming) return 0;
  if (current == 0) return processed ? 0 : 5;
  const uint32_t next = current + 10;
  return std::min(next < 40 ? next : current + 110, kIdleWait);
}

uint32_t DnsSdProvider::work(uint32_t& wait) {
  constexpr char kFunction[] = "srd_apple_cxWork";
  context_.trace(kFunction, 6, "called\n");
  if (in_callback_) {
    context_.trace(kFunction, 5, "from callback, bailing\n");
    wait = kIdleWait;
    return RDRET_INUSE;
  }
  srd_apple_conevent(Event::tick);

  // Handlers change the list and close references, so each is looked at again when its turn comes.
  std::vector<pollfd> sockets;
  std::vector<OperationPtr> operations;
  for (const OperationPtr& operation : operations_) {
    if (!operation->reference) continue;
    const int fd = dns_sd().socket(operation->reference);
    const bool known =
        std::any_of(sockets.begin(), sockets.end(), [fd](const pollfd& socket) { return socket.fd == fd; });
    if (fd < 0 || known) continue;
    sockets.push_back({fd, POLLIN, 0});
    operations.push_back(operation);
  }
  if (sockets.empty() || last_error_ != kDNSServiceErr_NoError) {
    wait = kIdleWait;
    return ever_connected_ && !(context_.flags & RD_NO_RECONNECTION) ? RDRET_OK : RDRET_PROVIDER_NOT_FOUND;
  }
  const int ready = ::poll(sockets.data(), sockets.size(), 0);
  context_.trace(kFunction, 6, "poll of %u sockets returned %d\n", unsigned(sockets.size()), ready);

  bool processed = false, more_coming = false;
  const uint32_t losses = losses_;
  for (size_t i = 0; ready > 0 && i < sockets.size() && losses == losses_; ++i) {
    Operation& operation = *operations[i];
    if (sockets[i].revents == 0 || !operation.reference) continue;
    processed = true;
    process(operation);
    more_coming |= operation.reply_flags & kDNSServiceFlagsMoreComing;
  }
  wait = srd_apple_cxGetNextTime(wait, more_coming, processed);
  context_.trace(kFunction, 6, "setting next call time to %u.\n", wait);
  return RDRET_OK;
}

}  // namespace qvx::rd
