#pragma once

#include "platform/text.h"
#include "zelk/core/trace.h"
#include "zelk/engine/request.h"

namespace qvx::zelk {

/// Flags of dumps.
constexpr uint32_t kDumpData = 0x400000;  ///< the bytes of buffers
constexpr uint32_t kDumpAll =
    0x2000000;  ///< what the object holds, in full; with the first context all modules

/// How many elements of a list dumps show; those of a context show more objects.
constexpr size_t kMostDumped = 100;

/// Writes a list of a dump, one line for each element up to `most`.
template <class List, class Text>
void dump_list(const Work& work, const char* name, const List& list, size_t most, const Text& text) {
  if (list.empty()) return dump_line(work, "-- %s EMPTY", name);
  dump_line(work, "-- %s", name);
  uint32_t count = 0;
  for (const auto& element : list) {
    if (count == most) break;
    dump_line(work, "[%3u]  %s", count++, text(element).c_str());
  }
  dump_line(work, "-- %s completed, nobjs %u%c", name, count, list.size() > most ? '+' : ' ');
}

/// Writes what an object holds in full, unless that is happening already.
template <class List, class Dump>
void dump_whole_list(Work& work, const char* name, const List& list, size_t most, uint32_t flags,
                     const Dump& dump) {
  if (list.empty() || !(flags & kDumpAll) || work.flags & Work::kDumpsObjects) return;
  work.flags |= Work::kDumpsObjects;
  dump_line(work, "-- %s %p", name, static_cast<const void*>(&list));
  size_t count = 0;
  for (const auto& element : list) {
    if (count++ == most) break;
    dump(element);
  }
  dump_line(work, "-- %s %p completed", name, static_cast<const void*>(&list));
  work.flags &= ~uint32_t(Work::kDumpsObjects);
}

/// Has the modules from `module` on downwards write their lines.
void zelkobj_dump(Work& work, Module* module, uint32_t flags);

const char* kind_name(RequestType type);

void dump_request(Work& work, const Request& request, uint32_t flags);

/// The same with the data, if the topic is wanted. Never fails.
void dump_for_topic(Work& work, Topic topic, const Request& request) noexcept;

/// All modules of the library.
void dump_modules(const Work& work);

}  // namespace qvx::zelk
