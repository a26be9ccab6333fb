#include "diag/callbacks.h"

#include <algorithm>
#include <cstddef>
#include <cstring>

#include "diag/service.h"
#include "diag/thread_role.h"

namespace qvx {
namespace {

static_assert(offsetof(clsdusrcbk, files) == 56 && offsetof(clsdusrcbk, callback_mode) == 160);

bool same(const clsdusrcbk& a, const clsdusrcbk& b) {
  return std::memcmp(&a, &b, offsetof(clsdusrcbk, callback_mode) + sizeof a.callback_mode) == 0;
}

bool usable(const clsdfilefns& files) { return files.open && files.close && files.write; }

}  // namespace

void Callbacks::begin_run(const clsdusrcbk* callbacks) {
  set(callbacks ? *callbacks : clsdusrcbk{});
  files_context_ = nullptr;
  files_began_ = false;
}

void Callbacks::set(const clsdusrcbk& callbacks) {
  auto kept =
      std::find_if(kept_.begin(), kept_.end(), [&](const clsdusrcbk& old) { return same(old, callbacks); });
  if (kept == kept_.end()) kept = kept_.insert(kept, callbacks);
  current_.store(&*kept, std::memory_order_release);
}

void Callbacks::add(const clsdusrcbk& more) {
  clsdusrcbk merged = *current_;
  const auto add = [](auto& present, auto added) {
    if (!present) present = added;
  };
  add(merged.caller_values[0], more.caller_values[0]);
  add(merged.caller_values[1], more.caller_values[1]);
  add(merged.alert_line, more.alert_line);
  add(merged.log_line, more.log_line);
  add(merged.binary_trace, more.binary_trace);
  add(merged.flush, more.flush);
  add(merged.trace_line, more.trace_line);
  if (!usable(merged.files)) merged.files = more.files;
  merged.callback_mode = more.callback_mode;
  set(merged);
}

bool Callbacks::serve(uint32_t output) const {
  const clsdusrcbk& callbacks = *current_;
  if (output == CLSD_OUTPUT_TRACE) return callbacks.binary_trace;
  return output == CLSD_OUTPUT_LOG ? callbacks.log_line : callbacks.alert_line;
}

void Callbacks::begin_files() {
  const clsdfilefns& files = (*this)->files;
  if (usable(files) && files.init) files_context_ = files.init(files.init_argument);
  files_began_ = true;
}

void Callbacks::end_files() {
  const clsdfilefns& files = (*this)->files;
  if (usable(files) && files.term) files.term(files_context_);
}

bool Callbacks::files_are_ready() const { return !usable((*this)->files) || files_began_; }

CallerFunctions Callbacks::files() const {
  const clsdfilefns& files = (*this)->files;
  return usable(files) ? CallerFunctions{&files, files_context_} : CallerFunctions{};
}

size_t give_each(clsdlinefn function, Messages messages, uint32_t output) {
  const ServingScope scope(output);
  size_t taken = 0;
  for (; !messages.empty(); messages = messages.without_first(1), ++taken) {
    const std::span<char> message = messages.front();
    std::replace(message.begin(), message.end(), '\0', ' ');
    message.back() = '\0';
    const int32_t result = Service::call(function, "%s\n", message.data());
    message.back() = '\n';
    if (result < 0) break;
  }
  return taken;
}

}  // namespace qvx
