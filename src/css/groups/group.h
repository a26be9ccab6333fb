#pragma once

#include <algorithm>
#include <array>
#include <list>
#include <mutex>
#include <optional>
#include <vector>

#include "css/core/member_map.h"
#include "css/core/registration.h"
#include "css/manager/vendor.h"
#include "qvx/clssgs.h"

namespace qvx::css {

/// Members of a group and what is known about them, numbered as callers ask for it.
struct MemberMaps {
  static constexpr uint32_t kMembers = 1, kMost = 7;

  MemberMap& operator[](uint32_t type) { return maps[type - 1]; }
  const MemberMap& operator[](uint32_t type) const { return maps[type - 1]; }

  std::array<MemberMap, kMost> maps;
};

struct GroupEvent {
  uint32_t type = CLSSGS_NOTHING;
  clssgsstatus status = {};
  MemberMap map;
  bool is_stale = false;  ///< it tells of something that is over, and changes nothing
};

/// A process's membership in a group, as callers hold it.
class Group : public Registration {
 public:
  using Handle = clssgsgrp;

  Group(std::shared_ptr<Context> context, std::string name, uint32_t size)
      : Registration(std::move(context), Kind::group, std::move(name)), size_(size) {}

  /// The next event, or what is known when none comes in time or `post` is called. Throws Failure: CLSSRET_8
  /// when the group cannot be followed any more. `error` tells what the cluster manager says.
  virtual GroupEvent next(Deadline deadline, slosError& error) = 0;
  virtual bool is_vendors() const = 0;
  /// Nothing when no member is left.
  virtual std::optional<uint32_t> master() const = 0;

  /// Leaves, after what shares this membership. Answers a code.
  virtual uint32_t exit(uint32_t flags, slosError& error) noexcept = 0;
  void end() noexcept final;

  std::atomic<clssgsgrp*> handle = nullptr;  ///< the caller's; ends with the context at the latest

  /// Ends a `next` of another thread, or else the next one.
  void post();
  bool is_posted() const { return is_posted_; }
  /// Whether that was done since the last call.
  bool take_post() { return is_posted_.exchange(false); }

  uint32_t size() const { return size_; }  ///< how many members it may have
  size_t map_size() const { return (size_ + 7) / 8; }

  clssgsstatus status() const;
  MemberMap map(uint32_t type) const;

  // What shares this membership ends before it does.

  /// Throws Failure when the group is being left.
  void add(std::shared_ptr<Membership> share);
  void remove(const Membership& share);
  bool takes_shares() const;  ///< until it is being left

 protected:
  void end_shares() noexcept;

  mutable std::mutex mutex_;  ///< of what stands below
  clssgsstatus status_ = {};
  MemberMaps maps_;
  uint32_t size_;

 private:
  mutable std::mutex shares_mutex_;  ///< of the next two
  std::list<std::shared_ptr<Membership>> shares_;
  bool takes_shares_ = true;
  std::atomic<bool> is_posted_ = false;
};

/// A group that the synchronization-services daemon keeps.
class DaemonGroup final : public Group {
 public:
  using Group::Group;

  /// Throws Failure.
  void join(uint32_t flags, std::string_view private_data = {}, std::string_view public_data = {});

  GroupEvent next(Deadline deadline, slosError& error) override;
  bool is_vendors() const override { return false; }
  std::optional<uint32_t> master() const override { return status().master; }

  /// The next event alone, applied to what is known. Throws Failure.
  std::optional<GroupEvent> receive(Deadline deadline);
  /// Applies an event that has come.
  GroupEvent take(const Reply& message);

  /// The last message that told of changed data; empty before the first one.
  std::string data_event() const;
  uint32_t exit(uint32_t flags, slosError& error) noexcept override;

  /// Asks the daemon to end members; one such request at a time. Throws Failure.
  void kill(std::string_view map, uint32_t requester, uint32_t flags);

  // The group's lock, which one member at a time has. With `waits` the answer is awaited. Throw Failure.
  void lock(uint32_t word, bool waits);
  void unlock(uint32_t word, bool waits);

 private:
  GroupEvent apply(const Reply& message);  // clssgsProcessGrkhEvent

  bool is_killable_ = false, is_killing_ = false;
  uint32_t last_unlock_ = 0;
  std::string data_event_;
};

/// A group of the vendor's cluster manager.
class VendorGroup final : public Group {
 public:
  using Group::Group;
  ~VendorGroup() override;

  /// Throws Failure. `size`: whether the caller has said how large the group is.
  void join(slosError* error, bool is_silent, bool has_size, std::string_view private_data,
            std::string_view public_data);

  GroupEvent next(Deadline deadline, slosError& error) override;
  bool is_vendors() const override { return true; }
  std::optional<uint32_t> master() const override;
  uint32_t exit(uint32_t flags, slosError& error) noexcept override;

  /// The right to call the cluster manager for this member. Throws Failure when another thread has left.
  std::unique_lock<std::mutex> turn() const;
  /// What the cluster manager keeps for this member.
  void* member_context() const { return member_context_.get(); }

 private:
  Vendor& vendor() const;

  std::unique_ptr<char[]> member_context_;
  bool is_member_ = false;
  bool has_status_ = false;
};

/// Lets the cluster manager write a map, which may be larger than ours.
class VendorMap {
 public:
  VendorMap(const Vendor& vendor, MemberMap& map)
      : map_(map), bits_(std::max(map.bits.size(), (size_t{vendor.member_limit} + 7) / 8)) {
    std::ranges::copy(map.bits, bits_.begin());
  }
  VendorMap(const VendorMap&) = delete;
  ~VendorMap() { std::copy_n(bits_.begin(), map_.bits.size(), map_.bits.begin()); }

  uint8_t* const* place() const { return &place_; }

 private:
  MemberMap& map_;
  std::vector<uint8_t> bits_;
  uint8_t* const place_ = bits_.data();
};

/// Takes a group out of its context's list and ends it. Answers a code.
uint32_t leave(Group& group, uint32_t flags, slosError& error) noexcept;
uint32_t leave(Group& group) noexcept;

}  // namespace qvx::css
