#include <cstring>

#include "platform/error.h"
#include "qvx/zelk_memory.h"
#include "zelk/core/names.h"
#include "zelk/core/trace.h"
#include "zelk/engine/attempt.h"
#include "zelk/engine/dump.h"
#include "zelk/modules/rows.h"
#include "zelk/modules/shared_segment.h"

// "smem://NAME": memory that several processes have, in one segment or a chain of them. An id names the
// segment and the offset in it, so that each process finds its own pointer.

namespace qvx::zelk {
namespace {

constexpr uint64_t kHeaderRegion = UINT64_MAX;  ///< the id of the region for users
constexpr size_t kMostName = 255;
constexpr uint32_t kTable = 100;  ///< tables of segments grow by as many

struct SharedMem final : ModuleData {
  std::string name;
  uint64_t length = 0, header_length = 0;
  std::vector<Segment> segments;

  uint32_t most() const { return (uint32_t(segments.size()) / kTable + 1) * kTable; }
};

std::string text(const Module& module) { return module.owner.text(); }

std::string section_name(const SharedMem& data, uint32_t number) {
  return (data.name + format("-%010u", number)).substr(0, kMostName);
}

/// Why there is no section: callers know one code for all that the kernel says.
uint32_t code_of(const Outcome& outcome) {
  return outcome.code == zelkretOutOfMemory ? outcome.code : uint32_t(zelkretFail);
}

uint64_t id_of(const Segment& segment, const char* place) {
  return uint64_t(place - segment.data()) << 32 | segment.number();
}

void zelkmodSharedMemCreate(Work& work, Module& module, const char* name) {
  module.get<SharedMem>().name = split_type_name(work, name).rest.substr(0, kMostName);
  pass_down<&Operations::create>(work, module, name);
}

void zelkmodSharedSegCreate(Work& work, Module& module) {
  auto& data = module.get<SharedMem>();
  const auto number = uint32_t(data.segments.size());
  const std::string name = section_name(data, number);
  const uint64_t size = Segment::size_for(data.length, data.header_length);
  const Outcome outcome = attempt([&] {
    if (size == 0) throw_system_error("shared memory", EFBIG);
    data.segments.emplace_back(SharedMemory::create(name, size), number, data.length, data.header_length);
  });
  if (outcome.code) {
    refuse(work, code_of(outcome), "failed create smem %s, name '%s', len %u, errno %d", text(module).c_str(),
           name.c_str(), uint32_t(size), outcome.error);
  }
}

void zelkmodSharedSegOpen(Work& work, Module& module) {
  auto& data = module.get<SharedMem>();
  const auto number = uint32_t(data.segments.size());
  const std::string name = section_name(data, number);
  std::optional<SharedMemory> memory;
  const Outcome outcome = attempt([&] { memory.emplace(SharedMemory::open(name)); });
  if (outcome.code) {
    refuse(work, code_of(outcome), "failed create open %s, name '%s', errno %d", text(module).c_str(),
           name.c_str(), outcome.error);
  }
  data.segments.emplace_back(work, std::move(*memory), number);
}

void zelkmodSharedMemSetup(Work& work, Module& module, uint64_t length, uint64_t header_length,
                           uint32_t flags) {
  auto& data = module.get<SharedMem>();
  data.length = length;
  data.header_length = header_length;
  if (!(flags & ZELK_MEMORY_OPEN)) return zelkmodSharedSegCreate(work, module);
  do {
    zelkmodSharedSegOpen(work, module);
  } while (data.segments.back().header().continuation != data.segments.back().number());
}

void zelkmodSharedMemAlloc(Work& work, Module& module, uint64_t& id, void*& pointer, uint64_t length) {
  Segment& segment = module.get<SharedMem>().segments.front();
  char* const found = zelkmodSharedSegAlloc(work, module, segment, length);
  if (!found) {
    refuse(work, zelkretFail, "failed to find space to allocate %llu bytes, smem %s",
           static_cast<unsigned long long>(length), text(module).c_str());
  }
  pointer = found;
  id = id_of(segment, found);
}

Segment& segment_of(const Work& work, const Module& module, uint64_t id) {
  auto& data = module.get<SharedMem>();
  const auto number = uint32_t(id);
  if (number >= data.most()) {
    refuse(work, zelkretFail, "requested id segment %u, execeeds max %u, smem %s", number, data.most(),
           text(module).c_str());
  }
  if (number >= data.segments.size()) {
    refuse(work, zelkretFail, "request id segment %u invalid (NULL), smem %s", number, text(module).c_str());
  }
  return data.segments[number];
}

void zelkmodSharedMemFree(Work& work, Module& module, uint64_t id) {
  if (id == kHeaderRegion)
    refuse(work, zelkretFail, "cannot free header memory id for smem %s", text(module).c_str());
  zelkmodSharedSegFree(work, module, segment_of(work, module, id), uint32_t(id >> 32));
}

void zelkmodSharedMemIdToPtr(Work& work, Module& module, uint64_t id, void*& pointer) {
  if (id == kHeaderRegion) {
    const Segment& first = module.get<SharedMem>().segments.front();
    if (first.header().hdr_len == 0)
      refuse(work, zelkretFail, "shared memory contains no header region, smem %s", text(module).c_str());
    pointer = first.data() + sizeof(SharedSegHeader);
    return;
  }
  const Segment& segment = segment_of(work, module, id);
  const uint64_t offset = id >> 32;
  if (offset >= segment.size()) {
    refuse(work, zelkretFail, "requested offset %u not in segment max %u, smem %s", uint32_t(offset),
           uint32_t(segment.size()), text(module).c_str());
  }
  pointer = segment.data() + offset;
}

void zelkmodSharedMemPtrToId(Work& work, Module& module, const void* pointer, uint64_t& id) {
  const auto* const place = static_cast<const char*>(pointer);
  for (const Segment& segment : module.get<SharedMem>().segments) {
    if (place < segment.data() || place >= segment.data() + segment.size()) continue;
    id = id_of(segment, place);
    return;
  }
  refuse(work, zelkretFail, "failed to find ptr %p in smem %s", pointer, text(module).c_str());
}

void zelkmodSharedMemDump(Work& work, Module& module, uint32_t) {
  const auto& data = module.get<SharedMem>();
  dump_line(work, "-- MODULE %s --", "smem");
  dump_line(work, "name       :  %s", data.name.c_str());
  dump_line(work, "len        :  %u", uint32_t(data.length));
  dump_line(work, "hdrLen     :  %u", uint32_t(data.header_length));
  dump_line(work, "maxSegments:  %u", data.most());
  dump_line(work, "numSegments:  %u", uint32_t(data.segments.size()));
  dump_line(work, "flags      :  0x%x", 0u);
  for (const Segment& segment : data.segments)
    dump_line(work, "seg[%04u]  :  %p", segment.number(), static_cast<const void*>(&segment));
  for (const Segment& segment : data.segments) zelkmodSharedSegDump(work, segment);
}

constexpr Operations kOperations = {
    .create = {zelkmodSharedMemCreate},
    .dump = {zelkmodSharedMemDump},
    .mem_setup = {zelkmodSharedMemSetup},
    .mem_alloc = {zelkmodSharedMemAlloc},
    .mem_free = {zelkmodSharedMemFree},
    .mid_to_ptr = {zelkmodSharedMemIdToPtr},
    .ptr_to_mid = {zelkmodSharedMemPtrToId},
};

constexpr ModuleRow kRows[] = {
    {"smem", "smem", ModuleType::memory, kOperations, {}, make_data<SharedMem>, end_stack}};

}  // namespace

std::span<const ModuleRow> shared_memory_rows() { return kRows; }

}  // namespace qvx::zelk
