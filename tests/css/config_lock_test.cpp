// Several clients and their configuration lock, in a small model of the group that it lives in.

#include "css/core/config_lock.h"

#include <gtest/gtest.h>

#include <condition_variable>
#include <deque>
#include <functional>
#include <future>
#include <map>

#include "css/daemon/failure.h"

namespace qvx::css {
namespace {

constexpr uint32_t kTry = ConfigLock::kTry, kExclusive = ConfigLock::kExclusive,
                   kShared = ConfigLock::kShared;

/// The group as the daemon keeps it, and its members' connections.
class Group {
 public:
  using Report = LockGroup::Report;

  uint32_t join() {
    const std::lock_guard lock(mutex_);
    uint32_t number = 0;
    while (state_.members.has(number)) ++number;
    reports_[number].clear();
    change_members(number);
    return number;
  }
  /// Also what the daemon does when a member's connection breaks.
  void leave(uint32_t member) {
    const std::lock_guard lock(mutex_);
    if (!state_.members.has(member)) return;
    change_members(member);
    if (turn_ == member) turn_.reset();
  }

  GroupState identity(uint32_t member) {
    const auto lock = lock_for(member);
    return {.id = state_.id, .instantiation = state_.instantiation, .incarnation = 0, .members = {}};
  }
  Report status(uint32_t member, Deadline deadline) {
    auto lock = lock_for(member);
    auto& reports = reports_[member];
    if (reports.empty() && deadline.passed()) return report(Report::nothing_new);
    if (reports.empty() && is_restless) return {20, 0, {}};
    waiting_ = member;
    changed_.notify_all();
    changed_.wait_until(lock, deadline.time(),
                        [&] { return !reports.empty() || !state_.members.has(member); });
    waiting_.reset();
    if (!state_.members.has(member)) throw Failure(CLSSRET_COMM);
    if (reports.empty()) return report(Report::nothing_new);
    const Report first = reports.front();
    reports.pop_front();
    return first;
  }
  bool take_turn(uint32_t member) {
    const auto lock = lock_for(member);
    if (turn_ && turn_ != member) return false;
    turn_ = member;
    return true;
  }
  void end_turn(uint32_t member) {
    const auto lock = lock_for(member);
    EXPECT_EQ(turn_, member);
    turn_.reset();
    for (auto& [number, reports] : reports_) reports.push_back({20, 0, {}});
    changed_.notify_all();
  }
  std::string read(uint32_t member) {
    const auto lock = lock_for(member);
    EXPECT_EQ(turn_, member);
    return data_;
  }
  void write(uint32_t member, std::string_view data) {
    const auto lock = lock_for(member);
    EXPECT_EQ(turn_, member);
    data_ = data;
  }

  // For the tests themselves.

  bool is_short_of_memory = false;  ///< the next attempt to write fails
  bool is_restless = false;         ///< there is always something to report
  bool is_silent = false;           ///< the daemon gives turns too late

  /// Until a call can go on only when something happens.
  void await_waiting() {
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [&] { return waiting_ && reports_[*waiting_].empty(); });
  }
  LockStructure structure() { return read_lock_structure(data()); }
  std::string data() {
    const std::lock_guard lock(mutex_);
    return data_;
  }
  void set_data(std::string_view data) {
    const std::lock_guard lock(mutex_);
    data_ = data;
  }
  /// All members have gone, and then somebody made the group anew.
  void begin_anew() {
    const std::lock_guard lock(mutex_);
    ++state_.instantiation;
    state_.incarnation = 0;
    state_.members = {};
  }

 private:
  std::unique_lock<std::mutex> lock_for(uint32_t member) {
    std::unique_lock lock(mutex_);
    if (!state_.members.has(member)) throw Failure(CLSSRET_COMM);
    return lock;
  }
  Report report(uint32_t kind) const { return {kind, state_.incarnation, state_.members}; }
  void change_members(uint32_t member) {
    state_.members.bits[member / 8] ^= uint8_t(1 << member % 8);
    ++state_.incarnation;
    for (auto& [number, reports] : reports_) reports.push_back(report(Report::members_changed));
    changed_.notify_all();
  }

  std::mutex mutex_;
  std::condition_variable changed_;
  GroupState state_{.id = 7, .instantiation = 1, .incarnation = 0, .members = {}};
  std::map<uint32_t, std::deque<Report>> reports_;  // by member
  std::optional<uint32_t> turn_;
  std::string data_;
  std::optional<uint32_t> waiting_;  // at most one member waits in a test
};

class Member : public LockGroup {
 public:
  explicit Member(Group& group) : group_(group), number_(group.join()) {}
  ~Member() override { group_.leave(number_); }

