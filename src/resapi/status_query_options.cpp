#include <algorithm>
#include <cstdlib>

#include "platform/text.h"
#include "resapi/status_query.h"

using namespace qvx;

namespace {

constexpr char kUsage[] =
    "USAGE:\n"
    "vorel_stat -u [-v] [resource_name [...]]\n"
    "vorel_stat -u -c cluster_member\n"
    "vorel_stat -u -c cluster_member -v [resource_name [...]]\n"
    "vorel_stat -u -p [resource_name [...]]\n"
    "vorel_stat -u [-a] resource_name -g\n"
    "vorel_stat -u [-a] resource_name -r\n"
    "vorel_stat -u [-v] -c cluster_member -i indicated_resource_tail\n"
    "vorel_stat -u [-p|-v] -i indicated_resource_tail \n";

struct Option {
  std::string_view text;
  uint32_t flags;
};
constexpr Option kOptions[] = {
    {"-a", VOREL_QSTAT_CHECK},
    {"-u", 0},  // every usage line has it
    {"-r", VOREL_QSTAT_CHECK | VOREL_QSTAT_RUNNING},
    {"-g", VOREL_QSTAT_CHECK | VOREL_QSTAT_REGISTERED},
    {"-v", VOREL_QSTAT_VERBOSE},
    {"-p", VOREL_QSTAT_PROFILE},
    {"-c", VOREL_QSTAT_ON_MEMBER},
    {"-i", VOREL_QSTAT_TAIL},
};

uint32_t refuse(vorel_qstatctx* query) {
  vorel_qstat_printf(query, "%s", kUsage);
  return 1;
}

}  // namespace

namespace qvx {

bool reserve_names(vorel_qstatctx* query, size_t count) {
  if (count <= query->capacity) return true;
  auto* const names = static_cast<vorel_qstatname*>(std::calloc(count, sizeof(vorel_qstatname)));
  if (!names) return false;
  if (query->names) std::copy_n(query->names, query->capacity, names);
  std::free(query->names);
  query->names = names;
  query->capacity = uint32_t(count);
  return true;
}

bool add_name(vorel_qstatctx* query, std::string_view stored) {
  vorel_qstatname& entry = query->names[query->resnum_vorel_qstatctx + 1];
  if (!put(entry.text, sizeof entry.text, stored)) return false;
  ++query->resnum_vorel_qstatctx;
  return true;
}

}  // namespace qvx

uint32_t vorel_qstat_get_options(vorel_qstatctx* query, uint32_t count, const char* const* arguments) try {
  if (!reserve_names(query, std::max<size_t>(count, 500))) {
    vorel_qstat_printf(query, "Failed allocate memory\n");
    return 1;
  }
  query->flags = VOREL_QSTAT_ALL;
  query->resnum_vorel_qstatctx = 0;
  for (uint32_t i = 1; i < count; ++i) {
    const char* const argument = arguments[i];
    if (argument[0] != '-') {
      query->flags &= ~uint32_t(VOREL_QSTAT_ALL);
      if (add_name(query, stored_name(argument))) continue;
      vorel_qstat_printf(query, "Resource name too long: %s\n", argument);
      return 1;
    }
    const auto option = std::find_if(std::begin(kOptions), std::end(kOptions),
                                     [&](const Option& one) { return one.text == argument; });
    if (option == std::end(kOptions)) {
      vorel_qstat_printf(query, "qstat: Unknown param [%s] at pos %d", argument, int(i));
      return refuse(query);
    }
    query->flags |= option->flags;
    if (option->flags != VOREL_QSTAT_ON_MEMBER && option->flags != VOREL_QSTAT_TAIL) continue;
    if (++i == count || arguments[i][0] == '-') return refuse(query);
    if (option->flags == VOREL_QSTAT_ON_MEMBER) {
      put(query->cluster_member, sizeof query->cluster_member, arguments[i]);
    } else {
      put(query->indicated_tail, sizeof query->indicated_tail, stored_name(arguments[i]));
    }
  }

  if (!(query->flags & VOREL_QSTAT_CHECK)) return 0;
  if (!(query->flags & (VOREL_QSTAT_RUNNING | VOREL_QSTAT_REGISTERED))) {
    vorel_qstat_printf(query, "qstat: -r -q issues");
    return refuse(query);
  }
  if (query->resnum_vorel_qstatctx != 1) {
    vorel_qstat_printf(query, "qstat: ctx->resnum_vorel_qstatctx != 1");
    return refuse(query);
  }
  return 0;
} catch (const std::bad_alloc&) {
  return 1;
}
