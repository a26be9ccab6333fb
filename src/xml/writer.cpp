#include "xml/writer.h"

namespace qvx {

using namespace xml;

namespace {

/// What would not be read back as it is. In attributes, quotation marks, tabs and line feeds too.
const char* reference(char c, bool in_attribute) {
  switch (c) {
    case '&':
      return "&amp;";
    case '<':
      return "&lt;";
    case '>':
      return "&gt;";
    case '\r':
      return "&#13;";
    case '"':
      return in_attribute ? "&quot;" : nullptr;
    case '\t':
      return in_attribute ? "&#9;" : nullptr;
    case '\n':
      return in_attribute ? "&#10;" : nullptr;
    default:
      return nullptr;
  }
}

void escape(std::string_view text, bool in_attribute, std::string& out) {
  size_t written = 0;
  for (size_t i = 0; i < text.size(); ++i) {
    const char* const escaped = reference(text[i], in_attribute);
    if (!escaped) continue;
    out.append(text, written, i - written).append(escaped);
    written = i + 1;
  }
  out.append(text, written);
}

void write_declaration(const Document& document, std::string& out) {
  if (!document.declaration) return;
  const auto& [version, encoding] = *document.declaration;
  out += "<?xml";
  if (!version.empty()) out.append(" version=\"").append(version).append("\"");
  out.append(" encoding=\"").append(encoding.empty() ? "UTF-8" : encoding).append("\"?>");
}

}  // namespace

void write_node(const Node& node, std::string& out) {
  switch (node.type()) {
    case NodeType::element:
      out.append("<").append(*node.name()->qualified);
      for (const Node* attribute = node.first_attribute(); attribute; attribute = attribute->next()) {
        out += ' ';
        write_node(*attribute, out);
      }
      out += node.first_child() ? ">" : "/>";
      break;
    case NodeType::attribute:
      out.append(*node.name()->qualified).append("=\"");
      escape(node.value(), true, out);
      out += '"';
      break;
    case NodeType::text:
    case NodeType::cdata:
      escape(node.value(), false, out);
      break;
    case NodeType::instruction:
      out.append("<?").append(*node.name()->qualified).append(" ").append(node.value()).append("?>");
      break;
    case NodeType::comment:
      out.append("<!--").append(node.value()).append("-->");
      break;
    case NodeType::document:
      write_declaration(node.document(), out);
      break;
    case NodeType::document_type:
    case NodeType::fragment:
      break;
  }
}

void write_tree(const Node& node, std::string& out) {
  write_node(node, out);
  for (const Node* child = node.first_child(); child; child = child->next()) write_tree(*child, out);
  if (node.is_element() && node.first_child()) out.append("</").append(*node.name()->qualified).append(">");
}

}  // namespace qvx
