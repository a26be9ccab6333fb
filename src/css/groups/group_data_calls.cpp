#include <cstring>

#include "css/core/context.h"
#include "css/daemon/ask.h"
#include "css/daemon/calls.h"
#include "css/groups/group.h"
#include "css/groups/group_requests.h"
#include "qvx/clssgs_data.h"
#include "qvx/skgxn.h"

using namespace qvx;
using namespace qvx::css;

namespace {

constexpr uint32_t kLargestMemberData = 600;

/// A caller's buffer for data.
struct Buffer {
  void* place;
  uint32_t size;
  uint64_t* length;

  /// `function` stands in traces.
  void take(const Reply& reply, const char* function) const {
    const std::string_view data = data_in(reply);
    *length = data.size();
    if (data.empty()) return;
    if (place && size >= data.size()) {
      std::memcpy(place, data.data(), data.size());
      return;
    }
    CSS_FAIL(CLSSRET_TOOSMALL, "%s: buffer too small - bufsize(%d) < datasize(%d)\n", function, int(size),
             int(data.size()));
  }
};

void check(const Buffer& buffer) {
  if (!buffer.length) throw Failure(CLSSRET_BADARG);
  *buffer.length = 0;
}

/// What asks for data by a group's name.
Request data_request(uint16_t type, DataKind kind, const std::string& group, bool is_local, uint32_t member) {
  constexpr size_t kNameAt = 76;
  Request request(type);
  request.u32(uint32_t(kind)).u16(is_local ? 3 : 1).u16(kNameAt).at(68).u32(member);
  request.u16(kNameAt).size(group.size()).bytes(group).at(kNameAt + group.size() + 1);
  return request;
}

/// The code of a call of the cluster manager for data, whose answer it forgets when that says enough. Only
/// data that is there has a length.
uint32_t code_of_vendor(int result, slosError* error, uint64_t* length) {
  constexpr int32_t kTooSmall = 6, kMissing = 7;
  if (result == 1) return CLSSRET_SUCCESS;
  if (error->category != kTooSmall) *length = 0;
  if (error->category != kTooSmall && error->category != kMissing) return CLSSRET_VENDOR;
  const bool is_too_small = std::exchange(error->category, 0) == kTooSmall;
  error->operation[0] = '\0';
  return is_too_small ? CLSSRET_TOOSMALL : CLSSRET_NOTFOUND;
}

void clssgsMbrPubInfo(const Global& global, const std::string& group, uint32_t member, bool is_local,
                      const Buffer& buffer) {
  static constexpr Outcome kOutcomes[] = {
      {kNotFound, CLSSRET_NOTFOUND, 3, "clssgsMbrPubInfo: member(%d) of group (%s) not found\n"},
      {kNegativeStatus, CLSSRET_COMM, 0, "clssgsMbrPubInfo: bad response message status (%d)\n",
       Tell::status_first},
      {kOtherStatus, CLSSRET_SUCCESS}};
  static constexpr Question kRead{kReadPublicData, "clssgsMbrPubInfo: RPC failure, rc %d\n", kOutcomes};

  CSS_TRACE(3, "clssgsMbrPubInfo: member(%d) group(%s)\n", int(member), group.c_str());
  Request request = data_request(kRead.type, DataKind::member_public, group, is_local, member);
  buffer.take(ask(global.daemon(), kRead, std::move(request), {member, group}), "clssgsMbrPubInfo");
}

void clssgsMbrPrivateInfo(DaemonGroup& group, uint32_t member, const Buffer& buffer) {
  static constexpr Outcome kOutcomes[] = {
      {kDone, CLSSRET_SUCCESS},
      {kNotFound, CLSSRET_NOTFOUND, 2, "clssgsMbrPrivateInfo: member(%d) bounced or not found group(%s)\n"},
      {kNoSuchNumber, CLSSRET_NOTFOUND, 2, "clssgsMbrPrivateInfo: member not found (%d/%s)\n"},
      {kOtherStatus, CLSSRET_COMM, 0, "clssgsMbrPrivateInfo: bad status RPC 0, msg %d\n",
       Tell::status_first}};
  static constexpr Question kRead{kReadPrivateData, "clssgsMbrPrivateInfo: RPC failure, rc %d\n", kOutcomes};

  CSS_TRACE(3, "clssgsMbrPrivateInfo: group(%s) member(%d)\n", group.name.c_str(), int(member));
  Request request(kRead.type);
  request.u32(uint32_t(DataKind::member_private)).at(62).u16(72).u32(group.status().incarnation).u32(member);
  const Reply reply = ask(group.connection(), kRead, std::move(request), {member, group.name});
  buffer.take(reply, "clssgsMbrPrivateInfo");
  CSS_TRACE(3, "clssgsMbrPrivateInfo: info at (%p) size(%d)\n", buffer.place, int(*buffer.length));
}

void clssgsUpdateData(DaemonGroup& group, DataKind kind, std::string_view data) {
  static constexpr Outcome kOutcomes[] = {
      {kRejected, CLSSRET_NOTSUPPORTED},
      {kNotFound, CLSSRET_NOTFOUND},
      {kDone, CLSSRET_SUCCESS},
      {kOtherStatus, CLSSRET_COMM, 0, "clssgsUpdateData: %s group %s type %d error, status %d\n",
       Tell::status_last}};
  static constexpr Question kUpdate{kWriteData, "clssgsUpdateData: %s group %s RPC failure, rc %d\n",
                                    kOutcomes};
  constexpr size_t kDataAt = 80;

  CSS_TRACE(3, "clssgsUpdateData: group(%s) member(%u) datal (%u)\n", group.name.c_str(), group.member,
            unsigned(data.size()));
  Request request(kUpdate.type);
  request.u32(uint32_t(kind)).at(64).size(data.size()).u16(kDataAt).at(kDataAt).bytes(data);
  ask(group.connection(), kUpdate, std::move(request),
      {group.is_local ? "local" : "global", group.name, uint32_t(kind)});
}

/// The group behind a handle, when the daemon keeps it.
std::shared_ptr<DaemonGroup> daemon_group(const clssgsgrp* handle) {
  auto group = std::dynamic_pointer_cast<DaemonGroup>(look_up<Group>(handle));
  if (!group) throw Failure(CLSSRET_BADARG);
  return group;
}

/// New data of a caller's. `function` stands in traces.
std::string_view given(const char* function, const void* data, uint32_t length, uint32_t flags) {
  if ((data == nullptr) != (length == 0)) {
    const bool is_private = std::string_view(function) == "clssgsupdateprivate";  // its text differs
    CSS_FAIL(CLSSRET_BADARG, "%s: data (%p) and datalenth (%u) must be both null or both %s", function, data,
             length, is_private ? "nodn-null" : "non-null");
  }
  if (flags != 0) CSS_FAIL(CLSSRET_BADARG, "%s: flags must be 0 (%u)", function, flags);
  return {static_cast<const char*>(data), length};
}

uint32_t update_member(const char* function, clssgsgrp* handle, DataKind kind, const void* data,
                       uint32_t length, uint32_t flags) {
  return code_of([&] {
    const auto group = daemon_group(handle);
    if (data && length > kLargestMemberData) {
      CSS_FAIL(CLSSRET_BADARG, "%s: data size(%u) is greater than maximum supported member data size(%u)",
               function, length, kLargestMemberData);
    }
    clssgsUpdateData(*group, kind, given(function, data, length, flags));
  });
}

uint32_t update_group(const char* function, clssgsgrp* handle, GroupProperty property, const void* data,
                      uint32_t length, uint32_t flags) {
  return code_of([&] {
    const auto group = daemon_group(handle);
    clssgsUpdateGroupProperty(*group, property, data_value(given(function, data, length, flags)));
  });
}

}  // namespace

