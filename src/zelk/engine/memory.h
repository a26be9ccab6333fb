#pragma once

#include "zelk/engine/module.h"

namespace qvx::zelk {

/// A region out of which blocks are allocated. Processes that share it tell each other the blocks' ids. What
/// it is made of is the business of its modules.
class Memory final : public ModuleObject {
 public:
  static constexpr const char* kName = "zelkMemory";

  Memory(Work& work, std::shared_ptr<Context> context, const Site& site, const char* name, uint64_t length);

  const ObjectKind& kind() const override;
  std::string text() const override;
  void dump(Work& work, uint32_t dump_flags) override;

  const std::string name;
  const uint64_t length;

 private:
  bool end(Work& work, uint32_t destroy_flags) override;
};

// What stands behind the public calls, with the object's lock held.
void zelkInternalMemory(Work& work, const Site& site, Context& context, uint64_t* handle, const char* name,
                        uint64_t length, uint64_t header_length, uint32_t flags);
void zelkInternalMemoryAlloc(Work& work, Memory& memory, uint64_t* id, void** pointer, uint64_t length);
void zelkInternalMemoryFree(Work& work, Memory& memory, uint64_t id);
void zelkInternalMemoryIdToPtr(Work& work, Memory& memory, uint64_t id, void** pointer);
void zelkInternalMemoryPtrToId(Work& work, Memory& memory, const void* pointer, uint64_t* id);

}  // namespace qvx::zelk
