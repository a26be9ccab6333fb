// Registering services and single records.

#include <arpa/inet.h>
#include <avahi-client/publish.h>
#include <avahi-common/alternative.h>
#include <avahi-common/domain.h>
#include <avahi-common/error.h>
#include <avahi-common/malloc.h>

#include <map>
#include <memory>
#include <optional>
#include <string>

#include "platform/dns_sd_calls.h"
#include "platform/fork.h"
#include "platform/service_name.h"
#include "platform/text.h"

using namespace qvx;

namespace {

/// The entries of a TXT record, in the reversed order that Avahi publishes them from. Nothing when the record
/// is damaged.
std::optional<StringList> entries_of(uint16_t length, const void* data) {
  // No bytes, or a null pointer with whatever length, leave list null, which is Avahi's form of a
  // list without entries. Only bytes that don't parse count as damaged.
  AvahiStringList* list = nullptr;
  if (length > 0 && data && avahi_string_list_parse(data, length, &list) < 0) return std::nullopt;
  return StringList(list, &avahi_string_list_free);
}

/// A domain name as records hold it. Nothing when it is none.
std::optional<std::string> name_in_record(const char* name) {
  if (!avahi_is_valid_domain_name(name)) return std::nullopt;
  std::string bytes;
  char label[AVAHI_LABEL_MAX];
  // Each label is written as its length and its characters, and a zero ends the name:
  // "printer.local" becomes 7 "printer" 5 "local" 0. Unescaping comes first, so "a\.b" is one
  // label of length 3. A label has at most 63 bytes, so its length fits one byte.
  while (*name && avahi_unescape_label(&name, label, sizeof label)) {
    bytes += static_cast<char>(std::char_traits<char>::length(label));
    bytes += label;
  }
  return bytes + '\0';
}

// Publishes one service through an Avahi entry group. add fills and commits the group: first from
// start, then again after a name conflict or when the responder is running again. The caller hears
// of it when a name is established that wasn't reported last, or when something fails.
class Registration : public _DNSServiceRef_t {
 public:
  Registration(DNSServiceFlags flags, uint32_t interface_index, const char* name, const char* type,
               const char* domain, const char* host, uint16_t port, StringList txt,
               DNSServiceRegisterReply callback, void* context)
      : may_rename_(!(flags & kDNSServiceFlagsNoAutoRename)),
        interface_(avahi_interface(interface_index)),
        name_(name ? name : ""),
        domain_(without_dot(domain)),
        host_(without_dot(host)),
        port_(port),
        txt_(std::move(txt)),
        callback_(callback),
        context_(context) {
    // "_http._tcp,_printer,_scanner" is split into the type "_http._tcp" and the subtypes
    // "_printer,_scanner", which add takes apart later.
    std::string_view rest = type;
    type_ = without_dot(std::string(take_field(rest, ',')).c_str());
    subtypes_ = rest;
  }

  DNSServiceErrorType update(StringList txt) {
    // An entry group ends with its client, so without a client group_ must not be used.
    if (!has_client()) return kDNSServiceErr_Unknown;
    // Kept even if the update fails, because a later add publishes the service anew from txt_. The
    // name in the call below is the current one, perhaps changed by rename.
    txt_ = std::move(txt);
    const int error = avahi_entry_group_update_service_txt_strlst(group_, interface_, AVAHI_PROTO_UNSPEC,
                                                                  AvahiPublishFlags(0), name_.c_str(),
                                                                  type_.c_str(), domain_.c_str(), txt_.get());
    return dns_sd_error(error);
  }

 protected:
  DNSServiceErrorType start() override {
    // Both are filled only while empty. A service named after the host thus keeps that name when
    // the host's name changes later.
    if (!complete(name_, avahi_client_get_host_name) || !complete(domain_, avahi_client_get_domain_name)) {
      return last_error();
    }
    group_ = avahi_entry_group_new(client_, group_changed, this);
    return group_ ? add() : last_error();
  }

