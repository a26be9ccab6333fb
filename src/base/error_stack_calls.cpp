// What callers do with error stacks and their single records; the calling thread's stack is one of them.

#include <vector>

#include "base/error_parameters.h"
#include "base/exception_frames.h"

namespace qvx {
namespace {

/// The calling thread's own for null.
template <class Stack>
Stack& stack_of(Stack* err) {
  return err ? *err : *current_thread().errors;
}

clskErr* create(uint32_t capacity) { return clskErr::make(clskAlloc(clskErr::size_for(capacity)), capacity); }

/// Puts all records of `source` on top of the thread's stack.
void place_all(clskErr& errors, const clskErr& source) noexcept {
  const int count = source.count();
  // Each record refers to its array here and to texts inside `source`, so neither may go away
  // before place() has copied the bytes. Records count from the newest, but place() wants the
  // oldest first: with three of them the loop takes 3, 2, 1 and fills parameters[2], [1], [0].
  std::vector<clskErr::Parameters> parameters(size_t(count), clskErr::Parameters{});
  std::vector<ErrorRecord> records;
  for (int i = count; i > 0; --i) records.push_back(source.copy_of(i, parameters[size_t(i - 1)]));
  errors.place(records);
}

}  // namespace
}  // namespace qvx

using namespace qvx;

clskErr* clskErrCreate() { return create(clskGetCtx().error_space); }

void clskErrDelete(clskErr* err) { clskFree(err); }

clskErr* clskErrCopy(const clskErr* source, clskErr* destination) {
  const clskErr& from = stack_of(source);
  clskErr& to = stack_of(destination);
  // copy() takes over slots and parameter bytes as they stand, and where the bytes begin depends
  // on the capacity, so a stack of another size is refused, even a larger one.
  if (to.capacity() != from.capacity()) {
    clskThrowPrintf("RUVO:CLSU:ERR:BADPARM", nullptr, 0, "clskErrCopy", "(:CLSK00007:)",
                    "err copy dest space %d != src %d", int(to.capacity()), int(from.capacity()));
  }
  to.copy(from);
  return &to;
}

void clskErrAppend(const clskErr* source, clskErr* destination) {
  const clskErr& from = stack_of(source);
  clskErr& to = stack_of(destination);
  // Pushing a stack onto itself would renumber its records while the loop counts them, as 1 is the
  // newest.
  if (&from == &to) return;
  // Oldest first keeps the order. Capacities may differ here; once the destination counts as full,
  // push() drops the rest.
  for (int i = from.count(); i > 0; --i) {
    clskErr::Parameters parameters;
    to.push(from.copy_of(i, parameters));
  }
}

// Takes ownership of `err`: its records are copied onto the thread's stack first, then it is
// freed, and only then the error is signalled. Null signals what the thread's stack already holds.
void clskErrThrow(clskErr* err) {
  clskThr& thread = current_thread();
  if (err) {
    place_all(*thread.errors, *err);
    clskErrDelete(err);
  }
  clskSignal(thread);
}

// On an empty stack the name is empty, the code 0, and product, facility and message are null. The
// name lies in a buffer of the stack, which is cleared when a record is written or truncate() is
// called.
const char* clskErrGetEx(const clskErr* err) { return stack_of(err).exception_name(); }
const char* clskErrGetProd(const clskErr* err) { return clskgeprod(&stack_of(err), 1); }
const char* clskErrGetFac(const clskErr* err) { return clskgefac(&stack_of(err), 1); }
uint32_t clskErrGetEcode(const clskErr* err) { return stack_of(err).code(1); }
int clskErrGetCount(const clskErr* err) { return stack_of(err).count(); }
const char* clskErrGetMsg(const clskErr* err) { return stack_of(err).labelled(1, "msg"); }

const char* clskErrGetMod(const clskErr* err) {
  const char* module = stack_of(err).labelled(1, "mod");
  return module ? module : "(no mod)";
}

const char* clskErrGetLoc(const clskErr* err) {
  const char* location = stack_of(err).labelled(1, "loc");
  return location ? location : "(no loc)";
}

const char* clskThrGetEx() { return clskErrGetEx(nullptr); }
const char* clskThrGetProd() { return clskErrGetProd(nullptr); }
const char* clskThrGetFac() { return clskErrGetFac(nullptr); }
uint32_t clskThrGetEcode() { return clskErrGetEcode(nullptr); }
int clskThrGetCount() { return clskErrGetCount(nullptr); }
const char* clskThrGetMsg() { return clskErrGetMsg(nullptr); }
const char* clskThrGetMod() { return clskErrGetMod(nullptr); }
const char* clskThrGetLoc() { return clskErrGetLoc(nullptr); }

clskErr* clskThrGetErr() { return current_thread().errors; }
void clskThrClear() { current_thread().errors->truncate(0); }

// A new stack takes its capacity from the thread's own one, not from the current "errspace", since
// clskErrCopy needs them equal. It belongs to the caller.
clskErr* clskThrToErr(clskErr* err) {
  const clskErr* own = current_thread().errors;
  return clskErrCopy(own, err ? err : create(own->capacity()));
}

void clskces(clskErr* err) { err->truncate(0); }
void clskcen(clskErr* err, int count) { err->truncate(count); }

void clskerva(clskErr* err, const clskFac* facility, uint32_t code, uint32_t count,
              const clskParm* parameters) {
  err->push({facility, code, {parameters, count}});
}

void clskpdva(clskErr* err, const clskFac* facility, uint32_t code, uint32_t count,
              const clskParm* parameters, uint32_t more, va_list list) {
  ErrorParameters all;
  all.add({parameters, count});
  all.add_list(more, list);
  err->push({facility, code, all});
}

int clskges(const clskErr* err) { return err->count(); }
const clskFac* clskgef(const clskErr* err, int i) { return err->facility(i); }

const char* clskgeprod(const clskErr* err, int i) {
  const clskFac* facility = err->facility(i);
  return facility ? facility->product : nullptr;
}

const char* clskgefac(const clskErr* err, int i) {
  const clskFac* facility = err->facility(i);
  return facility ? facility->facility : nullptr;
}

uint32_t clskgec(const clskErr* err, int i) { return err->code(i); }
int clskgen(const clskErr* err, int i) { return err->parameter_count(i); }

// Returns 0 and leaves the outputs alone when there is no such parameter. For CLSK_SB8 the length
// is the number itself, so 42 gives 42 in both; for a text it counts the zero byte, so "abc" gives
// 4.
int clskgep(const clskErr* err, int i, int j, uint32_t* type, uint64_t* length, uint64_t* value) {
  const auto parameter = err->parameter(i, j);
  if (!parameter) return 0;
  *type = parameter->type;
  *length = parameter->type == CLSK_SB8 ? parameter->value : parameter->length;
  *value = parameter->value;
  return 1;
}
