#pragma once

#include <cstdint>

#include "qvx/clsxutil.h"

namespace qvx {

/// The result that stands for an error of the XML parser.
constexpr uint64_t result_of_xml_error(uint32_t error) {
  switch (error) {
    case 0:
    case 706:
      return CLSXERR_OK;
    case 2:
      return CLSXERR_MEMORY;
    case 202:
    case 203:
    case 659:
    case 703:
    case 708:
      return CLSXERR_IO;
    default:
      return CLSXERR_XMLERR;
  }
}

}  // namespace qvx
