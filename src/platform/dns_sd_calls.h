#pragma once

#include <avahi-common/address.h>
#include <avahi-common/strlst.h>
#include <net/if.h>

#include <algorithm>
#include <initializer_list>
#include <memory>
#include <new>
#include <string>
#include <string_view>
#include <system_error>
#include <vector>

#include "platform/dns_sd_reference.h"
#include "platform/xml/characters.h"

// What the calls of the DNS-SD interface share.

namespace qvx {

template <class Body>
DNSServiceErrorType answer_dns_sd(Body body) {
  try {
    return body();
  } catch (const std::bad_alloc&) {
    return kDNSServiceErr_NoMemory;
  } catch (const std::system_error&) {  // no descriptors left
    return kDNSServiceErr_NoMemory;
  }
}

/// Makes a request and opens it; it belongs to the caller only when that succeeds.
template <class Make>
DNSServiceErrorType open_reference(DNSServiceRef* out, Make make) {
  if (!out) return kDNSServiceErr_BadParam;
  *out = nullptr;
  return answer_dns_sd([&] {
    std::unique_ptr<_DNSServiceRef_t> request = make();
    const DNSServiceErrorType error = request->open();
    if (error == kDNSServiceErr_NoError) *out = request.release();
    return error;
  });
}

using StringList = std::unique_ptr<AvahiStringList, decltype(&avahi_string_list_free)>;

/// The TXT record of entries, which stand in the reversed order.
inline std::vector<unsigned char> txt_record_of(const StringList& entries) {
  std::vector<unsigned char> record(avahi_string_list_serialize(entries.get(), nullptr, 0));
  record.resize(avahi_string_list_serialize(entries.get(), record.data(), record.size()));
  return record;
}

/// Whether all of these are UTF-8, or null. libdbus ends the process when it is to send something else.
inline bool are_texts(std::initializer_list<const char*> texts) {
  return std::all_of(texts.begin(), texts.end(),
                     [](const char* text) { return !text || xml::is_text(text); });
}

/// "Local only" is the loopback interface: what is published there is seen on this host and on no other.
inline AvahiIfIndex avahi_interface(uint32_t index) {
  if (index == kDNSServiceInterfaceIndexAny) return AVAHI_IF_UNSPEC;
  return static_cast<AvahiIfIndex>(index == kDNSServiceInterfaceIndexLocalOnly ? ::if_nametoindex("lo")
                                                                               : index);
}

/// Callers write names of domains with their last dot, Avahi without. Null is the empty text.
inline std::string without_dot(const char* name) {
  std::string text = name ? name : "";
  if (text.ends_with('.')) text.pop_back();
  return text;
}

/// A subtype as Avahi names it: "_printer._sub._http._tcp".
inline std::string subtype_of(std::string_view subtype, const std::string& type) {
  return std::string(subtype) + "._sub." + type;
}

inline const char* text_or_null(const std::string& text) { return text.empty() ? nullptr : text.c_str(); }

}  // namespace qvx
