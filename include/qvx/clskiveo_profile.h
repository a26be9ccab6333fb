#ifndef QVX_CLSKIVEO_PROFILE_H
#define QVX_CLSKIVEO_PROFILE_H

#include <stdarg.h>

#include "qvx/clskiveo.h"
#include "qvx/clsxutil_dom.h"

// Profiles. One has a text, a document, or both; each is made from the other when it's asked for, and what is
// handed out of one holds until the profile is next changed. One thread at a time may use a profile.
//
//   <kp:Kiveo-Profile xmlns:kp="..." ProfileSequence="7" ClusterName="..." ClusterUId="...">
//     <kp:Network-Profile>...</kp:Network-Profile>     see qvx/clskiveo_network.h
//     <sp:CSS-Profile id="css" DiscoveryString="..."/> sections of single components
//     <ds:Signature>...</ds:Signature>
//   </kp:Kiveo-Profile>
//
// Calls without a profile answer 1.

/// Namespaces of the document element with the networks, and of the other sections.
#define CLSKIVEO_PROFILE_URI "http://xmlns.quarvex/2005/11/kiveo-profile"
#define CLSKIVEO_SECTION_URI "http://xmlns.quarvex/kiveo/2005/11/kiveo-profile"

typedef struct clskiveop clskiveop;

/// Makes an empty profile.
QVX_API uint32_t clskiveo_makeProfile(clskiveocx* context, clskiveop** profile);
QVX_API uint32_t clskiveo_profileClone(clskiveop* profile, clskiveop** copy);
QVX_API uint32_t clskiveo_profileDestroy(clskiveop* profile);
QVX_API clskiveocx* clskiveo_profileGetKiveoCx(clskiveop* profile);  ///< null without a profile

// Text and document. 27 for a text that is no XML; it can still be read back. 1 for a document whose text is
// longer than 1 MiB.

/// Null and the empty text leave the profile empty; so does no document.
QVX_API uint32_t clskiveo_profileSetXmlText(clskiveop* profile, const char* text);
QVX_API uint32_t clskiveo_profileSetXmlDom(clskiveop* profile, const qvx_xml_node* document);

/// The buffer must hold the text and a zero byte.
QVX_API uint32_t clskiveo_profileGetXmlText(clskiveop* profile, char* buffer);
QVX_API uint32_t clskiveo_profileGetXmlTextLen(clskiveop* profile, uint32_t* length);

/// The profile's own text.
QVX_API uint32_t clskiveo_profileGetXmlTextRef(clskiveop* profile, const char** text, uint32_t* length);

/// The profile's own document. Whoever changes it says so with clskiveo_profileSyncXmlText.
QVX_API uint32_t clskiveo_profileGetXmlDom(clskiveop* profile, qvx_xml_node** document);
QVX_API uint32_t clskiveo_profileSyncXmlText(clskiveop* profile);

/// Whether the document was changed since it was read, set or signed.
QVX_API uint32_t clskiveo_profileIsAltered(clskiveop* profile);

// The version: a number that begins anew behind 4294967295, so 5 is newer than 4294967290. Outputs may be
// null. 27 for a profile without one.

/// The text is the profile's own in the first call, a copy (clskiveoFree) in the second.
QVX_API uint32_t clskiveo_profileGetSequenceRef(clskiveop* profile, const char** text, uint32_t* value);
QVX_API uint32_t clskiveo_profileGetSequence(clskiveop* profile, char** text, uint32_t* value);

/// 25 for the same version, 29 for an older one.
QVX_API uint32_t clskiveo_profileSetSequence(clskiveop* profile, const char* text);
QVX_API uint32_t clskiveo_profileIncrSequence(clskiveop* profile);

/// Negative when the first profile has the older version, or none.
QVX_API int32_t clskiveo_profileCompare(clskiveop* a, clskiveop* b);

// Values
// ----------------------------------------------------------------------------------------------------------
//
// A path of steps that a null pointer ends names an element. It begins with the document element itself, or
// with any element below it; each step goes to one that lies in the last one:
//
//   const clsxutil_step css = {"CSS-Profile", 11, CLSKIVEO_SECTION_URI, sizeof CLSKIVEO_SECTION_URI - 1, 0};
//   clskiveo_profileGetXmlAttrVal(profile, &text, NULL, "DiscoveryString", &css, NULL);
//
// 5 when there is no such element or attribute.

/// The element, or null.
QVX_API qvx_xml_node* clskiveo_profileGetXmlElem(clskiveop* profile, ...) __attribute__((sentinel));

/// The value of an attribute: the profile's own text, or a copy (clskiveoFree). `length` and the text may be
/// null.
QVX_API uint32_t clskiveo_profileGetXmlAttrValRef(clskiveop* profile, const char** value, uint32_t* length,
                                                  const char* name, ...) __attribute__((sentinel));
QVX_API uint32_t clskiveo_profileGetXmlAttrValVA(clskiveop* profile, const char** value, uint32_t* length,
                                                 const char* name, va_list path);
QVX_API uint32_t clskiveo_profileGetXmlAttrVal(clskiveop* profile, char** value, uint32_t* length,
                                               const char* name, ...) __attribute__((sentinel));

/// Sets an attribute, or removes it when the value is null. A missing section of a name that is known
/// ("CSS-Profile", "Dorvo-Profile", "Pegra-Profile", "Network") is made when the document declares a prefix
/// for its namespace.
QVX_API uint32_t clskiveo_profileSetXmlAttrVal(clskiveop* profile, const char* value, const char* name, ...)
    __attribute__((sentinel));

/// Sets the text of an element.
QVX_API uint32_t clskiveo_profileSetXmlElemVal(clskiveop* profile, const char* value, ...)
    __attribute__((sentinel));

#endif
