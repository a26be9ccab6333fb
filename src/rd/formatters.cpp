// How the context's own lists show their elements in traces. The list is not looked at.

#include "rd/formatters.h"

#include "rd/instance.h"
#include "rd/words.h"

using namespace qvx;
using namespace qvx::rd;

namespace qvx::rd {

uint32_t rdFmtSI(void*, rdl*, rdle* handle) {
  const auto element = look_up<Element>(handle);
  return rdsi_Format(static_cast<rdsi*>(element->pointer), nullptr, handle);
}

uint32_t rdFmtUniv(void*, rdl*, rdle* handle) {
  const auto element = look_up<Element>(handle);
  element->context->trace(__func__, 6, "  Univ: %s\n", element->name());
  return RDRET_OK;
}

uint32_t rdFmtProto(void*, rdl*, rdle* handle) {
  const auto element = look_up<Element>(handle);
  const auto provider = HandleTable<rdp, Provider>::only().find(static_cast<rdp*>(element->pointer));
  element->context->trace(__func__, 6, "  Proto: %s %p, '%s' %u %p\n", element->name(),
                          static_cast<void*>(handle), provider ? provider->name() : "not set",
                          provider ? static_cast<uint32_t>(provider->state) : 0, element->pointer);
  return RDRET_OK;
}

uint32_t rdp_Format(void*, rdl*, rdle* handle) {
  const auto element = look_up<Element>(handle);
  const auto provider = HandleTable<rdp, Provider>::only().find(static_cast<rdp*>(element->pointer));
  if (!provider) return RDRET_OK;
  element->context->trace(__func__, 6, "  rdp: \"%s\" version: %s state: \"%s\" at %p le %p\n",
                          provider->name(), kVersion.data(), provider->state_name(), element->pointer,
                          static_cast<void*>(handle));
  return RDRET_OK;
}

}  // namespace qvx::rd

uint32_t rdle_Format(void*, rdl*, rdle* handle) {
  const auto element = look_up<Element>(handle);
  element->context->trace(__func__, 0, "    le %p type %s, in '%s'\n", static_cast<void*>(handle),
                          type_name(element->type), element->list ? element->list->name.c_str() : "no list");
  return RDRET_OK;
}

uint32_t rdle_FmtListElem(void*, rdl*, rdle* handle) {
  const auto element = look_up<Element>(handle);
  const auto list = look_up<List>(static_cast<rdl*>(element->pointer));
  element->context->trace(__func__, 6, "  List: %s  %p (%d)\n", list->name.c_str(), element->pointer,
                          int(list->items.size()));
  return list->items.empty() ? uint32_t{RDRET_OK} : show(*list->items.front());
}

uint32_t rdle_FmtAttrs(void*, rdl*, rdle* handle) {
  const auto element = look_up<Element>(handle);
  Context& context = *element->context;
  const auto& value = element->second;
  switch (element->type) {
    case RDLET_NVSTR:
      context.trace(__func__, 6, "  '%s' = '%s'\n", shown(element->name()),
                    shown(value ? value->c_str() : nullptr));
      return RDRET_OK;
    case RDLET_NVOCT:
    case RDLET_NVPTR:
      context.trace(__func__, 6, "  '%p' = '%p'\n", static_cast<const void*>(element->name()),
                    value ? static_cast<const void*>(value->data()) : element->pointer);
      return RDRET_OK;
  }
  context.record(__func__, RDRET_BADTYPE, int64_t{element->type});
  context.trace(__func__, 6, "  ** Bad Attr type %u ** ", element->type);
  return RDRET_BADTYPE;
}

uint32_t rdsi_Format(rdsi* identifier, void*, rdle* element) {
  look_up<Identifier>(identifier)
      ->context->trace(__func__, 6, "  SI: %p le %p\n", static_cast<void*>(identifier),
                       static_cast<void*>(element));
  return rdsi_Show(identifier);
}

uint32_t rdoi_Format(void*, rdl*, rdle* handle) {
  const auto element = look_up<Element>(handle);
  const auto instance = look_up<Instance>(static_cast<rdoi*>(element->pointer));
  element->context->trace(__func__, 6, "  OI: %p op %s state %s\n", element->pointer,
                          operation_name(instance->operation), rdret_ToString(instance->state));
  return RDRET_OK;
}
