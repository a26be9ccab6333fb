/*
 * Runs the net calls while memory is short and checks that each one either works or leaves an
 * empty result that needs no release. The scenarios run inside run_short_of_memory() and give
 * their results to worked() along with the failure code that is allowed. The regexec() defined
 * here is called in place of the C library's, so that a test can switch on the answer REG_ESPACE
 * by itself.
 */
#include <dlfcn.h>
#include <gtest/gtest.h>
#include <regex.h>

#include "net/net_data.h"
#include "qvx/clsinet_netdata.h"
#include "qvx/sclsi.h"
#include "support/short_of_memory.h"

// Whoever sets it to false must set it back, or the patterns of later tests in this program fail
// as well.
static bool has_memory_for_patterns = true;

/// Stands in front of the C library's, which tells a want of memory in its result.
int regexec(const regex_t* pattern, const char* text, size_t count, regmatch_t* matches, int flags) {
  // RTLD_NEXT looks behind this program in the search order. A plain lookup would find this very
  // function, which would then call itself without end.
  static const auto real = reinterpret_cast<decltype(&regexec)>(::dlsym(RTLD_NEXT, "regexec"));
  return has_memory_for_patterns ? real(pattern, text, count, matches, flags) : REG_ESPACE;
}

namespace qvx::net {
namespace {

QVX_PRINTF(4, 5) void write_nothing(void*, void*, uint32_t, const char*, ...) {}

/// A context whose lines go nowhere.
clsinetctx* make_context() {
  clscb callbacks = {};
  callbacks.tracef = write_nothing;
  clsinetctx* context = nullptr;
  // Null means that there was no memory for the context; a scenario then has nothing left to
  // check.
  return worked(clsinet_init(&context, &callbacks, 0), clsretFail) ? context : nullptr;
}

TEST(NetNoMemory, NamesAndNetData) {
  run_short_of_memory([] {
    clsinetctx* const context = make_context();
    if (!context) return;
    slosError error;
    clsinet_nodedata node;
    if (worked(clsinet_GetNodeData(context, &error, "127.0.0.1", nullptr, &node, 0), clsretFail)) {
      EXPECT_EQ(node.count, 1u);
    } else {
      EXPECT_EQ(node.entries, nullptr);
    }
    // Reached after success and failure alike, which is why a failed call has to leave entries
    // null.
    clsinet_FreeNodeData(context, &node);

    clsinet_netdata *found = nullptr, *copy = nullptr;
    if (worked(clsinet_GetNetData(context, "*", nullptr, nullptr, &found, CLSINET_FLAG_IFLIST_ONLY),
               clsretFail)) {
      if (worked(clsinet_CopyNetData(context, &copy, found, 0), clsretFail)) {
        EXPECT_EQ(copy->count, found->count);
        clsinet_FreeNetData(context, copy);
      } else {
        EXPECT_EQ(copy, nullptr);
      }
      clsinet_FreeNetData(context, found);
    }
    clsinet_term(context);
  });
}

TEST(NetNoMemory, PatternsOfInterfaces) {
  clsinetctx* const context = make_context();
  clsinet_netdata* found = nullptr;
  // Set only after the context has been made, so that the failure belongs to the search for
  // interfaces alone.
  has_memory_for_patterns = false;
  EXPECT_EQ(clsinet_GetNetData(context, "*", nullptr, nullptr, &found, CLSINET_FLAG_IFLIST_ONLY), clsretFail);
  EXPECT_EQ(found, nullptr);
  has_memory_for_patterns = true;
  // The same context must work again: the failed call has left nothing behind in it.
  EXPECT_EQ(clsinet_GetNetData(context, "*", nullptr, nullptr, &found, CLSINET_FLAG_IFLIST_ONLY), 0u);
  EXPECT_EQ(clsinet_FreeNetData(context, found), 0u);
  clsinet_term(context);
}

TEST(NetNoMemory, InterfacesOfTheHost) {
  run_short_of_memory([] {
    slosError error = {};
    uint64_t count = 0;
    const int answer = sclsinodequery(&error, nullptr, nullptr, &count);
    if (answer != 2) worked(answer, 1);
    char address[16];
    uint64_t length = sizeof address;
    worked(sclsitranslatename(&error, "127.0.0.1", SCLSI_IPV4_TEXT, address, &length), 1);
    clsinet_addr record;
    // Unlike the calls above, the two conversions have no failure to fall back on: they must give
    // 0 however little memory there is.
    EXPECT_EQ(clsinet_StrToAddr("1:2::ffff:255.255.255.255/128", &record, 0), 0u);
    char text[80];
    EXPECT_EQ(clsinet_AddrToStr(&record, text, sizeof text, nullptr, CLSINET_SHOW_PREFIX), 0u);
  });
}

}  // namespace
}  // namespace qvx::net
