/*
 * Wraps the dns_sd client library in calls that take a context handle, write traces and turn
 * dns_sd errors into thrown ones. Replies come only while DNSServiceProcessResult runs, so
 * registering and querying share one loop that polls the reference's socket and processes what
 * arrives. A registered record has an Answer in its context, to which dns_sd keeps a pointer. That
 * Answer must stay until the record is removed or its connection freed, and both calls withdraw
 * from dns_sd first and erase afterwards. Connections with records therefore have to be freed
 * before their context is terminated.
 */
#include <poll.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <chrono>
#include <map>
#include <memory>
#include <optional>
#include <string>

#include "base/assertion.h"
#include "base/message_table.h"
#include "osd/error.h"
#include "platform/clock.h"
#include "platform/dns_sd_reference.h"
#include "platform/handle_table.h"
#include "platform/text.h"
#include "qvx/clsdnssd.h"
#include "qvx/clsk.h"
#include "qvx/clsu_debug.h"
#include "qvx/clsu_slos.h"

using namespace qvx;

namespace {

constexpr int32_t kHighestLevel = 6;
constexpr size_t kLongestLine = 1023;
// Stands for each code outside the two known ranges. Its message has a "%d" where the original
// code is put in.
constexpr uint32_t kUnknownError = 3999;

using Microseconds = std::chrono::microseconds;

/// What a registered record is answered with. The connection may bring an answer at any later time, so this
/// lives as long as the record.
struct Answer {
  // Set by the reply handler and read by the waiting loop. Until it is true, error says nothing
  // about the outcome.
  bool arrived = false;
  DNSServiceErrorType error = kDNSServiceErr_NoError;
  // Called on success only, and may be null.
  clsdnssdRegistered callback;
  void* argument;
};

// The connection is remembered so that freeing it can find and drop its records.
struct Record {
  DNSServiceRef connection;
  std::unique_ptr<Answer> answer;
};

struct Context {
  clscb callbacks;
  int32_t trace_level;
  // Owns the Answers. Erasing an entry frees memory that dns_sd may still write to, unless the
  // record was withdrawn before.
  std::map<DNSRecordRef, Record> records;
};

using Contexts = HandleTable<clsdnssdctx, Context>;

// Callers hold the returned pointer for the whole call, so the context stays alive even if
// clsdnssdTerminate takes the handle out of the table meanwhile.
std::shared_ptr<Context> context_of(const clsdnssdctx* handle) {
  auto context = Contexts::only().find(handle);
  clsuassertmsg(context != nullptr, "invalid DNS-SD context %p", static_cast<const void*>(handle));
  return context;
}

// Levels outside the range are moved to its nearer end: -3 becomes 0 and 9 becomes 6.
int32_t valid_level(int32_t level) { return std::clamp(level, 0, kHighestLevel); }

std::string with_os_error(std::string text, const slosError* os_error) {
  text.resize(std::min(text.size(), kLongestLine));
  // Room is needed for ": " and at least one character of the reason. A text of 1021 characters
  // leaves 2 and stays as it is, while one of 1020 leaves 3 and gets the first character.
  if (!os_error || kLongestLine - text.size() < 3) return text;
  std::array<char, 1570> reason;
  size_t size = reason.size();
  clsuSlosFormatUser(os_error, nullptr, nullptr, nullptr, reason.data(), &size);
  text.append(": ").append(reason.data());
  text.resize(std::min(text.size(), kLongestLine));
  return text;
}

/// Writes trace lines for one function. Names from outside are in them, so they are never a format.
class Place {
 public:
  // Neither the context nor the name is copied. The names in use are literals or __func__, which
  // last as long as the program.
  Place(const Context& context, const char* name) : context_(context), name_(name) {}

