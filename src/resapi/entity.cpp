#include "resapi/entity.h"

#include "resapi/context.h"
#include "resapi/texts.h"
#include "resapi/trace.h"

using namespace qvx::resapi;

namespace {

constexpr char kUnit[] = "clsvorelutl";

uint32_t create(clsvorel_ctx* context, const char* name, uint32_t kind, bool any_name,
                clsvorel_res** record) {
  if (record) *record = nullptr;
  if (!find(context)) return CLSVOREL_NO_CONTEXT;
  if (!name || !record) return CLSVOREL_BAD_ARGUMENT;
  if (!any_name && !clsvorel_resname_valid(name)) return CLSVOREL_BAD_NAME;
  return with_memory(CLSVOREL_NO_MEMORY, [&] {
    *record = make_record(context, name, kind).release();
    return CLSVOREL_OK;
  });
}

uint32_t destroy(clsvorel_res** record) {
  clsvorel_res* const gone = record ? std::exchange(*record, nullptr) : nullptr;
  if (gone && gone->list) {
    gone->list->records.remove(gone);
  } else {
    delete gone;
  }
  return CLSVOREL_OK;
}

/// Gives a record a caller's list, or none. The one that it had is the caller's from now on.
template <class List>
uint32_t give(HeldList<List>& place, List* list) {
  if (list == place.get()) return CLSVOREL_OK;
  if (list && list->is_held) return CLSVOREL_BAD_ARGUMENT;
  place.exchange(std::unique_ptr<List>(list)).release();
  return CLSVOREL_OK;
}

}  // namespace

namespace qvx::resapi {

std::unique_ptr<clsvorel_res> make_record(clsvorel_ctx* context, std::string_view name, uint32_t kind) {
  std::unique_ptr<clsvorel_res> record(new clsvorel_res{context, std::string(name), kind});
  record->attributes.exchange(std::unique_ptr<clsvorel_splist>(new clsvorel_splist{context}));
  return record;
}

void set_status(clsvorel_res& record, uint32_t code, std::string text) {
  record.status_text = std::move(text);
  record.status = code;
}

void add(clsvorel_reslist& list, std::unique_ptr<clsvorel_res> record) {
  if (!list.records.find(record->name)) list.take(std::move(record));
}

}  // namespace qvx::resapi

uint32_t clsvorel_res_create(clsvorel_ctx* context, const char* name, clsvorel_res** record) {
  VOREL_TRACE_CALL(context);
  return create(context, name, CLSVOREL_RESOURCE, false, record);
}

uint32_t clsvorel_res_internal_create(clsvorel_ctx* context, const char* name, clsvorel_res** record) {
  VOREL_TRACE_CALL(context);
  return create(context, name, CLSVOREL_RESOURCE, true, record);
}

uint32_t clsvorel_type_create(clsvorel_ctx* context, const char* name, clsvorel_res** record) {
  VOREL_TRACE_CALL(context);
  if (record) *record = nullptr;
  if (!name || !record) return CLSVOREL_BAD_ARGUMENT;
  return create(context, name, CLSVOREL_TYPE, false, record);
}

uint32_t clsvorel_serverpool_create(clsvorel_ctx* context, const char* name, clsvorel_res** record) {
  VOREL_TRACE_CALL(context);
  return create(context, name, CLSVOREL_SERVER_POOL, false, record);
}

uint32_t clsvorel_res_destroy(clsvorel_res** record) {
  VOREL_TRACE_CALL(record ? context_of(*record) : nullptr);
  return destroy(record);
}

uint32_t clsvorel_type_destroy(clsvorel_res** record) {
  VOREL_TRACE_CALL(record ? context_of(*record) : nullptr);
  return destroy(record);
}

uint32_t clsvorel_serverpool_destroy(clsvorel_res** record) {
  VOREL_TRACE_CALL(record ? context_of(*record) : nullptr);
  return destroy(record);
}

uint32_t clsvorel_res_get_name(const clsvorel_res* record, const char** name) {
  VOREL_TRACE_CALL(context_of(record));
  if (!record || !name) return CLSVOREL_BAD_ARGUMENT;
  *name = record->name.c_str();
  return CLSVOREL_OK;
}

