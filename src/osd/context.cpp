#include "osd/context.h"

#include <cstdlib>

static_assert(sizeof(scls_meta_ctx) == 48);

int scls_meta_init(slosError*) { return SCLS_SUCCESS; }

int scls_meta_ctx_init(scls_meta_ctx* context, slosError*, uint32_t) {
  if (!context) return SCLS_FAILURE;
  *context = {};
  context->initialised = 1;
  return SCLS_SUCCESS;
}

int scls_meta_ctx_destroy(scls_meta_ctx* context, slosError*) {
  if (!context) return SCLS_FAILURE;
  if (qvx::is_valid(context)) std::free(context->volume);
  *context = {};
  return SCLS_SUCCESS;
}

int scls_meta_version(uint8_t* major, uint8_t* minor, const char** text) {
  if (!major || !minor || !text) return SCLS_SUCCESS;
  *major = 1;
  *minor = 1;
  *text = "0.9 version for Windows";
  return SCLS_SUCCESS;
}

size_t scls_meta_query_size(uint32_t kind) {
  switch (kind) {
    case SCLS_SIZE_CONTEXT:
      return 48;
    case SCLS_SIZE_USER_NAME:
    case SCLS_SIZE_GROUP_NAME:
      return 160;
    case SCLS_SIZE_USER_ID:
    case SCLS_SIZE_GROUP_ID:
      return 256;
    case SCLS_SIZE_PID:
      return 16;
    case SCLS_SIZE_TID:
      return 4;
    case SCLS_SIZE_PID_TEXT:
    case SCLS_SIZE_TID_TEXT:
      return 64;
    case SCLS_SIZE_PROCESS:
      return 56;
    case SCLS_SIZE_AUTH:
      return 656;
    case SCLS_SIZE_AUTH_NAME:
      return 512;
    case SCLS_SIZE_CONTAINER_NAME:
      return 32;
    case SCLS_SIZE_FILE_LIST:
      return 1128;
    case SCLS_SIZE_BLOCK_DEVICE:
      return 280;
    default:
      return 0;
  }
}
