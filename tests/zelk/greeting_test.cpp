/*
 * Puts a module named "greeting" on top of tcp and checks that accepting in two steps neither
 * blocks other clients nor leaks endpoints. When the lower module has accepted a link, complete()
 * holds that request back and starts a receive of its own. What arrives, or a timer, decides with
 * which code the held request goes on. The test then sends silent, wrong and right clients to one
 * listener and compares the size of the object table.
 */
#include <poll.h>
#include <sys/socket.h>

#include <cstring>
#include <thread>

#include "platform/socket.h"
#include "zelk/calls/modules.h"
#include "zelk/core/failure.h"
#include "zelk/engine/endpoint.h"
#include "zelk/plain_peer.h"

// A module that lets a connection through only when the client has said "hi", as an authentication would:
// accepts happen in two steps.

namespace qvx::zelk {
namespace {

constexpr auto kPatience = std::chrono::milliseconds(300);

struct Greeting final : ModuleData {
  // Null when nothing is pending. The receive and the timer both take it out with an exchange, so
  // whichever comes first completes the request and the other one finds nothing.
  Request* held = nullptr;  ///< what told of the new connection
};

/// A receive of the module's own.
void listen_for_greeting(Work& work, Module& module) {
  // The request gets this module as its top, by which complete() knows it from the receives of the
  // endpoint's owner.
  Request& request = static_cast<Endpoint&>(module.owner).add_request(RequestType::receive, &module);
  pass_down<&Operations::recv>(work, module, request);
}

/// Who says nothing has to go.
void limit_time(Module& module) {
  auto& endpoint = static_cast<Endpoint&>(module.owner);
  // The reminder isn't cancelled when the greeting comes in time. It then finds null and does
  // nothing.
  endpoint.context().remind(endpoint, Deadline::after(kPatience), [&module](Work& work, Endpoint&) {
    Request* const held = std::exchange(module.get<Greeting>().held, nullptr);
    if (!held) return;
    held->code = zelkretTimeout;
    zelkobj_completeRequest(work, module, *held);
  });
}

// A link that was accepted is held, the module's own receive gives the verdict on it, and
// everything else goes up unchanged, a failed accept too.
void complete(Work& work, Module& module, Request& request) {
  auto& greeting = module.get<Greeting>();
  if (request.type == RequestType::accept_link && !request.has_failed()) {
    // Set before the receive starts, because its completion looks here for the request to finish.
    greeting.held = &request;
    zelkRequestMarkPendingF(work, module, request);
    limit_time(module);
    return listen_for_greeting(work, module);
  }
  if (request.top == &module) {
    // A client that leaves makes the receive fail, which counts as a wrong greeting, and so does
    // "bye".
    const bool is_right = !request.has_failed() && std::string(request.bytes(), request.moved) == "hi";
    // Before the accept completes, so that its owner may receive from then on.
    static_cast<Endpoint&>(module.owner).clear(Endpoint::kNoReceives);
    if (Request* const held = std::exchange(greeting.held, nullptr)) {
      held->code = is_right ? zelkretSuccess : zelkretAuthFail;
      zelkobj_completeRequest(work, module, *held);
    }
  }
  zelkobj_completeRequest(work, module, request);
}

void rewrite_name(Work&, const ModuleRow&, const char* name, NameRecord& record) {
  record.below = {"tcp"};
  record.name = std::string("tcp") + std::strstr(name, "://");
}

/// Accepted endpoints take the flag over.
void create(Work& work, Module& module, const char* name) {
  static_cast<Endpoint&>(module.owner).set(Endpoint::kNoReceives);
  pass_down<&Operations::create>(work, module, name);
}

constexpr Operations kOperations = {.create = {create}, .complete_request = {complete}};
std::unique_ptr<ModuleData> make_greeting() { return std::make_unique<Greeting>(); }
// Two rows with one name: endpoints get the operations and their data, addresses need just the
// rewriting.
constexpr ModuleRow kRows[] = {
    {"greeting", "greeting", ModuleType::endpoint, kOperations, {}, make_greeting, rewrite_name},
    {"greeting", "greeting", ModuleType::address, {}, {}, nullptr, rewrite_name},
};

TEST(AcceptInTwoSteps, SilentClientsHoldNobodyUp) {
  const Started library;
  std::vector<const ModuleRow*> rows(all_modules().begin(), all_modules().end());
  for (const ModuleRow& row : kRows) rows.push_back(&row);
  set_modules(rows);

  const Handle context = make_context(), listener = make_listener(context, "greeting://127.0.0.1");
  const sockaddr_in address = place_of(listener);
  // Counts the listener too, on which the last check relies.
  const size_t before = ObjectTable::size();

  std::vector<Socket> clients;
  const auto connect = [&](const char* greeting) {
    clients.push_back(Socket::open(SOCK_STREAM));
    clients.back().connect(address);
    // Waits up to a second until the connection stands, as the greeting is sent right after it.
    pollfd writable{clients.back().fd(), POLLOUT, 0};
    ::poll(&writable, 1, 1000);
    if (*greeting) clients.back().send(greeting, std::strlen(greeting));
  };
  // These two come first, and the twenty good ones must be accepted all the same.
  connect("");     // says nothing
  connect("bye");  // is refused
  std::vector<Handle> accepted;
  for (int i = 0; i < 20; ++i) {
    connect("hi");
    uint64_t endpoint = 0;
    ASSERT_EQ(zelkAcceptSyncF(ZELK_HERE, listener, &endpoint, 0), 0u);
    accepted.emplace_back(endpoint);
    // Sent after the accept, so it can't arrive together with "hi" and spoil the comparison.
    clients.back().send("more", 4);
    EXPECT_EQ(receive(endpoint, 4), "more");
  }
  // Who leaves in the middle of it takes the new endpoint along, and so does the listener that ends.
  clients.clear();
  accepted.clear();
  // The accept has nobody to take and serves to give the library 50 ms in which to notice who has
  // left.
  set_number(listener, "timeout.syncAccept", 50);
  uint64_t endpoint = 0;
  EXPECT_EQ(zelkAcceptSyncF(ZELK_HERE, listener, &endpoint, 0), uint32_t(zelkretTimeout));
  EXPECT_EQ(ObjectTable::size(), before);
  // 50 ms are well within the 300 that a client has, so the new endpoint must still be there.
  const auto connect_silently = [&] {
    connect("");
    set_number(listener, "timeout.syncAccept", 50);
    EXPECT_EQ(zelkAcceptSyncF(ZELK_HERE, listener, &endpoint, 0), uint32_t(zelkretTimeout));
    EXPECT_GT(ObjectTable::size(), before);
  };
  connect_silently();
  // A second is longer than the 300 ms, so the timer must have ended the silent client.
  set_number(listener, "timeout.syncAccept", 1000);
  EXPECT_EQ(zelkAcceptSyncF(ZELK_HERE, listener, &endpoint, 0), uint32_t(zelkretTimeout));
  EXPECT_EQ(ObjectTable::size(), before) << "it had time enough";
  connect_silently();
  EXPECT_EQ(zelkDestroyF(ZELK_HERE, listener, 0), 0u);
  // The listener was counted before. If its half accepted endpoint had stayed, the number would
  // not be smaller.
  EXPECT_LT(ObjectTable::size(), before);
}

}  // namespace
}  // namespace qvx::zelk
