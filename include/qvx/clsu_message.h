#ifndef QVX_CLSU_MESSAGE_H
#define QVX_CLSU_MESSAGE_H

#include <stdint.h>

#include "qvx/export.h"

// A numbered message with its arguments as one block of bytes, made in one process and turned into text in
// another. The first four bytes are its size.

/// Told once what went wrong.
typedef void (*clsuerrorfn)(void* context, const char* text);

/// Makes a record. Items follow: a type (int), then the value; 0 ends them, 15 are the most. Product and
/// facility may be null for "VOREL". Returns 1 and the record, or 0.
#define CLSU_MESSAGE_NUMBER 1  ///< int
#define CLSU_MESSAGE_TEXT 2    ///< const char*
QVX_API int clsuCreateNLSDataBuf(int32_t number, const char* product, const char* facility, clsuerrorfn error,
                                 void* context, void** record, ...);

/// Writes the message, "facility-number: " before it. `*size` is the size of the buffer and then the length
/// of the text. The record may come from anywhere. The three handles are not used. Returns 1, or 0.
QVX_API int clsuFormatNLSMsgData(const void* record, char* buffer, uint32_t* size, void* language, void* nls,
                                 void* messages, clsuerrorfn error, void* context);

QVX_API void clsuDestroyNLSMsgData(void* record);

#endif
