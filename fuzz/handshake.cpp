// Messages of a peer that should prove its account, and may not pass without having done so.

#include "msg/handshake.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

using namespace qvx;

/// The first byte says whether this side challenges the peer. Then each message has a byte for its length;
/// its length field is made right, as the layer below does.
extern "C" int LLVMFuzzerTestOneInput(const char* data, size_t size) {
  if (size == 0) return 0;
  const bool challenges = data[0] & 1;
  Handshake handshake([](std::string&) { return true; });
  slosError error;
  if (handshake.start(&error, challenges ? "/fuzz" : nullptr, Handshake::limit(1)) != clsaretSUCC)
    std::abort();
  for (std::string_view rest(data + 1, size - 1); rest.size() > 1;) {
    const size_t length = std::min(size_t(uint8_t(rest[0])), rest.size() - 1);
    std::string message(rest.substr(1, length));
    rest.remove_prefix(1 + length);
    const auto whole = uint32_t(message.size());
    if (message.size() >= sizeof whole) std::memcpy(message.data(), &whole, sizeof whole);
    const uint32_t result = handshake.take(&error, message);
    if (challenges && (result == clsaretAUTHORIZE || result == clsaretAUTH)) std::abort();
    if (result == clsaretAUTHORIZE) handshake.decide(true);
  }
  return 0;
}
