#pragma once

#include "qvx/rdl.h"

namespace qvx::rd {

uint32_t rdFmtSI(void* argument, rdl* list, rdle* element);
uint32_t rdFmtUniv(void* argument, rdl* list, rdle* element);
uint32_t rdFmtProto(void* argument, rdl* list, rdle* element);
uint32_t rdp_Format(void* argument, rdl* list, rdle* element);

}  // namespace qvx::rd