uint32_t clsvorel_res_get_attr(const clsvorel_res* record, const char* name, const char** value) {
  VOREL_TRACE_CALL(context_of(record));
  if (!record) return CLSVOREL_BAD_ARGUMENT;
  return clsvorel_splist_find(record->attributes.get(), name, value);
}

uint32_t clsvorel_res_set_attr(clsvorel_res* record, const char* name, const char* value) {
  VOREL_TRACE(context_of(record), 3, "In clsvorel_res_internal_create");
  if (!record || !name || !value || !is_plain(name) || !is_plain(value)) return CLSVOREL_BAD_ARGUMENT;
  if (std::string_view(name).size() >= 255) return CLSVOREL_NAME_TOO_LONG;
  return clsvorel_splist_append(record->attributes.get(), name, value);
}

uint32_t clsvorel_res_attr_count(const clsvorel_res* record, uint32_t* count) {
  VOREL_TRACE(context_of(record), 3, "In clsvorel_res_set_attr_count");
  return clsvorel_splist_count(record ? record->attributes.get() : nullptr, count);
}

uint32_t clsvorel_res_get_attr_list(const clsvorel_res* record, clsvorel_splist** list) {
  VOREL_TRACE_CALL(context_of(record));
  if (!record || !list) return CLSVOREL_BAD_ARGUMENT;
  *list = record->attributes.get();
  return *list ? CLSVOREL_OK : CLSVOREL_NO_ATTRIBUTES;
}

uint32_t clsvorel_res_set_attr_list(clsvorel_res* record, clsvorel_splist* list) {
  VOREL_TRACE_CALL(context_of(record));
  if (!record || !list) return CLSVOREL_BAD_ARGUMENT;
  return give(record->attributes, list);
}

uint32_t clsvorel_res_get_node_list(clsvorel_res* record, clsvorel_splist** list) {
  VOREL_TRACE_CALL(context_of(record));
  if (!record || !list) return CLSVOREL_BAD_ARGUMENT;
  *list = &record->nodes;
  return CLSVOREL_OK;
}

uint32_t clsvorel_res_get_reslist(const clsvorel_res* record, clsvorel_reslist** list) {
  VOREL_TRACE_CALL(context_of(record));
  if (!record || !list) return CLSVOREL_BAD_ARGUMENT;
  *list = record->children.get();
  return CLSVOREL_OK;
}

uint32_t clsvorel_res_set_reslist(clsvorel_res* record, clsvorel_reslist* list) {
  VOREL_TRACE_CALL(context_of(record));
  if (!record) return CLSVOREL_BAD_ARGUMENT;
  return give(record->children, list);
}

uint32_t clsvorel_res_get_registered(const clsvorel_res* record, uint32_t* registered) {
  VOREL_TRACE_CALL(context_of(record));
  if (!record || !registered) return CLSVOREL_BAD_ARGUMENT;
  *registered = uint32_t(record->registered);
  return CLSVOREL_OK;
}

uint32_t clsvorel_res_set_registered(clsvorel_res* record, int8_t registered) {
  VOREL_TRACE_CALL(context_of(record));
  if (!record) return CLSVOREL_BAD_ARGUMENT;
  record->registered = registered;
  return CLSVOREL_OK;
}

uint32_t clsvorel_res_get_op_status(const clsvorel_res* record, uint32_t* code, const char** text) {
  VOREL_TRACE_CALL(context_of(record));
  if (!record || !code || !text) return CLSVOREL_BAD_ARGUMENT;
  *text = nullptr;
  if (!record->status_text) return CLSVOREL_NO_STATUS;
  *code = record->status;
  *text = record->status_text->c_str();
  return CLSVOREL_OK;
}

uint32_t clsvorel_res_set_op_status(clsvorel_res* record, uint32_t code, const char* text) {
  VOREL_TRACE_CALL(context_of(record));
  if (!record) return CLSVOREL_BAD_ARGUMENT;
  return with_memory(CLSVOREL_NO_MEMORY, [&] {
    set_status(*record, code, text ? text : "Success");
    return CLSVOREL_OK;
  });
}
