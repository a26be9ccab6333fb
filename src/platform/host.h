#pragma once

#include <string>

namespace qvx {

/// The machine's own name as it was set, with a domain or without.
std::string host_name();

}  // namespace qvx
