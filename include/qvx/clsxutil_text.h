#ifndef QVX_CLSXUTIL_TEXT_H
#define QVX_CLSXUTIL_TEXT_H

#include "qvx/clsxutil.h"
#include "qvx/xml.h"

// Reads XML documents from texts and writes them. `component` and `level` say where a call traces, as in
// clsxutil_Tprintf; from level 4 on it also traces its entry and exit.

/// Reads a document, as UTF-8 whatever it declares. With `discard_whitespace` texts of nothing else are left
/// out. Documents with more than 1,000 levels, undeclared prefixes or entities that would have to be fetched
/// are refused. `xml_error` (may be null) receives the parser's error, which clsxutil_getXmlErrStr names.
/// When both `thread` and `mutex` (a pthread_mutex_t) are given, the mutex is held while the text is read.
QVX_API uint64_t clsxutil_XmlLoadDom(const clscb* cb, void* component, uint32_t level, void* thread,
                                     void* mutex, qvx_xml* xml, const char* text, uint32_t length,
                                     uint32_t discard_whitespace, uint32_t* xml_error,
                                     qvx_xml_node** document);

/// Reads a text with one outermost element into a new fragment, which belongs to the document. `encoding` is
/// the name of the text's encoding.
QVX_API uint64_t clsxutil_Text2Frag(qvx_xml* xml, const clscb* cb, qvx_xml_node* document, const char* text,
                                    const char* encoding, uint32_t discard_whitespace,
                                    qvx_xml_node** fragment, uint32_t* xml_error);

// Writers fill a buffer of `*size` bytes, which needs room for the text and its zero byte. `*size` becomes
// the length of the text, without that byte, also when it doesn't fit and the answer is
// CLSXERR_BUFFER_TOO_SMALL; a null buffer asks for the length.

/// Writes the markup of one node; for an element its start tag. `has_children` may be null.
QVX_API uint64_t clsxutil_Node2Text(const clscb* cb, qvx_xml* xml, const qvx_xml_node* node, char* buffer,
                                    uint64_t* size, uint32_t* has_children);

/// Writes a node with all that is in it.
QVX_API uint64_t clsxutil_XML2Text(const clscb* cb, qvx_xml* xml, const qvx_xml_node* node, char* buffer,
                                   uint64_t* size);

/// The same into a new block, which is null for a node without a text. The answer is CLSXERR_BUFFER_TOO_SMALL
/// when `size_hint`, or a text that is longer than that, and 128 more bytes exceed `limit` (0: none). `text`
/// and `length` may be null.
QVX_API uint64_t clsxutil_XML2TextAlloc(const clscb* cb, qvx_xml* xml, const qvx_xml_node* node,
                                        uint64_t size_hint, uint64_t limit, char** text, uint64_t* length);

/// Copies a node with all that is in it into a new document, but no namespace that was declared outside of
/// it: a default one is lost, and prefixes of others are refused. The other arguments are those of
/// clsxutil_XmlLoadDom.
QVX_API uint64_t clsxutil_XmlDomDeepCloneNode(const clscb* cb, void* component, uint32_t level, void* thread,
                                              void* mutex, qvx_xml* xml, const qvx_xml_node* node,
                                              uint32_t* xml_error, qvx_xml_node** document);

/// Traces a node in pieces of 64 characters, with all that is in it when `deep` is not 0. `label` may be
/// null. `indented` has no effect.
QVX_API uint64_t clsxutil_Txml(const clscb* cb, const char* function, void* component, uint32_t level,
                               qvx_xml* xml, const char* label, const qvx_xml_node* node, uint32_t deep,
                               uint32_t indented);

// Documents escape texts when they are written, so callers hand over theirs as they are.

/// Sets `encoded` to null, which says that the text can be used unchanged. `length` may be null.
QVX_API uint64_t clsxutil_EncodeXmlText(const clscb* cb, const char* text, char** encoded, uint32_t* length);

/// Estimates how long a text is at most when it is escaped, and says whether it has to be.
QVX_API uint64_t clsxutil_GetEncodedXmlTextLen(const char* text, uint32_t* length, uint32_t* encoded_length,
                                               uint32_t* needs_encoding);

/// Copies a text unchanged. `output` may be null; then it stays in place. `length` may be null.
QVX_API uint64_t clsxutil_DecodeXmlText(const clscb* cb, const char* text, char* output, uint32_t* length);

#endif
