/*
 * Turns an address in nested text into an endpoint and back: take_pair gathers the plain values of
 * all levels in one map, from which parse picks a local socket or a TCP port.
 */
#include "platform/endpoint.h"

#include <map>

#include "platform/text.h"

namespace qvx {
namespace {

using Values = std::map<std::string, std::string, ILess>;

/// Reads one "(NAME=value)", where the value may be made of such pairs again, off the front of `text`.
bool take_pair(std::string_view& text, Values& values, int depth = 0) {
  text = trim(text);
  // Depth starts at 0, so nine nested levels are read and a tenth fails, which bounds the
  // recursion.
  if (depth > 8 || !text.starts_with('(')) return false;
  const size_t equals = text.find('=');
  if (equals == text.npos) return false;
  const std::string name(trim(text.substr(1, equals - 1)));
  text = trim(text.substr(equals + 1));
  if (!text.starts_with('(')) {
    const size_t end = text.find(')');
    if (end == text.npos) return false;
    // When a name comes twice, emplace keeps the first value.
    values.emplace(name, trim(text.substr(0, end)));
    text.remove_prefix(end);
  }
  while (text.starts_with('(')) {
    if (!take_pair(text, values, depth + 1)) return false;
    text = trim(text);
  }
  if (!text.starts_with(')')) return false;
  text.remove_prefix(1);
  return true;
}

}  // namespace

std::optional<Endpoint> Endpoint::parse(std::string_view text) {
  Values values;
  // Anything but blanks behind the outermost pair refuses the whole text.
  if (!take_pair(text, values) || !trim(text).empty()) return std::nullopt;
  if (iequals(values["PROTOCOL"], "ipc") && !values["KEY"].empty()) return local(values["KEY"]);
  const auto port = to_number<uint16_t>(values["PORT"]);
  if (iequals(values["PROTOCOL"], "tcp") && !values["HOST"].empty() && port)
    return tcp(values["HOST"], *port);
  return std::nullopt;
}

std::string Endpoint::text() const {
  return is_local() ? format("(ADDRESS=(PROTOCOL=IPC)(KEY=%s))", key.c_str())
                    : format("(ADDRESS=(PROTOCOL=tcp)(HOST=%s)(PORT=%d))", host.c_str(), port);
}

}  // namespace qvx
