#pragma once

#include <cstdarg>
#include <vector>

#include "base/message_format.h"
#include "qvx/clsem_gen.h"

namespace qvx {

/// Arguments of a message from a variable list that CLSEM_END closes, or from a list of items. An unknown
/// type ends the list: its value cannot be stepped over.
std::vector<MessageArgument> read_items(va_list items) noexcept;
std::vector<MessageArgument> read_items(const clsemitems& items) noexcept;

}  // namespace qvx
