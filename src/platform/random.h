#pragma once

#include <cstddef>

namespace qvx {

/// Fills `out` from the kernel's generator. Throws std::system_error when there is none.
void random_bytes(void* out, size_t size);

template <class Number>
Number random_number() {
  Number number;
  random_bytes(&number, sizeof number);
  return number;
}

}  // namespace qvx
