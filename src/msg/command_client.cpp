/*
 * Lets C callers send lists of commands to a daemon, read the results and watch for the daemon's
 * end. clsdmc_msgfab and clsdmc_msgadd build a list, clsdmc_send2 takes it, runs it and hands back
 * the whole answer, and clsdmc_respget reads one result at a time from that answer. clsdmc_select
 * watches over a connection of its own, and clsdmc_post ends its wait through a flag in the
 * client. Clients and lists live in handle tables; a call holds a shared pointer while it works.
 */
#include <atomic>
#include <cstdlib>
#include <cstring>
#include <new>
#include <system_error>

#include "diag/tracer.h"
#include "msg/command_exchange.h"
#include "msg/connect.h"
#include "msg/trusted_server.h"
#include "platform/handle_table.h"
#include "platform/text.h"
#include "qvx/clsc_select.h"

using namespace qvx;

namespace {

// Returned for a failure by functions that return 0 when they succeed.
constexpr uint32_t kNone = 0xFFFFFFFF;

/// Commands that wait to be sent.
using CommandList = std::vector<Command>;

HandleTable<clsdmlist, CommandList>& lists() { return HandleTable<clsdmlist, CommandList>::only(); }

struct Client : CommandExchange {
  using CommandExchange::CommandExchange;

  clsdmlist* pending = nullptr;  ///< the list made last, if it was not sent
  clsccon* watched = nullptr;    ///< the connection of clsdmc_select

  /// The layer's own post is gone when an event comes with it.
  std::atomic<bool> is_posted{false};
};

HandleTable<clsdmctx, Client>& clients() { return HandleTable<clsdmctx, Client>::only(); }

void tell(const CommandReport& report, const CommandExchange::Failure& failure, const Client& client) {
  const char* const daemon = client.daemon().name;
  // The arguments differ by code: a timeout gets only the daemon's name, the others the status
  // before it.
  if (failure.code == timed_out) {
    report.tell(timed_out, {daemon});
  } else {
    report.tell(failure.code, {int64_t(failure.status), daemon});
  }
}

/// The server answered that it does not carry the commands out.
void tell_refusal(const CommandReport& report, CommandError code, const Client& client) {
  code == not_allowed ? report.tell(code, {client.user()}) : report.tell(code);
}

/// Memory of the C library, for callers who free it.
using Memory = std::unique_ptr<void, decltype(&std::free)>;

Memory copy_of(const std::string& bytes) {
  // Until release() hands the copy to the caller, an exception frees it.
  Memory copy(std::malloc(bytes.size()), std::free);
  if (!copy) throw std::bad_alloc();
  std::memcpy(copy.get(), bytes.data(), bytes.size());
  return copy;
}

/// Connects for clsdmc_select. A post ends that with CLSC_NOT_READY, but first a daemon that lives has the
/// time to answer.
uint32_t connect_to_watch(Client& client, clsccon*& made) {
  constexpr auto kTimeToAnswer = std::chrono::seconds(5);
  // The connect does not wait for the daemon, so that the waits below can be ended by a post.
  uint32_t status =
      clscconnect(client.block(), client.address().c_str(), static_cast<CommandExchange*>(&client), &made,
                  nullptr, nullptr, nullptr, 0, 0, CLSC_CON_ASYNC_CONNECT);
  if (status != CLSC_DONE) return status;
  const auto handle = handles().find(made);
  const Connection& connection = *handle->connection;
  {
    Lock lock = connection.block->lock();
    // Waits in two parts: for the first five seconds only readiness counts, afterwards a post ends
    // the wait as well. With a post after 2 seconds and an answer after 3 the connect goes on;
    // without an answer it ends after 5. The limit is made before the first part and runs during
    // it. The last ready() tells an answer from a post.
    const auto wait_until = [&](const auto& ready, Deadline limit) {
      return connection.block->wait(lock, Deadline::after(kTimeToAnswer), ready) ||
             (connection.block->wait(lock, limit, [&] { return ready() || client.is_posted; }) && ready());
    };
    if (!wait_until([&] { return connection.stage != Connection::Stage::connecting; },
                    Deadline::after(longest_unknown))) {
      // clsdmc_select turns CLSC_NOT_READY into a wait without an event, and the other status into
      // a failed connect.
      return client.is_posted ? CLSC_NOT_READY : CLSC_UNREACHABLE;
    }
    if (connection.is_usable()) {
      // The server is checked without the lock, so that other users of the block are not held up.
      const Unlocked unlocked(lock);
      if (!is_trusted_server(connection)) return CLSC_NOT_AUTHORISED;
    }
    // The outcome of this wait is not looked at, because clscwaitconnectcompl tells afterwards how
    // far the connection got, also when a post cut the wait short.
    wait_until([&] { return connection.is_introduced || connection.has_ended(); }, Deadline::never());
  }
  status = clscwaitconnectcompl(made, 0, 0);
  const bool is_plain = status == CLSC_DONE || status == CLSC_NOT_READY || status == CLSC_FAILED;
  return is_plain ? status : CLSC_UNREACHABLE;  // as any connect
}

/// A command from its parts, which end at a zero byte or at their length. Separators inside would make other
/// commands of it.
std::optional<Command> make_command(uint32_t type, const char* key, size_t key_length, const char* value,
                                    size_t value_length) {
  if (!key || !value) return std::nullopt;
  // strnlen stops at a zero byte or at the length, so a part without a terminator is not read past
  // its length, and one of length 7 with a zero byte at index 3 gives 3 characters.
  Command command{type, std::string(key, ::strnlen(key, key_length)),
                  std::string(value, ::strnlen(value, value_length))};
  // A semicolon is refused in both parts, a slash only in the key. The value comes last, so
  // slashes in it cannot be taken for the end of another part.
  const bool is_sound =
      command.key.find_first_of("/;") == std::string::npos && command.value.find(';') == std::string::npos;
  return is_sound ? std::optional(std::move(command)) : std::nullopt;
}

}  // namespace

