#include <cstdio>
#include <cstring>

#include "platform/text.h"
#include "qvx/clsxutil_dump.h"
#include "qvx/clsxutil_text.h"
#include "xml/context.h"

using namespace qvx;
using xml::Node;

namespace {

constexpr size_t kLine = 16;
constexpr uint32_t kWidestIndent = 1023;

/// Prints a whole line with printf-like arguments: writers may begin a new one each time.
#define PRINT(...)                                       \
  do {                                                   \
    if (to_stdout)                                       \
      std::printf(__VA_ARGS__);                          \
    else if (cb && cb->tracef)                           \
      cb->tracef(cb->tracectx, nullptr, 0, __VA_ARGS__); \
  } while (0)

struct Dump {
  const clscb* const cb;
  const bool to_stdout;

  /// A null value is printed as null, without quotation marks.
  void field(uint32_t indent, int margin, const char* label, const char* value,
             const char* quote = "\"") const {
    if (!value) quote = "";
    PRINT("%*s%*s%10s: %s%s%s\n", int(indent), "", margin, "", label, quote, value ? value : "null", quote);
  }

  void attributes(const Node& node, uint32_t indent) const {
    if (!node.first_attribute()) return;
    PRINT("\n%*s    NODE %s ATTRIBUTES: \n", int(indent), "", node.display_name());
    for (const Node* attribute = node.first_attribute(); attribute; attribute = attribute->next()) {
      PRINT("\n");
      field(indent, 13, "QName", attribute->display_name());
      field(indent, 13, "Value", attribute->value().c_str());
      field(indent, 13, "NS", text(attribute->uri()));
      field(indent, 13, "Local", text(attribute->name()->local));
      field(indent, 13, "Prefix", text(attribute->name()->prefix));
      field(indent, 13, "Spec?", attribute->is_specified() ? "yes" : "no", "");
    }
  }

  void node(const Node* node, bool recurse, uint32_t indent, int level) const {
    indent = std::min(indent, kWidestIndent);
    if (!node) {
      PRINT("\n%*sELT null", int(indent), "");
      return;
    }
    int children = 0;
    for (const Node* child = node->first_child(); child; child = child->next()) ++children;
    char family[40] = "childless";
    if (children > 0) {
      std::snprintf(family, sizeof family, "has %d child%s", children, children > 1 ? "ren" : "");
    }
    PRINT("\n%*sNODE @%p %s, level %d, %s \n", int(indent), "", static_cast<const void*>(node),
          node->display_name(), level, family);
    const xml::Name* const name = node->name();
    field(indent, 5, "Type", clsxutil_DomNodeTypeName(uint32_t(node->type())), "");
    field(indent, 5, "QName", node->display_name());
    field(indent, 5, "Prefix", name ? text(name->prefix) : nullptr);
    field(indent, 5, "Local", name ? text(name->local) : nullptr);
    field(indent, 5, "NS", text(node->uri()));
    field(indent, 5, "Value", qvx_xml_value(node));
    attributes(*node, indent);
    if (!recurse) return;
    for (const Node* child = node->first_child(); child; child = child->next()) {
      this->node(child, recurse, indent + 3, level + 1);
    }
  }

  void bytes(uint32_t offset, std::string_view bytes) const {
    for (; !bytes.empty(); bytes.remove_prefix(std::min(kLine, bytes.size())), offset += kLine) {
      char digits[3 * kLine + 2], characters[kLine + 1] = "";
      char* at = digits;
      for (size_t i = 0; i < kLine; ++i) {
        at += i < bytes.size() ? std::sprintf(at, "%02x ", uint8_t(bytes[i])) : std::sprintf(at, "   ");
        if (i == kLine / 2 - 1) at += std::sprintf(at, " ");
        if (i < bytes.size()) characters[i] = is_printable(bytes[i]) ? bytes[i] : '.';
      }
      PRINT("%08x  %s %s\n", offset, digits, characters);
    }
  }

