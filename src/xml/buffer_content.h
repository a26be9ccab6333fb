#pragma once

#include <string_view>

#include "qvx/clsxbuf.h"

namespace qvx {

/// The bytes in use.
inline std::string_view content(const clsxbuf& buf) { return {buf.buf_clsxbuf, buf.curlen_clsxbuf}; }

/// The block must have room for the zero byte behind them.
inline void set_length(clsxbuf& buf, uint64_t length) {
  buf.curlen_clsxbuf = length;
  buf.buf_clsxbuf[length] = '\0';
}

}  // namespace qvx
