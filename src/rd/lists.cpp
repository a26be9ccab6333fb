#include "rd/lists.h"

#include "platform/text.h"

namespace qvx::rd {

using Lists = HandleTable<rdl, List>;

std::optional<std::string> text_of(const char* text) {
  return text ? std::optional<std::string>(text) : std::nullopt;
}

List* make_list(Context& context, const std::string& name, rdl_function formatter, void* argument) {
  constexpr char kFunction[] = "rdl_Create";
  const std::shared_ptr<List> list(new List{&context, name, formatter, argument});
  list->handle = Lists::only().add(list);
  void* const address = list->handle;
  context.trace(kFunction, 5, "new %p '%s'\n", address, name.c_str());
  list->own = &add_element(context, {.type = RDLET_PTR, .user = 0, .pointer = address}, context.lists);
  context.trace(kFunction, 5, "'%s' %p OK\n", name.c_str(), address);
  show(*context.lists);
  return list.get();
}

List* make_unlisted(Context& context, const std::string& name, rdl_function formatter, void* argument,
                    rdl* storage) {
  const std::shared_ptr<List> list(new List{&context, name, formatter, argument, storage});
  if (storage) {
    Lists::only().add_at(storage, list);
  } else {
    list->handle = Lists::only().add(list);
  }
  context.unlisted.push_back(list.get());
  return list.get();
}

void destroy(List& list) {
  list.context->trace("rdl_DestroyContents", 5, "%p\n", static_cast<void*>(list.handle));
  const auto destroy_element = [](Element& element) {
    remove(element);
    destroy(element);
  };
  while (!list.items.empty()) destroy_element(*list.items.front());
  if (list.own) destroy_element(*list.own);
  std::erase(list.context->unlisted, &list);
  Lists::only().remove(list.handle);
}

void append(List& list, Element& element) {
  constexpr char kFunction[] = "rdl_Append";
  Context& context = *list.context;
  void* const address = element.handle;
  context.trace(kFunction, 6, "entry, le %p\n", address);
  show(element);
  element.place = list.items.insert(list.items.end(), &element);
  element.list = &list;
  context.trace(kFunction, 6, "Appended le %p (%s) to %s\n", address,
                element.type == RDLET_STR ? shown(element.name()) : "", list.name.c_str());
  show(element);
}

void remove(Element& element) {
  element.list->items.erase(element.place);
  element.list = nullptr;
}

uint32_t show(List& list) {
  Context& context = *list.context;
  if (context.trace_level() < 6) return RDRET_OK;
  context.trace("rdl_Show", 6, "  List: %s %p (%d)\n", list.name.c_str(), static_cast<void*>(list.handle),
                int(list.items.size()));
  for (Element* element : list.items) show(*element);
  return RDRET_OK;
}

}  // namespace qvx::rd

using namespace qvx;
using namespace qvx::rd;

uint32_t rdl_Create(rd_cx* handle, const char* name, rdl** list, rdl_function formatter, void* argument) {
  return with<Context>(handle, [&](Context& context) -> uint32_t {
    if (!name) return context.record("rdl_Create", RDRET_NONAME);
    *list = make_list(context, name, formatter, argument)->handle;
    return RDRET_OK;
  });
}

uint32_t rd_cxCreateList(rd_cx* handle, const char* name, rdl** list, rdl_function formatter,
                         void* argument) {
  return entry(handle, 0, false, nullptr,
               [&](Context&) { return rdl_Create(handle, name, list, formatter, argument); });
}

uint32_t rdl_Init(rdl* storage, const char* name, rd_cx* handle, rdl_function formatter, void* argument) {
  return with<Context>(handle, [&](Context& context) {
    if (const auto forgotten = Lists::only().find(storage)) destroy(*forgotten);
    make_unlisted(context, name ? name : "", formatter, argument, storage);
    return uint32_t{RDRET_OK};
  });
}

uint32_t rdl_Destroy(rdl* handle) { return rdl_DestroyContents(handle); }

uint32_t rdl_DestroyContents(rdl* handle) {
  return with<List>(handle, [](List& list) {
    destroy(list);
    return uint32_t{RDRET_OK};
  });
}

void rdl_check(rdl* handle) { look_up<List>(handle); }

