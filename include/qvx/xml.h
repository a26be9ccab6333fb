#ifndef QVX_XML_H
#define QVX_XML_H

#include <stddef.h>
#include <stdint.h>

#include "qvx/export.h"

// XML documents as trees of nodes: what callers of the `clsx...` functions need to hold and to read them.
// clsxutil_XmlLoadDom (qvx/clsxutil_text.h) makes a document from a text. A document may be used by one
// thread at a time; texts and nodes are valid as long as it and they exist. All texts are UTF-8. A text of
// which a part stands in a CDATA section is one node, but for blanks around the section.

/// Hears of documents that cannot be read. Many functions are given one; it has no other use.
typedef struct qvx_xml qvx_xml;

typedef struct qvx_xml_node qvx_xml_node;

/// Elements that were found.
typedef struct qvx_xml_list qvx_xml_list;

enum {
  QVX_XML_ELEMENT = 1,
  QVX_XML_ATTRIBUTE = 2,
  QVX_XML_TEXT = 3,
  QVX_XML_CDATA = 4,
  QVX_XML_INSTRUCTION = 7,
  QVX_XML_COMMENT = 8,
  QVX_XML_DOCUMENT = 9,
  QVX_XML_DOCUMENT_TYPE = 10,
  QVX_XML_FRAGMENT = 11
};

/// `error` is a number that clsxutil_getXmlErrStr names.
typedef void (*qvx_xml_handler)(void* context, const char* message, uint32_t error);

/// `handler` may be null. Null when there is no memory.
QVX_API qvx_xml* qvx_xml_create(qvx_xml_handler handler, void* context);

/// Documents live on.
QVX_API void qvx_xml_destroy(qvx_xml* xml);

/// Releases a document with all its nodes, fragments and texts. Other nodes are left alone; null is allowed.
QVX_API void qvx_xml_release(qvx_xml_node* document);

/// Null beyond the end.
QVX_API qvx_xml_node* qvx_xml_list_item(const qvx_xml_list* list, size_t index);
QVX_API void qvx_xml_list_release(qvx_xml_list* list);

QVX_API uint32_t qvx_xml_type(const qvx_xml_node* node);

/// With its prefix. "#text" and its like for nodes that have no name.
QVX_API const char* qvx_xml_name(const qvx_xml_node* node);

/// The text of a text, CDATA section, comment, attribute or instruction; null for others.
QVX_API const char* qvx_xml_value(const qvx_xml_node* node);

/// The value of an element's attribute, or null.
QVX_API const char* qvx_xml_attribute(const qvx_xml_node* element, const char* name);

/// The element itself, for an attribute.
QVX_API qvx_xml_node* qvx_xml_parent(const qvx_xml_node* node);
QVX_API qvx_xml_node* qvx_xml_first_child(const qvx_xml_node* node);
QVX_API qvx_xml_node* qvx_xml_next_sibling(const qvx_xml_node* node);

// Results of the setters: 0 done; 10000 a name or text that could not be read back; 10004 no memory; 10007
// not an element.

/// Sets an attribute or adds it. Its prefix, if any, must be declared. Declarations cannot be set.
QVX_API uint64_t qvx_xml_set_attribute(qvx_xml_node* element, const char* name, const char* value);

/// Replaces the text of an element; elements in it stay.
QVX_API uint64_t qvx_xml_set_text(qvx_xml_node* element, const char* text);

#endif
