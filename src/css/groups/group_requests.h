#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "css/core/registration.h"

namespace qvx::css {

// What a group's member asks of the daemon. Calls throw Failure.

/// The next event of a group, or nothing when none comes in time or the wait is ended. CLSSRET_8 when the
/// group cannot be followed any more, CLSSRET_SHUTDOWN.
std::optional<Reply> clssgsGroupGetStatus(Registration& group, Deadline deadline);

/// Joins the group, however long the daemon needs to become active. `flags` as in Registration::join.
/// CLSSRET_RANGE when the group is full, CLSSRET_INUSE when somebody has the member number.
Reply clssgsGroupJoin(Registration& group, uint32_t flags, std::string_view private_data = {},
                      std::string_view public_data = {});

/// What the daemon keeps for a group.
enum class GroupProperty : uint32_t { master = 1, lock = 2, private_data = 3, public_data = 4, fencing = 5 };

/// Sets a property and, with `waits`, waits for the answer. `extra` says more about a change of the lock:
/// 0xffffffff takes it, any other number gives it back. CLSSRET_NOTFOUND when the member may not change it
/// now.
void clssgsUpdateGroupProperty(Registration& group, GroupProperty property, std::string_view value,
                               uint32_t extra = 0, bool waits = true);

/// The value for one of the two kinds of group data.
std::string data_value(std::string_view data);

/// The value for the master and the lock.
std::string member_value(uint32_t member, uint32_t word);

/// Which data a message reads or writes.
enum class DataKind : uint32_t { member_private = 1, member_public = 2, group_private = 3, group_public = 4 };

/// Asks for the group's private data, which is empty as long as nobody has set it.
Reply ask_for_private_data(Registration& group);

/// The data in the reply to a request for any kind of it.
std::string_view data_in(const Reply& reply);

}  // namespace qvx::css
