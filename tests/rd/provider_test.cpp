// The DNS-SD provider, with a responder that the test plays and with a real one.

#include <arpa/inet.h>
#include <gmock/gmock.h>
#include <sys/eventfd.h>
#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <cstdarg>
#include <functional>

#include "platform/text.h"
#include "qvx/clsk.h"
#include "qvx/clsk_try.h"
#include "qvx/rd.h"
#include "rd/dns_sd_provider.h"
#include "support/responder.h"

using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;

namespace qvx::rd {
namespace {

using Lines = std::vector<std::string>;

/// A reference of the played responder: its socket is readable while there are replies.
struct Reference {
  std::string request;
  int fd = ::eventfd(0, EFD_NONBLOCK);
  std::vector<std::function<void()>> replies = {};
  DNSServiceErrorType error = kDNSServiceErr_NoError;
  void* argument = nullptr;
  DNSServiceBrowseReply browsed = nullptr;
  DNSServiceRegisterReply registered = nullptr;
  DNSServiceResolveReply resolved = nullptr;

  void push(std::function<void()> reply) {
    replies.push_back(std::move(reply));
    ::eventfd_write(fd, 1);
  }
  DNSServiceRef handle() { return reinterpret_cast<DNSServiceRef>(this); }
};

std::vector<Reference*> open_references;
Lines requests;  // all that were made
bool running = true;
std::string refused;  // requests that hold this are refused
DNSServiceErrorType refusal = kDNSServiceErr_BadParam;

Reference* played(DNSServiceRef reference) { return reinterpret_cast<Reference*>(reference); }

DNSServiceErrorType open(DNSServiceRef* out, const Reference& reference) {
  if (!running) return kDNSServiceErr_Unknown;
  if (!refused.empty() && reference.request.find(refused) != std::string::npos) return refusal;
  requests.push_back(reference.request);
  open_references.push_back(new Reference(reference));
  *out = open_references.back()->handle();
  return 0;
}

void play_responder() {
  DnsSd& calls = dns_sd();
  calls.create_connection = [](DNSServiceRef* out) { return open(out, {.request = "connect"}); };
  calls.register_service = [](DNSServiceRef* out, DNSServiceFlags, uint32_t interface, const char* name,
                              const char* type, const char*, const char*, uint16_t port, uint16_t length,
                              const void* txt, DNSServiceRegisterReply callback, void* argument) {
    return open(out, {.request = "register " + std::string(name) + " " + type + " " +
                                 std::to_string(ntohs(port)) + " " + std::to_string(int32_t(interface)) +
                                 " " + std::string(static_cast<const char*>(txt), length),
                      .argument = argument,
                      .registered = callback});
  };
  calls.browse = [](DNSServiceRef* out, DNSServiceFlags, uint32_t, const char* type, const char*,
                    DNSServiceBrowseReply callback, void* argument) {
    return open(out, {.request = "browse " + std::string(type), .argument = argument, .browsed = callback});
  };
  calls.resolve = [](DNSServiceRef* out, DNSServiceFlags, uint32_t, const char* name, const char*,
                     const char*, DNSServiceResolveReply callback, void* argument) {
    return open(out, {.request = "resolve " + std::string(name), .argument = argument, .resolved = callback});
  };
  calls.socket = [](DNSServiceRef reference) { return played(reference)->fd; };
  calls.process = [](DNSServiceRef handle) -> DNSServiceErrorType {
    Reference* reference = played(handle);
    if (!running) return kDNSServiceErr_Unknown;
    EXPECT_FALSE(reference->replies.empty() && !reference->error) << "blocks on " << reference->request;
    eventfd_t count;
    ::eventfd_read(reference->fd, &count);
    const auto replies = std::exchange(reference->replies, {});
    for (const auto& reply : replies) reply();
    return reference->error;
  };
  calls.deallocate = [](DNSServiceRef handle) {
    ASSERT_EQ(std::erase(open_references, played(handle)), 1u);
    ::close(played(handle)->fd);  // the next reference gets this number
    delete played(handle);
  };
}

struct Results {
  uint32_t answer = RDRET_OK;
  Lines lines;
  std::function<void(rdoi*)> then;
};

uint32_t take(void* user, rdoi* instance, rdsi* found, const char* text, uint32_t state, uint32_t) {
  auto* results = static_cast<Results*>(user);
  std::string line = std::to_string(state) + " " + (text ? text : "-") + " ";
  if (found) {
    char* form;
    EXPECT_EQ(rdsi_ToString(found, 1, &form), 0u);
    line += form;
    ::free(form);
  }
  results->lines.push_back(line);
  if (results->then) results->then(instance);
  return results->answer;
}

class DnsSdOperations : public testing::Test {
 protected:
  ~DnsSdOperations() override {
    if (context_) rd_cxTerm(context_);
    EXPECT_THAT(open_references, IsEmpty());
  }

