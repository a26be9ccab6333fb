// Searching services, types and domains, resolving services, querying records.

#include <arpa/inet.h>
#include <avahi-client/lookup.h>
#include <avahi-common/domain.h>
#include <avahi-common/error.h>

#include <map>
#include <tuple>

#include "platform/dns_sd_calls.h"
#include "platform/text.h"

using namespace qvx;

namespace {

constexpr uint32_t kTimeToLive = 120;  // Avahi doesn't tell; this is what hosts announce their addresses with

/// What the searches share: Avahi tells of things once for each protocol, callers want to hear it once for
/// each interface.
class Search : public _DNSServiceRef_t {
 protected:
  /// Whether callers are to be told of this event.
  bool is_news(AvahiIfIndex interface, const char* name, const char* type, const char* domain, bool added) {
    // A new key starts at 0. Found over IPv4 and IPv6, a service counts 1, then 2, and the first
    // is news; when it goes, it counts 1, then 0, and the last is news.
    int& count = seen_[{interface, name, type, domain}];
    count += added ? 1 : -1;
    const bool news = added ? count == 1 : count <= 0;
    // The entry goes only after news is computed, as count refers into it. Erasing at 0 lets the
    // same thing be news again when it comes back, and keeps a removal without an addition from
    // leaving -1 behind.
    if (count <= 0) seen_.erase({interface, name, type, domain});
    return news;
  }

 private:
  // How many protocols currently show a thing, by interface, name, type and domain. Searches that
  // have no name or type pass empty texts for them.
  std::map<std::tuple<AvahiIfIndex, std::string, std::string, std::string>, int> seen_;
};

/// What to browse for: a type, or one of its subtypes, which callers write as "_http._tcp,_printer".
std::string browsed_type(std::string_view subtype) {
  // take_field cuts the type off the front and leaves the rest in subtype, so this must run before
  // subtype is tested. "_http._tcp.,_printer" gives the type "_http._tcp" and in the end
  // "_printer._sub._http._tcp"; without a comma the type alone is browsed.
  const std::string type = without_dot(std::string(take_field(subtype, ',')).c_str());
  return subtype.empty() ? type : subtype_of(subtype, type);
}

// Serves DNSServiceBrowse, for the services of a type as well as for the list of types. Avahi's
// events come in through service_event or type_event, and both lead to take, which drops repeats
// and queues a reply for the caller.
class ServiceSearch : public Search {
 public:
  ServiceSearch(uint32_t interface_index, const char* type, const char* domain,
                DNSServiceBrowseReply callback, void* context)
      : interface_(avahi_interface(interface_index)),
        type_(browsed_type(type)),
        domain_(without_dot(domain)),
        callback_(callback),
        context_(context) {}

 protected:
  DNSServiceErrorType start() override {
    // The special type asks for the types themselves, for which Avahi has a browser of its own. No
    // pointer to the browser is kept, since Avahi frees a client's browsers together with the
    // client. An empty domain goes as null, which means the default one.
    const bool started =
        type_ == "_services._dns-sd._udp"
            ? avahi_service_type_browser_new(client_, interface_, AVAHI_PROTO_UNSPEC, text_or_null(domain_),
                                             AvahiLookupFlags(0), type_event, this) != nullptr
            : avahi_service_browser_new(client_, interface_, AVAHI_PROTO_UNSPEC, type_.c_str(),
                                        text_or_null(domain_), AvahiLookupFlags(0), service_event,
                                        this) != nullptr;
    return started ? kDNSServiceErr_NoError : last_error();
  }

 private:
  static void service_event(AvahiServiceBrowser*, AvahiIfIndex interface, AvahiProtocol,
                            AvahiBrowserEvent event, const char* name, const char* type, const char* domain,
                            AvahiLookupResultFlags, void* self) {
    // Avahi takes plain functions, so the object comes back through the last argument, the one
    // that start passed as this.
    static_cast<ServiceSearch*>(self)->take(interface, event, name, type, domain);
  }

