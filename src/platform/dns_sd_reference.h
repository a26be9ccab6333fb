#pragma once

#include <avahi-client/client.h>

#include <cstdint>
#include <deque>
#include <functional>
#include <new>

#include "platform/responder_loop.h"
#include "qvx/dns_sd.h"

namespace qvx {

/// Avahi's reason as a code of the DNS-SD interface. Only a lost responder gives kDNSServiceErr_Unknown.
DNSServiceErrorType dns_sd_error(int avahi_error);

/// Whether the host has no responder: its daemon doesn't run, or there is no system bus to ask.
bool responder_is_stopped();

/// How many replies a reference has given to its handler.
uint64_t replies_given(DNSServiceRef reference);

}  // namespace qvx

/// One request to the responder, with a client object and a descriptor of its own. Avahi's callbacks only
/// queue replies; `process` hands them out after Avahi has returned, so a handler may throw and may close the
/// reference.
struct _DNSServiceRef_t {
  using Reply = std::function<void(DNSServiceFlags more_coming)>;

  _DNSServiceRef_t() = default;
  _DNSServiceRef_t(const _DNSServiceRef_t&) = delete;
  virtual ~_DNSServiceRef_t();

  /// Connects to the responder, then begins the request.
  DNSServiceErrorType open();
  DNSServiceErrorType process();
  void close();

  int fd();
  uint64_t given() const { return given_; }

 protected:
  virtual DNSServiceErrorType start() { return kDNSServiceErr_NoError; }

  /// The responder's own state changes, such as another host name.
  virtual void responder_changed(AvahiClientState) {}

  /// To be asked before each call of Avahi's that doesn't come out of a callback.
  bool has_client() noexcept;

  /// What the last refused call of Avahi's meant.
  DNSServiceErrorType last_error() const { return qvx::dns_sd_error(avahi_client_errno(client_)); }

  /// For Avahi's callbacks: runs what may need memory, and lets no exception into C code.
  template <class Work>
  void in_callback(Work work) noexcept {
    try {
      work();
    } catch (const std::bad_alloc&) {
      fail(kDNSServiceErr_NoMemory);
    }
  }
  void queue(Reply reply);
  void fail(DNSServiceErrorType error) noexcept;

  AvahiClient* client_ = nullptr;

 private:
  static void client_changed(AvahiClient* client, AvahiClientState state, void* self);

  qvx::ResponderLoop loop_;
  std::deque<Reply> replies_;
  uint64_t given_ = 0;
  DNSServiceErrorType failure_ = kDNSServiceErr_NoError;  // final: each `process` answers it
  bool processing_ = false;
  bool closed_ = false;
};
