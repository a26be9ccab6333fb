#include <algorithm>

#include "resapi/reply.h"
#include "resapi/reply_keys.h"
#include "resapi/texts.h"
#include "resapi/trace.h"

namespace qvx::resapi {
namespace {

constexpr char kUnit[] = "clsvorelcmd";

void collect(const Message& container, Outcomes& outcomes) {
  for (const Attribute& attribute : container.attributes) {
    if (!attribute.text() || attribute.key == kSequenceNumber) continue;
    outcomes.push_back({attribute.key, clsvorelStrToInt(*attribute.text())});
  }
  for (const Attribute& attribute : container.attributes) {
    if (attribute.container()) collect(*attribute.container(), outcomes);
  }
}

}  // namespace

Outcomes clsvorelmsgCreateMapKey(const Message& reply) {
  Outcomes outcomes;
  collect(reply, outcomes);
  return outcomes;
}

void clsvorelmsgPrintMapKey(const clsvorel_ctx* context, const Outcomes& outcomes) {
  for (const auto& [name, code] : outcomes) {
    clsvorelDebugMsg(context, "key=%s\tmsg_code=%d\n", name.c_str(), int(code));
  }
}

uint32_t clsvorelmsgReturnCode(const Outcomes& outcomes) {
  if (outcomes.size() == 1) return uint32_t(outcomes[0].code);
  const bool failed = std::ranges::any_of(
      outcomes, [](int32_t code) { return code != 0; }, &Outcome::code);
  return failed ? CLSVOREL_FAILED : CLSVOREL_OK;
}

void add_outcomes(clsvorel_ctx* context, const Outcomes& outcomes, const Display& display,
                  clsvorel_reslist* results) {
  for (const auto& [name, code] : outcomes) {
    const std::string text = code == 0 ? "Success" : message_text(code, name);
    clsvorel_res* record = nullptr;
    if (clsvorel_res_create(context, name.c_str(), &record) != CLSVOREL_OK) continue;
    clsvorel_res_set_op_status(record, uint32_t(code), text.c_str());
    record->registered = code == 0;
    if (clsvorel_reslist_append(results, record) != CLSVOREL_OK) clsvorel_res_destroy(&record);
    display.show(text);
  }
}

void show_failures(const Outcomes& outcomes, const Display& display) {
  for (const auto& [name, code] : outcomes) {
    if (code != 0) display.show(message_text(code, name));
  }
}

uint32_t clsvorelcmdReturnCode(const clsvorel_reslist& results) {
  for (const clsvorel_res* record = results.records.first(); record; record = record->next) {
    if (record->status == 0) continue;
    VOREL_TRACE(results.context, 1, "clsvorelcmdReturnCode stat = %d", int(record->status));
    return CLSVOREL_FAILED;
  }
  return CLSVOREL_OK;
}

}  // namespace qvx::resapi
