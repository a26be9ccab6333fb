#pragma once

#include <cstddef>
#include <string_view>

namespace qvx {

/// Length of "YYYY-MM-DD hh:mm:ss.mmm: ".
constexpr size_t kStampLength = 25;

// Both write at `out`, without a terminating zero, and return the end of what they wrote. They need no lock
// and mostly no system call: each thread keeps the text of the current second and of its own number.

/// The local time as a date stamp.
char* put_stamp(char* out);

/// "[number]" of the calling thread: at most 12 characters.
char* put_thread(char* out);

/// Prints "YYYY-MM-DD hh:mm:ss.mmm [number] TEXT" to standard output, for who traces without a log.
void print_stamped(std::string_view text);

}  // namespace qvx
