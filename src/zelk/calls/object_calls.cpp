/*
 * Exported calls that create objects, group them in containers, post to them and end them. A call
 * builds a Call from the caller's position and flags, then, except in zelkGetContainerF, hands
 * call.run two lambdas: a body and a report that words the failure. The body looks up the handles,
 * traces the start and passes the objects to a zelkInternal function. Found objects stand outside
 * both lambdas, because the body fills them and the report reads them. The three calls that create
 * something inside a context share the create template.
 */
#include "zelk/calls/call.h"

// Contexts, addresses, endpoints and containers: making, grouping and ending them.

using namespace qvx::zelk;

namespace {

// Becomes the second argument of look_up there; zelkDestroyF passes true in that place whatever
// its flags are.
constexpr uint32_t kMayBeDying = 0x10000000;  ///< flag of zelkDissociateF

/// A creating call: the handle is 0 unless the object is there.
template <class Create, class Report>
uint32_t create(Call& call, uint64_t ctx, uint64_t* handle, const Create& make, const Report& report) {
  // Declared outside the lambdas: report needs the context's text even when look_up has thrown and
  // make never ran.
  Found<Context> context(ctx);
  // Cleared ahead of the look-up, so that a bad context leaves 0 and not the caller's old value. A
  // null handle is only skipped here; make still receives it through its own capture.
  if (handle) *handle = 0;
  return call.run(
      [&] {
        // Must come before make, which gets the context by reference.
        context.look_up(call);
        make(*context);
        return uint32_t(zelkretSuccess);
      },
      [&] { report(context); });
}

}  // namespace

// Doesn't go through create, since there is no context handle to look up: aim_at_library takes the
// place of the look-up, and the handle is cleared here by hand.
uint32_t zelkContextF(const char* func, const char* file, uint32_t line, uint64_t* ctx, uint32_t flags) {
  // __func__ has to be read here and not in the lambdas below, where it would name the lambda's
  // call operator instead of the exported function.
  Call call(__func__, func, file, line, flags);
  if (ctx) *ctx = 0;
  return call.run(
      [&] {
        call.aim_at_library();
        zelkFetchGlobal(call.work);
        ZELK_STARTED(call, "ctx %p, flags 0x%x", static_cast<void*>(ctx), flags);
        zelkInternalContext(call.work, call.work.caller, ctx, flags);
        return uint32_t(zelkretSuccess);
      },
      [&] { ZELK_FAILED(call, "failed to create ctx %p, flags 0x%x", static_cast<void*>(ctx), flags); });
}

// The addr pointer travels twice: create clears it, and the lambda passes the same pointer to
// zelkInternalAddress. Traces use shown(name), while the internal call gets the name as the caller
// gave it.
uint32_t zelkAddressF(const char* func, const char* file, uint32_t line, uint64_t ctx, uint64_t* addr,
                      const char* name, uint32_t flags) {
  Call call(__func__, func, file, line, flags);
  return create(
      call, ctx, addr,
      [&](Context& context) {
        ZELK_STARTED(call, "ctx %p, addr %p, name '%s', flags 0x%x", static_cast<void*>(&context),
                     static_cast<void*>(addr), shown(name), flags);
        zelkInternalAddress(call.work, call.work.caller, context, addr, name, flags);
      },
      [&](const Found<Context>& context) {
        // Takes the text of the Found and not a pointer as the start line does, because the
        // failure may be that no context was found.
        ZELK_FAILED(call, "failed addr create ctx %s, name '%s', flags 0x%x", context.text().c_str(),
                    shown(name), flags);
      });
}

// Same path as zelkAddressF, with zelkInternalEndpoint as the last step. What make throws passes
// through create into call.run, so no clean-up is needed here.
uint32_t zelkEndpointF(const char* func, const char* file, uint32_t line, uint64_t ctx, uint64_t* endp,
                       const char* name, uint32_t flags) {
  Call call(__func__, func, file, line, flags);
  return create(
      call, ctx, endp,
      [&](Context& context) {
        ZELK_STARTED(call, "ctx %p, endp %p, name '%s', flags 0x%x", static_cast<void*>(&context),
                     static_cast<void*>(endp), shown(name), flags);
        zelkInternalEndpoint(call.work, call.work.caller, context, endp, name, flags);
      },
      [&](const Found<Context>& context) {
        ZELK_FAILED(call, "failed endp create ctx %s, name '%s', flags 0x%x", context.text().c_str(),
                    shown(name), flags);
      });
}