clsdmctx* clsdmc_init(void*, void*, uint32_t daemon, uint32_t flags, int32_t* error) try {
  *error = 0;
  const CommandDaemon* const known = command_daemon(daemon);
  // An unknown daemon leaves the client null and is told like a message layer that does not open.
  // Only the low four bits of the flags are passed on.
  const auto client = known ? std::make_shared<Client>(*known, flags & 0xF) : nullptr;
  if (client && client->open()) return clients().add(client);
  *error = no_message_layer;
  return nullptr;
} catch (const std::bad_alloc&) {
  *error = no_memory;
  return nullptr;
} catch (const std::system_error&) {  // the accounts cannot be read
  *error = no_message_layer;
  return nullptr;
}

int32_t clsdmc_term(clsdmctx* context) {
  // Calls that still run in other threads keep the client alive through their own pointers. The
  // client knows just the list made last, which may have left the table by being sent.
  if (const auto client = clients().remove(context)) lists().remove(client->pending);
  return 0;
}

clsdmlist* clsdmc_msgfab(clsdmctx* context, const char* key, size_t key_length, const char* value,
                         size_t value_length, uint32_t type, int32_t* error, char* text, uint32_t* length) {
  const CommandReport report{error, text, length};
  report.clear();
  try {
    auto command = make_command(type, key, key_length, value, value_length);
    if (!command) return report.tell(wrong_form), nullptr;
    const auto list = std::make_shared<CommandList>();
    list->push_back(std::move(*command));
    clsdmlist* const number = lists().add(list);
    // The list is made even for an unknown context; then no client remembers it for clsdmc_term.
    if (const auto client = clients().find(context)) client->pending = number;
    return number;
  } catch (const std::bad_alloc&) {
    report.tell(no_memory);
    return nullptr;
  }
}

uint32_t clsdmc_msgadd(clsdmlist* number, const char* key, size_t key_length, const char* value,
                       size_t value_length, uint32_t type, int32_t* error) try {
  // A missing list is told before a malformed command, and in both cases no list is changed.
  const auto list = lists().find(number);
  auto command = make_command(type, key, key_length, value, value_length);
  *error = !list ? no_commands : !command ? wrong_form : 0;
  if (*error != 0) return kNone;
  list->push_back(std::move(*command));
  return 0;
} catch (const std::bad_alloc&) {
  *error = no_memory;
  return kNone;
}

