#include "resapi/runner.h"

#include <cerrno>

#include "platform/text.h"
#include "qvx/scls_pid.h"
#include "resapi/capture.h"
#include "resapi/context.h"
#include "resapi/exchange.h"
#include "resapi/trace.h"

namespace qvx::resapi {
namespace {

constexpr char kUnit[] = "clsvorelcmd";

std::string process_id(Context& inside) {
  slosError error = {};
  scls_pid pid = {};
  char text[65] = "";
  uint32_t length = sizeof text;
  const bool known = scls_pid_get_self(&inside.system, &error, 0, &pid) == SCLS_SUCCESS &&
                     scls_pid_to_string(&inside.system, &error, 0, &pid, text, &length) == SCLS_SUCCESS;
  return known ? text : "Unknown PID";
}

void add_identity(clsvorel_ctx* context, Message& request) {
  constexpr size_t kLongestName = 260;
  const std::string_view name = program_invocation_short_name;
  const bool is_usable = name.size() <= kLongestName;
  if (!is_usable) {
    VOREL_TRACE(context, 1, "Buffer passed in is smaller than required size: %d", int(kLongestName));
    VOREL_TRACE(context, 1, "clsvorelcmd_doAPI2 unable to get client process info");
  }
  request.set("CLIENT_NAME", is_usable ? name : "UNKNOWN");
  request.set("CLIENT_PID", is_usable ? process_id(*find(context)) : "UNKNOWN");
  VOREL_TRACE(context, 2, "Process name: %s", request.text("CLIENT_NAME")->c_str());
  VOREL_TRACE(context, 2, "Process id: %s", request.text("CLIENT_PID")->c_str());
}

void trace_outcomes(const clsvorel_ctx* context, const Outcomes& outcomes) {
  trace(context, outcomes);
  clsvorelDebugMsg(context, "clsvorellogEngineData:\n");
}

uint32_t take_reply(clsvorel_ctx* context, const Message& reply, const Display& display, ReplyKind kind,
                    const Names& names, clsvorel_reslist& results, uint32_t entity_kind) {
  if (kind == ReplyKind::entities || kind == ReplyKind::permissions) {
    add_entities(reply, entity_kind, results);
  }
  if (kind == ReplyKind::nodes) add_nodes(reply, results);
  if (kind == ReplyKind::entities || kind == ReplyKind::nodes) return result_of(results);

  const Outcomes outcomes = outcomes_in(reply, kind == ReplyKind::permissions ? Names() : names);
  trace_outcomes(context, outcomes);
  add_outcomes(context, outcomes, display, results);
  return result_of(outcomes);
}

/// Runs the exchange and hands over the reply, unless the request wants none. Answers the result.
template <class Take>
uint32_t run(clsvorel_ctx* context, const Message& request, const Display& display, Take take) {
  Message reply;
  const ExchangeStatus status = clsvorelconInvokeCmd(context, request, display, reply);
  if (status != ExchangeStatus::done) {
    clsvorelDebugMsg(context, "Failed to invoke stat err %d\n", int(status));
    VOREL_TRACE(context, 1, "clsvorelcmd_doAPI2 conresult = %d", int(status));
    return status == ExchangeStatus::timed_out ? CLSVOREL_FAILED : CLSVOREL_UNREACHABLE;
  }
  if (request.has_tag("ASYNC")) return CLSVOREL_OK;
  if (find(context)->debug_level != 0) clsvorelmsgPrint(context, reply);
  return take(reply);
}

/// Tells the daemon where scripts may print. A request whose channel cannot be opened runs without it.
void open_channel(clsvorel_ctx* context, Message& request, const Display& display, clsvorel_channel& channel,
                  const char* key, const char* suffix, const char* label) {
  constexpr int32_t kCannotCapture = 224;
  const uint32_t code = channel.clsvorelcapStart(request.name, suffix);
  request.set(key, code == CLSVOREL_OK ? channel.file_name() : "");
  clsvorelDebugMsg(context, "%s->filename: %s\n", label, channel.file_name().c_str());
  if (code == CLSVOREL_OK) return;
  VOREL_TRACE(context, 1, "clsvorelcmd_doAPI openchannel failed");
  clsvorelDebugMsg(context, "Failed to redirect script output\n");
  clsvorellogMessage(context, display, kCannotCapture,
                     format("%s: %d\n", channel.file_name().c_str(), int(code)));
}

}  // namespace

uint32_t clsvorelcmd_doAPI2(clsvorel_ctx* context, Message request, const Display& display, ReplyKind kind,
                            const Names& names, clsvorel_reslist* results, uint32_t entity_kind) {
  request.set("LOCALE", locale_name());
  request.set("CLIENT", "");
  add_identity(context, request);
  request.set("API_HDR_VER", "2");
  const uint32_t result = run(context, request, display, [&](const Message& reply) {
    VOREL_TRACE(context, 3, "clsvorelcmd_doAPI2 not in async mode");
    clsvorel_reslist unwanted{context};
    return take_reply(context, reply, display, kind, names, results ? *results : unwanted, entity_kind);
  });
  VOREL_TRACE(context, 3, "Exiting clsvorelcmd_doAPI2 result=%d", int(result));
  return result;
}

uint32_t clsvorelcmd_doAPI(clsvorel_ctx* context, Message request, const Display& display,
                           const Names& names) {
  request.set("LOCALE", locale_name());
  clsvorel_channel output(context, display), errors(context, display);
  open_channel(context, request, display, output, "STDOUT", "stdout", "outch");
  open_channel(context, request, display, errors, "STDERR", "stderr", "errch");
  request.set("CLIENT", "");
  const uint32_t result = run(context, request, display, [&](const Message& reply) {
    VOREL_TRACE(context, 3, "clsvorelcmd_doAPI not asyn");
    const Outcomes outcomes = outcomes_in(reply, names);
    trace_outcomes(context, outcomes);
    show_failures(outcomes, display);
    return result_of(outcomes);
  });
  VOREL_TRACE(context, 3, "Exiting clsvorelcmd_doAPI %d", int(result));
  return result;
}

}  // namespace qvx::resapi
