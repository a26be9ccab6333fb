#include "diag/service.h"

#include <algorithm>
#include <new>

#include "diag/init_file.h"
#include "diag/places.h"
#include "diag/standard_streams.h"
#include "diag/thread_role.h"
#include "platform/text.h"
#include "qvx/clsd_settings.h"
#include "qvx/clsd_tools.h"

namespace qvx {
namespace {

using std::chrono::milliseconds;

constexpr uint32_t kUsualWaitingLines = 4096;
constexpr milliseconds kPatience(4000);  // longer than the writer tries lines that the log doesn't take
constexpr milliseconds kShortPatience(1000);
constexpr int32_t kNotStarted = -1;

}  // namespace

Service::Service() : outputs_(&all_outputs_.emplace_back(*this)) {}

void Service::write_rest() {
  if (state_ == stopped || outputs().write_rest(kPatience)) return;
  if (!outputs().stop_writer(milliseconds(0))) state_ = stopped;
}

void Service::prepare_exit() {
  if (state_ == stopped) return;  // perhaps since its thread hangs, with locks held
  if (!outputs().stop_writer(kPatience)) {
    state_ = stopped;
  } else if (thread_role != ThreadRole::locked_out) {  // a file function of the caller may end the process
    outputs().settle();
  }
}

Service* Service::existing() {
  Service* const service = made();
  const State state = service ? service->state_.load(std::memory_order_acquire) : stopped;
  return state == started || (state != stopped && thread_role != ThreadRole::user) ? service : nullptr;
}

Service* Service::running() { return thread_role == ThreadRole::locked_out ? nullptr : existing(); }

Service* Service::with_components() {
  Service* const service = made();
  return service && service->found_no_output_ ? service : running();
}

bool Service::in_settings() { return thread_role == ThreadRole::worker && current().state_ == settings; }

int32_t Service::start(const Start& start, std::string_view user, uint32_t& status) {
  const std::lock_guard lock(life_);
  users_.emplace_front(user);
  ++uses_;
  if (state_ != stopped) {
    if (state_ != started) return 1;  // a callback of this thread's own start or stop calls
    if (start.flags & CLSD_INIT_NO_THREAD_ID) outputs().hide_threads();
    if (start.flags & CLSD_INIT_THREAD && !outputs().has_writer()) outputs().start_writer(waiting_lines_);
    return 1;
  }
  try {
    return start_run(start, status);
  } catch (...) {
    end_run(kPatience);
    throw;
  }
}

int32_t Service::start_run(const Start& start, uint32_t& status) {
  traces.clear();
  const bool has_components = found_no_output_.exchange(false);
  has_components ? components.set_file_levels({}, {}) : components.begin_run();
  outputs().begin(start.callbacks, start.flags);
  waiting_lines_ = kUsualWaitingLines;
  int32_t result = configure(start);
  if (has_components) components.take_file_levels();
  if (result != 0) status |= CLSD_STATUS_CONFIG;
  if (result == kNotStarted && !outputs().has_any() && !outputs().missing()) {
    end_run(kPatience);
    found_no_output_ = true;
    return result;
  }
  if (start.flags & CLSD_INIT_THREAD) outputs().start_writer(waiting_lines_);
  status |= outputs().missing();
  if (status & ~CLSD_STATUS_CONFIG) result = 2;
  state_ = started;
  if (uses_ == 0) end_run(kPatience);  // the callback ended more uses than it began
  return result;
}

int32_t Service::configure(const Start& start) {
  const ThreadRoleScope scope(ThreadRole::worker);
  state_ = settings;
  lost_setting_ = false;
  const int32_t result =
      start.configure ? start.configure(start.context, start.value, start.flags & CLSD_INIT_THREAD) : 0;
  if (lost_setting_) throw std::bad_alloc();
  outputs().callbacks.begin_files();
  return result;
}

void Service::read_settings(const std::string& path) {
  const InitFile file = read_init_file(path);
  if (!file.readable) outputs().errors.add(OwnErrors::open_failed, "clsdbopn3");
  components.set_file_levels(file.log_levels, file.trace_levels);
  waiting_lines_ = file.waiting_lines > 0 ? uint32_t(*file.waiting_lines) : kUsualWaitingLines;
  if (!file.logging_level) return;
  store(components.standard()->log_level, uint32_t(*file.logging_level));
  store(components.standard()->buffer_level, uint32_t(*file.logging_level));
}

void Service::stop(std::string_view user) {
  const std::lock_guard lock(life_);
  if (uses_ == 0) return;
  const auto found = std::find(users_.begin(), users_.end(), user);
  if (found != users_.end()) users_.erase(found);
  if (--uses_ == 0 && state_ == started) end_run(kPatience);
}

void Service::stop_for_all(bool name_all) {
  const std::lock_guard lock(life_);
  if (state_ != started) return;
  std::vector<std::string> words;
  try {
    words = last_words(name_all);
  } catch (const std::bad_alloc&) {  // it stops without them
  }
  end_run(kShortPatience, words);
}

std::vector<std::string> Service::last_words(bool name_all) {
  std::vector<std::string> words;
  int number = 0;
  for (const std::string& error : outputs().errors.all()) {
    words.push_back(format("LEM stack %d: error %s", ++number, error.c_str()));
  }
  for (const std::string& user : users_) {
    words.push_back(format("Termination call missing [%s] !!", user.c_str()));
  }
  if (name_all) {
    components.for_each([&](const clsdcid& component) {
      words.push_back(format("Component [%s] still registered after CLSD termination", component.name));
    });
  }
  return words;
}

void Service::end_run(milliseconds limit, const std::vector<std::string>& last_words) {
  const ThreadRoleScope scope(ThreadRole::worker);
  state_ = stopping;
  if (outputs().stop_writer(limit)) {
    for (const std::string& line : last_words) outputs().write_own_line(line);
    outputs().close();
  } else {
    write_standard_error("logThread took longer than expected to exit, giving up cleanup!\n");
    outputs_ = &all_outputs_.emplace_back(*this);
  }
  const std::lock_guard lock(name_mutex_);
  process_name_.clear();
  users_.clear();
  uses_ = 0;
  state_ = stopped;
}

void Service::set_process_name(std::string_view name) {
  const std::lock_guard lock(name_mutex_);
  if (process_name_.empty()) process_name_ = name;
}

std::string Service::process_name() const {
  const std::lock_guard lock(name_mutex_);
  return process_name_;
}

}  // namespace qvx

