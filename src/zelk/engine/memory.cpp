/*
 * Implements memory objects as a thin layer over their modules: each call checks its arguments,
 * then runs the matching operation on the object's stack. Creation builds the stack, sets up the
 * region, and only then enters the object and gives out its handle. Arguments that can't be served
 * are refused before a module is asked.
 */
#include "zelk/engine/memory.h"

#include "zelk/core/names.h"
#include "zelk/core/trace.h"
#include "zelk/engine/attempt.h"
#include "zelk/engine/context.h"
#include "zelk/engine/dump.h"

namespace qvx::zelk {
namespace {

constexpr size_t kMostName = 255;

}  // namespace

Memory::Memory(Work& work, std::shared_ptr<Context> context, const Site& site, const char* name,
               uint64_t length)
    : ModuleObject(std::move(context), site),
      name(std::string_view(name ? name : "").substr(0, kMostName)),
      length(length) {
  start_stack(work, ModuleType::memory);
}

const ObjectKind& Memory::kind() const {
  static constexpr ObjectKind kKind{kName, "zelkGMem", zelktypeMemory};
  return kKind;
}

std::string Memory::text() const {
  return format("%p [%s] { %s : name '%s', len %llu, objFlags 0x%x }", static_cast<const void*>(this),
                oid_text(id).c_str(), kind().name, name.c_str(), static_cast<unsigned long long>(length),
                flags.load());
}

void Memory::dump(Work& work, uint32_t dump_flags) {
  ModuleObject::dump(work, dump_flags);
  dump_line(work, "-- OBJECT zelkMemory --");
  dump_line(work, "name : %s", name.c_str());
}

bool Memory::end(Work& work, uint32_t) {
  // A module's failure is only traced. The answer is true all the same, so it doesn't hold up the
  // end of the object.
  const Outcome outcome = attempt([&] { run<&Operations::destroy>(work, *this); });
  if (outcome.code)
    ZELK_TRACE_CODE(work, kFieldException, 2, outcome.code, "fail to destroy mem %s", text().c_str());
  return true;
}

void zelkInternalMemory(Work& work, const Site& site, Context& context, uint64_t* handle, const char* name,
                        uint64_t length, uint64_t header_length, uint32_t flags) {
  // Refusing leaves the function by an exception. After this check the handle is zeroed, so that a
  // later failure leaves 0 there and not an old id.
  if (!handle) refuse(work, zelkretInvalidObject, "NULL memory not allowed");
  *handle = 0;
  const auto memory = std::make_shared<Memory>(work, context.shared(), site, name, length);
  memory->build_stack(work, name, 0);
  // Needs the finished stack, and comes before enter() so that nobody can find a region that isn't
  // set up.
  run<&Operations::mem_setup>(work, *memory, length, header_length, flags);
  memory->enter(work);
  *handle = memory->id;
}

void zelkInternalMemoryAlloc(Work& work, Memory& memory, uint64_t* id, void** pointer, uint64_t length) {
  if (!id && !pointer)
    refuse(work, zelkretFail, "both ptr and mid as NULL not supported, mem %s", memory.text().c_str());
  // The modules write to locals, so the caller's variables change only if the allocation succeeds.
  // Either one may be null, if the caller wants only the id or only the pointer.
  uint64_t made_id = 0;
  void* made_pointer = nullptr;
  run<&Operations::mem_alloc>(work, memory, made_id, made_pointer, length);
  if (id) *id = made_id;
  if (pointer) *pointer = made_pointer;
}

void zelkInternalMemoryFree(Work& work, Memory& memory, uint64_t id) {
  run<&Operations::mem_free>(work, memory, id);
}

void zelkInternalMemoryIdToPtr(Work& work, Memory& memory, uint64_t id, void** pointer) {
  if (!pointer) refuse(work, zelkretFail, "NULL ptr not supported on mem %s", memory.text().c_str());
  // Here the modules write straight to the caller's variable, which is why null is refused first.
  run<&Operations::mid_to_ptr>(work, memory, id, *pointer);
}

void zelkInternalMemoryPtrToId(Work& work, Memory& memory, const void* pointer, uint64_t* id) {
  if (!pointer || !id) {
    refuse(work, zelkretFail, "NULL ptr %p or mid %p not supported on mem %s", pointer,
           static_cast<void*>(id), memory.text().c_str());
  }
  run<&Operations::ptr_to_mid>(work, memory, pointer, *id);
}

}  // namespace qvx::zelk