  /// The host's name is part of what is published, so it's published anew when the responder has found one.
  void responder_changed(AvahiClientState state) override {
    // The client can report its state before start has made the group; then there is nothing to
    // publish anew.
    if (!group_) return;
    if (state != AVAHI_CLIENT_S_RUNNING) {
      // Takes back the records that point to the old host name. The group itself stays, and its
      // being empty is the sign for the next branch to fill it.
      avahi_entry_group_reset(group_);
    } else if (avahi_entry_group_is_empty(group_)) {
      // Success isn't reported here: group_changed does that once the group is established.
      in_callback([this] { report_failure(add()); });
    }
  }

 private:
  /// Takes what the caller left out from the responder, if that tells it.
  bool complete(std::string& text, const char* (*own)(AvahiClient*)) {
    if (!text.empty()) return true;
    const char* const name = own(client_);
    if (name) text = name;
    return name;
  }

  DNSServiceErrorType add() {
    int error;
    // Avahi returns a collision at once when this host itself already publishes the name.
    // Conflicts with other hosts show up only after the commit, in group_changed.
    while ((error = add_service()) == AVAHI_ERR_COLLISION && may_rename_) {
      // add_single_records may have put some records into the group before the one that collided,
      // so it's emptied before the next attempt.
      avahi_entry_group_reset(group_);
      rename();
    }
    std::string_view subtypes = subtypes_;
    // Subtypes point to the service by name, so they are added after the loop has settled on one.
    // For "_printer" of "_http._tcp" the entry is "_printer._sub._http._tcp".
    while (error >= 0 && !subtypes.empty()) {
      const std::string subtype = subtype_of(take_field(subtypes, ','), type_);
      error = avahi_entry_group_add_service_subtype(group_, interface_, AVAHI_PROTO_UNSPEC,
                                                    AvahiPublishFlags(0), name_.c_str(), type_.c_str(),
                                                    domain_.c_str(), subtype.c_str());
    }
    // Avahi publishes nothing of the group before this, so the service and its subtypes appear
    // together.
    if (error >= 0) error = avahi_entry_group_commit(group_);
    return dns_sd_error(error);
  }

  /// Avahi takes whole services only for hosts with a domain.
  int add_service() {
    // "printer.local" goes the usual way, while "printer" has one label only and needs single
    // records. An empty host means this one and is passed on as null.
    if (!host_.empty() && !avahi_is_valid_fqdn(host_.c_str())) return add_single_records();
    return avahi_entry_group_add_service_strlst(group_, interface_, AVAHI_PROTO_UNSPEC, AvahiPublishFlags(0),
                                                name_.c_str(), type_.c_str(), domain_.c_str(),
                                                text_or_null(host_), port_, txt_.get());
  }

  // Builds by hand what Avahi would make of a service: its server and text records, the pointer
  // from its type by which searches find it, and the pointer that lists the type among all types.
  int add_single_records() {
    constexpr uint32_t kHostTime = 120, kTime = 75 * 60;  // seconds, as Avahi has them
    constexpr uint16_t kPointer = 12, kText = 16, kServer = 33;
    const std::string type = type_ + "." + domain_, all_types = "_services._dns-sd._udp." + domain_;
    char service[AVAHI_DOMAIN_NAME_MAX];
    if (const int error =
            avahi_service_name_join(service, sizeof service, name_.c_str(), type_.c_str(), domain_.c_str())) {
      return error;
    }
    const auto host = name_in_record(host_.c_str());
    if (!host) return AVAHI_ERR_INVALID_HOST_NAME;
    // Priority and weight, both 0, then the port with its high byte first: 8080 ends in 0x1F 0x90.
    // The size is given when this becomes a string, which would otherwise end at the first zero.
    const char server[] = {0, 0, 0, 0, static_cast<char>(port_ >> 8), static_cast<char>(port_)};
    const auto text = txt_record_of(txt_);
    const struct {
      const char* name;
      uint16_t type;
      uint32_t time;
      std::string data;
    } records[] = {{service, kServer, kHostTime, std::string(server, sizeof server) + *host},
                   {service, kText, kTime, std::string(text.begin(), text.end())},
                   {type.c_str(), kPointer, kTime, name_in_record(service).value()},
                   {all_types.c_str(), kPointer, kTime, name_in_record(type.c_str()).value()}};
    for (const auto& record : records) {
      // Many services share the name of a pointer record, so it must not be claimed as unique.
      // Server and text records belong to this service alone; claiming them makes Avahi look for
      // conflicts, which lead to a new name.
      const auto flags = record.type == kPointer ? AvahiPublishFlags(0) : AVAHI_PUBLISH_UNIQUE;
      const int error =
          avahi_entry_group_add_record(group_, interface_, AVAHI_PROTO_UNSPEC, flags, record.name, 1,
                                       record.type, record.time, record.data.data(), record.data.size());
      if (error < 0) return error;
    }
    return AVAHI_OK;
  }

