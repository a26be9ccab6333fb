#include <gtest/gtest.h>
#include <poll.h>
#include <unistd.h>

#include <atomic>
#include <memory>
#include <thread>
#include <vector>

#include "qvx/dns_sd.h"
#include "support/closing_daemon.h"
#include "support/responder.h"

// The sanitizers have locks of their own, which a child of several threads may never get.
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)

namespace qvx {
namespace {

int greet_responder() {
  DNSServiceRef reference;
  const DNSServiceErrorType error = DNSServiceCreateConnection(&reference);
  if (error == kDNSServiceErr_NoError) DNSServiceRefDeallocate(reference);
  return error != kDNSServiceErr_NoError;
}

/// Whose parent's other threads do just that.
TEST(Fork, LetsTheChildGreetTheResponder) {
  const auto responder = Responder::make();
  if (!responder) GTEST_SKIP() << "only root can have a responder of its own";
  std::atomic<bool> is_over = false;
  std::vector<std::jthread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([&] {
      while (!is_over) EXPECT_EQ(greet_responder(), 0);
    });
  }
  for (int i = 0; i < 50 && !testing::Test::HasFailure(); ++i) {
    Child child([] {
      ::alarm(60);
      return greet_responder();
    });
    EXPECT_EQ(child.wait(), 0);
  }
  is_over = true;
}

/// A thread that greets it holds locks of the bus's library, if anything waits there.
TEST(Fork, LetsTheChildGreetABusThatHungMeanwhile) {
  const auto responder = Responder::make();
  if (!responder) GTEST_SKIP() << "only root can have a responder of its own";
  responder->hang_with_bus();
  const std::jthread greeting(greet_responder);
  std::vector<std::unique_ptr<Child>> children;
  for (int i = 0; i < 3; ++i) {
    ::usleep(10'000);  // so that one comes while the thread waits
    children.push_back(std::make_unique<Child>([] {
      ::alarm(60);
      return greet_responder();
    }));
  }
  responder->go_on();
  for (const auto& child : children) EXPECT_EQ(child->wait(), 0);
}

TEST(Fork, LeavesTheParentItsRequestsWhenTheChildEndsThem) {
  const auto responder = Responder::make();
  if (!responder) GTEST_SKIP() << "only root can have a responder of its own";
  const auto found = [](DNSServiceRef, DNSServiceFlags, uint32_t, DNSServiceErrorType, const char*,
                        const char*, const char*, void* is_found) { *static_cast<bool*>(is_found) = true; };
  bool is_found = false;
  DNSServiceRef search, service;
  ASSERT_EQ(DNSServiceBrowse(&search, 0, 0, "_kiveo._tcp", nullptr, found, &is_found), 0);
  Child child([&] {
    DNSServiceRefDeallocate(search);
    return 0;
  });
  EXPECT_EQ(child.wait(), 0);
  ASSERT_EQ(DNSServiceRegister(&service, 0, 0, "one", "_kiveo._tcp", nullptr, nullptr, 1, 0, nullptr, nullptr,
                               nullptr),
            0);
  for (pollfd socket = {DNSServiceRefSockFD(search), POLLIN, 0}; !is_found;) {
    ASSERT_EQ(::poll(&socket, 1, 30'000), 1);
    ASSERT_EQ(DNSServiceProcessResult(search), 0);
  }
  for (DNSServiceRef reference : {search, service}) DNSServiceRefDeallocate(reference);
}

TEST(Fork, LeavesADaemonItsOwnFiles) {
  const auto responder = Responder::make();
  if (!responder) GTEST_SKIP() << "only root can have a responder of its own";
  const auto found = [](DNSServiceRef, DNSServiceFlags, uint32_t, DNSServiceErrorType, const char*,
                        const char*, const char*, void*) {};
  for (const bool processes : {false, true}) {
    DNSServiceRef search, service;
    ASSERT_EQ(DNSServiceBrowse(&search, 0, 0, "_kiveo._tcp", nullptr, found, nullptr), 0);
    ASSERT_EQ(DNSServiceRegister(&service, 0, 0, "one", "_kiveo._tcp", nullptr, nullptr, 1, 0, nullptr,
                                 nullptr, nullptr),
              0);
    serve_with_own_files([&] {
      if (!processes) {
        EXPECT_EQ(DNSServiceUpdateRecord(service, nullptr, 0, 0, nullptr, 0), kDNSServiceErr_Unknown);
      }
      for (DNSServiceRef reference : {search, service}) {
        if (processes) {
          EXPECT_EQ(DNSServiceProcessResult(reference), kDNSServiceErr_Unknown);
        }
        DNSServiceRefDeallocate(reference);
      }
    });
    for (DNSServiceRef reference : {search, service}) DNSServiceRefDeallocate(reference);
  }
}

}  // namespace
}  // namespace qvx

#endif
