#include "css/core/context.h"
#include "css/daemon/calls.h"
#include "css/groups/group.h"
#include "qvx/skgxn.h"

namespace qvx::css {

VendorGroup::~VendorGroup() {
  slosError error{};
  VendorGroup::exit(0, error);
}

Vendor& VendorGroup::vendor() const { return *context->global->vendor(); }

std::unique_lock<std::mutex> VendorGroup::turn() const {
  std::unique_lock lock(vendor().mutex);
  if (!is_member_) throw Failure(CLSSRET_BADARG);
  return lock;
}

void VendorGroup::join(slosError* error, bool is_silent, bool has_size, std::string_view private_data,
                       std::string_view public_data) {
  constexpr int32_t kTaken = 8, kTakenToo = 12;  // categories
  member_context_ = std::make_unique<char[]>(vendor().member_context_size);
  const std::lock_guard lock(vendor().mutex);
  const int result = skgxnreg(error, vendor().context(), name.c_str(), &member, private_data.data(),
                              uint32_t(private_data.size()), public_data.data(), uint32_t(public_data.size()),
                              member_context(), &size_, uint32_t(is_silent) | uint32_t(has_size) << 1);
  if (result != 1) {
    const bool is_taken = error->category == kTaken || error->category == kTakenToo;
    throw Failure(is_taken ? CLSSRET_INUSE : CLSSRET_VENDOR);
  }
  size_ = std::min(size_, kMostMembers);
  is_member_ = true;
}

uint32_t VendorGroup::exit(uint32_t, slosError& error) noexcept {
  const std::lock_guard lock(vendor().mutex);
  if (!std::exchange(is_member_, false)) return CLSSRET_SUCCESS;
  return skgxndrg(&error, member_context(), nullptr, nullptr) == 1 ? CLSSRET_SUCCESS : CLSSRET_VENDOR;
}

/// One look: the cluster manager wakes nobody.
GroupEvent VendorGroup::next(Deadline, slosError& error) {
  enum Result : uint32_t { nothing = 0, members_changed = 1, second = 2, third = 4, failed = 8 };
  MemberMap map = this->map(MemberMaps::kMembers);  // it may only write what has changed
  uint32_t result;
  {
    const VendorMap room(vendor(), map);
    const auto lock = turn();
    result = skgxnpstat(&error, member_context(), room.place(), 0, nullptr, nullptr);
  }
  if (result == failed) throw Failure(CLSSRET_8);
  if (result > third || result == (second | members_changed)) {
    CSS_FAIL(CLSSRET_VENDOR, "clssgsgrpstat: skgxnerr, cat %d, op %s\n", int(error.category),
             error.operation);
  }
  const std::lock_guard lock(mutex_);
  has_status_ = true;
  maps_[1] = map;
  if (result == members_changed) ++status_.incarnation;
  status_.members = map.count(size_);
  if (status_.members > 0) status_.master = map.lowest(size_);
  return {.type = result == third ? 3 : result, .status = status_, .map = map};
}

std::optional<uint32_t> VendorGroup::master() const {
  const std::lock_guard lock(mutex_);
  if (!has_status_) throw Failure(CLSSRET_NOSTATUS);
  return status_.members > 0 ? std::optional(status_.master) : std::nullopt;
}

}  // namespace qvx::css
