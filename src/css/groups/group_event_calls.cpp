#include <cstring>

#include "css/daemon/ask.h"
#include "css/daemon/calls.h"
#include "css/groups/group.h"
#include "css/groups/group_requests.h"
#include "qvx/clssgs_event.h"

using namespace qvx;
using namespace qvx::css;

namespace {

/// Data of an event on its way to a caller's buffer.
struct Block {
  void* buffer;
  uint32_t size;
  uint64_t* length;

  /// Says whether it fits. Throws Failure without a buffer.
  bool take(std::string_view data) const {
    if (length) *length = data.size();
    if (size == 0) return true;
    if (size < data.size()) return false;
    if (!buffer) throw Failure(CLSSRET_BADARG);
    std::memcpy(buffer, data.data(), data.size());
    return true;
  }
};

void store(uint32_t* out, uint32_t value) {
  if (out) *out = value;
}

/// The group behind a handle, when it can be fenced off.
std::shared_ptr<Group> fenced_group(const clssgsgrp* handle, uint32_t flags) {
  auto group = look_up<Group>(handle);
  if (flags != 0) CSS_FAIL(CLSSRET_BADARG, "clssgsSetFencing: flags must be set to 0");
  if (group->is_vendors()) {
    CSS_FAIL(CLSSRET_BADARG, "clssgsSetFencing: handle passed is for a skgxn group %s", group->name.c_str());
  }
  if (group->name == kNodeGroupName)
    CSS_FAIL(CLSSRET_BADARG, "clssgsSetFencing: set fencing not supported for the node group");
  return group;
}

}  // namespace

uint32_t clssgsWait(clssgsgrp* handle, int32_t limit, uint32_t* event, void*) {
  return code_of([&] {
    const auto group = look_up<Group>(handle);
    if (!event) CSS_FAIL(CLSSRET_BADARG, "clssgsWait: Must supply event argument.\n");
    const auto daemons = std::dynamic_pointer_cast<DaemonGroup>(group);
    if (!daemons) throw Failure(CLSSRET_COMM);  // the cluster manager sends no events
    const auto message = group->connection().receive(
        kGroupEvent, limit < 0 ? Deadline::never() : Deadline::after(std::chrono::milliseconds(limit)));
    group->take_post();
    *event = CLSSGS_NOTHING;
    if (!message) throw Failure(CLSSRET_24);
    const GroupEvent taken = daemons->take(*message);
    *event = taken.type;
    if (taken.is_stale && taken.type == CLSSGS_LOCK_CHANGED) throw Failure(CLSSRET_REFUSED);
  });
}

uint32_t clssgsGetNodeEvent(clssgsgrp* handle, uint32_t* event, uint32_t* first_flags, uint32_t* second_flags,
                            uint32_t* first_value, uint32_t* second_value, void* first, uint32_t first_size,
                            uint64_t* first_length, void* second, uint32_t second_size,
                            uint64_t* second_length) {
  constexpr uint32_t kFlags = 0xf;
  return code_of([&] {
    const auto daemons = std::dynamic_pointer_cast<DaemonGroup>(look_up<Group>(handle));
    std::string bytes = daemons ? daemons->data_event() : "";
    if (bytes.empty()) {
      CSS_TRACE(2, "clssgsGetNodeEvent: requested event but none available\n");
      throw Failure(CLSSRET_NOMSG);
    }
    const Reply message(bytes.data(), bytes.size(), [](void*) {});
    const auto first_block = message.bytes(message.u16(86), message.u16(84));
    const auto second_block = message.bytes(message.u16(82), message.u16(80));
    store(event, message.u32(kEventType));
    store(first_flags, message.u32(64) & kFlags);
    store(second_flags, message.u32(68) & kFlags);
    store(first_value, message.u32(72));
    store(second_value, message.u32(76));
    const bool first_fits = Block{first, first_size, first_length}.take(first_block);
    const bool second_fits = Block{second, second_size, second_length}.take(second_block);
    if (!first_fits || !second_fits) throw Failure(CLSSRET_TOOSMALL);
    CSS_TRACE(2, "clssgsGetNodeEvent: Delivered event: 0x%0x 0x%0x %d %d (%s) (%s)\n",
              message.u32(64) & kFlags, message.u32(68) & kFlags, int(message.u32(72)), int(message.u32(76)),
              std::string(second_block).c_str(), std::string(first_block).c_str());
  });
}

uint32_t clssgsSetFencing(clssgsgrp* handle, uint32_t value, uint32_t mode, uint32_t flags) {
  static constexpr Outcome kOutcomes[] = {
      {kNoSuchNumber, CLSSRET_FAILURE, 0,
       "clssgsSetFencing: CSSD could not find this member, group %s, member %u\n"},
      {kNegativeStatus, CLSSRET_COMM},
      {kOtherStatus, CLSSRET_SUCCESS}};
  static constexpr Question kFence{kSetFencing, "clssgsSetFencing: RPC failure %d\n", kOutcomes};

  return code_of([&] {
    const auto group = fenced_group(handle, flags);
    if (mode == 1 && value == 2) {
      constexpr uint32_t kValue = 4;
      // The answer doesn't matter: the request below decides.
      code_of([&] { clssgsUpdateGroupProperty(*group, GroupProperty::fencing, member_value(kValue, 0)); });
    }
    Request request(kFence.type);
    request.u16(64).at(60).u16(uint16_t(value)).u16(mode == 0 ? 2 : 1);
    ask(group->connection(), kFence, std::move(request), {group->name, group->member});
  });
}
