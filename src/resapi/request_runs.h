#pragma once

#include "resapi/request_builder.h"

namespace qvx::resapi {

// How the exported functions have a request built and run. All answer its result.

/// Leaves the request to the caller. `step` gets the answer of the step that refused it, or 0.
uint32_t build_only(clsvorel_ctx* context, const Form& form, const Input& input, clsvorelmsg** request,
                    uint32_t* step = nullptr);

/// Results go into a list.
uint32_t run(clsvorel_ctx* context, const Form& form, const Input& input, const Display& display,
             clsvorel_reslist* results);

/// The same for the entities in a list of names. Checks both lists as the form wants it.
uint32_t run_for(const clsvorel_splist* names, const Form& form, Input input, const Display& display,
                 clsvorel_reslist* results);

/// Results are shown and not kept.
uint32_t run_shown(clsvorel_ctx* context, const Form& form, const Input& input, const Display& display);

/// Traces why a request is refused and answers the result.
uint32_t refuse(const clsvorel_ctx* context, uint32_t result, const char* complaint);

Form with_command(Form form, const char* command);

inline Display told_to(clsvorel_progress_callback progress, void* argument = nullptr) {
  return {.progress = progress, .argument = argument};
}

}  // namespace qvx::resapi
