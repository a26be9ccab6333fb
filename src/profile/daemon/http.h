#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "profile/core/context.h"

// The HTTP headers in front of messages.

namespace qvx::profile {

std::string http_request(std::string_view host, size_t length);
std::string http_reply(std::string_view host, size_t length);
/// `status` as in "400 Bad Request". No content follows.
std::string http_failure(std::string_view host, std::string_view status);

struct HttpHeader {
  uint32_t status = 0;  ///< of a reply; 0 when it was not there
  uint32_t length = 0;  ///< of the content; 0 when it was not there

  /// Takes a line of a request or a reply. Says no to one that does not belong there.
  bool take(std::string_view line, bool is_request);
};

/// Reads a header up to its empty line. Throws Failure for a line that doesn't belong there.
HttpHeader read_http(const Context& context, std::string_view text, bool is_request);

}  // namespace qvx::profile
