#ifndef QVX_CLSXDSIG_H
#define QVX_CLSXDSIG_H

#include "qvx/clsxsec.h"
#include "qvx/xml.h"

// Signatures inside XML documents, each over the whole document that holds it ("enveloped" signatures of the
// W3C). To sign: add a template, find it, fill it. To verify: find the signature and check it, with a key
// that is trusted already; what the document says about keys is not read.
//
//   clsxdsig_UtilUnsign(xml, document);
//   clsxdsig_AddEnvlpdRSASha1Templ(xml, cb, document, NULL, 0);
//   clsxdsig_UtilGet1stSignature(xml, document, &signature, NULL);
//   clsxdsig_CKSign(context, &key, signature);
//
// Here `cb` can be clskgcbGetDefaultCallbacks(), `context` comes from clsxdsig_Init, and `key` is a record of
// qvx/clsxsec.h. examples/signed_document.c is a whole program.

/// Settings and trace of signatures. One thread at a time may use a context.
typedef struct clsxdsigctx clsxdsigctx;

/// `flags` up to 0x7f are handed to clsxsec_Init. `xml` may be null. Traces go to the diagnostic component
/// CLSXSIG, up to `level`. `trace_flags` and `unused` have no effect.
QVX_API uint64_t clsxdsig_Init(const clscb* cb, uint32_t flags, uint32_t level, uint32_t trace_flags,
                               qvx_xml* xml, void* unused, clsxdsigctx** context);

/// Sets the caller's pointer to null. Always 0.
QVX_API uint64_t clsxdsig_Term(clsxdsigctx** context);

/// Changes the level of that component. Always 0.
QVX_API uint64_t clsxdsig_SetLevels(clsxdsigctx* context, uint32_t level, uint32_t trace_flags);

/// "CLSXDSIG 1.0"
QVX_API const char* clsxdsig_Version(void);

/// What a check found. It counts only when the call answers 0.
enum {
  CLSXDSIG_UNDEFINED = 0,  ///< nothing: the signature names a method that signs nothing
  CLSXDSIG_VALID = 1,
  CLSXDSIG_INVALID = 2
};

// Calls with a security context (`clsxsec`) use its keys, the others a key record. CLSXERR_WRONG_NODE is the
// answer for an element that is no sound signature or holds what could pass for a part of the document,
// CLSXERR_BAD_TRANSFORM for an unknown algorithm, CLSXERR_UNIMPLEMENTED for signatures over anything but the
// whole document.
//
// Comments are signed only by transforms that keep them ("#Cmnts"), and a document type by none. So
// CLSXERR_WRONG_NODE is also the answer, for both signing and checking, where an unsigned comment cuts a text
// in two; and for checking where a document type declares identifiers, which no written document has. But
// anybody can put a comment in front of a text, or a text into a CDATA section: look for the first child that
// is a text or CDATA section (qvx_xml_type) and not blank.

/// Fill in the digests and the signature value. After a failure the signature may be half filled in.
QVX_API uint64_t clsxdsig_Sign(clsxdsigctx* context, clsxsecctx* security, qvx_xml_node* signature);
QVX_API uint64_t clsxdsig_CKSign(clsxdsigctx* context, const clsxsecCK* key, qvx_xml_node* signature);

/// `result` may be null. The document is as before when they return, but no other thread may look at it
/// meanwhile.
QVX_API uint64_t clsxdsig_Verify(clsxdsigctx* context, clsxsecctx* security, qvx_xml_node* signature,
                                 uint32_t* result);
QVX_API uint64_t clsxdsig_CKVerify(clsxdsigctx* context, const clsxsecCK* key, qvx_xml_node* signature,
                                   uint32_t* result);

/// Adds an empty signature (RSA with SHA-1) as the last child of `parent`, or of the document element without
/// one. Unless `inclusive` is set, it uses the exclusive canonical form, with all prefixes that the document
/// declares. That form leaves out a default namespace which is declared on an element with a prefix: it can
/// be changed without harm to the signature.
QVX_API uint64_t clsxdsig_AddEnvlpdRSASha1Templ(qvx_xml* xml, const clscb* cb, qvx_xml_node* document,
                                                qvx_xml_node* parent, uint32_t inclusive);

/// Finds the first signature in a node and removes all others. `count` receives how many there were. Both may
/// be null. Always 0.
QVX_API uint64_t clsxdsig_UtilGet1stSignature(qvx_xml* xml, qvx_xml_node* node, qvx_xml_node** signature,
                                              uint32_t* count);

/// Removes all signatures in a node. 1 when there were any.
QVX_API uint64_t clsxdsig_UtilUnsign(qvx_xml* xml, qvx_xml_node* node);

#endif
