/*
 * Makes, reads, links and destroys the typed elements that lists hold. Each creating call builds a
 * prototype with the fields of its type and passes it through create to add_element, which enters
 * it in the context's list of all elements, gives it a handle and may append it to a list. Readers
 * check the type first and record an error if it doesn't fit. An element has to leave its list
 * before it is destroyed, as destroying it takes it only out of the context's list and the handle
 * table.
 */
#include <array>
#include <cstring>

#include "rd/lists.h"

namespace qvx::rd {
namespace {

// Indexed by the RDLET_ number of a type, so the order has to follow those constants.
constexpr std::array kTypes = {"Invalid RDLET type", "PTR", "STR", "OCT", "NVSTR", "NVOCT", "NVPTR"};

// Gives null at either end of the list as well as for an element in no list. The list is tested
// first because place means something only while the element is in one.
rdle* neighbour(const Element& element, bool next) {
  if (!element.list) return nullptr;
  const auto& items = element.list->items;
  if (next) {
    const auto place = std::next(element.place);
    return place == items.end() ? nullptr : (*place)->handle;
  }
  return element.place == items.begin() ? nullptr : (*std::prev(element.place))->handle;
}

}  // namespace

// The index isn't checked, so the number has to be below 7.
const char* type_name(uint32_t element_type) { return kTypes[element_type]; }

// The prototype may be a copy of a living element, as rdle_Clone passes one. Type, user value and
// data are kept, while everything that ties an element to its surroundings is set anew.
Element& add_element(Context& context, Element prototype, List* list) {
  const auto element = std::make_shared<Element>(std::move(prototype));
  element->context = &context;
  // A copied place still points into the list of the element it came from. With list at null it
  // isn't used until append has set the element in a list.
  element->list = nullptr;
  element->change = {};
  // The position is kept so that destroy can erase the entry without a search. The context's list
  // holds a bare pointer, which is why destroy has to take it out.
  element->place_in_all = context.elements->items.insert(context.elements->items.end(), element.get());
  element->handle = HandleTable<rdle, Element>::only().add(element);
  context.trace("rdle_Create", 4, "new le %p (leq %p, uq %p)\n", static_cast<void*>(element->handle),
                static_cast<void*>(&element->place_in_all), static_cast<void*>(&element->place));
  // Comes last, so that the element already has its context and handle when the list gets it.
  if (list) append(*list, *element);
  return *element;
}

// The element must be in no list, since a list's own entry isn't touched here. Callers see to that
// beforehand.
void destroy(Element& element) {
  element.context->trace("rdle_Destroy", 5, "%p\n", static_cast<void*>(element.handle));
  element.context->elements->items.erase(element.place_in_all);
  // Last, because the table's hold keeps the element alive. The callers here don't use the element
  // afterwards.
  HandleTable<rdle, Element>::only().remove(element.handle);
}

uint32_t show(Element& element) {
  Context& context = *element.context;
  // Nothing below would be written under level 6, and a formatter isn't called then either.
  if (context.trace_level() < 6) return RDRET_OK;
  // A list's formatter replaces the built-in line completely, and its result becomes the result of
  // this call.
  if (element.list && element.list->formatter) {
    return element.list->formatter(element.list->argument, element.list->handle, element.handle);
  }
  constexpr char kFunction[] = "rdle_Show";
  const char* const first = shown(element.name());
  context.trace(kFunction, 6, "    le %p p %p n %p data: ", static_cast<void*>(element.handle),
                static_cast<void*>(neighbour(element, false)), static_cast<void*>(neighbour(element, true)));
  switch (element.type) {
    case RDLET_PTR:
      context.trace(kFunction, 6, "PTR %p\n", element.pointer);
      break;
    case RDLET_STR:
      context.trace(kFunction, 6, "STR '%s' data2 %p\n", first, static_cast<void*>(nullptr));
      break;
    case RDLET_OCT:
      context.trace(kFunction, 6, "OCT [not shown]\n");
      break;
    case RDLET_NVSTR:
      context.trace(kFunction, 6, "NVS '%s'='%s'\n", first,
                    shown(element.second ? element.second->c_str() : nullptr));
      break;
    case RDLET_NVOCT:
      context.trace(kFunction, 6, "NVO [not shown]\n");
      break;
    default:
      // The name is shown as an address, not as text, so what it points to isn't read for this
      // line.
      context.trace(kFunction, 6, "NVP %p %p\n", static_cast<const void*>(element.pointer_name),
                    element.pointer);
  }
  return RDRET_OK;
}

}  // namespace qvx::rd

