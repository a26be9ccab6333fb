/*
 * Provides exported helpers for lists of resource discovery: destroying, searching, appending
 * without duplicates, copying and comparing, and reading attributes of a service. Most of them
 * hand rdl_Apply a function for the elements. They rely on RDRET_OK to continue the walk and on
 * another result to end it and come back from rdl_Apply; RDRET_INTR is the one that says "found",
 * not an error.
 */
#include <cstring>

#include "platform/text.h"
#include "profile/core/calls.h"
#include "qvx/clskiveo_tools.h"

using namespace qvx;
using namespace qvx::profile;

namespace {

/// Destroys what an element points to.
template <class Object, uint32_t (*destroy)(Object*)>
uint32_t destroy_pointer(void*, rdl*, rdle* element) {
  void* object = nullptr;
  if (rdle_GetPtrData(element, &object) != RDRET_OK || !object) return RDRET_OK;
  // The element lets go of the object before it's destroyed, so the list never holds a dangling
  // pointer when it's destroyed itself.
  rdle_SetPtrData(element, nullptr);
  destroy(static_cast<Object*>(object));
  return RDRET_OK;
}

// The caller's pointer is cleared first, so a second call does nothing. The objects go before the
// list, since they are reached through its elements.
void destroy(rdl** list, rdl_function destroy_element) {
  rdl* const old = list ? std::exchange(*list, nullptr) : nullptr;
  if (!old) return;
  rdl_Apply(old, destroy_element, nullptr);
  rdl_Destroy(old);
}

/// The text of an element; nothing when it has none.
std::optional<std::string> text_of(rdle* element) {
  rd_cx* context = nullptr;
  char* text = nullptr;
  if (rdle_GetString(element, &text) != RDRET_OK || !text) return std::nullopt;
  // The library's string is copied and then given back to the context of the element that it came
  // from.
  std::string copy = text;
  rdle_GetCtx(element, &context);
  rd_cxStrFree(context, text);
  return copy;
}

uint32_t count_of(rdl* list) {
  uint32_t count = 0;
  rdl_GetCnt(list, &count);
  return count;
}

rd_cx* context_of(rdl* list) {
  rd_cx* context = nullptr;
  if (list) rdl_GetCtx(list, &context);
  return context;
}

// An element without a text, or a null text to look for, ends the walk with RDRET_ERR; a mere
// difference lets it go on.
template <class Equal>
uint32_t look_for(void* text, rdle* element, const Equal& equal) {
  const auto found = text ? text_of(element) : std::nullopt;
  if (!found) return RDRET_ERR;
  return equal(*found, static_cast<const char*>(text)) ? RDRET_INTR : RDRET_OK;
}

}  // namespace

void clskiveou_rdlDestroyOIL(rdl** list) { destroy(list, destroy_pointer<rdoi, rdoi_Destroy>); }
void clskiveou_rdlDestroySIL(rdl** list) { destroy(list, destroy_pointer<rdsi, rdsi_Destroy>); }

// Elements that hold no pointer are passed over, so that they don't end the search.
uint32_t clskiveou_isSI_LEFound(void* identifier, rdl*, rdle* element) {
  void* other = nullptr;
  const uint32_t result = rdle_GetPtrData(element, &other);
  if (result == RDRET_INTR) return result;
  if (result != RDRET_OK || !other) return RDRET_OK;
  return rdsi_Matches(static_cast<rdsi*>(other), static_cast<rdsi*>(identifier)) ? RDRET_INTR : RDRET_OK;
}

// Returns RDRET_INTR and adds nothing when a matching identifier is already there. With `copy` the
// list gets a clone, which is destroyed again if no element can be made for it. Without it the
// list holds the caller's own pointer, which remains the caller's if this fails.
uint32_t clskiveou_rdlAppendSILE(rdl* list, rdsi* identifier, uint32_t copy) {
  if (const uint32_t found = rdl_Apply(list, clskiveou_isSI_LEFound, identifier)) return found;
  rdsi* added = identifier;
  if (copy) {
    if (const uint32_t result = rdsi_Clone(identifier, &added)) return result;
  }
  const uint32_t result = rd_cxCreatePtrLE(context_of(list), added, 0, list, nullptr);
  if (result != RDRET_OK && copy) rdsi_Destroy(added);
  return result;
}

