#include "zelk/engine/dump.h"
#include "zelk/modules/rows.h"

// A transparent layer: everything goes on to the next module. It offers no operation of its own, which comes
// to the same as passing each one on; only dumps show it.

namespace qvx::zelk {
namespace {

void pass_name_on(Work&, const ModuleRow&, const char* name, NameRecord& record) {
  if (name) record.name = name;
}

void zelkmodNullDump(Work& work, Module& module, uint32_t flags) {
  if (!(flags & kDumpAll) || !(work.flags & Work::kDumpsObjects)) zelkobj_dump(work, module.below, flags);
}

/// Without an accessor it is passed over.
constexpr Attribute kAttributes[] = {{"", uint32_t(zelktypeUnknown), 0, nullptr, Attribute::kAnyName}};

constexpr ModuleRow kRows[] = {
    {"null", "null", ModuleType::any, {.dump = {zelkmodNullDump}}, kAttributes, nullptr, pass_name_on}};

}  // namespace

std::span<const ModuleRow> null_rows() { return kRows; }

}  // namespace qvx::zelk
