#include "css/manager/vendor.h"

#include "css/daemon/failure.h"
#include "platform/thread_id.h"
#include "qvx/skgxn.h"

namespace qvx::css {
namespace {

enum Size : uint32_t { kContext = 1, kMemberContext = 2 };
constexpr uint32_t kMemberLimit = 2;  // an attribute
constexpr int32_t kNotReady = 5;      // a category

void check_version(slosError* error) {
  const uint32_t wanted[] = {2, 0};
  uint32_t own[2] = {};
  char text[1024] = "";
  if (skgxnever(error, wanted, own, text, sizeof text, nullptr)) {
    text[sizeof text - 1] = '\0';
    CSS_TRACE(2, "clsssinit: SKGXN ver (%d %d %s)\n", int(own[0]), int(own[1]), text);
    return;
  }
  CSS_FAIL(CLSSRET_VENDOR, "clsssinit: skgxnever failed - (%d %s), cver(%d %d) over(%d %d)\n",
           error->category, error->operation, int(wanted[0]), int(wanted[1]), int(own[0]), int(own[1]));
}

}  // namespace

bool Vendor::is_there() {
  slosError error{};
  return skgxnqtsz(&error, kContext, nullptr, nullptr) != 0;
}

Vendor::Vendor(slosError* error, const clsssfunctions& functions, void* functions_context)
    : member_context_size(skgxnqtsz(error, kMemberContext, nullptr, nullptr)),
      functions_(std::make_unique<const clsssfunctions>(functions)),
      maker_(thread_id()) {
  if (member_context_size == 0) throw Failure(CLSSRET_VENDOR);
  check_version(error);
  context_ = std::make_unique<char[]>(skgxnqtsz(error, kContext, nullptr, nullptr));
  if (skgxncin(error, context(), functions_.get(), functions_context, nullptr, nullptr) != 1)
    throw Failure(error->category == kNotReady ? CLSSRET_11 : CLSSRET_VENDOR);
  const int32_t limit = skgxnqat(error, context(), kMemberLimit, nullptr, nullptr);
  if (limit == -1) {
    skgxncdel(error, context(), nullptr, nullptr);
    throw Failure(CLSSRET_VENDOR);
  }
  member_limit = uint32_t(limit);
}

Vendor::~Vendor() {
  slosError error{};
  skgxncdel(&error, context(), nullptr, nullptr);
  // Another thread than its maker cannot end it: then the cluster manager goes on using the memory.
  if (thread_id() == maker_) return;
  static_cast<void>(functions_.release());
  static_cast<void>(context_.release());
}

}  // namespace qvx::css