  void start(bool is_played, uint32_t flags = RD_CHECK) {
    rdcb callbacks = {};
    if (is_played) {
      play_responder();
      callbacks.waitf = [](void* waits, uint32_t time) {
        static_cast<std::vector<uint32_t>*>(waits)->push_back(time);
      };
      callbacks.waitctx = &waits_;
    }
    ASSERT_EQ(rd_cxInit(&context_, nullptr, flags, 0, &callbacks, nullptr), 0u);
  }

  rdoi* begin(uint32_t operation, const char* text, Results& results, uint32_t result = 0) {
    rdsi* identifier;
    EXPECT_EQ(rd_cxStringToSi(context_, 1, text, &identifier), 0u) << text;
    rdoi* instance;
    EXPECT_EQ(rd_cxFind(context_, operation, identifier, take, &results, &instance), result) << text;
    return instance;
  }

  /// Searches for a service type that the text form can't hold.
  void check_type(const char* type, uint32_t result) {
    rdsi* identifier;
    rd_cxStringToSi(context_, 1, "mdns:x", &identifier);
    rdsi_Set(identifier, RDSIT_SRVTYPE, type);
    rdoi* instance;
    EXPECT_EQ(rd_cxFind(context_, RDOP_FIND_SERVERS, identifier, nullptr, nullptr, &instance), result)
        << type;
    char* protocol;  // one that is refused isn't kept
    rdsi_GetFieldByTag(identifier, RDSIT_NETPROTO, 0, 0, &protocol);
    EXPECT_STREQ(protocol, result == RDRET_OK ? "udp" : "tcp");
  }

  template <class Done>
  void work_until(Done done) {
    for (int i = 0; i < 300 && !done(); ++i) rd_cxWork(context_, 50);
    EXPECT_TRUE(done());
  }
  void work() { rd_cxWork(context_, 0); }

