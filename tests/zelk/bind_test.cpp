/*
 * Checks what an endpoint is good for after a bind that failed, one that was refused and one that
 * succeeded, for several transports. Each Binding test runs once per row of kKinds: address()
 * fills a host into the row's pattern, and the endpoint starts with the row's flags and no
 * address. After kNoHost another bind may follow; after kOtherHost the modules are in place and a
 * second bind gets zelkretPermissions. Return codes and the text of the module stack tell these
 * states apart.
 */
#include "zelk/engine/module.h"
#include "zelk/zelk_fixture.h"

namespace qvx::zelk {
namespace {

constexpr const char* kNoHost = "..";            // that nobody has to be asked for
constexpr const char* kOtherHost = "192.0.2.1";  // no address of this host

// The cast is unchecked, so the handle must belong to a ModuleObject, as those of endpoints and
// addresses do here.
std::string stack_of(uint64_t object) {
  const Use use = ObjectTable::find(object);
  return static_cast<const ModuleObject*>(use.get())->stack_text();
}

struct Kind {
  const char* name;  ///< of addresses, with "*" for the host
  uint32_t flags;
  const char* stack;
};
void PrintTo(const Kind& value, std::ostream* out) { *out << value.name << value.stack; }
constexpr Kind kKinds[] = {
    {"tcp://*", 0, " head, tcp, base"},
    {"tcp://*", ZELK_FRAMED | ZELK_AUTHENTICATED, " head, clsa, packet, tcp, base"},
    {"tcp://*", ZELK_SHARED, " head, mux, base"},
    {"udp://*", 0, " head, udp, base"},
    {"clsc://(ADDRESS=(PROTOCOL=tcp)(HOST=*))", 0, " head, clsc, packet, tcp, base"},
};

class Binding : public testing::TestWithParam<Kind> {
 protected:
  Handle address(const std::string& host) const {
    std::string name = GetParam().name;
    // Replaces the first "*" alone; a pattern without one would make replace() throw, since find()
    // then gives npos.
    name.replace(name.find('*'), 1, host);
    return make_address(context_, name);
  }
  uint32_t bind(const std::string& host) const { return zelkBindF(ZELK_HERE, endpoint_, address(host), 0); }

  /// Without an address of its own, the endpoint does nothing.
  void expect_refusals() const {
    // Resolved beforehand, so that a refused send cannot be the fault of the target.
    const Handle target = address("127.0.0.1");
    EXPECT_EQ(zelkResolveF(ZELK_HERE, target, 0), 0u);
    char text[64] = "";
    void* place = text;
    uint64_t accepted = 0;
    for (const uint64_t to : {uint64_t(target), uint64_t(0)})
      EXPECT_NE(zelkSendF(ZELK_HERE, endpoint_, to, text, sizeof text, nullptr, 0), 0u);
    EXPECT_NE(zelkRecvSyncF(ZELK_HERE, endpoint_, &place, sizeof text, nullptr, nullptr, 0, 0), 0u);
    EXPECT_NE(zelkListenF(ZELK_HERE, endpoint_, 0), 0u);
    EXPECT_NE(zelkAcceptSyncF(ZELK_HERE, endpoint_, &accepted, 0), 0u);
    EXPECT_EQ(zelkDumpF(ZELK_HERE, endpoint_, 0), 0u);
  }

  const Started library_;
  // Needs context_, which needs library_, so the order of these members matters.
  const Handle context_ = make_context(), endpoint_ = make_endpoint(context_, nullptr, GetParam().flags);
};
INSTANTIATE_TEST_SUITE_P(All, Binding, testing::ValuesIn(kKinds));

TEST_P(Binding, IsTriedAgainWithAnotherName) {
  EXPECT_NE(bind(kNoHost), 0u);
  expect_refusals();
  EXPECT_EQ(bind("127.0.0.1"), 0u);
  // The failed attempt must have left no modules behind, or they would show up here as well.
  EXPECT_EQ(stack_of(endpoint_), GetParam().stack);
}

TEST_P(Binding, IsNoUseAfterADisconnect) {
  EXPECT_EQ(bind("127.0.0.1"), 0u);
  EXPECT_EQ(zelkDisconnectF(ZELK_HERE, endpoint_, 0), 0u);
  EXPECT_EQ(zelkListenF(ZELK_HERE, endpoint_, 0), uint32_t(zelkretFail));
}

TEST_P(Binding, IsOverOnceAnAddressWasFound) {
  EXPECT_NE(bind(kOtherHost), 0u);
  expect_refusals();
  EXPECT_EQ(bind("127.0.0.1"), uint32_t(zelkretPermissions));
  expect_refusals();
  EXPECT_EQ(stack_of(endpoint_), GetParam().stack);
}

TEST(Address, TakesANameAfterARefusedOne) {
  const Started library;
  const Handle context = make_context();
  Handle address;
  ASSERT_EQ(zelkAddressF(ZELK_HERE, context, address.place(), nullptr, ZELK_SHARED), 0u);
  const auto set_name = [&](const std::string& name) {
    return zelkSetAttributeStringF(ZELK_HERE, address, "name", name.data(), uint32_t(name.size()), 0);
  };
  EXPECT_NE(set_name("clsc://nonsense"), 0u);
  EXPECT_EQ(set_name("tcp://x"), 0u);
  // The flag given at creation still counts for the later name: "mux" in place of "tcp".
  EXPECT_EQ(stack_of(address), " head, mux, base");
}

}  // namespace
}  // namespace qvx::zelk
