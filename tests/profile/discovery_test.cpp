/*
 * Checks which hosts are found when daemons are registered with a responder that the test runs
 * itself. The fixture starts the responder, then a context; the tests add registrations and
 * compare the hosts that a search returns for a cluster, a list of hosts or both. Results come in
 * a list that belongs to the discovery context, and find() copies them into strings before it
 * destroys that list.
 */
#include "profile_fixture.h"
#include "qvx/clskiveo_daemon.h"
#include "qvx/clskiveo_discovery.h"
#include "qvx/clsu.h"
#include "registrations.h"
#include "support/responder.h"

using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

namespace qvx::profile_test {
namespace {

using Texts = std::vector<std::string>;

class FindTest : public testing::Test {
 protected:
  void SetUp() override {
    responder_ = Responder::make();
    if (!responder_) GTEST_SKIP() << "only root can have a responder of its own";
    ::setenv("_QVX_RD_GATHER_DELAY_SECS", "1", 1);
    ASSERT_EQ(clskiveo_Init(&context_, CLSKIVEO_NO_ZELK, CLSKIVEO_PEER, 0, nullptr), 0u);
  }
  void TearDown() override {
    // TearDown also runs after a skipped SetUp, where no context was made.
    if (context_) clskiveo_Term(context_);
  }

  // An empty list of hosts is passed as null with a count of 0, which means no limit to certain
  // hosts.
  Texts find(const char* cluster, std::vector<const char*> hosts, uint32_t flags = 0) {
    rd_cx* discovery = nullptr;
    rdl* results = nullptr;
    EXPECT_EQ(clskiveo_getRDcx(context_, &discovery), 0u);
    EXPECT_EQ(rd_cxCreateList(discovery, "results", &results, nullptr, nullptr), 0u);
    EXPECT_EQ(clskiveo_findSrv2(context_, 500, 0, nullptr, cluster, hosts.empty() ? nullptr : hosts.data(),
                                uint32_t(hosts.size()), flags, CLSKIVEO_FIND_HOSTS, results),
              0u);
    Texts texts;
    // Captures nothing, so that it can be passed as a plain function; the strings arrive through
    // the first argument. Each text is released through the context of its element, after it has
    // been copied.
    const auto add = [](void* all, rdl*, rdle* element) -> uint32_t {
      char* text = nullptr;
      EXPECT_EQ(rdle_GetString(element, &text), 0u);
      static_cast<Texts*>(all)->push_back(text ? text : "");
      rd_cx* discovery = nullptr;
      rdle_GetCtx(element, &discovery);
      rd_cxStrFree(discovery, text);
      return RDRET_OK;
    };
    rdl_Apply(results, add, &texts);
    rdl_Destroy(results);
    return texts;
  }

  std::unique_ptr<Responder> responder_;
  ProfileHome home_;
  clskiveocx* context_ = nullptr;
};

TEST_F(FindTest, DaemonsOfAClusterAndOfHosts) {
  EXPECT_THAT(find(nullptr, {}), IsEmpty());
  char name[256];
  ASSERT_TRUE(clsuhost(name, sizeof name, nullptr));
  // The longer name begins with this host's whole name, so a comparison of beginnings would mix up
  // the two.
  const std::string here = name, longer = here + "0";
  Registrations daemons;
  daemons.add("one", here, 9001);
  daemons.add("one", longer, 9010);
  daemons.add("two", "other", 9002);
  EXPECT_THAT(find(nullptr, {}), UnorderedElementsAre(here, longer, "other"));
  EXPECT_THAT(find(nullptr, {}, CLSKIVEO_FIND_OTHERS), UnorderedElementsAre(longer, "other"));
  EXPECT_THAT(find("one", {}), UnorderedElementsAre(here, longer));
  EXPECT_THAT(find("one", {longer.c_str()}), ElementsAre(longer));
  EXPECT_THAT(find("one", {"other"}), IsEmpty());
  EXPECT_THAT(find("one", {here.c_str(), longer.c_str()}), UnorderedElementsAre(here, longer));

  // 26 + 30 + 8 = 64 characters, one more than a single DNS label can hold. The host must still
  // come back whole.
  const std::string cut = "db1.accounting-department." + std::string(30, 'x') + ".example";
  daemons.add("three", cut, 9003);
  EXPECT_THAT(find("three", {cut.c_str()}), ElementsAre(cut));

  // The count of 2 includes the null, so the whole call is refused although the first host is
  // registered.
  const char* const hosts[] = {"other", nullptr};
  rdl* list = nullptr;
  rd_cx* discovery = nullptr;
  ASSERT_EQ(clskiveo_getRDcx(context_, &discovery), 0u);
  ASSERT_EQ(rd_cxCreateList(discovery, "results", &list, nullptr, nullptr), 0u);
  EXPECT_EQ(clskiveo_findSrv2(context_, 500, 0, nullptr, nullptr, hosts, 2, 0, CLSKIVEO_FIND_HOSTS, list),
            uint32_t(CLSKIVEO_ERR));
  rdl_Destroy(list);
}

TEST_F(FindTest, WithoutAResponderItTakesItsTimeOnly) {
  // With no responder the work call must come back soon after its 200 milliseconds, and the search
  // must fail without leaving a daemon marked as found.
  responder_->stop();
  const auto start = std::chrono::steady_clock::now();
  rd_cx* discovery = nullptr;
  clskiveo_getRDcx(context_, &discovery);
  clskiveo_rd_cxWork_Safe(context_, 200);
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(2));
  EXPECT_NE(clskiveoDaemonFind(context_, 0), CLSKIVEO_OK);
  EXPECT_EQ(clskiveoDaemonFound(context_, 0), 0u);
}

}  // namespace
}  // namespace qvx::profile_test
