/*
 * Runs a DNS-SD client library and the code built on it against a responder that a test starts for
 * itself, and skips where none can be had. Raw client calls return a reference; process() polls
 * its socket and lets the library call handlers, which write what they got as text lines into a
 * vector the test then compares. The Wrapper tests use a layer that waits by itself, throws its
 * errors and traces. The last test looks up host addresses through both. Since handlers keep a
 * plain pointer to the test's variables, a reference must not be processed after these are gone.
 */
#include <arpa/inet.h>
#include <fcntl.h>
#include <gmock/gmock.h>
#include <poll.h>
#include <sys/resource.h>
#include <sys/time.h>
#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <cstdarg>
#include <string>
#include <thread>
#include <vector>

#include "platform/clock.h"
#include "platform/text.h"
#include "platform/unique_fd.h"
#include "qvx/clsdnssd.h"
#include "qvx/clsinet.h"
#include "qvx/clsk.h"
#include "qvx/clsret.h"
#include "support/responder.h"
#include "support/short_of_memory.h"

using testing::Contains;
using testing::ElementsAre;
using testing::Not;

namespace qvx {
namespace {

// A macro, because it has to declare `responder` in the test's own scope and GTEST_SKIP has to
// return from the test body itself. Put it first: the responder then outlives the test's other
// locals.
#define NEED_RESPONDER()                    \
  const auto responder = Responder::make(); \
  if (!responder) GTEST_SKIP() << "only root can have a responder of its own"

using Lines = std::vector<std::string>;

/// Processes what comes until `done`; the last error.
template <class Done>
DNSServiceErrorType process(DNSServiceRef reference, Done done) {
  // The 60 seconds are for the whole wait, not for one poll. Running out of time, or a failing
  // poll, also returns kDNSServiceErr_NoError, so a caller has to check its result as well as the
  // returned error.
  const Deadline end = Deadline::after(std::chrono::seconds(60));
  // `done` is asked before the reference is touched. A condition that holds already costs no wait,
  // and a handler may free the reference as long as `done` is true afterwards.
  while (!done() && !end.passed()) {
    pollfd socket = {DNSServiceRefSockFD(reference), POLLIN, 0};
    if (::poll(&socket, 1, end.poll_timeout()) <= 0) break;
    // DNSServiceProcessResult would block without input, so it runs only after poll has reported
    // some. It calls the handlers on this thread, so they need no locks.
    if (const auto error = DNSServiceProcessResult(reference)) return error;
  }
  return kDNSServiceErr_NoError;
}

void registered(DNSServiceRef, DNSServiceFlags, DNSServiceErrorType error, const char* name, const char* type,
                const char* domain, void* lines) {
  // The error code comes first, so a success reads "0 one _kiveo._tcp. local." and a failure would
  // show up in the comparison.
  static_cast<Lines*>(lines)->push_back(std::to_string(error) + " " + name + " " + type + " " + domain);
}

void browsed(DNSServiceRef, DNSServiceFlags flags, uint32_t, DNSServiceErrorType, const char* name,
             const char* type, const char* domain, void* lines) {
  // A service that appears gives "+one _kiveo._tcp. local.", one that goes the same with "-".
  // Lines are appended, so the tests can wait for a certain number of events.
  static_cast<Lines*>(lines)->push_back((flags & kDNSServiceFlagsAdd ? "+" : "-") + std::string(name) + " " +
                                        type + " " + domain);
}

// Replaces the lines instead of appending, so they hold just the latest result: full name, host,
// port, TXT data. The port comes in network byte order. The TXT data is copied by length, since it
// is binary and need not end in a zero.
void resolved(DNSServiceRef, DNSServiceFlags, uint32_t, DNSServiceErrorType, const char* full_name,
              const char* host, uint16_t port, uint16_t length, const unsigned char* txt, void* lines) {
  *static_cast<Lines*>(lines) = {full_name, host, std::to_string(ntohs(port)),
                                 std::string(reinterpret_cast<const char*>(txt), length)};
}

// Registers a service and returns once its handler has written a line. `lines` must be empty for
// that: if it has content, process() returns at once without a confirmation. The caller owns the
// reference, and the service stays on offer until it is freed.
DNSServiceRef offer(const char* name, Lines& lines, const std::string& txt = "") {
  DNSServiceRef reference = nullptr;
  EXPECT_EQ(DNSServiceRegister(&reference, 0, 0, name, "_kiveo._tcp", nullptr, nullptr, htons(2016),
                               txt.size(), txt.data(), registered, &lines),
            0);
  EXPECT_EQ(process(reference, [&] { return !lines.empty(); }), 0);
  return reference;
}

TEST(DnsSdClient, FindsWhatIsRegisteredUntilItIsWithdrawn) {
  NEED_RESPONDER();
  Lines first, second, found, types, details;
  // Entries of a TXT record, each behind a byte with its length: a value, a key alone and an empty
  // value, 12 bytes in all. The literals are split because a hex escape takes all hex digits that
  // follow: "\x03a" would be one character.
  const std::string txt =
      "\x03"
      "a=1"
      "\x04"
      "path"
      "\x02"
      "z=";
  DNSServiceRef service = offer("one", first, txt);
  EXPECT_THAT(first, ElementsAre("0 one _kiveo._tcp. local."));
  // The name is taken by now, so the responder picks another one. The handler reports the name in
  // use, not the one asked for.
  DNSServiceRef same_name = offer("one", second);
  EXPECT_THAT(second, ElementsAre("0 one #2 _kiveo._tcp. local."));

  DNSServiceRef search, type_search, resolution;
  ASSERT_EQ(DNSServiceBrowse(&search, 0, 0, "_kiveo._tcp", nullptr, browsed, &found), 0);
  // This search stays open to the end of the test, where it has to report the withdrawal. The two
  // services may come in either order.
  EXPECT_EQ(process(search, [&] { return found.size() == 2; }), 0);
  EXPECT_THAT(found,
              testing::UnorderedElementsAre("+one _kiveo._tcp. local.", "+one #2 _kiveo._tcp. local."));

  // This special name lists types instead of services. The answer is split as if it were a
  // service: "_kiveo" comes as the name, "_tcp.local." as the type and "." as the domain.
  ASSERT_EQ(DNSServiceBrowse(&type_search, 0, 0, "_services._dns-sd._udp", nullptr, browsed, &types), 0);
  EXPECT_EQ(process(type_search, [&] { return !types.empty(); }), 0);
  EXPECT_THAT(types, ElementsAre("+_kiveo _tcp.local. ."));

  ASSERT_EQ(DNSServiceResolve(&resolution, 0, 0, "one", "_kiveo._tcp", "local.", resolved, &details), 0);
  EXPECT_EQ(process(resolution, [&] { return !details.empty(); }), 0);
  EXPECT_THAT(details, ElementsAre("one._kiveo._tcp.local.", "node1.local.", "2016", txt));

  // What other hosts see is the record itself.
  DNSServiceRef query;
  std::string sent;
  // Captures nothing, as only such a lambda converts to the plain function pointer the library
  // takes. The string arrives through the last argument.
  const auto answered = [](DNSServiceRef, DNSServiceFlags, uint32_t, DNSServiceErrorType, const char*,
                           uint16_t, uint16_t, uint16_t length, const void* data, uint32_t, void* sent) {
    static_cast<std::string*>(sent)->assign(static_cast<const char*>(data), length);
  };
  // Type 16 is TXT and class 1 is IN. The name is the full one that resolving gave, so this also
  // shows that it can be used in a query as it is.
  ASSERT_EQ(DNSServiceQueryRecord(&query, 0, 0, details[0].c_str(), 16, 1, answered, &sent), 0);
  EXPECT_EQ(process(query, [&] { return !sent.empty(); }), 0);
  EXPECT_EQ(sent, txt);
  DNSServiceRefDeallocate(query);

  // Freeing the reference withdraws the service. "one #2" is still on offer, so the third line can
  // only be about "one".
  DNSServiceRefDeallocate(service);
  EXPECT_EQ(process(search, [&] { return found.size() == 3; }), 0);
  EXPECT_EQ(found.back(), "-one _kiveo._tcp. local.");
  for (DNSServiceRef reference : {same_name, search, type_search, resolution}) {
    DNSServiceRefDeallocate(reference);
  }
}

TEST(DnsSdClient, FindsSubtypesAsTheyAreRegistered) {
  NEED_RESPONDER();
  // A type may be followed by a comma and a subtype. "slow" is registered under the bare type and
  // so must not be found through the subtype.
  constexpr char kType[] = "_kiveo._tcp,_fast";
  Lines lines, found;
  DNSServiceRef search, service, other = offer("slow", lines);
  // Without a handler there is no confirmation to wait for; the search below waits until the
  // service shows up.
  ASSERT_EQ(DNSServiceRegister(&service, 0, 0, "one", kType, nullptr, nullptr, htons(2016), 0, nullptr,
                               nullptr, nullptr),
            0);
  ASSERT_EQ(DNSServiceBrowse(&search, 0, 0, kType, nullptr, browsed, &found), 0);
  EXPECT_EQ(process(search, [&] { return !found.empty(); }), 0);
  EXPECT_THAT(found, ElementsAre("+one _kiveo._tcp. local."));
  for (DNSServiceRef reference : {search, service, other}) DNSServiceRefDeallocate(reference);
  // A search takes one subtype at most, and resolving takes none, as an instance is named by its
  // bare type.
  EXPECT_EQ(DNSServiceBrowse(&search, 0, 0, "_kiveo._tcp,_fast,_new", nullptr, browsed, &found),
            kDNSServiceErr_BadParam);
  EXPECT_EQ(DNSServiceResolve(&search, 0, 0, "one", kType, "local.", resolved, &found),
            kDNSServiceErr_BadParam);
}

TEST(DnsSdClient, MakesFullNamesInADomainOnly) {
  char name[kDNSServiceMaxDomainName];
  // A dot inside the instance name gets a backslash, so "a.b" remains one label. The dots of type
  // and domain separate labels and stay bare.
  EXPECT_EQ(DNSServiceConstructFullName(name, "a.b", "_kiveo._tcp", "local."), 0);
  EXPECT_STREQ(name, "a\\.b._kiveo._tcp.local.");
  for (const char* domain : {"", "."}) {
    EXPECT_EQ(DNSServiceConstructFullName(name, "a", "_kiveo._tcp", domain), kDNSServiceErr_BadParam);
  }
}

/// Hosts without a domain, of which Avahi takes no whole services.
TEST(DnsSdClient, OffersServicesOnAnyHost) {
  NEED_RESPONDER();
  // A short name, the local host, an address and a name in another domain: each must come back
  // from resolving as it was given, with just a final dot added.
  for (const std::string host : {"node2", "localhost", "10.1.2.3", "node2.example.com"}) {
    Lines first, second, found, types, details;
    const std::string txt =
                          "\x03"
                          "a=1"
                          "\x01"
                          "b",
                      other =
                          "\x03"
                          "a=2";
    // The two services of a round differ in their ports, so the 2016 seen when resolving proves
    // that the result belongs to the first one.
    const auto offer_on_host = [&](uint16_t port, Lines& lines) {
      DNSServiceRef reference = nullptr;
      EXPECT_EQ(DNSServiceRegister(&reference, 0, 0, "a.b", "_kiveo._tcp", nullptr, host.c_str(), htons(port),
                                   txt.size(), txt.data(), registered, &lines),
                0);
      EXPECT_EQ(process(reference, [&] { return !lines.empty(); }), 0);
      return reference;
    };
    // Declarators are initialized from left to right, so the service on port 2016 gets the plain
    // name and the other one "#2".
    DNSServiceRef const service = offer_on_host(2016, first), same_name = offer_on_host(2017, second);
    EXPECT_THAT(first, ElementsAre("0 a.b _kiveo._tcp. local."));
    EXPECT_THAT(second, ElementsAre("0 a.b #2 _kiveo._tcp. local."));

    DNSServiceRef search, type_search, resolution;
    ASSERT_EQ(DNSServiceBrowse(&search, 0, 0, "_kiveo._tcp", nullptr, browsed, &found), 0);
    EXPECT_EQ(process(search, [&] { return found.size() == 2; }), 0);
    EXPECT_THAT(found, Contains("+a.b _kiveo._tcp. local."));
    ASSERT_EQ(DNSServiceBrowse(&type_search, 0, 0, "_services._dns-sd._udp", nullptr, browsed, &types), 0);
    EXPECT_EQ(process(type_search, [&] { return !types.empty(); }), 0);

    ASSERT_EQ(DNSServiceResolve(&resolution, 0, 0, "a.b", "_kiveo._tcp", "local.", resolved, &details), 0);
    EXPECT_EQ(process(resolution, [&] { return !details.empty(); }), 0);
    // The full name has the dot escaped, while the search above reports the bare instance name.
    EXPECT_THAT(details, ElementsAre("a\\.b._kiveo._tcp.local.", host + ".", "2016", txt));
    // A null record stands for the service's own TXT record. The resolution is still open and has
    // to report the change by itself.
    EXPECT_EQ(DNSServiceUpdateRecord(service, nullptr, 0, other.size(), other.data(), 0), 0);
    EXPECT_EQ(process(resolution, [&] { return details.back() == other; }), 0);
    // Checked again because process() returns 0 on a timeout, too.
    EXPECT_EQ(details.back(), other);

    DNSServiceRefDeallocate(same_name);
    DNSServiceRefDeallocate(service);
    // Two arrivals and two withdrawals make four lines. Waiting for them keeps services of this
    // host out of the next round, which uses the same names.
    EXPECT_EQ(process(search, [&] { return found.size() == 4; }), 0);
    for (DNSServiceRef reference : {search, type_search, resolution}) DNSServiceRefDeallocate(reference);
  }
}

TEST(DnsSdClient, OffersServicesInTheDomainOfTheResponder) {
  const auto responder = Responder::make("lan");
  if (!responder) GTEST_SKIP() << "only root can have a responder of its own";
  for (const char* host : {"node2", "node2.lan"}) {
    Lines lines, found;
    DNSServiceRef service, search;
    // Neither call names a domain, so both have to use that of the responder, "lan". The host
    // serves as the instance name as well, which keeps the rounds apart.
    ASSERT_EQ(DNSServiceRegister(&service, 0, 0, host, "_kiveo._tcp", nullptr, host, htons(2016), 0, nullptr,
                                 registered, &lines),
              0);
    EXPECT_EQ(process(service, [&] { return !lines.empty(); }), 0);
    const std::string whole_name = host + std::string(" _kiveo._tcp. lan.");
    EXPECT_THAT(lines, ElementsAre("0 " + whole_name));
    ASSERT_EQ(DNSServiceBrowse(&search, 0, 0, "_kiveo._tcp", nullptr, browsed, &found), 0);
    // Looks for one line instead of counting lines: the service of the round before was freed
    // without waiting for its withdrawal and may still turn up.
    EXPECT_EQ(process(search, [&] { return std::ranges::count(found, "+" + whole_name) > 0; }), 0);
    EXPECT_THAT(found, Contains("+" + whole_name));
    for (DNSServiceRef reference : {service, search}) DNSServiceRefDeallocate(reference);
  }
}

TEST(DnsSdClient, TellsBadArgumentsFromALostResponder) {
  NEED_RESPONDER();
  Lines lines;
  DNSServiceRef search, refused;
  EXPECT_EQ(DNSServiceBrowse(&refused, 0, 0, "no type", nullptr, browsed, &lines), kDNSServiceErr_BadParam);
  EXPECT_EQ(refused, nullptr);
  // A label of a domain name has at most 63 bytes, so 64 is the shortest name that is too long.
  const std::string long_name(64, 'n');
  EXPECT_EQ(DNSServiceRegister(&refused, 0, 0, long_name.c_str(), "_kiveo._tcp", nullptr, nullptr, 1, 0,
                               nullptr, registered, &lines),
            kDNSServiceErr_BadParam);
  // Refused arguments must not count as a lost responder, which would give 1 as it does below.
  EXPECT_EQ(sclsdnssdServiceStopped(), 0u);

  ASSERT_EQ(DNSServiceBrowse(&search, 0, 0, "_kiveo._tcp", nullptr, browsed, &lines), 0);
  responder->stop();
  // The condition never holds, so only the error can end this early. The next call shows that the
  // error stays with the reference, which still has to be freed.
  EXPECT_EQ(process(search, [] { return false; }), kDNSServiceErr_Unknown);
  EXPECT_EQ(DNSServiceProcessResult(search), kDNSServiceErr_Unknown);
  DNSServiceRefDeallocate(search);
  EXPECT_EQ(sclsdnssdServiceStopped(), 1u);
  EXPECT_EQ(DNSServiceCreateConnection(&refused), kDNSServiceErr_Unknown);
}

TEST(DnsSdClient, RefusesNamesThatAreNoText) {
  NEED_RESPONDER();
  // The byte 0xff occurs nowhere in valid UTF-8. Each service below has one bad field and is
  // otherwise fine, so the refusal can only come from that field.
  constexpr char kBad[] = "x\xff";
  const struct {
    const char *name, *type, *domain, *host;
  } services[] = {{kBad, "_kiveo._tcp", nullptr, nullptr},
                  {"a\tb", "_kiveo._tcp", nullptr, nullptr},  // nobody would find it
                  {"one", kBad, nullptr, nullptr},
                  {"one", "_kiveo._tcp", kBad, nullptr},
                  {"one", "_kiveo._tcp", nullptr, kBad}};
  DNSServiceRef refused, connection;
  for (const auto& [name, type, domain, host] : services) {
    // The handler's argument may be null here and below, since a refused call never gets as far as
    // running its handler.
    EXPECT_EQ(
        DNSServiceRegister(&refused, 0, 0, name, type, domain, host, 1, 0, nullptr, registered, nullptr),
        kDNSServiceErr_BadParam);
  }
  EXPECT_EQ(DNSServiceBrowse(&refused, 0, 0, kBad, nullptr, browsed, nullptr), kDNSServiceErr_BadParam);
  EXPECT_EQ(DNSServiceResolve(&refused, 0, 0, kBad, "_kiveo._tcp", "local.", resolved, nullptr),
            kDNSServiceErr_BadParam);
  const auto answered = [](DNSServiceRef, DNSServiceFlags, uint32_t, DNSServiceErrorType, const char*,
                           uint16_t, uint16_t, uint16_t, const void*, uint32_t, void*) {};
  EXPECT_EQ(DNSServiceQueryRecord(&refused, 0, 0, kBad, 1, 1, answered, nullptr), kDNSServiceErr_BadParam);
  ASSERT_EQ(DNSServiceCreateConnection(&connection), 0);
  DNSRecordRef record;
  // Type, class and the four bytes of data fit an address record, which leaves the name as the
  // reason for the refusal.
  EXPECT_EQ(DNSServiceRegisterRecord(connection, &record, 0, 0, kBad, 1, 1, 4, "1234", 120, nullptr, nullptr),
            kDNSServiceErr_BadParam);
  DNSServiceRefDeallocate(connection);
}

TEST(DnsSdClient, SaysWhenMemoryIsShort) {
  NEED_RESPONDER();
  Lines lines;
  DNSServiceRef service = offer("one", lines,
                                "\x03"
                                "a=1");
  run_short_of_memory([] {
    // These handlers only set a flag. Those above build strings, which would need memory
    // themselves just when it is short.
    constexpr auto found = [](DNSServiceRef, DNSServiceFlags, uint32_t, DNSServiceErrorType, const char*,
                              const char*, const char*, void* seen) { *static_cast<bool*>(seen) = true; };
    constexpr auto resolved = [](DNSServiceRef, DNSServiceFlags, uint32_t, DNSServiceErrorType, const char*,
                                 const char*, uint16_t, uint16_t, const unsigned char*,
                                 void* seen) { *static_cast<bool*>(seen) = true; };
    DNSServiceRef reference;
    // A call that failed has left nothing to wait for or to free. `seen` is a reference, so it is
    // read after the handler had its chance: waiting must succeed exactly if the handler ran.
    const auto finish = [&](DNSServiceErrorType error, const bool& seen) {
      if (!worked(error, kDNSServiceErr_NoMemory)) return;
      EXPECT_EQ(worked(process(reference, [&] { return seen; }), kDNSServiceErr_NoMemory), seen);
      DNSServiceRefDeallocate(reference);
    };
    bool seen[2] = {};
    finish(DNSServiceBrowse(&reference, 0, 0, "_kiveo._tcp", nullptr, found, &seen[0]), seen[0]);
    finish(DNSServiceResolve(&reference, 0, 0, "one", "_kiveo._tcp", "local.", resolved, &seen[1]), seen[1]);
    // There is no handler and so nothing to wait for; only the call itself is tried.
    if (worked(DNSServiceRegister(&reference, 0, 0, "two", "_other._tcp", nullptr, nullptr, 1, 0, nullptr,
                                  nullptr, nullptr),
               kDNSServiceErr_NoMemory)) {
      DNSServiceRefDeallocate(reference);
    }
  });
  DNSServiceRefDeallocate(service);
}

TEST(DnsSdClient, SaysWhenDescriptorsAreShort) {
  NEED_RESPONDER();
  rlimit limit;
  ::getrlimit(RLIMIT_NOFILE, &limit);
  Lines found;
  DNSServiceRef reference;
  DNSServiceErrorType error = kDNSServiceErr_NoMemory;
  // Allows one more descriptor each time until the call works, so that it fails at each place
  // where it needs one. `error` starts as a failure just to enter the loop.
  for (rlim_t free = 0; error != kDNSServiceErr_NoError; ++free) {
    // open() returns the lowest free number, so all below it are in use. It stays open during the
    // call: with `free` at 0 or 1 there is no descriptor left at all, with 2 there is at most one.
    const UniqueFd first_free(::open("/dev/null", O_RDONLY | O_CLOEXEC));
    // The hard limit stays as it was, since without privileges the soft one could not be raised
    // again beyond it.
    const rlimit few = {first_free.get() + free, limit.rlim_max};
    ::setrlimit(RLIMIT_NOFILE, &few);
    error = DNSServiceBrowse(&reference, 0, 0, "_kiveo._tcp", nullptr, browsed, &found);
    ::setrlimit(RLIMIT_NOFILE, &limit);
    // The limit is back by now, so reporting a failure does not suffer from it.
    EXPECT_TRUE(error == kDNSServiceErr_NoError || error == kDNSServiceErr_NoMemory) << error << " " << free;
  }
  DNSServiceRefDeallocate(reference);
}

TEST(DnsSdClient, SurvivesTheBusAndLeavesSignalsAlone) {
  NEED_RESPONDER();
  Lines lines;
  DNSServiceRef connection, service = offer("one", lines);
  ASSERT_EQ(DNSServiceCreateConnection(&connection), 0);
  // The client is not told; it notices only when it writes. Such a write raises SIGPIPE, which by
  // default would end the test program.
  responder->stop_with_bus();
  DNSRecordRef record;  // writes to a broken socket
  EXPECT_EQ(DNSServiceRegisterRecord(connection, &record, 0, 0, "vip.local", 1, 1, 4, "1234", 120, nullptr,
                                     nullptr),
            kDNSServiceErr_Unknown);
  DNSServiceRefDeallocate(connection);
  DNSServiceRefDeallocate(service);
  // signal() returns the handler set before, which shows that the client survived the write
  // without changing how the program treats SIGPIPE.
  EXPECT_EQ(::signal(SIGPIPE, SIG_DFL), SIG_DFL);
}

TEST(DnsSdClient, HandlersMayThrowAndCloseTheirOwnReference) {
  NEED_RESPONDER();
  Lines lines;
  // `lines` already has an entry when "two" is offered, so this does not wait for its
  // confirmation. The search below waits for both services.
  DNSServiceRef service = offer("one", lines), other = offer("two", lines);
  struct Seen {
    int calls = 0;
    bool closed = false;
  } seen;
  const auto handler = [](DNSServiceRef reference, DNSServiceFlags, uint32_t, DNSServiceErrorType,
                          const char*, const char*, const char*, void* argument) {
    auto* seen = static_cast<Seen*>(argument);
    // The exception has to pass through the library and process() to the test, and leave the
    // reference fit for use.
    if (++seen->calls == 1) throw std::string("first");
    seen->closed = true;
    DNSServiceRefDeallocate(reference);
  };
  DNSServiceRef search;
  ASSERT_EQ(DNSServiceBrowse(&search, 0, 0, "_kiveo._tcp", nullptr, handler, &seen), 0);
  EXPECT_THROW(process(search, [&] { return seen.closed; }), std::string);
  // Goes on with the same reference. The second call frees it, and process() then sees `closed`
  // before it would touch it again. So it must not be freed below.
  EXPECT_EQ(process(search, [&] { return seen.closed; }), 0);
  EXPECT_EQ(seen.calls, 2);
  DNSServiceRefDeallocate(service);
  DNSServiceRefDeallocate(other);
}

TEST(TxtRecord, KeepsEntriesAndStopsAtDamage) {
  TXTRecordRef record;
  TXTRecordCreate(&record, 0, nullptr);
  EXPECT_EQ(TXTRecordSetValue(&record, "a", 1, "1"), 0);
  EXPECT_EQ(TXTRecordSetValue(&record, "flag", 0, nullptr), 0);
  // Keys ignore case, so this replaces "a=1". The new entry goes to the end, behind "flag".
  EXPECT_EQ(TXTRecordSetValue(&record, "A", 2, "22"), 0);
  // A key cannot contain "=", as the first one in an entry ends the key.
  EXPECT_EQ(TXTRecordSetValue(&record, "a=b", 0, nullptr), kDNSServiceErr_Invalid);
  const std::string bytes(static_cast<const char*>(TXTRecordGetBytesPtr(&record)),
                          TXTRecordGetLength(&record));
  EXPECT_EQ(bytes,
            "\x04"
            "flag"
            "\x04"
            "A=22");
  EXPECT_EQ(TXTRecordGetCount(bytes.size(), bytes.data()), 2);
  // Without its last byte the second entry promises 4 bytes but has 3, so only the first one
  // counts.
  EXPECT_EQ(TXTRecordGetCount(bytes.size() - 1, bytes.data()), 1);
  uint8_t length = 9;
  EXPECT_EQ(TXTRecordGetValuePtr(bytes.size(), bytes.data(), "flag", &length), nullptr);
  // "flag" with its length takes bytes 0 to 4, the next length byte 5 and "A=" bytes 6 and 7, so
  // the value starts at 8.
  EXPECT_EQ(TXTRecordGetValuePtr(bytes.size(), bytes.data(), "a", &length), bytes.data() + 8);
  EXPECT_EQ(length, 2);
  EXPECT_EQ(TXTRecordRemoveValue(&record, "FLAG"), 0);
  // What remains is "A=22" with its length byte.
  EXPECT_EQ(TXTRecordGetLength(&record), 5);
  TXTRecordDeallocate(&record);
}

// Sets up the library and a context of the wrapper for each test and takes them down in reverse
// order. The context is made before the test body starts a responder and ends after that one is
// gone, so neither step may depend on a responder.
class Wrapper : public testing::Test {
 protected:
  Wrapper() {
    clskInit(0, nullptr, nullptr);
    context_ = clsdnssdInitialize(clskgcbGetDefaultCallbacks(), nullptr, nullptr, nullptr, 0);
  }
  ~Wrapper() override {
    clsdnssdTerminate(context_);
    clskTerm();
  }

