#include "diag/outputs.h"

#include <algorithm>
#include <cstring>
#include <string>

namespace qvx {

namespace {

bool same(const clsdusrcbk& a, const clsdusrcbk& b) {
  return std::memcmp(&a, &b, offsetof(clsdusrcbk, callback_mode) + sizeof a.callback_mode) == 0;
}

}  // namespace

Outputs::Outputs() { reset(nullptr, 0); }

void Outputs::reset(const clsdusrcbk* callbacks, uint32_t flags) {
  flags_ = flags;
  set_callbacks(callbacks ? *callbacks : clsdusrcbk{});
}

void Outputs::set_callbacks(const clsdusrcbk& callbacks) {
  auto kept = std::find_if(kept_callbacks_.begin(), kept_callbacks_.end(),
                           [&](const clsdusrcbk& old) { return same(old, callbacks); });
  if (kept == kept_callbacks_.end()) kept = kept_callbacks_.insert(kept, callbacks);
  callbacks_ = &*kept;
}

int32_t Outputs::refuses_log() {
  const clsdusrcbk& callbacks = *callbacks_;
  if (callbacks.log_line) return 0;
  return callbacks.callback_mode & CLSD_OUTPUT_LOG ? -4 : -2;
}

void Outputs::write_log(char* line, size_t length) {
  line[length] = '\0';
  if (const clsdlinefn callback = callbacks_.load()->log_line) callback("%s\n", line);
}

int32_t Outputs::alerts_have_place() {
  const clsdusrcbk& callbacks = *callbacks_;
  if (callbacks.alert_line) return 1;
  return callbacks.callback_mode & CLSD_OUTPUT_ALERT ? -4 : 0;
}

void Outputs::write_alert(std::string_view alert) {
  if (const clsdlinefn callback = callbacks_.load()->alert_line) callback("%s\n", std::string(alert).c_str());
}

uint32_t Outputs::missing() const {
  const clsdusrcbk& callbacks = *callbacks_;
  return callbacks.callback_mode & CLSD_OUTPUT_LOG && !callbacks.log_line ? CLSD_STATUS_NO_LOG : 0;
}

}  // namespace qvx
