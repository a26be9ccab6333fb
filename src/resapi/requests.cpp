#include "qvx/clsvorel_request.h"
#include "resapi/context.h"
#include "resapi/request_runs.h"
#include "resapi/texts.h"
#include "resapi/trace.h"

using namespace qvx::resapi;

namespace {

constexpr char kUnit[] = "clsvorelapi";

/// Runs a request for entities that stand in an array.
uint32_t run_named(clsvorel_ctx* context, const Form& form, const char* const* names, int32_t count,
                   Input input, clsvorel_text_callback display, void* argument) {
  return with_memory(CLSVOREL_OUT_OF_MEMORY, [&] {
    if (names && count > 0) {
      for (const char* name : std::span(names, size_t(count))) input.names.push_back(name ? name : "");
    }
    return run_shown(context, form, input, {.text = display, .argument = argument});
  });
}

uint32_t run_for_all(clsvorel_ctx* context, const Form& form, const char* force_complaint,
                     clsvorel_text_callback display, void* argument, uint32_t flags) {
  const Display shown = {.text = display, .argument = argument};
  if (!find(context)) return CLSVOREL_INVALID;
  if (flags & CLSVOREL_FORCE) {
    clsvorellogMessage(context, shown, CLSVOREL_BAD_FLAGS, "ALL + FORCE");
    return refuse(context, CLSVOREL_FAILED, force_complaint);
  }
  return run_shown(context, form, {.flags = flags | CLSVOREL_ALL}, shown);
}

/// Runs a request whose results nobody is told.
uint32_t run_alone(clsvorel_ctx* context, const Form& form, uint32_t flags, const Display& display) {
  clsvorel_reslist results{context};
  return run(context, form, {.flags = flags}, display, &results);
}

uint32_t build_for(clsvorel_ctx* context, const clsvorel_splist* names, const Form& form, Input input,
                   clsvorelmsg** request) {
  if (request) *request = nullptr;
  if (!names && !(input.flags & CLSVOREL_ALL)) return CLSVOREL_NO_INPUT;
  return with_memory(CLSVOREL_OUT_OF_MEMORY, [&] {
    if (names) {
      input.names = names_of(*names);
      input.is_filter = names->is_filter;
    }
    return build_only(context, form, input, request);
  });
}

}  // namespace

uint32_t clsvorel_start_resource(clsvorel_ctx* context, const char* const* names, int32_t count,
                                 const char* host, const clsvorel_env* environment,
                                 clsvorel_text_callback display, void* argument, uint32_t flags) {
  VOREL_TRACE_CALL(context);
  return run_named(context, kStartNamed, names, count,
                   {.environment = environment, .flags = flags, .host = host}, display, argument);
}

uint32_t clsvorel_stop_resource(clsvorel_ctx* context, const char* const* names, int32_t count,
                                const clsvorel_env* environment, clsvorel_text_callback display,
                                void* argument, uint32_t flags) {
  VOREL_TRACE_CALL(context);
  return run_named(context, kStopNamed, names, count, {.environment = environment, .flags = flags}, display,
                   argument);
}

uint32_t clsvorel_start_all(clsvorel_ctx* context, uint64_t, clsvorel_text_callback display, void* argument,
                            uint32_t flags) {
  VOREL_TRACE_CALL(context);
  return run_for_all(context, kStartAll, "clsvorel_start_all force flag specified", display, argument, flags);
}

uint32_t clsvorel_stop_all(clsvorel_ctx* context, uint64_t, clsvorel_text_callback display, void* argument,
                           uint32_t flags) {
  VOREL_TRACE_CALL(context);
  return run_for_all(context, kStopAll, "clsvorel_stop_all force flag set", display, argument, flags);
}

uint32_t clsvorel_start_resource2(const clsvorel_splist* names, const char* host,
                                  const clsvorel_env* environment, clsvorel_progress_callback progress,
                                  void* argument, uint32_t flags, clsvorel_reslist* results) {
  VOREL_TRACE_CALL(context_of(names));
  return run_for(names, kStart, {.environment = environment, .flags = flags, .target = host},
                 told_to(progress, argument), results);
}

uint32_t clsvorel_stop_resource2(const clsvorel_splist* names, const clsvorel_env* environment,
                                 clsvorel_progress_callback progress, void* argument, uint32_t flags,
                                 clsvorel_reslist* results) {
  VOREL_TRACE_CALL(context_of(names));
  return run_for(names, kStop, {.environment = environment, .flags = flags}, told_to(progress, argument),
                 results);
}

