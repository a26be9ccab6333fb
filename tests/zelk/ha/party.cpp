/*
 * Plays hosts and their name service within the test's process. Town installs a factory that gives
 * each layer a TownNames, which answers by the town's fields. Party starts a layer under a host's
 * name, and Caller owns one endpoint there: the layer calls take, which queues what it is told,
 * and the test fetches it with next under the same mutex. A town has to be made before its parties
 * and outlive them, as TownNames keeps a reference to it.
 */
#include "party.h"

#include "platform/clock.h"

namespace qvx::zelk::ha {
namespace {

using namespace std::chrono_literals;

class TownNames final : public NameService {
 public:
  TownNames(Town& town, const std::string& host, User& user) : town_(town), user_(user) {
    // The interface and cluster are captured by value, as the function may run after this
    // constructor has returned.
    user.post([interface = loopback_interface(host), cluster = town.cluster](HaCore& core, Millis) {
      core.home().cluster = cluster;
      core.add_local(interface);
    });
  }
  ~TownNames() override {
    // Answers held back while the town was silent or lost are given now, so no request stays open.
    for (const Resolved& answer : waiting_) answer(zelkretDaemonLost, {});
  }

  void publish(const std::string&, Published answer) override {
    answered([answer](uint32_t code, const std::string&) { answer(code); }, town_.published);
  }
  void resolve(const std::string&, const std::string&, Resolved answer) override {
    answered(std::move(answer), zelkretSuccess);
  }
  void carry_out(Errand errand) override { town_.deleted += errand.type == Errand::kDeleteName; }

 private:
  void answered(Resolved answer, uint32_t code) {
    // A lost town reports its loss at each request and holds the answer back; a silent one only
    // holds it back; otherwise the answer is given at once.
    if (town_.is_lost) user_.daemon_lost();
    if (!town_.is_silent && !town_.is_lost) return answer(code, user_.configuration().name);
    waiting_.push_back(std::move(answer));
  }

  Town& town_;
  User& user_;
  std::vector<Resolved> waiting_;
};

}  // namespace

Interface loopback_interface(const std::string& host) {
  Interface interface {
    *net::parse_address(format("127.0.0.%d", 2 + host[0] - 'a')), *net::parse_address("127.0.0.0"),
        *net::parse_address("255.0.0.0"), "lo", {}
  };
  clsinet_AddrToSubnet(&interface.subnet, 8);
  clsinet_AddrToSubnet(&interface.mask, 8);
  return interface;
}

// Only the type decides the result; a wrong code or cookie fails the test through EXPECT.
bool is(const Told& told, uint32_t type, uint32_t code, uint64_t cookie) {
  EXPECT_STREQ(zelkhaRequestTypeTranslate(told.type), zelkhaRequestTypeTranslate(type));
  EXPECT_STREQ(zelkretTranslate(told.code), zelkretTranslate(code));
  EXPECT_EQ(told.cookie, cookie);
  return told.type == type;
}

Town::Town() {
  make_name_service = [this](const Work&, const std::string& host, NameService::User& user) {
    return std::make_unique<TownNames>(*this, host, user);
  };
}

Party::Party(const std::string& host) : host(host) {
  ::setenv("ZELK_HOST_NAME", host.c_str(), 1);
  EXPECT_EQ(zelkhaInitializeF(ZELK_HERE, &context, 0), 0u);
  set("haName", "ha");
  set("haBootstrap", "true");
  EXPECT_EQ(zelkhaGroupCreateF(ZELK_HERE, context, &group, 0), 0u);
}

Caller::Caller(const Party& party, const char* port) : party(party) {
  EXPECT_EQ(zelkhaEndpointCreateF(ZELK_HERE, party.context, &handle, uint64_t(this), take, 0), 0u);
  EXPECT_EQ(zelkhaGroupAssociateF(ZELK_HERE, party.context, party.group, handle, 0), 0u);
  if (!port) return;
  EXPECT_EQ(zelkhaPublishF(ZELK_HERE, party.context, handle, port, 0), 0u);
}

Caller::Caller(const Party& party, uint64_t accepted) : party(party), handle(accepted) {
  EXPECT_EQ(zelkhaAcceptF(ZELK_HERE, party.context, handle, uint64_t(this), take, 0), 0u);
}

/// Nothing may be told to what is gone.
Caller::~Caller() {
  // A close that fails promises no last callback, so there is nothing to wait for.
  if (party.context == 0 || close(0) != zelkretSuccess) return;
  std::unique_lock lock(mutex_);
  EXPECT_TRUE(changed_.wait_for(lock, 20s, [&] { return has_ended_; }));
}

void Caller::take(uint64_t context, uint64_t cookie, const zelkhaCbInfo* info) {
  auto& caller = *reinterpret_cast<Caller*>(context);
  Told told{info->reqType, info->ret, cookie, info->endpId, {}, info->addr};
  told.data.assign(static_cast<const char*>(info->data), info->len);
  const std::lock_guard lock(caller.mutex_);
  EXPECT_FALSE(caller.has_ended_);
  caller.has_ended_ = told.type == zelkhaRequestTypeEndpClose;
  caller.told_.push_back(std::move(told));
  caller.changed_.notify_all();
}

Told Caller::next() {
  std::unique_lock lock(mutex_);
  // Gives an empty Told after 20 seconds, so a missing callback fails a test instead of hanging
  // it.
  if (!changed_.wait_for(lock, 20s, [&] { return !told_.empty(); })) return {};
  const Told told = std::move(told_.front());
  told_.pop_front();
  return told;
}

}  // namespace qvx::zelk::ha
