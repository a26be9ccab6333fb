#include "platform/priority.h"

#include "osd/error.h"
#include "qvx/scls_node.h"

using namespace qvx;

int scls_set_priority(scls_meta_ctx* context, slosError* error, uint32_t level) try {
  constexpr Priority kLevels[] = {{}, {.nice = -5}, {.nice = -5}, {.nice = -10}, {.is_real_time = true}};
  if (!error) return SCLS_FAILURE;
  if (!context) return fail(error, kMisuse, 0, "badarg", "setpriority1", "a NULL context was passed");
  if (level >= std::size(kLevels)) {
    return fail(error, kMisuse, 0, "badpriority", "setpriority2", "unknown priority level was passed");
  }
  if (level > 0) set_priority(kLevels[level]);
  return SCLS_SUCCESS;
} catch (const std::system_error& failure) {
  return fail(error, failure, {kSystemCall, "SetPriorityClass", "setpriority3", "failed to set priority"});
} catch (const std::bad_alloc&) {
  return no_memory(error);
}
