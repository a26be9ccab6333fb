#include <gtest/gtest.h>

#include <thread>

#include "qvx/zelk.h"
#include "qvx/zelk_attribute.h"

TEST(First, SendsAndReceives) {
  ASSERT_EQ(zelkInitializeF(ZELK_HERE, nullptr, 1), 0u);
  for (const char* name : {"tcp://127.0.0.1", "ipc://first", "npipe://first"}) {
    uint64_t ctx = 0, server = 0, client = 0, address = 0, accepted = 0;
    ASSERT_EQ(zelkContextF(ZELK_HERE, &ctx, 0), 0u);
    ASSERT_EQ(zelkEndpointF(ZELK_HERE, ctx, &server, name, 0), 0u);
    ASSERT_EQ(zelkListenF(ZELK_HERE, server, 0), 0u);
    char bound[256];
    ASSERT_EQ(zelkGetAttributeStringF(ZELK_HERE, server, "name", bound, sizeof bound, nullptr, 0), 0u);
    std::thread peer([&] {
      ASSERT_EQ(zelkAddressF(ZELK_HERE, ctx, &address, bound, 0), 0u);
      ASSERT_EQ(zelkEndpointF(ZELK_HERE, ctx, &client, nullptr, 0), 0u);
      ASSERT_EQ(zelkConnectSyncF(ZELK_HERE, client, address, 0), 0u);
      uint32_t sent = 0;
      ASSERT_EQ(zelkSendSyncF(ZELK_HERE, client, 0, "hello", 5, &sent, 0), 0u);
      EXPECT_EQ(sent, 5u);
    });
    ASSERT_EQ(zelkAcceptSyncF(ZELK_HERE, server, &accepted, 0), 0u);
    char text[16] = "";
    void* buffer = text;
    uint32_t received = 0;
    char from[128];
    ASSERT_EQ(zelkRecvSyncF(ZELK_HERE, accepted, &buffer, sizeof text, &received, from, sizeof from, 0), 0u);
    EXPECT_EQ(std::string(text, received), "hello");
    printf("%s from %s\n", bound, from);
    peer.join();
    ASSERT_EQ(zelkDestroyF(ZELK_HERE, ctx, 0), 0u);
  }
  ASSERT_EQ(zelkShutdownF(ZELK_HERE, 0), 0u);
}
