#pragma once

#include "resapi/environment_list.h"
#include "resapi/message.h"
#include "resapi/names.h"
#include "resapi/request_forms.h"

namespace qvx::resapi {

/// What a caller gave for a request. What its form doesn't take stays empty.
struct Input {
  Names names = {};
  bool is_filter = false;
  const clsvorel_reslist* records = nullptr;
  const clsvorel_env* environment = nullptr;
  uint32_t flags = 0;
  uint32_t delay = 0;
  const char* host = nullptr;
  const char* target = nullptr;
  const char* user_group = nullptr;
  const char* time_limit = nullptr;
  clsvorelmsg* payload = nullptr;
};

/// Why a request was not built: the result, what the failing step itself answered, and the line to trace.
struct Refusal {
  uint32_t result;
  uint32_t step;
  const char* complaint;
};

struct BuiltRequest {
  Message message;
  bool lacks_names;  ///< some could not be sent; an empty text is none
};

/// Throws Refusal. Only a request that was built has taken the payload.
BuiltRequest build_request(clsvorel_ctx* context, const Form& form, const Input& input,
                           const Display& display);

}  // namespace qvx::resapi
