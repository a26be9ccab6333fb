#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "profile/core/context.h"

namespace qvx::profile {

/// Makes one block for the caller: `head` bytes, pointers to the texts with null behind them, the texts.
void* block_of_texts(const Context& context, const std::vector<std::string>& texts, size_t head = 0);

/// Throws Failure unless a text is UTF-8 and XML can hold it: once stored, it would make a profile that
/// cannot be read.
void check_text(const Context& context, std::string_view text);

/// The directory of that name in the folder that the profile service has for this node, below its home or
/// another one. It ends with a separator.
std::string own_folder(const Context& context, const char* first, const char* second);
std::string node_folder(const Context& context, const std::string& home, const char* first,
                        const char* second);

/// Traces a failure of resource discovery with what it says about it.
void trace_discovery_error(const Context& context, rd_cx* discovery, const char* call, uint32_t code);

/// Traces that a call failed.
void trace_status(const Context& context, const char* call, uint32_t status, uint32_t level = 3);

}  // namespace qvx::profile
