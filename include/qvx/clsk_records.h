#ifndef QVX_CLSK_RECORDS_H
#define QVX_CLSK_RECORDS_H

// The records of an error stack one by one. Records count from 1, the newest; their parameters from 1 to 8.
// These functions take no null for the stack. The first parameter of what qvx/clsk_err.h records is the
// error's name, or "product:facility:code".

#include "qvx/clsk_err.h"

/// A parameter to record. `value` is the address of the bytes, and for CLSK_PTR and CLSK_SB8 the value
/// itself.
typedef struct clskParm {
  uint32_t type;
  uint32_t length;  ///< without the zero byte that is added to CLSK_RAW and CLSK_ZSTR
  uint64_t value;
} clskParm;

/// Removes all records.
QVX_API void clskces(clskErr* err);

/// Keeps the `count` oldest records. A full stack takes new ones again then.
QVX_API void clskcen(clskErr* err, int count);

/// Adds a record. Parameters from the first one of an unknown type on are ignored. For more than 8 there is
/// no room: then the record is lost.
QVX_API void clskerva(clskErr* err, const clskFac* facility, uint32_t code, uint32_t count,
                      const clskParm* parameters);

/// The same with `more` further parameters in a variable list. Their texts and bytes are cut to 1024. An
/// unknown type there ends the process.
QVX_API void clskpdva(clskErr* err, const clskFac* facility, uint32_t code, uint32_t count,
                      const clskParm* parameters, uint32_t more, va_list list);

/// The number of records.
QVX_API int clskges(const clskErr* err);

// What record `i` says. A record that isn't there gives null or 0.

QVX_API const clskFac* clskgef(const clskErr* err, int i);
QVX_API const char* clskgeprod(const clskErr* err, int i);
QVX_API const char* clskgefac(const clskErr* err, int i);
QVX_API uint32_t clskgec(const clskErr* err, int i);
QVX_API int clskgen(const clskErr* err, int i);  ///< its number of parameters

/// Parameter `j` of record `i`: the address of the bytes and their stored length, for CLSK_PTR the pointer as
/// value, for CLSK_SB8 the number as length. Returns 1, or 0 when there is no such parameter.
QVX_API int clskgep(const clskErr* err, int i, int j, uint32_t* type, uint64_t* length, uint64_t* value);

/// The parameter as text. Returns 0, with the buffer unchanged, when there is none or it doesn't fit: a
/// pointer needs 19 bytes, a number 22. An operating-system error is cut instead, and bytes end before their
/// first zero.
QVX_API int clskgeps(const clskErr* err, int i, int j, char* buffer, uint64_t size);

enum {
  CLSK_NEWEST_ONLY = 1,
  CLSK_ONE_LINE = 2,  ///< blanks between the records in place of line ends
};

/// Writes the stack as text, cut where it must be.
QVX_API void clskbem(const clskErr* err, int flags, char* buffer, uint64_t size);

#endif