  /// A type is told as a service whose name is the type's first label: "_http" of type "_tcp.local.".
  static void type_event(AvahiServiceTypeBrowser*, AvahiIfIndex interface, AvahiProtocol,
                         AvahiBrowserEvent event, const char* type, const char* domain,
                         AvahiLookupResultFlags, void* argument) {
    auto* self = static_cast<ServiceSearch*>(argument);
    self->in_callback([&] {
      const std::string text = type ? type : "";
      // Looks for the first dot that isn't escaped. "_http._tcp" in "local" stops at 5 and is
      // split into "_http" and "_tcp.local"; take then puts the last dot to the type, and makes
      // "." of the empty domain.
      size_t dot = 0;
      for (; dot < text.size() && text[dot] != '.'; ++dot) {
        if (text[dot] == '\\') ++dot;  // the label itself holds the next character
      }
      // Events such as a failure or the end of the list carry no type and may have a null domain,
      // so they go on with empty texts before domain is used. The test is >= because a backslash
      // at the very end carries dot one past the size.
      if (dot >= text.size()) return self->take(interface, event, "", "", "");
      self->take(interface, event, text.substr(0, dot).c_str(), (text.substr(dot + 1) + "." + domain).c_str(),
                 "");
    });
  }

  void take(AvahiIfIndex interface, AvahiBrowserEvent event, const char* name, const char* type,
            const char* domain) {
    // type_event is already inside in_callback when it calls this, so in_callback has to bear
    // being nested.
    in_callback([&] {
      if (event == AVAHI_BROWSER_FAILURE) {
        // The error is read now and kept in the reply, because the client may have another one by
        // the time the reply is delivered.
        queue([this, error = last_error()](DNSServiceFlags) {
          callback_(this, 0, 0, error, nullptr, nullptr, nullptr, context_);
        });
        return;
      }
      const bool added = event == AVAHI_BROWSER_NEW;
      // Other events, such as the end of the cached entries, must leave here: is_news would count
      // them as removals.
      if (!added && event != AVAHI_BROWSER_REMOVE) return;
      if (!is_news(interface, name, type, domain, added)) return;
      // The reply runs later, when Avahi's texts may be gone, so it owns copies. Whether more
      // replies follow is known only at delivery, hence the flag that comes in as an argument.
      queue([this, interface, flags = added ? kDNSServiceFlagsAdd : 0, name = std::string(name),
             type = std::string(type) + ".", domain = std::string(domain) + "."](DNSServiceFlags more) {
        callback_(this, flags | more, static_cast<uint32_t>(interface), kDNSServiceErr_NoError, name.c_str(),
                  type.c_str(), domain.c_str(), context_);
      });
    });
  }

  const AvahiIfIndex interface_;
  const std::string type_, domain_;
  const DNSServiceBrowseReply callback_;
  void* const context_;
};

/// "host.local" and the like with their last dot; the buffer must hold any name.
int construct_full_name(char* full_name, const char* service, const char* type, const char* domain) {
  // The root domain "." is empty without its dot and is refused like a missing one.
  if (without_dot(domain).empty()) return AVAHI_ERR_INVALID_DOMAIN_NAME;
  // The longest name that fits has its zero at index kDNSServiceMaxDomainName - 2. The dot
  // replaces that zero, and the new zero takes the last byte of the buffer.
  const size_t room = kDNSServiceMaxDomainName - 1;  // one byte for the dot
  const int error = avahi_service_name_join(full_name, room, service, without_dot(type).c_str(),
                                            without_dot(domain).c_str());
  if (error < 0) return error;
  const size_t length = std::char_traits<char>::length(full_name);
  full_name[length] = '.';
  full_name[length + 1] = 0;
  return AVAHI_OK;
}

// Serves DNSServiceResolve with one Avahi resolver at a time. A found service is queued as a
// reply, a timeout starts a new resolver, and another failure is told to the caller.
class Resolution : public _DNSServiceRef_t {
 public:
  Resolution(uint32_t interface_index, const char* name, const char* type, const char* domain,
             DNSServiceResolveReply callback, void* context)
      : interface_(avahi_interface(interface_index)),
        name_(name),
        type_(without_dot(type)),
        domain_(without_dot(domain)),
        callback_(callback),
        context_(context) {}

