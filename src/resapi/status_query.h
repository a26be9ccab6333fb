#pragma once

#include <optional>
#include <string>

#include "qvx/vorel_qstat.h"

namespace qvx {

/// The cluster's registry keeps the state of the resources below this key.
inline constexpr char kStateKey[] = "VOREL.CUR";

// Dots separate the levels of the registry's keys, so resource names are stored with '!' in their place.
std::string stored_name(std::string_view name);
std::string printed_name(std::string_view stored);

/// Writes normal text, of 1023 characters at most, unless the output was stopped.
void vorel_qstat_printf(vorel_qstatctx* query, const char* format, ...) QVX_PRINTF(2, 3);

/// Makes room for `count` names, keeping those that are there. Says no when there is no memory.
bool reserve_names(vorel_qstatctx* query, size_t count);

/// Adds a name to the table, which has room for it. Says no when the name is too long.
bool add_name(vorel_qstatctx* query, std::string_view stored);

/// What came of reading a key.
struct KeyReading {
  uint32_t status;  // the registry's result
  bool opened;      // whether there is such a key, for this caller
  std::string value;
};
KeyReading read_key(const vorel_qstatctx* query, const std::string& key);
KeyReading read_attribute(const vorel_qstatctx* query, const std::string& name, const char* attribute);

bool is_registered(const vorel_qstatctx* query, const std::string& name);

/// Whether a name ends with the tail of -i; always without that option.
bool vorel_qstat_checkfilter(vorel_qstatctx* query, const std::string& name);

/// The state of a resource; nothing after it said why it can't be read.
std::optional<std::string> vorel_qstat_checkrunning(vorel_qstatctx* query, const std::string& name);

/// Fills the table with the names of all registered resources. Returns 0, or 1 after it said what failed.
uint32_t vorel_qstat_getres(vorel_qstatctx* query);

}  // namespace qvx