  rd_cx* context_ = nullptr;
  std::vector<uint32_t> waits_;
};

Reference* request_of(const std::string& start) {
  for (Reference* reference : open_references) {
    if (reference->request.starts_with(start)) return reference;
  }
  ADD_FAILURE() << "no request " << start;
  return nullptr;
}

void confirm_registration() {
  Reference* reference = request_of("register");
  reference->push([=] {
    reference->registered(reference->handle(), 0, 0, "inst", "_kiveo._tcp.", "local.", reference->argument);
  });
}

void find(const char* type, const char* name, DNSServiceFlags flags = kDNSServiceFlagsAdd) {
  Reference* reference = request_of(std::string("browse ") + type);
  reference->push([=, type = std::string(type) + ".", name = std::string(name)] {
    reference->browsed(reference->handle(), flags, 1, 0, name.c_str(), type.c_str(), "local.",
                       reference->argument);
  });
}

TEST_F(DnsSdOperations, BeginAgainWhenTheResponderComesBack) {
  start(true);
  Results registration, first, second;
  begin(RDOP_REGISTER, "mdns:kiveo://:2016/txtvers=1,path=/inst", registration);
  begin(RDOP_FIND_SERVERS, "mdns:kiveo", first);
  begin(RDOP_FIND_SERVERS, "mdns:other", second);
  confirm_registration();
  work();
  EXPECT_EQ(registration.lines.size(), 1u);

  running = false;
  ::eventfd_write(request_of("browse _kiveo")->fd, 1);
  work();
  EXPECT_THAT(waits_, Contains(1500));
  EXPECT_THAT(open_references, IsEmpty());
  running = true;
  requests.clear();
  work();
  EXPECT_THAT(requests, ElementsAre("connect", "register inst _kiveo._tcp 2016 0 \x09txtvers=1\x05path=",
                                    "browse _kiveo._tcp", "browse _other._tcp"));
  confirm_registration();
  find("_other._tcp", "x");
  work();
  EXPECT_EQ(registration.lines.size(), 1u);
  EXPECT_THAT(second.lines, ElementsAre("2 found mdns:service:other._tcp.local.:////x"));
}

TEST_F(DnsSdOperations, RefusedArgumentsTouchNothingElse) {
  start(true, RD_KEEP_TRYING);
  Results search, other;
  begin(RDOP_FIND_SERVERS, "mdns:kiveo", search);
  refused = "bad";
  begin(RDOP_FIND_SERVERS, "mdns:bad", other, RDRET_PROVIDER_ERR);
  EXPECT_THAT(rd_cxGetErrStr(context_), testing::HasSubstr("CLSDNSSD-00004"));
  refused.clear();
  begin(RDOP_REGISTER, "mdns:kiveo://:70000", other, RDRET_ADDRESS_BAD_PORT_NUMBER);
  begin(RDOP_REGISTER, "mdns:kiveo", other, RDRET_ADDRESS_NO_PORT_NUMBER);
  begin(RDOP_FIND_SERVERS, "mdns:fifteen-letters", other, RDRET_SERVICE_TYPE_TOO_LONG);
  begin(RDOP_FIND_SERVERS, "mdns:under_score", other, RDRET_APPLE_INV_SERVICE_TYPE);
  check_type("type.udp.LOCAL.", 0);
  check_type("type.udp.", RDRET_APPLE_INV_SERVICE_TYPE);
  check_type("type.", RDRET_ADDRESS_NO_PROTOCOL);
  check_type("type.sctp", RDRET_ADDRESS_BAD_PROTOCOL);
  check_type(nullptr, RDRET_NOTSET);
  EXPECT_THAT(rd_cxGetErrStr(context_), testing::EndsWith("The address has no service type"));
  begin(RDOP_UNREGISTER, "mdns:kiveo://:1", other, RDRET_ADDRESS_DOES_NOT_EXIST);
  begin(RDOP_REGISTER, ("mdns:kiveo://:1/a=" + std::string(254, 'x')).c_str(), other,
        RDRET_ADDRESS_BAD_ATTRIBUTE);
  find("_kiveo._tcp", "x");
  work();
  EXPECT_EQ(search.lines.size(), 1u);
  EXPECT_TRUE(other.lines.empty());
}

TEST_F(DnsSdOperations, FailAloneWhenTheBusHasNoRoomForThem) {
  const auto responder = Responder::make();
  if (!responder) GTEST_SKIP() << "only root can have a responder of its own";
  start(false);
  Results registration, servers, more;
  begin(RDOP_REGISTER, "mdns:kiveo://:2016//inst", registration);
  begin(RDOP_FIND_SERVERS, "mdns:kiveo", servers);
  work_until([&] { return !registration.lines.empty() && !servers.lines.empty(); });

  const rlimit many = {4000, 4000};
  ::setrlimit(RLIMIT_NOFILE, &many);
  std::vector<DNSServiceRef> others;
  for (DNSServiceRef other; DNSServiceCreateConnection(&other) == 0;) others.push_back(other);
  begin(RDOP_FIND_SERVERS, "mdns:more", more, RDRET_PROVIDER_ERR);
  EXPECT_THAT(rd_cxGetErrStr(context_), testing::HasSubstr("CLSDNSSD-00016"));
  for (DNSServiceRef other : others) DNSServiceRefDeallocate(other);
  begin(RDOP_FIND_SERVERS, "mdns:kiveo", more);
  work_until([&] { return !more.lines.empty(); });
  EXPECT_EQ(servers.lines.size(), 1u);  // nothing lost, nothing found anew
}

TEST_F(DnsSdOperations, AnswersReachEveryOneOfAHundred) {
  start(true);
  std::vector<Results> results(100);
  for (size_t i = 0; i < results.size(); ++i) {
    begin(RDOP_FIND_SERVERS, ("mdns:t" + std::to_string(i)).c_str(), results[i]);
  }
  Results none;
  begin(RDOP_FIND_SERVERS, "mdns:one-more", none, RDRET_PROVIDER_ERR);
  find("_t98._tcp", "x");
  work();
  EXPECT_EQ(results[98].lines.size(), 1u);
}

TEST_F(DnsSdOperations, UnregisteringLeavesTheRegistrationToItsOwner) {
  for (const bool registration_first : {true, false}) {
    start(true);
    Results results;
    rdoi* registration = begin(RDOP_REGISTER, "mdns:kiveo://:2016/a=1/inst", results);
    confirm_registration();
    work();
    rdoi* unregistration = begin(RDOP_UNREGISTER, "mdns:kiveo://:2016//inst", results);
    EXPECT_THAT(open_references, IsEmpty());  // the system bus would keep its news for any that is left
    EXPECT_EQ(rd_cxGetErrStr(context_), nullptr);
    EXPECT_THAT(waits_, Contains(1500));
    EXPECT_EQ(rdoi_Destroy(registration_first ? registration : unregistration), 0u);
    EXPECT_EQ(rdoi_Destroy(registration_first ? unregistration : registration), 0u);
    rd_cxTerm(std::exchange(context_, nullptr));
  }
}

TEST_F(DnsSdOperations, UnregisteringNeedsNoResponder) {
  start(true);
  Results results;
  begin(RDOP_REGISTER, "mdns:kiveo://:2016", results);
  confirm_registration();
  work();
  running = false;
  begin(RDOP_FIND_SERVERS, "mdns:other", results, RDRET_PROVIDER_ERR);  // notices it
  begin(RDOP_UNREGISTER, "mdns:kiveo://:2016", results);
  running = true;
  requests.clear();
  work();
  EXPECT_THAT(requests, ElementsAre("connect"));
}

TEST_F(DnsSdOperations, OnlyTrueMeansTheOwnHostOnly) {
  start(true);
  Results results;
  for (const auto& [value, interface] : {std::pair("no", "0"), std::pair("Yes", "-1")}) {
    rdsi* identifier;
    ASSERT_EQ(rd_cxStringToSi(context_, 1, "mdns:kiveo://:2016", &identifier), 0u);
    ASSERT_EQ(rdsi_Set(identifier, RDSIT_LOCALHOST_ONLY, value), 0u);
    rdoi* instance;
    ASSERT_EQ(rd_cxRegister(context_, identifier, RDOP_REGISTER, take, &results, &instance), 0u);
    EXPECT_EQ(requests.back(), "register kiveo _kiveo._tcp 2016 " + std::string(interface) + " ");
  }
}

TEST_F(DnsSdOperations, TellWhenTheyCannotBeginAgain) {
  start(true);
  Results healthy, other;
  begin(RDOP_FIND_SERVERS, "mdns:other", other);
  begin(RDOP_FIND_SERVERS, "mdns:kiveo", healthy);
  running = false;
  ::eventfd_write(request_of("browse _kiveo")->fd, 1);
  work();
  running = true;
  refused = "other";
  work();
  refused.clear();
  work();
  EXPECT_THAT(other.lines, ElementsAre("17 - "));
  find("_kiveo._tcp", "x");
  work();
  EXPECT_EQ(healthy.lines.size(), 1u);
}

TEST_F(DnsSdOperations, BeginAgainWhenThereIsRoomForThem) {
  start(true);
  Results first, second;
  begin(RDOP_FIND_SERVERS, "mdns:kiveo", first);
  begin(RDOP_FIND_SERVERS, "mdns:other", second);
  running = false;
  ::eventfd_write(request_of("browse _kiveo")->fd, 1);
  work();
  running = true;
  refused = "other";
  refusal = kDNSServiceErr_Refused;
  for (int i = 0; i < 3; ++i) work();
  refused.clear();
  requests.clear();
  work();
  EXPECT_THAT(requests, ElementsAre("browse _other._tcp"));
  find("_other._tcp", "x");
  work();
  EXPECT_EQ(second.lines.size(), 1u);
}

TEST_F(DnsSdOperations, LeaveTheCallerMostOfTheTimeWhenTheResponderHangs) {
  start(true);
  static uint32_t now, attempts;
  now = attempts = 0;
  look_up<Context>(context_)->clock = [] { return now; };
  dns_sd().create_connection = [](DNSServiceRef*) -> DNSServiceErrorType {
    ++attempts;
    now += 25'000;
    return kDNSServiceErr_Unknown;
  };
  Results search;
  begin(RDOP_FIND_SERVERS, "mdns:kiveo", search);
  running = false;
  ::eventfd_write(request_of("browse _kiveo")->fd, 1);
  for (int i = 0; i < 1000; ++i, now += 500) work();
  EXPECT_EQ(attempts, 2u);
}

TEST_F(DnsSdOperations, AskAResponderThatHangsOnce) {
  start(true);
  static uint32_t now, calls;
  now = calls = 0;
  look_up<Context>(context_)->clock = [] { return now; };
  static const auto hang = [] {
    ++calls;
    now += 25'000;
    return DNSServiceErrorType{kDNSServiceErr_Unknown};
  };
  dns_sd().create_connection = [](DNSServiceRef*) { return hang(); };
  dns_sd().browse = [](DNSServiceRef*, DNSServiceFlags, uint32_t, const char*, const char*,
                       DNSServiceBrowseReply, void*) { return hang(); };
  Results search;
  begin(RDOP_FIND_SERVERS, "mdns:kiveo", search, RDRET_PROVIDER_ERR);
  work();
  EXPECT_EQ(calls, 1u);
  now += 25'000;  // what is registered has gone with the connection, and shall soon be back
  work();
  EXPECT_EQ(calls, 2u);
}

TEST_F(DnsSdOperations, TellOnlyOfServiceTypesThatAreThere) {
  start(true);
  Results types;
  begin(RDOP_FIND_SERVICE_TYPES, "mdns:any", types);
  find("_services._dns-sd._udp", "_ipp");
  find("_services._dns-sd._udp", "_http", 0);
  work();
  EXPECT_EQ(types.lines.size(), 1u);
}

TEST_F(DnsSdOperations, KeepWhatACallbackFailedWith) {
  start(true);
  Results search;
  search.answer = RDRET_NAMEBUSY;
  begin(RDOP_FIND_SERVERS, "mdns:kiveo", search);
  find("_kiveo._tcp", "x");
  work();
  const std::string errors = rd_cxGetErrStr(context_);
  EXPECT_THAT(errors, testing::HasSubstr("RDE-00013"));
  EXPECT_THAT(errors, testing::Not(testing::HasSubstr("responder")));
}

TEST_F(DnsSdOperations, BrowsingThatFailsEnds) {
  start(true);
  Results search;
  begin(RDOP_FIND_SERVERS, "mdns:kiveo", search);
  Reference* reference = request_of("browse");
  reference->push([=] {
    reference->browsed(reference->handle(), 0, 0, kDNSServiceErr_Refused, nullptr, nullptr, nullptr,
                       reference->argument);
  });
  work();
  EXPECT_THAT(search.lines, ElementsAre("17 - "));
  EXPECT_THAT(rd_cxGetErrStr(context_), testing::HasSubstr("CLSDNSSD-00016"));
}

TEST_F(DnsSdOperations, CallbacksMayEndAndBeginOthers) {
  start(true);
  Results first, second, third;
  rdoi* other = nullptr;
  begin(RDOP_FIND_SERVERS, "mdns:a", first);
  other = begin(RDOP_FIND_SERVERS, "mdns:b", second);
  first.then = [&](rdoi* instance) {
    EXPECT_EQ(rdoi_Destroy(instance), uint32_t{RDRET_INUSE});
    EXPECT_EQ(rdoi_Destroy(other), 0u);
    begin(RDOP_FIND_SERVERS, "mdns:c", third);
    EXPECT_EQ(rd_cxWork(context_, 0), uint32_t{RDRET_INUSE});
  };
  find("_a._tcp", "x");
  find("_b._tcp", "x");
  work();
  EXPECT_EQ(first.lines.size(), 1u);
  EXPECT_TRUE(second.lines.empty());
  find("_c._tcp", "x");
  work();
  EXPECT_EQ(third.lines.size(), 1u);
}

TEST_F(DnsSdOperations, CallbacksMayThrowAndEndTheContext) {
  start(true);
  Results first, second;
  rdoi* thrower = begin(RDOP_FIND_SERVERS, "mdns:a", first);
  begin(RDOP_FIND_SERVERS, "mdns:b", second);
  first.then = [](rdoi*) { clskThrowPrintf("MINE", nullptr, 0, "test", "here", "no more"); };
  find("_a._tcp", "x");
  std::string error;
  clskInit(0, nullptr, nullptr);
  clskTry { work(); }
  clskCatchAll { error = clskThrGetEx(); }
  clskEndTry;
  clskTerm();
  EXPECT_EQ(error, "MINE");
  EXPECT_EQ(rdoi_Destroy(thrower), 0u);

  second.then = [this](rdoi*) { rd_cxTerm(std::exchange(context_, nullptr)); };
  find("_b._tcp", "x");
  EXPECT_EQ(rd_cxWork(context_, RD_NO_LIMIT), uint32_t{RDRET_INTR});
  EXPECT_THAT(open_references, IsEmpty());
}

bool is_over;

void expect_no_line(void*, const char*, ...) { EXPECT_FALSE(is_over); }

TEST_F(DnsSdOperations, CallNobodyWhoHasEndedTheContext) {
  for (const uint32_t answer : {RDRET_OK, RDRET_NAMEBUSY}) {
    start(true);
    is_over = false;
    rdcb& callbacks = look_up<Context>(context_)->callbacks;
    callbacks.notifyf = [](void*, const char*) { EXPECT_FALSE(is_over); };
    callbacks.logf = expect_no_line;
    Results search;
    search.answer = answer;
    search.then = [this](rdoi*) {
      EXPECT_EQ(rd_cxTerm(std::exchange(context_, nullptr)), 0u);
      is_over = true;
    };
    begin(RDOP_FIND_SERVERS, "mdns:a", search);
    for (const char* name : {"x", "y"}) find("_a._tcp", name);
    EXPECT_EQ(rd_cxWork(context_, RD_NO_LIMIT), uint32_t{RDRET_INTR});
    EXPECT_EQ(search.lines.size(), 1u);
  }
}

TEST_F(DnsSdOperations, LeaveAStopAsItIsWhenACallbackBeginsThem) {
  start(true);
  Results first, second;
  first.then = [&](rdoi*) {
    rd_cxStop(context_);  // other threads do so at any time
    begin(RDOP_FIND_SERVERS, "mdns:b", second);
  };
  begin(RDOP_FIND_SERVERS, "mdns:a", first);
  find("_a._tcp", "x");
  EXPECT_EQ(rd_cxWork(context_, 1000), uint32_t{RDRET_INTR});
  begin(RDOP_FIND_SERVERS, "mdns:c", second);
  EXPECT_EQ(rd_cxWork(context_, 0), 0u);
}

TEST_F(DnsSdOperations, StopWaitingForAResponderWhenTold) {
  start(true, RD_KEEP_TRYING);
  running = false;
  rdcb& callbacks = look_up<Context>(context_)->callbacks;
  callbacks.waitctx = context_;
  callbacks.waitf = [](void* context, uint32_t) {
    static int waits = 0;
    rd_cxStop(static_cast<rd_cx*>(context));
    running = ++waits == 5;  // so that it ends in any case
  };
  Results search;
  begin(RDOP_FIND_SERVERS, "mdns:a", search, RDRET_INTR);
  running = true;
}

TEST_F(DnsSdOperations, TrustNothingThatComesFromTheNetwork) {
  start(true);
  Results details, servers;
  begin(RDOP_FIND_DETAILS, "mdns:kiveo._tcp.local.:////inst", details);
  Reference* reference = request_of("resolve inst");
  const auto resolve = [&](const char* host, const std::string& txt, DNSServiceErrorType error) {
    reference->push([=] {
      reference->resolved(reference->handle(), 0, 1, error, "x", host, htons(2016), txt.size(),
                          reinterpret_cast<const unsigned char*>(txt.data()), reference->argument);
    });
  };
  resolve("node1.local.", std::string("\x06") + "a=b,c=" + "\x02=v" + "\x04" + "flag" + "\x09" + "cut", 0);
  work();
  EXPECT_THAT(details.lines,
              ElementsAre("0 - mdns:service:kiveo._tcp.local.://node1.local:2016/a=b%2Cc%3D,flag=/inst"));
  Results failed;
  begin(RDOP_FIND_DETAILS, "mdns:kiveo._tcp.local.:////bad", failed);
  reference = request_of("resolve bad");
  resolve("node1/../x", "", 0);
  work();
  EXPECT_THAT(failed.lines, ElementsAre("17 - "));
}

std::string traces;

QVX_PRINTF(4, 5) void keep_trace(void*, void*, uint32_t, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  traces += vformat(format, arguments);
  va_end(arguments);
}

TEST_F(DnsSdOperations, ShowThemselvesInTraces) {
  start(true);
  Results results;
  rdoi* instance = begin(RDOP_FIND_SERVERS, "mdns:kiveo://h/a=1", results);
  Context& context = *look_up<Context>(context_);
  clsdcid component = {};
  component.log_level = 6;
  context.component = &component;
  context.callbacks.tracef = keep_trace;
  for (List* list : {context.lists, context.identifiers, context.instances, context.universes,
                     context.protocols, context.provider_elements}) {
    rdl_Show(list->handle);
  }
  rdoi_Show(instance);
  for (const char* part :
       {"  List: rdsi Attrs", "  srvtype = \"kiveo\"", "  'a' = '1'", "op FIND_SERVERS state RDRET_INUSE",
        "  Univ: zeroconf", "  Proto: udp", "state: \"OK\""}) {
    EXPECT_THAT(traces, testing::HasSubstr(part));
  }
  context.component = nullptr;
}

TEST_F(DnsSdOperations, ComeWithPropertiesOfTheirProvider) {
  start(true);
  rdp* provider;
  ASSERT_EQ(rd_cxGetProviderByUniverse(context_, "ZeroConf", &provider), 0u);
  char* value;
  EXPECT_EQ(rdp_GetProperty(provider, "SRD.Apple.maxDNSServiceConnects", &value), 0u);
  EXPECT_STREQ(value, "100");
  rd_cxStrFree(context_, value);
  EXPECT_EQ(rdp_GetProperty(provider, "srd.apple.colour", &value), 0u);
  EXPECT_EQ(value, nullptr);
  rdl* properties;
  uint32_t count;
  rdp_GetPropertyList(provider, &properties);
  rdl_GetCnt(properties, &count);
  EXPECT_EQ(count, 7u);
}

TEST(DnsSdProviderTimes, PollLessOftenWhileNothingComes) {
  std::vector<uint32_t> times;
  for (uint32_t time = 0; times.size() < 10;) {
    times.push_back(time = srd_apple_cxGetNextTime(time, false, false));
  }
  EXPECT_THAT(times, ElementsAre(5, 15, 25, 35, 145, 255, 365, 475, 500, 500));
  EXPECT_EQ(srd_apple_cxGetNextTime(475, true, true), 0u);
  EXPECT_EQ(srd_apple_cxGetNextTime(0, false, true), 0u);
}

TEST_F(DnsSdOperations, WorkWithARealResponderThatIsRestarted) {
  const auto responder = Responder::make();
  if (!responder) GTEST_SKIP() << "only root can have a responder of its own";
  start(false);
  Results registration, types, servers, details, unregistration;
  begin(RDOP_REGISTER, "mdns:kiveo://:2016/h=a%2Cb/inst", registration);
  begin(RDOP_FIND_SERVERS, "mdns:kiveo", servers);
  begin(RDOP_FIND_SERVICE_TYPES, "mdns:any", types);
  const std::string found = "2 found mdns:service:kiveo._tcp.local.:////inst";
  work_until([&] { return !registration.lines.empty() && !servers.lines.empty() && !types.lines.empty(); });
  EXPECT_EQ(registration.lines[0].substr(0, 2), "0 ");
  EXPECT_EQ(servers.lines[0], found);
  EXPECT_EQ(types.lines[0], "2 mdns:service:kiveo._tcp.local.:// ");

  begin(RDOP_FIND_DETAILS, "mdns:kiveo._tcp.local.:////inst", details);
  work_until([&] { return !details.lines.empty(); });
  EXPECT_EQ(details.lines[0], "0 - mdns:service:kiveo._tcp.local.://node1.local:2016/h=a%2Cb/inst");

  responder->hang();
  rd_cxWork(context_, 300);
  responder->go_on();

  responder->stop();
  rd_cxWork(context_, 300);
  servers.lines.clear();
  responder->start();
  work_until([&] { return !servers.lines.empty(); });
  EXPECT_EQ(servers.lines[0], found);
  EXPECT_EQ(registration.lines.size(), 1u);

  begin(RDOP_UNREGISTER, "mdns:kiveo://:2016//inst", unregistration);
  work_until([&] { return servers.lines.back().starts_with("2 lost"); });
}

}  // namespace
}  // namespace qvx::rd
