#pragma once

#include <cstddef>

namespace qvx {

/// Length of "YYYY-MM-DD hh:mm:ss.mmm: ".
constexpr size_t kStampLength = 25;

// Both write at `out`, without a terminating zero, and return the end of what they wrote. They need no lock
// and mostly no system call: each thread keeps the text of the current second and of its own number.

/// The local time as a date stamp.
char* put_stamp(char* out);

/// "[number]" of the calling thread: at most 12 characters.
char* put_thread(char* out);

}  // namespace qvx
