#pragma once

#include <atomic>
#include <cstdarg>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <tuple>
#include <vector>

#include "base/assertion.h"
#include "base/exception_layer.h"
#include "diag/tracer.h"
#include "platform/clock.h"
#include "platform/handle_table.h"
#include "qvx/clsd_component.h"
#include "qvx/clsk.h"
#include "qvx/rd.h"

namespace qvx::rd {

class Provider;
struct Element;
struct List;

struct DeleteErrors {
  void operator()(clskErr* errors) const { clskErrDelete(errors); }
};
using Errors = std::unique_ptr<clskErr, DeleteErrors>;

/// What a caller did wrong, or what can't be: the text goes to standard error and the process ends.
[[noreturn]] void stop_process(const std::string& text);

/// What stands behind an rd_cx. It owns everything that is made with it, and one thread drives it; only the
/// flags and the error record may be used by others. The error record, with those of the providers, has a
/// lock of its own, and nobody is told anything with it held.
class Context : public std::enable_shared_from_this<Context> {
 public:
  using Handle = rd_cx;
  static constexpr char kNull[] = "FILE:rd LINE:581 ID:invalid RD context tag";
  static constexpr const char* kInvalid = kNull;

  Context(void* user, uint32_t flags, uint32_t trace_level, const rdcb* callbacks);
  Context(const Context&) = delete;
  ~Context();

  /// Makes the context's own lists and starts the providers.
  uint32_t open();

  /// Memory that belongs to the caller.
  char* copy(std::string_view text) const;
  char* copy(const char* text) const { return text ? copy(std::string_view(text)) : nullptr; }
  void release(void* memory) const { callbacks.freef(callbacks.memctx, memory); }

  uint32_t trace_level() const { return log_level_of(component); }
  void trace(const char* function, uint32_t level, const char* format, ...) QVX_PRINTF(4, 5);
  uint32_t vtrace(const char* function, uint32_t level, const char* format, va_list arguments)
      QVX_PRINTF(4, 0);
  void error_line(const char* function, const char* format, ...) const QVX_PRINTF(3, 4);
  uint32_t verror_line(const char* function, const char* format, va_list arguments) const QVX_PRINTF(3, 0);

  /// Ends the process with an error line.
  [[noreturn]] void stop(const char* function, const char* format, ...) const QVX_PRINTF(3, 4);

  /// Records an error with the parameters that its message takes, and answers its number.
  template <class... Parameters>
  uint32_t record(const char* location, uint32_t number, const Parameters&... parameters) {
    trace_recording("RDE", location, number, sizeof...(parameters));
    std::unique_lock lock(mutex_);
    write(errors_, "RDE", location, number, parameters...);
    recorded(errors_, std::move(lock));
    return number;
  }
  /// The same for an error of a provider (or of none), which is named in a record of its own.
  template <class... Parameters>
  uint32_t record_for(Provider* provider, const char* facility, const char* location, uint32_t number,
                      const Parameters&... parameters) {
    trace_recording(facility, location, number, sizeof...(parameters));
    std::unique_lock lock(mutex_);
    Errors& errors = errors_of(provider, location);
    write(errors, facility, location, number, parameters...);
    recorded(errors, std::move(lock));
    return number;
  }
  void clear_errors();
  const char* error_text();

  /// All that was recorded: here, by providers that aren't ready, or else on the thread. `message` heads it
  /// and 0 is none; its parameter may be null when it takes none. Null when there is nothing.
  Errors all_errors(uint32_t message, const char* parameter, bool with_providers);

  /// The errors that a destructor must not lose.
  Errors take_errors();
  void put_back(Errors errors);

  /// Turns a failure into what the caller asked for: its code, or an error that is thrown.
  uint32_t rd_vProcessRetval(uint32_t message, bool with_providers, uint32_t result, const char* parameter);

  void wait(uint32_t milliseconds);

  rd_cx* handle = nullptr;
  void* const user;
  uint32_t flags;
  rdcb callbacks;
  clsdcid* component;
  const ExceptionLayer exception_layer;  // outlives all errors below
  std::atomic<bool> stopped = false, looping = false, loop_stopped = false;
  std::atomic<bool> caller_has_left = false;  // from a callback: nothing of his is called any more
  bool working = false;                       // rd_cxWork is under way
  uint32_t handling_error = 0;
  uint32_t (*clock)() = tick_ms;

  List *elements = nullptr, *lists = nullptr, *identifiers = nullptr, *instances = nullptr,
       *universes = nullptr, *protocols = nullptr, *provider_elements = nullptr;
  std::vector<List*> unlisted;  // lists that aren't in the list of lists
  std::vector<std::shared_ptr<Provider>> providers;

 private:
  static auto item(const char* text) { return std::tuple<int, const char*>(CLSK_ZSTR, text); }
  static auto item(const std::string& text) { return item(text.c_str()); }
  static auto item(int64_t number) { return std::tuple<int, int64_t>(CLSK_SB8, number); }

  template <class... Parameters>
  static void write(Errors& errors, const char* facility, const char* location, uint32_t number,
                    const Parameters&... parameters) {
    if (!errors) errors.reset(clskErrCreate());
    std::apply(
        [&](auto... items) {
          clskErrRecordCode(errors.get(), "ruvo", facility, location, location, number, sizeof...(parameters),
                            items...);
        },
        std::tuple_cat(item(parameters)...));
  }
  void trace_recording(const char* facility, const char* location, uint32_t number, size_t parameters);
  /// Gives the lock back and tells what was recorded.
  void recorded(const Errors& errors, std::unique_lock<std::mutex> lock);
  void check_lists() const;

  // These are called with the lock held.
  Errors& errors_of(Provider* provider, const char* location);
  void drop_errors();
  Errors rd_CreateCLSKErrorVA(uint32_t message, const char* parameter, bool with_providers);

  std::mutex mutex_;
  Errors errors_;
  std::string error_text_;
  bool checking_ = false;
};

/// The object behind a caller's handle, kept alive; an invalid one ends the process.
template <class Object>
std::shared_ptr<Object> look_up(const typename Object::Handle* handle) {
  auto object = HandleTable<typename Object::Handle, Object>::only().find(handle);
  if (!object) stop_process(handle ? Object::kInvalid : Object::kNull);
  return object;
}

/// Runs the body of an exported function on the object behind its handle. Without memory the process ends.
template <class Object, class Body>
auto with(const typename Object::Handle* handle, Body body) {
  try {
    const auto object = look_up<Object>(handle);
    std::shared_ptr<Context> context;  // a caller's function may end it
    if constexpr (requires { object->context; }) context = object->context->weak_from_this().lock();
    return body(*object);
  } catch (const std::bad_alloc&) {
    out_of_memory("rdAlloc");
  }
}

/// The same for calls that begin with a clean error record and may throw their failures.
template <class Body>
uint32_t entry(rd_cx* handle, uint32_t message, bool with_providers, const char* parameter, Body body) {
  return with<Context>(handle, [&](Context& context) {
    context.clear_errors();
    return context.rd_vProcessRetval(message, with_providers, body(context), parameter);
  });
}

}  // namespace qvx::rd
