#include "css/configuration/configuration.h"
#include "css/core/context.h"
#include "css/daemon/calls.h"
#include "css/groups/group.h"
#include "css/groups/group_requests.h"
#include "qvx/clsss_config.h"

// The exported functions of the configuration lock, and the group that it lives in as the daemon has it.

namespace qvx::css {
namespace {

class JoinedGroup : public LockGroup {
 public:
  explicit JoinedGroup(const std::shared_ptr<Context>& context) {
    const auto group = std::make_shared<DaemonGroup>(context, "#CLSS_CONFIG_LOCK", kMostMembers);
    context->add<Registration>(context->registrations, group);
    group_ = group;
  }
  ~JoinedGroup() override {
    if (const auto group = group_.lock()) leave(*group);
  }

  void join() {
    constexpr uint32_t kFlags = 0x142000;  // the same for all clients
    joined()->join(kFlags);
  }

  uint32_t member() const override { return joined()->member; }

  GroupState identity() override {
    const auto [id, instantiation] = joined()->unique;
    return {.id = id, .instantiation = instantiation, .incarnation = 0, .members = {}};
  }

  Report status(Deadline deadline) override {
    const auto group = joined();
    while (const auto event = group->receive(deadline)) {
      // A stale change of the group's lock is another member's, whose turn may be over.
      const bool is_news = !event->is_stale || event->type == CLSSGS_LOCK_CHANGED;
      if (is_news) return {event->type, event->status.incarnation, event->map};
    }
    return {Report::nothing_new, group->status().incarnation, group->map(MemberMaps::kMembers)};
  }

  bool take_turn() override {
    const auto group = joined();
    try {
      group->lock(group->member, true);
      return true;
    } catch (const Failure& failure) {
      if (failure.code == CLSSRET_NOTFOUND) return false;
      throw;
    }
  }
  void end_turn() override {
    const auto group = joined();
    group->unlock(group->member, true);
  }

  std::string read() override { return std::string(data_in(ask_for_private_data(*joined()))); }
  void write(std::string_view data) override {
    clssgsUpdateGroupProperty(*joined(), GroupProperty::private_data, data_value(data));
  }

 private:
  std::shared_ptr<DaemonGroup> joined() const {
    if (auto group = group_.lock()) return group;
    throw Failure(CLSSRET_COMM);
  }

  std::weak_ptr<DaemonGroup> group_;  ///< belongs to the context
};

/// The cluster as a context reaches it.
struct Cluster : LockCluster {
  explicit Cluster(clsssctx* handle) : context(look_up<Context>(handle)) {}

  std::unique_ptr<LockGroup> join() override {
    if (!context->global->is_connected()) throw Failure(CLSSRET_COMM);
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

uint32_t push_configuration(clsssctx* context, const ConfigBlock* block, uint32_t limit, uint32_t flags) {
  return code_of([&] {
    Cluster cluster(context);
    return cluster.context->config_lock.push(cluster, block, limit, flags);
  });
}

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
  const auto block = read_callers(configuration);
  if (configuration && !block) return CLSSRET_BADARG;
  return push_configuration(context, block ? &*block : nullptr, limit, flags);
}
