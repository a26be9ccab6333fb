#pragma once

#include <cstdint>
#include <string>

#include "qvx/clsc.h"
#include "qvx/clsvorel_entity.h"
#include "qvx/scls.h"

namespace qvx::resapi {

/// How a context wants the output of scripts.
struct CaptureSettings {
  std::string format;    // 'q' suppresses it, 'v' doesn't, 's' strips lines; applied by each new channel
  bool suppress = true;  // channels make no file and do nothing
  bool strip = false;    // lines are shown from the character after their second ':'
};

/// What a clsvorel_ctx holds while it is valid.
struct Context {
  int32_t debug_level = 0;
  clsvorel_text_callback callback = nullptr;
  void* argument = nullptr;
  bool lower_daemon = false;
  scls_meta_ctx system = {};
  clscctx* messages = nullptr;
  bool owns_messages = false;

  /// Set by the legacy status query, and from then on sent with every status query.
  bool legacy_caller = false;

  CaptureSettings capture;
};

/// Null unless the context is valid.
Context* find(const clsvorel_ctx* context);

/// The context that a list or record was made with; null without one.
template <class Made>
const clsvorel_ctx* context_of(const Made* made) {
  return made ? made->context : nullptr;
}

}  // namespace qvx::resapi
