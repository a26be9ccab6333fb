#include "resapi/environment_list.h"

#include <cstring>

#include "resapi/context.h"
#include "resapi/texts.h"
#include "resapi/trace.h"

using namespace qvx::resapi;

namespace {

constexpr char kUnit[] = "clsvorelenv";

/// The separator would make another name of what follows it in a request.
bool has_separator(const char* text) { return std::strchr(text, kNameSeparator); }

}  // namespace

uint32_t clsvorel_env_create(clsvorel_ctx* context, clsvorel_env** environment) {
  VOREL_TRACE_CALL(context);
  if (!environment) return CLSVOREL_FAILED;
  *environment = new (std::nothrow) clsvorel_env{context};
  if (*environment) return CLSVOREL_OK;
  VOREL_TRACE(context, 3, "Exiting clsvorel_env_create FAILURE");
  return CLSVOREL_FAILED;
}

uint32_t clsvorel_env_set(clsvorel_env* environment, const char* attribute, const char* value) {
  VOREL_TRACE_CALL(context_of(environment));
  if (!environment) {
    VOREL_TRACE(nullptr, 1, "clsvorel_env_set NULL env");
    return CLSVOREL_NO_ENVIRONMENT;
  }
  if (!attribute) VOREL_TRACE(environment->context, 1, "clsvorel_env_set attrib is null");
  if (!value) VOREL_TRACE(environment->context, 1, "clsvorel_env_set value_clsvorel_env is null");
  if (!attribute || !value || has_separator(attribute) || has_separator(value)) {
    return CLSVOREL_ENVIRONMENT_NOT_SET;
  }
  const uint32_t result = with_memory(CLSVOREL_ENVIRONMENT_NOT_SET, [&] {
    environment->entries.push_back({attribute, value});
    return CLSVOREL_OK;
  });
  if (result != CLSVOREL_OK) VOREL_TRACE(environment->context, 1, "clsvorel_env_set couldnt create env");
  return result;
}

uint32_t clsvorel_env_delete(clsvorel_env* environment) {
  VOREL_TRACE_CALL(context_of(environment));
  if (!environment) return CLSVOREL_NO_ENVIRONMENT;
  delete environment;
  return CLSVOREL_OK;
}

void clsvorel_env_format(const clsvorel_env* environment, clsvorel_text_callback callback, void* argument) {
  VOREL_TRACE_CALL(context_of(environment));
  if (!environment || !callback) return;
  with_memory(CLSVOREL_NO_MEMORY, [&] {
    for (const auto& [attribute, value] : environment->entries) {
      const std::string line = "ATTRIBUTE=" + attribute + "\tVALUE=" + value + "\n";
      callback(argument, line.c_str(), line.size());
    }
    return CLSVOREL_OK;
  });
}
