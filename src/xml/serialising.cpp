/*
 * Turns XML nodes into text that goes to a caller's buffer, to memory from the caller's callbacks
 * or to the trace. The text is first written whole into a string and then copied or printed, and a
 * lack of memory comes back as CLSXERR_MEMORY instead of as an exception. The functions at the end
 * work on plain text and need no node.
 */
#include <cstring>
#include <new>

#include "platform/text.h"
#include "qvx/clsxutil_text.h"
#include "xml/pieces.h"
#include "xml/writer.h"

using namespace qvx;

namespace {

// With a limit of 1000, a length of 872 passes and 873 doesn't. A limit below 128 lets nothing
// pass, and 0 means that there is none.
constexpr uint64_t kSpare = 128;

/// Whether a text and what is spared behind it are longer than the limit, if there is one.
bool exceeds(uint64_t length, uint64_t limit) { return limit && (limit < kSpare || length > limit - kSpare); }

using Write = void (*)(const xml::Node&, std::string&);

// `size` holds the room on entry and the length of the text on return, also when the buffer was
// too small, so a caller can learn the length and call again. A null buffer counts as no room.
uint64_t write_to(char* buffer, uint64_t* size, const xml::Node* node, Write write) try {
  if (!size || !node) return CLSXERR_NULL;
  const uint64_t room = buffer ? *size : 0;
  std::string text;
  write(*node, text);
  *size = text.size();
  return put(buffer, room, text) ? CLSXERR_OK : CLSXERR_BUFFER_TOO_SMALL;
} catch (const std::bad_alloc&) {
  return CLSXERR_MEMORY;
}

}  // namespace

uint64_t clsxutil_Node2Text(const clscb*, qvx_xml*, const qvx_xml_node* node, char* buffer, uint64_t* size,
                            uint32_t* has_children) {
  if (has_children) *has_children = node && node->first_child();
  return write_to(buffer, size, node, write_node);
}

uint64_t clsxutil_XML2Text(const clscb*, qvx_xml*, const qvx_xml_node* node, char* buffer, uint64_t* size) {
  return write_to(buffer, size, node, write_tree);
}

uint64_t clsxutil_XML2TextAlloc(const clscb* cb, qvx_xml*, const qvx_xml_node* node, uint64_t size_hint,
                                uint64_t limit, char** text, uint64_t* length) try {
  // Both results are cleared first, so that a failure leaves null and 0 behind.
  if (text) *text = nullptr;
  if (length) *length = 0;
  if (!node) return CLSXERR_NULL;
  // A hint beyond the limit is refused before the tree is written at all.
  if (size_hint > 0 && exceeds(size_hint, limit)) return CLSXERR_BUFFER_TOO_SMALL;
  std::string written;
  write_tree(*node, written);
  if (written.empty()) return CLSXERR_OK;
  // The hint has passed the limit with 128 to spare, so a text less than 128 longer needs no
  // second check. With hint 872 and limit 1000, a text of 999 is accepted, while 1000 is checked
  // and refused. The first comparison keeps the subtraction from wrapping.
  const bool as_hinted = size_hint > 0 && (written.size() < size_hint || written.size() - size_hint < kSpare);
  if (!as_hinted && exceeds(written.size(), limit)) return CLSXERR_BUFFER_TOO_SMALL;
  if (text) {
    *text = static_cast<char*>(clsxutil_Alloc(cb, written.size() + 1));
    if (!*text) return CLSXERR_MEMORY;
    std::memcpy(*text, written.c_str(), written.size() + 1);
  }
  // The terminating zero is allocated and copied but not counted here.
  if (length) *length = written.size();
  return CLSXERR_OK;
} catch (const std::bad_alloc&) {
  return CLSXERR_MEMORY;
}

uint64_t clsxutil_Txml(const clscb* cb, const char* function, void* component, uint32_t level, qvx_xml*,
                       const char* label, const qvx_xml_node* node, uint32_t deep, uint32_t) {
  if (!node) return CLSXERR_NULL;
  const TraceTarget target{cb, component, level};
  if (label) clsxutil_Tprintf(cb, function, component, level, "%s:", label);
  try {
    std::string text;
    (deep ? write_tree : write_node)(*node, text);
    trace_in_pieces(target, function, text, 64);
    return CLSXERR_OK;
  } catch (const std::bad_alloc&) {
    clsxutil_Tprintf(cb, function, component, level, "<!--xml dump err, clsxerr=%d-->", CLSXERR_MEMORY);
    return CLSXERR_MEMORY;
  }
}

uint64_t clsxutil_EncodeXmlText(const clscb* cb, const char* text, char** encoded, uint32_t* length) {
  if (!cb || !text || !encoded) return CLSXERR_FAIL;
  *encoded = nullptr;
  if (length) *length = 0;
  return CLSXERR_OK;
}

// The three results must not be null; a null text counts as empty. For "a<b" the length is 3 and
// the encoded length 1 + 4 + 1 = 6, and needs_encoding is set. The listed punctuation counts 6
// each but doesn't set it.
uint64_t clsxutil_GetEncodedXmlTextLen(const char* text, uint32_t* length, uint32_t* encoded_length,
                                       uint32_t* needs_encoding) {
  *length = *encoded_length = *needs_encoding = 0;
  for (const char* c = text ? text : ""; *c; ++c, ++*length) {
    if (is_letter(*c) || is_digit(*c)) {
      *encoded_length += 1;
    } else if (std::strchr(" @!#$%'()*+,-./:;=?_", *c)) {
      *encoded_length += 6;
    } else {
      *encoded_length += *c == '<' || *c == '>' ? 4 : *c == '&' || uint8_t(*c) < 15 ? 5 : 6;
      *needs_encoding = 1;
    }
  }
  return CLSXERR_OK;
}

uint64_t clsxutil_DecodeXmlText(const clscb*, const char* text, char* output, uint32_t* length) {
  if (length) *length = 0;
  if (!text) return CLSXERR_FAIL;
  const size_t size = std::strlen(text);
  // memmove allows `output` to overlap `text` or be the same buffer. It needs room for the
  // terminating zero too.
  if (output) std::memmove(output, text, size + 1);
  if (length) *length = uint32_t(size);
  return CLSXERR_OK;
}