// The new strings are made in the context of the target. An element without a text ends the
// copying with RDRET_ERR, and what was copied until then stays in the target.
uint32_t clskiveou_rdlCopySL(rdl* source, rdl* target) {
  if (!source || !target || !context_of(source)) return RDRET_ERR;
  return rdl_Apply(
      source,
      [](void* list, rdl*, rdle* element) -> uint32_t {
        const auto text = text_of(element);
        if (!text) return RDRET_ERR;
        return rd_cxCreateStringLE(context_of(static_cast<rdl*>(list)), text->c_str(), 0,
                                   static_cast<rdl*>(list), nullptr);
      },
      target);
}

uint32_t clskiveou_isStringLEFound(void* text, rdl*, rdle* element) {
  return look_for(text, element, std::equal_to<std::string_view>());
}

uint32_t clskiveou_isIStringLEFound(void* text, rdl*, rdle* element) {
  return look_for(text, element, iequals);
}

// With "abc" in the list, adding "ABC" returns RDRET_INTR if case is ignored and appends it
// otherwise.
uint32_t clskiveou_rdlAppendUniqSLE(rdl* list, const char* text, uint32_t ignore_case) {
  const rdl_function find = ignore_case ? clskiveou_isIStringLEFound : clskiveou_isStringLEFound;
  if (count_of(list) > 0) {
    if (const uint32_t found = rdl_Apply(list, find, const_cast<char*>(text))) return found;
  }
  return rd_cxCreateStringLE(context_of(list), text, 0, list, nullptr);
}

// Turns the search round: a text that is found in the other list continues the walk, and one that
// is missing ends it.
uint32_t clskiveou_rdlCmpSLE(void* other_list, rdl*, rdle* element) {
  const auto text = text_of(element);
  if (!text || !other_list) return RDRET_INTR;
  const uint32_t found =
      rdl_Apply(static_cast<rdl*>(other_list), clskiveou_isStringLEFound, const_cast<char*>(text->c_str()));
  return found == RDRET_INTR ? RDRET_OK : RDRET_INTR;
}

// Order doesn't matter: x, y equals y, x. A null list equals only another null one.
uint32_t clskiveou_rdlCmpSL(rdl* a, rdl* b) {
  if (!a || !b) return a == b;
  return count_of(a) == count_of(b) && rdl_Apply(a, clskiveou_rdlCmpSLE, b) == RDRET_OK;
}

// A string returned in `value` has to be freed with rd_cxStrFree, as clskiveou_chkRegAttr does.
uint32_t clskiveou_getRegAttr(clskiveocx* handle, rdsi* identifier, const char* name, char** value) {
  const auto context = look_up<Context>(handle);
  *value = nullptr;
  if (!name) return RDRET_OK;
  uint32_t user;
  const uint32_t result = rdsi_GetAttrString(identifier, name, value, &user);
  if (result != RDRET_OK) {
    KIVEO_TRACE(*context, 0, "RD %s (%u) rdsi_GetAttrString '%s' attr for si=%p", rdret_ToString(result),
                result, name, static_cast<void*>(identifier));
  }
  KIVEO_TRACE(*context, 4, "Get reg attr '%s' urlval %s ", name, *value ? *value : "");
  return result;
}

uint32_t clskiveou_chkRegAttr(clskiveocx* context, rdsi* identifier, const char* name, const char* value,
                              uint32_t* match) {
  *match = 0;
  if (!value) return RDRET_OK;
  char* found = nullptr;
  const uint32_t result = clskiveou_getRegAttr(context, identifier, name, &found);
  if (!found) return result;
  *match = iequals(found, value);
  KIVEO_TRACE(*look_up<Context>(context), 4, "Check reg attr '%s' urlval %s for %s res=%u", name, found,
              value, *match);
  // Freed only after the trace above, which still prints it.
  rd_cxStrFree(rdsi_GetCtx(identifier), found);
  return result;
}
