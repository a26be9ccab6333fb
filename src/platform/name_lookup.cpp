#include "platform/name_lookup.h"

#include <netdb.h>
#include <netinet/in.h>

#include <cerrno>
#include <cstring>
#include <memory>

#include "platform/look_up.h"

namespace qvx {

NameLookup::NameLookup(const char* name, int family) {
  addrinfo wanted{};
  wanted.ai_family = family;
  wanted.ai_socktype = SOCK_STREAM;  // else each address comes once for each type
  addrinfo* found = nullptr;
  {
    const LookUp call;
    errno = 0;
    error = ::getaddrinfo(name, nullptr, &wanted, &found);
  }
  // Without descriptors the C library finds no file of names and says that there is no such name.
  if (error == EAI_NONAME && (errno == EMFILE || errno == ENFILE)) error = EAI_SYSTEM;
  text = error == EAI_SYSTEM ? ::strerrordesc_np(errno) : ::gai_strerror(error);
  if (error != 0) return;
  const std::unique_ptr<addrinfo, decltype(&::freeaddrinfo)> all(found, ::freeaddrinfo);
  for (const addrinfo* one = found; one; one = one->ai_next) {
    HostAddress address{sa_family_t(one->ai_family), {}};
    if (one->ai_family == AF_INET) {
      std::memcpy(address.bytes.data(), &reinterpret_cast<sockaddr_in*>(one->ai_addr)->sin_addr, 4);
    } else if (one->ai_family == AF_INET6) {
      std::memcpy(address.bytes.data(), &reinterpret_cast<sockaddr_in6*>(one->ai_addr)->sin6_addr, 16);
    }
    addresses.push_back(address);
  }
}

}  // namespace qvx
