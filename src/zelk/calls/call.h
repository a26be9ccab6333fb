#pragma once

#include <optional>
#include <typeinfo>

#include "qvx/zelk.h"
#include "zelk/core/names.h"
#include "zelk/core/trace.h"
#include "zelk/engine/entries.h"
#include "zelk/engine/library.h"
#include "zelk/engine/memory.h"

namespace qvx::zelk {

/// The frame of every exported function: failures become its code here, once.
class Call {
 public:
  /// `function`: the exported one.
  Call(const char* function, const char* caller, const char* file, uint32_t line, uint32_t flags)
      : work(LibraryContext::silent(), {caller, file, line}), function_(function), flags_(flags) {}

  /// Runs `body`, which answers a code. After a failure `report` writes its line, and then the code is
  /// returned, or thrown if the caller wants that.
  template <class Body, class Report>
  uint32_t run(const Body& body, const Report& report) {
    try {
      const uint32_t result = body();
      if (result == zelkretSuccess) return result;
      ZELK_TRACE_CODE(work, kFieldException, 5, result, "error in wait");  // a time-out or a post
      fail(result, "error in wait");
    } catch (const Failure& failure) {
      fail(failure.code, failure.what());
    } catch (const std::bad_alloc&) {
      fail(zelkretOutOfMemory, "out of memory");
    } catch (const std::system_error& failure) {
      fail(code_of_error(failure.code().value()), failure.what());
    }
    report();
    if (flags_ & ZELK_RETHROW) rethrow();
    return code;
  }

  /// For functions that are only declared.
  uint32_t refuse_as_missing();

  /// The exported function, for its lines.
  Site site(uint32_t line) const { return {function_, "zelk", line}; }

  /// From here on the call is traced as its object's context wants it. The first object counts.
  void aim_at(std::shared_ptr<const LibraryContext> library);

  /// Has failures traced that come before any object is found.
  void aim_at_library();

  Work work;
  uint32_t code = zelkretSuccess;  ///< of the failure

 private:
  void fail(uint32_t failed_code, const char* text);
  void rethrow();

  const char* const function_;
  const uint32_t flags_;
  std::shared_ptr<const LibraryContext> library_;
  bool is_aimed_ = false;
  std::string text_;
};

/// Refuses an object that is being destroyed.
void check_living(const Work& work, const Object& object);

/// A caller's handle and the object that it leads to, which stays in the table as long as this lives.
class FoundObject {
 public:
  explicit FoundObject(uint64_t handle) : handle_(handle) {}
  FoundObject(const FoundObject&) = delete;
  ~FoundObject();

  /// The object, or else the handle.
  std::string text() const;
  const void* pointer() const { return use_.get(); }

 protected:
  void look_up(Call& call, bool may_be_dying, bool is_post);

  const uint64_t handle_;
  Use use_;
  bool is_post_ = false, is_inside_ = false;
};

template <class Kind>
class Found : public FoundObject {
 public:
  using FoundObject::FoundObject;

  /// Refused when there is no such object, or one of another kind.
  void look_up(Call& call, bool may_be_dying = false, bool is_post = false) {
    FoundObject::look_up(call, may_be_dying, is_post);
    object_ = cast(use_.get());
    if (!object_) {
      refuse(call.work, zelkretInvalidObject, "object %p does not contain type %s", pointer(), Kind::kName);
    }
  }
  void look_up_if_given(Call& call) {
    if (handle_) look_up(call);
  }

  Kind& operator*() const { return *object_; }
  Kind* operator->() const { return object_; }
  std::shared_ptr<Kind> shared() const {
    return object_ ? std::static_pointer_cast<Kind>(use_.object()) : nullptr;
  }

 private:
  /// Most kinds have nothing derived from them: then a comparison will do.
  static Kind* cast(Object* object) {
    if constexpr (std::is_final_v<Kind>)
      return typeid(*object) == typeid(Kind) ? static_cast<Kind*>(object) : nullptr;
    return dynamic_cast<Kind*>(object);
  }

  Kind* object_ = nullptr;
};

/// Holds the lock of the object that a call is on, for the exported function. Refused when another thread has
/// destroyed the object meanwhile.
class LockedForCall : public Locked {
 public:
  LockedForCall(Call& call, Object& object, uint32_t line) : Locked(call.work, object, call.site(line)) {
    check_living(call.work, object);
  }
};

}  // namespace qvx::zelk

// The lines of exported functions: what a call begins with, and how it failed. Arguments are evaluated only
// when the line is wanted.
#define ZELK_STARTED(call, ...) \
  ZELK_WRITE(trace, (call).work, kFieldCalls, 5, (call).site(__LINE__), "started with " __VA_ARGS__)
#define ZELK_FAILED_AT(call, level, format, ...)                                \
  ZELK_WRITE(trace, (call).work, kFieldException, level, (call).site(__LINE__), \
             "EXCEPTION[ ret %s ]  " format, code_text((call).code).c_str() __VA_OPT__(, ) __VA_ARGS__)
#define ZELK_FAILED(call, ...) ZELK_FAILED_AT(call, 2, __VA_ARGS__)
