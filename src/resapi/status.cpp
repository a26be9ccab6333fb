#include <memory>

#include "qvx/clsvorel_status.h"
#include "resapi/context.h"
#include "resapi/names.h"
#include "resapi/runner.h"
#include "resapi/texts.h"
#include "resapi/trace.h"

using namespace qvx::resapi;

namespace {

constexpr char kUnit[] = "clsvorelstat";

struct Kind {
  const char* tag;
  uint32_t of_records;
};

constexpr Kind kKinds[] = {
    {"ENTITY_RES", CLSVOREL_RESOURCE},           {"ENTITY_RESTYPE", CLSVOREL_TYPE},
    {"ENTITY_SERVERPOOL", CLSVOREL_SERVER_POOL}, {"ENTITY_SERVER", CLSVOREL_RESOURCE},
    {"ENTITY_RESINST", CLSVOREL_RESOURCE},
};

constexpr struct {
  uint32_t bit;
  const char* name;
} kFlags[] = {
    {CLSVOREL_STAT_INSTANCES, "STAT_RESINST"}, {CLSVOREL_STAT_WHOLE_TYPES, "STAT_FULLTYPE"},
    {CLSVOREL_STAT_NO_WAIT, "NO_WAIT"},        {CLSVOREL_STAT_SERVERS, "STAT_RELSERVERS"},
    {CLSVOREL_STAT_UPGRADE, "STAT_UPGRADE"},   {CLSVOREL_STAT_EVALUATE, "EVAL"},
};

struct Query {
  uint32_t kind = CLSVOREL_RESOURCE;
  const clsvorel_splist* names = nullptr;
  const clsvorel_splist* filter = nullptr;
  const char* host = nullptr;
  const clsvorel_splist* attributes = nullptr;
  uint32_t flags = 0;
};

/// The names of a list as one text, which is missing without a list or a usable name.
NameText joined(const clsvorel_ctx* context, const clsvorel_splist* names) {
  return names ? join_names(context, Display(), names_of(*names)) : NameText();
}

uint32_t check(const clsvorel_ctx* context, const Query& query) {
  const char* reason = nullptr;
  const auto lacks_all = [](const NameText& names) { return names.lacks_names && !names.text; };
  uint32_t result = CLSVOREL_BAD_FLAGS;
  if (query.flags & CLSVOREL_STAT_INSTANCES && (query.kind != CLSVOREL_RESOURCE || query.filter)) {
    reason = "invalid flags case 1";
  } else if (query.flags & CLSVOREL_STAT_WHOLE_TYPES && query.kind != CLSVOREL_TYPE) {
    reason = "invalid flags case 2";
  } else if (query.flags & CLSVOREL_STAT_EVALUATE && query.kind != CLSVOREL_INSTANCE) {
    clsvorelDebugMsg(context, "EVAL Flag can be used only with resource instances\n");
    reason = "invalid flags case 3";
  } else if (query.kind < 1 || query.kind > std::size(kKinds)) {
    reason = "invalid args";
    result = CLSVOREL_INVALID;
  } else if (query.host && !is_plain(query.host)) {
    reason = "invalid host";
    result = CLSVOREL_BAD_HOST;
  } else if (joined(context, query.filter).lacks_names) {
    reason = "invalid filter";  // without one of its tokens it would choose others
    result = CLSVOREL_BAD_ENTITY;
  } else if (lacks_all(joined(context, query.names))) {
    reason = "invalid names";  // without any name it would ask for all
    result = CLSVOREL_BAD_ENTITY;
  }
  if (!reason) return CLSVOREL_OK;
  VOREL_TRACE(context, 1, "clsvorel_stat_internal %s", reason);
  return result;
}

Message build(clsvorel_ctx* context, const Query& query) {
  Message request{"UI_STAT", {}};
  if (query.host) request.set_tagged("HOST", query.host);
  if (const auto names = joined(context, query.names).text) request.set("RESOURCE", *names);
  for (const auto& [bit, name] : kFlags) {
    if (query.flags & bit) request.set_tag(name);
  }
  if (find(context)->legacy_caller) request.set("CAA_VOREL_LEGACY", "true");
  if (const auto filter = joined(context, query.filter).text) request.set_tagged("FILTER", *filter);
  request.set_tagged("ENTITY_TAG", kKinds[query.kind - 1].tag);
  request.set_tag("ATTR_LIST");
  if (const auto attributes = joined(context, query.attributes).text) request.set("ATTR_LIST", *attributes);
  return request;
}

/// Checks a query and, when it is sound, has `use` take the request.
template <class Use>
uint32_t with_request(clsvorel_ctx* context, const Query& query, Use use) {
  if (!find(context)) return CLSVOREL_INVALID;
  return with_memory(CLSVOREL_OUT_OF_MEMORY, [&]() -> uint32_t {
    const uint32_t refusal = check(context, query);
    if (refusal != CLSVOREL_OK) return refusal;
    return use(build(context, query));
  });
}

uint32_t ask(const Query& query, clsvorel_reslist* results) {
  clsvorel_ctx* const context = results->context;
  bool is_sound = false;
  const uint32_t result = with_request(context, query, [&](Message request) {
    is_sound = true;
    return clsvorelcmd_doAPI2(context, std::move(request), Display(), ReplyKind::entities, {}, results,
                              kKinds[query.kind - 1].of_records);
  });
  if (!is_sound) VOREL_TRACE(context, 1, "clsvorel_stat2 stat failed");
  return result;
}

}  // namespace

uint32_t clsvorel_stat2(const clsvorel_splist* names, uint32_t kind, const clsvorel_splist* filter,
                        const char* host, const clsvorel_splist* attributes, uint32_t flags,
                        clsvorel_reslist* results) {
  if (!results) {
    VOREL_TRACE(nullptr, 1, "clsvorel_stat2 invalid param");
    return CLSVOREL_INVALID;
  }
  VOREL_TRACE_CALL(results->context);
  if (!results->is_fresh()) return CLSVOREL_LIST_IN_USE;
  return ask({kind, names, filter, host, attributes, flags}, results);
}

uint32_t clsvorel_stat(const clsvorel_splist* names, const char* host, uint32_t flags,
                       const clsvorel_splist* attributes, clsvorel_reslist* results) {
  if (!results) {
    VOREL_TRACE(nullptr, 1, "clsvorel_stat invalid out_reslist param");
    return CLSVOREL_INVALID;
  }
  VOREL_TRACE_CALL(results->context);
  if (Context* const inside = find(results->context)) inside->legacy_caller = true;
  if (!results->is_fresh()) return CLSVOREL_LIST_IN_USE;
  return ask({CLSVOREL_RESOURCE, names, nullptr, host, attributes, flags}, results);
}

uint32_t clsvorel_stat_internal(clsvorel_ctx* context, clsvorelmsg** request, uint32_t kind,
                                const clsvorel_splist* names, const clsvorel_splist* filter, const char* host,
                                const clsvorel_splist* attributes, uint32_t flags) {
  VOREL_TRACE_CALL(context);
  if (!request) return CLSVOREL_INVALID;
  return with_request(context, {kind, names, filter, host, attributes, flags}, [&](Message built) {
    *request = new clsvorelmsg(std::move(built));
    return CLSVOREL_OK;
  });
}

uint32_t clsvorelmsgFreeMessage(clsvorelmsg* message) {
  delete message;
  return CLSVOREL_OK;
}
