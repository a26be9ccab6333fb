#include "resapi/context.h"
#include "resapi/entity.h"
#include "resapi/texts.h"
#include "resapi/trace.h"

using namespace qvx::resapi;

namespace {

constexpr char kUnit[] = "clsvorelutl";

clsvorel_res* look_up(const clsvorel_reslist* list, const char* name) {
  clsvorel_res* const record = list->records.find(name);
  if (!record) VOREL_TRACE(list->context, 1, "clsvorel_reslist_next count not find");
  return record;
}

}  // namespace

uint32_t clsvorel_reslist_create(clsvorel_ctx* context, clsvorel_reslist** list) {
  VOREL_TRACE_CALL(context);
  if (!list) return CLSVOREL_BAD_ARGUMENT;
  *list = nullptr;
  if (!find(context)) return CLSVOREL_NO_CONTEXT;
  *list = new (std::nothrow) clsvorel_reslist{context};
  return *list ? CLSVOREL_OK : CLSVOREL_NO_MEMORY;
}

uint32_t clsvorel_reslist_destroy(clsvorel_reslist** list) {
  if (!list) return CLSVOREL_OK;
  VOREL_TRACE_CALL(context_of(*list));
  destroy_list(list);
  return CLSVOREL_OK;
}

uint32_t clsvorel_reslist_append(clsvorel_reslist* list, clsvorel_res* record) {
  VOREL_TRACE_CALL(context_of(list));
  if (!list || !record) return CLSVOREL_BAD_ARGUMENT;
  if (look_up(list, record->name.c_str())) {
    VOREL_TRACE(list->context, 3, "clsvorel_reslist_next found");
    return CLSVOREL_DUPLICATE;
  }
  if (record->list) return CLSVOREL_BAD_ARGUMENT;
  std::unique_ptr<clsvorel_res> taken(record);
  const uint32_t result = with_memory(CLSVOREL_NO_MEMORY, [&] {
    list->take(std::move(taken));
    return CLSVOREL_OK;
  });
  taken.release();  // still held only when the list could not take it
  return result;
}

uint32_t clsvorel_reslist_find(const clsvorel_reslist* list, const char* name, clsvorel_res** record) {
  VOREL_TRACE_CALL(context_of(list));
  if (!list || !name || !record) return CLSVOREL_BAD_ARGUMENT;
  clsvorel_res* const found = look_up(list, name);
  if (!found) return CLSVOREL_NO_SUCH_RECORD;
  *record = found;
  return CLSVOREL_OK;
}

uint32_t clsvorel_reslist_delete_res(clsvorel_reslist* list, const char* name) {
  VOREL_TRACE(context_of(list), 3, "In clsvorel_delete_res");
  if (!list || !name) return CLSVOREL_BAD_ARGUMENT;
  clsvorel_res* const record = list->records.find(name);
  if (!record) return CLSVOREL_NO_SUCH_RECORD;
  list->records.remove(record);
  return CLSVOREL_OK;
}

uint32_t clsvorel_reslist_first(const clsvorel_reslist* list, clsvorel_res** record) {
  VOREL_TRACE_CALL(context_of(list));
  if (!list || !record) return CLSVOREL_BAD_ARGUMENT;
  *record = list->records.first();
  return *record ? CLSVOREL_OK : CLSVOREL_EMPTY;
}

uint32_t clsvorel_reslist_next(const clsvorel_reslist* list, clsvorel_res** record) {
  VOREL_TRACE_CALL(context_of(list));
  if (!list || !record || !*record) return CLSVOREL_BAD_ARGUMENT;
  *record = (*record)->next;
  return *record ? CLSVOREL_OK : CLSVOREL_NO_MORE;
}

uint32_t clsvorel_reslist_count(const clsvorel_reslist* list, uint32_t* count) {
  VOREL_TRACE_CALL(context_of(list));
  if (!count) return CLSVOREL_BAD_ARGUMENT;
  *count = list ? list->records.count() : 0;
  return list ? CLSVOREL_OK : CLSVOREL_BAD_ARGUMENT;
}

uint32_t clsvorel_reslist_isempty(const clsvorel_reslist* list) {
  VOREL_TRACE_CALL(context_of(list));
  return list && !list->is_fresh();
}

uint32_t clsvorel_reslist_set_seqnumber(clsvorel_reslist* list, uint32_t number) {
  VOREL_TRACE_CALL(context_of(list));
  if (!list) return CLSVOREL_BAD_ARGUMENT;
  list->sequence_number = number;
  return CLSVOREL_OK;
}

uint32_t clsvorel_reslist_get_seqnumber(const clsvorel_reslist* list, uint32_t* number) {
  VOREL_TRACE_CALL(context_of(list));
  if (!list || !number) return CLSVOREL_BAD_ARGUMENT;
  *number = list->sequence_number;
  return CLSVOREL_OK;
}