 protected:
  DNSServiceErrorType start() override {
    // Replies have a host name but no address, so Avahi is spared looking one up. This also runs
    // again after a timeout and then replaces the pointer to the freed resolver.
    resolver_ = avahi_service_resolver_new(client_, interface_, AVAHI_PROTO_UNSPEC, name_.c_str(),
                                           type_.c_str(), text_or_null(domain_), AVAHI_PROTO_UNSPEC,
                                           AVAHI_LOOKUP_NO_ADDRESS, event, this);
    return resolver_ ? kDNSServiceErr_NoError : last_error();
  }

 private:
  static void event(AvahiServiceResolver* resolver, AvahiIfIndex interface, AvahiProtocol,
                    AvahiResolverEvent event, const char* name, const char* type, const char* domain,
                    const char* host, const AvahiAddress*, uint16_t port, AvahiStringList* txt,
                    AvahiLookupResultFlags, void* argument) {
    auto* self = static_cast<Resolution*>(argument);
    self->in_callback([&] {
      // A failure brings no host or TXT record, so it must be handled before these are used.
      if (event == AVAHI_RESOLVER_FAILURE) return self->fail_or_repeat(resolver);
      char full_name[kDNSServiceMaxDomainName];
      if (construct_full_name(full_name, name, type, domain) < 0) return;

      // Reversing changes the list in place and txt belongs to Avahi, so a copy is reversed.
      // txt_record_of needs that order to write the entries as they were published.
      const StringList entries(avahi_string_list_reverse(avahi_string_list_copy(txt)),
                               &avahi_string_list_free);
      self->queue([self, interface, port, full_name = std::string(full_name), host = std::string(host) + ".",
                   record = txt_record_of(entries)](DNSServiceFlags more) {
        // Avahi gives the port in the host's byte order, callers expect it in network order: 8080
        // has to lie in memory as the bytes 0x1F 0x90. The texts and the record belong to the
        // queued reply, so their pointers hold during the callback only.
        self->callback_(self, more, static_cast<uint32_t>(interface), kDNSServiceErr_NoError,
                        full_name.c_str(), host.c_str(), htons(port), static_cast<uint16_t>(record.size()),
                        record.data(), self->context_);
      });
    });
  }

  /// Callers wait until the service appears, Avahi gives up after some seconds.
  void fail_or_repeat(AvahiServiceResolver* resolver) {
    // Read before the resolver is freed and a new one made, as both calls can change the client's
    // error.
    DNSServiceErrorType error = last_error();
    if (avahi_client_errno(client_) == AVAHI_ERR_TIMEOUT) {
      // Without this, one more dead resolver would stay with the client after each timeout.
      avahi_service_resolver_free(resolver);
      error = start();
      if (error == kDNSServiceErr_NoError) return;
    }
    // Reached for errors other than a timeout, and when the new resolver can't be made. Nothing is
    // tried again after that; the request stays until the caller deallocates it.
    queue([this, error](DNSServiceFlags) {
      callback_(this, 0, 0, error, nullptr, nullptr, 0, 0, nullptr, context_);
    });
  }

  const AvahiIfIndex interface_;
  const std::string name_, type_, domain_;
  const DNSServiceResolveReply callback_;
  void* const context_;
  AvahiServiceResolver* resolver_ = nullptr;
};

// Serves DNSServiceQueryRecord. It isn't a Search, so the same record seen over IPv4 and over IPv6
// gives two replies.
class RecordQuery : public _DNSServiceRef_t {
 public:
  RecordQuery(uint32_t interface_index, const char* name, uint16_t type, uint16_t record_class,
              DNSServiceQueryRecordReply callback, void* context)
      : interface_(avahi_interface(interface_index)),
        name_(without_dot(name)),
        type_(type),
        class_(record_class),
        callback_(callback),
        context_(context) {}

 protected:
  DNSServiceErrorType start() override {
    // Avahi wants the class before the type, while the DNS-SD interface has the type first. Both
    // are 16-bit numbers, so the compiler wouldn't notice a swap.
    return avahi_record_browser_new(client_, interface_, AVAHI_PROTO_UNSPEC, name_.c_str(), class_, type_,
                                    AvahiLookupFlags(0), event, this)
               ? kDNSServiceErr_NoError
               : last_error();
  }

