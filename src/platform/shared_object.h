#pragma once

#include <dlfcn.h>

#include <memory>
#include <string>

#include "platform/look_up.h"

namespace qvx {

/// A library that is loaded while the process runs.
class SharedObject {
 public:
  /// `name`: a path, or a file in one of the system's library folders.
  explicit SharedObject(const std::string& name) {
    const LookUp call;
    handle_.reset(::dlopen(name.c_str(), RTLD_NOW | RTLD_LOCAL));
  }

  bool is_loaded() const { return handle_ != nullptr; }

  /// A function or variable of the library; null when it has none of that name.
  void* find(const char* name) const { return ::dlsym(handle_.get(), name); }

 private:
  struct Close {
    void operator()(void* handle) const {
      const LookUp call;
      ::dlclose(handle);
    }
  };

  std::unique_ptr<void, Close> handle_;
};

}  // namespace qvx