  uint32_t member() const override { return number_; }
  GroupState identity() override { return group_.identity(number_); }
  Report status(Deadline deadline) override { return group_.status(number_, deadline); }
  bool take_turn() override {
    if (group_.is_silent) throw Failure(CLSSRET_NOMSG);
    return group_.take_turn(number_);
  }
  void end_turn() override {
    if (group_.is_silent) throw Failure(CLSSRET_NOTFOUND);
    group_.end_turn(number_);
  }
  std::string read() override { return group_.read(number_); }
  void write(std::string_view data) override {
    if (std::exchange(group_.is_short_of_memory, false)) throw std::bad_alloc();
    group_.write(number_, data);
  }

 private:
  Group& group_;
  const uint32_t number_;
};

/// A process with a context.
struct Client : LockCluster {
  explicit Client(Group& group) : group(group) {}

  std::unique_ptr<LockGroup> join() override {
    auto joined = std::make_unique<Member>(group);
    member = joined->member();
    return joined;
  }
  void push(const ConfigBlock& block, uint32_t) override {
    pushed.push_back(block.misscount);
    if (on_push) on_push();
  }

  uint32_t lock(uint32_t flags) { return config_lock.lock(*this, flags); }
  uint32_t unlock() { return config_lock.unlock(*this, 0); }
  uint32_t push_misscount(uint32_t misscount) {
    ConfigBlock block;
    block.misscount = misscount;
    return config_lock.push(*this, &block, 0xffffffff, 0);
  }
  std::future<uint32_t> lock_later(uint32_t flags) {
    return std::async(std::launch::async, [this, flags] { return lock(flags); });
  }
  /// What the others see when the process is killed.
  void die() { group.leave(member); }

