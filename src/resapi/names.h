#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "resapi/display.h"
#include "resapi/entity.h"
#include "resapi/pair_list.h"

namespace qvx::resapi {

using Names = std::vector<std::string_view>;

Names names_of(const clsvorel_splist& list);
Names names_of(const clsvorel_reslist& list);

/// Names as one text.
struct NameText {
  std::optional<std::string> text;  // nothing when there was no usable name
  uint32_t result = CLSVOREL_OK;    // 227 when a name was left out
  bool lacks_names = false;         // whether one of those was a name: an empty text is none
};

/// Puts names together for a request. One that is empty, above 255 characters or would be taken for several
/// names is left out and shown in a message.
NameText join_names(const clsvorel_ctx* context, const Display& display, const Names& names);

/// Whether no name or value would be taken for several. Lists from a reply may hold anything.
bool can_be_sent(const clsvorel_splist& attributes);

/// The attributes of those records whose names join_names takes.
std::string clsvorelcmd_listAttributes(const clsvorel_reslist& records);

}  // namespace qvx::resapi