  QVX_PRINTF(3, 4) void trace(int32_t level, const char* format, ...) const {
    // Tested before the text is formatted, so a line that nobody wants costs little. The function
    // write tests again because it is also called directly.
    if (level > context_.trace_level || !context_.callbacks.tracef) return;
    va_list arguments;
    va_start(arguments, format);
    write(level, vformat(format, arguments), nullptr);
    va_end(arguments);
  }
  void write(int32_t level, const std::string& text, const slosError* os_error) const {
    if (level > context_.trace_level || !context_.callbacks.tracef) return;
    const std::string line = with_os_error(name_ + (": " + text), os_error);
    context_.callbacks.tracef(context_.callbacks.tracectx, nullptr, static_cast<uint32_t>(level), "%s",
                              line.c_str());
  }

  /// Writes a line to the caller's log.
  void clsdnssdReportError(const std::string& text, const slosError* os_error) const {
    // The trace level has no say here: an error reaches the log even at level 0.
    if (!context_.callbacks.logf) return;
    context_.callbacks.logf(context_.callbacks.logctx, "%s", with_os_error(text, os_error).c_str());
  }

  [[noreturn]] void clsdnssdThrowException(DNSServiceErrorType code) const;

 private:
  const Context& context_;
  const char* const name_;
};

// Number 1 starts the message with "CLSDNSSD-00001: ". The message table needs a text for each
// number that clsdnssdErrorToQuarvex can return.
std::string clsdnssdFormatError(DNSServiceErrorType code) {
  const uint32_t number = clsdnssdErrorToQuarvex(code);
  const std::string text = find_messages("ruvo", "CLSDNSSD")->find(static_cast<int>(number))->text;
  std::string message = format("CLSDNSSD-%05u: ", number);
  if (number != kUnknownError) return message + text;
  // The code is put in by hand, as the text comes from a table and isn't used as a format. The two
  // characters of "%d" are skipped.
  const size_t place = text.find("%d");
  return message + text.substr(0, place) + std::to_string(code) + text.substr(place + 2);
}

// Does not return. Callers rely on that, as some have no return or break after the call.
void Place::clsdnssdThrowException(DNSServiceErrorType code) const {
  std::array<char, 101> name;
  clskMakeExBuf("ruvo", "CLSDNSSD", static_cast<int>(clsdnssdErrorToQuarvex(code)), name.data(), name.size());
  const std::string text = clsdnssdFormatError(code);
  trace(kHighestLevel, "%s", text.c_str());
  clskErr* const errors = clskErrCreate();
  clskErrRecord(errors, name.data(), nullptr, "clsdnssdThrowException", name_, text.c_str());
  clskErrThrow(errors);
}

/// Closes the reference when an error ends the call.
using Reference = std::unique_ptr<_DNSServiceRef_t, decltype(&DNSServiceRefDeallocate)>;

// The value timed_out also covers a wait that a signal has cut short, so it doesn't prove that the
// whole time has passed.
enum class Wait { ready, timed_out, failed };

Wait wait_on(const Context& context, DNSServiceRef reference, std::optional<Microseconds> limit) {
  const Place place(context, "sclsdnssdWaitOnReference");
  pollfd socket = {DNSServiceRefSockFD(reference), POLLIN, 0};
  std::string length = "forever";
  timespec time = {};
  if (limit) {
    // Splits microseconds into seconds and nanoseconds: 1'500'000 becomes 1 second and 500'000'000
    // nanoseconds.
    time = {limit->count() / 1'000'000, limit->count() % 1'000'000 * 1000};
    length = format("for %u seconds %u microseconds", unsigned(time.tv_sec), unsigned(time.tv_nsec / 1000));
  }
  place.trace(6, "waiting %s on file descriptor %d\n", length.c_str(), socket.fd);
  int count = ::ppoll(&socket, 1, limit ? &time : nullptr, nullptr);
  // ppoll reports a closed descriptor as an event, not as an error, and it would pass for a reply
  // that is ready. It is turned into the failure EBADF here. A hang-up still counts as ready, so
  // that DNSServiceProcessResult can name the error.
  if (count > 0 && socket.revents & POLLNVAL) {
    count = -1;
    errno = EBADF;
  }
  if (count == 0 || (count < 0 && errno == EINTR)) {
    place.trace(5, "wait %s on file descriptor %d timed out.\n", length.c_str(), socket.fd);
    return Wait::timed_out;
  }
  if (count > 0) {
    place.trace(6, "wait %s succeeded on file descriptor %d.\n", length.c_str(), socket.fd);
    return Wait::ready;
  }
  slosError error = {};
  fail(&error, kSystemCall, errno, "select", "clsdnssdwait");
  const std::string text = format("wait %s failed\n", length.c_str());
  // Written at level 0 and to the log as well, because callers such as sclsdnssdWaitOnReference
  // only pass on that nothing is ready.
  place.write(0, text, &error);
  place.clsdnssdReportError(text, &error);
  return Wait::failed;
}

/// Processes replies until `is_done` or, with a limit, until it is reached or no more come for a while.
template <class Done>
void clsdnssdWait(const Context& context, DNSServiceRef reference, uint32_t limit, Done is_done) {
  constexpr Microseconds kPause(100'000);
  constexpr uint32_t kQuiet = 300;  // milliseconds, by the clock: signals cut waits short
  const Place place(context, "clsdnssdWait");
  place.trace(6, "enter");
  // From here on, time is in whole milliseconds: a limit of 2'000'000 gives 2000, and one of 1999
  // gives 1. The differences are unsigned, so they stay right when the tick count wraps: from
  // 4294967290 to 4 is 10.
  const uint32_t longest = limit / 1000, start = tick_ms();
  uint32_t replies = 0, last_reply = 0;
  while (!is_done()) {
    const uint32_t spent = tick_ms() - start;
    if (limit > 0 && spent >= longest) break;
    const uint32_t left = limit > 0 ? longest - spent : 0;
    std::optional<Microseconds> time;
    if (limit > 0) time = std::chrono::milliseconds(left);
    // After the first reply each wait is cut to 100 ms, so that the quiet time can be checked
    // between waits. Before it, a wait may use up all the time that is left.
    if (limit > 0 && replies > 0) time = std::min(*time, kPause);

    place.trace(5, "clsdnssdWait-ing %u ms max %u", left, longest);
    const Wait result = wait_on(context, reference, time);
    place.trace(5, "clsdnssdWaited %u ms of %u max %u, have_work %d nwork %d", tick_ms() - start - spent,
                left, longest, result == Wait::ready, int(replies));
    if (result == Wait::failed) place.clsdnssdThrowException(kDNSServiceErr_Unknown);
    if (result == Wait::timed_out) {
      // With the last reply at 40 ms, waits that end at about 140 and 240 ms go on, and the one at
      // 340 ms stops the loop, as 300 ms have passed. Without a reply so far, only the limit
      // counts.
      if (limit > 0 && replies > 0 && tick_ms() - start - last_reply >= kQuiet) break;
      continue;
    }
    // Processing a result needn't call a callback. Comparing the count shows whether it did, so
    // that other messages neither start nor prolong the quiet time.
    const uint64_t before = replies_given(reference);
    const DNSServiceErrorType error = DNSServiceProcessResult(reference);
    if (error != kDNSServiceErr_NoError) place.clsdnssdThrowException(error);
    if (replies_given(reference) == before) continue;  // the responder said something that is no reply
    ++replies;
    last_reply = tick_ms() - start;
  }
  place.trace(5, "clsdnssdWait spent %u msec of %u allowed, nwork %u", tick_ms() - start, longest, replies);
  place.trace(6, "exit");
}

// Runs inside DNSServiceProcessResult, for the first answer and for later ones too. Hence argument
// has to be an Answer that is still alive, and a later error replaces the earlier one.
void clsdnssdRegisterRecordReply(DNSServiceRef, DNSRecordRef, DNSServiceFlags, DNSServiceErrorType error,
                                 void* argument) {
  auto* answer = static_cast<Answer*>(argument);
  answer->arrived = true;
  answer->error = error;
  if (error == kDNSServiceErr_NoError && answer->callback) answer->callback(answer->argument);
}

std::string hexadecimal(uint16_t length, const void* data) {
  std::string text;
  // Two digits for each byte keep the text unambiguous: the bytes 10 and 255 give "0aff". With
  // length 0 the data isn't touched and may be null.
  for (uint16_t i = 0; i < length; ++i) text += format("%02x", static_cast<const unsigned char*>(data)[i]);
  return text;
}

/// Withdraws a record that was not registered to the end.
class HalfRegistered {
 public:
  HalfRegistered(Context& context, DNSServiceRef connection, DNSRecordRef record)
      : context_(context), connection_(connection), record_(record) {}
  // A copy would withdraw the same record twice.
  HalfRegistered(const HalfRegistered&) = delete;
  ~HalfRegistered() {
    if (!record_) return;
    // The record is withdrawn before its Answer is erased. The other way round, dns_sd would hold
    // a pointer to freed memory in between.
    DNSServiceRemoveRecord(connection_, record_, 0);
    context_.records.erase(record_);
  }
  // Leaves null behind, which tells the destructor that the registration is complete and the
  // record stays.
  DNSRecordRef keep() { return std::exchange(record_, nullptr); }

 private:
  Context& context_;
  const DNSServiceRef connection_;
  DNSRecordRef record_;
};

}  // namespace

clsdnssdctx* clsdnssdInitialize(const clscb* callbacks, const void*, const void*, const void*,
                                int32_t trace_level) {
  try {
    // The callbacks are copied, so the caller's structure may go after the call. The context
    // pointers within it are passed on as they are and must stay valid.
    const auto context = std::make_shared<Context>(Context{*callbacks, valid_level(trace_level), {}});
    const Place place(*context, __func__);
    place.trace(6, "enter");
    place.trace(6, "exit");
    return Contexts::only().add(context);
  } catch (const std::bad_alloc&) {
    out_of_memory(__func__);
  }
}

uint32_t clsdnssdTerminate(clsdnssdctx* handle) {
  const auto context = context_of(handle);
  const Place place(*context, __func__);
  place.trace(6, "enter");
  place.trace(6, "exit");
  // Frees the context, with the Answers still in it, once the last call that uses it returns.
  // Connections are not closed here.
  Contexts::only().remove(handle);
  return 0;
}

uint32_t clsdnssdSetTraceLevel(clsdnssdctx* handle, int32_t level) {
  context_of(handle)->trace_level = valid_level(level);
  return 0;
}

// The caller owns the connection and gives it back through clsdnssdFreeServiceReference. A failure
// is thrown, so null is not a result to test for.
DNSServiceRef clsdnssdCreateConnection(clsdnssdctx* handle) {
  const auto context = context_of(handle);
  const Place place(*context, __func__);
  place.trace(6, "enter");
  DNSServiceRef connection = nullptr;
  const DNSServiceErrorType error = DNSServiceCreateConnection(&connection);
  if (error != kDNSServiceErr_NoError) place.clsdnssdThrowException(error);
  return connection;
}

DNSRecordRef clsdnssdRegisterRecord(clsdnssdctx* handle, DNSServiceRef connection, DNSServiceFlags flags,
                                    uint32_t interface_index, const char* full_name, uint16_t type,
                                    uint16_t record_class, uint16_t length, const void* data, uint32_t ttl,
                                    clsdnssdRegistered callback, void* argument) {
  const auto context = context_of(handle);
  const Place place(*context, __func__);
  place.trace(6, "enter");
  // The arguments would be built even if trace then dropped the line, so the test spares the
  // hexadecimal text of the data.
  if (context->trace_level >= 6) {
    place.trace(6,
                "Registering name: \"%s\". Flags: 0x%x Interface index: %u. Type: %u. Class: %u. Time to "
                "live: %u. Data length: %u. Data: %s.\n",
                full_name, flags, interface_index, type, record_class, ttl, length,
                hexadecimal(length, data).c_str());
  }
  auto answer = std::make_unique<Answer>(Answer{.callback = callback, .argument = argument});
  // Stays valid when answer is moved into the map below, since only the pointer moves and the
  // Answer stays where it is.
  const Answer& reply = *answer;
  DNSRecordRef record = nullptr;
  const DNSServiceErrorType error =
      DNSServiceRegisterRecord(connection, &record, flags, interface_index, full_name, type, record_class,
                               length, data, ttl, clsdnssdRegisterRecordReply, answer.get());
  if (error != kDNSServiceErr_NoError) {
    place.trace(0, "Registration of name: \"%s\" failed with error %d.\n", full_name, error);
    place.clsdnssdThrowException(error);
  }
  // Made before the map entry, so that the record is withdrawn if storing it fails. It is declared
  // after answer and so destroyed first, which keeps the Answer alive until then.
  HalfRegistered half(*context, connection, record);
  context->records[record] = {connection, std::move(answer)};

  place.trace(6, "Registration of name: \"%s\" succeeded.\n", full_name);
  place.trace(6, "Waiting for registration of name \"%s\" to complete.\n", full_name);
  // Waits without limit until the responder answers. The caller's callback has thus already run
  // when a successful registration returns.
  clsdnssdWait(*context, connection, 0, [&] { return reply.arrived; });
  // The responder may refuse a record that dns_sd had accepted, for example over a name conflict.
  // The throw then lets half withdraw it.
  if (reply.error != kDNSServiceErr_NoError) {
    Place(*context, "clsdnssdWait").clsdnssdThrowException(reply.error);
  }
  place.trace(6, "Registration of name \"%s\" has completed.\n", full_name);
  place.trace(6, "exit");
  return half.keep();
}

void clsdnssdRemoveRecord(clsdnssdctx* handle, DNSServiceRef connection, DNSRecordRef record,
                          DNSServiceFlags flags) {
  const auto context = context_of(handle);
  const Place place(*context, __func__);
  place.trace(6, "enter");
  void *const record_address = record, *const connection_address = connection;
  const DNSServiceErrorType error = DNSServiceRemoveRecord(connection, record, flags);
  // With a bad reference nothing was removed, so the Answer stays. After other errors the record
  // is taken as gone.
  if (error != kDNSServiceErr_BadReference) context->records.erase(record);
  switch (error) {
    case kDNSServiceErr_NoError:
      place.trace(6, " Deleted record reference %p (service reference %p) flags: 0x%x.\n", record_address,
                  connection_address, flags);
      break;
    case kDNSServiceErr_BadReference:
      place.trace(5,
                  "Deletion of either the record reference %p failed or the service reference %p with flags "
                  "0x%x failed. One or both is invalid.\n",
                  record_address, connection_address, flags);
      place.clsdnssdThrowException(error);
    // The connection to the responder is lost, and the record with it, so the aim is reached and
    // nothing is thrown.
    case kDNSServiceErr_Unknown:
      place.trace(5,
                  "Deletion of record reference %p (service reference %p) failed because the connection to "
                  "mdns failed. Flags 0x%x\n",
                  record_address, connection_address, flags);
      break;
    default:
      place.trace(0,
                  "Deletion of record reference %p (service reference %p) with flags 0x%x failed with error "
                  "%d.\n",
                  record_address, connection_address, flags, error);
      place.clsdnssdThrowException(error);
  }
  place.trace(6, "exit");
}

DNSServiceRef clsdnssdQueryRecord(clsdnssdctx* handle, DNSServiceFlags flags, uint32_t interface_index,
                                  const char* full_name, uint16_t type, uint16_t record_class,
                                  DNSServiceQueryRecordReply callback, void* argument, uint32_t limit) {
  const auto context = context_of(handle);
  const Place place(*context, __func__);
  place.trace(6, "enter");
  place.trace(6,
              "Querying for name: \"%s\". Flags: 0%x Interface index: %u. Type: %u. Class: %u. Time out "
              "(microseconds): %u.\n",
              full_name, flags, interface_index, type, record_class, limit);
  DNSServiceRef opened = nullptr;
  const DNSServiceErrorType error = DNSServiceQueryRecord(&opened, flags, interface_index, full_name, type,
                                                          record_class, callback, argument);
  if (error != kDNSServiceErr_NoError) {
    place.trace(6, "Query for name \"%s\" failed with error %d.\n", full_name, error);
    place.clsdnssdThrowException(error);
  }
  // Frees the query if the wait throws. On success release hands it to the caller, who has to free
  // it.
  Reference query(opened, &DNSServiceRefDeallocate);
  place.trace(6, "Waiting %u microseconds for query for name \"%s\" to complete.\n", limit, full_name);
  // Without a limit the first reply ends the wait. With one, the test stays false and the loop
  // ends by time or quiet. No reply is no error then, so the caller learns of it only because its
  // callback didn't run.
  clsdnssdWait(*context, opened, limit, [&] { return limit == 0 && replies_given(opened) > 0; });
  place.trace(6, "Query for name \"%s\" has completed.\n", full_name);
  place.trace(6, "exit");
  return query.release();
}

void clsdnssdCancel(clsdnssdctx* handle, DNSServiceRef reference) {
  clsdnssdFreeServiceReference(handle, reference);
}

void clsdnssdFreeServiceReference(clsdnssdctx* handle, DNSServiceRef reference) {
  const auto context = context_of(handle);
  DNSServiceRefDeallocate(reference);
  // Done after the connection is closed, when dns_sd no longer uses the Answers. The reference is
  // only compared here, and for a query no entry matches.
  std::erase_if(context->records, [&](const auto& entry) { return entry.second.connection == reference; });
}

// The context isn't looked up, so the handle plays no part in the result.
char* clsdnssdGetErrorMessage(clsdnssdctx*, DNSServiceErrorType code, char* buffer, size_t size) {
  put(buffer, size, clsdnssdFormatError(code));
  return buffer;
}

uint32_t clsdnssdErrorToQuarvex(DNSServiceErrorType code) {
  // The codes count down from kDNSServiceErr_Unknown, with one number (-65546) that stands for nothing.
  if (code == kDNSServiceErr_NoError) return 0;
  // Counting starts at 1: kDNSServiceErr_Unknown, -65537, gives 1 and
  // kDNSServiceErr_NotInitialized, -65545, gives 9.
  if (code <= kDNSServiceErr_Unknown && code >= kDNSServiceErr_NotInitialized) {
    return static_cast<uint32_t>(kDNSServiceErr_Unknown - code + 1);
  }
  if (code <= kDNSServiceErr_AlreadyRegistered && code >= kDNSServiceErr_BadTime) {
    // Without the + 1 the numbers go on unbroken across the gap: kDNSServiceErr_AlreadyRegistered,
    // -65547, gives 10.
    return static_cast<uint32_t>(kDNSServiceErr_Unknown - code);
  }
  return kUnknownError;
}

// Returns 1 when there is something to process, and 0 both after a timeout and after a failure.
// The limit is in microseconds, and 0 waits for as long as it takes.
uint32_t sclsdnssdWaitOnReference(clsdnssdctx* handle, DNSServiceRef reference, uint32_t limit) {
  std::optional<Microseconds> time;
  if (limit > 0) time = Microseconds(limit);
  return wait_on(*context_of(handle), reference, time) == Wait::ready;
}

// Gives 1 only if the responder is known to be stopped. When that can't be found out, the answer
// is 0.
uint32_t sclsdnssdServiceStopped() {
  try {
    return responder_is_stopped();
  } catch (const std::system_error&) {  // no descriptors to ask with
    return 0;
  }
}
