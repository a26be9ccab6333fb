#include "css/core/context.h"

#include <cstring>
#include <new>
#include <utility>

#include "platform/thread_id.h"
#include "qvx/clsu.h"

namespace qvx::css {
namespace {

clsssfunctions functions_of(const clsssinitrec& record) {
  clsssfunctions functions{};
  if (record.functions) functions = *record.functions;
  if (!functions.print) functions.print = clsunotrace;
  if (!functions.trace) functions.trace = clsunotrace;
  return functions;
}

}  // namespace

clsssinitrec own_record(const clsssfunctions* functions, void* functions_context) {
  clsssinitrec record{};
  record.allocate = clsuslmmalloc;
  record.release = clsuslmfree;
  record.functions_size = sizeof *functions;
  record.functions = functions;
  record.functions_context = functions_context;
  return record;
}

Context::Context(const clsssinitrec& given, uint32_t flags)
    : working_for(given.process ? std::to_string(given.process->process) : ""),
      global(Global::attach(flags)),
      record(given),
      functions(functions_of(given)) {}

Context::~Context() { end(); }

uint32_t Context::end() {
  decltype(shares) shares_ending;
  decltype(registrations) registrations_ending;
  {
    const std::lock_guard lock(mutex);
    if (!leave_by_.is_never()) return CLSSRET_SUCCESS;
    leave_by_ = deadline_after(surroundings.patience);
    shares_ending.swap(shares);
    registrations_ending.swap(registrations);
  }
  for (const auto& share : shares_ending) share->end();
  for (const auto& registration : registrations_ending) registration->end();
  return global->detach();
}

Deadline Context::leave_by() {
  const std::lock_guard lock(mutex);
  return leave_by_;
}

std::shared_ptr<Registration> Context::find_own(Registration::Kind kind, std::string_view name) {
  const uint64_t thread = lasting_thread_id();
  const std::lock_guard lock(mutex);
  const auto found = std::ranges::find_if(registrations, [&](const auto& registration) {
    return registration->kind == kind && registration->owner == thread && registration->name == name;
  });
  return found == registrations.end() ? nullptr : *found;
}

void* Context::allocate(size_t size) const {
  void* const memory = record.allocate(record.memory_context, size);
  if (!memory) throw std::bad_alloc();
  return memory;
}

void Context::release(void* memory) const {
  if (memory) record.release(record.memory_context, memory);
}

char* Context::copy(std::string_view bytes) const {
  const auto memory = static_cast<char*>(allocate(bytes.size() + 1));
  std::memcpy(memory, bytes.data(), bytes.size());
  memory[bytes.size()] = '\0';
  return memory;
}

}  // namespace qvx::css
