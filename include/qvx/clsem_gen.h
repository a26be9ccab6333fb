#ifndef QVX_CLSEM_GEN_H
#define QVX_CLSEM_GEN_H

#include <stdarg.h>

#include "qvx/clsem.h"
#include "qvx/clsk_err.h"
#include "qvx/slos.h"

// Messages: a header and a text, from the catalogue (nls) or with a format of the caller's (fmt).
//
// A header is a text in which words stand for parts of the message: Prod, Pre, Fac, Msgid, SevNum, SevLetter,
// SevEnglish, SevNLS, Druid, yyyy, yy, mon, mm, dd, hh24, hh, mi, ss, f to fffffff, AM, PM, Proc, Pid, Tid,
// Host. The Enum forms take the number of a style instead.
//
// The time may be null (now), and so may the header, language and territory, the druid (an id that the word
// of that name shows), and the line function.
//
// The message goes into the buffer; with a line function it goes there line by line, each time through the
// buffer. `length` (may be null) is that of the text left in the buffer. Severity 0 takes the catalogue's
// own. A message that the catalogue lacks, and arguments that the text doesn't ask for, are no failure: the
// text says so and shows the arguments. Results:

#define CLSEM_OK 0u
#define CLSEM_TOO_SHORT 2u  ///< the buffer; it is empty then, or has the errors of a stack that fit
#define CLSEM_BAD_FLAGS 3u
#define CLSEM_NO_MESSAGE 4u  ///< of clsem_getMsgStr only

#define CLSEM_WRAP 1u            ///< a line that doesn't fit goes to the line function in pieces
#define CLSEM_HDR_EVERY_LINE 2u  ///< not together with the next one
#define CLSEM_INDENT 4u
#define CLSEM_ONE_LINE 8u

typedef struct clsemtime {
  int16_t year, month, day, hour, minute, second, millisecond, unused;
} clsemtime;

typedef void (*clsemline)(void* context, char* line);

/// Arguments come as items: a type (int), then the value; CLSEM_END is the last. Numbers must have 64 bits.
#define CLSEM_END 0
#define CLSEM_NUMBER 1    ///< int64_t
#define CLSEM_ADDRESS 23  ///< void*
#define CLSEM_TEXT 25     ///< const char*
#define CLSEM_BYTES 30    ///< const char*, const uint32_t* length

/// The same as a list.
typedef struct clsemitem {
  int type;
  int64_t number;
  const void* address;  ///< of a text, of bytes, or the address itself
  uint32_t length;      ///< of bytes
} clsemitem;

typedef struct clsemitems {
  const clsemitem* items;
  uint32_t count;
} clsemitems;

QVX_API uint32_t clsem_nlsLSFGen(clsemcx* context, const clsemtime* time, const char* header, uint32_t flags,
                                 const char* language, const char* territory, const char* product,
                                 const char* facility, uint32_t number, uint32_t severity, const char* druid,
                                 char* buffer, size_t size, size_t* length, clsemline line,
                                 void* line_context, ...);
QVX_API uint32_t clsem_nlsLSFVAGen(clsemcx* context, const clsemtime* time, const char* header,
                                   uint32_t flags, const char* language, const char* territory,
                                   const char* product, const char* facility, uint32_t number,
                                   uint32_t severity, const char* druid, char* buffer, size_t size,
                                   size_t* length, clsemline line, void* line_context, va_list items);
QVX_API uint32_t clsem_nlsLSFEnum(clsemcx* context, const clsemtime* time, uint32_t style, uint32_t flags,
                                  const char* language, const char* territory, const char* product,
                                  const char* facility, uint32_t number, uint32_t severity, const char* druid,
                                  char* buffer, size_t size, size_t* length, clsemline line,
                                  void* line_context, ...);
QVX_API uint32_t clsem_nlsLSFDescGen(clsemcx* context, const clsemtime* time, const char* header,
                                     uint32_t flags, const char* language, const char* territory,
                                     const char* product, const char* facility, uint32_t number,
                                     uint32_t severity, const char* druid, char* buffer, size_t size,
                                     size_t* length, clsemline line, void* line_context,
                                     const clsemitems* items);

/// An operating-system error, and a whole error stack with the newest error first.
QVX_API uint32_t clsem_nlsSLOSGen(clsemcx* context, const clsemtime* time, const char* header, uint32_t flags,
                                  const char* language, const char* territory, const char* druid,
                                  char* buffer, size_t size, size_t* length, clsemline line,
                                  void* line_context, const slosError* error);
QVX_API uint32_t clsem_nlsCLSKErrGen(clsemcx* context, const clsemtime* time, const char* header,
                                     uint32_t flags, const char* language, const char* territory,
                                     const char* druid, char* buffer, size_t size, size_t* length,
                                     clsemline line, void* line_context, const clskErr* stack);

/// The format knows %s, %d, %u and %%.
QVX_API uint32_t clsem_fmtLSFGen(clsemcx* context, const clsemtime* time, const char* header, uint32_t flags,
                                 char* buffer, size_t size, size_t* length, clsemline line,
                                 void* line_context, const char* format, ...);
QVX_API uint32_t clsem_fmtLSFVAGen(clsemcx* context, const clsemtime* time, const char* header,
                                   uint32_t flags, char* buffer, size_t size, size_t* length, clsemline line,
                                   void* line_context, const char* format, va_list items);
QVX_API uint32_t clsem_fmtLSFEnum(clsemcx* context, const clsemtime* time, uint32_t style, uint32_t flags,
                                  char* buffer, size_t size, size_t* length, clsemline line,
                                  void* line_context, const char* format, ...);
QVX_API uint32_t clsem_fmtLSFDescGen(clsemcx* context, const clsemtime* time, const char* header,
                                     uint32_t flags, char* buffer, size_t size, size_t* length,
                                     clsemline line, void* line_context, const char* format,
                                     const clsemitems* items);

/// With a line function the text may be longer than the buffer, up to 65534 characters.
QVX_API uint32_t clsem_fmtPrintfGen(clsemcx* context, const clsemtime* time, const char* header,
                                    uint32_t flags, char* buffer, size_t size, size_t* length, clsemline line,
                                    void* line_context, const char* format, ...) QVX_PRINTF(10, 11);
QVX_API uint32_t clsem_fmtPrintfVAGen(clsemcx* context, const clsemtime* time, const char* header,
                                      uint32_t flags, char* buffer, size_t size, size_t* length,
                                      clsemline line, void* line_context, const char* format,
                                      va_list arguments) QVX_PRINTF(10, 0);
QVX_API uint32_t clsem_fmtPrintfEnum(clsemcx* context, const clsemtime* time, uint32_t style, uint32_t flags,
                                     char* buffer, size_t size, size_t* length, clsemline line,
                                     void* line_context, const char* format, ...) QVX_PRINTF(10, 11);

/// The text of a message as it stands in the catalogue, cut to the buffer; CLSEM_NO_MESSAGE with a text that
/// says so.
QVX_API uint32_t clsem_getMsgStr(clsemcx* context, const char* language, const char* territory,
                                 const char* product, const char* facility, uint32_t number, char* buffer,
                                 size_t size);

#endif
