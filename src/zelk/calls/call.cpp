#include "zelk/calls/call.h"

#include "base/exception_layer.h"
#include "qvx/clsk.h"

namespace qvx::zelk {

void Call::aim_at(std::shared_ptr<const LibraryContext> library) {
  if (std::exchange(is_aimed_, true)) return;
  library_ = std::move(library);
  work.library = library_.get();
}

void Call::aim_at_library() {
  if (is_aimed_) return;
  const auto started = library();
  if (!started) return;
  library_ = started->first ? started->first->library : started->diagnostics.library_context();
  work.library = library_.get();
}

uint32_t Call::refuse_as_missing() {
  fail(zelkretNotImplemented, "function not implemented");
  if (!(flags_ & ZELK_RETHROW)) return code;
  ZELK_TRACE_CODE(work, kFieldException, 2, code, "function not implemented");
  rethrow();
  return code;
}

void Call::fail(uint32_t failed_code, const char* text) {
  code = failed_code;
  if (!(flags_ & ZELK_RETHROW)) return;
  try {
    text_ = text;
  } catch (const std::bad_alloc&) {  // the code has to do
  }
}

/// Only when it is thrown can somebody see the record.
void Call::rethrow() {
  const StartedLayer layer;
  if (!layer) return;
  char name[256];
  clskThrRecordPrintf(clskMakeExBuf("ruvo", "zelk", int(code), name, sizeof name), nullptr, function_, "zelk",
                      "%s", text_.c_str());
  clskThrowCodeFunc("ruvo", "zelk", function_, "zelk", code, 0);
}

void check_living(const Work& work, const Object& object) {
  if (!object.is_dying()) return;
  refuse(work, zelkretInvalidObject, "object %p is dying", static_cast<const void*>(&object));
}

FoundObject::~FoundObject() {
  if (is_inside_) use_.get()->context().leave_thread(is_post_);
}

void FoundObject::look_up(Call& call, bool may_be_dying, bool is_post) {
  use_ = ObjectTable::find(handle_);
  if (!use_) {
    call.aim_at_library();
    zelkFetchGlobal(call.work);
    refuse(call.work, zelkretInvalidObject, "search found no matching oid %s, ret %s",
           oid_text(handle_).c_str(), code_text(zelkretKeyNotFound).c_str());
  }
  Object& object = *use_.get();
  call.aim_at(object.context().library);
  if (object.stranger) call.work.stranger = &object.stranger;
  if (!may_be_dying) check_living(call.work, object);
  if (object.flags & Object::kEnded) {
    refuse(call.work, zelkretInvalidObject, "object %p is already destroyed", static_cast<void*>(&object));
  }
  object.context().enter_thread(call.work, is_post);
  is_post_ = is_post;
  is_inside_ = true;
}

std::string FoundObject::text() const { return use_ ? use_.get()->text() : oid_text(handle_); }

}  // namespace qvx::zelk
