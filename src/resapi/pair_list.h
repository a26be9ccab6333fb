#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "qvx/clsvorel_list.h"
#include "resapi/named_chain.h"

struct clsvorel_sp {
  clsvorel_ctx* context;
  std::string name;
  std::optional<std::string> value;
  clsvorel_sp* next = nullptr;
  clsvorel_sp* previous = nullptr;

  const char* value_text() const { return value ? value->c_str() : nullptr; }
};

struct clsvorel_splist {
  clsvorel_ctx* context;
  bool is_filter = false;
  bool is_held = false;  // by a record, which frees it
  qvx::resapi::NamedChain<clsvorel_sp> pairs = {};
};

namespace qvx::resapi {

/// Frees a caller's list and clears the pointer. One that a record holds stays there.
template <class List>
void destroy_list(List** list) {
  List* const gone = std::exchange(*list, nullptr);
  if (gone && !gone->is_held) delete gone;
}

/// Adds a pair also when there is one of that name. 0, 2 or 4.
uint32_t clsvorel_splist_append_dup(clsvorel_splist* list, const char* name, const char* value);

// The same two for what comes from the daemon, which may hold any character.

void add_pair(clsvorel_splist& list, std::string_view name, std::optional<std::string> value);
/// Gives the first pair of that name the value, or adds one.
void set_pair(clsvorel_splist& list, std::string_view name, std::optional<std::string> value);

}  // namespace qvx::resapi
