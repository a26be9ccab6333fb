/*
 * Keeps the chain of open try statements of a thread and moves errors along it. clskNewFunc links
 * a frame in front of the chain, clskSignal marks the frame that is to get an error and throws,
 * and the catch functions then test that frame's flags. clskDelFunc unlinks the frame, or passes
 * on an error that no clause took. The state is in the frame's flags and in the thread's record,
 * whose `innermost` must be the frame that ends next. A broken order ends the process with a
 * panic.
 */
#include "base/exception_frames.h"

#include <algorithm>
#include <cstring>
#include <string_view>
#include <utility>

#include "base/exception_report.h"
#include "platform/text.h"

namespace qvx {
namespace {

// clskNewFunc stamps this into a frame, and the chain is followed only through frames that carry
// it.
constexpr char kMagic[] = "clskfram";

/// What is thrown. It says nothing: the frame that is to get the error is marked before.
struct Delivery {};

// Null is invalid. Another pointer must at least be readable, because its bytes are compared.
bool valid(const clskFrame* frame) {
  return frame && std::memcmp(frame->magic, kMagic, sizeof frame->magic) == 0;
}

// A frame with CLSK_THROWN and CLSK_CAUGHT prints "THROWN,CAUGHT,". A bad stamp panics here, so a
// walk along a damaged chain stops at the first bad frame.
void clskDumpFr(const clskCtx& context, const char* label, const clskFrame* frame) noexcept {
  if (!valid(frame)) clskGoPanic("BAD FRAME MAGIC", "clskDumpFr", "(:CLSK00032:)");
  static constexpr struct {
    uint32_t flag;
    const char* name;
  } kNames[] = {{CLSK_HAS_FINALLY, "HAS_FINALLY,"}, {CLSK_THROWN, "THROWN,"},   {CLSK_CAUGHT, "CAUGHT,"},
                {CLSK_IN_FINALLY, "IN_FINALLY,"},   {CLSK_RETHROW, "RETHROW,"}, {CLSK_END, "END"}};
  std::string names;
  for (const auto& [flag, name] : kNames) {
    if (frame->flags & flag) names += name;
  }
  clskTrace(context, 1, "%s: fr %p ec %d at %s %s flags 0x%x %s\n", label, static_cast<const void*>(frame),
            int(frame->ecode), frame->func, frame->loc, frame->flags, names.c_str());
}

void trace_chain(const clskCtx& context, const char* label, const clskThr& thread, const clskFrame* frame) {
  clskTrace(context, 1, "%s:  starting for fr %p\n", label, static_cast<const void*>(frame));
  unsigned count = 0;
  for (; frame; frame = frame->prev, ++count) clskDumpFr(context, "clskThrWalk", frame);
  clskTrace(context, 1, "%s:  completed for thr %p, count %u frames\n", label,
            static_cast<const void*>(&thread), count);
}

/// The context while debug checks are on, else null.
const clskCtx* checking() {
  // With clskGetCtx a statement could not end after one of its clauses had ended the layer: that
  // function panics without a context.
  const clskCtx* context = find_context();
  return context && context->debug_checks ? context : nullptr;
}

/// Whether an error can still do something in the frame: reach its clauses or its finally block.
bool takes_errors(const clskFrame& frame) {
  // A caught frame takes one more error as long as its finally block has not begun. A frame that
  // has caught nothing takes errors even inside its finally block: no clause may have them there,
  // and clskDelFunc passes them on.
  return !(frame.flags & CLSK_CAUGHT) ||
         (frame.flags & (CLSK_HAS_FINALLY | CLSK_IN_FINALLY)) == CLSK_HAS_FINALLY;
}

// Sends the error on, from a clause (clskRethrower) or at the statement's end (clskDelFunc, which
// sets CLSK_END first). With a finally block still to run, the error goes to the same frame again.
// Otherwise it goes to the enclosing one.
[[noreturn]] void rethrow(clskThr& thread, clskFrame& frame) {
  const bool ending = frame.flags & CLSK_END;
  if ((frame.flags & CLSK_IN_FINALLY) && !ending) {
    clskGoPanic("illegal rethrow inside finally of frame ", frame.func, frame.loc);
  }
  if ((frame.flags & CLSK_HAS_FINALLY) && !(frame.flags & CLSK_IN_FINALLY)) {
    if (ending || !(frame.flags & CLSK_CAUGHT)) {
      clskGoPanic("rethrow of uncaught exception not in finally", frame.func, frame.loc);
    }
    // The frame stays innermost and, being caught with its finally block to come, takes the error
    // itself. That sets CLSK_RETHROW, so after the finally block clskDelFunc comes back here and
    // the error moves outwards.
    clskSignal(thread);
  }
  if (!frame.prev) report_unhandled("rethrow out of frame", frame.func, frame.loc);
  // Unlinked before the signal, or the search in clskSignal would start at the frame that the
  // error is leaving.
  thread.innermost = frame.prev;
  frame.flags |= CLSK_RETHROW;
  clskSignal(thread);
}

// Chooses the text by which of the two frames still carries the stamp, and reads names and
// locations only from one that does.
[[noreturn]] void panic_wrong_frame(const clskThr& thread, const clskFrame* frame) noexcept {
  const clskFrame* innermost = thread.innermost;
  const auto* address = static_cast<const void*>(frame);
  const auto* expected = static_cast<const void*>(innermost);
  std::string text;
  if (!valid(frame)) {
    text = valid(innermost) ? format("SCRAMBLED FRAME del BAD fr %p should be tfr %p mod=%s loc=%s", address,
                                     expected, innermost->func, innermost->loc)
                            : format("SCRAMBLED FRAMES del BAD fr %p and BAD tfr %p\n", address, expected);
    clskGoPanic(text.c_str(), "clskDelFunc", "(:CLSK00008:)");
  }

  clskCtx& context = clskGetCtx();
  // Both are raised for the whole context, because clskTrace drops the level 1 lines of the walks
  // below while the trace level is 0.
  context.debug_checks = 1;
  context.trace_level = std::max(1u, context.trace_level.load());
  trace_chain(context, "FRAME STACK", thread, frame);
  if (valid(innermost)) {
    trace_chain(context, "THREAD FRAME STACK", thread, innermost);
    text = format("WRONG FRAME del fr %p mod=%s loc=%s, should be tfr %p mod=%s loc=%s", address, frame->func,
                  frame->loc, expected, innermost->func, innermost->loc);
  } else {
    text = format(
        "SCRAMBLED THREAD del fr %p mod=%s loc=%s, BAD tfr %p\n"
        "Likely return from inside try/catch/finally detected",
        address, frame->func, frame->loc, expected);
  }
  clskGoPanic(text.c_str(), "clskDelFunc", "(:CLSK00008:)");
}

/// Whether the frame's clauses may take its error now.
bool catching(clskFrame& frame) {
  // Only a thrown error that no clause has taken counts, and only before the finally block. This
  // keeps a second clause from running after the first, also when a rethrow comes back to the
  // frame.
  if ((frame.flags & (CLSK_THROWN | CLSK_CAUGHT | CLSK_IN_FINALLY)) != CLSK_THROWN) return false;
  if (!frame.fac) frame.fac = frame.thr->errors->facility(1);
  return true;
}

/// Ends the error that the frame was given.
void drop_records(const clskFrame& frame) {
  // A clause that ended the layer has ended the error stack too.
  clskErr* const errors = frame.thr->errors;
  // The mark is the number of records from before the statement. If 2 stood then and the error
  // added 3, the stack goes back from 5 to 2, and the enclosing statement's records stay.
  if (errors && frame.flags & CLSK_THROWN) errors->truncate(int(frame.mark));
}

int caught(clskFrame& frame) {
  // Clearing CLSK_RETHROW is what ends the error: clskDelFunc passes on whatever still has that
  // flag.
  frame.flags = (frame.flags | CLSK_CAUGHT) & ~uint32_t(CLSK_RETHROW);
  return 1;
}

}  // namespace

// The error must already be record 1 of the thread's stack. With frames A, B and C from the
// outside in, where C is caught and has no finally block and B is uncaught, C is dropped from the
// chain and B is marked before the throw.
void clskSignal(clskThr& thread) {
  const clskErr& errors = *thread.errors;
  const clskCtx* checks = checking();
  clskFrame* frame = thread.innermost;
  if (!frame) report_unhandled("no frame in thread", clskErrGetMod(&errors), clskErrGetLoc(&errors));
  if (checks) clskDumpFr(*checks, "signal", frame);
  while (!takes_errors(*frame)) {
    frame = thread.innermost = frame->prev;
    if (!frame) report_unhandled("no frame in pop", clskErrGetMod(&errors), clskErrGetLoc(&errors));
    if (checks) clskDumpFr(*checks, "signal eating", frame);
  }
  // CLSK_RETHROW is set in advance, so an error that no clause takes moves on by itself at the end
  // of the statement.
  frame->flags |= CLSK_THROWN | CLSK_RETHROW;
  frame->ecode = errors.code(1);
  frame->fac = errors.facility(1);
  frame->error = uint32_t(errors.count());
  frame->awaited = 1;
  if (checks) clskDumpFr(*checks, "signaling to fr", frame);
  throw Delivery();
}

}  // namespace qvx

