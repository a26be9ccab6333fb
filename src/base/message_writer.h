#pragma once

#include <string>

#include "base/message_header.h"

namespace qvx {

/// Where a message goes.
struct MessageOutput {
  char* buffer;
  size_t size;
  size_t* length;
  clsemline line;
  void* line_context;
};

/// Empties the output and answers 2.
uint32_t too_short(const MessageOutput& output);

/// Whether flags and sizes allow a message with this header at all: 0, or the result to answer.
uint32_t check_layout(const MessageHeader& header, uint32_t flags, const MessageOutput& output);

/// Lays header and body out as the flags say. Answers 0, or 2 when the buffer is too small.
uint32_t write_message(const MessageHeader& header, std::string body, uint32_t flags,
                       const MessageOutput& output);

}  // namespace qvx