 private:
  static void event(AvahiRecordBrowser*, AvahiIfIndex interface, AvahiProtocol, AvahiBrowserEvent event,
                    const char* name, uint16_t record_class, uint16_t type, const void* data, size_t size,
                    AvahiLookupResultFlags, void* argument) {
    auto* self = static_cast<RecordQuery*>(argument);
    self->in_callback([&] {
      if (event == AVAHI_BROWSER_FAILURE) {
        // A failure comes without a record, so the reply names what was asked for.
        self->queue([self, error = self->last_error()](DNSServiceFlags) {
          self->callback_(self, 0, 0, error, self->name_.c_str(), self->type_, self->class_, 0, nullptr, 0,
                          self->context_);
        });
        return;
      }
      const bool added = event == AVAHI_BROWSER_NEW;
      if (!added && event != AVAHI_BROWSER_REMOVE) return;
      // Record data may contain zero bytes, so it's copied by its size and not as a C string. DNS
      // limits it to 65535 bytes, which fits the 16-bit length of the reply.
      self->queue([self, interface, added, record_class, type, name = std::string(name) + ".",
                   data = std::string(static_cast<const char*>(data), size)](DNSServiceFlags more) {
        self->callback_(self, more | (added ? kDNSServiceFlagsAdd : 0), static_cast<uint32_t>(interface),
                        kDNSServiceErr_NoError, name.c_str(), type, record_class,
                        static_cast<uint16_t>(data.size()), data.data(), added ? kTimeToLive : 0,
                        self->context_);
      });
    });
  }

  const AvahiIfIndex interface_;
  const std::string name_;
  const uint16_t type_, class_;
  const DNSServiceQueryRecordReply callback_;
  void* const context_;
};

// Serves DNSServiceEnumerateDomains. The responder's own domain is reported from start as the
// default; the others follow from Avahi's browser, once for each interface.
class DomainSearch : public Search {
 public:
  // The flag for registration domains decides alone: without it the domains for browsing are
  // searched, whatever other flags are set.
  DomainSearch(DNSServiceFlags flags, uint32_t interface_index, DNSServiceDomainEnumReply callback,
               void* context)
      : type_(flags & kDNSServiceFlagsRegistrationDomains ? AVAHI_DOMAIN_BROWSER_REGISTER
                                                          : AVAHI_DOMAIN_BROWSER_BROWSE),
        interface_(avahi_interface(interface_index)),
        callback_(callback),
        context_(context) {}

 protected:
  DNSServiceErrorType start() override {
    const char* const domain = avahi_client_get_domain_name(client_);
    if (!domain) return last_error();
    // Must be set before report and before the browser exists, since both report and event compare
    // with it.
    default_domain_ = domain;
    report(0, kDNSServiceFlagsAdd, default_domain_);  // Avahi's search finds the others
    return avahi_domain_browser_new(client_, interface_, AVAHI_PROTO_UNSPEC, nullptr, type_,
                                    AvahiLookupFlags(0), event, this)
               ? kDNSServiceErr_NoError
               : last_error();
  }

 private:
  static void event(AvahiDomainBrowser*, AvahiIfIndex interface, AvahiProtocol, AvahiBrowserEvent event,
                    const char* domain, AvahiLookupResultFlags, void* argument) {
    auto* self = static_cast<DomainSearch*>(argument);
    self->in_callback([&] {
      const bool added = event == AVAHI_BROWSER_NEW;
      if (event == AVAHI_BROWSER_FAILURE) {
        self->queue([self, error = self->last_error()](DNSServiceFlags) {
          self->callback_(self, 0, 0, error, nullptr, self->context_);
        });
      } else if ((added || event == AVAHI_BROWSER_REMOVE) && self->default_domain_ != domain &&
                 self->is_news(interface, "", "", domain, added)) {
        self->report(interface, added ? kDNSServiceFlagsAdd : 0, domain);
      }
    });
  }

