// What the synchronization-services daemon answers, and what it says unasked: half and foreign records, to
// the calls that read them.

#include <cstdlib>
#include <cstring>
#include <deque>

#include "changes.h"
#include "css/core/context.h"
#include "qvx/clssgs_data.h"
#include "qvx/clssgs_event.h"
#include "qvx/clssgs_heartbeat.h"
#include "qvx/clssls.h"
#include "qvx/clssns.h"
#include "qvx/clsss_config.h"
#include "qvx/clsss_maintenance.h"
#include "qvx/clsss_votedisk.h"

using namespace qvx;
using namespace qvx::css;

namespace {

std::string content;  ///< of all that the daemon says once the process is introduced
int connections = 0;

/// Answers requests, then says something of each kind unasked, and then the connection is lost.
class Daemon final : public Link {
 public:
  void send(std::string request) override {
    uint16_t type;
    std::memcpy(&type, request.data() + 4, sizeof type);
    if (type == 3) {
      messages_.push_back(Request(15).at(60).u32(1).at(72).u32(1).at(80).take());
      messages_.push_back(Request(30).at(74).u16(80).u16(1).at(81).take());  // the cluster's name
      is_introducing_ = true;
    } else if (!std::exchange(is_introducing_, false)) {
      if (type == 6 && content.size() >= 60) request.copy(content.data() + 56, 4, 56);  // what was joined
      say(type);
    }
  }

  std::optional<Reply> wait(Deadline deadline) override {
    constexpr uint16_t kEvents[] = {1, 2, 22, 27, 43, 1, 46};
    if (messages_.empty()) {
      if (deadline.passed()) return std::nullopt;
      if (said_ == std::size(kEvents)) throw LinkFailure(CLSSRET_COMM, LinkFailure::kWait, 0);
      say(kEvents[said_++]);
    }
    const std::string next = std::move(messages_.front());
    messages_.pop_front();
    void* const memory = std::malloc(next.size());
    std::memcpy(memory, next.data(), next.size());
    return Reply(memory, next.size(), std::free);
  }

  void wake() override {}

 private:
  void say(uint16_t type) {
    std::memcpy(content.data() + 4, &type, sizeof type);
    messages_.push_back(content);
  }

