// The provider's requests.

#include <arpa/inet.h>

#include <algorithm>

#include "platform/text.h"
#include "rd/dns_sd_provider.h"
#include "rd/words.h"

namespace qvx::rd {
namespace {

constexpr size_t kLongestType = 14, kLongestName = 64, kLongestEntry = 255;
constexpr uint32_t kNameTooLong = 68;

const char* or_null(const std::string& text) { return text.empty() ? nullptr : text.c_str(); }

uint32_t interface_of(const Identifier& identifier) {
  const auto& local = identifier.fields[RDSIT_LOCALHOST_ONLY];
  return local && to_boolean(*local).value_or(false) ? kDNSServiceInterfaceIndexLocalOnly
                                                     : kDNSServiceInterfaceIndexAny;
}

bool is_label(std::string_view text) {
  const auto is_allowed = [](char c) { return is_letter(c) || is_digit(c) || c == '-'; };
  return !text.empty() && text.front() != '-' && text.back() != '-' &&
         std::all_of(text.begin(), text.end(), is_allowed);
}

}  // namespace

const DnsSdProvider::Row& DnsSdProvider::row(Request request) {
  static constexpr Row kRows[] = {
      {"none", "", "", "", nullptr},
      {"find_types", "DNSServiceBrowse", "srd_appleFindServiceTypes", "3699",
       [](Operation& operation, uint32_t interface_index) {
         return dns_sd().browse(&operation.reference, 0, interface_index, "_services._dns-sd._udp", nullptr,
                                srd_appleTCB, &operation);
       }},
      {"find_services", "DNSServiceBrowse", "srd_appleFindServers", "4099",
       [](Operation& operation, uint32_t interface_index) {
         return dns_sd().browse(&operation.reference, 0, interface_index, operation.type.c_str(), nullptr,
                                srd_appleICB, &operation);
       }},
      {"resolve_service", "DNSServiceResolve", "srd_appleFindDetails", "4368",
       [](Operation& operation, uint32_t) {
         const char* domain = operation.domain.empty() ? "local." : operation.domain.c_str();
         return dns_sd().resolve(&operation.reference, 0, 0, operation.service_name.c_str(),
                                 operation.type.c_str(), domain, srd_appleDCB, &operation);
       }},
      {"register_domains", "DNSServiceRegister", "srd_appleAllReg", "3408",
       [](Operation& operation, uint32_t interface_index) {
         return dns_sd().register_service(
             &operation.reference, 0, interface_index, operation.service_name.c_str(), operation.type.c_str(),
             or_null(operation.domain), or_null(operation.host), htons(operation.port),
             static_cast<uint16_t>(operation.txt_record.size()), operation.txt_record.data(), srd_appleRCB,
             &operation);
       }}};
  return kRows[static_cast<int>(request)];
}

uint32_t DnsSdProvider::validate(Identifier& identifier, uint32_t operation) {
  constexpr char kFunction[] = "srd_apple_cxValidateSi";
  context_.trace(kFunction, 3, "called\n");
  auto& fields = identifier.fields;
  const auto refuse = [&](uint32_t code, const auto&... parameters) {
    return context_.record_for(this, "RDE", kFunction, code, parameters...);
  };
  if (identifier.text_or(RDSIT_NETPROTO, "").empty()) fields[RDSIT_NETPROTO] = "tcp";
  if (operation != RDOP_REGISTER && operation != RDOP_UNREGISTER && operation != RDOP_FIND_SERVERS) {
    return RDRET_OK;
  }

  // "type", "type.protocol" or "type.protocol.local."
  if (!fields[RDSIT_SRVTYPE]) {
    refuse(RDRET_ADDRESS_NO_SERVICE_TYPE);
    return RDRET_NOTSET;
  }
  const std::string text = *fields[RDSIT_SRVTYPE];
  std::string_view rest = text;
  const bool has_protocol = rest.find('.') != std::string_view::npos;
  const std::string type(take_field(rest, '.'));
  const std::string protocol(take_field(rest, '.'));
  const std::string whole = has_protocol ? type + "." + protocol : type;
  if (!is_label(type) || !(text == whole || (has_protocol && iequals(text, whole + ".local.")))) {
    return refuse(RDRET_APPLE_INV_SERVICE_TYPE, text);
  }
  if (has_protocol && protocol.empty()) return refuse(RDRET_ADDRESS_NO_PROTOCOL);
  if (type.size() > kLongestType) {
    return refuse(RDRET_SERVICE_TYPE_TOO_LONG, type, static_cast<int64_t>(type.size()),
                  static_cast<int64_t>(kLongestType));
  }
  context_.trace("srd_appleValidateServiceType", 5, "service type: \"%s\"\n", type.c_str());
  fields[RDSIT_SRVTYPE] = type;
  const std::string wanted = has_protocol ? protocol : *fields[RDSIT_NETPROTO];
  const char* const supported[] = {"tcp", "udp", nullptr};
  if (const uint32_t error = rd_cxProviderValidateProtocol(context_.handle, wanted.c_str(), supported)) {
    return error;
  }
  context_.trace("srd_appleValidateProtocol", 5, "protocol: \"%s\"\n", wanted.c_str());
  fields[RDSIT_NETPROTO] = wanted;
  if (operation == RDOP_REGISTER && !fields[RDSIT_PORT]) return refuse(RDRET_ADDRESS_NO_PORT_NUMBER);
  return RDRET_OK;
}

uint32_t DnsSdProvider::operate(Identifier& identifier, uint32_t operation, Instance& instance) {
  constexpr char kFunction[] = "srd_apple_cxOperate";
  if (!has_room(kFunction)) return RDRET_PROVIDER_ERR;
  const auto object = std::make_shared<Operation>();
  object->provider = this;
  object->identifier.reset(clone(identifier));
  object->instance = &instance;
  object->operation = operation;
  operations_.push_back(object);
  const uint32_t result = begin(*object);
  context_.trace(kFunction, 3, "%s called, returning %s, FD %d\n", operation_name(operation),
                 rdret_ToString(result), object->reference ? dns_sd().socket(object->reference) : -1);
  if (result != RDRET_OK) {
    release(*object);
    return result;
  }
  instance.rdoi_SetOperated(*this, object);
  object->operated = true;
  return RDRET_OK;
}

bool DnsSdProvider::has_room(const char* location) {
  if (references_ < kMostReferences) return true;
  context_.trace(location, 0,
                 "ERROR: EXCEEDED MAXCONNECTS - srd_apple client exceeded maximum number of opened DNS-SD "
                 "connections (%u). Call returns error.\n",
                 references_);
  return false;
}

void DnsSdProvider::release(ProviderObject& object) {
  constexpr char kFunction[] = "srd_apple_poiDestroy";
  auto& operation = static_cast<Operation&>(object);
  void* const address = &operation;
  context_.trace(kFunction, 5, "%p called\n", address);
  if (operation.request != Request::none) context_.trace(kFunction, 5, "stopping operation\n");
  close(operation);
  context_.trace(kFunction, 6, "really destroying %p\n", address);
  std::erase_if(operations_, [&](const OperationPtr& entry) { return entry.get() == &operation; });
}

/// Ends the request. The responder withdraws a service with its reference.
void DnsSdProvider::close(Operation& operation) {
  if (operation.request == Request::publish) operation.operation = RDOP_UNREGISTER;
  operation.request = Request::none;
  if (!operation.reference) return;
  dns_sd().deallocate(std::exchange(operation.reference, nullptr));
  --references_;
}

uint32_t DnsSdProvider::originator(const ProviderObject& object, uint32_t& source) const {
  const int32_t index = static_cast<const Operation&>(object).interface_index;
  context_.trace("srd_apple_poiGetOriginator", 5, "%p called - itfidx=%d\n",
                 static_cast<const void*>(&object), index);
  source = static_cast<uint32_t>(index);
  return index == -1 ? RDRET_NOTSET : RDRET_OK;
}

/// What a request tells of the service.
uint32_t DnsSdProvider::srd_appleMakeRegData(Operation& operation) {
  const Identifier& identifier = *operation.identifier;
  const std::string service_type = identifier.text_or(RDSIT_SRVTYPE, "");
  if (service_type.empty()) return RDRET_NOTSET;
  const std::string protocol = identifier.text_or(RDSIT_NETPROTO, "tcp");
  context_.trace("srd_appleMakeType", 6, "type: \"%s\" protocol \"%s\"\n", service_type.c_str(),
                 protocol.c_str());
  operation.type = "_" + service_type + "._" + protocol;
  context_.trace("srd_appleMakeType", 6, "return string: \"%s\"\n", operation.type.c_str());
  if (operation.operation == RDOP_FIND_SERVERS) return RDRET_OK;

  operation.service_name = identifier.text_or(RDSIT_UNIVPART, "");
  if (operation.service_name.empty()) operation.service_name = service_type;
  const size_t length = operation.service_name.size();
  if (length > kLongestName) {
    return context_.record_for(this, "RDE", __func__, kNameTooLong, operation.service_name,
                               static_cast<int64_t>(length), static_cast<int64_t>(kLongestName));
  }
  operation.domain = identifier.text_or(RDSIT_DOMAIN, "");
  operation.host = identifier.text_or(RDSIT_HOST, "");
  const std::string port = identifier.text_or(RDSIT_PORT, "0");
  operation.port = to_number<uint16_t>(port).value_or(0);
  if (operation.operation == RDOP_REGISTER && operation.port == 0) {
    context_.trace("srd_appleAllReg", 0, "port is zero - returning error %d.\n",
                   RDRET_ADDRESS_BAD_PORT_NUMBER);
    return context_.record_for(this, "RDE", "srd_appleAllReg", RDRET_ADDRESS_BAD_PORT_NUMBER, port);
  }

  std::array<char, kDNSServiceMaxDomainName> full_name;
  const int error =
      dns_sd().construct_full_name(full_name.data(), operation.service_name.c_str(), operation.type.c_str(),
                                   operation.domain.empty() ? "local." : operation.domain.c_str());
  if (error) return srd_applePDErr(error, "DNSServiceConstructFullName");
  context_.trace(__func__, 6,
                 "\n    Service name: \"%s\"\n    Type:         \"%s\"\n    Full name:    \"%s\"\n"
                 "    Domain:       \"%s\"\n    Host:         \"%s\"\n",
                 operation.service_name.c_str(), operation.type.c_str(), full_name.data(),
                 operation.domain.c_str(), operation.host.c_str());
  return RDRET_OK;
}

uint32_t DnsSdProvider::make_txt_record(Operation& operation) {
  constexpr char kFunction[] = "srd_appleAddAttr";
  std::string list;  // for the trace
  for (const Element* element : operation.identifier->attributes->items) {
    const std::string &name = *element->first, value = element->second.value_or("");
    const std::string entry = name + "=" + value;
    const auto length = static_cast<unsigned>(entry.size());
    if (length > kLongestEntry) {
      context_.trace(kFunction, 0, "Length %u (%u + %u + 1) is larger than maximum (%u).\n", length,
                     unsigned(name.size()), unsigned(value.size()), unsigned(kLongestEntry));
      return context_.record_for(this, "RDE", kFunction, RDRET_ADDRESS_BAD_ATTRIBUTE, name);
    }
    operation.txt_record += static_cast<char>(length);
    operation.txt_record += entry;
    context_.trace(kFunction, 3, "Added attribute length: %u \"%s\"=\"%s\"\n", length, name.c_str(),
                   value.c_str());
    list += format(" length: %u attribute: \"%s\"\n", length, entry.c_str());
  }
  if (operation.txt_record.size() > UINT16_MAX) {
    return context_.record_for(this, "RDE", kFunction, RDRET_ADDRESS_BAD_ATTRIBUTE, "");
  }
  context_.trace("srd_appleTraceRegistration", 5,
                 "Registering name \"%s\" type \"%s\" domain \"%s\" host \"%s\" port %u\nattributes\n%s\n",
                 operation.service_name.c_str(), operation.type.c_str(), operation.domain.c_str(),
                 operation.host.c_str(), operation.port, list.c_str());
  return RDRET_OK;
}

/// Withdraws the registration that the identifier names. Its object stays until its own instance ends.
uint32_t DnsSdProvider::srd_appleUnregister(Operation& operation) {
  constexpr char kSearch[] = "srd_appleFindExistingPoi";
  context_.trace(__func__, 3, "called\n");
  const auto found = std::find_if(operations_.begin(), operations_.end(), [&](const OperationPtr& entry) {
    return entry->operation == RDOP_REGISTER && entry->request == Request::publish &&
           matches(*operation.identifier, *entry->identifier, false);
  });
  if (found == operations_.end()) {
    context_.trace(kSearch, 5, "no match found - setting error to %u.\n", RDRET_ADDRESS_DOES_NOT_EXIST);
    return context_.record_for(this, "RDE", __func__, RDRET_ADDRESS_DOES_NOT_EXIST,
                               operation.identifier->text_or(RDSIT_ORIGURL, ""));
  }
  context_.trace(kSearch, 5, "match found.\n");
  const OperationPtr registration = *found;
  close(*registration);
  if (registration->active) wait_for_withdrawal();
  return RDRET_OK;
}

uint32_t DnsSdProvider::begin(Operation& operation) {
  const uint32_t kind = operation.operation;
  if (kind == RDOP_CONFIRM) {
    context_.trace("srd_appleConfirm", 3, "called\n");
    return RDRET_OK;
  }
  if (kind == RDOP_FIND_SERVICE_TYPES) return request(operation, Request::find_types);
  if (const uint32_t error = srd_appleMakeRegData(operation)) return error;
  if (kind == RDOP_FIND_SERVERS) return request(operation, Request::find_servers);
  if (kind == RDOP_FIND_DETAILS) return request(operation, Request::resolve);
  if (kind == RDOP_UNREGISTER) return srd_appleUnregister(operation);
  if (const uint32_t error = make_txt_record(operation)) return error;
  return request(operation, Request::publish);
}

uint32_t DnsSdProvider::request(Operation& operation, Request request) {
  const Row& row = DnsSdProvider::row(request);
  if (request != Request::publish) context_.trace(row.location, 3, "called\n");
  if (request == Request::find_servers) {
    context_.trace(row.location, 5, "Browsing for \"%s\"\n", operation.type.c_str());
  } else if (request == Request::resolve) {
    context_.trace(row.location, 6, "\nService: \"%s\"\nType: \"%s\"\nDomain:  \"%s\"\n",
                   operation.service_name.c_str(), operation.type.c_str(), operation.domain.c_str());
  }
  while (true) {
    srd_apple_conevent(Event::needed);
    if (last_error_ != kDNSServiceErr_NoError) {
      return context_.stopped ? RDRET_INTR : RDRET_PROVIDER_NOT_FOUND;
    }
    if (!has_room(row.location)) return RDRET_PROVIDER_ERR;  // others were begun again meanwhile
    operation.request = request;
    const uint32_t start = context_.clock();
    const DNSServiceErrorType error = issue(operation);
    if (error == kDNSServiceErr_NoError) return RDRET_OK;
    operation.request = Request::none;  // so that a new connection doesn't make it too
    if (!srd_apple_concheck(error, start, row.location, row.tag)) return srd_applePDErr(error, row.call);
    if (context_.stopped) return RDRET_INTR;
  }
}

DNSServiceErrorType DnsSdProvider::issue(Operation& operation) {
  const DNSServiceErrorType error =
      row(operation.request).issue(operation, interface_of(*operation.identifier));
  if (error == kDNSServiceErr_NoError) {
    ++references_;
  } else {
    operation.reference = nullptr;
  }
  return error;
}

/// Reads what the responder has sent for the operation; this calls the reply handlers.
void DnsSdProvider::process(Operation& operation) {
  operation.instance->rdoi_SetWorked();
  operation.reply_flags = 0;
  const DNSServiceErrorType error = dns_sd().process(operation.reference);
  if (error == kDNSServiceErr_NoError) return;
  context_.trace("srd_apple_cxWork", 6, "POI %p DNSServiceProcessResult %d\n", static_cast<void*>(&operation),
                 int(error));
  const bool lost = error == kDNSServiceErr_Unknown;
  const bool again = srd_apple_concheck(error, context_.clock(), "srd_apple_cxWork", "1227");
  if (lost) {
    if (!again) srd_applePDErr(error, "DNSServiceProcessResult");
    return;
  }
  close(operation);  // it would fail each time
  fail(operation, error);
}

}  // namespace qvx::rd
