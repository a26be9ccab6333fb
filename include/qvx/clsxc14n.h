#ifndef QVX_CLSXC14N_H
#define QVX_CLSXC14N_H

#include "qvx/clsxarray.h"
#include "qvx/clsxbuf.h"
#include "qvx/xml.h"

// The canonical text of XML documents, over which digests and signatures are made. It follows Canonical
// XML 1.0, or Exclusive XML Canonicalization 1.0 when `exclusive` is not 0, but for some bytes that existing
// signatures rest on: references have no semicolon ("&amp"), and some elements declare an empty default
// namespace. The exclusive form also declares "xmlns:xml", and a prefix anew where the element around doesn't
// use it; other programs refuse signatures over such a text.
//
// Comments are left out when `comments` is 0. `prefixes` (texts; may be null) are those that the exclusive
// form declares as the other one does, "#default" for the default namespace. Without a document nothing is
// done.

/// Whether a node, an attribute included, is written; 0 when not. The attributes of an element that isn't are
/// not declared anywhere.
typedef uint32_t (*clsxc14n_member)(qvx_xml* xml, const qvx_xml_node* node, void* argument);

/// Writes the whole document into a new text, which the caller releases; null when that failed. Always 0. The
/// prefixes stand between commas; the block begins with `size` bytes and grows by `step`, or more.
QVX_API uint64_t clsxc14n_DocC14N(const clscb* cb, qvx_xml* xml, const qvx_xml_node* document,
                                  uint32_t exclusive, const char* prefixes, uint32_t comments, uint64_t size,
                                  uint64_t step, char** text);

// These append to a buffer, which stays as it is when they fail. CLSXERR_UNIMPLEMENTED is the answer for a
// namespace like "/path", which has no scheme.

/// Writes a node with all that is in it; without a node the whole document.
QVX_API uint64_t clsxc14n_DocC14NNode(const clscb* cb, qvx_xml* xml, const qvx_xml_node* document,
                                      uint32_t exclusive, const clsxarray* prefixes, uint32_t comments,
                                      const qvx_xml_node* node, clsxbuf* buf);

/// Writes several nodes with all that is in them, in the order of the document.
QVX_API uint64_t clsxc14n_DocC14NNodeSet(const clscb* cb, qvx_xml* xml, const qvx_xml_node* document,
                                         uint32_t exclusive, const clsxarray* prefixes, uint32_t comments,
                                         const clsxarray* nodes, clsxbuf* buf);

/// Writes the nodes that `member` chooses. In mode 1 `argument` is a node, in mode 2 an array of nodes: only
/// these, what is in them and what they are in is looked at, and without `member` the call does what the two
/// above do.
QVX_API uint64_t clsxc14n_DocC14NEx(const clscb* cb, qvx_xml* xml, const qvx_xml_node* document,
                                    uint32_t exclusive, const clsxarray* prefixes, uint32_t comments,
                                    clsxc14n_member member, uint32_t mode, void* argument, clsxbuf* buf);

#endif
