#ifndef QVX_CLSXUTIL_DOM_H
#define QVX_CLSXUTIL_DOM_H

#include "qvx/clsxutil.h"
#include "qvx/xml.h"

// Finds elements and names in XML documents. Every step of a path goes to an element that is the current node
// itself or lies below it, in document order. A start node, document, prefix, URI or name that is null finds
// nothing.

/// A step by local name and namespace. Callers may fill in the lengths; they are not read.
typedef struct clsxutil_step {
  const char* name;  ///< null ends the path, like a null step
  uint64_t name_length;
  const char* uri;
  uint64_t uri_length;
  uint32_t index;  ///< which of the elements that match, from 0
} clsxutil_step;

/// Follow a path that a null pointer ends. A plain step is an element's name, or name, comma and index
/// ("net,1"), shorter than 1024 characters. Null when a step finds nothing.
QVX_API qvx_xml_node* clsxutil_XmlElemTraverse(qvx_xml* xml, qvx_xml_node* start, const char* const* path);
QVX_API qvx_xml_node* clsxutil_XmlElemTraverseNS(qvx_xml* xml, qvx_xml_node* start,
                                                 const clsxutil_step* const* path);

/// Find all elements that the last step matches, whatever its index. The caller releases the list; `list` and
/// `count` may be null. CLSXERR_FAIL when there are none, CLSXERR_BUFFER_TOO_SMALL for a step that is too
/// long.
QVX_API uint64_t clsxutil_XmlElemListTraverse(qvx_xml* xml, qvx_xml_node* start, const char* const* path,
                                              qvx_xml_list** list, uint64_t* count);
QVX_API uint64_t clsxutil_XmlElemListTraverseNS(qvx_xml* xml, qvx_xml_node* start,
                                                const clsxutil_step* const* path, qvx_xml_list** list,
                                                uint64_t* count);

/// The element of the node's document with that identifier: by the attributes that the document type declares
/// to be identifiers, or by "id" when it declares none.
QVX_API qvx_xml_node* clsxutil_XmlElemGetById(qvx_xml* xml, qvx_xml_node* node, const char* identifier);

/// "prefix:name" as a text of the document. The prefix is cut after 125 characters, the whole after 127.
QVX_API const char* clsxutil_GetQName(qvx_xml* xml, qvx_xml_node* document, const char* prefix,
                                      const char* name);

/// The same with the prefix that the document element binds to `uri`; null when there is none, or when it is
/// the default namespace.
QVX_API const char* clsxutil_GetQNameByHRef(qvx_xml* xml, qvx_xml_node* document, const char* uri,
                                            const char* name);

/// Look only at the declarations of the node itself.
QVX_API const char* clsxutil_GetNSPrefixFromURI(qvx_xml* xml, const qvx_xml_node* node, const char* uri);
QVX_API const char* clsxutil_GetNSURIFromPrefix(qvx_xml* xml, const qvx_xml_node* node, const char* prefix);

/// Removes every text below the node that is nothing but white space. Always 0.
QVX_API uint32_t clsxutil_RemoveWS(qvx_xml* xml, qvx_xml_node* node);

#endif