using namespace qvx;

int32_t clsdinitx(clsdconfigfn configure, void* context, const clsdusrcbk* callbacks, uint32_t flags,
                  uint32_t value, uint32_t* status, const char* name) try {
  uint32_t nobody_asks;
  if (!status) status = &nobody_asks;
  *status = 0;
  return Service::current().start({configure, context, callbacks, flags, value}, name, *status);
} catch (const std::bad_alloc&) {
  return -1;
}

int32_t clsdinit(clsdconfigfn configure, void* context, const clsdusrcbk* callbacks, uint32_t flags,
                 uint32_t value, uint32_t* status) {
  return clsdinitx(configure, context, callbacks, flags, value, status, "DeFaUlt");
}

int32_t clsdini(const char* settings, const char* directory, const char* file) {
  struct Files {
    const char *settings, *directory, *name;
  } files{settings, directory, file};
  const auto configure = [](void* context, uint32_t, uint32_t) -> int32_t {
    const Files& files = *static_cast<Files*>(context);
    const std::string_view directory = files.directory ? files.directory : "";
    int32_t result = 0;
    if (set_place(FileKind::log, directory, files.name, true) != 0) {
      result = -2;
    } else if (set_place(FileKind::trace, directory, files.name, true) != 0) {
      result = -3;
    }
    if (result != 0) clsdcwe("CLSD Initialization error: [102] [clsdfcreatedefault]");
    clsdset_ifile(files.settings);
    return result;
  };
  uint32_t status = 0;
  return clsdinitx(configure, &files, nullptr, 0, 0, &status, "clsdini");
}

int32_t clsdinited(void) { return Service::existing() ? 1 : 0; }

int32_t clsdinitcheck(uint32_t* status) {
  *status = 0;
  Service* const service = Service::existing();
  if (!service) return -1;
  *status = service->outputs().missing();
  return *status ? 2 : 0;
}

void clsdterm(void) { clsdtermx("DeFaUlt"); }
void clsdtermx(const char* name) {
  if (Service* const service = Service::made()) service->stop(name);
}
void clsdfinalize(uint32_t mode) {
  if (Service* const service = Service::made()) service->stop_for_all(mode & 1);
}
void clsdidle(void) {}
