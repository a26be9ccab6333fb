/*
 * Makes contexts, containers, addresses and endpoints for callers, puts objects into containers,
 * takes them out and posts to them. A creation clears the caller's handle first and writes the id
 * only when the object is entered, so a refusal in between leaves 0 there. The container and post
 * functions look at shared state under the plain lock and refuse after giving it back, because the
 * text of a refusal calls into the objects.
 */
#include <cstring>

#include "platform/text.h"
#include "zelk/core/names.h"
#include "zelk/core/trace.h"
#include "zelk/engine/attempt.h"
#include "zelk/engine/entries.h"
#include "zelk/engine/library.h"

namespace qvx::zelk {
namespace {

void check_place(const Work& work, uint64_t* handle, const char* message) {
  if (!handle) refuse(work, zelkretInvalidObject, "%s", message);
  *handle = 0;
}

}  // namespace

void zelkInternalContext(Work& work, const Site& site, uint64_t* handle, uint32_t flags) {
  check_place(work, handle, "invalid context");
  const auto library = zelkFetchGlobal(work);
  const std::shared_ptr<Context>& first = library->first;
  // With ZELK_CONTEXT_FIRST the caller gets the id of the library's own context, however often he
  // asks, and the other flags aren't looked at.
  const auto context =
      flags & ZELK_CONTEXT_FIRST ? first : Context::make(work, site, library->settings, first.get(), flags);
  *handle = context->id;
  ZELK_TRACE(work, kFieldGeneral, 4, "created new context at %s", context->text().c_str());
}

void zelkInternalContainer(Work& work, const Site& site, Context& context, uint64_t* handle, uint32_t flags) {
  check_place(work, handle, "NULL container not allowed");
  const auto container = std::make_shared<Container>(work, context.shared(), site, flags);
  container->enter(work);
  *handle = container->id;
  ZELK_TRACE(work, kFieldGeneral, 4, "created new container %s", container->text().c_str());
}

// Doesn't enter the address: zelkInternalAddress() does that, while make_endpoint() needs it only
// for the length of the bind. A null name leaves it unnamed.
std::shared_ptr<Address> make_address(Work& work, Context& context, const Site& site, const char* name,
                                      uint32_t flags) {
  auto address = std::make_shared<Address>(work, context.shared(), site, flags);
  if (name) {
    zelkInternalSetAttribute(work, *address, zelktypeString, "name", name, uint32_t(std::strlen(name)));
  }
  return address;
}

void zelkInternalAddress(Work& work, const Site& site, Context& context, uint64_t* handle, const char* name,
                         uint32_t flags) {
  check_place(work, handle, "NULL address not allowed");
  const auto address = make_address(work, context, site, name, flags);
  address->enter(work);
  *handle = address->id;
  ZELK_TRACE(work, kFieldGeneral, 4, "created new addr %s", address->text().c_str());
}

/// Nobody but this call knows the endpoint before it is whole, so a refused name leaves nothing behind.
std::shared_ptr<Endpoint> make_endpoint(Work& work, Context& context, const Site& site, const char* name,
                                        uint32_t flags) {
  auto endpoint = std::make_shared<Endpoint>(work, context.shared(), site, flags);
  if (name) {
    const auto address = make_address(work, context, site, name, flags);
    const Locked hold(work, *endpoint);
    // The failure is caught to be refused again with the same code, but with the name in its text.
    const Outcome outcome =
        attempt([&] { zelkInternalBind(work, *endpoint, *address, flags & ~ZELK_RETHROW); });
    if (outcome.code) refuse(work, outcome.code, "failed to bind address to endpoint name '%s'", name);
  }
  endpoint->enter(work);
  return endpoint;
}

void zelkInternalEndpoint(Work& work, const Site& site, Context& context, uint64_t* handle, const char* name,
                          uint32_t flags) {
  check_place(work, handle, "NULL endpoint not allowed");
  const auto endpoint = make_endpoint(work, context, site, name, flags);
  *handle = endpoint->id;
  ZELK_TRACE(work, kFieldGeneral, 4, "created new endpoint endp %s", endpoint->text().c_str());
}

void zelkInternalDestroy(Work& work, Object& object, uint32_t flags) {
  ZELK_TRACE(work, kFieldGeneral, 5, "start destroy for obj %s", object.text().c_str());
  object.retire(work, flags);
}

void zelkInternalAssociate(Work& work, Container& container, Object& object) {
  const auto member = dynamic_cast<Waitable*>(&object);
  if (!member) {
    refuse(work, zelkretInvalidObject, "cannot contain obj %s of type %s", object.text().c_str(),
           type_text(object.kind().type).c_str());
  }
  member->watch(work);  // others may wait on the container already
  std::shared_ptr<Object> holder;
  bool is_circle = false;
  const bool is_of_other_context = &object.context() != &container.context();
  {
    // What holds the object is guarded by the object's own context.
    const Lock guard = object.context().guard();
    // A shared pointer, so that the holder still exists when its text is made after the lock is
    // gone.
    if (member->container) holder = member->container->shared_from_this();
    if (!is_of_other_context) {
      // Goes outwards from the container. If A holds B and is to go into B, the walk meets B, then
      // A, and finds the circle; a container put into itself is found at the first step. The chain
      // of another context is under another lock, so it isn't walked.
      for (const Waitable* outer = &container; outer; outer = outer->container) is_circle |= outer == member;
    }
    // Checked and put in under one lock, so two threads can't put the object into two containers.
    if (!holder && !is_circle && !is_of_other_context && !object.is_dying() && !container.is_dying()) {
      member->put_into(container);
      return object.context().tell_waiters();  // it may have something to report already
    }
  }
  // If several reasons hold, an existing holder is told first, then the other context, then the
  // circle. What remains for the last refusal is that the object or the container is dying.
  if (holder) {
    refuse(work, zelkretAlreadyContained, "obj %s is already contained in %s", object.text().c_str(),
           holder->text().c_str());
  }
  if (is_of_other_context) {
    refuse(work, zelkretFail, "obj %s does not match cont %s ctx. Obj ctx %p != cont ctx %p",
           object.text().c_str(), container.text().c_str(), static_cast<const void*>(&object.context()),
           static_cast<const void*>(&container.context()));
  }
  if (is_circle) {
    refuse(work, zelkretFail, "cont %s is obj %s or lies inside it", container.text().c_str(),
           object.text().c_str());
  }
  refuse(work, zelkretInvalidObject, "object %p is dying", static_cast<const void*>(&object));
}

void zelkInternalDissociate(Work& work, Object& object) {
  if (const auto member = dynamic_cast<Waitable*>(&object)) {
    const Lock guard = object.context().guard();
    // Read under the lock, as another thread may take the object out first. That case and an
    // object that can't be contained at all end in the same refusal.
    if (member->container) return member->container->remove(*member);
  }
  refuse(work, zelkretFail, "obj %s not associated with any container", object.text().c_str());
}

void zelkInternalPost(Work& work, Object& object, uint32_t flags) {
  if (object.kind().type == zelktypeContext) return;  // nobody waits on a context
  const auto target = dynamic_cast<Waitable*>(&object);
  if (!target) {
    refuse(work, zelkretInvalidObject, "cannot post obj %s of type %s", object.text().c_str(),
           type_text(object.kind().type).c_str());
  }
  // The target itself must allow posts, even if its container gets them in the end; that one is
  // asked separately under the lock.
  if (!target->may_be_posted()) {
    refuse(work, zelkretInvalidObject, "not enabled for post %s %s",
           object.kind().type == zelktypeEndpoint ? "endp" : "cont", object.text().c_str());
  }
  {
    const Lock guard = object.context().guard();
    // A post to an endpoint inside a container goes to the container. A container that lies in
    // another one keeps its own posts.
    const bool is_member = object.kind().type == zelktypeEndpoint && target->container;
    Waitable& waited_on = is_member ? *target->container : *target;
    if (waited_on.may_be_posted()) {
      if (flags & kWakesOnly) return;  // waits wake by themselves when there is something to do
      object.context().add_post(waited_on.posts);
      return object.context().tell_waiters();
    }
  }
  refuse(work, zelkretFail, "failed to post obj %s", object.text().c_str());
}

}  // namespace qvx::zelk
