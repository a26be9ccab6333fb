// The provider's connection to the responder.

#include <poll.h>

#include <algorithm>
#include <cerrno>

#include "platform/text.h"
#include "rd/dns_sd_provider.h"

namespace qvx::rd {
namespace {

constexpr const char* kUniverses[] = {"mdns", "zeroconf", "dns-sd"};
constexpr const char* kProtocols[] = {"tcp", "udp"};
constexpr uint32_t kCannotReach = 2001;
constexpr uint32_t kIdleWait = 500, kWithdrawalTime = 1500;  // milliseconds

constexpr rdproperty kProperties[] = {
    {"srd.apple.providerName", nullptr, "Quarvex Apple DNS-SD Provider"},
    {"srd.apple.providerUniverse", nullptr, "mdns"},
    {"srd.apple.procPersistent", "registrations persist after process exits", "false"},
    {"srd.apple.hostPersistent", "registrations persist after reboot", "false"},
    {"srd.apple.mustCallWork", "caller must call work function regularly", "true"},
    {"srd.apple.trulyAsync", "operations really proceed asynchronously during work functions", "true"},
    {"srd.apple.maxDNSServiceConnects", "maximum number of open client connections to DNS-SD service",
     "100"}};

// From kDNSServiceErr_Unknown downwards.
constexpr const char* kErrorNames[] = {
    "Unknown",           "NoSuchName",   "NoMemory",     "BadParam",       "BadReference",
    "BadState",          "BadFlags",     "Unsupported",  "NotInitialized", nullptr,
    "AlreadyRegistered", "NameConflict", "Invalid",      "Firewall",       "Incompatible",
    "BadInterfaceIndex", "Refused",      "NoSuchRecord", "NoAuth",         "NoSuchKey",
    "NATTraversal",      "DoubleNAT",    "BadTime"};

}  // namespace

// Made at the first call and shared by all contexts of the process.
DnsSd& dns_sd() {
  static DnsSd calls;
  return calls;
}

std::shared_ptr<Provider> make_dns_sd_provider(Context& context) {
  return std::make_shared<DnsSdProvider>(context);
}

// terminate may have run before; it then finds no operations left to close.
DnsSdProvider::~DnsSdProvider() { terminate(); }

const char* DnsSdProvider::name() const { return "Quarvex Apple DNS-SD Provider"; }
std::span<const char* const> DnsSdProvider::universes() const { return kUniverses; }
std::span<const char* const> DnsSdProvider::protocols() const { return kProtocols; }

List& DnsSdProvider::properties() {
  // The list is made when first asked for and then kept.
  if (!properties_) {
    properties_ = make_list(context_, "apple properties", nullptr, nullptr);
    // The elements point into kProperties itself. It lives as long as the process, but it is
    // constant, so nothing may write through these pointers.
    for (const rdproperty& property : kProperties) {
      add_element(context_,
                  {.type = RDLET_NVPTR,
                   .user = 0,
                   .pointer = const_cast<rdproperty*>(&property),
                   .pointer_name = property.name},
                  properties_);
    }
  }
  return *properties_;
}

std::string dns_sd_error_name(DNSServiceErrorType error) {
  // Counts down from Unknown, which is -65537: BadParam is -65540 and lands at 3. The subtraction
  // in 64 bits can't overflow, and an error above Unknown turns into a huge place that fails the
  // test of the range.
  const auto place = static_cast<size_t>(int64_t{kDNSServiceErr_Unknown} - error);
  // The gap in the table, at place 9 for -65546, gives null as well and ends as UNKNOWN.
  const char* const name = error == kDNSServiceErr_NoError  ? "NoError"
                           : place < std::size(kErrorNames) ? kErrorNames[place]
                                                            : nullptr;
  return name ? std::string("kDNSServiceErr_") + name : "kDNSServiceErrUNKNOWN";
}

// The first attempt to connect is made within this call. If it fails, that is an error only when
// the caller set RD_NEEDS_RESPONDER; otherwise later ticks try again.
uint32_t DnsSdProvider::initialise() {
  srd_apple_conevent(Event::start);
  return link_ == Link::up || !(context_.flags & RD_NEEDS_RESPONDER) ? RDRET_OK : RDRET_PROVIDER_ERR;
}

void DnsSdProvider::terminate() {
  context_.trace("srd_apple_cxTerm", 3, "called\n");
  for (const OperationPtr& operation : operations_) close(*operation);
  operations_.clear();
}

// Asks the responder nothing: it fails each time and leaves the list untouched.
uint32_t DnsSdProvider::find_domains(uint32_t, List&) {
  context_.trace("srd_apple_cxFindDomains", 3, "called\n");
  context_.trace("srd_apple_cxFindDomains", 0, "EnumerateDomains failed with error %u.\n", RDRET_ERR);
  return RDRET_ERR;
}

bool DnsSdProvider::retries() const {
  // True when RD_KEEP_TRYING is set and RD_NO_RECONNECTION is not; comparing the masked value
  // tests both at once.
  return (context_.flags & (RD_KEEP_TRYING | RD_NO_RECONNECTION)) == RD_KEEP_TRYING;
}

// Moves the link by one event. The first event takes it from idle to down, a connection takes it
// up, and a loss takes it down again, to return by way of replaying. Connecting and replaying call
// this function again from inside, so link_ is set before either of them starts.
void DnsSdProvider::srd_apple_conevent(Event event) {
  // References are closed before the state is looked at, so a loss cleans up whatever the link was
  // doing.
  if (event == Event::lost) srd_appleAllClean();
  // An error left from an earlier attempt would make work() return before it polls.
  if (event == Event::needed || event == Event::tick || event == Event::connected) {
    last_error_ = kDNSServiceErr_NoError;
  }
  if (event == Event::connected) ever_connected_ = true;

  switch (link_) {
    // The link goes down first, because a successful attempt reports connected at once and that is
    // handled under down.
    case Link::idle:
      link_ = Link::down;
      return srd_apple_contry();
    case Link::down:
      if (event == Event::replayed) return;  // the connection was lost again meanwhile
      if (event == Event::needed && retries()) return connect_patiently();
      // Ticks keep to the pause after a slow call. A caller's request doesn't and is tried at
      // once.
      if (event == Event::tick && !may_try()) return;
      if (event != Event::connected) return srd_apple_contry();
      // After a loss after_connecting_ is replaying, so the link goes there and the next
      // connection is set to lead straight up. Without a loss before it, the link is simply up.
      link_ = std::exchange(after_connecting_, Link::up);
      if (link_ != Link::replaying) return;
      if (!(context_.flags & RD_NO_RECONNECTION)) return srd_apple_replay();
      context_.trace("srd_apple_replay", 0, "replay disabled - will not try\n");
      return srd_apple_conevent(Event::replayed);
    case Link::up:
      // Goes on with a replay that ran out of room; operations that have their reference are
      // skipped there.
      if (event == Event::tick && lacks_room_ && may_try()) return srd_apple_replay();
      if (event != Event::lost) return;
      link_ = Link::down;
      // Remembers for the next connection that the requests have to be made again.
      after_connecting_ = Link::replaying;
      if (may_try()) srd_apple_contry();
      return;
    case Link::replaying:
      if (event == Event::replayed) link_ = Link::up;
      if (event != Event::lost) return;
      // No attempt is made here, since the replay that met the loss is still running further up
      // the stack. A later event connects again.
      link_ = Link::down;
      after_connecting_ = Link::replaying;
  }
}

/// One attempt to connect. The connection only shows that the responder is there. Left open, it would fill
/// the memory of the system bus, which keeps its news for everybody until they are read.
void DnsSdProvider::srd_apple_contry() {
  constexpr char kFunction[] = "srd_apple_contry";
  // Each attempt starts with an empty record, so patient trying doesn't pile up one failure after
  // another.
  context_.clear_errors();
  const uint32_t start = context_.clock();
  DNSServiceRef connection = nullptr;
  const DNSServiceErrorType error = dns_sd().create_connection(&connection);
  if (error == kDNSServiceErr_NoError) {
    dns_sd().deallocate(connection);
    return srd_apple_conevent(Event::connected);
  }
  context_.trace(kFunction, 4, "DNSServiceCreateConnection returned %d\n", int(error));
  context_.record_for(this, "RDE", kFunction, kCannotReach);
  // Without a provider the responder's error goes to the context's record and brings no second
  // entry naming the provider.
  record_dns_sd(nullptr, error);
  last_error_ = error;
  leave_time_after(start, 10);  // most of it shall be the caller's
}

/// A responder that hangs holds each call for long. The next attempt comes after some times as long.
void DnsSdProvider::leave_time_after(uint32_t start_of_call, uint32_t times) {
  // Counts whole seconds: a call of 2400 ms counts as 2, and with 10 times the next attempt is
  // 20000 ms away. A call under a second leaves no pause. The unsigned difference stays right when
  // the clock wraps.
  const uint32_t now = context_.clock(), seconds = (now - start_of_call) / 1000;
  next_attempt_ = now + times * 1000 * seconds;
}

// The signed difference works across the wrap of the clock: with the next attempt at 5 and the
// clock 5 ms before its wrap, it is -10 and the answer is no. Both times must lie within 2^31 ms
// of each other.
bool DnsSdProvider::may_try() const { return int32_t(context_.clock() - next_attempt_) >= 0; }

void DnsSdProvider::connect_patiently() {
  uint32_t wait = srd_apple_cxGetNextTime(0, false, false);
  // Ends when the link is up or the context is stopped, which the caller may do from his wait
  // function. The waits grow from 5 ms to 500 ms.
  for (srd_apple_contry(); link_ != Link::up && !context_.stopped; srd_apple_contry()) {
    context_.wait(wait);
    wait = srd_apple_cxGetNextTime(wait, false, false);
    // The link may have come up during the wait, and then another attempt isn't needed.
    if (link_ == Link::up) return;
  }
}

/// Closes all references. Each operation keeps its request, to be made again.
void DnsSdProvider::srd_appleAllClean() {
  // Replays and work() compare this count with the one they started with, to see that their
  // references were closed meanwhile.
  ++losses_;
  context_.trace(__func__, 3, "cleaning all poi connections\n");
  bool published = false;
  for (const OperationPtr& operation : operations_) {
    context_.trace(__func__, 5, "cleaning poi %p connection\n", static_cast<void*>(operation.get()));
    published |= operation->operation == RDOP_REGISTER || operation->operation == RDOP_UNREGISTER;
    // The request will be made again, so an earlier refusal must not be reported any more.
    operation->replay_error = kDNSServiceErr_NoError;
    // Skipping closed ones keeps references_ in step with the references that are really open.
    if (!operation->reference) continue;
    dns_sd().deallocate(std::exchange(operation->reference, nullptr));
    --references_;
  }
  // One wait serves all operations, after the last reference is closed. It comes before the next
  // attempt to connect, so the old registrations can go before they are made again.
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
  // Loops over a copy, which stays whole and keeps the operations alive if the list changes during
  // a call.
  const auto operations = operations_;
  bool complete = true;
  lacks_room_ = false;
  for (const OperationPtr& operation : operations) {
    // After another loss the references made so far are closed already, and the replay after the
    // next connection starts over. Without room, further requests are left for a later tick.
    if (losses != losses_ || lacks_room_) break;
    // Skipping what has a reference lets a later replay go on where this one stopped.
    if (operation->request == Request::none || operation->reference) continue;
    constexpr char kFunction[] = "srd_apple_replay_poi";
    void* const address = operation.get();
    const uint32_t now = context_.clock();
    const bool was_replayed = operation->replays > 0;
    context_.trace(kFunction, 0, "Replaying poi %p op %u active %d %s (replayed %u times, last time %u %s)\n",
                   address, operation->operation, int(operation->request), row(operation->request).name,
                   operation->replays, was_replayed ? now - operation->last_replay : 0,
                   was_replayed ? "millis ago" : "(never)");
    context_.trace(kFunction, 5, "replay poi %p op %s active %d\n", address,
                   operation_name(operation->operation), operation->active);
    ++operation->replays;
    operation->last_replay = now;
    const DNSServiceErrorType error = issue(*operation);
    if (error == kDNSServiceErr_NoError) continue;
    complete = false;
    // A lost responder is handled inside this call and changes losses_, which the tests below and
    // at the head of the loop notice.
    srd_apple_concheck(error, now, kFunction, "4752");
    // A refusal is taken as a lack of room: the operation isn't failed, but tried again after a
    // pause.
    lacks_room_ = error == kDNSServiceErr_Refused;
    if (lacks_room_) {
      leave_time_after(now, 10);
    } else if (losses == losses_) {
      // Kept for report_failed_replays, which the next work() calls.
      operation->replay_error = error;
    }
  }
  // Has to come before the work below, since it brings the link up. If the connection was lost
  // again, the link is down and the event is ignored.
  srd_apple_conevent(Event::replayed);

  // What is there already is read at once, but strangers who never stop answering don't hold the caller.
  constexpr int kMostSteps = 100;
  // work() changes this value. It becomes 0 while more replies are coming or were just read, and
  // anything above 0 means that there is nothing more to read now.
  uint32_t wait = 5;
  for (int i = 0; complete && i < kMostSteps; ++i) {
    complete = losses == losses_ && work(wait) == RDRET_OK;
    if (wait > 0) break;
  }
  context_.trace(__func__, 0, complete ? "replay successfully finished\n" : "replay completed\n");
}

/// Tells the callers whose operations the responder has refused to begin again.
void DnsSdProvider::report_failed_replays() {
  const auto is_failed = [](const OperationPtr& operation) { return operation->replay_error != 0; };
  while (true) {
    // Searches from the start each time, because closing and failing an operation may change the
    // list.
    const auto found = std::find_if(operations_.begin(), operations_.end(), is_failed);
    if (found == operations_.end()) return;
    // This reference keeps the operation alive until its failure has been told.
    const OperationPtr operation = *found;
    close(*operation);
    // Clearing the error is what lets the loop come to an end.
    fail(*operation, std::exchange(operation->replay_error, kDNSServiceErr_NoError));
  }
}

/// Looks what a refused call means. Only a lost responder touches other operations. Says whether to try
/// again.
bool DnsSdProvider::srd_apple_concheck(DNSServiceErrorType error, uint32_t start_of_call,
                                       const char* location, const char* tag) {
  const bool lost = error == kDNSServiceErr_Unknown;
  context_.trace(__func__, 0, "*** Got error %s (%d) from mdns in %s:%s\n", dns_sd_error_name(error).c_str(),
                 int(error), location, tag);
  if (lost) {
    // Set before the event, which asks may_try() to decide whether to connect at once.
    leave_time_after(start_of_call, 1);  // services are withdrawn until then
    srd_apple_conevent(Event::lost);
  }
  return lost && retries();
}

// Answers the one code that callers get for any refused call; the responder's own error is kept in
// the record.
uint32_t DnsSdProvider::srd_applePDErr(DNSServiceErrorType error, const char* call) {
  context_.trace(__func__, 3, "*** %s returned %s (%d) (RD error %d)\n", call,
                 dns_sd_error_name(error).c_str(), int(error), RDRET_PROVIDER_ERR);
  record_dns_sd(this, error);
  return RDRET_PROVIDER_ERR;
}

void DnsSdProvider::record_dns_sd(Provider* provider, DNSServiceErrorType error) {
  constexpr uint32_t kUnknownError = 3999;
  constexpr char kLocation[] = "srd_apple";
  const uint32_t number = clsdnssdErrorToQuarvex(error);
  // This number takes the raw code as its parameter, so that the code isn't lost. The others take
  // none.
  if (number == kUnknownError) {
    context_.record_for(provider, "CLSDNSSD", kLocation, number, int64_t{error});
  } else {
    context_.record_for(provider, "CLSDNSSD", kLocation, number);
  }
}

// Gives the pause before the next look, in milliseconds. Without news it grows as 5, 15, 25, 35,
// 145, 255, 365, 475 and then stays at 500. More data to come makes it 0.
uint32_t srd_apple_cxGetNextTime(uint32_t current, bool more_coming, bool processed) {
  if (more_coming) return 0;
  // Having processed something matters only here: after a look without delay the next one follows
  // at once, else the row starts at 5.
  if (current == 0) return processed ? 0 : 5;
  const uint32_t next = current + 10;
  return std::min(next < 40 ? next : current + 110, kIdleWait);
}

// One round without blocking: it tends the link, tells failed replays, then reads from the sockets
// that are ready. The wait comes in as the last pause and goes out as the next one.
uint32_t DnsSdProvider::work(uint32_t& wait) {
  constexpr char kFunction[] = "srd_apple_cxWork";
  context_.trace(kFunction, 6, "called\n");
  // A handler that calls back into work() would start a second round inside the first.
  if (in_callback_) {
    context_.trace(kFunction, 5, "from callback, bailing\n");
    wait = kIdleWait;
    return RDRET_INUSE;
  }
  srd_apple_conevent(Event::tick);
  report_failed_replays();

  // Handlers change the list and close references, so each is looked at again when its turn comes.
  std::vector<pollfd> sockets;
  std::vector<OperationPtr> operations;
  for (const OperationPtr& operation : operations_) {
    if (!operation->reference) continue;
    const int fd = dns_sd().socket(operation->reference);
    // Operations may share a socket; it is polled once, for the first operation that has it.
    const bool known =
        std::any_of(sockets.begin(), sockets.end(), [fd](const pollfd& socket) { return socket.fd == fd; });
    if (fd < 0 || known) continue;
    sockets.push_back({fd, POLLIN, 0});
    operations.push_back(operation);
  }
  if (sockets.empty() || last_error_ != kDNSServiceErr_NoError) {
    wait = kIdleWait;
    // Having nothing to poll is fine once the responder was reached and may be connected again.
    // Otherwise the provider counts as not found.
    return ever_connected_ && !(context_.flags & RD_NO_RECONNECTION) ? RDRET_OK : RDRET_PROVIDER_NOT_FOUND;
  }
  // The timeout of 0 returns at once; the waiting is left to the caller, who gets the time in
  // wait.
  const int ready = ::poll(sockets.data(), sockets.size(), 0);
  context_.trace(kFunction, 6, "select nfds %d returned %d errno %d\n", int(sockets.size()), ready,
                 ready < 0 ? errno : 0);

  bool processed = false, more_coming = false;
  const uint32_t losses = losses_;
  // A loss during a handler closes all references, so the remaining results of the poll mean
  // nothing any more.
  for (size_t i = 0; ready > 0 && i < sockets.size() && losses == losses_; ++i) {
    Operation& operation = *operations[i];
    void* const address = &operation;
    const int fd = sockets[i].fd;
    // An earlier handler of this round may have closed the reference, although its socket was
    // reported ready.
    if (sockets[i].revents == 0 || !operation.reference) {
      context_.trace(kFunction, 6, "POI %p fd %d is not set - skipping\n", address, fd);
      continue;
    }
    context_.trace(kFunction, 6, "POI %p fd %d is set - processing\n", address, fd);
    processed = true;
    process(operation);
    if (!(operation.reply_flags & kDNSServiceFlagsMoreComing)) continue;
    context_.trace(kFunction, 6, "\"more data coming\" flag is set on POI %p fd %d.\n", address, fd);
    more_coming = true;
  }
  context_.trace("srd_apple_cxGetNextTime", 6,
                 "Current: %u \"more data coming\": %s \"results processed\": %s", wait,
                 more_coming ? "TRUE" : "FALSE", processed ? "TRUE" : "FALSE");
  // The new time is worked out from the old one before the exchange stores it, so the trace can
  // show both.
  const uint32_t current = std::exchange(wait, srd_apple_cxGetNextTime(wait, more_coming, processed));
  context_.trace("srd_apple_cxGetNextTime", 6, "current poll time: %u milliseconds. next: %u milliseconds.\n",
                 current, wait);
  context_.trace(kFunction, 6, "setting next call time to %u.\n", wait);
  return RDRET_OK;
}

}  // namespace qvx::rd