  // Avahi counts up: "Printer" becomes "Printer #2", then "Printer #3". The text comes from
  // Avahi's allocator and has to go back through avahi_free.
  void rename() {
    char* other = avahi_alternative_service_name(name_.c_str());
    if (!other) throw std::bad_alloc();
    name_ = other;
    avahi_free(other);
  }

  /// Avahi calls this for the first time inside avahi_entry_group_new.
  static void group_changed(AvahiEntryGroup* group, AvahiEntryGroupState state, void* argument) {
    auto* self = static_cast<Registration*>(argument);
    self->in_callback([&] {
      if (state == AVAHI_ENTRY_GROUP_ESTABLISHED) {
        // reported_ is empty at first, so the first success is told. After a change of the host's
        // name the service's name is the same and nothing is told; after a rename it differs and
        // the caller hears the new one.
        if (self->reported_ == self->name_) return;  // published anew, nothing that callers would notice
        self->reported_ = self->name_;
        self->report(kDNSServiceErr_NoError);
      } else if (state == AVAHI_ENTRY_GROUP_FAILURE) {
        self->report_failure(dns_sd_error(avahi_client_errno(avahi_entry_group_get_client(group))));
      } else if (state == AVAHI_ENTRY_GROUP_COLLISION) {
        // Without permission to rename, the conflict is told and nothing is tried again.
        if (!self->may_rename_) return self->report(kDNSServiceErr_NameConflict);
        // The new name must be there before add, and the group empty, or the old entries would
        // stand beside the new ones. If add succeeds, the next established state reports the new
        // name.
        self->rename();
        avahi_entry_group_reset(group);
        self->report_failure(self->add());
      }
    });
  }

  void report_failure(DNSServiceErrorType error) {
    if (error != kDNSServiceErr_NoError) report(error);
  }

  void report(DNSServiceErrorType error) {
    // Callers may register without a callback.
    if (!callback_) return;
    // The name is copied as it is now; a rename before delivery doesn't change what this reply
    // says.
    queue([this, error, name = name_, type = type_ + ".", domain = domain_ + "."](DNSServiceFlags) {
      callback_(this, 0, error, name.c_str(), type.c_str(), domain.c_str(), context_);
    });
  }

  const bool may_rename_;
  const AvahiIfIndex interface_;
  std::string name_, type_, subtypes_, domain_;
  const std::string host_;
  const uint16_t port_;
  // In the order that entries_of gives. Kept for the whole registration, since publishing anew
  // needs it.
  StringList txt_;
  const DNSServiceRegisterReply callback_;
  void* const context_;

