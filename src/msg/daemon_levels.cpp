/*
 * Asks a running daemon to change the log or trace levels of its modules. The list is cut at
 * commas, and each entry travels as one message over a single client, whose answer is awaited
 * before the next entry is sent. The first failure ends the run with 1, and levels that the daemon
 * has accepted by then are not taken back.
 */
#include <cstdlib>
#include <memory>
#include <string>
#include <string_view>

#include "diag/tracer.h"
#include "platform/text.h"
#include "qvx/clsdm.h"
#include "qvx/clsu_level.h"

namespace {

constexpr uint32_t kPatience = 5000;  // milliseconds for one daemon's answer

struct Level {
  std::string module, value;
};

// The first equals sign divides: "net=3" gives net and 3, "net" alone gives net and 0, and "a=b=c"
// gives a and "b=c". Only blanks in front of the entry are dropped.
Level level_of(std::string_view entry) {
  while (!entry.empty() && qvx::is_blank(entry.front())) entry.remove_prefix(1);
  const size_t equals = entry.find('=');
  if (equals == entry.npos) return {std::string(entry), "0"};
  return {std::string(entry.substr(0, equals)), std::string(entry.substr(equals + 1))};
}

bool set_level(clsdcid* log, clsdmctx* client, uint32_t command, const Level& level) {
  int32_t error = 0;
  char text[256] = "";
  uint32_t length = sizeof text;
  clsdmlist* const list = clsdmc_msgfab(client, level.module.data(), level.module.size(), level.value.data(),
                                        level.value.size(), command, &error, text, &length);
  if (!list) {
    QVX_TRACE(log, 0, "clsu_set_daemon_levels: failed to create clsdm message");
    return false;
  }
  // The calls get the size of the buffer through this variable and may change it, so it is set
  // anew before each of them.
  length = sizeof text;
  const std::unique_ptr<void, decltype(&std::free)> answer(
      clsdmc_send(client, list, kPatience, &error, text, &length), std::free);
  if (!answer) {
    QVX_TRACE(log, 0, "clsu_set_daemon_levels: error sending message to clsdm server: %s", text);
    return false;
  }
  clsdmresult result;
  length = sizeof text;
  // The answer counts as success only if both the call and the error it reports are 0.
  if (clsdmc_respget(client, answer.get(), 0, &result, &error, text, &length) == 0 && error == 0) return true;
  QVX_TRACE(log, 0, "clsu_set_daemon_levels: error from clsdm server: %s", text);
  return false;
}

}  // namespace

int clsu_set_daemon_levels(clsdcid* log, uint32_t daemon, int of_log, const char* levels) try {
  int32_t error = 0;
  const std::unique_ptr<clsdmctx, decltype(&clsdmc_term)> client(
      clsdmc_init(nullptr, nullptr, daemon, 0, &error), clsdmc_term);
  if (!client) return 1;
  for (std::string_view rest = levels; !rest.empty();) {
    const std::string_view entry = qvx::take_field(rest, ',');
    // Empty entries are passed over: "net=3,,db=1" sends two messages.
    if (qvx::trim(entry).empty()) continue;
    const Level level = level_of(entry);
    QVX_TRACE(log, 2, "clsu_set_daemon_levels: setting %s level for module %s to %s",
              of_log ? "log" : "trace", level.module.c_str(), level.value.c_str());
    const uint32_t command = of_log ? CLSDM_COMMAND_SET_LOG : CLSDM_COMMAND_SET_TRACE;
    if (!set_level(log, client.get(), command, level)) return 1;
  }
  return 0;
} catch (const std::bad_alloc&) {
  return 1;
}