uint32_t clssgspubdata(slosError* error, clsssctx* handle, const char* name, uint32_t member, void* place,
                       uint32_t size, uint64_t* length, uint32_t flags) {
  return code_of([&]() -> uint32_t {
    const Buffer buffer{place, place ? size : 0, length};
    check(buffer);
    const auto context = look_up<Context>(handle);
    if (!name) return CLSSRET_BADARG;
    const Global& global = *context->global;
    Vendor* const vendor = global.vendor();
    const bool is_vendors = flags & CLSSGS_VENDOR_GROUP ? vendor != nullptr : !global.is_connected();
    if (!is_vendors) {
      clssgsMbrPubInfo(global, name, member, flags & CLSSGS_LOCAL_GROUP, buffer);
      return CLSSRET_SUCCESS;
    }
    if (!vendor) {
      CSS_FAIL(CLSSRET_FAILURE,
               "clssgspubdata: requested skgxn group, but CSS not initialized for skgxn groups\n");
    }
    slosError unwanted{};
    if (!error) error = &unwanted;
    const std::lock_guard lock(vendor->mutex);
    *length = buffer.size;
    const int result =
        skgxnpbdata(error, vendor->context(), name, member, place, buffer.size, length, nullptr, nullptr);
    return code_of_vendor(result, error, length);
  });
}