using namespace qvx;
using namespace qvx::rd;

namespace {

// Shared by the creating calls. The element is moved on, so its strings aren't copied a second
// time.
uint32_t create(rd_cx* handle, Element element, rdl* list, rdle** out) {
  return with<Context>(handle, [&](Context& context) -> uint32_t {
    // Without a list and without a place for the handle, the caller could never reach the element
    // again. Either one is enough.
    if (!list && !out) {
      return context.record("rdle_RecordListParamError", RDRET_BADPARAM,
                            "neither the list nor the list element was specified.\n");
    }
    // What look_up returns lives until the end of this statement, so the list can't go while the
    // element is being appended.
    const Element& made =
        add_element(context, std::move(element), list ? look_up<List>(list).get() : nullptr);
    if (out) *out = made.handle;
    return RDRET_OK;
  });
}

// Takes the length from the caller, so zero bytes within the data are kept. Null gives an empty
// string whatever the length says.
std::string octets(const void* bytes, uint32_t length) {
  return bytes ? std::string(static_cast<const char*>(bytes), length) : std::string();
}

// Keeps a missing value apart from an empty one: null gives no value, while a pointer with length
// 0 gives an empty one.
std::optional<std::string> value_octets(const void* bytes, uint32_t length) {
  return bytes ? std::optional(octets(bytes, length)) : std::nullopt;
}

/// Runs the body when the element has one of the types.
template <class Body>
uint32_t read(rdle* handle, const char* function, std::initializer_list<uint32_t> types, Body body) {
  // An element of another type leaves the caller's output untouched. The error is recorded with
  // the type that was found.
  return with<Element>(handle, [&](Element& element) -> uint32_t {
    for (const uint32_t type : types) {
      if (element.type == type) return body(element);
    }
    return element.context->record(function, RDRET_BADTYPE, int64_t{element.type});
  });
}

uint32_t copy_out(Element& element, const char* text, char** out) {
  *out = element.context->copy(text);
  return RDRET_OK;
}

uint32_t copy_octets(Element& element, const char* function, const std::optional<std::string>& bytes,
                     void* buffer, uint32_t size, uint32_t* length) {
  const size_t needed = bytes ? bytes->size() : 0;
  // Nothing is written if it doesn't all fit: 10 bytes for a buffer of 4 record RDRET_TOOSMALL
  // with 4 and 10, and the length isn't set.
  if (needed > size) {
    return element.context->record(function, RDRET_TOOSMALL, int64_t{size}, static_cast<int64_t>(needed));
  }
  // Skipped for no bytes, so the buffer may be null when its size is 0 and there is nothing to
  // copy.
  if (needed > 0) std::memcpy(buffer, bytes->data(), needed);
  *length = static_cast<uint32_t>(needed);
  return RDRET_OK;
}

}  // namespace

// Keeps the bare pointer, not what it points to, so the caller has to keep that alive while the
// element is in use.
uint32_t rdle_CreatePtr(rd_cx* context, void* pointer, uint32_t user, rdl* list, rdle** element) {
  return create(context, {.type = RDLET_PTR, .user = user, .pointer = pointer}, list, element);
}
uint32_t rdle_CreateString(rd_cx* context, const char* text, uint32_t user, rdl* list, rdle** element) {
  return create(context, {.type = RDLET_STR, .user = user, .first = text_of(text)}, list, element);
}
// The bytes are copied into the element, so the caller may reuse the buffer at once.
uint32_t rdle_CreateOctets(rd_cx* context, const void* bytes, uint32_t length, uint32_t user, rdl* list,
                           rdle** element) {
  return create(context, {.type = RDLET_OCT, .user = user, .first = octets(bytes, length)}, list, element);
}
uint32_t rdle_CreateNVString(rd_cx* context, uint32_t user, const char* name, const char* value, rdl* list,
                             rdle** element) {
  return create(context,
                {.type = RDLET_NVSTR, .user = user, .first = text_of(name), .second = text_of(value)}, list,
                element);
}
// A null name is stored as an empty one, but a null value as no value at all.
uint32_t rdle_CreateNVOctets(rd_cx* context, uint32_t user, const void* name, uint32_t name_length,
                             const void* value, uint32_t value_length, rdl* list, rdle** element) {
  return create(context,
                {.type = RDLET_NVOCT,
                 .user = user,
                 .first = octets(name, name_length),
                 .second = value_octets(value, value_length)},
                list, element);
}
// Unlike the names of the other pairs, this one is kept as the caller's own pointer and has to
// outlive the element and its clones.
uint32_t rdle_CreateNVPtr(rd_cx* context, uint32_t user, const char* name, void* pointer, rdl* list,
                          rdle** element) {
  return create(context, {.type = RDLET_NVPTR, .user = user, .pointer = pointer, .pointer_name = name}, list,
                element);
}