void* clsdmc_send2(clsdmctx* context, clsdmlist* number, uint32_t limit, int32_t* error, char* text,
                   uint32_t* length, void** data, uint32_t* data_length) try {
  const CommandReport report{error, text, length};
  report.clear();
  if (data) *data = nullptr;
  if (data_length) *data_length = 0;
  const auto client = clients().find(context);
  // Removing the list makes it good for one send. A second send with the same number gets
  // no_commands, even if the first one failed or its context was unknown.
  const auto list = lists().remove(number);
  if (!client || !list) return report.tell(no_commands), nullptr;
  // A limit of 0 waits without end. With 1500 the commands and the extra data share the same 1.5
  // seconds.
  const Deadline deadline = limit ? Deadline::after(std::chrono::milliseconds(limit)) : Deadline::never();
  Reply reply{};
  std::string results, extra;
  try {
    results = client->run(*list, deadline, reply);
    // A status in the reply refuses the list as a whole, so there are no results to hand out. The
    // statuses of single commands are in the answer, where clsdmc_respget finds them.
    if (reply.status != 0) return tell_refusal(report, CommandError(reply.status), *client), nullptr;
  } catch (const CommandExchange::Failure& failure) {
    return tell(report, failure, *client), nullptr;
  }
  try {
    // A failure here is reported although an answer is returned, so the caller has to tell from
    // the returned pointer whether there are results.
    extra = client->take_extra_data(deadline);
  } catch (const CommandExchange::Failure& failure) {
    tell(report, failure, *client);  // the results are good all the same
  }
  // The answer is not released before the extra data is copied: if that runs out of memory, the
  // results are freed and the caller gets null with no_memory.
  Memory answer = copy_of(results);
  if (data && !extra.empty()) {
    *data = copy_of(extra).release();
    if (data_length) *data_length = uint32_t(extra.size());
  }
  return answer.release();
} catch (const std::bad_alloc&) {
  CommandReport{error, text, length}.tell(no_memory);
  return nullptr;
}

void* clsdmc_send(clsdmctx* context, clsdmlist* list, uint32_t limit, int32_t* error, char* text,
                  uint32_t* length) {
  // With null for both places the extra data is still taken in, and then dropped.
  return clsdmc_send2(context, list, limit, error, text, length, nullptr, nullptr);
}

uint32_t clsdmc_respget(clsdmctx* context, const void* answer, uint64_t index, clsdmresult* result,
                        int32_t* error, char* text, uint32_t* length) try {
  const CommandReport report{error, text, length};
  report.clear();
  const auto client = clients().find(context);
  if (!client || !answer) return report.tell(no_results, {int64_t(CLSC_BAD_ARGUMENT), ""}), kNone;
  const char* const daemon = client->daemon().name;
  // The answer was checked when it came.
  const auto* const message = static_cast<const char*>(answer);
  // The size comes from the answer's own header, so the caller must pass what clsdmc_send2
  // returned, unchanged and not yet freed.
  const Results results = read_results({message, static_cast<const clscmsghdr*>(answer)->length});
  if (index >= results.statuses.size()) return report.tell(no_such_result, {int64_t(index), daemon}), kNone;

  std::string_view rest = results.text;
  // Parts can be reached only from the front. For index 1 in 2/a/x;3/b/y/z; this call takes 2/a/x
  // and the loop takes 3/b/y/z. The type 3 and the key b are then cut off, and y/z is left as the
  // value.
  std::optional<std::string_view> found = take_part(rest, ';');
  for (uint64_t i = 0; i < index && found; ++i) found = take_part(rest, ';');
  std::string_view value = found.value_or("");
  const auto type = take_part(value, '/');
  const auto key = take_part(value, '/');
  // The result gets pointers and lengths into the text and no copies, so the caller has to keep
  // the answer as long as the result is used.
  if (!type || !key) return report.tell(damaged_result, {daemon}), kNone;
  *result = {daemon,      key->data(),  value.data(),
             key->size(), value.size(), to_number<uint32_t>(*type).value_or(0)};

  const int32_t status = results.statuses[index];
  if (status == 0) {
    QVX_TRACE(client->log(), client->trace_offset() + 4, "command %d completed successfully.", int(index));
  } else {
    QVX_TRACE(client->log(), 4, "command %d failed with status %d", int(index), int(status));
  }
  *error = status;
  // A status of 0 or more is passed on as it is. A negative one chooses the text, but the error
  // code is command_failed whichever text was written. The function returns 0 in both cases,
  // because the result itself could be read.
  if (status >= 0) return 0;
  if (status == no_component) {
    report.tell(no_component, {*key});
  } else if (status == no_such_command) {
    report.tell(no_such_command, {int64_t(result->type)});
  } else if (status == not_allowed || status == wrong_form) {
    tell_refusal(report, CommandError(status), *client);
  } else {
    report.tell(command_failed, {int64_t(status)});
  }
  *error = command_failed;
  return 0;
} catch (const std::bad_alloc&) {
  CommandReport{error, text, length}.tell(no_memory);
  return kNone;
}

