#pragma once

namespace qvx {

/// For threads that nobody waits for: as long as one has something of a library to destroy, the C library
/// doesn't unload that.
inline void keep_library_loaded() {
  struct Anchor {
    ~Anchor() {}
  };
  static thread_local Anchor anchor;
}

}  // namespace qvx
