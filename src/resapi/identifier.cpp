#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <utility>

#include "platform/text.h"
#include "qvx/clsvorel_type.h"
#include "resapi/context.h"
#include "resapi/texts.h"
#include "resapi/trace.h"

using namespace qvx::resapi;

namespace {

constexpr char kUnit[] = "clsvorelutl";
constexpr size_t kInstanceWords = 3;

const char* prefix(int32_t kind) {
  switch (kind) {
    case CLSVOREL_TYPE:
      return "RT: ";
    case CLSVOREL_SERVER_POOL:
      return "SERVERPOOL: ";
    case CLSVOREL_SERVER:
      return "SVR: ";
    default:
      return "";
  }
}

uint32_t holds(const char* identifier, const char* pattern) {
  return identifier && std::strstr(identifier, pattern);
}

}  // namespace

uint32_t clsvorel_entity_id_create(clsvorel_ctx* context, const char* name, int32_t kind, char** identifier) {
  VOREL_TRACE_CALL(context);
  if (!find(context)) return CLSVOREL_NO_CONTEXT;
  if (!name || !identifier) return CLSVOREL_BAD_ARGUMENT;
  if (!clsvorel_resname_valid(name)) return CLSVOREL_BAD_IDENTIFIER;
  const size_t size = std::strlen(name) + 20;  // callers know this size
  char* const text = static_cast<char*>(std::calloc(size, 1));
  if (!text) return CLSVOREL_NO_MEMORY;
  std::snprintf(text, size, "%s%s", prefix(kind), name);
  *identifier = text;
  return CLSVOREL_OK;
}

uint32_t clsvorel_entity_id_destroy(clsvorel_ctx* context, char** identifier) {
  VOREL_TRACE_CALL(context);
  if (!find(context)) return CLSVOREL_NO_CONTEXT;
  if (identifier) std::free(std::exchange(*identifier, nullptr));
  return CLSVOREL_OK;
}

uint32_t clsvorel_get_entity_type(const char* identifier, uint32_t* kind) {
  VOREL_TRACE_CALL(nullptr);
  if (!identifier || !kind) return CLSVOREL_BAD_ARGUMENT;
  if (clsvorel_utl_is_resource_id(identifier)) {
    *kind = CLSVOREL_RESOURCE;
  } else if (clsvorel_utl_is_resource_instance_id(identifier)) {
    *kind = CLSVOREL_INSTANCE;
  } else if (clsvorel_utl_is_type_id(identifier)) {
    *kind = CLSVOREL_TYPE;
  } else if (clsvorel_utl_is_server_pool_id(identifier)) {
    *kind = CLSVOREL_SERVER_POOL;
  } else if (clsvorel_utl_is_server_id(identifier)) {
    *kind = CLSVOREL_SERVER;
  }
  return CLSVOREL_OK;
}

uint32_t clsvorel_get_resource_instance_details(const char* identifier, char* first, char* second,
                                                char* third, uint64_t* size) {
  VOREL_TRACE(nullptr, 3, "In clsvorel_get_RI_details");
  return clsvorel_utl_split_resource_instance_id(identifier, first, second, third, size);
}

uint32_t clsvorel_utl_split_resource_instance_id(const char* identifier, char* first, char* second,
                                                 char* third, uint64_t* size) {
  char* const outputs[kInstanceWords] = {first, second, third};
  if (!identifier || !size || (!first && !second && !third)) return CLSVOREL_BAD_ARGUMENT;
  return with_memory(CLSVOREL_NO_MEMORY, [&]() -> uint32_t {
    const auto parts = words(identifier);
    if (parts.size() < kInstanceWords) return CLSVOREL_BAD_IDENTIFIER;
    for (size_t i = 0; i < kInstanceWords; ++i) {
      if (parts[i].size() >= *size) {
        *size = parts[i].size() + 1;
        return CLSVOREL_BUFFER_TOO_SMALL;
      }
      if (outputs[i]) qvx::put(outputs[i], *size, parts[i]);
    }
    return CLSVOREL_OK;
  });
}

uint32_t clsvorel_utl_is_resource_id(const char* identifier) {
  return identifier && !std::strchr(identifier, ' ');
}
uint32_t clsvorel_utl_is_type_id(const char* identifier) { return holds(identifier, "RT:"); }
uint32_t clsvorel_utl_is_server_pool_id(const char* identifier) { return holds(identifier, "SERVERPOOL:"); }
uint32_t clsvorel_utl_is_server_group_id(const char* identifier) { return holds(identifier, "SERVERPOOL:"); }
uint32_t clsvorel_utl_is_server_id(const char* identifier) { return holds(identifier, "SVR:"); }

uint32_t clsvorel_utl_is_resource_instance_id(const char* identifier) {
  return identifier &&
         with_memory(0, [&]() -> uint32_t { return words(identifier).size() >= kInstanceWords; });
}
