#include "resapi/status_query.h"

#include <algorithm>
#include <cstring>
#include <new>
#include <span>
#include <vector>

using namespace qvx;

namespace {

constexpr uint32_t kNotFound = 210;

constexpr const char* kShortList[] = {"TARGET", "STATE"};
constexpr const char* kVerboseList[] = {"RESTART_ATTEMPTS", "CURRENT_RCOUNT", "FAILURE_THRESHOLD", "TARGET",
                                        "STATE"};
constexpr const char* kProfileList[] = {"RESTART_ATTEMPTS",  "HOSTING_MEMBERS", "OPTIONAL_RESOURCES",
                                        "FAILURE_THRESHOLD", "USR_QVX_SRV",     "USR_QVX_PRECONNECT"};

std::string_view without_comma(std::string_view text) {
  if (text.ends_with(',')) text.remove_suffix(1);
  return text;
}

/// "TARGET" is ':' and a word. "STATE" is the same, or begins with the member that the resource is on.
std::string shown_value(std::string_view attribute, std::string_view value) {
  const size_t colon = value.find(':');
  if (colon == std::string_view::npos) return std::string(value);
  const std::string_view rest = value.substr(colon + 1);
  if (attribute == "TARGET" && colon == 0) {
    const size_t word = std::min(rest.find_first_not_of(" \t\n"), rest.size());
    return std::string(without_comma(rest.substr(word, rest.find_first_of(" \t\n", word) - word)));
  }
  if (attribute == "STATE") {
    if (colon == 0) return std::string(without_comma(rest.substr(0, rest.find(':'))));
    return std::string(rest.substr(0, rest.find(','))) + " on " + std::string(value.substr(0, colon));
  }
  return std::string(value);
}

void print_line(vorel_qstatctx* query, const char* attribute, const std::string& value) {
  const char* const shown = std::strcmp(attribute, "CURRENT_RCOUNT") == 0 ? "RESTART_COUNT" : attribute;
  vorel_qstat_printf(query, "%s=%s\n", shown, value.c_str());
}

/// Prints one resource. Returns the result of reading its last attribute.
uint32_t print_resource(vorel_qstatctx* query, const std::string& name,
                        std::span<const char* const> attributes) {
  print_line(query, "NAME", printed_name(name));
  print_line(query, "TYPE", "application");
  uint32_t status = 0;
  for (const char* const attribute : attributes) {
    const KeyReading reading = read_attribute(query, name, attribute);
    status = reading.opened ? reading.status : 1;
    if (reading.status == 0) {
      print_line(query, attribute, shown_value(attribute, reading.value));
    } else if (!reading.opened) {
      vorel_qstat_printf(query, "vorel_qstat_getattri: prpegra_open_key failure [%d]", int(reading.status));
    }
  }
  vorel_qstat_printf(query, "\n");
  return status;
}

enum class Placement { on_member, elsewhere, unknown };

/// Where a resource is, seen from the member of -c.
Placement placement(vorel_qstatctx* query, const std::string& name) {
  const auto state = vorel_qstat_checkrunning(query, name);
  if (!state) return Placement::unknown;
  // "node2:ONLINE," names a member, ":OFFLINE," and an empty text none.
  const std::string_view member = std::string_view(*state).substr(0, state->find(':'));
  return !member.empty() && member == query->cluster_member ? Placement::on_member : Placement::elsewhere;
}

std::vector<std::string> names_of(const vorel_qstatctx* query) {
  std::vector<std::string> names;
  for (uint32_t i = 1; i <= query->resnum_vorel_qstatctx; ++i) names.emplace_back(query->names[i].text);
  return names;
}

uint32_t list_resources(vorel_qstatctx* query, std::span<const char* const> attributes) {
  uint32_t status = 0;
  bool all_found = true;
  const bool one_member = (query->flags & VOREL_QSTAT_VERBOSE) && (query->flags & VOREL_QSTAT_ON_MEMBER);
  for (const std::string& name : names_of(query)) {
    if (!vorel_qstat_checkfilter(query, name) || !is_registered(query, name)) {
      vorel_qstat_printf(query, "VOREL-0210: Could not find resource %s.\n\n", printed_name(name).c_str());
      all_found = false;
    } else if (!one_member || placement(query, name) == Placement::on_member) {
      status = print_resource(query, name, attributes);
    }
  }
  if (!all_found) return kNotFound;
  return attributes.data() == kProfileList ? status : 0;
}

/// The resources on one member. The status is that of the last name.
uint32_t list_member(vorel_qstatctx* query) {
  uint32_t status = 0;
  for (const std::string& name : names_of(query)) {
    const Placement where = placement(query, name);
    status = where == Placement::unknown;
    if (where == Placement::on_member) print_resource(query, name, kShortList);
  }
  return status;
}

uint32_t answer(vorel_qstatctx* query) {
  const std::string first = query->names[1].text;
  if (query->flags & VOREL_QSTAT_REGISTERED) {
    return vorel_qstat_checkfilter(query, first) && is_registered(query, first) ? 0 : 1;
  }
  if (query->flags & VOREL_QSTAT_RUNNING) {
    return vorel_qstat_checkrunning(query, first).value_or("").find(":ONLINE") != std::string::npos ? 0 : 1;
  }
  if (query->flags & VOREL_QSTAT_VERBOSE) return list_resources(query, kVerboseList);
  if (query->flags & VOREL_QSTAT_ON_MEMBER) return list_member(query);
  if (query->flags & VOREL_QSTAT_PROFILE) return list_resources(query, kProfileList);
  return list_resources(query, kShortList);
}

uint32_t run(vorel_qstatctx* query, uint32_t count, const char* const* arguments) {
  if (vorel_qstat_get_options(query, count, arguments) != 0) {
    vorel_qstat_printf(query, "vorel_qstat_pegra: failed in vorel_qstat_get_options");
    return 1;
  }
  if (query->resnum_vorel_qstatctx == 0) {
    if (const uint32_t result = vorel_qstat_getres(query); result != 0) {
      vorel_qstat_printf(query, "vorel_qstat_pegra: failed in vorel_qstat_getres");
      return result;
    }
    if (query->resnum_vorel_qstatctx == 0) {
      vorel_qstat_printf(query, "VOREL-0202: No resources are registered.\n\n");
      return 0;
    }
  }
  std::sort(query->names + 1, query->names + 1 + query->resnum_vorel_qstatctx,
            [](const auto& a, const auto& b) { return std::strcmp(a.text, b.text) < 0; });
  return answer(query);
}

}  // namespace

uint32_t vorel_qstat_pegra(vorel_qstatctx* query, uint32_t count, const char* const* arguments,
                           vorel_qstat_output output, void* argument) {
  query->output = output;
  query->output_argument = argument;
  query->output_stopped = 0;
  try {
    return run(query, count, arguments);
  } catch (const std::bad_alloc&) {
    constexpr std::string_view kText = "Failed allocate memory\n";
    if (!query->output_stopped) output(argument, 0, kText.data(), uint32_t(kText.size()));
    return 1;
  }
}
