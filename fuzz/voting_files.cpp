// What other clients and the daemon leave behind: the configuration, its lock and the leases.

#include "css/configuration/voting_file.h"
#include "css/core/lock_structure.h"
#include "platform/wire.h"

using namespace qvx::css;

namespace {

void use_lock(std::string_view bytes) {
  LockStructure lock = read_lock_structure(bytes);
  if (lock.version > LockStructure::kVersion) return;
  GroupState group;
  group.members.bits.fill(0x55);
  lock.drop_absent(group);
  lock.request(1, Hold::exclusive, true);
  lock.release_from(2);
}

void format_with(const ConfigBlock& configuration) {
  VotingFile file;
  file.configuration = configuration;
  std::string block(file.largest_block(), '\0');
  file.fill(block, 6, 2);
}

void format_with(std::vector<Lease> leases) {
  VotingFile file;
  file.leases = std::move(leases);
  std::string block(file.largest_block(), '\0');
  for (uint32_t node = 0; node < 4; ++node) file.fill(block, 1040 + node, 2);
}

template <class Work>
void attempt(const Work& work) try {
  work();
} catch (const qvx::WireError&) {
  return;
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const char* data, size_t size) {
  const std::string_view bytes(data, size);
  attempt([&] { use_lock(bytes); });
  attempt([&] { format_with(read_config_block(bytes)); });
  attempt([&] { format_with(read_leases(bytes)); });
  return 0;
}
