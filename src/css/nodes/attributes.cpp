#include <algorithm>
#include <cstring>

#include "css/core/context.h"
#include "css/core/member_map.h"
#include "css/daemon/calls.h"
#include "css/daemon/daemon_attribute.h"
#include "css/daemon/language.h"
#include "qvx/clsss_maintenance.h"
#include "qvx/skgxn.h"

using namespace qvx;
using namespace qvx::css;

namespace {

/// Attributes that qvx/clsss_maintenance.h has no name for. Usual groups are the daemon's, or those of the
/// vendor's cluster manager when only that is there.
enum : uint32_t {
  kNodesToo = 2,
  kDaemonMembers = 6,
  kUsualGroupName = 7,
  kDaemonGroupName = 8,
  kUsualMembers = 9,
};

/// The values of the last ones. Only the daemon knows what they mean.
constexpr uint32_t kFirstOther = 11, kOthers[] = {32768, 0x100000, 15, 0xb00000, 16};

constexpr uint32_t kNodeNameLimit = 256, kGroupNameLimit = 256, kVendorGroupNameLimit = 18;

/// What both the client and the vendor's cluster manager can do.
uint32_t smaller_with_vendor(Vendor& vendor, uint32_t own, uint32_t attribute) {
  slosError error{};
  const std::lock_guard lock(vendor.mutex);
  const int32_t value = skgxnqat(&error, vendor.context(), attribute, nullptr, nullptr);
  if (value == -1) throw Failure(CLSSRET_VENDOR);
  return own != 0 && value != 0 ? std::min(own, uint32_t(value)) : std::max(own, uint32_t(value));
}

uint32_t value_of(const Global& global, uint32_t attribute) {
  constexpr uint32_t kVendorNodeName = 1, kVendorNodes = 3;
  Vendor* const vendor = global.vendor();
  const bool only_vendor = vendor && !global.is_connected();
  switch (attribute) {
    case CLSSATTR_NODE_NAME:
      return vendor ? smaller_with_vendor(*vendor, kNodeNameLimit, kVendorNodeName) : kNodeNameLimit;
    case kNodesToo:
    case CLSSATTR_NODES:
      return only_vendor ? smaller_with_vendor(*vendor, Global::kNodeLimit, kVendorNodes)
                         : Global::kNodeLimit;
    case CLSSATTR_GROUP_NAME:
      return vendor ? kVendorGroupNameLimit : kGroupNameLimit;
    case CLSSATTR_MEMBERS:
      return vendor ? vendor->member_limit : kMostMembers;
    case kDaemonMembers:
      return kMostMembers;
    case kUsualGroupName:
      return only_vendor ? kVendorGroupNameLimit : kGroupNameLimit;
    case kDaemonGroupName:
      return kGroupNameLimit;
    case kUsualMembers:
      return only_vendor ? vendor->member_limit : kMostMembers;
    case CLSSATTR_GROUP_DATA:
      return 600;
    default:
      if (attribute - kFirstOther >= std::size(kOthers)) throw Failure(CLSSRET_FAILURE);
      return kOthers[attribute - kFirstOther];
  }
}

}  // namespace

uint32_t clsssattrib(slosError*, clsssctx* handle, uint32_t attribute, uint32_t* value) {
  return code_of([&] {
    const auto context = look_up<Context>(handle, CLSSRET_FAILURE);
    if (!value) throw Failure(CLSSRET_BADARG);
    *value = value_of(*context->global, attribute);
  });
}

uint32_t clsssgeticin(clsssctx* handle, uint32_t* value, uint32_t flags) {
  return on<Context>(handle, [&](const Context& context) {
    if (flags != 0) CSS_FAIL(CLSSRET_BADARG, "clsssgeticin: no flags supported, flags 0x%x", flags);
    if (!value) throw Failure(CLSSRET_BADARG);
    *value =
        ask_for(context.global->daemon(), Attribute::interconnect_info, "clsssgeticin").u32(kAttributeAt);
  });
}

uint32_t clsssGetNLSData(clsssctx* handle, void** data) {
  return on<Context>(handle, [&](const Context& context) {
    if (!data) throw Failure(CLSSRET_BADARG);
    *data = nullptr;
    if (!context.global->is_connected()) throw Failure(CLSSRET_NOMSG);
    std::optional<Reply> message;
    const uint32_t code =
        code_of([&] { message = context.global->daemon().receive(kLanguageData, deadline_after(0)); });
    if (code != CLSSRET_SUCCESS) {
      CSS_FAIL(code, "clsssGetNLSData: Failure receiving a msg, rc %d", int(code));
    }
    if (!message) {
      CSS_TRACE(2, "clsssGetNLSData: No msgs found");
      throw Failure(CLSSRET_NOMSG);
    }
    const uint32_t place = message->u32(72), id = message->u32(uint64_t{place} + 4);
    CSS_TRACE(2, "clsssGetNLSData: Received msg data for id %d", int(id));
    std::string block(message->all().substr(place, message->u32(place)));
    const auto length = uint32_t(block.size());
    if (length < message->u32(place)) std::memcpy(block.data(), &length, sizeof length);  // it was cut off
    *data = context.copy(block);
  });
}

uint32_t clsssDestroyNLSData(clsssctx* context, void* data) { return clsssFreeMem(context, data); }

uint32_t clsssFreeMem(clsssctx* handle, void* data) {
  return on<Context>(handle, [&](const Context& context) { context.release(data); });
}
