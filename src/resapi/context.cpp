#include "resapi/context.h"

#include <memory>
#include <utility>

#include "platform/environment.h"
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

uint32_t clsvorel_init_api(clsvorel_ctx* context, uint64_t, clscctx*, clsvorel_text_callback callback,
                           void* argument, uint32_t flags) {
  if (!context) return CLSVOREL_FAILED;
  *context = {};
  return with_memory(CLSVOREL_FAILED, [&] {
    auto inside = std::make_unique<Context>();
    inside->callback = callback;
    inside->argument = argument;
    inside->debug_level = debug_level(flags);
    inside->lower_daemon = flags & CLSVOREL_LOWER_DAEMON;
    slosError error = {};
    scls_meta_init(&error);
    scls_meta_ctx_init(&inside->system, &error, 0);
    *context = {kValid, inside.release()};

    VOREL_TRACE(context, 2, "clsvorel_init_api: debug level = %d", find(context)->debug_level);
    clsvorelDebugMsg(context, "Initializing API to VOREL");
    clsvorelDebugMsg(context,
                     flags & CLSVOREL_THREADED ? "Using threading enabled APIs" : "Using non-threading APIs");
    return CLSVOREL_OK;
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