  Group& group;
  uint32_t member = 0;
  std::vector<uint32_t> pushed;
  std::function<void()> on_push;
  ConfigLock config_lock;
};

struct ConfigLockTest : testing::Test {
  Group group;
  Client a{group}, b{group}, c{group};
};

TEST_F(ConfigLockTest, is_held_by_one_or_shared_by_several) {
  EXPECT_EQ(a.lock(kShared), 0u);
  EXPECT_EQ(b.lock(kShared | kExclusive), 0u);
  EXPECT_EQ(c.lock(kExclusive | kTry), 1u);
  EXPECT_EQ(group.structure().holders, 2);
  EXPECT_EQ(a.unlock(), 0u);
  EXPECT_EQ(b.unlock(), 0u);
  EXPECT_EQ(c.lock(kExclusive | kTry), 0u);
  EXPECT_EQ(a.lock(kShared | kTry), 1u);
  EXPECT_EQ(c.unlock(), 0u);
  EXPECT_EQ(group.structure().state, Hold::none);
}

TEST_F(ConfigLockTest, is_refused_to_who_tries_only_while_a_stopped_member_keeps_its_turn) {
  const uint32_t stopped = group.join();
  ASSERT_TRUE(group.take_turn(stopped));
  EXPECT_EQ(a.lock(kShared | kTry), 1u);

  auto later = a.lock_later(kShared | kTry);
  group.await_waiting();
  group.end_turn(stopped);
  EXPECT_EQ(later.get(), 0u);
}

TEST_F(ConfigLockTest, is_refused_to_who_tries_while_another_thread_of_its_context_waits) {
  EXPECT_EQ(a.lock(kExclusive), 0u);
  auto waiting = b.lock_later(kExclusive);
  group.await_waiting();
  EXPECT_EQ(b.lock(kExclusive | kTry), 1u);
  EXPECT_EQ(a.unlock(), 0u);
  EXPECT_EQ(waiting.get(), 0u);
}

/// They would act on the lock that the waiting thread gets.
TEST_F(ConfigLockTest, is_neither_given_back_nor_used_by_who_has_not_got_it_yet) {
  EXPECT_EQ(a.lock(kExclusive), 0u);
  auto waiting = b.lock_later(kExclusive);
  group.await_waiting();
  EXPECT_EQ(b.unlock(), 1u);
  EXPECT_EQ(b.push_misscount(60), 1u);
  EXPECT_EQ(a.unlock(), 0u);
  EXPECT_EQ(waiting.get(), 0u);
  EXPECT_EQ(c.lock(kExclusive | kTry), 1u);
  EXPECT_EQ(b.unlock(), 0u);
}

TEST_F(ConfigLockTest, is_had_twice_only_when_shared) {
  EXPECT_EQ(a.lock(kShared), 0u);
  EXPECT_EQ(a.lock(kShared), 0u);
  EXPECT_EQ(a.lock(kExclusive), 1u);
  EXPECT_EQ(a.unlock(), 0u);
  EXPECT_EQ(b.lock(kExclusive | kTry), 1u);
  EXPECT_EQ(a.unlock(), 0u);
  EXPECT_EQ(a.unlock(), 1u);
  EXPECT_EQ(b.lock(kExclusive), 0u);
  EXPECT_EQ(b.lock(kExclusive), 1u);
  EXPECT_EQ(b.lock(kShared), 1u);
  EXPECT_EQ(b.unlock(), 0u);
}

TEST_F(ConfigLockTest, goes_to_who_waits_when_the_holder_gives_it_back_or_dies) {
  EXPECT_EQ(a.lock(kExclusive), 0u);
  auto second = b.lock_later(kExclusive);
  group.await_waiting();
  EXPECT_EQ(group.structure().waiters, 1);
  EXPECT_EQ(a.unlock(), 0u);
  EXPECT_EQ(second.get(), 0u);

  auto third = c.lock_later(kShared);
  group.await_waiting();
  b.die();
  EXPECT_EQ(third.get(), 0u);
  EXPECT_EQ(group.structure().holders, 1);
  EXPECT_NE(b.unlock(), 0u);
  EXPECT_EQ(b.lock(kShared), 0u);
}

TEST_F(ConfigLockTest, forgets_who_dies_while_waiting) {
  EXPECT_EQ(a.lock(kExclusive), 0u);
  auto second = b.lock_later(kExclusive);
  group.await_waiting();
  b.die();
  EXPECT_EQ(second.get(), uint32_t(CLSSRET_COMM));
  EXPECT_EQ(c.lock(kShared | kTry), 1u);
  EXPECT_EQ(group.structure().waiters, 0);
  EXPECT_EQ(a.unlock(), 0u);
}

TEST_F(ConfigLockTest, is_not_held_by_a_dead_member_whose_number_was_given_away) {
  EXPECT_EQ(a.lock(kExclusive), 0u);
  a.die();
  EXPECT_EQ(b.lock(kExclusive), 0u);  // without anybody in between who could have noticed
  EXPECT_EQ(b.member, a.member);
  EXPECT_EQ(group.structure().holders, 1);
  EXPECT_EQ(b.unlock(), 0u);
}

TEST_F(ConfigLockTest, lets_its_holder_push) {
  EXPECT_EQ(a.push_misscount(1), 1u);
  EXPECT_EQ(a.lock(kExclusive), 0u);
  a.on_push = [&] {
    const LockStructure lock = group.structure();
    EXPECT_TRUE(lock.is_pushing);
    EXPECT_EQ(read_config_block({lock.push, sizeof lock.push}).misscount, 60u);
  };
  EXPECT_EQ(a.push_misscount(60), 0u);
  EXPECT_FALSE(group.structure().is_pushing);
  EXPECT_EQ(a.pushed, std::vector<uint32_t>{60});

  ConfigBlock unsound;
  unsound.file_count = 99;
  EXPECT_EQ(a.config_lock.push(a, nullptr, 0, 0), uint32_t(CLSSRET_BADARG));
  EXPECT_EQ(a.config_lock.push(a, &unsound, 0, 0), uint32_t(CLSSRET_BADARG));
  EXPECT_EQ(a.config_lock.push(a, &unsound, 0, 1), uint32_t(CLSSRET_BADARG));
  EXPECT_EQ(a.unlock(), 0u);
}

TEST_F(ConfigLockTest, says_when_the_time_was_up_before_the_push) {
  const ConfigBlock block;
  EXPECT_EQ(a.lock(kExclusive), 0u);
  const uint32_t stopped = group.join();
  ASSERT_TRUE(group.take_turn(stopped));
  group.is_restless = true;
  for (int i = 0; i < 500; ++i)  // it may be up at any moment between two looks at the clock
    ASSERT_EQ(a.config_lock.push(a, &block, 1, 0), uint32_t(CLSSRET_24)) << i;
  group.is_silent = true;
  EXPECT_EQ(a.config_lock.push(a, &block, 1, 0), uint32_t(CLSSRET_24));
  EXPECT_TRUE(a.pushed.empty());
}

TEST_F(ConfigLockTest, never_lets_a_refused_push_through_with_the_rights_of_others) {
  for (const uint32_t refusal : {CLSSRET_NOACCESS, CLSSRET_27, CLSSRET_24}) {
    a.on_push = [refusal] { throw Failure(refusal); };
    EXPECT_EQ(a.lock(kExclusive), 0u);
    EXPECT_EQ(a.push_misscount(60), refusal);
    a.die();
    EXPECT_EQ(b.lock(kExclusive), 0u);
    EXPECT_EQ(b.unlock(), 0u);
    EXPECT_TRUE(b.pushed.empty()) << refusal;
    a.unlock();
  }
}

TEST_F(ConfigLockTest, takes_the_mark_of_a_refused_push_away_although_memory_is_short) {
  a.on_push = [&] {
    group.is_short_of_memory = true;
    throw Failure(CLSSRET_NOACCESS);
  };
  EXPECT_EQ(a.lock(kExclusive), 0u);
  EXPECT_EQ(a.push_misscount(60), uint32_t(CLSSRET_NOACCESS));
  a.die();
  EXPECT_EQ(b.lock(kExclusive), 0u);
  EXPECT_TRUE(b.pushed.empty());
}

TEST_F(ConfigLockTest, sends_again_what_a_dead_member_was_pushing) {
  a.on_push = [&] {
    a.die();
    throw Failure(CLSSRET_COMM);
  };
  EXPECT_EQ(a.lock(kExclusive), 0u);
  EXPECT_EQ(a.push_misscount(60), uint32_t(CLSSRET_COMM));
  EXPECT_EQ(b.lock(kExclusive), 0u);
  EXPECT_EQ(b.pushed, std::vector<uint32_t>{60});
  EXPECT_EQ(b.unlock(), 0u);
  EXPECT_EQ(c.lock(kExclusive), 0u);
  EXPECT_TRUE(c.pushed.empty());
  EXPECT_EQ(c.unlock(), 0u);
}

TEST_F(ConfigLockTest, forgets_a_refused_push_that_is_still_marked) {
  EXPECT_EQ(a.lock(kShared), 0u);
  EXPECT_EQ(b.lock(kShared), 0u);
  LockStructure lock = group.structure();
  lock.begin_push({}, 0);
  group.set_data(lock.bytes());
  EXPECT_EQ(b.unlock(), 0u);
  EXPECT_EQ(c.lock(kShared), 0u);
  EXPECT_TRUE(b.pushed.empty() && c.pushed.empty());
}

TEST_F(ConfigLockTest, begins_anew_with_its_group) {
  a.on_push = [&] {
    group.begin_anew();
    throw Failure(CLSSRET_COMM);
  };
  EXPECT_EQ(a.lock(kExclusive), 0u);
  EXPECT_EQ(a.push_misscount(60), uint32_t(CLSSRET_COMM));
  EXPECT_EQ(b.lock(kExclusive), 0u);
  EXPECT_EQ(b.pushed, std::vector<uint32_t>{60});
  EXPECT_EQ(group.structure().instantiation, 2u);
  EXPECT_EQ(b.unlock(), 0u);
}

TEST_F(ConfigLockTest, leaves_an_unknown_structure_alone) {
  const auto result = [&](uint16_t version, uint32_t id, uint32_t instantiation) {
    LockStructure lock(GroupState{.id = id, .instantiation = instantiation, .incarnation = 0, .members = {}});
    lock.version = version;
    const std::string data(lock.bytes());
    group.set_data(data);
    const uint32_t result = a.lock(kExclusive);
    EXPECT_TRUE(group.data() == data);
    return result;
  };
  EXPECT_EQ(result(2, 7, 1), uint32_t(CLSSRET_NOTSUPPORTED));
  EXPECT_EQ(result(1, 8, 1), uint32_t(CLSSRET_FAILURE));
  EXPECT_EQ(result(1, 7, 2), uint32_t(CLSSRET_FAILURE));
  group.set_data("something else");
  EXPECT_EQ(a.lock(kExclusive), uint32_t(CLSSRET_FAILURE));
  group.set_data("");
  EXPECT_EQ(a.lock(kTry), uint32_t(CLSSRET_BADARG));
  EXPECT_EQ(a.lock(kExclusive), 0u);
  group.set_data("");
  EXPECT_EQ(a.push_misscount(1), uint32_t(CLSSRET_FAILURE));
  EXPECT_EQ(a.unlock(), uint32_t(CLSSRET_FAILURE));
}

}  // namespace
}  // namespace qvx::css
