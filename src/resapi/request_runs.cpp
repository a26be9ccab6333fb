#include "resapi/request_runs.h"

#include "resapi/context.h"
#include "resapi/texts.h"
#include "resapi/trace.h"

namespace qvx::resapi {
namespace {

constexpr char kUnit[] = "clsvorelapi";

/// Builds a request and has `use` take it; answers what `use` does, or what the form has for a request that
/// was done without some of its names. `refused` is told of one that can't be built.
template <class Use, class Refused>
uint32_t with_request(clsvorel_ctx* context, const Form& form, const Input& input, const Display& display,
                      Use use, Refused refused) {
  if (!find(context)) return CLSVOREL_INVALID;
  return with_memory(CLSVOREL_OUT_OF_MEMORY, [&]() -> uint32_t {
    try {
      BuiltRequest request = build_request(context, form, input, display);
      const uint32_t result = use(request);
      return result == CLSVOREL_OK && request.lacks_names ? form.without_some_names : result;
    } catch (const Refusal& refusal) {
      refuse(context, refusal.result, refusal.complaint);
      refused(refusal);
      return refusal.result;
    }
  });
}

/// The names in a request, if it isn't for those that a filter picks.
Names asked_for(const Input& input) { return input.is_filter ? Names() : input.names; }

/// Checks the lists that a caller gave; 0 when the request can be built.
uint32_t check_lists(const Form& form, const clsvorel_splist* names, const clsvorel_reslist* results) {
  const clsvorel_ctx* const context = context_of(names);
  if (!names) return refuse(context, form.without_names, form.complaints.no_list);
  if (!results && form.needs_results) return refuse(context, CLSVOREL_FAILED, form.complaints.no_results);
  if (results && form.needs_fresh_results && !results->is_fresh()) {
    return refuse(context, CLSVOREL_LIST_IN_USE, form.complaints.not_fresh);
  }
  return CLSVOREL_OK;
}

}  // namespace

uint32_t refuse(const clsvorel_ctx* context, uint32_t result, const char* complaint) {
  VOREL_TRACE(context, 1, "%s", complaint);
  return result;
}

Form with_command(Form form, const char* command) {
  form.command = command;
  return form;
}

uint32_t build_only(clsvorel_ctx* context, const Form& form, const Input& input, clsvorelmsg** request,
                    uint32_t* step) {
  if (!request) return CLSVOREL_INVALID;
  *request = nullptr;
  const auto keep = [&](BuiltRequest& built) {
    // Whoever gets the request can't tell that it lacks one.
    if (built.lacks_names) throw Refusal{CLSVOREL_BAD_ENTITY, CLSVOREL_BAD_ENTITY, form.complaints.bad_names};
    *request = new clsvorelmsg(std::move(built.message));
    return CLSVOREL_OK;
  };
  return with_request(context, form, input, Display(), keep, [&](const Refusal& refusal) {
    if (step) *step = refusal.step;
  });
}

uint32_t run(clsvorel_ctx* context, const Form& form, const Input& input, const Display& display,
             clsvorel_reslist* results) {
  const auto run_it = [&](BuiltRequest& request) {
    const uint32_t result = with_memory(CLSVOREL_OUT_OF_MEMORY, [&] {
      return clsvorelcmd_doAPI2(context, std::move(request.message), display, form.reply, asked_for(input),
                                results);
    });
    const bool as_it_is = form.tells_single_code || result == CLSVOREL_OK || result == CLSVOREL_UNREACHABLE;
    return as_it_is ? result : uint32_t(CLSVOREL_FAILED);
  };
  return with_request(context, form, input, display, run_it, [&](const Refusal&) {
    if (form.complaints.not_built) VOREL_TRACE(context, 1, "%s", form.complaints.not_built);
  });
}

uint32_t run_for(const clsvorel_splist* names, const Form& form, Input input, const Display& display,
                 clsvorel_reslist* results) {
  const uint32_t refusal = check_lists(form, names, results);
  if (refusal != CLSVOREL_OK) return refusal;
  return with_memory(CLSVOREL_OUT_OF_MEMORY, [&] {
    input.names = names_of(*names);
    input.is_filter = names->is_filter;
    return run(names->context, form, input, display, results);
  });
}

uint32_t run_shown(clsvorel_ctx* context, const Form& form, const Input& input, const Display& display) {
  const auto run_it = [&](BuiltRequest& request) {
    return clsvorelcmd_doAPI(context, std::move(request.message), display, asked_for(input));
  };
  return with_request(context, form, input, display, run_it, [](const Refusal&) {});
}

}  // namespace qvx::resapi
