#ifndef QVX_SKGXN_H
#define QVX_SKGXN_H

#include <stddef.h>
#include <stdint.h>

#include "qvx/export.h"
#include "qvx/slos.h"

// A vendor's cluster manager. Its library is the one that the text "CMDLL" below "SOFTWARE\QUARVEX\OSD7k" in
// the machine's registry names. skgxnever, skgxnqtsz and skgxnload load it, once in a process; it must have
// all 17 routines and speak version 2 of the interface. Before that, and for good when it doesn't or when
// none is named, every call fails with category 0x4E2F4156 in its error record. What can't be read or loaded
// just now is tried again by the next of these three.
//
// The calls hand their arguments on to a routine of the library, those without a name as they are, and answer
// what it answers: 1 for success and 0 for failure unless said otherwise. They take no lock; the contexts of
// qvx/clsss.h call one after the other.

#define SKGXN_NOT_THERE 0x4E2F4156

/// 1 when the library is loaded.
QVX_API int skgxnload(void);

/// CMGetVersionInfo: `wanted` and `own` are pairs of major and minor version.
QVX_API int skgxnever(slosError* error, const uint32_t* wanted, uint32_t* own, char* text, size_t size,
                      void* last);

/// CMGetDataTypeSize: the size of a vendor context (type 1), of a member context (2), or of type 3.
QVX_API uint32_t skgxnqtsz(slosError* error, uint32_t type, void* a, void* b);

/// CMGetAttributeValue: 2 is the member limit of groups. -1 when there is no such value.
QVX_API int32_t skgxnqat(slosError* error, void* context, uint32_t attribute, void* a, void* b);

/// CMInitContext. The caller provides the memory.
QVX_API int skgxncin(slosError* error, void* context, const void* functions, void* functions_context, void* a,
                     void* b);

/// CMDeleteContext, by the thread that made the context. For any other one it does nothing and answers 1.
QVX_API int skgxncdel(slosError* error, void* context, void* a, void* b);

/// Ends all contexts that a thread has made. `thread`: as the kernel numbers it.
QVX_API void skgxnthread(uint32_t thread);

/// CMTrace
QVX_API int skgxntrace(slosError* error, void* context, uint32_t level, void* a);

/// CMGetNodeNum: of this node.
QVX_API int skgxnqcnum(slosError* error, void* context, uint32_t* node, void* a, void* b);

/// CMGetNodeName. `length` is that of the buffer, then of the name.
QVX_API int skgxnqname(slosError* error, void* context, uint32_t node, char* buffer, uint32_t size,
                       uint64_t* length, void* a, void* b);

/// The number of the node with that name, whatever its case. Category 7 when there is none.
QVX_API int skgxnqanum(slosError* error, void* context, const char* name, uint32_t* node);

/// CMGetNodeList
QVX_API int skgxnqvnds(slosError* error, void* context, void* a, void* b, uint64_t* size, void* c, void* d);

/// CMGetPgrpList: which members a group has. `map` leads to the buffer.
QVX_API int skgxnqgrp(slosError* error, void* context, const char* group, uint8_t* const* map, void* a,
                      void* b);

/// CMGroupJoin. Flags: 1 no notification, 2 `group_size` is given.
QVX_API int skgxnreg(slosError* error, void* context, const char* group, uint32_t* member,
                     const void* private_data, uint32_t private_size, const void* public_data,
                     uint32_t public_size, void* member_context, uint32_t* group_size, uint32_t flags);

/// CMGroupExit
QVX_API int skgxndrg(slosError* error, void* member_context, void* a, void* b);

/// CMGroupRegister and CMGroupDeregister
QVX_API int skgxnsrg(slosError* error, void* a, void* b, void* c, void* d, void* e, void* f);
QVX_API int skgxnsdr(slosError* error, void* a, void* b, void* c);

/// CMGroupGetStatus: answers one bit for what happened, 1 to 16, or 0 for nothing and without a cluster
/// manager; what is above 16 or has several bits is the library's own result. `maps` begins with a pointer to
/// the buffer for the members, and `limit` counts in 10 milliseconds.
QVX_API uint32_t skgxnpstat(slosError* error, void* member_context, uint8_t* const* maps, uint32_t limit,
                            void* a, void* b);

/// CMGetMemberPrivateInfo and CMGetMemberPublicInfo: a member's data. `length` is that of the buffer, then of
/// the data. Category 6 when the buffer is too small, 7 when there is no such member.
QVX_API int skgxnprdata(slosError* error, void* member_context, uint32_t member, void* buffer, uint32_t size,
                        uint64_t* length, void* a, void* b);
QVX_API int skgxnpbdata(slosError* error, void* context, const char* group, uint32_t member, void* buffer,
                        uint32_t size, uint64_t* length, void* a, void* b);

#endif
