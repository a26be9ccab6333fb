#include "qvx/zelk_attribute.h"
#include "zelk/calls/call.h"

using namespace qvx::zelk;

namespace {

/// All bits set stand for the library's own context.
uint64_t real_handle(uint64_t handle) {
  if (handle != UINT64_MAX) return handle;
  const auto started = library();
  return started && started->first ? started->first->id : 0;
}

uint32_t get(Call& call, uint64_t obj, uint32_t kind, const char* name, void* val, uint32_t len,
             uint32_t* olen, uint32_t flags) {
  Found<ModuleObject> object(real_handle(obj));
  return call.run(
      [&] {
        object.look_up(call);
        ZELK_STARTED(call, "obj %p, name '%s', val %p, len %u, olen %p, flags 0x%x", object.pointer(),
                     shown(name), val, len, static_cast<void*>(olen), flags);
        const LockedForCall hold(call, *object, __LINE__);
        zelkInternalGetAttribute(call.work, *object, kind, name, val, len, olen);
        return uint32_t(zelkretSuccess);
      },
      [&] {
        ZELK_FAILED_AT(call, call.code == zelkretMoreData ? 5 : 2,
                       "failure for obj %s, name '%s', val %p, len %u, flags 0x%x", oid_text(obj).c_str(),
                       shown(name), val, len, flags);
      });
}

template <class Start>
uint32_t set(Call& call, uint64_t obj, uint32_t kind, const char* name, const void* val, uint32_t len,
             uint32_t flags, const Start& start) {
  Found<ModuleObject> object(real_handle(obj));
  return call.run(
      [&] {
        object.look_up(call);
        start(object.pointer());
        const LockedForCall hold(call, *object, __LINE__);
        zelkInternalSetAttribute(call.work, *object, kind, name, val, len);
        return uint32_t(zelkretSuccess);
      },
      [&] {
        ZELK_FAILED(call, "failure for obj %s, name '%s', val %p, len %u, flags 0x%x", object.text().c_str(),
                    shown(name), val, len, flags);
      });
}

uint32_t get_missing(Call& call, uint64_t obj, const char* name, const void* val, uint32_t len,
                     const uint32_t* olen, uint32_t flags) {
  call.aim_at_library();
  ZELK_STARTED(call, "obj %p, name '%s', val %p, len %u, olen %p, flags 0x%x", reinterpret_cast<void*>(obj),
               shown(name), val, len, static_cast<const void*>(olen), flags);
  return call.refuse_as_missing();
}

}  // namespace

uint32_t zelkGetAttributeNativeF(const char* func, const char* file, uint32_t line, uint64_t obj,
                                 const char* name, void* val, uint32_t len, uint32_t* olen, uint32_t flags) {
  Call call(__func__, func, file, line, flags);
  return get(call, obj, zelktypeNative, name, val, len, olen, flags);
}

uint32_t zelkGetAttributeStringF(const char* func, const char* file, uint32_t line, uint64_t obj,
                                 const char* name, char* val, uint32_t len, uint32_t* olen, uint32_t flags) {
  Call call(__func__, func, file, line, flags);
  return get(call, obj, zelktypeString, name, val, len, olen, flags);
}

uint32_t zelkSetAttributeNativeF(const char* func, const char* file, uint32_t line, uint64_t obj,
                                 const char* name, const void* val, uint32_t len, uint32_t flags) {
  Call call(__func__, func, file, line, flags);
  return set(call, obj, zelktypeNative, name, val, len, flags, [&](const void* object) {
    ZELK_STARTED(call, "obj %p, name '%s', val %p, len %u, flags 0x%x", object, shown(name), val, len, flags);
  });
}

uint32_t zelkSetAttributeStringF(const char* func, const char* file, uint32_t line, uint64_t obj,
                                 const char* name, const char* val, uint32_t len, uint32_t flags) {
  Call call(__func__, func, file, line, flags);
  return set(call, obj, zelktypeString, name, val, len, flags, [&](const void* object) {
    ZELK_STARTED(call, "obj %p, name '%s', val '%.*s', len %u, flags 0x%x", object, shown(name), int(len),
                 shown(val), len, flags);
  });
}

uint32_t zelkGetAttributeTypeF(const char* func, const char* file, uint32_t line, uint64_t obj,
                               const char* name, void* val, uint32_t len, uint32_t* olen, uint32_t flags) {
  Call call(__func__, func, file, line, flags);
  return get_missing(call, obj, name, val, len, olen, flags);
}

uint32_t zelkGetAttributeObjectF(const char* func, const char* file, uint32_t line, uint64_t obj,
                                 const char* name, void* val, uint32_t len, uint32_t* olen, uint32_t flags) {
  Call call(__func__, func, file, line, flags);
  return get_missing(call, obj, name, val, len, olen, flags);
}

uint32_t zelkSetAttributeObjectF(const char* func, const char* file, uint32_t line, uint64_t obj,
                                 const char* name, uint64_t val, uint32_t len, uint32_t flags) {
  Call call(__func__, func, file, line, flags);
  call.aim_at_library();
  ZELK_STARTED(call, "obj %s, name '%s', val %p, len %u, flags 0x%x", oid_text(obj).c_str(), shown(name),
               reinterpret_cast<void*>(val), len, flags);
  return call.refuse_as_missing();
}
