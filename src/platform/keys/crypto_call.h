#pragma once

#include <memory>
#include <stdexcept>
#include <string_view>

#include "platform/fork.h"

namespace qvx {

/// libcrypto refused: bytes that are no key, for instance. Where only memory was missing, std::bad_alloc is
/// thrown instead.
struct CryptoError : std::runtime_error {
  using std::runtime_error::runtime_error;
};

/// Throws std::bad_alloc when there is hardly any memory.
void check_for_memory();

/// Does work that libcrypto may refuse, and once more when it does: where memory is short for a moment, it
/// often says that a password or a key is wrong.
template <class Work>
auto with_second_look(const Work& work) {
  try {
    return work();
  } catch (const CryptoError&) {
    check_for_memory();
  }
  return work();
}

/// Stands around calls into libcrypto. No fork leaves the locks that they take to a child, and what they work
/// with lasts until the process has gone.
class CryptoUse {
 public:
  CryptoUse();

 private:
  const NoFork no_fork_{ForeignCode::crypto};
};

/// The same for calls that may fail. Their thread's list of errors is empty before and after them.
class CryptoCall {
 public:
  CryptoCall();
  ~CryptoCall();
  CryptoCall(const CryptoCall&) = delete;
  CryptoCall& operator=(const CryptoCall&) = delete;

  /// Throws std::bad_alloc if memory was missing since the beginning.
  void check_memory() const;

  /// Throws why a call failed; `what` says what was to be done.
  [[noreturn]] void fail(const char* what) const;

  /// Passes on what a call returned, or fails.
  template <class Result>
  Result must(Result result, const char* what) const {
    if (!(result > Result())) fail(what);
    return result;
  }

 private:
  const CryptoUse use_;
};

template <auto release>
struct Releaser {
  template <class Object>
  void operator()(Object* object) const {
    release(object);
  }
};

/// An object of libcrypto with one owner.
template <class Object, auto release>
using Owned = std::unique_ptr<Object, Releaser<release>>;

inline const unsigned char* bytes_of(std::string_view text) {
  return reinterpret_cast<const unsigned char*>(text.data());
}

/// The encoding of an object, written by one of libcrypto's functions for that.
template <class Bytes, class Object>
Bytes encoded(const CryptoCall& call, int (*write)(const Object*, unsigned char**), const Object* object) {
  Bytes bytes(size_t(call.must(write(object, nullptr), "encode an object")), '\0');
  auto* end = reinterpret_cast<unsigned char*>(bytes.data());
  call.must(write(object, &end), "encode an object");
  return bytes;
}

}  // namespace qvx
