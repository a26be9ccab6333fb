#include "zelk/engine/module.h"

#include <algorithm>
#include <cstring>

#include "zelk/core/names.h"
#include "zelk/core/trace.h"
#include "zelk/core/value.h"
#include "zelk/engine/attempt.h"
#include "zelk/engine/endpoint.h"

namespace qvx::zelk {
namespace {

std::span<const ModuleRow* const> known;

constexpr size_t kMostModules = 20;  ///< in one list of a name record

bool serves(const ModuleRow& row, ModuleType type) { return row.type == type || row.type == ModuleType::any; }
bool is_end(const ModuleRow& row) { return !std::strcmp(row.name, "head") || !std::strcmp(row.name, "base"); }

}  // namespace

void set_modules(std::span<const ModuleRow* const> rows) { known = rows; }
std::span<const ModuleRow* const> modules() { return known; }

const ModuleRow& zelkManagerFindModule(const Work& work, ModuleType type, std::string_view name) {
  const auto found = std::ranges::find_if(
      known, [&](const ModuleRow* row) { return serves(*row, type) && row->name == name; });
  if (found == known.end()) {
    refuse(work, zelkretFail, "failed to find module, man %p, type %s, name '%s'",
           static_cast<const void*>(known.data()), module_type_text(uint32_t(type)).c_str(),
           std::string(name).c_str());
  }
  return **found;
}

ModuleType ModuleObject::module_type() const {
  switch (kind().type) {
    case zelktypeContext:
      return ModuleType::context;
    case zelktypeEndpoint:
      return ModuleType::endpoint;
    case zelktypeAddress:
      return ModuleType::address;
    case zelktypeContainer:
      return ModuleType::container;
    case zelktypeMemory:
      return ModuleType::memory;
    default:
      return ModuleType::none;
  }
}

void ModuleObject::start_stack(const Work& work, ModuleType type) {
  insert(0, zelkManagerFindModule(work, type, "head"));
  insert(1, zelkManagerFindModule(work, type, "base"));
}

void ModuleObject::insert(size_t place, const ModuleRow& row) {
  modules_.insert(modules_.begin() + ptrdiff_t(place), std::make_unique<Module>(*this, row));
  link();
}

/// Takes out what stands from `first` on down to base.
void ModuleObject::take_out(Work& work, size_t first) {
  attempt([&] { run_from<&Operations::destroy>(work, modules_[first].get()); });
  modules_.erase(modules_.begin() + ptrdiff_t(first), modules_.end() - 1);
  link();
}

void ModuleObject::link() {
  for (size_t i = 0; i < modules_.size(); ++i) {
    modules_[i]->above = i > 0 ? modules_[i - 1].get() : nullptr;
    modules_[i]->below = i + 1 < modules_.size() ? modules_[i + 1].get() : nullptr;
  }
}

void ModuleObject::build_stack(Work& work, const char* name, uint32_t creation_flags,
                               const std::function<void()>& use) {
  const size_t first = modules_.size() - 1;
  try {
    if (module_type() == ModuleType::context) {
      for (const ModuleRow* const row : known) {
        if (serves(*row, ModuleType::context) && !is_end(*row)) insert(modules_.size() - 1, *row);
      }
    } else {
      NameRecord root;
      root.name = name ? name : "";
      if (creation_flags & ZELK_SHARED) root.above.push_back("mux");
      if (creation_flags & ZELK_AUTHENTICATED) root.above.push_back("clsa");
      if (creation_flags & ZELK_FRAMED) root.above.push_back("packet");
      root.above.push_back(split_type_name(work, name).type);
      build(work, nullptr, root);
    }
    run<&Operations::create>(work, *this, name);
    use();
  } catch (...) {
    take_out(work, first);
    throw;
  }
}

/// Adds the modules of a record from the top downwards. A module whose hook gives no name ends the stack:
/// what it lists above itself still gets its place.
void ModuleObject::build(Work& work, const ModuleRow* own, NameRecord& record) {
  const auto add = [&](const std::vector<std::string>& names) {
    for (size_t i = 0; i < names.size() && i < kMostModules; ++i) {
      const ModuleRow& row = zelkManagerFindModule(work, module_type(), names[i]);
      if (is_end(row)) {
        refuse(work, zelkretFail, "failed to find module, man %p, type %s, name '%s'",
               static_cast<const void*>(known.data()), module_type_text(uint32_t(module_type())).c_str(),
               names[i].c_str());
      }
      NameRecord inner;
      row.rewrite_name(work, row, record.name ? record.name->c_str() : nullptr, inner);
      build(work, &row, inner);
      if (inner.name) continue;
      record.name.reset();
      return;
    }
  };
  add(record.above);
  if (own) insert(modules_.size() - 1, *own);
  if (record.name) add(record.below);
}

void ModuleObject::copy_stack(Work& work, const ModuleObject& model) {
  for (Module* from = model.top(); from; from = from->below) {
    if (is_end(from->row)) continue;
    insert(modules_.size() - 1, from->row);
    Module& made = **(modules_.end() - 2);
    if (made.row.operations.init.run) made.row.operations.init.run(work, made, from);
  }
}

void ModuleObject::add_module(Work& work, std::string_view name) {
  const ModuleRow& row = zelkManagerFindModule(work, module_type(), name);
  if (is_end(row) || row.operations.socket_ready || row.rewrite_name == end_stack) {
    refuse(work, zelkretFail, "module '%s' cannot stand on top of others", row.name);
  }
  insert(1, row);
  Module& made = *modules_[1];
  if (made.row.operations.init.run) made.row.operations.init.run(work, made, nullptr);
}

Module& ModuleObject::matching(const Work& work, const Module& like) const {
  const auto found = std::ranges::find_if(
      modules_, [&](const auto& module) { return !std::strcmp(module->row.module, like.row.module); });
  if (found == modules_.end())
    refuse(work, zelkretFail, "failed to find module %s data in obj %s", like.row.module, text().c_str());
  return **found;
}

std::string ModuleObject::stack_text() const {
  constexpr size_t kMost = 2047;
  std::string text;
  for (const auto& module : modules_) {
    if (!text.empty()) text += ',';
    text += ' ';
    text += module->row.name;
  }
  return text.substr(0, kMost);
}

void no_module_below(const Work& work, const Module* module, uint32_t operation) {
  refuse(work, zelkretFail, "buffer overflow searching for next mctx %p, type %s",
         static_cast<const void*>(module), function_type_text(operation).c_str());
}

void zelkobj_completeRequest(Work& work, Module& module, Request& request) {
  if (&module == request.top) return zelkRequestMarkDoneF(work, request);
  for (Module* above = module.above; above; above = above->above) {
    if (above->row.operations.complete_request.run)
      return above->row.operations.complete_request.run(work, *above, request);
    if (above == request.top) return zelkRequestMarkDoneF(work, request);
  }
  refuse(work, zelkretFail, "buffer underflow searching for prev mctx %p, type %s",
         static_cast<const void*>(&module), function_type_text(12).c_str());
}

uint32_t zelkobj_attribute(Work& work, Module* from, const AttributeCall& call) {
  for (Module* module = from; module; module = module->below) {
    const Attribute* found = nullptr;
    for (const Attribute& attribute : module->row.attributes) {
      if (attribute.flags & Attribute::kAnyName) {
        if (attribute.access) found = &attribute;
      } else if (!std::strcmp(attribute.name, call.name)) {
        found = &attribute;
        break;
      }
    }
    if (found) return found->access(work, *module, *found, call);
  }
  return zelkretInvalidAttribute;
}

void zelkInternalGetAttribute(Work& work, ModuleObject& object, uint32_t kind, const char* name, void* value,
                              uint32_t length, uint32_t* needed) {
  const Locked hold(work, object);
  const uint32_t code =
      zelkobj_attribute(work, object.top(), {name ? name : "", kind, value, length, needed, false});
  if (code != zelkretSuccess) refuse(work, code, "failed during zelkInternalGetAttribute");
}

void zelkInternalSetAttribute(Work& work, ModuleObject& object, uint32_t kind, const char* name,
                              const void* value, uint32_t length) {
  const Locked hold(work, object);
  const uint32_t code = zelkobj_attribute(
      work, object.top(), {name ? name : "", kind, const_cast<void*>(value), length, nullptr, true});
  if (code != zelkretSuccess) refuse(work, code, "failed during zelkInternalSetAttribute");
}

std::string attribute_text(Work& work, ModuleObject& object, const char* name) {
  char text[1024] = "";
  zelkInternalGetAttribute(work, object, zelktypeString, name, text, sizeof text, nullptr);
  return text;
}

uint32_t answer_text(Work& work, const AttributeCall& call, std::string_view text) {
  const std::string ended(text);
  return zelkTypeConvert(work, call.kind, call.value, call.length, call.needed, zelktypeString, ended.c_str(),
                         uint32_t(ended.size() + 1));
}

uint32_t answer_number(Work& work, const AttributeCall& call, uint32_t number) {
  return zelkTypeConvert(work, call.kind, call.value, call.length, call.needed, zelktypeNumber, &number,
                         sizeof number);
}

/// A caller's text counts up to its length or its end, whichever comes first.
uint32_t take_text(Work& work, const AttributeCall& call, std::string& text) {
  char taken[1024] = "";
  const uint32_t code = zelkTypeConvert(work, zelktypeString, taken, sizeof taken - 1, nullptr, call.kind,
                                        call.value, call.length);
  if (code == zelkretSuccess) text = taken;
  return code;
}

uint32_t take_number(Work& work, const AttributeCall& call, uint32_t& number) {
  uint32_t taken = 0;
  const uint32_t code = zelkTypeConvert(work, zelktypeNumber, &taken, sizeof taken, nullptr, call.kind,
                                        call.value, call.length);
  if (code == zelkretSuccess) number = taken;
  return code;
}

}  // namespace qvx::zelk
