#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <new>

#include "diag/places.h"
#include "diag/service.h"
#include "platform/home.h"
#include "platform/text.h"
#include "qvx/clscfp.h"
#include "qvx/clsd.h"
#include "qvx/clsd_settings.h"
#include "qvx/clsu.h"
#include "qvx/clsu_debug.h"

using namespace qvx;

static_assert(sizeof(vorelwcfg) == 96);

namespace {

constexpr const char* kClient = "client";
constexpr size_t kLongestFileName = 127;

std::string process_id() {
  char* text = nullptr;
  if (!clsugetpidstring(&text, nullptr)) throw std::bad_alloc();  // nothing else can be missing
  const std::string id = text;
  std::free(text);
  return id;
}

/// A name to be joined to a directory: it stays below also when it is a path from the root.
std::filesystem::path below(const char* name) {
  return std::filesystem::path(name ? name : "").relative_path();
}

void tell_what_is_missing(int32_t result, uint32_t status) {
  switch (status) {
    case 1:
      clsdserr("clscfpinit: Output to global alert is not available\n");
      break;
    case 2:
      clsdserr("clscfpinit: Output to per-process log not available\n");
      break;
    case 4:
      clsdserr("clscfpinit: Output to trace archiving not available\n");
      break;
    case 8:
      clsdserr("clscfpinit: Threading init conflict of clsdinitx()\n");
      break;
    case 16:
      clsdserr("clscfpinit: NLS initialization failed.\n");
      break;
  }
  if (result != 2) clsdserr("clscfpinit: Failed clsdinitx [%d] ecode [%d]\n", result, int(status));
}

void log_start(const std::string& program, const char* name, const char* extra) try {
  const std::string id = process_id();
  const bool is_program = name && name == program;
  const bool is_client = !is_program && (!name || iequals(name, kClient));
  const std::string role = is_program ? "" : std::string(" ") + (is_client ? kClient : name);
  const std::string line =
      format("%s%s START pid=%s %s", program.c_str(), role.c_str(), id.c_str(), extra ? extra : "");
  clsdprintft(nullptr, 0, "\n\n%s", std::string(80, '=').c_str());
  clsdprintft(nullptr, 0, "%s", line.c_str());
  if (is_client) return;
  int always = 1;
  clsuslztrace(&always, "%s", line.c_str());
  std::fflush(stderr);
  std::fflush(stdout);
} catch (const std::bad_alloc&) {  // the log goes on without this line
}

}  // namespace

int32_t vorelwconfig(void* config, uint32_t, uint32_t) try {
  constexpr size_t kLongestHome = 513;
  const vorelwcfg& wanted = *static_cast<const vorelwcfg*>(config);
  char host[256];
  clsuhost(host, sizeof host, nullptr);
  const auto home = home_from("QUARVEX_HOME", kLongestHome);
  if (!home && !(wanted.log_directory && wanted.trace_directory && wanted.alert_directory)) return -1;
  const std::filesystem::path host_logs =
      home ? std::filesystem::path(*home) / "log" / host : std::filesystem::path();
  const std::string process_logs = host_logs / below(wanted.process_name);
  const auto place = [](FileKind kind, const char* given, const std::string& usual, const char* name,
                        bool append) {
    given ? set_place(kind, given, name, append, kLongestDirectory) : set_place(kind, usual, name, append);
  };

  if (wanted.log_name) {
    place(FileKind::log, wanted.log_directory, process_logs, wanted.log_name, wanted.flags & 1);
  }
  if (wanted.trace_name) {
    place(FileKind::trace, wanted.trace_directory, process_logs, wanted.trace_name, wanted.flags & 2);
  }
  if (wanted.alerts) place(FileKind::alert, wanted.alert_directory, host_logs, host, true);
  if (wanted.process_name) clsdset_procname(wanted.process_name);
  if (wanted.settings_file) {
    clsdset_ifile(wanted.settings_file);
  } else if (home) {
    clsdset_ifile((host_logs / "admin" / below(wanted.log_name)).concat(".ini").c_str());
  }
  clsdset_alertperm(6, 6, 4);
  clsdset_logperm(6, 4, 4);
  clsdset_trcperm(6, 4, 0);
  if (wanted.max_log_size) clsdset_maxlogfilesz(wanted.max_log_size);
  if (wanted.max_trace_size) clsdset_maxtrcfilesz(wanted.max_trace_size);
  if (wanted.log_copies) clsdset_logrollover(wanted.log_copies);
  if (wanted.trace_copies) clsdset_trcrollover(wanted.trace_copies);
  return 0;
} catch (const std::bad_alloc&) {
  Service::current().lose_setting();
  return -1;
}