  std::deque<std::string> messages_;
  size_t said_ = 0;
  bool is_introducing_ = false;
};

class Way final : public Route {
  std::unique_ptr<Link> connect(const std::string&) override { return std::make_unique<Daemon>(); }
  std::unique_ptr<Link> connect_further() override {
    if (++connections > 10) throw Failure(CLSSRET_COMM);  // somebody tries again and again
    return std::make_unique<Daemon>();
  }
  void trace(uint16_t) override {}
  void cut() override {}
  void leave_to_parent() noexcept override {}
};

char buffer[64];
uint8_t bits[64];
uint8_t* const map = bits;
uint32_t number, other, length;
uint64_t data_length;
clssgsstatus status;

void ask_for_nodes(clsssctx* context) {
  clssnsNameRequest(context, 1, 1, 0, buffer, sizeof buffer, &length);
  clssnsqanum(nullptr, context, "node", &number);
  clssnsNodeList(context, bits, 20, &number, 0);
  other = length = sizeof buffer / 2;
  clssnsLeaseInfo(context, 1, buffer, &length, buffer + length, &other, &number, &number);
}

void change_configuration(clsssctx* context) {
  clssscfg* configuration = nullptr;
  clsssConfigLock(context, CLSSS_LOCK_EXCLUSIVE);
  if (clsssConfigRetrieve(context, &configuration, 0) == CLSSRET_SUCCESS) {
    uint32_t count = 0;
    clsssConfigGetVFListSZ(context, configuration, &count);
    for (uint32_t i = 0; i < count; ++i) clsssConfigGetVFGuid(context, configuration, bits, i);
    clsssConfigPush(context, configuration, CLSSS_NO_LIMIT, 0);
    clsssConfigDestroy(context, configuration);
  }
  const char* const id = "00010203-04050607-08090a0b-0C0D0E0F";
  clsssVoteDiskUpdate(context, nullptr, 0, &id, 1, 0);
  clsssConfigUnlock(context, 0);
}

void look_at_voting_files(clsssctx* context) {
  clsssvdquery* query = nullptr;
  clsssVoteDiskQuery(context, &query, 0);
  for (int i = 0; i < 5; ++i) {
    const char* text = nullptr;
    for (const auto read : {clsssVoteDiskQueryName, clsssVoteDiskQueryGroupID, clsssVoteDiskQueryVDIN}) {
      if (read(query, &text) == CLSSRET_SUCCESS && std::strlen(text) > content.size()) std::abort();
    }
    clsssVoteDiskQueryStatus(query, &number);
    clsssVoteDiskQueryNext(query);
  }
  clsssVoteDiskQueryDone(query);
  clsssvdbackup backup;
  clsssVoteDiskBack(context, &backup, CLSSS_BACKUP_CONFIGURATION | CLSSS_BACKUP_LEASES);
  clsssVoteDiskBackFree(context, &backup);
  length = sizeof buffer;
  clsssGetClusterGUID(context, buffer, &length, 0);
  clsscfgfmt* format = nullptr;
  clsssVoteDiskFormat(context, &format, 512);
  clsssVoteDiskFormatDone(format);
}

void take_part_in_group(clsssctx* context) {
  clssgsgrp* group = nullptr;
  uint32_t member = CLSSGS_ANY_MEMBER, size = 0;
  clssgsreg(nullptr, context, &group, "group", &member, nullptr, 0, nullptr, 0, &size, 0);
  clssgsumemid(nullptr, group, 1, &number);
  clssgspridata(nullptr, group, 1, buffer, sizeof buffer, &data_length);
  clssgsgrppridata(group, buffer, sizeof buffer, &data_length, 0);
  clssgsgrpstat(nullptr, &number, group, &map, CLSSGS_NO_LIMIT, nullptr, nullptr, 0, &status);
  clssgsmbrstate(group, 1, &map, &number);
  clssgsWait(group, -1, &number, nullptr);
  clssgsGetNodeEvent(group, &number, &number, &number, &number, &number, buffer, sizeof buffer, &data_length,
                     buffer, sizeof buffer, &data_length);
  clssgsdereg(nullptr, group);
}

void ask_for_groups(clsssctx* context) {
  clssgsqgrp(nullptr, context, "group", &map, &status, 0);
  clssgspubdata(nullptr, context, "group", 1, buffer, sizeof buffer, &data_length, 0);
  clssgsgrppubdata(context, "group", buffer, sizeof buffer, &data_length, 0);
  void* data = nullptr;
  if (clsssGetNLSData(context, &data) == CLSSRET_SUCCESS) clsssDestroyNLSData(context, data);
}

void serve_as_agent(clsssctx* context) {
  clssgsgrp* kills = nullptr;
  void* requests = nullptr;
  clssgsRegKillGrp(context, &kills);
  clssgsGetKillReqs(context, kills, &requests, &number, &other);
  clsssFreeBuffer(context, requests);
  clssgsheartbeat last{};
  clssgsRegHeartbeat(context, &last.group);
  clssgsCheckHeartbeat(context, &last, 0, &number);
}

void lock(clsssctx* context) {
  clsslsmutexlock(nullptr, context, "lock");
  clsslsunlock(nullptr, context, "lock");
}

constexpr void (*kActions[])(clsssctx*) = {ask_for_nodes,
                                           change_configuration,
                                           look_at_voting_files,
                                           take_part_in_group,
                                           ask_for_groups,
                                           serve_as_agent,
                                           lock};

}  // namespace

/// The first byte chooses what the client does, the second one how long the daemon's messages are. The others
/// are changes to their zeros.
extern "C" int LLVMFuzzerTestOneInput(const char* data, size_t size) {
  surroundings.make_route = [](bool) -> std::unique_ptr<Route> { return std::make_unique<Way>(); };
  surroundings.sleep = [](uint32_t) {};
  if (size < 2) return 0;
  connections = 0;
  content.assign(Request::kHeaderSize + 4 * uint8_t(data[1]), '\0');
  for (std::string_view rest(data + 2, size - 2); change(content, rest);) continue;

  clsssctx* context = nullptr;
  const clsssinitrec record = own_record();
  if (clsssinit(nullptr, &context, nullptr, &record, CLSSS_CONNECT | CLSSS_THREADED)) std::abort();
  kActions[uint8_t(data[0]) % std::size(kActions)](context);
  if (clsssterm(nullptr, context)) std::abort();
  return 0;
}