uint32_t clsvorel_start_resource_internal(clsvorel_ctx* context, clsvorelmsg** request,
                                          const clsvorel_splist* names, const char* host,
                                          const clsvorel_env* environment, clsvorel_progress_callback, void*,
                                          uint32_t flags) {
  VOREL_TRACE_CALL(context);
  return build_for(context, names, kStart, {.environment = environment, .flags = flags, .target = host},
                   request);
}

uint32_t clsvorel_stop_resource_internal(clsvorel_ctx* context, clsvorelmsg** request,
                                         const clsvorel_splist* names, const clsvorel_env* environment,
                                         clsvorel_progress_callback, void*, uint32_t flags) {
  VOREL_TRACE_CALL(context);
  return build_for(context, names, kStop, {.environment = environment, .flags = flags}, request);
}

uint32_t clsvorel_relocate_resource2(const clsvorel_splist* names, const char* host,
                                     const clsvorel_env* environment, clsvorel_progress_callback progress,
                                     void* argument, uint32_t flags, clsvorel_reslist* results) {
  VOREL_TRACE_CALL(context_of(names));
  return run_for(names, kRelocate, {.environment = environment, .flags = flags, .target = host},
                 told_to(progress, argument), results);
}

uint32_t clsvorel_relocate_server(const clsvorel_splist* servers, const char* pool,
                                  const clsvorel_env* environment, clsvorel_progress_callback progress,
                                  void* argument, uint32_t flags, clsvorel_reslist* results) {
  VOREL_TRACE_CALL(context_of(servers));
  return run_for(servers, kRelocateServer, {.environment = environment, .flags = flags, .target = pool},
                 told_to(progress, argument), results);
}

uint32_t clsvorel_start_upgrade(clsvorel_ctx* context) {
  VOREL_TRACE_CALL(context);
  return run_alone(context, kStartUpgrade, 0, Display());
}

uint32_t clsvorel_stop_all_abort(clsvorel_ctx* context, clsvorel_progress_callback progress, void* argument,
                                 uint32_t flags) {
  VOREL_TRACE_CALL(context);
  return run_alone(context, kFence, flags, told_to(progress, argument));
}

uint32_t clsvorel_check_resource(const clsvorel_splist* names, uint32_t delay, uint64_t,
                                 clsvorel_reslist* results) {
  VOREL_TRACE_CALL(context_of(names));
  return run_for(names, kCheckSimply, {.delay = delay}, Display(), results);
}

uint32_t clsvorel_check_resource2(const clsvorel_splist* names, const char* host, uint32_t delay,
                                  clsvorel_progress_callback progress, uint32_t flags,
                                  clsvorel_reslist* results) {
  VOREL_TRACE_CALL(context_of(names));
  return run_for(names, kCheck, {.flags = flags, .delay = delay, .target = host}, told_to(progress), results);
}

uint32_t clsvorel_fail_resource(const clsvorel_splist* names, uint64_t, clsvorel_reslist* results) {
  VOREL_TRACE_CALL(context_of(names));
  return run_for(names, kFail, {}, Display(), results);
}

uint32_t clsvorel_getperm(const clsvorel_splist* names, int32_t identity_kind, const char* identity,
                          clsvorel_progress_callback progress, clsvorel_reslist* results) {
  VOREL_TRACE_CALL(context_of(names));
  const Input input = {.target = identity_kind == 1 ? identity : nullptr,
                       .user_group = identity_kind == 2 ? identity : nullptr};
  return run_for(names, kPermissions, input, told_to(progress), results);
}

uint32_t clsvorel_remote_exec(clsvorel_ctx* context, const clsvorel_splist* nodes, uint64_t,
                              clsvorelmsg* payload, clsvorel_progress_callback progress,
                              clsvorel_reslist* results, const char* time_limit) {
  VOREL_TRACE_CALL(context);
  if (!nodes || !results) return refuse(context, CLSVOREL_FAILED, "clsvorel_remote_exec param is null");
  return with_memory(CLSVOREL_OUT_OF_MEMORY, [&] {
    const Input input = {.names = names_of(*nodes), .time_limit = time_limit, .payload = payload};
    return run(context, kRemoteCommand, input, told_to(progress), results);
  });
}