 private:
  static const char* text(xml::Atom atom) { return atom ? atom->c_str() : nullptr; }
};

/// How many whole lines at the start are nothing but the first 8 bytes again and again.
size_t repeated_lines(std::string_view bytes) {
  // Each byte equals the one 8 places before it.
  size_t same = kLine / 2;
  while (same < bytes.size() && bytes[same] == bytes[same - kLine / 2]) ++same;
  return same / kLine;
}

}  // namespace

const char* clsxutil_DomNodeTypeName(uint32_t type) {
  static constexpr const char* kNames[] = {
      "XMLDOM_NONE",   "XMLDOM_ELEM",     "XMLDOM_ATTR",     "XMLDOM_TEXT",     "XMLDOM_CDATA",
      "XMLDOM_ENTREF", "XMLDOM_ENTITY",   "XMLDOM_PI",       "XMLDOM_COMMENT",  "XMLDOM_DOC",
      "XMLDOM_DTD",    "XMLDOM_FRAG",     "XMLDOM_NOTATION", "XMLDOM_ELEMDECL", "XMLDOM_ATTRDECL",
      "XMLDOM_CPELEM", "XMLDOM_CPCHOICE", "XMLDOM_CPSEQ",    "XMLDOM_CPPCDATA", "XMLDOM_CPSTAR",
      "XMLDOM_CPPLUS", "XMLDOM_CPOPT",    "XMLDOM_CPEND"};
  return type < std::size(kNames) ? kNames[type] : "???";
}

void clsxutil_DumpDomNode(const clscb* cb, qvx_xml*, const qvx_xml_node* node, uint32_t recurse,
                          uint32_t indent, uint32_t to_stdout) {
  Dump{cb, to_stdout != 0}.node(node, recurse != 0, indent, 1);
}

void clsxutil_DumpDomAttrs(const clscb* cb, qvx_xml*, const qvx_xml_node* node, uint32_t indent,
                           uint32_t to_stdout) {
  if (node) Dump{cb, to_stdout != 0}.attributes(*node, std::min(indent, kWidestIndent));
}

void clsxutil_DumpXmlText(const clscb* cb, qvx_xml* xml, const qvx_xml_node* node, uint32_t deep,
                          uint32_t to_stdout) {
  if (!cb) return;
  char text[10240];
  uint64_t size = sizeof text;
  const uint64_t result = deep ? clsxutil_XML2Text(cb, xml, node, text, &size)
                               : clsxutil_Node2Text(cb, xml, node, text, &size, nullptr);
  if (result) {
    std::snprintf(text, sizeof text, "<!-- Error: dumping error %d, reqsize: %d -->", int(result), int(size));
  }
  PRINT("%s\n", text);
}

void clsxutil_HexDump(const clscb* cb, uint32_t offset, const void* bytes, uint64_t length,
                      uint32_t to_stdout) {
  Dump{cb, to_stdout != 0}.bytes(offset, {static_cast<const char*>(bytes), length});
}

void clsxutil_HexDumpRuns(const clscb* cb, uint32_t offset, const void* bytes, uint64_t length,
                          uint32_t to_stdout) {
  const Dump dump{cb, to_stdout != 0};
  std::string_view rest(static_cast<const char*>(bytes), length);
  const auto write = [&](size_t lines) {
    const size_t written = std::min(lines * kLine, rest.size());
    dump.bytes(offset, rest.substr(0, written));
    rest.remove_prefix(written);
    offset += uint32_t(written);
  };
  while (length >= 7 * kLine && rest.size() >= 2 * kLine) {
    const size_t repeated = rest.size() >= 3 * kLine ? repeated_lines(rest) : 0;
    if (repeated < 8) {
      write(repeated ? repeated : 2);
      continue;
    }
    write(3);
    PRINT("........  .. ..  %d lines omitted\n", int(repeated - 5));
    rest.remove_prefix((repeated - 5) * kLine);
    offset += uint32_t((repeated - 5) * kLine);
    write(2);
  }
  dump.bytes(offset, rest);
}
