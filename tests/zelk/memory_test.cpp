#include "qvx/zelk_memory.h"
#include "support/short_of_memory.h"
#include "zelk/zelk_fixture.h"

namespace qvx::zelk {
namespace {

bool worked_here(uint32_t code) { return worked(code, zelkretOutOfMemory); }

TEST(WithoutMemory, CallsSaySoAndLeaveNothingBehind) {
  run_short_of_memory(
      [] {
        if (!worked_here(zelkInitializeF(ZELK_HERE, nullptr, ZELK_THREADED))) return;
        [] {
          uint64_t context, listener, client, address, container;
          char name[64];
          void* block;
          if (!worked_here(zelkContextF(ZELK_HERE, &context, 0))) return;
          if (!worked_here(zelkEndpointF(ZELK_HERE, context, &listener, "tcp://127.0.0.1", 0))) return;
          if (!worked_here(zelkListenF(ZELK_HERE, listener, 0))) return;
          if (!worked_here(
                  zelkGetAttributeStringF(ZELK_HERE, listener, "name", name, sizeof name, nullptr, 0)))
            return;
          if (!worked_here(zelkAddressF(ZELK_HERE, context, &address, name, 0))) return;
          if (!worked_here(zelkEndpointF(ZELK_HERE, context, &client, nullptr, 0))) return;
          if (!worked_here(zelkContainerF(ZELK_HERE, context, &container, 0))) return;
          if (!worked_here(zelkAssociateF(ZELK_HERE, container, client, 0))) return;
          if (!worked_here(zelkConnectSyncF(ZELK_HERE, client, address, 0))) return;
          worked_here(zelkSendSyncF(ZELK_HERE, client, 0, "x", 1, nullptr, 0));
          uint64_t datagrams, memory;
          worked_here(zelkEndpointF(ZELK_HERE, context, &datagrams, "udp://127.0.0.1", 0));
          if (worked_here(zelkMemoryF(ZELK_HERE, context, &memory, "smem://x", 100, 0, 0)))
            worked_here(zelkMemoryAllocF(ZELK_HERE, memory, nullptr, &block, 1, 0));
          worked_here(zelkDestroyF(ZELK_HERE, context, 0));
        }();
        const EnoughMemory enough;
        EXPECT_EQ(zelkShutdownF(ZELK_HERE, 0), 0u);
        EXPECT_EQ(ObjectTable::size(), 0u);
      },
      MayEnd::by_abort);  // the exception layer ends the process
}

}  // namespace
}  // namespace qvx::zelk