// This and the calls like it below run the plain creating call within entry. They pass the handle
// on, since create looks the context up by itself.
uint32_t rd_cxCreatePtrLE(rd_cx* handle, void* pointer, uint32_t user, rdl* list, rdle** element) {
  return entry(handle, 0, false, nullptr,
               [&](Context&) { return rdle_CreatePtr(handle, pointer, user, list, element); });
}
uint32_t rd_cxCreateStringLE(rd_cx* handle, const char* text, uint32_t user, rdl* list, rdle** element) {
  return entry(handle, 0, false, nullptr,
               [&](Context&) { return rdle_CreateString(handle, text, user, list, element); });
}
uint32_t rd_cxCreateOctetsLE(rd_cx* handle, const void* bytes, uint32_t length, uint32_t user, rdl* list,
                             rdle** element) {
  return entry(handle, 0, false, nullptr,
               [&](Context&) { return rdle_CreateOctets(handle, bytes, length, user, list, element); });
}
uint32_t rd_cxCreateNVStringLE(rd_cx* handle, uint32_t user, const char* name, const char* value, rdl* list,
                               rdle** element) {
  return entry(handle, 0, false, nullptr,
               [&](Context&) { return rdle_CreateNVString(handle, user, name, value, list, element); });
}
uint32_t rd_cxCreateNVOctetsLE(rd_cx* handle, uint32_t user, const void* name, uint32_t name_length,
                               const void* value, uint32_t value_length, rdl* list, rdle** element) {
  return entry(handle, 0, false, nullptr, [&](Context&) {
    return rdle_CreateNVOctets(handle, user, name, name_length, value, value_length, list, element);
  });
}
uint32_t rd_cxCreateNVPtrLE(rd_cx* handle, uint32_t user, const char* name, void* pointer, rdl* list,
                            rdle** element) {
  return entry(handle, 0, false, nullptr,
               [&](Context&) { return rdle_CreateNVPtr(handle, user, name, pointer, list, element); });
}

uint32_t rdle_GetPtrData(rdle* handle, void** pointer) {
  return read(handle, __func__, {RDLET_PTR}, [&](Element& element) {
    *pointer = element.pointer;
    // The braces give the lambda the return type uint32_t that read expects, instead of the type
    // of the constant.
    return uint32_t{RDRET_OK};
  });
}
// Only plain pointer elements can be changed this way. Replacing the pointer does nothing to what
// the old one points to.
uint32_t rdle_SetPtrData(rdle* handle, void* pointer) {
  return read(handle, __func__, {RDLET_PTR}, [&](Element& element) {
    element.pointer = pointer;
    return uint32_t{RDRET_OK};
  });
}
// Hands out the two pointers as they were given to rdle_CreateNVPtr.
uint32_t rdle_GetPtrs(rdle* handle, const char** name, void** pointer) {
  return read(handle, __func__, {RDLET_NVPTR}, [&](Element& element) {
    *name = element.pointer_name;
    *pointer = element.pointer;
    return uint32_t{RDRET_OK};
  });
}
// For the two kinds of pair this gives the name. The value of a string pair comes from
// rdle_GetStringValue.
uint32_t rdle_GetString(rdle* handle, char** text) {
  return read(handle, __func__, {RDLET_STR, RDLET_NVSTR, RDLET_NVPTR},
              [&](Element& element) { return copy_out(element, element.name(), text); });
}
uint32_t rdle_GetStringName(rdle* handle, char** name) {
  return read(handle, __func__, {RDLET_NVSTR},
              [&](Element& element) { return copy_out(element, element.name(), name); });
}
uint32_t rdle_GetStringValue(rdle* handle, char** value) {
  return read(handle, __func__, {RDLET_NVSTR}, [&](Element& element) {
    return copy_out(element, element.second ? element.second->c_str() : nullptr, value);
  });
}
uint32_t rdle_GetOctets(rdle* handle, void* buffer, uint32_t size, uint32_t* length) {
  // Taken outside the lambda, where __func__ would name the lambda's own operator instead of this
  // function.
  const char* const function = __func__;
  return read(handle, function, {RDLET_OCT}, [&](Element& element) {
    return copy_octets(element, function, element.first, buffer, size, length);
  });
}
uint32_t rdle_GetOctetName(rdle* handle, void* buffer, uint32_t size, uint32_t* length) {
  const char* const function = __func__;
  return read(handle, function, {RDLET_NVOCT}, [&](Element& element) {
    return copy_octets(element, function, element.first, buffer, size, length);
  });
}
// A missing value and an empty one look the same here: both give RDRET_OK with length 0.
uint32_t rdle_GetOctetValue(rdle* handle, void* buffer, uint32_t size, uint32_t* length) {
  const char* const function = __func__;
  return read(handle, function, {RDLET_NVOCT}, [&](Element& element) {
    return copy_octets(element, function, element.second, buffer, size, length);
  });
}

