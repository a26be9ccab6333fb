#pragma once

namespace qvx {

/// How the kernel prefers this process to others.
struct Priority {
  int nice = 0;
  bool is_real_time = false;
};

/// Gives a priority to all threads that the process has and to those that they start. Throws
/// std::system_error.
void set_priority(Priority priority);

}  // namespace qvx
