#include "resapi/reply.h"
#include "resapi/reply_keys.h"
#include "resapi/texts.h"

namespace qvx::resapi {
namespace {

constexpr char kSuccess[] = "Success";

void add_errors(const Message& errors, clsvorel_reslist& records) {
  for (const Attribute& error : errors.attributes) {
    if (!error.text()) continue;
    const Outcome outcome = read_outcome(error);
    auto record = make_record(records.context, outcome.name);
    set_status(*record, uint32_t(outcome.code), outcome.text());
    if (clsvorel_res* const older = records.records.find(outcome.name)) records.records.remove(older);
    add(records, std::move(record));
  }
}

void add_existing(const Message& entities, clsvorel_reslist& records) {
  for (const Attribute& entity : entities.attributes) {
    if (!entity.text()) continue;
    auto record = make_record(records.context, entity.key);
    record->registered = clsvorelStrToInt(*entity.text()) != 0;
    set_status(*record, 0, kSuccess);
    add(records, std::move(record));
  }
}

/// Whether the container lists entities by name, whose records were then added.
bool add_listed(const Attribute& container, clsvorel_reslist& records) {
  if (container.key == kErrors) add_errors(*container.container(), records);
  if (container.key == kExists) add_existing(*container.container(), records);
  return container.key == kErrors || container.key == kExists;
}

/// Gathers the attributes of an entity, those of nested containers first. A name comes once, but for the
/// values of a state.
void gather_attributes(const Attribute& entity, clsvorel_splist& attributes, clsvorel_reslist& records) {
  const Message& container = *entity.container();
  for (const Attribute& nested : container.attributes) {
    if (nested.container() && !add_listed(nested, records)) gather_attributes(nested, attributes, records);
  }
  for (const Attribute& attribute : container.attributes) {
    if (!attribute.text()) continue;
    if (entity.key == kState) {
      add_pair(attributes, entity.key, *attribute.text());
    } else {
      set_pair(attributes, attribute.key.empty() ? entity.key : attribute.key, *attribute.text());
    }
  }
}

/// Gives the records what the reply holds about them.
void fill_records(const Message& reply, clsvorel_reslist& records) {
  for (const Attribute& entity : reply.attributes) {
    if (!entity.container() || add_listed(entity, records)) continue;
    std::unique_ptr<clsvorel_splist> attributes(new clsvorel_splist{records.context});
    gather_attributes(entity, *attributes, records);
    clsvorel_res* const record = records.records.find(entity.key);
    if (!record) continue;
    record->attributes.exchange(std::move(attributes));
    if (!record->status_text) set_status(*record, 0, kSuccess);
    record->registered = 1;
  }
}

/// Whether the attribute is named after an entity that it tells of.
bool names_entity(const Attribute& attribute) {
  if (!attribute.container()) return attribute.key != kSequenceNumber;
  return attribute.key != kErrors && attribute.key != kResult && attribute.key != kExists;
}

void take_sequence_number(const Message& reply, clsvorel_reslist& records) {
  const std::string* const number = reply.text(kSequenceNumber);
  if (number) records.sequence_number = uint32_t(clsvorelStrToInt(*number));
}

/// The records that a node answered with.
std::unique_ptr<clsvorel_reslist> records_of(clsvorel_ctx* context, const Message& answer) {
  std::unique_ptr<clsvorel_reslist> records(new clsvorel_reslist{context});
  take_sequence_number(answer, *records);
  for (const Attribute& attribute : answer.attributes) {
    if (!names_entity(attribute)) continue;
    auto record = make_record(context, attribute.key);
    if (attribute.text()) set_status(*record, 0, *attribute.text());
    add(*records, std::move(record));
  }
  fill_records(answer, *records);
  return records;
}

}  // namespace

void add_entities(const Message& reply, uint32_t kind, clsvorel_reslist& results) {
  take_sequence_number(reply, results);
  for (const Attribute& attribute : reply.attributes) {
    if (attribute.container() && names_entity(attribute)) {
      add(results, make_record(results.context, attribute.key, kind));
    }
  }
  fill_records(reply, results);
}

void add_nodes(const Message& reply, clsvorel_reslist& results) {
  take_sequence_number(reply, results);
  for (const Attribute& node : reply.attributes) {
    if (node.container() ? add_listed(node, results) : node.key == kSequenceNumber) continue;
    auto record = make_record(results.context, node.key);
    if (node.container()) record->children.exchange(records_of(results.context, *node.container()));
    set_status(*record, 0, node.text() ? *node.text() : kSuccess);
    add(results, std::move(record));
  }
}

}  // namespace qvx::resapi
