#include <algorithm>

#include "base/message_table.h"
#include "diag/service.h"
#include "platform/text.h"
#include "qvx/clsd_settings.h"
#include "qvx/clsd_tools.h"

using namespace qvx;

namespace {

template <class Change>
void change(bool only_in_settings, Change change) {
  Service* const service = Service::running();
  if (!service || (only_in_settings && !Service::in_settings())) return;
  try {
    change(*service);
  } catch (const std::bad_alloc&) {
    service->lose_setting();
  }
}

void set_mode(bool only_in_settings, FileKind kind, uint16_t owner, uint16_t group, uint16_t others) {
  uint32_t mode = 0;
  sclsdFilePerm(nullptr, owner, group, others, &mode, nullptr, nullptr);
  change(only_in_settings, [=](Service& service) { service.outputs().set_mode(kind, mode); });
}

int32_t get(char* buffer, uint32_t size, LogFile Outputs::*file,
            std::optional<std::string> (LogFile::*text)() const) try {
  if (!buffer || size == 0) return -1;
  *buffer = '\0';
  Service* const service = Service::running();
  const auto found = service ? (service->outputs().*file.*text)() : std::nullopt;
  if (!found) return -4;
  if (found->size() >= size) return -1;
  put(buffer, size, *found);
  return int32_t(found->size());
} catch (const std::bad_alloc&) {
  return -1;
}

}  // namespace

void clsdset_procname(const char* name) {
  if (name) change(true, [=](Service& service) { service.set_process_name(name); });
}
void clsdset_ifile(const char* path) {
  if (path) change(true, [=](Service& service) { service.read_settings(path); });
}
void clsdset_usrcbk(const clsdusrcbk* callbacks) {
  if (callbacks) change(true, [=](Service& service) { service.outputs().callbacks.add(*callbacks); });
}
void clsdset_logrollover(uint32_t copies) {
  change(true, [=](Service& service) { service.outputs().log.set_copies(copies); });
}
void clsdset_trcrollover(uint32_t copies) {
  change(true, [=](Service& service) { service.outputs().trace.set_copies(copies); });
}
void clsdset_alertperm(uint16_t owner, uint16_t group, uint16_t others) {
  set_mode(true, FileKind::alert, owner, group, others);
}
void clsdset_logperm(uint16_t owner, uint16_t group, uint16_t others) {
  set_mode(false, FileKind::log, owner, group, others);
}
void clsdset_trcperm(uint16_t owner, uint16_t group, uint16_t others) {
  set_mode(false, FileKind::trace, owner, group, others);
}
void clsdset_maxlogfilesz(uint64_t size) {
  change(false, [=](Service& service) { service.outputs().log.set_size_limit(size); });
}
void clsdset_maxtrcfilesz(uint64_t size) {
  change(false, [=](Service& service) { service.outputs().trace.set_size_limit(size); });
}

int32_t clsdget_logdir(char* buffer, uint32_t size) {
  return get(buffer, size, &Outputs::log, &LogFile::directory);
}
int32_t clsdget_trcdir(char* buffer, uint32_t size) {
  return get(buffer, size, &Outputs::trace, &LogFile::directory);
}
int32_t clsdget_alertdir(char* buffer, uint32_t size) {
  return get(buffer, size, &Outputs::alert, &LogFile::directory);
}
int32_t clsdget_logname(char* buffer, uint32_t size) {
  return get(buffer, size, &Outputs::log, &LogFile::path);
}
int32_t clsdget_trcname(char* buffer, uint32_t size) {
  return get(buffer, size, &Outputs::trace, &LogFile::path);
}
int32_t clsdget_alertname(char* buffer, uint32_t size) {
  return get(buffer, size, &Outputs::alert, &LogFile::path);
}

int32_t clsdget_procname(char* buffer, uint32_t size) try {
  Service* const service = Service::existing();
  if (!service) return -1;
  const std::string name = service->process_name();
  if (name.empty()) return 0;
  if (!buffer || name.size() >= size) return -1;
  put(buffer, size, name);
  return int32_t(name.size());
} catch (const std::bad_alloc&) {
  return -1;
}

void* clsdget_usrfsctx(void) {
  Service* const service = Service::existing();
  return service ? service->outputs().callbacks.files_context() : nullptr;
}

int32_t clsdget_errmsg(int32_t number, char* buffer, uint32_t* length) try {
  const MessageRow* const message = find_messages("VOREL", "VOREL")->find(number);
  const std::string text =
      message ? message->text
              : format("Can't find message for prod[VOREL], fac[VOREL], and msg id [%d] (local = %d)", number,
                       Service::existing() ? 0 : 1);
  put(buffer, *length, text);
  *length = uint32_t(std::min<size_t>(text.size(), *length ? *length - 1 : 0));
  return message ? 0 : -1;
} catch (const std::bad_alloc&) {
  return -1;
}