  /// Asks for an address; how long it took, in milliseconds.
  uint32_t ask(const char* name, uint32_t limit, Lines& lines) {
    // `limit` is in microseconds, the result in milliseconds; a limit of 0 waits until an answer
    // comes or the responder is lost. Unsigned subtraction stays right even if the 32-bit count
    // wraps in between.
    const uint32_t start = tick_ms();
    clsdnssdFreeServiceReference(context_,
                                 clsdnssdQueryRecord(context_, 0, 0, name, 1, 1, answered, &lines, limit));
    return tick_ms() - start;
  }

  static void answered(DNSServiceRef, DNSServiceFlags, uint32_t, DNSServiceErrorType, const char*, uint16_t,
                       uint16_t, uint16_t length, const void* data, uint32_t, void* lines) {
    // Filled with zeros and read up to the first one, which cuts the unused rest. Data that is not
    // 4 bytes long gives an empty line.
    std::string text(INET_ADDRSTRLEN, 0);
    if (length == 4) ::inet_ntop(AF_INET, data, text.data(), text.size());
    static_cast<Lines*>(lines)->push_back(text.c_str());
  }

  clsdnssdctx* context_;
};

TEST_F(Wrapper, RegistersRecordsAndQueriesThem) {
  NEED_RESPONDER();
  int calls = 0;
  const auto count = [](void* calls) { ++*static_cast<int*>(calls); };
  const unsigned char address[] = {10, 1, 2, 3}, other[] = {10, 9, 9, 9};
  DNSServiceRef connection = clsdnssdCreateConnection(context_);
  DNSRecordRef first = clsdnssdRegisterRecord(context_, connection, kDNSServiceFlagsUnique, 0, "vip.local.",
                                              1, 1, 4, address, 120, count, &calls);
  clsdnssdRegisterRecord(context_, connection, kDNSServiceFlagsUnique, 0, "vip2.local.", 1, 1, 4, other, 120,
                         count, &calls);
  // Nothing was processed here, so each registration must have waited for its confirmation before
  // it returned.
  EXPECT_EQ(calls, 2);

  Lines lines;
  ask("vip.local", 0, lines);
  EXPECT_THAT(lines, ElementsAre("10.1.2.3"));
  // With a limit the query goes on collecting for a while after an answer, but ends long before
  // the 5 seconds. `lines` is not compared again, so it may gather repeats.
  const uint32_t spent = ask("vip.local", 5'000'000, lines);
  EXPECT_GE(spent, 290u);  // three pauses of 100 ms behind the last answer
  EXPECT_LT(spent, 4900u);

  clsdnssdRemoveRecord(context_, connection, first, 0);
  uint32_t silence;
  do {  // others forget a withdrawn record after a second
    lines.clear();
    // Once nobody answers, the query uses up its whole limit of 500 ms; the check below leaves one
    // for rounding.
    silence = ask("vip.local", 500'000, lines);
  } while (!lines.empty());
  EXPECT_GE(silence, 499u);

  std::string error;
  // The record is gone already, so removing it a second time must throw.
  clskTry { clsdnssdRemoveRecord(context_, connection, first, 0); }
  clskCatchAll { error = clskThrGetEx(); }
  clskEndTry;
  EXPECT_EQ(error, "clskec:ruvo:CLSDNSSD:5");
  clsdnssdFreeServiceReference(context_, connection);
}

/// The record that needs no probes is answered at once, the other one after many signals.
TEST_F(Wrapper, WaitsForAnswersWhateverComesBefore) {
  NEED_RESPONDER();
  const unsigned char address[] = {10, 1, 2, 3};
  DNSServiceRef connection = clsdnssdCreateConnection(context_);
  DNSRecordRef shared;
  const auto ignore = [](DNSServiceRef, DNSRecordRef, DNSServiceFlags, DNSServiceErrorType, void*) {};
  ASSERT_EQ(DNSServiceRegisterRecord(connection, &shared, 0, 0, "shared.local.", 1, 1, 4, address, 120,
                                     ignore, nullptr),
            0);
  ::signal(SIGALRM, [](int) {});
  // The first pair is the interval and the second the time to the first signal, 10 ms each. The
  // handler does nothing, but without one SIGALRM would end the program; with it, waiting calls
  // are interrupted over and over.
  const itimerval often{{0, 10'000}, {0, 10'000}}, never{};
  ::setitimer(ITIMER_REAL, &often, nullptr);
  int calls = 0;
  clsdnssdRegisterRecord(
      context_, connection, kDNSServiceFlagsUnique, 0, "vip.local.", 1, 1, 4, address, 120,
      [](void* calls) { ++*static_cast<int*>(calls); }, &calls);
  Lines lines;
  // An interrupted pause must be resumed and not cut short, or the total would fall below 290 ms.
  EXPECT_GE(ask("vip.local", 5'000'000, lines), 290u);  // others may answer, too
  ::setitimer(ITIMER_REAL, &never, nullptr);
  // The confirmation of "shared.local." comes over the same connection and must not be taken for
  // that of "vip.local.".
  EXPECT_EQ(calls, 1);
  clsdnssdFreeServiceReference(context_, connection);
}

TEST_F(Wrapper, ThrowsWithoutResponder) {
  ::setenv("DBUS_SYSTEM_BUS_ADDRESS", "unix:path=/nowhere", 1);
  // Needs no responder of its own, so this test also runs without root.
  EXPECT_EQ(sclsdnssdServiceStopped(), 1u);
  std::string error, message;
  Lines lines;
  clskTry { ask("node1.local", 1000, lines); }
  clskCatchAll {
    error = clskThrGetEx();
    message = clskThrGetMsg();
  }
  clskEndTry;
  EXPECT_EQ(error, "clskec:ruvo:CLSDNSSD:1");
  EXPECT_THAT(message, testing::StartsWith("CLSDNSSD-00001: The DNS-SD responder"));
}

TEST_F(Wrapper, StopsWaitingWhenTheResponderIsLost) {
  NEED_RESPONDER();
  std::string error;
  Lines lines;
  std::thread later([&] {
    ::usleep(300'000);
    responder->stop();
  });
  // No host has this name and the limit is 0, so only the loss of the responder can end the wait.
  clskTry { ask("nobody.local", 0, lines); }
  clskCatchAll { error = clskThrGetEx(); }
  clskEndTry;
  // The thread uses `responder`, so it has to end before that goes out of scope.
  later.join();
  EXPECT_EQ(error, "clskec:ruvo:CLSDNSSD:1");
}

// Global, since keep_trace makes no use of the pointers it is handed.
std::string traces;

// The numbers are the positions of the format and of its first argument, counted from 1, so the
// compiler can check calls.
QVX_PRINTF(4, 5) void keep_trace(void*, void*, uint32_t, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  traces += vformat(format, arguments) + "\n";
  va_end(arguments);
}

TEST_F(Wrapper, TracesNamesAsTheyAre) {
  NEED_RESPONDER();
  // A copy of the default callbacks in which only the trace function differs. It goes to a second
  // context and leaves context_ alone.
  clscb callbacks = *clskgcbGetDefaultCallbacks();
  callbacks.tracef = keep_trace;
  clsdnssdctx* traced = clsdnssdInitialize(&callbacks, nullptr, nullptr, nullptr, 6);
  Lines lines;
  const std::string wait = "for 0 seconds 1000 microseconds";
  // Its time may be over before it waits.
  for (int tries = 0; tries < 100 && traces.find(wait) == traces.npos; ++tries) {
    // "%n" and "%s" would be conversions if the name became part of a format. It has to arrive in
    // the trace unchanged, as an argument.
    clsdnssdFreeServiceReference(
        traced, clsdnssdQueryRecord(traced, 0, 0, "100%n%s.local", 1, 1, answered, &lines, 1'500));
  }
  clsdnssdTerminate(traced);
  EXPECT_THAT(traces,
              testing::HasSubstr("Querying for name: \"100%n%s.local\". Flags: 00 Interface index: 0."));
  EXPECT_THAT(traces, testing::HasSubstr(wait));
}

TEST_F(Wrapper, NumbersAndMessagesOfErrors) {
  // Counted down from -65536, the numbers tried follow the distance up to 9; 10 has none, and from
  // 11 on they are one less: -65559 is 23 away and gives 22. Codes outside the range give 3999.
  const std::pair<int, uint32_t> numbers[] = {{0, 0},       {-65537, 1},   {-65545, 9},  {-65546, 3999},
                                              {-65547, 10}, {-65548, 11},  {-65559, 22}, {-65560, 3999},
                                              {1, 3999},    {-65536, 3999}};
  for (const auto& [code, number] : numbers) EXPECT_EQ(clsdnssdErrorToQuarvex(code), number) << code;
  char text[100];
  // A buffer of 10 holds 9 characters and the final zero, so the message is cut but still
  // terminated.
  EXPECT_STREQ(clsdnssdGetErrorMessage(context_, -65548, text, 10), "CLSDNSSD-");
  EXPECT_STREQ(clsdnssdGetErrorMessage(context_, 77, text, sizeof text),
               "CLSDNSSD-03999: Unknown DNS-SD error 77");
}

TEST(NamesOverDnsSd, GiveTheAddressesOfHostsThatAnswer) {
  NEED_RESPONDER();
  clsinetctx* context = nullptr;
  ASSERT_EQ(clsinet_init(&context, clskgcbGetDefaultCallbacks(), 0), 0u);
  clsinet_nodedata node;
  slosError error;
  ASSERT_EQ(clsinet_GetNodeData(context, &error, "node1", nullptr, &node, CLSINET_FLAG_DNSSD), 0u);
  ASSERT_EQ(node.count, 1u);
  char text[64];
  ::inet_ntop(AF_INET, node.entries[0].address.address, text, sizeof text);
  EXPECT_STREQ(text, "127.0.0.1");
  EXPECT_EQ(node.entries[0].address.type, uint32_t{CLSINET_IPV4});
  // An entry of type 0 follows the last address, so the list can be read without the count, too.
  EXPECT_EQ(node.entries[1].address.type, 0u);
  clsinet_FreeNodeData(context, &node);

  EXPECT_EQ(clsinet_GetNodeData(context, &error, "node2", nullptr, &node, CLSINET_FLAG_DNSSD),
            uint32_t{clsretResolveFail});
  // Both failures return the same code; only `error` tells them apart. A host that does not answer
  // leaves the category at 0, while a lost responder fills in the client's error and the call that
  // failed.
  EXPECT_EQ(error.category, 0);
  responder->stop();
  EXPECT_EQ(clsinet_GetNodeData(context, &error, "node1", nullptr, &node, CLSINET_FLAG_DNSSD),
            uint32_t{clsretResolveFail});
  EXPECT_EQ(int(error.oserr), kDNSServiceErr_Unknown);
  EXPECT_STREQ(error.operation, "DNSServiceQueryRecord");
  // After a failure the node holds no entries.
  EXPECT_EQ(node.count, 0u);
  clsinet_term(context);
}

}  // namespace
}  // namespace qvx