using namespace qvx;

// Opens a statement. All flags are cleared, so CLSK_HAS_FINALLY counts only when it is set after
// this call.
void clskNewFunc(clskFrame* frame, clskThr**, const char* function, const char* location) {
  const clskCtx& context = clskGetCtx();
  clskThr& thread = thread_in(context);
  const bool checks = thread.checked = context.debug_checks;
  if (checks) trace_chain(context, "clskNewFunc", thread, thread.innermost);

  clskFrame* const enclosing = thread.innermost;
  std::memcpy(frame->magic, kMagic, sizeof frame->magic);
  frame->thr = &thread;
  frame->func = function;
  frame->loc = location;
  frame->prev = enclosing;
  frame->fac = nullptr;
  frame->ecode = 0;
  // drop_records cuts the error stack back to this count.
  frame->mark = uint32_t(thread.errors->count());
  frame->flags = 0;
  frame->error = 0;
  frame->awaited = 0;
  thread.innermost = frame;

  if (checks) {
    clskDumpFr(context, "NewFr", frame);
    trace_chain(context, "clskNewFunc:  ending", thread, frame);
  }
}

int clskExThrown(const clskFrame* frame) { return (frame->flags & CLSK_THROWN) != 0; }

int clskExCatchAll(clskFrame* frame) { return catching(*frame) && caught(*frame); }

