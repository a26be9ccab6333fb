#include <cstring>

#include "css/calls.h"
#include "css/configuration.h"
#include "css/context.h"
#include "css/group_requests.h"
#include "qvx/clsss_config.h"

// The exported functions of the configuration lock, and the group that it lives in as the daemon has it.

namespace qvx::css {
namespace {

class JoinedGroup : public LockGroup {
 public:
  explicit JoinedGroup(const std::shared_ptr<Context>& context) {
    const auto group =
        std::make_shared<Registration>(context, Registration::Kind::group, "#CLSS_CONFIG_LOCK");
    context->add(context->registrations, group);
    group_ = group;
  }
  ~JoinedGroup() override {
    const auto group = group_.lock();
    if (!group) return;  // the context has ended
    group->context->remove(group->context->registrations, *group);
    group->leave();
  }

  void join() {
    constexpr uint32_t kFlags = 0x142000;  // the same for all clients
    const auto group = joined();
    const Reply reply = clssgsGroupJoin(*group, kFlags);
    incarnation_ = group->incarnation;
    members_ = members_at(reply, 348);
  }

  uint32_t member() const override { return joined()->member; }

  GroupState identity() override {
    const auto [id, instantiation] = joined()->unique;
    return {.id = id, .instantiation = instantiation, .incarnation = 0, .members = {}};
  }

  Report status(bool may_wait) override {
    const auto event = clssgsGroupGetStatus(*joined(), may_wait ? Deadline::never() : Deadline::after({}));
    if (!event) return {Report::nothing_new, incarnation_, members_};
    const uint32_t kind = event->u32(56);
    if (kind == Report::for_members) return {kind, incarnation_, members_at(*event, 80)};
    if (kind == Report::members_changed) {
      incarnation_ = event->u32(68);
      members_ = members_at(*event, 80);
    }
    return {kind, incarnation_, members_};
  }

  bool take_turn() override {
    const auto group = joined();
    try {
      clssgsUpdateGroupProperty(*group, GroupProperty::lock, member_value(group->member, group->member),
                                0xffffffff);
      return true;
    } catch (const Failure& failure) {
      if (failure.code == CLSSRET_NOTFOUND) return false;
      throw;
    }
  }
  void end_turn() override {
    const auto group = joined();
    clssgsUpdateGroupProperty(*group, GroupProperty::lock, member_value(0xffffffff, group->member),
                              ++last_end_);
  }

  std::string read() override { return read_private_data(*joined()); }
  void write(std::string_view data) override {
    clssgsUpdateGroupProperty(*joined(), GroupProperty::private_data, data_value(data));
  }

 private:
  std::shared_ptr<Registration> joined() const {
    if (auto group = group_.lock()) return group;
    throw Failure(CLSSRET_COMM);
  }
  static MemberMap members_at(const Reply& message, uint64_t offset) {
    MemberMap members;
    std::memcpy(members.bits.data(), message.bytes(offset, members.bits.size()).data(), members.bits.size());
    return members;
  }

  std::weak_ptr<Registration> group_;  ///< belongs to the context
  uint32_t incarnation_ = 0;
  MemberMap members_;
  uint32_t last_end_ = 0;
};

/// The cluster as a context reaches it.
struct Cluster : LockCluster {
  explicit Cluster(clsssctx* handle) : context(look_up<Context>(handle)) {}

  std::unique_ptr<LockGroup> join() override {
    auto group = std::make_unique<JoinedGroup>(context);
    group->join();
    return group;
  }
  void push(const ConfigBlock& block, uint32_t limit) override {
    clsssConfigPushSend(context->global->daemon(), block, limit);
  }

  const std::shared_ptr<Context> context;
};

}  // namespace
}  // namespace qvx::css

using namespace qvx::css;

uint32_t clsssConfigLock(clsssctx* context, uint32_t flags) {
  return code_of([&] {
    Cluster cluster(context);
    return cluster.context->config_lock.lock(cluster, flags);
  });
}

uint32_t clsssConfigUnlock(clsssctx* context, uint32_t flags) {
  return code_of([&] {
    Cluster cluster(context);
    return cluster.context->config_lock.unlock(cluster, flags);
  });
}

uint32_t clsssConfigPush(clsssctx* context, const clssscfg* configuration, uint32_t limit, uint32_t flags) {
  return code_of([&] {
    Cluster cluster(context);
    return cluster.context->config_lock.push(cluster, configuration, limit, flags);
  });
}
