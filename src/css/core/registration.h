#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "css/daemon/connection.h"
#include "qvx/clssgs.h"

namespace qvx::css {

class Context;

/// The group that every node joins.
constexpr char kNodeGroupName[] = "CSS_INTERNAL_NODE_GROUP";

/// What a context takes part in until the end of one of them.
class Membership {
 public:
  virtual ~Membership() = default;

  /// Leaves at the context's end. Does not throw.
  virtual void end() noexcept = 0;
};

/// A group or a lock that this process has joined at the daemon, or is about to. It has a connection of its
/// own, on which events come, and leaves at the latest when it is destroyed.
class Registration : public Membership {
 public:
  enum class Kind : uint32_t { group = 2, lock = 3 };  ///< as the daemon knows them

  static constexpr uint32_t kAnyMember = 0xffffffff;

  // What a join asks for, beside what only the daemon interprets.
  static constexpr uint32_t kShared = 0x1, kExclusive = 0x2, kTry = 0x10;  ///< locks
  static constexpr uint32_t kLocal = 0x10000, kNodeGroup = 0x20000, kKillable = 0x80000;

  /// Connects, if the process is connected to the daemon. Throws Failure.
  Registration(std::shared_ptr<Context> context, Kind kind, std::string name);  // clsssCommonClientInit
  Registration(const Registration&) = delete;
  ~Registration() override;

  /// Asks the daemon to let this process in, as `member`. Whether it does is the status of the reply; with 0
  /// the fields below are those of the new member. Throws Failure: CLSSRET_NOMSG when the time is up, and
  /// then this registration is of no more use.
  Reply join(uint32_t flags, std::string_view private_data = {},
             std::string_view public_data = {});  // clsssCommonClientJoin

  /// Leaves. Whatever comes of it, the registration has ended for this process. Answers a code.
  uint32_t leave(uint32_t flags = 0) noexcept;  // clsssCommonClientExit

  void end() noexcept override { leave(); }

  /// Replaces the connection, for another join, which fails when the daemon is gone. Throws Failure when the
  /// context has ended or the time is up: whoever tries again and again stops then.
  void reconnect();  // clsssCommonClientRetry

  /// Throws Failure: CLSSRET_COMM without one.
  Connection& connection() const;

  const std::shared_ptr<Context> context;
  const Kind kind;
  const std::string name;
  const uint64_t owner;  ///< the thread that made it

  uint32_t member = kAnyMember;
  clssgsstatus at_join{};            ///< the group when this process had joined; events don't change it
  bool is_local = false;             ///< on this node only
  std::array<uint32_t, 2> unique{};  ///< tells the group from earlier ones of its name

 private:
  void ask_to_leave(uint32_t flags);

  std::unique_ptr<Connection> connection_;
  std::atomic<bool> is_joined_ = false;
};

/// With which a member leaves.
Request exit_request(Registration::Kind kind, uint32_t member, uint32_t flags = 0);

}  // namespace qvx::css