// Fits elements of each type, so it doesn't go through read. The handle has to be valid, as the
// element found is used untested.
uint32_t rdle_GetType(rdle* handle, uint32_t* type) {
  *type = look_up<Element>(handle)->type;
  return RDRET_OK;
}
uint32_t rdle_GetCtx(rdle* handle, rd_cx** context) {
  *context = look_up<Element>(handle)->context->handle;
  return RDRET_OK;
}
// An element in no list gives null with RDRET_OK, which is how a caller can tell whether
// rdle_Remove would work.
uint32_t rdle_GetList(rdle* handle, rdl** list) {
  const auto element = look_up<Element>(handle);
  *list = element->list ? element->list->handle : nullptr;
  return RDRET_OK;
}
// The end of the list is no error: the result is null with RDRET_OK, so a walk stops at null and
// not at a status.
uint32_t rdle_GetNext(rdle* handle, rdle** next) {
  *next = neighbour(*look_up<Element>(handle), true);
  return RDRET_OK;
}
uint32_t rdle_GetPrev(rdle* handle, rdle** previous) {
  *previous = neighbour(*look_up<Element>(handle), false);
  return RDRET_OK;
}
// Replaces the callback and its argument together. A clone made later starts without them, since
// add_element clears them.
uint32_t rdle_SetChangeCB(rdle* handle, rdl_change callback, void* argument) {
  look_up<Element>(handle)->change = {callback, argument};
  return RDRET_OK;
}
uint32_t rdle_GetChangeCB(rdle* handle, rdl_change* callback, void** argument) {
  const ChangeCallback change = look_up<Element>(handle)->change;
  *callback = change.function;
  *argument = change.argument;
  return RDRET_OK;
}

uint32_t rdle_Remove(rdle* handle, uint32_t destroyed) {
  return with<Element>(handle, [&](Element& element) -> uint32_t {
    if (!element.list)
      return element.context->record("rdle_Remove", RDRET_BADPARAM, "the element is in no list");
    // Has to come before destroy, which leaves the list's own entry alone. With destroyed at 0 the
    // element lives on and can be put into a list again.
    remove(element);
    if (destroyed) destroy(element);
    return RDRET_OK;
  });
}

uint32_t rdle_Destroy(rdle* handle) {
  // Null is accepted, so a caller may destroy a handle that was never filled in.
  if (!handle) return RDRET_OK;
  return with<Element>(handle, [&](Element& element) -> uint32_t {
    // Destroying it now would leave the list with an entry for an element that is gone. It is
    // refused and the element stays as it was.
    if (element.list) {
      element.context->error_line("rdle_Destroy", "le %p in list %p!?\n", static_cast<void*>(handle),
                                  static_cast<void*>(element.list->handle));
      return element.context->record("rdle_Destroy", RDRET_BADPARAM, "the element is in a list");
    }
    destroy(element);
    return RDRET_OK;
  });
}

// The clone has a handle of its own and the same context, but is in no list even if the original
// is. A pointer in the element is copied as a pointer, so both share its target.
uint32_t rdle_Clone(rdle* handle, rdle** clone) {
  return with<Element>(handle, [&](Element& element) {
    *clone = add_element(*element.context, element, nullptr).handle;
    return uint32_t{RDRET_OK};
  });
}

// The element found is dropped, so the only effect is what look_up does with the handle.
void rdle_check(rdle* handle) { look_up<Element>(handle); }

uint32_t rdle_Show(rdle* handle) {
  return with<Element>(handle, [](Element& element) { return show(element); });
}
// Takes the same arguments as a list's formatter but must not be set as one: show would call it
// and it would call show again, without end. The result of rdle_Show is dropped.
uint32_t rdle_ShowAny(void*, rdl*, rdle* handle) {
  rdle_Show(handle);
  return RDRET_OK;
}
