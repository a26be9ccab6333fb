#ifndef QVX_CLSXUTIL_DUMP_H
#define QVX_CLSXUTIL_DUMP_H

#include "qvx/clsxutil.h"
#include "qvx/xml.h"

// Prints documents and bytes for developers: to standard output when `to_stdout` is not 0, else to the trace
// of the callback record, at level 0.

/// "XMLDOM_ELEM" and its like; "???" for a type that doesn't exist.
QVX_API const char* clsxutil_DomNodeTypeName(uint32_t type);

/// Prints names, values and attributes of a node, with `recurse` of all nodes in it. `indent` is at most
/// 1023.
QVX_API void clsxutil_DumpDomNode(const clscb* cb, qvx_xml* xml, const qvx_xml_node* node, uint32_t recurse,
                                  uint32_t indent, uint32_t to_stdout);
QVX_API void clsxutil_DumpDomAttrs(const clscb* cb, qvx_xml* xml, const qvx_xml_node* node, uint32_t indent,
                                   uint32_t to_stdout);

/// Prints a node as XML text, with `deep` all that is in it. What needs more than 10240 bytes is not printed.
QVX_API void clsxutil_DumpXmlText(const clscb* cb, qvx_xml* xml, const qvx_xml_node* node, uint32_t deep,
                                  uint32_t to_stdout);

/// Prints 16 bytes a line; `offset` is the number of the first one.
QVX_API void clsxutil_HexDump(const clscb* cb, uint32_t offset, const void* bytes, uint64_t length,
                              uint32_t to_stdout);

/// The same, but of 8 or more lines that repeat the same 8 bytes only the first three and the last two.
QVX_API void clsxutil_HexDumpRuns(const clscb* cb, uint32_t offset, const void* bytes, uint64_t length,
                                  uint32_t to_stdout);

#endif
