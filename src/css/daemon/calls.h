#pragma once

#include <new>
#include <system_error>
#include <type_traits>

#include "css/daemon/failure.h"
#include "css/daemon/link.h"
#include "platform/handle_table.h"
#include "platform/wire.h"

// What every exported function begins with.

namespace qvx::css {

/// Does the work of an exported function, which answers a code or nothing, and returns why it failed.
template <class Work>
uint32_t code_of(const Work& work) try {
  if constexpr (std::is_void_v<decltype(work())>) {
    work();
    return CLSSRET_SUCCESS;
  } else {
    return work();
  }
} catch (const Failure& failure) {
  return failure.code;
} catch (const WireError&) {  // an answer whose lengths and offsets lead out of it
  return CLSSRET_COMM;
} catch (const std::bad_alloc&) {
  return CLSSRET_NOMEM;
} catch (const std::system_error&) {
  return CLSSRET_FAILURE;
}

/// The same for what nobody else can do later: when memory is short, it's tried for another second.
template <class Work>
uint32_t code_of_vital(const Work& work) {
  constexpr int kAttempts = 10;
  constexpr uint32_t kPause = 100;
  uint32_t code = code_of(work);
  for (int attempt = 1; code == CLSSRET_NOMEM && attempt < kAttempts; ++attempt) {
    surroundings.sleep(kPause);
    code = code_of(work);
  }
  return code;
}

/// The object behind a caller's handle, kept alive. Throws Failure with `refusal` for null, for one that has
/// ended and for one of another kind.
template <class Object>
std::shared_ptr<Object> look_up(const typename Object::Handle* handle, uint32_t refusal = CLSSRET_BADARG) {
  auto object = HandleTable<typename Object::Handle, Object>::only().find(handle);
  if (!object) throw Failure(refusal);
  return object;
}

/// Makes a handle for what takes part in the cluster. A forked process has no part in that, so it finds
/// nothing behind its parent's handles.
template <class Object>
typename Object::Handle* hand_out(std::shared_ptr<Object> object) {
  auto& table = HandleTable<typename Object::Handle, Object>::only();
  table.keep_from_children();
  return table.add(std::move(object));
}

/// Does the work of an exported function on the object behind its handle.
template <class Object, class Work>
uint32_t on(const typename Object::Handle* handle, const Work& work) {
  return code_of([&] { return work(*look_up<Object>(handle)); });
}

}  // namespace qvx::css
