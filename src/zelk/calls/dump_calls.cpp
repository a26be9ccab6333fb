#include "zelk/calls/call.h"
#include "zelk/engine/dump.h"

using namespace qvx::zelk;

uint32_t zelkDumpF(const char* func, const char* file, uint32_t line, uint64_t obj, uint32_t flags) {
  Call call(__func__, func, file, line, flags);
  const auto started = library();
  const uint64_t first = started && started->first ? started->first->id : 0;
  Found<Object> object(obj ? obj : first);
  return call.run(
      [&] {
        object.look_up(call, true);
        ZELK_STARTED(call, "obj %p, flags 0x%x", object.pointer(), flags);
        const Locked hold(call.work, *object, call.site(__LINE__));
        zelkInternalDump(call.work, *object, flags);
        if (flags & kDumpAll && object->id == first) dump_modules(call.work);
        return uint32_t(zelkretSuccess);
      },
      [&] { ZELK_FAILED(call, "failure during dump of obj %s, flags 0x%x", object.text().c_str(), flags); });
}

uint32_t zelkDumpBufferF(const char* func, const char* file, uint32_t line, void* buf, uint32_t flags) {
  if (!buf) return zelkretSuccess;
  Call call(__func__, func, file, line, flags);
  Found<BufferObject> buffer(BufferObject::handle_of(buf));
  return call.run(
      [&] {
        buffer.look_up(call, true);
        buffer->check_data(call.work, buf, "dump");
        ZELK_STARTED(call, "buf %p, flags 0x%x", buf, flags);
        const Locked hold(call.work, *buffer, call.site(__LINE__));
        zelkInternalDump(call.work, *buffer, flags);
        return uint32_t(zelkretSuccess);
      },
      [&] { ZELK_FAILED(call, "failure during dump of buf %s, flags 0x%x", buffer.text().c_str(), flags); });
}
