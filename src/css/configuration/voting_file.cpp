#include "css/configuration/voting_file.h"

#include <algorithm>
#include <cstddef>
#include <cstring>

#include "platform/clock.h"
#include "platform/environment.h"
#include "platform/random.h"
#include "platform/release.h"
#include "platform/text.h"
#include "platform/wire.h"

namespace qvx::css {
namespace {

// The blocks that are not empty. Numbers of blocks and slots are those of the directory.

constexpr uint32_t kSlots = 512;  // one per node number
constexpr uint32_t kHeaderBlocks = 16;
constexpr uint32_t kInfo = 3, kDirectory = 4, kOperation = 5, kFirstSettings = 6, kSecondSettings = 8,
                   kLmbo = 10;
constexpr uint32_t kFirstNode = kHeaderBlocks, kFirstKill = kFirstNode + kSlots,
                   kFirstLease = kFirstKill + kSlots, kAfterLeases = kFirstLease + kSlots;

constexpr uint32_t kFamily = 0x634C7373;

struct Head {
  uint32_t family = kFamily;
  uint32_t kind;
  uint8_t major = 1, minor = 4;
  uint16_t unused = 0;
};
static_assert(sizeof(Head) == 12);

struct InfoBlock {
  Head head{.kind = 0x496E666F};
  uint16_t size = 24;
  uint16_t unused = 0;
  uint16_t id_offset = 24, id_length = sizeof(VotingFile::Id);
  uint16_t cluster_offset = 40, cluster_length;
  VotingFile::Id id;
};
static_assert(sizeof(InfoBlock) == 40);

struct DirectoryBlock {
  Head head{.kind = 0x546F636B};
  uint32_t slots = kSlots;
  uint32_t unused[2] = {};
  uint32_t blocks = VotingFile::kBlocks;
  uint32_t block_size;
  uint32_t header = 0, header_blocks = kHeaderBlocks;
  uint32_t operation = kOperation;
  uint32_t nodes = kFirstNode, node_blocks = kSlots;
  uint32_t kills = kFirstKill, kill_blocks = kSlots;
  uint16_t leases = kFirstLease, lease_blocks = kSlots;
  uint16_t others[4] = {kFirstSettings, kSecondSettings, kLmbo, kInfo};
};
static_assert(sizeof(DirectoryBlock) == 72);

struct OperationBlock {
  uint32_t family = 0x636C5373, kind = 0x30704572;
  uint32_t operation;
};

struct SettingsBlock {
  Head head{.kind = 0x5663696E};
  uint16_t one = 1, zero = 0;
  uint16_t size;
  uint8_t unused[19] = {};
  uint8_t is_valid = 1;
  uint16_t unused_too = 0;
  uint16_t record_offset = 48, file_count, entry_size, record_size = 48;
  uint32_t heartbeat, misscount, disk_timeout, reboot_latency, diagnostic_wait;
  uint32_t patience;  // in milliseconds
  uint32_t zero_too = 0;
  uint32_t active_version;
};
static_assert(sizeof(SettingsBlock) == 80 && offsetof(SettingsBlock, is_valid) == 37);

struct LmboBlock {
  Head head{.kind = 0x4C6D626F};
  uint32_t unused = 0;
  uint32_t size = 24, count = 0;
};

struct NodeBlock {
  Head head{.family = 0x434C5366, .kind = 0};
};

struct KillBlock {
  uint32_t family = 0x636C7353, kind = 0x6B696C4C;
  uint32_t killer = 0xFFFFFFFF;
  uint32_t unused = 0;
  uint32_t node, tick, operation;
};

struct LeaseBlock {
  Head head{.kind = 0x4C656173};
  uint32_t node;
  uint16_t name_offset = 56, name_length = 0;
  uint16_t private_offset = 56, private_length = 0;
  uint16_t end = 56, zero = 0, end_again = 56, zero_too = 0;
  uint64_t one = 1;
  uint8_t is_taken = 0, unused = 0;
  uint16_t size = 56;
  uint32_t unused_too[3] = {};
};
static_assert(sizeof(LeaseBlock) == 56 && offsetof(LeaseBlock, one) == 32);

template <class Record>
void put_record(std::span<char> block, const Record& record, std::string_view rest = {}) {
  std::memcpy(block.data(), &record, sizeof record);
  std::copy(rest.begin(), rest.end(), block.begin() + sizeof record);
}

uint32_t setting(const char* name, uint32_t usual) {
  const auto text = env(name, 31);
  return text ? to_number<uint32_t>(*text).value_or(usual) : usual;
}

/// The configuration of a cluster that has none yet.
ConfigBlock first_configuration() {
  ConfigBlock configuration;
  configuration.misscount = setting("CSS_MISS_COUNT", 30);
  configuration.disk_timeout = setting("CSS_DISK_TIMEOUT", 200);
  configuration.reboot_latency = setting("CSS_REBOOT_TIME", 3);
  configuration.heartbeat = setting("CSS_HEART_BEAT", configuration.misscount > 10 ? 1000 : 200);
  configuration.diagnostic_wait = setting("CSS_DIAGWAIT", 0);
  configuration.active_version = kRelease;
  return configuration;
}

void fill_settings(std::span<char> block, const ConfigBlock& from) {
  const std::string_view list = from.list();
  const SettingsBlock settings{
      .size = uint16_t(sizeof settings + list.size()),
      .file_count = from.file_count,
      .entry_size = from.entry_size,
      .heartbeat = from.heartbeat,
      .misscount = from.misscount,
      .disk_timeout = from.disk_timeout,
      .reboot_latency = from.reboot_latency,
      .diagnostic_wait = from.diagnostic_wait,
      .patience = std::max((from.misscount - from.reboot_latency) * 1000 / 3, 1000u),
      .active_version = from.active_version,
  };
  put_record(block, settings, list);
}

void fill_lease(std::span<char> block, const VotingFile& file, uint32_t node) {
  LeaseBlock record{.node = node};
  std::string names;
  const auto lease = std::find_if(file.leases.begin(), file.leases.end(),
                                  [node](const Lease& candidate) { return candidate.node == node; });
  if (node < file.nodes.size() && file.nodes[node]) {
    const auto& [name, private_name] = *file.nodes[node];
    names = name + '\0' + private_name + '\0';
    record.is_taken = 1;
    record.name_length = uint16_t(name.size());
    record.private_offset = uint16_t(record.name_offset + name.size() + 1);
    record.private_length = uint16_t(private_name.size());
  } else if (lease != file.leases.end()) {
    names = lease->name;
    record.is_taken = lease->is_taken;
    record.name_length = uint16_t(names.size());
    record.private_offset = uint16_t(record.name_offset + names.size());
  }
  record.end = record.end_again = uint16_t(record.name_offset + names.size());
  put_record(block, record, names);
}

/// The daemon's numbers for a purpose differ from block to block.
uint32_t operation_for(uint32_t purpose) {
  constexpr uint32_t kNumbers[] = {0, 1, 2, 0, 3, 4};
  return purpose < std::size(kNumbers) ? kNumbers[purpose] : 0;
}
uint32_t kill_operation_for(uint32_t purpose) {
  constexpr uint32_t kNumbers[] = {0, 0, 1, 8, 0, 2};
  return purpose < std::size(kNumbers) ? kNumbers[purpose] : 0;
}

/// Says no when the block is an empty one.
bool fill_header(std::span<char> block, const VotingFile& file, uint32_t number, uint32_t purpose) {
  switch (number) {
    case kInfo:
      put_record(block, InfoBlock{.cluster_length = uint16_t(file.cluster_id.size()), .id = file.id},
                 file.cluster_id);
      return true;
    case kDirectory:
      put_record(block, DirectoryBlock{.block_size = uint32_t(block.size())});
      return true;
    case kOperation:
      if (purpose != 6) put_record(block, OperationBlock{.operation = operation_for(purpose)});
      return true;
    case kFirstSettings:
    case kSecondSettings:
      fill_settings(block, file.configuration ? *file.configuration : first_configuration());
      return true;
    case kLmbo:
      put_record(block, LmboBlock{});
      return true;
    default:
      return false;
  }
}

bool is_part(uint32_t number, uint32_t purpose) {
  const bool is_kill = number >= kFirstKill && number < kFirstLease;
  const bool is_node = number >= kFirstNode && number < kFirstKill;
  if (purpose == 3) return is_kill;
  return purpose != 6 || !(is_kill || is_node || number == kOperation);
}

}  // namespace

std::vector<Lease> read_leases(std::string_view backup) {
  WireReader reader(backup);
  const uint16_t count = reader.number<uint16_t>();
  reader.skip(6);
  const uint32_t first = reader.number<uint32_t>();
  std::vector<Lease> leases;
  for (uint32_t i = 0; i < count; ++i) {
    constexpr uint64_t kEntrySize = 256;
    WireReader entries(backup);
    entries.skip(first + i * kEntrySize);
    WireReader name = entries;
    name.skip(entries.number<uint32_t>());
    const uint32_t length = entries.number<uint32_t>();
    Lease& lease = leases.emplace_back();
    lease.name = name.bytes(length);
    lease.node = entries.number<uint32_t>();
    lease.is_taken = entries.number<uint32_t>() != 0;
  }
  return leases;
}

VotingFile::Id VotingFile::new_id() {
  Id id;
  random_bytes(id.data(), id.size());
  id[6] = 0x4F;
  id[8] = 0xBF;
  return id;
}

size_t VotingFile::largest_block() const {
  size_t largest = sizeof(SettingsBlock) + (configuration ? configuration->list().size() : 0);
  for (const Lease& lease : leases) largest = std::max(largest, sizeof(LeaseBlock) + lease.name.size());
  for (const auto& node : nodes) {
    if (node)
      largest = std::max(largest, sizeof(LeaseBlock) + node->name.size() + 1 + node->private_name.size() + 1);
  }
  return largest;
}

VotingFile::Filled VotingFile::fill(std::span<char> block, uint32_t number, uint32_t purpose) const {
  std::fill(block.begin(), block.end(), '\0');
  if (number >= kBlocks) return Filled::beyond_the_end;
  if (number >= kAfterLeases || (number < kHeaderBlocks && !fill_header(block, *this, number, purpose)))
    return Filled::yes;
  if (number >= kFirstLease) {
    fill_lease(block, *this, number - kFirstLease);
  } else if (number >= kFirstKill) {
    put_record(
        block,
        KillBlock{.node = number - kFirstKill, .tick = tick_ms(), .operation = kill_operation_for(purpose)});
  } else if (number >= kFirstNode) {
    put_record(block, NodeBlock{});
  }
  return is_part(number, purpose) ? Filled::yes : Filled::no_part_of_it;
}

}  // namespace qvx::css
