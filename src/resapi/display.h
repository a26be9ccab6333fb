#pragma once

#include <string>
#include <string_view>

#include "qvx/clsvorel.h"

namespace qvx::resapi {

/// Whom a request shows its messages: one of the two callbacks, or nobody.
struct Display {
  clsvorel_text_callback text = nullptr;          // all texts
  clsvorel_progress_callback progress = nullptr;  // progress messages, only without the other
  void* argument = nullptr;

  void show(const std::string& text) const;
  void show_progress(const char* object, const char* text, uint32_t type) const;
};

/// A numbered message, "VOREL-0227: ...".
std::string message_text(int32_t number, std::string_view argument);

/// Shows a numbered message.
void clsvorellogMessage(const clsvorel_ctx* context, const Display& display, int32_t number,
                        std::string_view argument);

/// The language of the caller, "de_DE.UTF-8".
std::string locale_name();

}  // namespace qvx::resapi
