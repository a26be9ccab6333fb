// The messages of diagnostic commands: what a client sends to a daemon, carried out, and what a daemon
// answers.

#include <cstdlib>

#include "msg/command_messages.h"
#include "msg/command_runner.h"
#include "platform/wire.h"
#include "qvx/clsd_service.h"

namespace {

using namespace qvx;

// Answers with the key itself: "abc" gives a length of 3 in a block of 4 bytes. The extra byte
// keeps the request above zero for an empty key.
int32_t check_data(void*, const char* key, uint32_t, uint32_t, void** data, uint64_t* length,
                   void* (*allocate)(size_t)) {
  *length = std::strlen(key);
  *data = allocate(*length + 1);
  std::memcpy(*data, key, *length);
  return 0;
}

void carry_out(std::string_view text) {
  const auto commands = parse_commands(text);
  if (!commands) return;
  // Static like the flag below, so both outlive every runner that is given them. The flag stays
  // false, so no run is told to stop.
  static const clsdmcallbacks callbacks{nullptr, nullptr, check_data,
                                        nullptr, nullptr, [](const char*, uint32_t) {}};
  static const std::atomic<bool> is_stopping{false};
  CommandRunner runner(callbacks, nullptr, CLSDM_TEST, nullptr, is_stopping);
  runner.run(*commands);
  // The client must be able to read what the daemon makes of it.
  read_results(results_message(runner.statuses(), runner.text()));
  // These reads aren't wrapped in `attempt`: a WireError about the daemon's own answer leaves the
  // fuzz target and counts as a crash.
  read_extra_data(extra_data_message(runner.data_index(), runner.data()));
}

/// A client's look at each result of an answer.
void look_up(const std::string& answer) {
  static clsdmctx* const client = [] {
    int32_t error;
    return clsdmc_init(nullptr, nullptr, CLSDM_TEST, 0, &error);
  }();
  clsdmresult result;
  int32_t error;
  char text[20];
  uint32_t length = sizeof text;
  for (uint64_t i = 0; clsdmc_respget(client, answer.data(), i, &result, &error, text, &length) == 0; ++i) {
    // Building the string touches every byte of the key, so a sanitizer notices a pointer that
    // leads outside. Key and value together can't be longer than the answer they came from.
    if (std::string(result.key, result.key_length).size() + result.value_length > answer.size()) std::abort();
    // The length goes in as the room in `text` and is passed by address, so it is set afresh
    // before the next call.
    length = sizeof text;
  }
}

template <class Read>
void attempt(const Read& read) try {
  read();
} catch (const WireError&) {
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const char* data, size_t size) {
  const std::string_view bytes(data, size);
  carry_out(bytes);
  for (const uint16_t type : {kRequest, kCommands, kReply, kResults}) {
    // The same bytes are wrapped as each type and then shown to every reader, so readers also meet
    // types that aren't theirs.
    const std::string message = command_message(type, bytes);
    attempt([&] { read_request(message); });
    attempt([&] { read_commands(message, {4, uint32_t(size)}); });
    attempt([&] { read_reply(message); });
    attempt([&] { read_extra_size(message); });
    attempt([&] { read_extra_data(message); });
    // The comma keeps the order: if `read_results` throws, `look_up` is skipped.
    attempt([&] { read_results(message), look_up(message); });
  }
  return 0;
}
