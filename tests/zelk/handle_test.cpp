#include <cstring>
#include <optional>
#include <thread>

#include "qvx/clsk.h"
#include "support/waiter.h"
#include "zelk/zelk_fixture.h"

namespace qvx::zelk {
namespace {

constexpr uint32_t kBad = zelkretInvalidObject;

struct Handles {
  uint64_t context, endpoint, address, container;
};

/// One call with the handles that it takes, and further arguments that are good.
struct CallRow {
  const char* name;
  uint32_t (*run)(const Handles& handles, uint32_t flags);
  std::vector<uint64_t Handles::*> takes;
  bool takes_all_kinds = false;
};

char byte;
uint32_t number;
uint64_t made;
void* buffer = &byte;
zelkreqinfo record;

const CallRow kCalls[] = {
    {"address",
     [](const Handles& h, uint32_t f) { return zelkAddressF(ZELK_HERE, h.context, &made, nullptr, f); },
     {&Handles::context}},
    {"endpoint",
     [](const Handles& h, uint32_t f) { return zelkEndpointF(ZELK_HERE, h.context, &made, nullptr, f); },
     {&Handles::context}},
    {"container",
     [](const Handles& h, uint32_t f) { return zelkContainerF(ZELK_HERE, h.context, &made, f); },
     {&Handles::context}},
    {"associate",
     [](const Handles& h, uint32_t f) { return zelkAssociateF(ZELK_HERE, h.container, h.endpoint, f); },
     {&Handles::container, &Handles::endpoint}},
    {"dissociate",
     [](const Handles& h, uint32_t f) { return zelkDissociateF(ZELK_HERE, h.endpoint, f); },
     {}},
    {"resolve",
     [](const Handles& h, uint32_t f) { return zelkResolveF(ZELK_HERE, h.address, f); },
     {&Handles::address}},
    {"bind",
     [](const Handles& h, uint32_t f) { return zelkBindF(ZELK_HERE, h.endpoint, h.address, f); },
     {&Handles::endpoint, &Handles::address}},
    {"listen",
     [](const Handles& h, uint32_t f) { return zelkListenF(ZELK_HERE, h.endpoint, f); },
     {&Handles::endpoint}},
    {"connect",
     [](const Handles& h, uint32_t f) { return zelkConnectF(ZELK_HERE, h.endpoint, h.address, nullptr, f); },
     {&Handles::endpoint, &Handles::address}},
    {"connect and wait",
     [](const Handles& h, uint32_t f) { return zelkConnectSyncF(ZELK_HERE, h.endpoint, h.address, f); },
     {&Handles::endpoint, &Handles::address}},
    {"accept",
     [](const Handles& h, uint32_t f) { return zelkAcceptSyncF(ZELK_HERE, h.endpoint, &made, f); },
     {&Handles::endpoint}},
    {"disconnect",
     [](const Handles& h, uint32_t f) { return zelkDisconnectF(ZELK_HERE, h.endpoint, f); },
     {&Handles::endpoint}},
    {"send",
     [](const Handles& h, uint32_t f) { return zelkSendF(ZELK_HERE, h.endpoint, 0, &byte, 1, nullptr, f); },
     {&Handles::endpoint}},
    {"send to",
     [](const Handles& h, uint32_t f) {
       return zelkSendSyncF(ZELK_HERE, h.endpoint, h.address, &byte, 1, nullptr, f);
     },
     {&Handles::endpoint}},
    {"receive",
     [](const Handles& h, uint32_t f) {
       return zelkRecvSyncF(ZELK_HERE, h.endpoint, &buffer, 1, nullptr, nullptr, 0, f);
     },
     {&Handles::endpoint}},
    {"wait",
     [](const Handles& h, uint32_t f) {
       return zelkWaitF(ZELK_HERE, h.container, &record, 1, &number, 0, f);
     },
     {&Handles::container}},
    {"post",
     [](const Handles& h, uint32_t f) { return zelkPostF(ZELK_HERE, h.container, f); },
     {&Handles::container}},
    {"read",
     [](const Handles& h, uint32_t f) {
       return zelkGetAttributeStringF(ZELK_HERE, h.endpoint, "numRecv", &byte, 1, nullptr, f);
     },
     {&Handles::endpoint},
     true},
    {"set",
     [](const Handles& h, uint32_t f) {
       return zelkSetAttributeNativeF(ZELK_HERE, h.endpoint, "numRecv", &number, 4, f);
     },
     {&Handles::endpoint},
     true},
    {"dump", [](const Handles& h, uint32_t f) { return zelkDumpF(ZELK_HERE, h.endpoint, f); }, {}},
};

TEST(Handles, ThatLeadNowhereAreRefused) {
  const Started library;
  const Handle context = make_context(), endpoint = make_endpoint(context),
               address = make_address(context, "tcp://127.0.0.1:1");
  Handle container;
  ASSERT_EQ(zelkContainerF(ZELK_HERE, context, container.place(), ZELK_POSTABLE), 0u);
  const uint64_t gone = *make_endpoint(context).place();
  const Handles good{context, endpoint, address, container};

  for (const CallRow& call : kCalls) {
    for (const auto handle : call.takes) {
      // 0, unknown, destroyed, and one of another kind
      const uint64_t other = call.takes_all_kinds ? 0 : handle == &Handles::address ? context : address;
      for (const uint64_t bad : {uint64_t(0), uint64_t(1) << 40, gone, other}) {
        Handles handles = good;
        handles.*handle = bad;
        EXPECT_EQ(call.run(handles, 0), kBad) << call.name << " with " << bad;
      }
    }
  }
  // No call kept a lock.
  std::thread([&] { EXPECT_EQ(zelkDisconnectF(ZELK_HERE, endpoint, 0), 0u); }).join();
}

TEST(Handles, OfBuffersAreThoseOfTheLibrary) {
  struct {
    uint64_t handle = 0, sizes = 0;
    char bytes[8] = "";
  } foreign;
  const auto release = [&] { return zelkReleaseBufferF(ZELK_HERE, foreign.bytes, 0); };
  EXPECT_EQ(release(), uint32_t(zelkretInitialization));
  const Started library;
  const Handle context = make_context();
  const Pair pair(context);
  EXPECT_EQ(release(), kBad);
  foreign.handle = pair.client;
  EXPECT_EQ(release(), kBad);
  EXPECT_EQ(zelkDumpBufferF(ZELK_HERE, foreign.bytes, 0), kBad);

  void* received = nullptr;
  EXPECT_EQ(send(pair.server, "x"), 0u);
  ASSERT_EQ(zelkRecvSyncF(ZELK_HERE, pair.client, &received, 0, nullptr, nullptr, 0, 0), 0u);
  std::memcpy(&foreign.handle, static_cast<char*>(received) - 16, sizeof foreign.handle);
  EXPECT_EQ(release(), kBad);  // another one's
  EXPECT_EQ(zelkDumpBufferF(ZELK_HERE, received, 0), 0u);
  EXPECT_EQ(zelkReleaseBufferF(ZELK_HERE, received, 0), 0u);
}

TEST(Handles, LeadNowhereOnceACallHasWaitedForTheEndOfItsEndpoint) {
  const Started library;
  const Handle context = make_context(), address = make_address(context, "tcp://127.0.0.1:1");
  for (const CallRow& call : kCalls) {
    if (call.takes.empty() || call.takes.front() != &Handles::endpoint) continue;
    const Handle endpoint = make_endpoint(context, "tcp://127.0.0.1");
    const Use use = ObjectTable::find(endpoint);
    Work work(LibraryContext::silent());
    std::optional<Waiter> waiter;
    const Locked hold(work, *use.get());
    waiter.emplace([&] { EXPECT_EQ(call.run({context, endpoint, address, 0}, 0), kBad) << call.name; });
    use.get()->retire(work, 0);
  }
}

TEST(Handles, FailuresAreThrownToWhoWantsThat) {
  const Started library;
  const Handle context = make_context(), endpoint = make_endpoint(context);
  for (const CallRow& call : kCalls) {
    if (call.takes.empty()) continue;
    bool is_caught = false;
    clskTry { call.run({}, ZELK_RETHROW); }
    clskCatchCode("ruvo", "zelk", kBad) { is_caught = true; }
    clskEndTry;
    EXPECT_TRUE(is_caught) << call.name;
  }
  // The objects that were found before the failure are free again.
  std::thread([&] { EXPECT_EQ(zelkDestroyF(ZELK_HERE, endpoint, 0), 0u); }).join();
}

TEST(Handles, CallsThatAreOnlyDeclaredSaySo) {
  const uint32_t missing = zelkretNotImplemented;
  EXPECT_EQ(zelkGetContainerF(ZELK_HERE, 7, &made, 0), missing);
  EXPECT_EQ(zelkGetAttributeTypeF(ZELK_HERE, 7, "name", &byte, 1, nullptr, 0), missing);
  EXPECT_EQ(zelkGetAttributeObjectF(ZELK_HERE, 7, "name", &byte, 1, nullptr, 0), missing);
  EXPECT_EQ(zelkSetAttributeObjectF(ZELK_HERE, 7, "name", 1, 8, 0), missing);
  EXPECT_EQ(zelkGetContainerF(ZELK_HERE, 7, &made, ZELK_RETHROW), missing);  // nothing there to throw with
}

TEST(Handles, MissingPlacesForResultsAreRefused) {
  const Started library;
  const Handle context = make_context();
  EXPECT_EQ(zelkContextF(ZELK_HERE, nullptr, 0), kBad);
  EXPECT_EQ(zelkEndpointF(ZELK_HERE, context, nullptr, nullptr, 0), kBad);
  EXPECT_EQ(zelkAddressF(ZELK_HERE, context, nullptr, nullptr, 0), kBad);
  EXPECT_EQ(zelkContainerF(ZELK_HERE, context, nullptr, 0), kBad);
}

TEST(Handles, RefusedNamesLeaveNothingBehind) {
  const Started library;
  const Handle context = make_context();
  const size_t before = ObjectTable::size();
  for (const char* name : {"nonsense://x", "tcp://1.2.3.4:1", "head://x", "", "example://x"}) {
    uint64_t endpoint = 1;
    EXPECT_NE(zelkEndpointF(ZELK_HERE, context, &endpoint, name, 0), 0u) << name;
    EXPECT_EQ(endpoint, 0u);
  }
  EXPECT_EQ(ObjectTable::size(), before);
}

TEST(Handles, ContextsThatCheckThreadsAdmitOne) {
  const Started library(0);
  const Handle context = make_context(ZELK_CONTEXT_CHECKED);
  Handle container;
  ASSERT_EQ(zelkContainerF(ZELK_HERE, context, container.place(), ZELK_POSTABLE), 0u);
  std::thread other;
  zelkreqinfo got;
  uint32_t count = 0;
  other = std::thread([&] {
    while (zelkDumpF(ZELK_HERE, container, 0) == 0) std::this_thread::yield();  // until the wait has begun
    EXPECT_EQ(zelkDumpF(ZELK_HERE, container, 0), uint32_t(zelkretFail));
    EXPECT_EQ(zelkPostF(ZELK_HERE, container, 0), 0u);
  });
  uint32_t code;
  do code = zelkWaitF(ZELK_HERE, container, &got, 1, &count, ZELK_INFINITE, 0);
  while (code == zelkretFail);  // the other thread was inside
  EXPECT_EQ(code, uint32_t(zelkretPosted));
  other.join();
}

}  // namespace
}  // namespace qvx::zelk