  void report(AvahiIfIndex interface, DNSServiceFlags flags, const std::string& domain) {
    if (domain == default_domain_) flags |= kDNSServiceFlagsDefault;
    queue([this, interface, flags, domain = domain + "."](DNSServiceFlags more) {
      // AVAHI_IF_UNSPEC is -1 and would become a huge index; callers know "no particular
      // interface" as 0.
      callback_(this, flags | more, interface < 0 ? 0 : static_cast<uint32_t>(interface),
                kDNSServiceErr_NoError, domain.c_str(), context_);
    });
  }

  const AvahiDomainBrowserType type_;
  const AvahiIfIndex interface_;
  const DNSServiceDomainEnumReply callback_;
  void* const context_;
  std::string default_domain_;
};

}  // namespace

int DNSServiceRefSockFD(DNSServiceRef reference) { return reference ? reference->fd() : -1; }

DNSServiceErrorType DNSServiceProcessResult(DNSServiceRef reference) {
  return reference ? reference->process() : kDNSServiceErr_BadReference;
}

void DNSServiceRefDeallocate(DNSServiceRef reference) {
  if (reference) reference->close();
}

DNSServiceErrorType DNSServiceBrowse(DNSServiceRef* reference, DNSServiceFlags, uint32_t interface_index,
                                     const char* type, const char* domain, DNSServiceBrowseReply callback,
                                     void* context) {
  // A null domain passes and means the default one. The texts are checked here, before a request
  // exists, because they are later sent over D-Bus.
  if (!type || !callback || !are_texts({type, domain})) return kDNSServiceErr_BadParam;
  if (std::ranges::count(std::string_view(type), ',') > 1) return kDNSServiceErr_BadParam;  // one subtype
  // The lambda runs before open_reference returns, so it can use the arguments by reference. The
  // request copies the texts, which the caller may then free.
  return open_reference(reference, [&] {
    return std::make_unique<ServiceSearch>(interface_index, type, domain, callback, context);
  });
}

DNSServiceErrorType DNSServiceResolve(DNSServiceRef* reference, DNSServiceFlags, uint32_t interface_index,
                                      const char* name, const char* type, const char* domain,
                                      DNSServiceResolveReply callback, void* context) {
  // Unlike for browsing, the domain must not be null, but it may be empty and then means the
  // default one.
  if (!name || !type || !domain || !callback || !are_texts({name, type, domain})) {
    return kDNSServiceErr_BadParam;
  }
  return open_reference(reference, [&] {
    return std::make_unique<Resolution>(interface_index, name, type, domain, callback, context);
  });
}

DNSServiceErrorType DNSServiceQueryRecord(DNSServiceRef* reference, DNSServiceFlags, uint32_t interface_index,
                                          const char* full_name, uint16_t type, uint16_t record_class,
                                          DNSServiceQueryRecordReply callback, void* context) {
  if (!full_name || !callback || !are_texts({full_name})) return kDNSServiceErr_BadParam;
  return open_reference(reference, [&] {
    return std::make_unique<RecordQuery>(interface_index, full_name, type, record_class, callback, context);
  });
}

DNSServiceErrorType DNSServiceEnumerateDomains(DNSServiceRef* reference, DNSServiceFlags flags,
                                               uint32_t interface_index, DNSServiceDomainEnumReply callback,
                                               void* context) {
  if (!callback) return kDNSServiceErr_BadParam;
  return open_reference(
      reference, [&] { return std::make_unique<DomainSearch>(flags, interface_index, callback, context); });
}

int DNSServiceConstructFullName(char* full_name, const char* service, const char* type, const char* domain) {
  // A null service is let through: avahi_service_name_join then joins just the type and the
  // domain.
  if (!full_name || !type || !domain) return kDNSServiceErr_BadParam;
  return dns_sd_error(construct_full_name(full_name, service, type, domain));
}

DNSServiceErrorType DNSServiceReconfirmRecord(DNSServiceFlags, uint32_t, const char*, uint16_t, uint16_t,
                                              uint16_t, const void*) {
  return kDNSServiceErr_Unsupported;
}

DNSServiceErrorType DNSServiceSetDefaultDomainForUser(DNSServiceFlags, const char*) {
  return kDNSServiceErr_Unsupported;
}
