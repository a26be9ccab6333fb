#include <gtest/gtest.h>

#include "platform/environment.h"
#include "qvx/clsvorel.h"

namespace {

std::string ipc(const std::string& key) { return "(ADDRESS=(PROTOCOL=IPC)(KEY=" + key + "))"; }
std::string tcp(const std::string& host, int port) {
  return "(ADDRESS=(PROTOCOL=tcp)(HOST=" + host + ")(PORT=" + std::to_string(port) + "))";
}

TEST(Addresses, FollowBasePortAndDevelopmentSwitches) {
  const std::string key64(64, 'k'), key65(65, 'k');
  const std::string key58(58, 'k'), key59(59, 'k');  // with "h1_c1_" 64 and 65 characters
  struct {
    const char *base, *developer, *emulation;
    std::string key;
    const char* node;
    uint32_t result;
    std::string address;
  } cases[] = {
      {nullptr, nullptr, nullptr, "VORELD_UI_SOCKET", nullptr, 0, tcp("127.0.0.1", 61003)},
      {"4000", "true", nullptr, "VORELD_UI_SOCKET", "h1", 0, tcp("h1", 4003)},
      {"4000", nullptr, nullptr, "k", key65.c_str(), 0, tcp(key65, 4003)},
      {"0", nullptr, nullptr, "VORELD_UI_SOCKET", "h1", 0, ipc("VORELD_UI_SOCKET")},
      {"-1", nullptr, nullptr, "VORELD_UI_SOCKET", nullptr, 0, ipc("VORELD_UI_SOCKET")},
      {"0", nullptr, nullptr, key64, nullptr, 0, ipc(key64)},
      {"0", nullptr, nullptr, key65, nullptr, 473, ""},
      {"0", "TRUE", nullptr, "k", "h1", 0, ipc("h1_c1_k")},
      {"0", "true", nullptr, key58, "h1", 0, ipc("h1_c1_" + key58)},
      {"0", "true", nullptr, key59, "h1", 473, ""},
      {"0", "true", "true", "k", "h1", 0, ipc("h1_k")},
      {"0", "true", "true", "qvx_vorelqs", "h1", 0, ipc("h1_c1_qvx_vorelqs")},
      {"0", "no", "true", "k", "h1", 0, ipc("k")},
  };
  const auto set = [](const char* name, const char* value) {
    value ? (void)qvx::set_env(name, value) : qvx::unset_env(name);
  };
  set("CSS_CLUSTERNAME", "c1");
  for (const auto& row : cases) {
    set("QVX_VOREL_BASEPORT", row.base);
    set("PEGRA_DEVELOPER_ENV", row.developer);
    set("QVX_NODE_EMULATION", row.emulation);
    char address[256] = "";
    EXPECT_EQ(row.result, clsvorel_getconnstr_remote(address, row.key.c_str(), 3, row.node)) << row.address;
    EXPECT_EQ(row.address, address);
  }

  set("QVX_VOREL_BASEPORT", "4000");
  char address[256];
  EXPECT_EQ(473u, clsvorel_getconnstr_remote(address, "k", 3, std::string(300, 'h').c_str()));
}

TEST(Addresses, InvertedKeyBeginsWithTheKey) {
  qvx::set_env("QVX_VOREL_BASEPORT", "0");
  qvx::set_env("PEGRA_DEVELOPER_ENV", "true");
  qvx::set_env("CSS_CLUSTERNAME", "c1");
  char plain[256], inverted[256];
  EXPECT_EQ(0u, clsvorel_getconnstr(plain, "k", 3));
  EXPECT_EQ(0u, clsvorel_getconnstrinverted(inverted, "k", 3));
  EXPECT_NE(std::string::npos, std::string(plain).find("_c1_k))"));
  EXPECT_NE(std::string::npos, std::string(inverted).find("(KEY=k_c1_"));
}

}  // namespace
