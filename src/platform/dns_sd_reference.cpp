#include "platform/dns_sd_reference.h"

#include <avahi-common/error.h>
#include <sys/eventfd.h>

#include <chrono>
#include <thread>

#include "platform/fork.h"
#include "platform/system_bus.h"

namespace qvx {
namespace {

bool means_stopped(int avahi_error) {
  return avahi_error == AVAHI_ERR_NO_DAEMON || avahi_error == AVAHI_ERR_DBUS_ERROR;
}

/// Why there is no client. Avahi takes a want of descriptors for a missing bus.
int reason_of(int avahi_error) { return UniqueFd(::eventfd(0, EFD_CLOEXEC)) ? avahi_error : AVAHI_ERR_OS; }

/// Null with Avahi's reason when there is no responder to talk to.
AvahiClient* make_client(const ResponderLoop& loop, AvahiClientCallback changed, void* argument, int& error) {
  if (system_bus_hangs()) {
    error = AVAHI_ERR_DBUS_ERROR;
    return nullptr;
  }
  const NoFork no_fork(ForeignCode::dbus);
  return avahi_client_new(loop.poll(), AvahiClientFlags(0), changed, argument, &error);
}

}  // namespace

DNSServiceErrorType dns_sd_error(int avahi_error) {
  switch (avahi_error) {
    case AVAHI_OK:
      return kDNSServiceErr_NoError;
    case AVAHI_ERR_DISCONNECTED:
    case AVAHI_ERR_NO_DAEMON:
    case AVAHI_ERR_DBUS_ERROR:
      return kDNSServiceErr_Unknown;
    case AVAHI_ERR_NO_MEMORY:
    case AVAHI_ERR_OS:
      return kDNSServiceErr_NoMemory;
    case AVAHI_ERR_BAD_STATE:
      return kDNSServiceErr_BadState;
    case AVAHI_ERR_COLLISION:
      return kDNSServiceErr_NameConflict;
    case AVAHI_ERR_INVALID_INTERFACE:
      return kDNSServiceErr_BadInterfaceIndex;
    case AVAHI_ERR_INVALID_FLAGS:
      return kDNSServiceErr_BadFlags;
    case AVAHI_ERR_NOT_SUPPORTED:
      return kDNSServiceErr_Unsupported;
    case AVAHI_ERR_NOT_FOUND:
    case AVAHI_ERR_TIMEOUT:
    case AVAHI_ERR_DNS_NXDOMAIN:
      return kDNSServiceErr_NoSuchName;
    case AVAHI_ERR_VERSION_MISMATCH:
      return kDNSServiceErr_Incompatible;
    case AVAHI_ERR_TOO_MANY_CLIENTS:
    case AVAHI_ERR_TOO_MANY_OBJECTS:
    case AVAHI_ERR_TOO_MANY_ENTRIES:
    case AVAHI_ERR_ACCESS_DENIED:
    case AVAHI_ERR_NOT_PERMITTED:
    case AVAHI_ERR_DNS_REFUSED:
      return kDNSServiceErr_Refused;
    case AVAHI_ERR_FAILURE:
    case AVAHI_ERR_NO_NETWORK:
    case AVAHI_ERR_DNS_SERVFAIL:
      return kDNSServiceErr_Invalid;
    default:
      return kDNSServiceErr_BadParam;  // the rest are names, types, ports and the like that Avahi refuses
  }
}

bool responder_is_stopped() {
  ResponderLoop loop;
  int error = 0;
  AvahiClient* client = make_client(
      loop, [](AvahiClient*, AvahiClientState, void*) {}, nullptr, error);
  const NoFork no_fork(ForeignCode::dbus);
  if (client) avahi_client_free(client);
  return !client && means_stopped(reason_of(error));
}

uint64_t replies_given(DNSServiceRef reference) { return reference->given(); }

}  // namespace qvx

using namespace qvx;

// Libdbus has locks of its own, and holds one of them as long as it greets the bus.

_DNSServiceRef_t::~_DNSServiceRef_t() {
  const NoFork no_fork(ForeignCode::dbus);
  if (has_client()) avahi_client_free(client_);
}

bool _DNSServiceRef_t::has_client() noexcept {
  if (client_ && loop_.has_lost_client()) {
    client_ = nullptr;
    fail(kDNSServiceErr_Unknown);
  }
  return client_;
}

int _DNSServiceRef_t::fd() {
  has_client();
  return loop_.fd();
}

DNSServiceErrorType _DNSServiceRef_t::open() {
  for (int attempts = 4;;) {
    int error = 0;
    client_ = make_client(loop_, client_changed, this, error);
    if (client_) {
      const NoFork no_fork(ForeignCode::dbus);
      return start();
    }
    // A responder that doesn't run is not waited for. One that is just busy gets some time, and so does the
    // system bus, which gives an account so many connections only.
    error = reason_of(error);
    const DNSServiceErrorType code = dns_sd_error(error);
    if (code != kDNSServiceErr_Unknown && code != kDNSServiceErr_Refused) return code;
    if (means_stopped(error) || --attempts == 0) return code;
    std::this_thread::sleep_for(std::chrono::seconds(1));
  }
}

/// Avahi calls this for the first time inside avahi_client_new.
void _DNSServiceRef_t::client_changed(AvahiClient* client, AvahiClientState state, void* argument) {
  auto* self = static_cast<_DNSServiceRef_t*>(argument);
  if (state == AVAHI_CLIENT_FAILURE) {
    self->fail(dns_sd_error(avahi_client_errno(client)));
  } else if (self->client_) {
    self->responder_changed(state);
  }
}

void _DNSServiceRef_t::queue(Reply reply) {
  replies_.push_back(std::move(reply));
  loop_.raise();
}

void _DNSServiceRef_t::fail(DNSServiceErrorType error) noexcept {
  if (failure_ == kDNSServiceErr_NoError) failure_ = error;
  loop_.raise();
}

DNSServiceErrorType _DNSServiceRef_t::process() {
  if (processing_) return kDNSServiceErr_BadState;
  struct Busy {
    explicit Busy(_DNSServiceRef_t* reference) : self(reference) { self->processing_ = true; }
    ~Busy() {
      self->processing_ = false;
      if (self->closed_) delete self;
    }
    _DNSServiceRef_t* self;
  } busy(this);

  if (has_client() && failure_ == kDNSServiceErr_NoError) {
    const NoFork no_fork(ForeignCode::dbus);
    loop_.run();
  }
  while (!closed_ && !replies_.empty()) {
    const Reply reply = std::move(replies_.front());
    replies_.pop_front();
    if (replies_.empty() && failure_ == kDNSServiceErr_NoError) loop_.lower();
    ++given_;
    reply(replies_.empty() ? 0 : kDNSServiceFlagsMoreComing);
  }
  return closed_ ? kDNSServiceErr_NoError : failure_;
}

void _DNSServiceRef_t::close() {
  if (processing_) {
    closed_ = true;
  } else {
    delete this;
  }
}
