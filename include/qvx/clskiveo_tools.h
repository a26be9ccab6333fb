#ifndef QVX_CLSKIVEO_TOOLS_H
#define QVX_CLSKIVEO_TOOLS_H

#include "qvx/clskiveo.h"
#include "qvx/registry.h"

// Helpers of the profile service. Texts that are handed out are released with clskiveoFree, unless said
// otherwise.

// Texts
// ----------------------------------------------------------------------------------------------------------

/// Copy a text from the caller's character set, which is UTF-8, for a profile and back. 1 for what is not
/// UTF-8 and for characters that XML can't hold. `length` may be null.
QVX_API uint32_t clskiveou_CurEncToUtf8(clskiveocx* context, const char* text, char** out, uint32_t* length);
QVX_API uint32_t clskiveou_Utf8ToCurEnc(clskiveocx* context, const char* text, char** out, uint32_t* length);

/// Copy a text; null for null. The second one makes a block of at least `size` bytes, and none for an empty
/// text unless `keep_empty` is set.
QVX_API char* clskiveou_lstrdup(const char* text, clskiveocx* context);
QVX_API char* clskiveou_lstrdupmin(const char* text, uint32_t keep_empty, uint64_t* length, uint64_t size,
                                   clskiveocx* context);

/// Splits a text at any of the delimiters. The texts lie in one block behind the array, which ends with
/// null; it's null when there are none. One of the outputs may be null. `slots` has no effect.
QVX_API uint32_t clskiveou_lsttok2argv(clskiveocx* context, const char* text, const char* delimiters,
                                       uint32_t slots, char*** texts, uint32_t* count);

/// The name of a category of file errors, "SLF_NOENT" for -5.
QVX_API const char* clskiveou_slfcat2text(int32_t category);

/// Whether the first `count` bits are set, the lowest bit of each byte first.
QVX_API uint32_t clskiveou_allBitsSet(const uint8_t* bitmap, uint32_t count);

// The process and its surroundings
// ----------------------------------------------------------------------------------------------------------

/// The length of an environment variable's value; -1 when it isn't set or is empty, -2 when it doesn't fit
/// or there is no memory.
QVX_API int32_t clskiveou_GetEnv(const char* name, uint32_t name_length, char* buffer, uint32_t size);

/// What KIVEO_TRACELEVEL says; 0 when it isn't set, 0xFFFFFFFE when it's too long.
QVX_API uint32_t clskiveou_GetEnvTraceLevel(void);

/// Whether the calling user administers the stack.
QVX_API uint32_t clskiveou_isPrivUser(clskiveocx* context, uint32_t* privileged);

/// Joins the name of a directory, with a separator at its end; `under_home` begins it with the folder that
/// the profile service has for this node. `first` and `second` may be null.
QVX_API uint32_t clskiveou_InitFileLoc(clskiveocx* context, uint32_t under_home, const char* first,
                                       const char* second, char* buffer, uint64_t size);

// Lists of resource discovery (qvx/rdl.h). Results are those of qvx/rdret.h.
// ----------------------------------------------------------------------------------------------------------

/// Destroy a list with the operations or the service identifiers that it points to, and set it to null.
QVX_API void clskiveou_rdlDestroyOIL(rdl** list);
QVX_API void clskiveou_rdlDestroySIL(rdl** list);

/// Adds a service identifier, or a copy of it; RDRET_INTR when one that matches is there already.
QVX_API uint32_t clskiveou_rdlAppendSILE(rdl* list, rdsi* identifier, uint32_t copy);

/// Adds a text; RDRET_INTR when it's there already.
QVX_API uint32_t clskiveou_rdlAppendUniqSLE(rdl* list, const char* text, uint32_t ignore_case);

/// Adds copies of all texts of another list.
QVX_API uint32_t clskiveou_rdlCopySL(rdl* source, rdl* target);

/// 1 when both have as many texts and the second one has all of the first.
QVX_API uint32_t clskiveou_rdlCmpSL(rdl* a, rdl* b);

// For rdl_Apply: they answer RDRET_INTR at the element that is looked for, the last one at a text that the
// other list lacks.

QVX_API uint32_t clskiveou_isSI_LEFound(void* identifier, rdl* list, rdle* element);
QVX_API uint32_t clskiveou_isStringLEFound(void* text, rdl* list, rdle* element);
QVX_API uint32_t clskiveou_isIStringLEFound(void* text, rdl* list, rdle* element);
QVX_API uint32_t clskiveou_rdlCmpSLE(void* other_list, rdl* list, rdle* element);

/// Reads an attribute of a daemon's registration. rd_cxStrFree releases the text.
QVX_API uint32_t clskiveou_getRegAttr(clskiveocx* context, rdsi* identifier, const char* name, char** value);

/// Whether an attribute has a value, whatever the case of its letters. Null matches nothing.
QVX_API uint32_t clskiveou_chkRegAttr(clskiveocx* context, rdsi* identifier, const char* name,
                                      const char* value, uint32_t* match);

// Traces of failed calls. `call` may be null.
// ----------------------------------------------------------------------------------------------------------

QVX_API void clskiveou_dumpdrovaerr(clskiveocx* context, const void* security, const char* call,
                                    int32_t code);
QVX_API void clskiveou_dumpxmlerr(clskiveocx* context, qvx_xml* xml, const char* call, int32_t code);
QVX_API void clskiveou_dumppegraerr(clskiveocx* context, qvx_registry* registry, const char* call,
                                    const char* key);
QVX_API void clskiveou_dumprderr(clskiveocx* context, rd_cx* discovery, const char* call, uint32_t code);
QVX_API void clskiveou_dumperr(clskiveocx* context, const char* call, int32_t status);
QVX_API void clskiveou_dumperrtl(clskiveocx* context, const char* call, int32_t status, uint32_t level);

#endif