uint32_t rdl_Append(rdl* handle, rdle* element_handle) {
  return with<List>(handle, [&](List& list) -> uint32_t {
    Element& element = *look_up<Element>(element_handle);
    if (element.list) return list.context->record("rdl_Append", RDRET_BADPARAM, "the element is in a list");
    append(list, element);
    return RDRET_OK;
  });
}

namespace {

rdle* handle_of(const std::list<Element*>& items, std::list<Element*>::const_iterator place) {
  return place == items.end() ? nullptr : (*place)->handle;
}

}  // namespace

uint32_t rdl_GetFirst(rdl* handle, rdle** element) {
  *element = nullptr;
  if (!handle) return RDRET_OK;
  return with<List>(handle, [&](List& list) {
    *element = handle_of(list.items, list.items.begin());
    return uint32_t{RDRET_OK};
  });
}

uint32_t rdl_GetLast(rdl* handle, rdle** element) {
  return with<List>(handle, [&](List& list) {
    *element = list.items.empty() ? nullptr : list.items.back()->handle;
    return uint32_t{RDRET_OK};
  });
}

rdle* rdl_GetNext(rdl* handle, rdle* element_handle) {
  return with<List>(handle, [&](List& list) {
    const Element& element = *look_up<Element>(element_handle);
    const bool all = &list == list.context->elements;
    if (!all && element.list != &list) return static_cast<rdle*>(nullptr);
    return handle_of(list.items, std::next(all ? element.place_in_all : element.place));
  });
}

uint32_t rdl_GetCnt(rdl* handle, uint32_t* count) {
  return with<List>(handle, [&](List& list) {
    *count = static_cast<uint32_t>(list.items.size());
    return uint32_t{RDRET_OK};
  });
}

uint32_t rdl_GetCtx(rdl* handle, rd_cx** context) {
  return with<List>(handle, [&](List& list) {
    *context = list.context->handle;
    return uint32_t{RDRET_OK};
  });
}

uint32_t rdl_GetName(rdl* handle, char** name) {
  return with<List>(handle, [&](List& list) {
    *name = list.context->copy(list.name);
    return uint32_t{RDRET_OK};
  });
}

uint32_t rdl_SetName(rdl* handle, const char* name) {
  return with<List>(handle, [&](List& list) {
    list.name = name ? name : "";
    return uint32_t{RDRET_OK};
  });
}

uint32_t rdl_SetChangeCB(rdl* handle, rdl_change callback, void* argument) {
  return with<List>(handle, [&](List& list) {
    list.change = {callback, argument};
    return uint32_t{RDRET_OK};
  });
}

uint32_t rdl_GetChangeCB(rdl* handle, rdl_change* callback, void** argument) {
  return with<List>(handle, [&](List& list) {
    *callback = list.change.function;
    *argument = list.change.argument;
    return uint32_t{RDRET_OK};
  });
}

uint32_t rdl_Apply(rdl* handle, rdl_function function, void* argument) {
  return with<List>(handle, [&](List& list) -> uint32_t {
    for (auto place = list.items.begin(); place != list.items.end(); ++place) {
      const uint32_t result = function(argument, handle, (*place)->handle);
      if (list.context->caller_has_left) return result;
      if (result == RDRET_OK) continue;
      if (result != RDRET_INTR) {
        list.context->error_line("rdl_Apply", "callback for list \"%s\" failed with %s-%05u.\n",
                                 list.name.c_str(), "RDE", result);
      }
      return result;
    }
    return RDRET_OK;
  });
}

uint32_t rd_cxLeListApply(rd_cx* handle, rdl_function function, void* argument) {
  return entry(handle, 0, false, nullptr,
               [&](Context& context) { return rdl_Apply(context.elements->handle, function, argument); });
}

uint32_t rdl_Show(rdl* handle) {
  return with<List>(handle, [](List& list) { return show(list); });
}

uint32_t rdl_StrInList(rd_cx* context, rdl* handle, const char* text) {
  look_up<Context>(context);
  if (!handle) return 0;
  return with<List>(handle, [&](List& list) -> uint32_t {
    for (const Element* element : list.items) {
      if (element->name() && iequals(element->name(), text)) return 1;
    }
    return 0;
  });
}
