#pragma once

#include <exception>
#include <string>

#include "qvx/zelk_codes.h"
#include "zelk/core/work.h"

namespace qvx::zelk {

/// How failures travel inside: a zelkret code, its text, and errno if a system call failed. Time-outs and
/// posts are no failures.
class Failure : public std::exception {
 public:
  Failure(uint32_t code, std::string text, int error = 0)
      : code(code), error(error), text_(std::move(text)) {}
  const char* what() const noexcept override { return text_.c_str(); }

  const uint32_t code;
  const int error;

 private:
  std::string text_;
};

/// The work of a call, and where it is refused.
struct WorkAt {
  WorkAt(const Work& work, const char* func = __builtin_FUNCTION(), const char* file = __builtin_FILE(),
         uint32_t line = __builtin_LINE())
      : work(work), site{func, file, line} {}

  /// In an exported function: its lambdas have no name of their own.
  template <class Call>
  requires requires(const Call& call) { call.site(0); }
  WorkAt(const Call& call, uint32_t line = __builtin_LINE()) : work(call.work), site(call.site(line)) {}

  const Work& work;
  const Site site;
};

/// Traces the text at level 2 and throws it.
[[noreturn]] void refuse(const WorkAt& at, uint32_t code, const char* format, ...) QVX_PRINTF(3, 4);

/// The code of the transports (szelkret) for an errno.
uint32_t szelkret_of(int error);

/// A code of the transports as one of the library.
uint32_t zelkConvertSret(uint32_t code);

inline uint32_t code_of_error(int error) { return zelkConvertSret(szelkret_of(error)); }

}  // namespace qvx::zelk