uint32_t clsdmc_select(clsdmctx* context, int32_t* error, char* text, uint32_t* length) try {
  const CommandReport report{error, text, length};
  report.clear();
  const auto client = clients().find(context);
  if (!client) return CLSC_BAD_ARGUMENT;
  // Without this, an end noted by an earlier call would keep the loop below from waiting on a new
  // connection.
  client->end = CLSC_DONE;
  if (!client->watched) {
    QVX_TRACE(client->log(), client->trace_offset() + 10, "Connecting to %s", client->address().c_str());
    clsccon* made;
    const uint32_t status = connect_to_watch(*client, made);
    std::unique_ptr<clsccon, decltype(&clscdisc)> connection(made, clscdisc);
    if (status == CLSC_NOT_READY) {
      // The post that ended the connect is used up here; left set, the flag would end the next
      // call as well.
      client->is_posted = false;
      return CLSC_NO_EVENT;
    }
    if (status != CLSC_DONE) {
      QVX_TRACE(client->log(), 0, "Fail to connect to %s with status %d", client->address().c_str(),
                int(status));
      return tell(report, {not_connected, status}, *client), status;
    }
    // From here on the connection outlives the call and later calls watch it again; the returns
    // above disconnect it.
    client->watched = connection.release();
  }
  // The daemon sends nothing unasked; what comes is its end or of no interest. The connection for commands
  // may be that of a daemon before it.
  const auto note_end = [](clsccon* connection, uint32_t event, clscugblm*, void* pointer) {
    if (event != CLSC_EVENT_MESSAGE) return;
    // The first try has room for the header only. If the message is longer, the length in that
    // header sizes the buffer for the second: with 300 there, 300 bytes are received.
    std::vector<char> unread(kHeaderSize);
    uint32_t status = clscreceive(connection, unread.data(), uint32_t(unread.size()), 0, 0, 0);
    if (status == CLSC_TOO_LONG) {
      unread.resize(reinterpret_cast<const clscmsghdr*>(unread.data())->length);
      status = clscreceive(connection, unread.data(), uint32_t(unread.size()), 0, 0, 0);
    }
    // The pointer was handed over as a CommandExchange, so it is cast back to that first. Going
    // from void straight to Client could give a wrong address.
    Client& client = *static_cast<Client*>(static_cast<CommandExchange*>(pointer));
    // Connections for commands report here as well, so only a failure of the watched one counts as
    // the daemon's end. That there is no message is not a failure.
    if (connection == client.watched && status != CLSC_DONE && status != CLSC_NO_MESSAGE) client.end = status;
  };
  uint32_t status = CLSC_DONE;
  while (client->end == CLSC_DONE) {
    // Looked at before every wait, so that a post made earlier is not missed, and cleared in the
    // same step, so that it ends one call and not the next.
    if (client->is_posted.exchange(false)) return CLSC_NO_EVENT;
    status = clscselect(client->block(), note_end, 0, 0, CLSC_SELECT_BLOCK);
  }
  // Clearing the pointer makes the next call connect anew.
  clscdisc(std::exchange(client->watched, nullptr));
  return status;
} catch (const std::bad_alloc&) {
  return CLSC_MEMORY;
}

uint32_t clsdmc_post(clsdmctx* context) {
  const auto client = clients().find(context);
  if (!client) return CLSC_BAD_ARGUMENT;
  // The flag has to be set before the post, or a select that the post wakes could find it unset
  // and go back to sleep.
  client->is_posted = true;
  return clscpost(client->block());
}
