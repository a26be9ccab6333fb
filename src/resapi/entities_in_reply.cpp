#include "resapi/reply.h"
#include "resapi/reply_keys.h"
#include "resapi/texts.h"

// Failures of single records or attributes don't fail a reply: what cannot be taken over is left out.

namespace qvx::resapi {
namespace {

using Record = std::unique_ptr<clsvorel_res>;

Record make_record(clsvorel_ctx* context, const std::string& name,
                   EntityMaker make = clsvorel_res_internal_create) {
  clsvorel_res* record = nullptr;
  make(context, name.c_str(), &record);
  return Record(record);
}

/// Frees the record when the list has one of its name.
void add(clsvorel_reslist* list, Record record) {
  if (record && clsvorel_reslist_append(list, record.get()) == CLSVOREL_OK) record.release();
}

void add_errors(const Message& errors, clsvorel_reslist* records) {
  for (const Attribute& error : errors.attributes) {
    if (!error.text()) continue;
    Record record = make_record(records->context, error.key);  // whatever the name: a failure must be told
    if (!record) continue;
    const int32_t code = clsvorelStrToInt(*error.text());
    clsvorel_res_set_op_status(record.get(), uint32_t(code), message_text(code, error.key).c_str());
    clsvorel_reslist_delete_res(records, error.key.c_str());
    add(records, std::move(record));
  }
}

void add_existing(const Message& entities, clsvorel_reslist* records) {
  for (const Attribute& entity : entities.attributes) {
    if (!entity.text()) continue;
    Record record = make_record(records->context, entity.key, clsvorel_res_create);
    if (!record) continue;
    record->registered = clsvorelStrToInt(*entity.text()) != 0;
    clsvorel_res_set_op_status(record.get(), 0, nullptr);
    add(records, std::move(record));
  }
}

/// Whether the container lists entities by name, whose records were then added.
bool add_listed(const Attribute& container, clsvorel_reslist* records) {
  if (container.key == kErrors) add_errors(*container.container(), records);
  if (container.key == kExists) add_existing(*container.container(), records);
  return container.key == kErrors || container.key == kExists;
}

/// Gathers the attributes of an entity, those of nested containers first. A name comes once, but for the
/// values of a state.
void gather_attributes(const Attribute& entity, clsvorel_splist* attributes, clsvorel_reslist* records) {
  const Message& container = *entity.container();
  for (const Attribute& nested : container.attributes) {
    if (nested.container() && !add_listed(nested, records)) gather_attributes(nested, attributes, records);
  }
  for (const Attribute& attribute : container.attributes) {
    if (!attribute.text()) continue;
    const char* const value = attribute.text()->c_str();
    if (entity.key == kState) {
      clsvorel_splist_append_dup(attributes, entity.key.c_str(), value);
    } else {
      const std::string& name = attribute.key.empty() ? entity.key : attribute.key;
      clsvorel_splist_append(attributes, name.c_str(), value);
    }
  }
}

/// Gives the records what the reply holds about them.
void fill_records(const Message& reply, clsvorel_reslist* records) {
  for (const Attribute& entity : reply.attributes) {
    if (!entity.container() || add_listed(entity, records)) continue;
    std::unique_ptr<clsvorel_splist> attributes(new clsvorel_splist{records->context});
    gather_attributes(entity, attributes.get(), records);
    clsvorel_res* const record = records->records.find(entity.key);
    if (!record) continue;
    record->attributes = std::move(attributes);
    if (!record->status_text) clsvorel_res_set_op_status(record, 0, nullptr);
    record->registered = 1;
  }
}

/// The records that a node answered with. A sequence number may come before them.
clsvorel_reslist* records_of(clsvorel_ctx* context, const Message& answer) {
  std::unique_ptr<clsvorel_reslist> records(new clsvorel_reslist{context});
  auto next = answer.attributes.begin();
  const auto end = answer.attributes.end();
  if (next != end && next->key == kSequenceNumber) {
    if (next->text()) records->sequence_number = uint32_t(clsvorelStrToInt(*next->text()));
    ++next;
  }
  if (next != end && next->key != kErrors && next->key != kResult) {
    for (; next != end; ++next) add(records.get(), make_record(context, next->key));
  }
  fill_records(answer, records.get());
  return records.release();
}

}  // namespace

void clsvorelmsgProcEngineData(clsvorel_ctx* context, const Message& reply, EntityMaker make,
                               clsvorel_reslist* results) {
  for (const Attribute& attribute : reply.attributes) {
    if (attribute.text() && attribute.key == kSequenceNumber) {
      results->sequence_number = uint32_t(clsvorelStrToInt(*attribute.text()));
    }
    const bool names_entity = attribute.container() && attribute.key != kErrors && attribute.key != kResult &&
                              attribute.key != kExists;
    if (names_entity) add(results, make_record(context, attribute.key, make));
  }
  fill_records(reply, results);
}

void clsvorelmsgProcRuvoEngineData(clsvorel_ctx* context, const Message& reply, clsvorel_reslist* results) {
  for (const Attribute& node : reply.attributes) {
    Record record = make_record(context, node.key);
    if (!record) continue;
    if (node.container()) record->children.reset(records_of(context, *node.container()));
    clsvorel_res_set_op_status(record.get(), 0, node.text() ? node.text()->c_str() : nullptr);
    add(results, std::move(record));
  }
}

}  // namespace qvx::resapi