uint32_t clssgspridata(slosError* error, clssgsgrp* handle, uint32_t member, void* place, uint32_t size,
                       uint64_t* length) {
  return code_of([&]() -> uint32_t {
    const Buffer buffer{place, place ? size : 0, length};
    check(buffer);
    const auto group = look_up<Group>(handle);
    if (const auto joined = std::dynamic_pointer_cast<DaemonGroup>(group)) {
      clssgsMbrPrivateInfo(*joined, member, buffer);
      return CLSSRET_SUCCESS;
    }
    slosError unwanted{};
    if (!error) error = &unwanted;
    const auto& vendors = static_cast<const VendorGroup&>(*group);
    const auto lock = vendors.turn();
    *length = buffer.size;
    const int result =
        skgxnprdata(error, vendors.member_context(), member, place, buffer.size, length, nullptr, nullptr);
    return code_of_vendor(result, error, length);
  });
}

uint32_t clssgsgrppubdata(clsssctx* handle, const char* name, void* place, uint32_t size, uint64_t* length,
                          uint32_t flags) {
  static constexpr Outcome kOutcomes[] = {
      {kNoGroup, CLSSRET_NOGROUP, 0, "clssgsgrppubdata: group (%s) not found\n"},
      {kNegativeStatus, CLSSRET_COMM, 0, "clssgsgrppubdata: bad response message status (%d)\n",
       Tell::status_first},
      {kOtherStatus, CLSSRET_SUCCESS}};
  static constexpr Question kRead{kReadGroupData, "clssgsgrppubdata: RPC failure, rc %d\n", kOutcomes};

  return code_of([&] {
    const Buffer buffer{place, size, length};
    check(buffer);
    const auto context = look_up<Context>(handle);
    if (!name) throw Failure(CLSSRET_BADARG);
    if (flags & ~CLSSGS_LOCAL_GROUP)
      CSS_FAIL(CLSSRET_BADARG, "clssgsgrppubdata: Invalid flags 0x%08x\n", flags);
    const bool is_local = flags != 0;
    CSS_TRACE(2, "clssgsgrppubdata: %s group(%s)\n", is_local ? "local" : "global", name);
    Request request = data_request(kRead.type, DataKind::group_public, name, is_local, 0);
    buffer.take(ask(context->global->daemon(), kRead, std::move(request), {name}), "clssgsgrppubdata");
  });
}

uint32_t clssgsgrppridata(clssgsgrp* handle, void* place, uint32_t size, uint64_t* length, uint32_t flags) {
  return code_of([&] {
    const Buffer buffer{place, size, length};
    check(buffer);
    const auto group = daemon_group(handle);
    if (flags != 0) CSS_FAIL(CLSSRET_BADARG, "clssgsgrppridata: Invalid flags 0x%08x\n", flags);
    buffer.take(ask_for_private_data(*group), "clssgsgrppridata");
  });
}

uint32_t clssgsupdatepublic(clssgsgrp* group, const void* data, uint32_t length, uint32_t flags) {
  return update_member(__func__, group, DataKind::member_public, data, length, flags);
}
uint32_t clssgsupdateprivate(clssgsgrp* group, const void* data, uint32_t length, uint32_t flags) {
  return update_member(__func__, group, DataKind::member_private, data, length, flags);
}
uint32_t clssgsupdategrppublic(clssgsgrp* group, const void* data, uint32_t length, uint32_t flags) {
  return update_group(__func__, group, GroupProperty::public_data, data, length, flags);
}
uint32_t clssgsupdategrpprivate(clssgsgrp* group, const void* data, uint32_t length, uint32_t flags) {
  return update_group(__func__, group, GroupProperty::private_data, data, length, flags);
}

uint32_t clssgsGroupSetMaster(clssgsgrp* handle, uint32_t member, uint32_t flags) {
  return code_of([&] {
    const auto group = daemon_group(handle);
    if (flags != 0) CSS_FAIL(CLSSRET_BADARG, "clssgsGroupSetMaster: flags must be 0 (%u)", flags);
    clssgsUpdateGroupProperty(*group, GroupProperty::master, member_value(member, 0));
  });
}

uint32_t clssgsGroupLock(clssgsgrp* handle, uint32_t word, uint32_t flags) {
  return code_of([&] { daemon_group(handle)->lock(word, flags & CLSSGS_WAIT); });
}

uint32_t clssgsGroupUnlock(clssgsgrp* handle, uint32_t word, uint32_t flags) {
  return code_of([&] { daemon_group(handle)->unlock(word, flags & CLSSGS_WAIT); });
}
