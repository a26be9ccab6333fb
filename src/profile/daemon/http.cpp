/*
 * Builds the HTTP/1.0 headers that go before messages and reads such headers back. The writers
 * fill in fixed formats; read_http cuts a text into lines and gives each to HttpHeader::take,
 * which looks it up in kLines and stores the status or length it carries. A line that matches no
 * entry ends the reading with a Failure, so a line added to a writer needs an entry in kLines too.
 */
#include "profile/daemon/http.h"

#include <algorithm>

#include "platform/text.h"
#include "profile/core/trace.h"

namespace qvx::profile {
namespace {

// The writers pass data() to %s, which works only while this views a whole literal with its
// closing zero.
constexpr std::string_view kContentType = "Content-Type: application/soap+xml; charset=UTF-8";

enum class Value { none, status, length };

/// A line that may come. Letters match in either case.
struct Line {
  enum Kind : unsigned { in_requests = 1, in_replies = 2, in_both = 3 } place;
  std::string_view beginning;
  bool is_whole;  ///< nothing may follow
  Value value;
};

constexpr Line kLines[] = {
    {Line::in_requests, "POST / HTTP/1.", false, Value::none},
    {Line::in_replies, "HTTP/1.0 ", false, Value::status},
    {Line::in_replies, "Server: KiveoD/1.", false, Value::none},
    {Line::in_both, "Host:", false, Value::none},
    {Line::in_both, kContentType, true, Value::none},
    {Line::in_both, "Content-Length:", false, Value::length},
};

/// 0 when it is no number.
uint32_t number(std::string_view text) { return to_number<uint32_t>(trim(text)).value_or(0); }

}  // namespace

std::string http_request(std::string_view host, size_t length) {
  return format("POST / HTTP/1.0\r\nHost: %.*s\r\n%s\r\nContent-Length: %zu\r\n\r\n", int(host.size()),
                host.data(), kContentType.data(), length);
}

std::string http_reply(std::string_view host, size_t length) {
  return format("HTTP/1.0 200 OK\r\nHost: %.*s\r\nServer: KiveoD/1.0\r\n%s\r\nContent-Length: %zu\r\n\r\n",
                int(host.size()), host.data(), kContentType.data(), length);
}

std::string http_failure(std::string_view host, std::string_view status) {
  return format("HTTP/1.0 %.*s\r\nHost: %.*s\r\nServer: KiveoD/1.0\r\n\r\n", int(status.size()),
                status.data(), int(host.size()), host.data());
}

bool HttpHeader::take(std::string_view line, bool is_request) {
  // A line shorter than the beginning cannot match it, so the cut after the search stays within
  // the line.
  const auto found = std::ranges::find_if(kLines, [&](const Line& one) {
    return one.place & (is_request ? Line::in_requests : Line::in_replies) &&
           iequals(one.beginning, line.substr(0, one.beginning.size())) &&
           (!one.is_whole || line.size() == one.beginning.size());
  });
  if (found == std::end(kLines)) return false;
  const std::string_view rest = line.substr(found->beginning.size());
  switch (found->value) {
    case Value::none:
      return true;
    case Value::status:
      // Only three characters count: "HTTP/1.0 503 Busy" leaves "503 Busy" and gives 503.
      return (status = number(rest.substr(0, 3))) != 0;
    case Value::length:
      // Text that is no number and a plain 0 both give 0 and are refused. A length of 0 in a
      // header that was read therefore means that the line was absent.
      return (length = number(rest)) != 0;
  }
  return false;
}

HttpHeader read_http(const Context& context, std::string_view text, bool is_request) {
  const char* const half = is_request ? "request" : "reply";
  HttpHeader header;
  for (int number = 1; !text.empty(); ++number) {
    std::string_view line = take_field(text, '\n');
    if (line.ends_with('\r')) line.remove_suffix(1);
    // The empty line ends the header, and whatever follows it in the text is ignored.
    if (line.empty()) break;
    KIVEO_TRACE(context, 4, "RECV Msg-%s header %d: %.*s", half, number, int(line.size()), line.data());
    if (!header.take(line, is_request)) {
      KIVEO_FAIL(context, CLSKIVEO_ERR, "RECV Msg-%s Unexpected HTTP header: %.*s", half, int(line.size()),
                 line.data());
    }
  }
  return header;
}

}  // namespace qvx::profile
