#include "resapi/pair_list.h"

#include "resapi/context.h"
#include "resapi/texts.h"
#include "resapi/trace.h"

using namespace qvx::resapi;

namespace {

constexpr char kUnit[] = "clsvorelutl";

std::optional<std::string> value_of(const char* text) {
  return text ? std::optional<std::string>(text) : std::nullopt;
}

bool is_value(const char* text) { return !text || is_plain(text); }

uint32_t set(clsvorel_sp* pair, const char* value) {
  if (!is_value(value)) return CLSVOREL_BAD_ARGUMENT;
  pair->value = value_of(value);
  return CLSVOREL_OK;
}

uint32_t add(clsvorel_splist* list, const char* name, const char* value) {
  if (!is_plain(name) || !is_value(value)) return CLSVOREL_BAD_ARGUMENT;
  add_pair(*list, name, value_of(value));
  return CLSVOREL_OK;
}

}  // namespace

void qvx::resapi::add_pair(clsvorel_splist& list, std::string_view name, std::optional<std::string> value) {
  list.pairs.append(
      std::unique_ptr<clsvorel_sp>(new clsvorel_sp{list.context, std::string(name), std::move(value)}));
}

void qvx::resapi::set_pair(clsvorel_splist& list, std::string_view name, std::optional<std::string> value) {
  if (clsvorel_sp* const pair = list.pairs.find(name)) {
    pair->value = std::move(value);
  } else {
    add_pair(list, name, std::move(value));
  }
}

uint32_t qvx::resapi::clsvorel_splist_append_dup(clsvorel_splist* list, const char* name, const char* value) {
  VOREL_TRACE_CALL(context_of(list));
  if (!list || !name) return CLSVOREL_BAD_ARGUMENT;
  return with_memory(CLSVOREL_NO_MEMORY, [&] { return add(list, name, value); });
}

uint32_t clsvorel_valid_chars(const clsvorel_ctx* context, const char* text) {
  VOREL_TRACE(context, 3, "In clsvorel_get_error_message");
  return text && is_plain(text);
}

uint32_t clsvorel_sp_get(const clsvorel_sp* pair, const char** name, const char** value) {
  VOREL_TRACE_CALL(context_of(pair));
  if (!pair || !name || !value) return CLSVOREL_BAD_ARGUMENT;
  *name = pair->name.c_str();
  *value = pair->value_text();
  return CLSVOREL_OK;
}

uint32_t clsvorel_sp_get_value(const clsvorel_sp* pair, const char** value) {
  VOREL_TRACE_CALL(context_of(pair));
  if (!pair || !value) return CLSVOREL_BAD_ARGUMENT;
  *value = pair->value_text();
  return CLSVOREL_OK;
}

uint32_t clsvorel_sp_set(clsvorel_sp* pair, const char* value) {
  VOREL_TRACE_CALL(context_of(pair));
  if (!pair) return CLSVOREL_BAD_ARGUMENT;
  return with_memory(CLSVOREL_NO_MEMORY, [&] { return set(pair, value); });
}

uint32_t clsvorel_splist_create(clsvorel_ctx* context, clsvorel_splist** list) {
  VOREL_TRACE_CALL(context);
  if (!list) return CLSVOREL_BAD_ARGUMENT;
  *list = nullptr;
  if (!find(context)) return CLSVOREL_NO_CONTEXT;
  const uint32_t result = with_memory(CLSVOREL_NO_MEMORY, [&] {
    *list = new clsvorel_splist{context};
    return CLSVOREL_OK;
  });
  if (result != CLSVOREL_OK) VOREL_TRACE(context, 1, "Exiting clsvorel_splist_create NOMEM");
  return result;
}

uint32_t clsvorel_splist_create_and_set(clsvorel_ctx* context, const char* name, const char* value,
                                        clsvorel_splist** list) {
  VOREL_TRACE_CALL(context);
  uint32_t result = clsvorel_splist_create(context, list);
  if (result != CLSVOREL_OK) return result;
  result = clsvorel_splist_append_dup(*list, name, value);
  if (result != CLSVOREL_OK) clsvorel_splist_destroy(list);
  return result;
}

uint32_t clsvorel_splist_destroy(clsvorel_splist** list) {
  if (!list) return CLSVOREL_OK;
  VOREL_TRACE_CALL(context_of(*list));
  destroy_list(list);
  return CLSVOREL_OK;
}

uint32_t clsvorel_splist_append(clsvorel_splist* list, const char* name, const char* value) {
  VOREL_TRACE_CALL(context_of(list));
  if (!list || !name) return CLSVOREL_BAD_ARGUMENT;
  return with_memory(CLSVOREL_NO_MEMORY, [&] {
    clsvorel_sp* const pair = list->pairs.find(name);
    return pair ? set(pair, value) : add(list, name, value);
  });
}

uint32_t clsvorel_splist_replace(clsvorel_splist* list, const char* name, const char* value) {
  VOREL_TRACE_CALL(context_of(list));
  if (!list || !name) return CLSVOREL_BAD_ARGUMENT;
  clsvorel_sp* const pair = list->pairs.find(name);
  if (!pair) return CLSVOREL_NO_SUCH_NAME;
  return with_memory(CLSVOREL_NO_MEMORY, [&] { return set(pair, value); });
}

uint32_t clsvorel_splist_find(const clsvorel_splist* list, const char* name, const char** value) {
  VOREL_TRACE_CALL(context_of(list));
  if (!list || !name || !value) return CLSVOREL_BAD_ARGUMENT;
  const clsvorel_sp* const pair = list->pairs.find(name);
  if (!pair) return CLSVOREL_NO_SUCH_NAME;
  *value = pair->value_text();
  return CLSVOREL_OK;
}

uint32_t clsvorel_splist_delete_sp(clsvorel_splist* list, const char* name) {
  VOREL_TRACE_CALL(context_of(list));
  if (!list || !name) return CLSVOREL_BAD_ARGUMENT;
  clsvorel_sp* const pair = list->pairs.find(name);
  if (!pair) return CLSVOREL_NO_SUCH_NAME;
  list->pairs.remove(pair);
  return CLSVOREL_OK;
}

uint32_t clsvorel_splist_first(const clsvorel_splist* list, clsvorel_sp** pair) {
  VOREL_TRACE_CALL(context_of(list));
  if (!list || !pair) return CLSVOREL_BAD_ARGUMENT;
  *pair = list->pairs.first();
  if (*pair) return CLSVOREL_OK;
  VOREL_TRACE(list->context, 1, "Exiting clsvorel_splist_first EMPTY");
  return CLSVOREL_EMPTY;
}

uint32_t clsvorel_splist_next(const clsvorel_splist* list, clsvorel_sp** pair) {
  VOREL_TRACE_CALL(context_of(list));
  if (!list || !pair || !*pair) return CLSVOREL_BAD_ARGUMENT;
  *pair = (*pair)->next;
  return *pair ? CLSVOREL_OK : CLSVOREL_NO_MORE;
}

uint32_t clsvorel_splist_count(const clsvorel_splist* list, uint32_t* count) {
  VOREL_TRACE_CALL(context_of(list));
  if (!count) return CLSVOREL_BAD_ARGUMENT;
  *count = list ? list->pairs.count() : 0;
  return list ? CLSVOREL_OK : CLSVOREL_BAD_ARGUMENT;
}