// Code 0 takes every code of the product and facility.
int clskExCodeMatch(clskFrame* frame, const char* product, const char* facility, int code) {
  if (!catching(*frame) || !frame->fac) return 0;
  if (code != 0 && uint32_t(code) != frame->ecode) return 0;
  if (std::strcmp(frame->fac->product, product) != 0 || std::strcmp(frame->fac->facility, facility) != 0)
    return 0;
  return caught(*frame);
}

int clskExCatchMatch(clskFrame* frame, const char* name) {
  if (!catching(*frame) || frame->ecode != kNamedError) return 0;
  // The name is a prefix: "RUVO:CLSU" takes "RUVO:CLSU:ERR:BADPARM", and an empty name takes every
  // named error.
  return std::string_view(frame->thr->errors->exception_name()).starts_with(name) && caught(*frame);
}

int clskExFinally(clskFrame* frame) {
  if (!(frame->flags & CLSK_HAS_FINALLY)) {
    clskGoPanic("clskExFinally to non-finally try block", frame->func, frame->loc);
  }
  // The block runs once: the first call gives 1 and later ones give 0. From then on a caught frame
  // takes no more errors, so one raised in the block goes outwards.
  if (frame->flags & CLSK_IN_FINALLY) return 0;
  frame->flags |= CLSK_IN_FINALLY;
  return 1;
}

void clskRethrower(clskFrame* frame) {
  clskThr& thread = current_thread();
  if (frame != thread.innermost) clskGoPanic("BAD FRAME", "clskRethrower", "(:CLSK00009:)");
  rethrow(thread, *frame);
}

void clskDelFunc(clskFrame* frame) {
  const bool is_frame = valid(frame);
  // A valid frame names its own record, so the statement can end without a context, which
  // current_thread would need.
  clskThr& thread = is_frame ? *frame->thr : current_thread();
  const clskCtx* checks = thread.checked ? checking() : nullptr;
  if (checks) trace_chain(*checks, "clskDelFunc:  start", thread, thread.innermost);
  if (!is_frame || thread.innermost != frame) panic_wrong_frame(thread, frame);

  frame->flags |= CLSK_END;
  // Does not return. The records stay, since the enclosing statement now needs them.
  if (frame->flags & CLSK_RETHROW) rethrow(thread, *frame);
  drop_records(*frame);
  if (checks) trace_chain(*checks, "clskDelFunc:  before reset", thread, frame);
  thread.innermost = frame->prev;
  if (checks) trace_chain(*checks, "clskDelFunc:  after reset", thread, thread.innermost);
}

// Gives 1 once for the frame that clskSignal marked. Frames that clskSignal skipped are already
// out of the chain, so only one that is still innermost is unlinked here, with its records.
int clskExArrived(clskFrame* frame) {
  if (std::exchange(frame->awaited, 0)) return 1;
  clskThr& thread = *frame->thr;
  if (thread.innermost == frame) {
    thread.innermost = frame->prev;
    drop_records(*frame);
  }
  frame->flags |= CLSK_END;
  return 0;
}

void clskExLeft(clskFrame* frame) {
  // Ending the enclosing statement, or this one a second time, is what finds the chain broken.
  clskThr& thread = *frame->thr;
  clskFrame* ended = frame->prev;
  if (!ended) {
    ended = frame;
    // Null fails the stamp test, so the panic names this frame and tells of a likely return from
    // inside the statement.
    thread.innermost = nullptr;
  }
  panic_wrong_frame(thread, ended);
}
