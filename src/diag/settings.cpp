#include <algorithm>

#include "base/message_table.h"
#include "diag/service.h"
#include "diag/standard_streams.h"
#include "osd/error.h"
#include "platform/text.h"
#include "qvx/clsd_settings.h"
#include "qvx/clsd_tools.h"
#include "qvx/clsu_slos.h"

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

uint32_t file_mode(uint16_t owner, uint16_t group, uint16_t others) {
  uint32_t mode = 0;
  sclsdFilePerm(nullptr, owner, group, others, &mode, nullptr, nullptr);
  return mode;
}

void tell_refused_rights(int error) {
  constexpr int kRightsNotChanged = 806;
  slosError reason{};
  fail(&reason, kSystemCall, error, "fchmod", "clsdset_logperm");
  char text[1024];
  size_t size = sizeof text;
  clsuSlosFormatUser(&reason, nullptr, nullptr, nullptr, text, &size);
  write_standard_error(format(
      "An error occurred while attempting to change log file permissions. Logging may not be active for "
      "this process.\nCLSU-%05d: %s\n%s",
      kRightsNotChanged, find_messages("ruvo", "CLSU")->find(kRightsNotChanged)->text, text));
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
  change(true, [=](Service& service) { service.outputs().alert.set_mode(file_mode(owner, group, others)); });
}
void clsdset_logperm(uint16_t owner, uint16_t group, uint16_t others) {
  change(false, [=](Service& service) {
    const int error = service.outputs().log.set_mode(file_mode(owner, group, others));
    if (error != 0) tell_refused_rights(error);
  });
}
void clsdset_trcperm(uint16_t owner, uint16_t group, uint16_t others) {
  change(false, [=](Service& service) { service.outputs().trace.set_mode(file_mode(owner, group, others)); });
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
