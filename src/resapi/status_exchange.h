#pragma once

#include <string_view>

#include "qvx/vorel_qstat_client.h"

namespace qvx {

/// Appends to the message. Says no when there is no memory.
bool append(vorel_qstatconctx* exchange, std::string_view bytes);

/// Builds the request that carries a command line. Says no when there is no memory.
bool build_request(vorel_qstatconctx* exchange, uint32_t count, const char* const* arguments);

}  // namespace qvx
