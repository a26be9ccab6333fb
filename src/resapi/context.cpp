#include "resapi/context.h"

#include <memory>
#include <utility>

#include "platform/environment.h"
#include "platform/text.h"
#include "qvx/clse.h"
#include "qvx/clsu.h"
#include "resapi/texts.h"
#include "resapi/trace.h"

using namespace qvx::resapi;

namespace {

constexpr char kUnit[] = "clsvorel0";

// A context is valid while it points at the first of these texts.
constexpr char kValid[] = "clsvorel_ctx valid";
constexpr char kInvalid[] = "clsvorel_ctx INVALID";

int32_t debug_level(uint32_t flags) {
  const auto setting = qvx::env("_QVX_CLSVOREL_DEBUG", 99);
  if (!setting) return flags & CLSVOREL_DEBUG ? 3 : 0;
  const int32_t level = clsvorelStrToInt(*setting);
  set_process_debug_level(level);
  return level;
}

}  // namespace

Context* qvx::resapi::find(const clsvorel_ctx* context) {
  return context && context->valid == kValid ? static_cast<Context*>(context->inside) : nullptr;
}

size_t clsvorel_ctxsize() { return sizeof(clsvorel_ctx); }

uint32_t clsvorel_init_api(clsvorel_ctx* context, uint64_t, clscctx* messages,
                           clsvorel_text_callback callback, void* argument, uint32_t flags) {
  if (!context) return CLSVOREL_FAILED;
  *context = {};
  return with_memory(CLSVOREL_FAILED, [&]() -> uint32_t {
    auto made = std::make_unique<Context>();
    made->callback = callback;
    made->argument = argument;
    made->debug_level = debug_level(flags);
    made->lower_daemon = flags & CLSVOREL_LOWER_DAEMON;
    made->messages = messages;
    *context = {kValid, made.release()};

    Context& inside = *find(context);
    VOREL_TRACE(context, 2, "clsvorel_init_api: debug level = %d", int(inside.debug_level));
    clsvorelDebugMsg(context, "Initializing API to VOREL");
    slosError error = {};
    scls_meta_init(&error);
    scls_meta_ctx_init(&inside.system, &error, 0);
    const bool threaded = flags & CLSVOREL_THREADED;
    clsvorelDebugMsg(context, threaded ? "Using threading enabled APIs" : "Using non-threading APIs");
    if (messages) return CLSVOREL_OK;

    const MessageLayerTraces traces(context);
    const uint32_t code = clscinit(nullptr, MessageLayerTraces::write, &inside.messages, threaded ? 2 : 1);
    inside.owns_messages = code == CLSC_DONE;
    if (inside.owns_messages) return CLSVOREL_OK;
    clsvorelDebugMsg(context, "Unable to initialize clsc context [%d]", int(code));
    clsvorel_term(context);
    return CLSVOREL_FAILED;
  });
}

uint32_t clsvorel_init(clsvorel_ctx* context, uint64_t unused, clscctx* messages) {
  return clsvorel_init_api(context, unused, messages, nullptr, nullptr, 0);
}

uint32_t clsvorel_init_vorel(clsvorel_ctx** context, clsvorel_text_callback callback, void* argument,
                             uint32_t flags) {
  if (!context) return CLSVOREL_FAILED;
  *context = new (std::nothrow) clsvorel_ctx;
  return clsvorel_init_api(*context, 0, nullptr, callback, argument, flags);
}

uint32_t clsvorel_term(clsvorel_ctx* context) {
  const std::unique_ptr<Context> inside(find(context));
  if (!inside) return CLSVOREL_OK;
  if (inside->owns_messages) {
    const MessageLayerTraces traces(context);
    clscterm(inside->messages);
  }
  slosError error = {};
  scls_meta_ctx_destroy(&inside->system, &error);
  *context = {kInvalid, nullptr};
  return CLSVOREL_OK;
}

uint32_t clsvorel_term_vorel(clsvorel_ctx** context) {
  if (!context || !*context) return CLSVOREL_OK;
  clsvorel_term(*context);
  delete std::exchange(*context, nullptr);
  return CLSVOREL_OK;
}

uint32_t clsvorel_getnodename(clsvorel_ctx*, char* name) {
  constexpr size_t kSize = 257;
  char host[kSize];
  if (!name || !clsuhost(host, kSize, nullptr)) return CLSVOREL_NO_HOST_NAME;
  qvx::put(name, kSize, host);
  return CLSVOREL_OK;
}

uint32_t clsvorel_get_vorelhome(clsvorel_ctx* context, char* buffer, size_t* size) {
  clseCtx environment = {};
  const bool ready = clse_init(&environment) == 0;
  const bool found = ready && clse_get_vorel_home(&environment, buffer, size) == 0;
  if (ready) clse_close(&environment);
  if (found) return CLSVOREL_OK;
  clsvorelMsgPrintf(context, "Error getting VOREL home");
  return CLSVOREL_FAILED;
}
