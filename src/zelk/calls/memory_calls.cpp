#include "qvx/zelk_memory.h"
#include "zelk/calls/call.h"

using namespace qvx::zelk;

namespace {

/// A call on a memory object.
template <class Body, class Report>
uint32_t run_on(Call& call, uint64_t mem, const Body& body, const Report& report) {
  Found<Memory> memory(mem);
  return call.run(
      [&] {
        memory.look_up(call);
        body(*memory);
        return uint32_t(zelkretSuccess);
      },
      [&] { report(memory); });
}

}  // namespace

uint32_t zelkMemoryF(const char* func, const char* file, uint32_t line, uint64_t ctx, uint64_t* mem,
                     const char* name, uint64_t len, uint64_t hdrLen, uint32_t flags) {
  Call call(__func__, func, file, line, flags);
  Found<Context> context(ctx);
  if (mem) *mem = 0;
  return call.run(
      [&] {
        context.look_up(call);
        ZELK_STARTED(call, "ctx %p, mem %p, name '%s', len %u, hdrLen %u, flags 0x%x", context.pointer(),
                     static_cast<void*>(mem), shown(name), uint32_t(len), uint32_t(hdrLen), flags);
        zelkInternalMemory(call.work, call.work.caller, *context, mem, name, len, hdrLen, flags);
        return uint32_t(zelkretSuccess);
      },
      [&] {
        ZELK_FAILED(call, "failed memory create ctx %s, name '%s', flags 0x%x", context.text().c_str(),
                    shown(name), flags);
      });
}

uint32_t zelkMemoryAllocF(const char* func, const char* file, uint32_t line, uint64_t mem, uint64_t* mid,
                          void** ptr, uint64_t len, uint32_t flags) {
  Call call(__func__, func, file, line, flags);
  return run_on(
      call, mem,
      [&](Memory& memory) {
        ZELK_STARTED(call, "mem %p, mid %p, ptr %p, len %u, flags 0x%x", static_cast<void*>(&memory),
                     static_cast<void*>(mid), static_cast<void*>(ptr), uint32_t(len), flags);
        const LockedForCall hold(call, memory, __LINE__);
        zelkInternalMemoryAlloc(call.work, memory, mid, ptr, len);
      },
      [&](const Found<Memory>& memory) {
        ZELK_FAILED(call, "alloc failed mem %s, len %p, flags 0x%x", memory.text().c_str(),
                    reinterpret_cast<void*>(len), flags);
      });
}

uint32_t zelkMemoryFreeF(const char* func, const char* file, uint32_t line, uint64_t mem, uint64_t mid,
                         uint32_t flags) {
  Call call(__func__, func, file, line, flags);
  return run_on(
      call, mem,
      [&](Memory& memory) {
        ZELK_STARTED(call, "mem %p, mid %u, flags 0x%x", static_cast<void*>(&memory), uint32_t(mid), flags);
        const LockedForCall hold(call, memory, __LINE__);
        zelkInternalMemoryFree(call.work, memory, mid);
      },
      [&](const Found<Memory>& memory) {
        ZELK_FAILED(call, "free failed mem %s, flags 0x%x", memory.text().c_str(), flags);
      });
}

uint32_t zelkMemoryIdToPtrF(const char* func, const char* file, uint32_t line, uint64_t mem, uint64_t mid,
                            void** ptr, uint32_t flags) {
  Call call(__func__, func, file, line, flags);
  return run_on(
      call, mem,
      [&](Memory& memory) {
        ZELK_STARTED(call, "mem %p, mid %u, ptr %p, flags 0x%x", static_cast<void*>(&memory), uint32_t(mid),
                     static_cast<void*>(ptr), flags);
        const LockedForCall hold(call, memory, __LINE__);
        zelkInternalMemoryIdToPtr(call.work, memory, mid, ptr);
      },
      [&](const Found<Memory>& memory) {
        ZELK_FAILED(call, "id_to_ptr failed mem %s, flags 0x%x", memory.text().c_str(), flags);
      });
}

uint32_t zelkMemoryPtrToIdF(const char* func, const char* file, uint32_t line, uint64_t mem, const void* ptr,
                            uint64_t* mid, uint32_t flags) {
  Call call(__func__, func, file, line, flags);
  return run_on(
      call, mem,
      [&](Memory& memory) {
        ZELK_STARTED(call, "mem %p, ptr %p, mid %p, flags 0x%x", static_cast<void*>(&memory), ptr,
                     static_cast<void*>(mid), flags);
        const LockedForCall hold(call, memory, __LINE__);
        zelkInternalMemoryPtrToId(call.work, memory, ptr, mid);
      },
      [&](const Found<Memory>& memory) {
        ZELK_FAILED(call, "ptr_to_id failed mem %s, ptr %p, flags 0x%x", memory.text().c_str(), ptr, flags);
      });
}