  // Null until start has made it, also during the first call of group_changed.
  AvahiEntryGroup* group_ = nullptr;
  std::string reported_;
};

// Holds records that are registered one by one. Each has its own entry group, so it can be
// published, fail and be removed without touching the others.
class Connection : public _DNSServiceRef_t {
 public:
  DNSServiceErrorType add(DNSRecordRef* out, DNSServiceFlags flags, uint32_t interface_index,
                          const char* name, uint16_t type, uint16_t record_class, uint16_t length,
                          const void* data, uint32_t ttl, DNSServiceRegisterRecordReply callback,
                          void* context);
  DNSServiceErrorType remove(DNSRecordRef record);

 private:
  static void record_changed(AvahiEntryGroup* group, AvahiEntryGroupState state, void* record);

  // Owns the records. The key is the handle that callers hold, so a handle that isn't in here is
  // refused without reading through it.
  std::map<DNSRecordRef, std::shared_ptr<_DNSRecordRef_t>> records_;
};

}  // namespace

struct _DNSRecordRef_t {
  Connection* connection;
  DNSServiceRegisterRecordReply callback;
  void* context;
  std::weak_ptr<_DNSRecordRef_t> self;  // tells queued replies whether the record still exists
  AvahiEntryGroup* group = nullptr;
};

DNSServiceErrorType Connection::add(DNSRecordRef* out, DNSServiceFlags flags, uint32_t interface_index,
                                    const char* name, uint16_t type, uint16_t record_class, uint16_t length,
                                    const void* data, uint32_t ttl, DNSServiceRegisterRecordReply callback,
                                    void* context) {
  if (!has_client()) return kDNSServiceErr_Unknown;
  const std::shared_ptr<_DNSRecordRef_t> record(new _DNSRecordRef_t{this, callback, context, {}});
  // Set before the group exists, because record_changed, which Avahi can call from inside
  // avahi_entry_group_new, copies it into replies.
  record->self = record;
  records_.emplace(record.get(), record);
  record->group = avahi_entry_group_new(client_, record_changed, record.get());
  int error = record->group ? 0 : avahi_client_errno(client_);
  if (error >= 0) {
    error = avahi_entry_group_add_record(
        record->group, avahi_interface(interface_index), AVAHI_PROTO_UNSPEC,
        flags & kDNSServiceFlagsUnique ? AVAHI_PUBLISH_UNIQUE : AvahiPublishFlags(0),
        without_dot(name).c_str(), record_class, type, ttl, data, length);
  }
  if (error >= 0) error = avahi_entry_group_commit(record->group);
  if (error < 0) {
    // Takes the record out of the map and frees its group, if there is one. The local pointer
    // keeps the record alive until the return, and the caller's handle is written only on success.
    remove(record.get());
    return dns_sd_error(error);
  }
  *out = record.get();
  return kDNSServiceErr_NoError;
}

DNSServiceErrorType Connection::remove(DNSRecordRef record) {
  // The extracted node keeps the record alive while its group is freed; it ends with this
  // function, and replies still queued for it then find nothing. Null and handles already removed
  // aren't in the map.
  const auto node = records_.extract(record);
  if (!node) return kDNSServiceErr_BadReference;
  // There is no group when making it failed, and when the client is gone its groups went with it.
  // The record is out of the map in both cases.
  if (!node.mapped()->group || !has_client()) return kDNSServiceErr_NoError;
  return dns_sd_error(avahi_entry_group_free(node.mapped()->group));
}

void Connection::record_changed(AvahiEntryGroup* group, AvahiEntryGroupState state, void* argument) {
  auto* record = static_cast<DNSRecordRef>(argument);
  DNSServiceErrorType error;
  if (state == AVAHI_ENTRY_GROUP_ESTABLISHED) {
    error = kDNSServiceErr_NoError;
  } else if (state == AVAHI_ENTRY_GROUP_COLLISION) {
    error = kDNSServiceErr_NameConflict;
  } else if (state == AVAHI_ENTRY_GROUP_FAILURE) {
    error = dns_sd_error(avahi_client_errno(avahi_entry_group_get_client(group)));
  } else {
    // The states before the outcome, uncommitted and registering, are not told.
    return;
  }
  Connection* connection = record->connection;
  connection->in_callback([&] {
    // The record may be removed while the reply waits, so the reply holds it weakly and looks
    // again at delivery. The lock then keeps it alive through the callback, even if the callback
    // removes it.
    connection->queue([connection, error, weak = record->self](DNSServiceFlags) {
      const auto living = weak.lock();
      if (living && living->callback) {
        living->callback(connection, living.get(), 0, error, living->context);
      }
    });
  });
}

