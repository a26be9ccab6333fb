/*
 * Looks up node names through a context and checks the entries, the result codes and the traces.
 * Most cases go through clsinet_GetNodeData(); the answers from the network are made up and handed
 * straight to the callback of HostAnswers, so no name service is needed for them. Two tests take
 * away a resource, descriptors in one and the caller's memory in the other, to see that this is
 * not reported as an unknown name.
 */
#include <gtest/gtest.h>
#include <sys/resource.h>

#include <vector>

#include "net/multicast_names.h"
#include "net/traces.h"

namespace qvx::net {
namespace {

TEST(NodeData, AnswersWithTheAddressesOfAName) {
  Traces traces;
  clsinetctx* const context = traces.context();
  slosError error = {};
  clsinet_nodedata node = {};
  // The fourth argument points to the wanted version: 1 here for an IPv4 entry, 2 below for an
  // IPv6 one.
  const uint32_t ipv4 = 1;
  ASSERT_EQ(clsinet_GetNodeData(context, &error, "localhost", &ipv4, &node, 0), 0u);
  ASSERT_EQ(node.count, 1u);
  EXPECT_EQ(node.entries[0].address.type, uint32_t(CLSINET_IPV4));
  EXPECT_EQ(node.entries[0].address.address[0], 127);
  clsinet_FreeNodeData(context, &node);
  // The second release is intended: the first one has to leave the node in a state that can be
  // released again.
  clsinet_FreeNodeData(context, &node);

  const uint32_t ipv6 = 2;
  ASSERT_EQ(clsinet_GetNodeData(context, &error, "::1", &ipv6, &node, 0), 0u);
  EXPECT_EQ(node.entries[0].address.type, uint32_t(CLSINET_IPV6));
  clsinet_FreeNodeData(context, &node);

  // The empty label between the dots makes this an impossible host name, so the lookup fails
  // whatever the machine's resolver knows.
  EXPECT_EQ(clsinet_GetNodeData(context, &error, "no..name", nullptr, &node, 0), 7u);
  EXPECT_STREQ(error.operation, "getaddrinfo");
  EXPECT_STREQ(error.location, "SCLSIN01");
  EXPECT_NE(traces.lines.find("(:CLSINE0005:) initialization of address retrieval for node \"no..name\""),
            std::string::npos);
  EXPECT_EQ(clsinet_GetNodeData(context, nullptr, "localhost", nullptr, &node, 0), 5u);
  clsinet_term(context);
  EXPECT_EQ(clsinet_GetNodeData(context, &error, "localhost", nullptr, &node, 0), 6u);
}

TEST(NodeData, DoesNotCallANameUnknownWhenDescriptorsRunOut) {
  Traces traces;
  clsinetctx* const context = traces.context();
  rlimit usual;
  ASSERT_EQ(::getrlimit(RLIMIT_NOFILE, &usual), 0);
  // New descriptors must have numbers below 3, and 0 to 2 are usually taken, so none can be
  // opened. The hard limit stays as it is, since otherwise the usual limit could not be restored.
  const rlimit none{3, usual.rlim_max};
  ASSERT_EQ(::setrlimit(RLIMIT_NOFILE, &none), 0);
  slosError error = {};
  clsinet_nodedata node;
  // A name that could not be looked up gives another code than the 7 of an unknown one.
  EXPECT_EQ(clsinet_GetNodeData(context, &error, "localhost", nullptr, &node, 0), uint32_t{clsretUnknown});
  EXPECT_STREQ(error.other, "Too many open files");
  ::setrlimit(RLIMIT_NOFILE, &usual);
  clsinet_term(context);
}

// The length is kept apart from the data, so that an answer can claim fewer bytes than there are.
struct MadeAnswer {
  uint16_t type, record_class, length;
  std::string data;
  int32_t error = kDNSServiceErr_NoError;
};

TEST(NodeData, TakesFromTheNetworkOnlyWhatIsAnAddress) {
  constexpr uint16_t kA = 1, kAaaa = 28, kText = 16;
  // The explicit size of 13 is needed because the zero bytes would end the text early: 4 bytes of
  // address and 9 of " and more".
  const std::string ipv4("\x0a\0\0\5 and more", 13), ipv6(20, '\x0a');
  // Repeated addresses count once: three answers with one repetition give two entries. An answer
  // of a foreign type is passed over, and the call still succeeds if an address remains. An error
  // reported by the service gives 7 even though one entry was stored before it.
  const struct {
    std::vector<MadeAnswer> answers;
    uint32_t result, count;
    const char* trace;
  } rows[] = {
      {{{kA, 1, 4, ipv4}, {kA, 1, 4, ipv4}, {kAaaa, 1, 16, ipv6}}, 0, 2, "(answered: 3, unique: 2, 0 errors"},
      {{{kA, 1, 5, ipv4}}, 7, 0, "Ignoring invalid DNSSD answer (Type: 1 Class: 1 RecLen: 5)"},
      {{{kA, 1, 3, ipv4}, {kA, 1, 0, ""}, {kAaaa, 1, 17, ipv6}}, 7, 0, "3 errors"},
      {{{kA, 3, 4, ipv4}}, 7, 0, "invalid record class: 3"},
      {{{kText, 1, 4, ipv4}, {kA, 1, 4, ipv4}}, 0, 1, "invalid record type: 16"},
      {{{kA, 1, 4, ipv4}, {kA, 1, 0, "", kDNSServiceErr_NoSuchRecord}}, 7, 1, "DNSSD error -65554"},
      {{}, 7, 0, "answered: 0"},
  };
  Traces traces;
  clsinetctx* const context = traces.context();
  for (const auto& row : rows) {
    // Otherwise a trace of an earlier row could satisfy the search.
    traces.lines.clear();
    slosError error = {};
    clsinet_nodedata node = {};
    HostAnswers answers(*find(context), &error, "node1", node);
    for (const MadeAnswer& one : row.answers) {
      // Called the way the DNS-SD library would do it, with the collecting object as the last
      // argument; finish() then turns what was collected into the result.
      HostAnswers::answered(nullptr, kDNSServiceFlagsAdd, 1, one.error, "node1.local", one.type,
                            one.record_class, one.length, one.data.data(), 120, &answers);
    }
    EXPECT_EQ(answers.finish(), row.result) << row.trace;
    EXPECT_EQ(node.count, row.count) << row.trace;
    EXPECT_NE(traces.lines.find(row.trace), std::string::npos) << row.trace << traces.lines;
    // Behind the last entry lies one more of type 0, which marks the end for those who don't use
    // the count.
    EXPECT_TRUE(node.count == 0 || node.entries[node.count].address.type == 0) << "one more is there";
    clsinet_FreeNodeData(context, &node);
  }
  clsinet_term(context);
}

/// An allocator that has nothing left.
void* no_memory(void*, size_t) { return nullptr; }

TEST(NodeData, SaysWhenTheCallersMemoryIsUsedUp) {
  Traces traces;
  clscb callbacks = {};
  // The context itself can be made without this allocator, as the 0 from clsinet_init() shows;
  // only the lookup needs it.
  callbacks.allocf = no_memory;
  callbacks.freef = [](void*, void*) {};
  callbacks.tracef = Traces::write;
  callbacks.tracectx = &traces;
  clsinetctx* context = nullptr;
  ASSERT_EQ(clsinet_init(&context, &callbacks, 0), 0u);
  slosError error;
  clsinet_nodedata node;
  // The node is not initialized here, so the failing call has to set the count to 0 itself.
  EXPECT_EQ(clsinet_GetNodeData(context, &error, "127.0.0.1", nullptr, &node, 0), 1u);
  EXPECT_EQ(node.count, 0u);
  EXPECT_NE(traces.lines.find("4  get node data for node \"127.0.0.1\" failed with error 1."),
            std::string::npos)
      << traces.lines;
  clsinet_term(context);
}

}  // namespace
}  // namespace qvx::net
