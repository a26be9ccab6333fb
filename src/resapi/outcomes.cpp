#include <algorithm>
#include <unordered_set>
#include <utility>

#include "platform/text.h"
#include "resapi/reply.h"
#include "resapi/reply_keys.h"
#include "resapi/texts.h"
#include "resapi/trace.h"

namespace qvx::resapi {
namespace {

constexpr char kUnit[] = "clsvorelcmd";

/// Whether the text is a code. "0 servers can host it" is none.
bool is_number(std::string_view text) {
  if (text.starts_with('-')) text.remove_prefix(1);
  return !text.empty() && std::ranges::all_of(text, is_digit);
}

/// Finds the outcomes in a reply to a question about some names.
class Collector {
 public:
  explicit Collector(const Names& names) : names_(names.begin(), names.end()) {}

  void collect(const Message& container, bool of_errors = false) {
    for (const Attribute& attribute : container.attributes) {
      if (attribute.text() && attribute.key != kSequenceNumber) {
        const bool may_be_text = of_errors || names_.contains(attribute.key);
        outcomes.push_back(may_be_text || is_number(*attribute.text()) ? read_outcome(attribute)
                                                                       : Outcome{attribute.key, 0});
      }
    }
    for (const Attribute& attribute : container.attributes) {
      if (attribute.container()) collect(*attribute.container(), of_errors || attribute.key == kErrors);
    }
  }

  Outcomes outcomes;

 private:
  const std::unordered_set<std::string_view> names_;
};

}  // namespace

std::string Outcome::text() const {
  if (code == 0) return "Success";
  return daemon_text.empty() ? message_text(code, name) : daemon_text;
}

Outcome read_outcome(const Attribute& attribute) {
  const std::string& value = *attribute.text();
  if (is_number(value)) return {attribute.key, clsvorelStrToInt(value)};
  return {attribute.key, CLSVOREL_FAILED, value};
}

Outcomes outcomes_in(const Message& reply, const Names& names) {
  Collector collector(names);
  collector.collect(reply);
  return std::move(collector.outcomes);
}

void trace(const clsvorel_ctx* context, const Outcomes& outcomes) {
  for (const Outcome& outcome : outcomes) {
    clsvorelDebugMsg(context, "key=%s\tmsg_code=%d\n", outcome.name.c_str(), int(outcome.code));
  }
}

uint32_t result_of(const Outcomes& outcomes) {
  if (outcomes.size() == 1) return uint32_t(outcomes[0].code);
  const bool failed = std::ranges::any_of(
      outcomes, [](int32_t code) { return code != 0; }, &Outcome::code);
  return failed ? CLSVOREL_FAILED : CLSVOREL_OK;
}

void add_outcomes(clsvorel_ctx* context, const Outcomes& outcomes, const Display& display,
                  clsvorel_reslist& results) {
  for (const Outcome& outcome : outcomes) {
    // What is well under a name that no resource has is not about a resource.
    if (outcome.code == 0 && !clsvorel_resname_valid(outcome.name)) continue;
    const std::string text = outcome.text();
    clsvorel_res* record = results.records.find(outcome.name);
    // What succeeds on one node may fail on another.
    const bool is_news = !record || (record->status == 0 && outcome.code != 0);
    if (!record) {
      add(results, make_record(context, outcome.name));
      record = results.records.last();
    }
    if (is_news) {
      set_status(*record, uint32_t(outcome.code), text);
      record->registered = outcome.code == 0;
    }
    display.show(text);
  }
}

void show_failures(const Outcomes& outcomes, const Display& display) {
  for (const Outcome& outcome : outcomes) {
    if (outcome.code != 0) display.show(outcome.text());
  }
}

uint32_t result_of(const clsvorel_reslist& results) {
  for (const clsvorel_res* record = results.records.first(); record; record = record->next) {
    if (record->status == 0 && !(record->children && result_of(*record->children) != CLSVOREL_OK)) continue;
    VOREL_TRACE(results.context, 1, "clsvorelcmdReturnCode stat = %d", int(record->status));
    return CLSVOREL_FAILED;
  }
  return CLSVOREL_OK;
}

}  // namespace qvx::resapi
