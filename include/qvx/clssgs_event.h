#ifndef QVX_CLSSGS_EVENT_H
#define QVX_CLSSGS_EVENT_H

#include "qvx/clssgs.h"

// More about a group's events and the end of its members (qvx/clssgs.h).

/// Waits for the next event of a group, `limit` milliseconds or, with -1, for ever. CLSSRET_24 when none
/// came, also after clssgspost; CLSSRET_REFUSED when it tells of a lock that has changed hands since.
QVX_API uint32_t clssgsWait(clssgsgrp* group, int32_t limit, uint32_t* event, void* unused);

/// Takes the last CLSSGS_DATA_CHANGED apart, which may be read several times. Each pointer may be null. A
/// size of 0 leaves its buffer alone; lengths are those of the data. CLSSRET_NOMSG: there was none yet.
QVX_API uint32_t clssgsGetNodeEvent(clssgsgrp* group, uint32_t* event, uint32_t* first_flags,
                                    uint32_t* second_flags, uint32_t* first_value, uint32_t* second_value,
                                    void* first, uint32_t first_size, uint64_t* first_length, void* second,
                                    uint32_t second_size, uint64_t* second_length);

/// Says how this member is to be fenced off. `flags` must be 0. CLSSRET_FAILURE: the daemon doesn't know the
/// member.
QVX_API uint32_t clssgsSetFencing(clssgsgrp* group, uint32_t value, uint32_t mode, uint32_t flags);

#endif
