#pragma once

#include <list>
#include <optional>
#include <string>

#include "rd/context.h"

namespace qvx::rd {

struct ChangeCallback {
  rdl_change function = nullptr;
  void* argument = nullptr;
};

struct List {
  using Handle = rdl;
  static constexpr char kNull[] = "FILE:rdl LINE:120 ID:null list pointer";
  static constexpr char kInvalid[] = "corrupt list";

  Context* context;
  std::string name;
  rdl_function formatter;
  void* argument;
  rdl* handle = nullptr;
  std::list<Element*> items = {};
  Element* own = nullptr;  // stands for this list in the context's list of lists, if it is there
  ChangeCallback change = {};
};

struct Element {
  using Handle = rdle;
  static constexpr char kNull[] = "FILE:rdle LINE:168 ID:list element is null";
  static constexpr char kInvalid[] = "list element is corrupt.";

  uint32_t type;
  uint32_t user;
  void* pointer = nullptr;                // PTR, NVPTR
  const char* pointer_name = nullptr;     // NVPTR: the caller's
  std::optional<std::string> first = {};  // the text or bytes; the name when there is a value
  std::optional<std::string> second = {};
  Context* context = nullptr;
  rdle* handle = nullptr;
  List* list = nullptr;
  std::list<Element*>::iterator place = {}, place_in_all = {};
  ChangeCallback change = {};

  const char* name() const { return pointer_name ? pointer_name : first ? first->c_str() : nullptr; }
};

List* make_list(Context& context, const std::string& name, rdl_function formatter, void* argument);

/// The same for a list that isn't shown among the others; its handle may be storage of a caller's.
List* make_unlisted(Context& context, const std::string& name, rdl_function formatter, void* argument,
                    rdl* storage = nullptr);

/// With its elements.
void destroy(List& list);

/// Makes an element like the given one, in the list or in none.
Element& add_element(Context& context, Element element, List* list);
void append(List& list, Element& element);
void remove(Element& element);
void destroy(Element& element);
uint32_t show(Element& element);
uint32_t show(List& list);
const char* type_name(uint32_t element_type);

std::optional<std::string> text_of(const char* text);
inline const char* shown(const char* text) { return text ? text : "(not set)"; }

}  // namespace qvx::rd
