#include "platform/registry/registry.h"
#include "resapi/status_query.h"

namespace qvx {

KeyReading read_key(const vorel_qstatctx* query, const std::string& key) {
  const auto store = open_registry(query->registry);
  if (!store) return {uint32_t(KeyTrouble::bad_argument), false, {}};
  try {
    auto value = store->read(key);
    if (!value) return {uint32_t(KeyTrouble::no_such_key), false, {}};
    return {0, true, std::move(value->data)};
  } catch (const KeyStoreError& error) {
    return {error.code(), error.trouble() == KeyTrouble::io, {}};
  }
}

KeyReading read_attribute(const vorel_qstatctx* query, const std::string& name, const char* attribute) {
  return read_key(query, std::string(kStateKey) + "." + name + "." + attribute);
}

bool is_registered(const vorel_qstatctx* query, const std::string& name) {
  return read_attribute(query, name, "IS_UNREGISTERING").opened;
}

bool vorel_qstat_checkfilter(vorel_qstatctx* query, const std::string& name) {
  if (!(query->flags & VOREL_QSTAT_TAIL)) return true;
  const std::string_view tail = query->indicated_tail;
  if (name.size() < tail.size()) {
    vorel_qstat_printf(query, "vorel_qstat_checkfilter: [%d] [%d]\n", int(tail.size()), int(name.size()));
  }
  return name.ends_with(tail);
}

std::optional<std::string> vorel_qstat_checkrunning(vorel_qstatctx* query, const std::string& name) {
  KeyReading state = read_attribute(query, name, "STATE");
  if (state.status == 0) return std::move(state.value);
  vorel_qstat_printf(query,
                     state.opened ? "vorel_qstat_checkrunning: prpegra_get_value failed [%d]"
                                  : "vorel_qstat_checkrunning: key open failure [%d]",
                     int(state.status));
  return std::nullopt;
}

uint32_t vorel_qstat_getres(vorel_qstatctx* query) {
  const auto store = query->main_key ? open_registry(query->registry) : nullptr;
  if (!store) return 1;
  std::vector<std::string> keys;
  try {
    keys = store->subkeys(kStateKey).value_or(std::vector<std::string>());
  } catch (const KeyStoreError& error) {
    vorel_qstat_printf(query, "Failed to enum PEGRA key rc = %d\n", int(error.code()));
    return 1;
  }
  if (!reserve_names(query, keys.size() + 1)) {
    vorel_qstat_printf(query, "Failed allocate memory\n");
    vorel_qstat_printf(query, "vorel_qstat_getres: resource count exceeds the limit");
    return 1;
  }
  for (const std::string& key : keys) {
    // A name that is too long for the table must not hide the others.
    if (vorel_qstat_checkfilter(query, key) && is_registered(query, key)) add_name(query, key);
  }
  return 0;
}

}  // namespace qvx
