#include "profile/document/network_uses.h"

#include <algorithm>
#include <cstring>

#include "platform/split.h"
#include "platform/text.h"
#include "profile/core/calls.h"
#include "qvx/clskiveo_network.h"

namespace qvx::profile {
namespace {

struct Use {
  std::string_view name;
  uint64_t bit;
};

/// The first name of a bit is the one that is written.
constexpr Use kUses[] = {
    {"cluster_interconnect", CLSKIVEO_NET_INTERCONNECT},
    {"private", CLSKIVEO_NET_INTERCONNECT},
    {"public", CLSKIVEO_NET_PUBLIC},
    {"storage", CLSKIVEO_NET_STORAGE},
};

}  // namespace

NetworkUses read_uses(std::string_view names) {
  NetworkUses uses;
  for (const std::string& name : split(names, ",")) {
    const Use* const use =
        std::ranges::find_if(kUses, [&](const Use& known) { return iequals(known.name, name); });
    if (use == std::end(kUses)) {
      uses.has_unknown = true;
    } else {
      uses.bits |= use->bit;
    }
  }
  return uses;
}

std::optional<std::string> names_of_uses(uint64_t bits) {
  std::string names;
  for (const Use& use : kUses) {
    if (!(bits & use.bit)) continue;
    if (!names.empty()) names += ',';
    names += use.name;
    bits &= ~use.bit;
  }
  if (bits) return std::nullopt;
  return names;
}

}  // namespace qvx::profile

using namespace qvx;
using namespace qvx::profile;

uint32_t clskiveox_netUseNames2Types(clskiveocx* context, const char* names, uint64_t* use) {
  look_up<Context>(context);
  *use = 0;
  return result_of([&]() -> uint32_t {
    const NetworkUses uses = read_uses(names ? names : "");
    *use = uses.bits;
    return uses.has_unknown ? CLSKIVEO_UNSUPPORTED : CLSKIVEO_OK;
  });
}

uint32_t clskiveox_netUseTypes2Names(clskiveocx* handle, uint64_t use, uint64_t* length, char* buffer) {
  constexpr uint64_t kWritten = CLSKIVEO_NET_INTERCONNECT | CLSKIVEO_NET_PUBLIC;
  const auto context = look_up<Context>(handle);
  if (!length) return CLSKIVEO_ERR;
  const uint64_t size = std::exchange(*length, 0);
  if (const uint64_t excess = use & ~kWritten) {
    KIVEO_TRACE(*context, 3, "excess bits in netuse type (0x%0x/0x%0x)", unsigned(excess >> 32),
                unsigned(excess));
    return CLSKIVEO_UNSUPPORTED;
  }
  if (!buffer) return CLSKIVEO_OK;
  return result_of([&]() -> uint32_t {
    const std::string names = *names_of_uses(use);
    if (!names.empty()) *length = names.size() + 1;
    if (put(buffer, size, names)) return CLSKIVEO_OK;
    // Only whole names are left in the buffer.
    const std::string_view first = std::string_view(names).substr(0, names.find(','));
    put(buffer, size, first.size() < size ? first : "");
    return CLSKIVEO_BUFSIZ;
  });
}
