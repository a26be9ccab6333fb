#include "base/message_writer.h"

#include <algorithm>

#include "platform/text.h"

namespace qvx {
namespace {

void clear(const MessageOutput& output) {
  put(output.buffer, output.size, "");
  if (output.length) *output.length = 0;
}

/// Takes text off the front, up to and with its next line end, as far as there is room.
std::string take_line(std::string_view& text, size_t room) {
  const size_t end = text.find('\n');
  const std::string line(text.substr(0, std::min(end == text.npos ? text.size() : end + 1, room)));
  text.remove_prefix(line.size());
  return line;
}

}  // namespace

uint32_t too_short(const MessageOutput& output) {
  clear(output);
  return CLSEM_TOO_SHORT;
}

uint32_t check_layout(const MessageHeader& header, uint32_t flags, const MessageOutput& output) {
  clear(output);
  if (flags & CLSEM_HDR_EVERY_LINE && flags & CLSEM_INDENT) return CLSEM_BAD_FLAGS;
  if (output.size < 2) return CLSEM_TOO_SHORT;
  const size_t room = output.size - 2;
  const bool fits = room >= header.width() || (output.line && room > header.widest_line_width());
  return fits ? CLSEM_OK : CLSEM_TOO_SHORT;
}

uint32_t write_message(const MessageHeader& header, std::string body, uint32_t flags,
                       const MessageOutput& output) {
  if (flags & CLSEM_ONE_LINE) std::replace(body.begin(), body.end(), '\n', ' ');
  const bool wraps = output.line && flags & CLSEM_WRAP;
  const std::string later = flags & CLSEM_HDR_EVERY_LINE ? header.text()
                            : flags & CLSEM_INDENT       ? std::string(header.last_line_width(), ' ')
                                                         : std::string();
  const size_t last_line = later.size() - (later.rfind('\n') + 1);
  // A repeated header that fills the buffer would never let the body on.
  if (!body.empty() && last_line >= output.size - 1) return too_short(output);
  std::string_view head = header.text(), rest = body;
  std::string all;
  for (;;) {
    size_t room = output.size - 1 - (output.line ? 0 : all.size());
    std::string record = take_line(head, room);
    // A line of the header is a record of its own; the body begins behind its last one.
    const bool is_header_line = record.ends_with('\n');
    if (head.empty() && !is_header_line) record += take_line(rest, room - record.size());
    const bool is_over = head.empty() && rest.empty();
    if (record.size() == room && !is_over && !wraps) return too_short(output);
    if (output.line) {
      if (record.ends_with('\n')) record.pop_back();
      put(output.buffer, output.size, record);
      output.line(output.line_context, output.buffer);
    } else {
      all += record;
    }
    if (is_over) break;
    if (head.empty() && !is_header_line) head = later;
  }
  if (!output.line) put(output.buffer, output.size, all);
  if (output.length) *output.length = std::string_view(output.buffer).size();
  return CLSEM_OK;
}

}  // namespace qvx
