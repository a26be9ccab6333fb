#include "qvx/clsvorel_request.h"
#include "resapi/context.h"
#include "resapi/request_runs.h"
#include "resapi/texts.h"
#include "resapi/trace.h"

using namespace qvx::resapi;

namespace {

constexpr char kUnit[] = "clsvorelreg";

/// 0 when a registration can be built from the records.
uint32_t check(const clsvorel_ctx* context, const clsvorel_reslist* records) {
  const clsvorel_res* const first = records->records.first();
  if (!first) return refuse(context, CLSVOREL_BAD_ENTITY, "clsvorel_register_internal no res specified");
  if (first->kind < CLSVOREL_RESOURCE || first->kind > CLSVOREL_SERVER_POOL) {
    return refuse(context, CLSVOREL_INVALID, "clsvorel_register_internal invalid args");
  }
  return CLSVOREL_OK;
}

uint32_t register_entities(const char* command, const clsvorel_reslist* records, uint32_t flags,
                           const Display& display, clsvorel_reslist* results) {
  clsvorel_ctx* const context = records->context;
  if (results && !results->is_fresh()) {
    return refuse(context, CLSVOREL_LIST_IN_USE, kRegister.complaints.not_fresh);
  }
  const uint32_t refusal = check(context, records);
  if (refusal != CLSVOREL_OK) return refuse(context, refusal, kRegister.complaints.not_built);
  return with_memory(CLSVOREL_OUT_OF_MEMORY, [&] {
    const Input input = {.names = names_of(*records), .records = records, .flags = flags};
    return run(context, with_command(kRegister, command), input, display, results);
  });
}

/// `mismatch` is traced when a record is of another kind.
uint32_t register_kind(uint32_t kind, const char* mismatch, const char* command,
                       const clsvorel_reslist* records, uint32_t flags, const Display& display,
                       clsvorel_reslist* results) {
  if (!records) return CLSVOREL_NO_INPUT;
  for (const clsvorel_res* record = records->records.first(); record; record = record->next) {
    if (record->kind != kind) return refuse(records->context, CLSVOREL_WRONG_KIND, mismatch);
  }
  return register_entities(command, records, flags, display, results);
}

uint32_t unregister(const char* command, const clsvorel_splist* names, uint32_t flags, const Display& display,
                    clsvorel_reslist* results) {
  return run_for(names, with_command(kUnregister, command), {.flags = flags}, display, results);
}

}  // namespace

uint32_t clsvorel_register_resource(const clsvorel_reslist* records, uint32_t flags,
                                    clsvorel_reslist* results) {
  VOREL_TRACE_CALL(context_of(records));
  if (!records) return CLSVOREL_NO_INPUT;
  return register_entities("UI_REGISTER", records, flags, Display(), results);
}

uint32_t clsvorel_register_resource2(const clsvorel_reslist* records, uint32_t flags,
                                     clsvorel_progress_callback progress, void* argument,
                                     clsvorel_reslist* results) {
  VOREL_TRACE_CALL(context_of(records));
  return register_kind(CLSVOREL_RESOURCE, "clsvorel_register_resource2 stat mismatch", "UI_REGISTER", records,
                       flags, told_to(progress, argument), results);
}

uint32_t clsvorel_register_type(const clsvorel_reslist* records, uint32_t flags,
                                clsvorel_progress_callback progress, void* argument,
                                clsvorel_reslist* results) {
  VOREL_TRACE_CALL(context_of(records));
  return register_kind(CLSVOREL_TYPE, "clsvorel_register_type stat mismatch", "UI_REGISTER_TYPE", records,
                       flags, told_to(progress, argument), results);
}

uint32_t clsvorel_register_serverpool(const clsvorel_reslist* records, uint32_t flags,
                                      clsvorel_progress_callback progress, void* argument,
                                      clsvorel_reslist* results) {
  VOREL_TRACE_CALL(context_of(records));
  return register_kind(CLSVOREL_SERVER_POOL, "clsvorel_register_serverpool entity mismatch",
                       "UI_REGISTER_SERVERPOOL", records, flags, told_to(progress, argument), results);
}

uint32_t clsvorel_register_internal(clsvorel_ctx* context, clsvorelmsg** request,
                                    const clsvorel_reslist* records, const char* command, uint32_t* status,
                                    clsvorel_progress_callback, void*, uint32_t flags) {
  VOREL_TRACE(context, 3, "Entering clsvorel_register_internal");
  if (request) *request = nullptr;
  if (!records) return CLSVOREL_NO_INPUT;
  if (!command) return CLSVOREL_INVALID;
  const uint32_t refusal = check(context, records);
  if (status) *status = refusal;
  if (refusal != CLSVOREL_OK) return refusal;
  return with_memory(CLSVOREL_OUT_OF_MEMORY, [&] {
    const Input input = {.names = names_of(*records), .records = records, .flags = flags};
    return build_only(context, with_command(kRegister, command), input, request, status);
  });
}

uint32_t clsvorel_unregister_resource(const clsvorel_splist* names, uint32_t flags,
                                      clsvorel_reslist* results) {
  VOREL_TRACE_CALL(context_of(names));
  return unregister("UI_UNREGISTER", names, flags, Display(), results);
}

uint32_t clsvorel_unregister_resource2(const clsvorel_splist* names, uint32_t flags,
                                       clsvorel_progress_callback progress, void* argument,
                                       clsvorel_reslist* results) {
  VOREL_TRACE_CALL(context_of(names));
  return unregister("UI_UNREGISTER", names, flags, told_to(progress, argument), results);
}

uint32_t clsvorel_unregister_type(const clsvorel_splist* names, uint32_t flags,
                                  clsvorel_progress_callback progress, void* argument,
                                  clsvorel_reslist* results) {
  VOREL_TRACE_CALL(context_of(names));
  return unregister("UI_UNREGISTER_TYPE", names, flags, told_to(progress, argument), results);
}

uint32_t clsvorel_unregister_serverpool(const clsvorel_splist* names, uint32_t flags,
                                        clsvorel_progress_callback progress, void* argument,
                                        clsvorel_reslist* results) {
  VOREL_TRACE_CALL(context_of(names));
  return unregister("UI_UNREGISTER_SERVERPOOL", names, flags, told_to(progress, argument), results);
}
