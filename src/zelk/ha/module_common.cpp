/*
 * Supplies both ways to named ports with generated names, traces of finished requests and a dump
 * of the global state. The functions don't depend on each other.
 */
#include "platform/random.h"
#include "platform/text.h"
#include "zelk/core/trace.h"
#include "zelk/engine/endpoint.h"
#include "zelk/engine/library.h"
#include "zelk/ha/module.h"

// What both ways to named ports share.

namespace qvx::zelk {

std::string zelkmodZelkUniqueName() {
  // Shifts and masks cut the 64 bits into four groups of 16, so 0x0123456789abcdef becomes
  // 0123-4567-89ab-cdef.
  const auto number = random_number<uint64_t>();
  return format("%04x-%04x-%04x-%04x", unsigned(number >> 48), unsigned(number >> 32 & 0xffff),
                unsigned(number >> 16 & 0xffff), unsigned(number & 0xffff));
}

void zelkmodZelkTraceCompleted(const Work& work, const Request& request) {
  if (request.type == RequestType::connect) {
    if (request.has_failed()) return;
    ZELK_TRACE(work, kFieldZelkha, 4, "[zelk]  Completed connect for endp %s",
               request.endpoint.text().c_str());
    return;
  }
  // Indexed by the value of the request's type, so the entries must keep the order of RequestType.
  constexpr const char* kNames[] = {"", "connect", "accept", "send", "recv", "accept link"};
  ZELK_TRACE(work, kFieldZelkha, 4, "[zelk]  Completed %s for req %s", kNames[uint32_t(request.type)],
             request_text(request).c_str());
}

void zelkmodZelkDumpGlobal(const Work& work) {
  const auto running = zelkFetchGlobal(work);
  const void* const first = zelk_rows().data();
  // Held to the end, since the host's name is read twice below and both lines must agree.
  const std::lock_guard lock(running->own_address.mutex);
  dump_line(work, "---- Zelk Global %p ----", first);
  dump_line(work, "hostname      : %s", running->own_address.text.c_str());
  dump_line(work, "initialized   : %u", running->own_address.text.empty() ? 0u : 1u);
  dump_line(work, "typeInfo      : %p", first);
  dump_line(work, "numTypes      : %u", uint32_t(zelk_rows().size() + zelkha_rows().size()));
}

}  // namespace qvx::zelk
