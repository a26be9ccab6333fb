/*
 * Fetches the list of voting files from the daemon once and lets callers step through the stored
 * reply by a handle. A query starts at the first file; the getters read the current entry, and
 * Next moves on until CLSSRET_NOMSG tells that the list has ended. Calls on an existing query go
 * through on_query, which holds its mutex: the place can't move during a call, but it can between
 * two calls when threads share a handle.
 */
#include <mutex>

#include "css/core/context.h"
#include "css/daemon/ask.h"
#include "css/daemon/calls.h"
#include "qvx/clsss_votedisk.h"

// The list of the daemon's voting files, and how callers walk through it.

namespace qvx::css {
namespace {

struct Query {
  using Handle = clsssvdquery;

  Query(const clsssctx* owner, Reply reply) : owner(owner), reply(std::move(reply)) {}

  // Kept for looking the context up again and not followed here, since the context may end before
  // the query does.
  const clsssctx* const owner;
  const Reply reply;
  std::mutex mutex;  ///< of the place in the list
  uint32_t index = 0;

  bool at_end() const { return index >= reply.u32(60); }
  // The reply itself states where the entries begin, and each takes 24 bytes: with 68 there, index
  // 2 lies at 68 + 2 * 24 = 116. The sum is 64 bits wide, so it can't wrap.
  uint64_t entry() const { return reply.u32(64) + uint64_t(index) * 24; }
};

using Queries = HandleTable<clsssvdquery, Query>;

/// Does something with a list whose context still exists.
template <class Work>
uint32_t on_query(const clsssvdquery* handle, const Work& work) {
  return on<Query>(handle, [&](Query& query) -> uint32_t {
    look_up<Context>(query.owner);
    const std::lock_guard lock(query.mutex);
    return work(query);
  });
}

/// Hands out something of the current voting file, or `none`.
template <class Value, class Read>
uint32_t get(const clsssvdquery* handle, const char* function, const char* name, Value* out, Value none,
             const Read& read) {
  return on_query(handle, [&](const Query& query) -> uint32_t {
    if (!out)
      CSS_FAIL(CLSSRET_BADARG, "%s: return argument has null pointer, %s(%p)", function, name, nullptr);
    *out = none;
    // `*out` has been set by now, so at the end of the list the caller finds `none` there and not
    // an old value.
    if (query.at_end()) return CLSSRET_NOMSG;
    *out = read(query.reply, query.entry());
    return CLSSRET_SUCCESS;
  });
}

/// The text at the offset that stands at `field` of an entry.
auto text_at(uint64_t field) {
  return [field](const Reply& reply, uint64_t entry) {
    // The 16-bit offset counts from the start of the entry, not of the reply: 40 in an entry at
    // 116 leads to 156.
    return reply.text(entry + reply.u16(entry + field)).data();
  };
}

}  // namespace
}  // namespace qvx::css

using namespace qvx::css;

uint32_t clsssVoteDiskQuery(clsssctx* context, clsssvdquery** query, uint32_t flags) {
  static constexpr Outcome kOutcomes[] = {
      {kDone, CLSSRET_SUCCESS},
      {kRejected, CLSSRET_NOTSUPPORTED},
      {kOtherStatus, CLSSRET_FAILURE, 0, "clsssVoteDiskQuery: Server returned with (%d)",
       Tell::status_first}};
  static constexpr Question kList{kListVotingFiles, "clsssVoteDiskQuery: RPC failure, rc %d\n", kOutcomes};

  // Comes before the context is looked up, so that a caller with a bad context gets a null query
  // too.
  if (query) *query = nullptr;
  return on<Context>(context, [&](Context& found) {
    if (flags != 0 || !query) {
      CSS_FAIL(CLSSRET_BADARG, "clsssVoteDiskQuery: Invalid arguments given, query context(%p), flags(0x%x)",
               static_cast<void*>(query), flags);
    }
    Request request(kList.type);
    request.u32(68).u32(0).u32(68);
    Reply reply = ask(found.global->daemon(), kList, std::move(request));
    *query = Queries::only().add(std::make_shared<Query>(context, std::move(reply)));
  });
}

uint32_t clsssVoteDiskQueryDone(clsssvdquery* query) {
  const uint32_t code = on_query(query, [](const Query&) { return CLSSRET_SUCCESS; });
  // Happens whatever the code is; otherwise a query that outlived its context could not be given
  // back.
  Queries::only().remove(query);
  return code;
}

uint32_t clsssVoteDiskQueryNotEmpty(clsssvdquery* query) {
  return on_query(query, [](const Query& found) { return found.at_end() ? CLSSRET_NOMSG : CLSSRET_SUCCESS; });
}

uint32_t clsssVoteDiskQueryNext(clsssvdquery* query) {
  return on_query(query, [](Query& found) {
    // The index stops at the count: with two files it goes 0, 1, 2, and further calls leave it at
    // 2 and answer CLSSRET_NOMSG.
    if (!found.at_end()) ++found.index;
    return found.at_end() ? CLSSRET_NOMSG : CLSSRET_SUCCESS;
  });
}

uint32_t clsssVoteDiskQueryStatus(clsssvdquery* query, uint32_t* status) {
  return get(query, __func__, "status", status, 0u,
             [](const Reply& reply, uint64_t entry) { return reply.u32(entry + 20); });
}
uint32_t clsssVoteDiskQueryName(clsssvdquery* query, const char** name) {
  // The type is spelled out because nullptr would make the template deduce a second, different
  // one.
  return get<const char*>(query, __func__, "name", name, nullptr, text_at(4));
}
uint32_t clsssVoteDiskQueryGroupID(clsssvdquery* query, const char** group) {
  return get<const char*>(query, __func__, "diskgroupID", group, nullptr, text_at(8));
}
uint32_t clsssVoteDiskQueryVDIN(clsssvdquery* query, const char** id) {
  return get<const char*>(query, __func__, "vdin", id, nullptr, text_at(12));
}
