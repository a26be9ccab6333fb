#include "platform/text.h"
#include "zelk/core/names.h"
#include "zelk/engine/endpoint.h"
#include "zelk/modules/rows.h"

// Shows all that a module can do, on a small scale: two layers made of one name, data for each object, and
// attributes that ask the layer below.

namespace qvx::zelk {
namespace {

struct Counter final : ModuleData {
  uint32_t count = 0;
};

uint32_t first_count(const Work& work, const Module& module) {
  const uint32_t type = module.owner.kind().type;
  if (type != zelktypeEndpoint && type != zelktypeAddress) {
    refuse(work, zelkretFail, "invalid module create attempt mctx %p", static_cast<const void*>(&module));
  }
  return type == zelktypeEndpoint ? 42 : 23;
}

void zelkmodExampleCreate(Work& work, Module& module, const char* name) {
  module.get<Counter>().count = first_count(work, module);
  pass_down<&Operations::create>(work, module, name);
}

void zelkmodExampleInit(Work& work, Module& module, Module* source) {
  module.get<Counter>().count = source ? source->get<Counter>().count : first_count(work, module);
}

constexpr Operations kOperations = {.create = {zelkmodExampleCreate}, .init = {zelkmodExampleInit}};

void rewrite_name(Work& work, const ModuleRow&, const char* name, NameRecord& record) {
  const std::string_view given = name ? name : "";
  if (given.starts_with("examplePost")) return;
  if (!given.starts_with("example")) {
    record.name = given;
    return;
  }
  record.above = {"null"};
  record.below = {"examplePost"};
  record.name = join_type_name(work, "examplePost", split_type_name(work, name).rest, 1024);
}

uint32_t count_below(Work& work, Module& module, uint32_t& count) {
  return zelkobj_attribute(work, module.below,
                           {"examplePostCount", zelktypeNumber, &count, sizeof count, nullptr, false});
}

uint32_t name_with(Work& work, const Module& module, const AttributeCall& call, uint32_t count) {
  return answer_text(work, call, format("%s://resolvedName:%u", module.row.name, count));
}

uint32_t example_name(Work& work, Module& module, const Attribute&, const AttributeCall& call) {
  if (call.is_set) return zelkretPermissions;
  uint32_t count = 0;
  const uint32_t code = count_below(work, module, count);
  return code ? code : name_with(work, module, call, count);
}

uint32_t example_count(Work& work, Module& module, const Attribute&, const AttributeCall& call) {
  if (call.is_set) {
    AttributeCall inner = call;
    inner.name = "examplePostCount";
    return zelkobj_attribute(work, module.below, inner);
  }
  uint32_t count = 0;
  const uint32_t code = count_below(work, module, count);
  return code ? code : answer_number(work, call, count * count);
}

uint32_t post_name(Work& work, Module& module, const Attribute&, const AttributeCall& call) {
  return call.is_set ? uint32_t(zelkretPermissions)
                     : name_with(work, module, call, module.get<Counter>().count);
}

uint32_t post_count(Work& work, Module& module, const Attribute&, const AttributeCall& call) {
  uint32_t& count = module.get<Counter>().count;
  return call.is_set ? take_number(work, call, count) : answer_number(work, call, count);
}

constexpr Attribute kExampleName = {"name", zelktypeString, 256, example_name};
constexpr Attribute kExampleCount = {"exampleCount", zelktypeNumber, 4, example_count};
constexpr Attribute kPostName = {"name", zelktypeString, 256, post_name};
constexpr Attribute kPostCount = {"examplePostCount", zelktypeNumber, 4, post_count};

constexpr Attribute kAddressAttributes[] = {kExampleName, kExampleCount};
constexpr Attribute kEndpointAttributes[] = {kExampleCount};
constexpr Attribute kPostAddressAttributes[] = {kPostName, kPostCount};
constexpr Attribute kPostEndpointAttributes[] = {kPostCount};

constexpr ModuleRow kRows[] = {
    {"example", "example", ModuleType::address, kOperations, kAddressAttributes, make_data<Counter>,
     rewrite_name},
    {"example", "example", ModuleType::endpoint, kOperations, kEndpointAttributes, make_data<Counter>,
     rewrite_name},
    {"example", "examplePost", ModuleType::address, kOperations, kPostAddressAttributes, make_data<Counter>,
     rewrite_name},
    {"example", "examplePost", ModuleType::endpoint, kOperations, kPostEndpointAttributes, make_data<Counter>,
     rewrite_name},
};

}  // namespace

std::span<const ModuleRow> example_rows() { return kRows; }

}  // namespace qvx::zelk
