/*
 * Carries out the commands of one request in order and gathers a status and a text record for
 * each, so both lists stay in step. A command for "all" is first spread into one command per
 * component, and each of these then goes the same way as a command that names its key. Once an
 * exit is accepted or the server is stopping, the rest still get their records, with a refusal as
 * status. The tag for the callbacks and the data of a check outlast the command that set them.
 */
#include "msg/command_runner.h"

#include <cstdlib>

#include "diag/components.h"
#include "diag/tracer.h"
#include "msg/command_error.h"
#include "platform/text.h"
#include "qvx/clsd.h"

namespace qvx {
namespace {

constexpr int32_t kRefused = -6;
constexpr uint32_t kNotifyTag = 3;

/// The number that a value begins with; nothing when it begins with none, or with one above the highest.
std::optional<uint32_t> number_in(std::string_view value, uint32_t highest = UINT32_MAX) {
  // Only the leading digits count: "12abc" gives 12, while "-1" gives nothing because a sign is no
  // digit.
  value = trim(value);
  const auto number = to_number<uint32_t>(value.substr(0, value.find_first_not_of("0123456789")));
  return number && *number <= highest ? number : std::nullopt;
}

// A value without a number is level 0 here, so commands that must not take it for 0 ask
// `number_in` themselves first.
uint32_t level_of(std::string_view value) { return number_in(value).value_or(0); }

/// The names of all components, asked for again when one came in between.
std::vector<std::string> component_names() {
  std::vector<const char*> names;
  uint32_t count;
  int32_t result;
  do {
    count = clsdget_regcomp();
    names.resize(count);
    result = clsdget_complist(names.data(), &count);
  } while (result > 0);
  if (result < 0) return {};
  // Entries past the count may still be null, and no string can be made from null.
  names.resize(std::min<size_t>(names.size(), count));
  return {names.begin(), names.end()};
}

}  // namespace

void CommandRunner::run(const std::vector<Command>& commands) {
  for (const Command& command : commands) {
    if (!iequals(command.key, "all")) {
      run(command);
      continue;
    }
    for (const Command& one : for_all(command)) run(one);
  }
}

/// A record for each component that isn't left out. "allcomp" would reach those that are, so it goes with
/// them.
std::vector<Command> CommandRunner::for_all(const Command& command) const {
  const uint32_t level = level_of(command.value);
  std::vector<std::string> names = component_names();
  // As soon as the server is stopping the callback is no longer asked; the names stay in the list
  // and `run` refuses each of them.
  const size_t left_out = std::erase_if(names, [&](const std::string& name) {
    return callbacks_.leave_out && !is_stopping_ &&
           callbacks_.leave_out(user_, name.c_str(), level, command.type);
  });
  if (left_out > 0) std::erase(names, clsdallcomp()->name);
  std::vector<Command> commands;
  for (std::string& name : names) commands.push_back({command.type, std::move(name), command.value});
  return commands;
}

void CommandRunner::run(const Command& command) {
  std::string shown = command.value;
  int32_t status = kRefused;
  if (exit_value_ || is_stopping_) {
    QVX_TRACE(log_, 4, "Invalid mesg type [%d] rcv'd after exit", int(command.type));
  } else {
    status = carry_out(command, level_of(command.value), shown);
  }
  // Pushed only after the command is done: until then the size of the list is the index of this
  // command, which `check_with_data` relies on.
  statuses_.push_back(status);
  text_ += command_text(command.type, command.key, shown);
}

int32_t CommandRunner::carry_out(const Command& command, uint32_t level, std::string& shown) {
  const char* const key = command.key.c_str();
  const bool is_default = iequals(command.key, "default");
  clsdcid* const component = is_default ? nullptr : clsdgetcompid(key);
  // The types are compared as a range, so one whose number lies between these two needs a
  // component as well.
  const bool needs_component =
      command.type >= CLSDM_COMMAND_SET_LOG && command.type <= CLSDM_COMMAND_GET_TRACE;
  // "default" has a null component too but is allowed; other types pass any key on to the
  // callbacks.
  if (needs_component && !component && !is_default) return no_component;
  const auto received = [&](uint32_t at_level, const char* what) {
    QVX_TRACE(log_, at_level, "A %s msg [key=%s][val=%s]]is rcv'd", what, key, command.value.c_str());
  };
  const auto called = [&](const char* function) {
    QVX_TRACE(log_, 4, "%s() is called [%s][%d]", function, key, int(level));
  };
  // Pads with zeros to the length of the value that was sent: for "000" a level of 5 is shown as
  // "005", for "0" a level of 12 as "12".
  const auto show = [&](uint32_t value) { shown = format("%0*u", int(command.value.size()), value); };
  switch (command.type) {
    case CLSDM_COMMAND_TEST:
      received(0, "test");
      if (callbacks_.notify) callbacks_.notify(user_, key, level, tag_);
      return 0;
    case CLSDM_COMMAND_CHECK:
      received(4, "Check");
      has_checked_ = true;
      return callbacks_.check ? callbacks_.check(user_, key, level, tag_) : 0;
    case CLSDM_COMMAND_SET_LOG:
      if (!number_in(command.value)) return wrong_form;
      called("clsdset_loglvl");
      clsdset_loglvl(component, level);
      if (callbacks_.notify) callbacks_.notify(user_, key, level, tag_);
      return 0;
    case CLSDM_COMMAND_SET_TRACE:
      // The level is cut to 16 bits below; without this limit 65536 would set 0.
      if (!number_in(command.value, UINT16_MAX)) return wrong_form;
      called("clsdset_tracelvl");
      clsdset_tracelvl(component, uint16_t(level));
      return 0;
    case CLSDM_COMMAND_GET_LOG:
      called("clsdget_loglvl");
      show(log_level_of(component));
      return 0;
    case CLSDM_COMMAND_GET_TRACE:
      called("clsdget_trclvl");
      show(component ? load(component->trace_level) : 0);
      return 0;
    case CLSDM_COMMAND_OWN:
      if (callbacks_.own) callbacks_.own();
      return 0;
    case CLSDM_COMMAND_NOTIFY:
      // Stays for the rest of the request: later tests and checks get this tag too, not the
      // daemon's.
      tag_ = kNotifyTag;
      if (callbacks_.notify) callbacks_.notify(user_, key, level, tag_);
      return 0;
    case CLSDM_COMMAND_EXIT:
      if (!callbacks_.exit) {
        QVX_TRACE(log_, 0, "No exit callback specified by user");
        return kRefused;
      }
      // Only notes the value; the exit callback isn't called here. From now on `run` refuses what
      // follows.
      exit_value_ = command.value;
      return 0;
    case CLSDM_COMMAND_CHECK_DATA:
      received(3, "Check");
      has_checked_ = true;
      return check_with_data(command, level);
    default:
      QVX_TRACE(log_, 4, "Unrecognized mesg type [%d] rcv'd", int(command.type));
      return no_such_command;
  }
}

int32_t CommandRunner::check_with_data(const Command& command, uint32_t level) {
  if (!callbacks_.check_data) return 0;
  void* data = nullptr;
  uint64_t length = 0;
  const int32_t status =
      callbacks_.check_data(user_, command.key.c_str(), level, tag_, &data, &length, std::malloc);
  // A later check replaces the data of an earlier one; a check that brings none leaves data and
  // index as they were. For the third command the index is 2.
  if (data) {
    data_.assign(static_cast<const char*>(data), length);
    data_index_ = uint32_t(statuses_.size());
    std::free(data);
  }
  return status;
}

}  // namespace qvx
