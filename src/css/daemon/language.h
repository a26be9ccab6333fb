#pragma once

#include <cstdint>

// The daemon's language: what its messages are called, and what it answers.

namespace qvx::css {

/// Requests, whose replies have the same number, and events, which come unasked.
enum Message : uint16_t {
  kGroupEvent = 1,
  kLockEvent = 2,
  kIntroduce = 3,  ///< the reply is kIntroduced
  kListMembers = 5,
  kJoin = 6,  ///< a group or a lock
  kLeave = 7,
  kJoinShare = 8,
  kLeaveShare = 9,
  kReadPrivateData = 10,  ///< of a member
  kReadPublicData = 11,   ///< of a member
  kIdentifyMember = 14,
  kIntroduced = 15,
  kListNodeGroup = 16,  ///< as kListMembers, for the group of all nodes
  kMaintain = 17,       ///< also asks the daemon to end
  kInvalidateNodes = 18,
  kChangeVotingFile = 19,
  kWriteData = 20,  ///< of the member that asks
  kReadGroupData = 21,
  kHeartbeat = 22,  ///< a request for heartbeats, and each of them
  kInjectFault = 23,
  kReadAttribute = 24,
  kKillMembers = 26,
  kKillRequest = 27,  ///< an event: what agents are to do for kKillMembers
  kSetFencing = 29,
  kFindName = 30,    ///< of a node, by its number; also the cluster's
  kFindNumber = 31,  ///< of a node, by its name
  kReadLease = 32,
  kChangeLease = 33,
  kPurgeLease = 36,
  kListNodes = 37,
  kListVotingFiles = 38,
  kConfigure = 39,  ///< also reads and checks the configuration
  kDeleteNode = 41,
  kSetGroupProperty = 42,
  kLanguageData = 43,  ///< an event: data for a national language
  kReadBackup = 44,
  kDaemonEnds = 45,     ///< an event
  kHeartbeatsEnd = 46,  ///< an event
};

/// What has become of a request.
enum Status : int32_t {
  kDone = 0,
  kNotSupported = -1,  ///< by this daemon or that of another node
  kRejected = -3,      ///< the daemon doesn't do such a thing, or not in the present state
  kNoGroup = -6,
  kNotFound = -7,
  kInvalidMember = -8,  ///< the one that asks
  kNoSuchNumber = -9,   ///< no node can have it; no member has it, or not any more
  kInUse = -10,
  kNoMemory = -11,
  kInternalError = -12,  ///< to a join: the daemon is too busy
  kNoRight = -13,
  kNodeActive = -14,
  kFull = -15,  ///< the group, or the queue for a lock; also: the group has no such member number
  kShuttingDown = -16,
  kNotActiveYet = -17,
  kInvalidDiscovery = -18,
  kConfigurationRejected = -21,
};

// Where those parts of messages lie that are read in several places.

/// CLSSGS_DATA_CHANGED has other things behind its type.
enum GroupEventPart : uint16_t {
  kEventType = 56,  ///< CLSSGS_MEMBERS_CHANGED...
  kEventIncarnation = 68,
  kEventMembers = 72,  ///< how many there are
  kEventMaster = 76,
  kEventMap = 80,
};

enum JoinReplyPart : uint16_t {
  kJoinedKind = 56,
  kJoinedMember = 60,  ///< the new member's number
  kJoinedIncarnation = 64,
  kJoinedMembers = 68,  ///< how many there are
  kJoinedMaster = 72,
  kJoinedHeartbeat = 336,
  kJoinedUnique = 340,  ///< two numbers
  kJoinedMap1 = 348,    ///< numbered as in MemberMaps
  kJoinedMap2 = 412,
  kJoinedMap3 = 476,
};

}  // namespace qvx::css