DNSServiceErrorType DNSServiceCreateConnection(DNSServiceRef* reference) {
  return open_reference(reference, [] { return std::make_unique<Connection>(); });
}

DNSServiceErrorType DNSServiceRegisterRecord(DNSServiceRef reference, DNSRecordRef* record,
                                             DNSServiceFlags flags, uint32_t interface_index,
                                             const char* full_name, uint16_t type, uint16_t record_class,
                                             uint16_t length, const void* data, uint32_t ttl,
                                             DNSServiceRegisterRecordReply callback, void* context) {
  if (!record || !full_name || !are_texts({full_name})) return kDNSServiceErr_BadParam;
  // Gives null for a null reference as well as for a request of another kind, such as a search.
  auto* connection = dynamic_cast<Connection*>(reference);
  if (!connection) return kDNSServiceErr_BadReference;
  return answer_dns_sd([&] {
    const NoFork no_fork(ForeignCode::dbus);
    return connection->add(record, flags, interface_index, full_name, type, record_class, length, data, ttl,
                           callback, context);
  });
}

DNSServiceErrorType DNSServiceRemoveRecord(DNSServiceRef reference, DNSRecordRef record, DNSServiceFlags) {
  auto* connection = dynamic_cast<Connection*>(reference);
  const NoFork no_fork(ForeignCode::dbus);
  return connection ? connection->remove(record) : kDNSServiceErr_BadReference;
}

DNSServiceErrorType DNSServiceRegister(DNSServiceRef* reference, DNSServiceFlags flags,
                                       uint32_t interface_index, const char* name, const char* type,
                                       const char* domain, const char* host, uint16_t port,
                                       uint16_t txt_length, const void* txt_record,
                                       DNSServiceRegisterReply callback, void* context) {
  // Parsed before the checks, since a damaged record is one of the reasons to refuse. A missing
  // name is checked as the empty text and later replaced by the host's name.
  auto txt = entries_of(txt_length, txt_record);
  if (!type || !txt || !are_texts({name, type, domain, host}) || !is_service_name(name ? name : "")) {
    return kDNSServiceErr_BadParam;
  }
  return open_reference(reference, [&] {
    // Callers give the port in network byte order; Registration needs the host's order, for Avahi
    // and for shifting out the bytes of a server record. The entries can be moved because the
    // lambda runs just once.
    return std::make_unique<Registration>(flags, interface_index, name, type, domain, host, ntohs(port),
                                          std::move(*txt), callback, context);
  });
}

DNSServiceErrorType DNSServiceUpdateRecord(DNSServiceRef reference, DNSRecordRef record, DNSServiceFlags,
                                           uint16_t length, const void* data, uint32_t) {
  auto* registration = dynamic_cast<Registration*>(reference);
  // Only the TXT record of a registered service can be changed, and a null record stands for it.
  // Records of a Connection are refused.
  if (!registration || record) return kDNSServiceErr_Unsupported;
  auto txt = entries_of(length, data);
  const NoFork no_fork(ForeignCode::dbus);
  return txt ? registration->update(std::move(*txt)) : kDNSServiceErr_BadParam;
}

DNSServiceErrorType DNSServiceAddRecord(DNSServiceRef, DNSRecordRef*, DNSServiceFlags, uint16_t, uint16_t,
                                        const void*, uint32_t) {
  return kDNSServiceErr_Unsupported;
}
