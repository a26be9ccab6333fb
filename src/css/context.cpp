/*
 * Ties a caller's context to the shared global state: the constructor attaches to it and end()
 * detaches, at the latest when the destructor runs. Memory comes from the functions in the
 * caller's record, so what allocate() or copy() returns must go back through release().
 */
#include "css/context.h"

#include <cstring>
#include <new>
#include <utility>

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

Context::Context(const clsssinitrec& given, uint32_t flags)
    : global(Global::attach(flags)), record(given), functions(functions_of(given)) {}

Context::~Context() { end(); }

uint32_t Context::end() {
  decltype(shares) shares_ending;
  decltype(registrations) registrations_ending;
  {
    const std::lock_guard lock(mutex);
    // The first call does the work and later ones, such as the destructor's, return at once; so
    // the global state is detached once per context.
    if (std::exchange(is_ended_, true)) return CLSSRET_SUCCESS;
    shares_ending.swap(shares);
    registrations_ending.swap(registrations);
  }
  // Runs without the mutex, on lists that have been swapped out and that no other thread can reach
  // through the context.
  for (const auto& share : shares_ending) share->end();
  for (const auto& registration : registrations_ending) registration->end();
  return global->detach();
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