// Only makes the container. Objects are put into it by zelkAssociateF, which takes the handle that
// this call gives out.
uint32_t zelkContainerF(const char* func, const char* file, uint32_t line, uint64_t ctx, uint64_t* cont,
                        uint32_t flags) {
  Call call(__func__, func, file, line, flags);
  return create(
      call, ctx, cont,
      [&](Context& context) {
        ZELK_STARTED(call, "ctx %p, cont %p, flags 0x%x", static_cast<void*>(&context),
                     static_cast<void*>(cont), flags);
        zelkInternalContainer(call.work, call.work.caller, context, cont, flags);
      },
      [&](const Found<Context>& context) {
        ZELK_FAILED(call, "failed container create ctx %s, flags 0x%x", context.text().c_str(), flags);
      });
}

uint32_t zelkAssociateF(const char* func, const char* file, uint32_t line, uint64_t cont, uint64_t obj,
                        uint32_t flags) {
  Call call(__func__, func, file, line, flags);
  Found<Container> container(cont);
  Found<Object> object(obj);
  return call.run(
      [&] {
        // Both handles are looked up before the lock is taken, the container first; if either
        // look-up throws, nothing has been locked.
        container.look_up(call), object.look_up(call);
        ZELK_STARTED(call, "cont %p, obj %p, flags 0x%x", container.pointer(), object.pointer(), flags);
        // Locks the container only; this function passes the object on without locking it. The
        // lock lasts until the lambda ends, so it covers the whole internal call. The site is
        // given by hand because a lambda has no name of its own to show.
        const Locked hold(call.work, *container, call.site(__LINE__));
        zelkInternalAssociate(call.work, *container, *object);
        return uint32_t(zelkretSuccess);
      },
      [&] {
        ZELK_FAILED(call, "failed to associate obj %s with cont %s, flags 0x%x", object.text().c_str(),
                    container.text().c_str(), flags);
      });
}

// Takes no container handle. Unlike zelkAssociateF it locks the object itself.
uint32_t zelkDissociateF(const char* func, const char* file, uint32_t line, uint64_t obj, uint32_t flags) {
  Call call(__func__, func, file, line, flags);
  Found<Object> object(obj);
  return call.run(
      [&] {
        object.look_up(call, flags & kMayBeDying);
        ZELK_STARTED(call, "obj %p, flags 0x%x", object.pointer(), flags);
        const Locked hold(call.work, *object, call.site(__LINE__));
        zelkInternalDissociate(call.work, *object);
        return uint32_t(zelkretSuccess);
      },
      [&] { ZELK_FAILED(call, "failed to dissociate obj %s, flags 0x%x", object.text().c_str(), flags); });
}

// Looks nothing up and never writes to cont: the handle is only turned into text for the trace,
// and the result is that of refuse_as_missing. It needs no call.run, as there is no body that
// could fail.
uint32_t zelkGetContainerF(const char* func, const char* file, uint32_t line, uint64_t obj, uint64_t* cont,
                           uint32_t flags) {
  Call call(__func__, func, file, line, flags);
  call.aim_at_library();
  ZELK_STARTED(call, "oid %s, cont %p, flags 0x%x", oid_text(obj).c_str(), static_cast<void*>(cont), flags);
  return call.refuse_as_missing();
}

uint32_t zelkDestroyF(const char* func, const char* file, uint32_t line, uint64_t obj, uint32_t flags) {
  Call call(__func__, func, file, line, flags);
  Found<Object> object(obj);
  return call.run(
      [&] {
        object.look_up(call, true);
        ZELK_STARTED(call, "obj %p, flags 0x%x", object.pointer(), flags);
        // Released when the lambda ends, and so before the Found, which belongs to the enclosing
        // function. Keep that order: the lock is on the object that the Found leads to.
        const Locked hold(call.work, *object, call.site(__LINE__));
        zelkInternalDestroy(call.work, *object, flags);
        return uint32_t(zelkretSuccess);
      },
      [&] { ZELK_FAILED(call, "failure to destroy obj %s, flags 0x%x", object.text().c_str(), flags); });
}

// Differs from its neighbours in the third argument of look_up, and in that it takes no lock
// before zelkInternalPost.
uint32_t zelkPostF(const char* func, const char* file, uint32_t line, uint64_t obj, uint32_t flags) {
  Call call(__func__, func, file, line, flags);
  Found<Object> object(obj);
  return call.run(
      [&] {
        object.look_up(call, false, true);
        ZELK_STARTED(call, "obj %p, flags 0x%x", object.pointer(), flags);
        zelkInternalPost(call.work, *object, flags);
        return uint32_t(zelkretSuccess);
      },
      [&] { ZELK_FAILED(call, "failed to post obj %s, flags 0x%x", object.text().c_str(), flags); });
}
