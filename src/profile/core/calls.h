#pragma once

#include <new>
#include <system_error>
#include <type_traits>

#include "platform/handle_table.h"
#include "profile/core/trace.h"
#include "qvx/clsu_debug.h"

namespace qvx::profile {

/// The object behind a caller's handle, kept alive; an invalid one ends the process.
template <class Object>
std::shared_ptr<Object> look_up(const typename Object::Handle* handle) {
  auto object = HandleTable<typename Object::Handle, Object>::only().find(handle);
  clsuassertmsg(object != nullptr, Object::kInvalid);
  return object;
}

/// Does the work of an exported function, which answers a result or nothing, and returns why it failed.
template <class Work>
uint32_t result_of(const Work& work) try {
  if constexpr (std::is_void_v<decltype(work())>) {
    work();
    return CLSKIVEO_OK;
  } else {
    return work();
  }
} catch (const Failure& failure) {
  return failure.status;
} catch (const std::bad_alloc&) {
  return CLSKIVEO_MEMORY;
} catch (const std::system_error&) {
  return CLSKIVEO_ERR;
}

/// The same with traces of entry and exit.
template <class Work>
uint32_t traced(const Context& context, const char* function, const Work& work) {
  if (context.wants(5)) context.trace(function, 5, "ENTRY");
  const uint32_t status = result_of(work);
  if (context.wants(5)) context.trace(function, 5, "EXIT (%u) %s", status, clskiveo_getErrStr(status));
  return status;
}

}  // namespace qvx::profile