int32_t clscfpinit(const char* program, const char* name, const char* extra, const clsdusrcbk* callbacks,
                   uint32_t init_flags, uint32_t options, const clscfpcfg* given) try {
  constexpr uint32_t kCopies = 10, kSize = 10'485'760;
  clscfpcfg config{0, vorelwconfig, 3, kCopies, kCopies, kSize, kSize};
  if (given && options & CLSCFP_SETTINGS) config = *given;
  if (given) {
    config.value = given->value;
    config.configure = given->configure ? given->configure : vorelwconfig;
  }
  const std::string path = program ? program : "", program_name = path.substr(path.rfind('/') + 1);
  std::string file = program_name.substr(0, kLongestFileName);
  if (options & CLSCFP_PID) file = (file + "_" + process_id()).substr(0, kLongestFileName);
  const char* const user = name ? name : kClient;
  vorelwcfg settings{};
  settings.log_name = settings.trace_name = file.c_str();
  settings.alerts = program;
  settings.process_name = user;
  settings.max_log_size = config.max_log_size;
  settings.max_trace_size = config.max_trace_size;
  settings.log_copies = config.log_copies;
  settings.trace_copies = config.trace_copies;
  settings.flags = config.flags;

  uint32_t status = 0;
  const int32_t result =
      clsdinitx(config.configure, &settings, callbacks, init_flags, config.value, &status, user);
  if (result != 0 && result != 1) {
    tell_what_is_missing(result, status);
    if (result != 2) return result;
  }
  if (result != 1 && config.configure == vorelwconfig) {  // else their rights are somebody else's choice
    clsdset_trcperm(6, 4, 4);
    clsdset_logperm(6, 4, 4);
  }
  if (options & CLSCFP_BANNER) log_start(program_name, name, extra);
  return result;
} catch (const std::bad_alloc&) {
  return -1;
}

void clscfpterm(const char* name) { clsdtermx(name ? name : kClient); }

void vorelwset_pegralvl(uint32_t code) {
  constexpr const char* kComponents[] = {"PEGRAAPI", "PEGRACLI", "PEGRASRV", "PEGRAMAS", "PEGRAMSG",
                                         "PEGRACAC", "PEGRARAW", "PEGRAUTL", "PEGRAOSD"};
  constexpr uint32_t kCodesEach = 20, kTraceCodes = 10;
  if (code >= kCodesEach * std::size(kComponents)) {
    clsdprintft(nullptr, 0, "Invalid level passed %d. No clsd changes made.", int(code));
    return;
  }
  const char* const name = kComponents[code / kCodesEach];
  clsdcid* const component = clsdgetcompid(name);
  if (!component) {
    clsdprintft(nullptr, 0, "Component %s has not been registered yet. No clsd changes made.", name);
    return;
  }
  const uint32_t level = code % kCodesEach;
  if (level < kTraceCodes) {
    clsdset_loglvl(component, level);
  } else {
    clsdset_tracelvl(component, uint16_t(level - kTraceCodes));
  }
}

void vorelwset_csslvl(uint32_t) {}
void vorelwset_vorellvl(uint32_t) {}
