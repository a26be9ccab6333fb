#include "css/manager/cluster_manager.h"

#include <atomic>
#include <memory>
#include <stdexcept>

#include "platform/registry/key_store.h"

namespace qvx::css {
namespace {

constexpr const char* kNames[ClusterManager::kRoutines] = {
    "CMGetVersionInfo",     "CMGetDataTypeSize", "CMGetAttributeValue", "CMInitContext",
    "CMDeleteContext",      "CMTrace",           "CMGetNodeNum",        "CMGetNodeName",
    "CMGetNodeList",        "CMGetPgrpList",     "CMGroupJoin",         "CMGroupExit",
    "CMGroupRegister",      "CMGroupDeregister", "CMGroupGetStatus",    "CMGetMemberPrivateInfo",
    "CMGetMemberPublicInfo"};

constexpr size_t kLongestName = 255;

constinit std::atomic<const ClusterManager*> manager = nullptr;
constinit std::atomic<bool> was_looked_for = false;

/// Only administrators write the machine's registry.
std::string library_name() {
  const auto name = KeyStore::machine().read("SOFTWARE\\QUARVEX\\OSD7k\\CMDLL");
  return name && name->type == KeyType::text && name->data.size() <= kLongestName ? name->data : "";
}

}  // namespace

const ClusterManager* ClusterManager::loaded() { return manager.load(std::memory_order_acquire); }

/// Threads that come at once all open it, and one copy is kept. If they waited for each other, a process that
/// is forked meanwhile would wait for ever.
const ClusterManager* ClusterManager::load() try {
  if (was_looked_for) return loaded();
  std::unique_ptr<const ClusterManager> opened = open();
  const ClusterManager* others = nullptr;
  if (manager.compare_exchange_strong(others, opened.get())) opened.release();
  was_looked_for = true;
  return loaded();
} catch (const std::exception&) {  // descriptors or memory may be short: the next call tries again
  return loaded();
}

std::unique_ptr<const ClusterManager> ClusterManager::open() {
  const std::string name = library_name();
  if (name.empty()) return nullptr;
  std::unique_ptr<ClusterManager> opened(new ClusterManager(name));
  if (!opened->library_.is_loaded()) throw std::runtime_error("cannot load " + name);
  if (!opened->find_routines() || !opened->has_our_version()) return nullptr;
  return opened;
}

bool ClusterManager::find_routines() {
  for (int i = 0; i < kRoutines; ++i) {
    routines_[i] = library_.find(kNames[i]);
    if (!routines_[i]) return false;
  }
  return true;
}

int ClusterManager::get_version_info(const uint32_t* wanted, uint32_t* own, char* text, size_t size,
                                     void* last) const {
  using Routine = int (*)(const uint32_t*, uint32_t*, char*, size_t, void*);
  return reinterpret_cast<Routine>(routines_[kGetVersionInfo])(wanted, own, text, size, last);
}

bool ClusterManager::has_our_version() const {
  const uint32_t wanted[] = {2, 1};
  uint32_t own[2] = {};
  char text[1024] = "";
  return get_version_info(wanted, own, text, sizeof text, nullptr) && own[0] == wanted[0];
}

}  // namespace qvx::css
