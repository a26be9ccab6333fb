#include <gtest/gtest.h>

#include <cstring>
#include <filesystem>

#include "platform/host_paths.h"
#include "qvx/scls_node.h"
#include "support/temp_dir.h"

namespace qvx {
namespace {

/// What a management controller answers. Channel 1 is serial, 2 a LAN without hardware address, 3 the one.
struct Controller {
  const char* version = "02";
  const char* source = "02";
  const char* address = "0a 00 00 05";
  const char* medium = "04";
};

class ManagementControllerTest : public testing::Test {
 protected:
  ManagementControllerTest() {
    host_paths.management_device = device_.c_str();
    host_paths.management_program = program_.c_str();
    write_file(device_, "");
  }

  void install(const Controller& controller) {
    const std::string medium = controller.medium;
    write_file(program_, R"(#!/bin/sh
answer() { echo "ipmiutil cmd ver 3.18"; echo "respData[len=$#]: $* "; echo "ipmiutil cmd, completed successfully"; }
case "$*" in
  "cmd 00 20 18 01") answer 20 01 03 17 )" +
                             std::string(controller.version) + R"( bf ;;
  "cmd 00 20 18 42 01") answer 01 05 ;;
  "cmd 00 20 18 42 02") answer 02 )" +
                             medium + R"( ;;
  "cmd 00 20 18 42 03") answer 03 )" +
                             medium + R"( ;;
  "cmd 00 20 30 02 02 05 00 00") answer 11 00 00 00 00 00 00 ;;
  "cmd 00 20 30 02 03 05 00 00") answer 11 00 1b 2c 3d 4e 5f ;;
  "cmd 00 20 30 02 03 04 00 00") answer 11 )" +
                             controller.source + R"( ;;
  "cmd 00 20 30 02 03 03 00 00") answer 11 )" +
                             controller.address + R"( ;;
  *) echo "ccode cc: Invalid data field in request"; exit 204 ;;
esac
)");
    std::filesystem::permissions(program_, std::filesystem::perms(0755));
  }

  TempDir folder_;
  std::string device_ = folder_.file("ipmi0"), program_ = folder_.file("ipmiutil");
  slosError error_ = {};
};

TEST_F(ManagementControllerTest, TellsItsAddress) {
  const struct {
    Controller controller;
    int result;
    const char* location;
  } cases[] = {
      {{}, 0, ""},
      {{.version = "51"}, 0, ""},
      {{.version = "01"}, SCLS_IPMI_NO_LAN, "sclsIPMIIP3"},
      {{.medium = "05"}, SCLS_IPMI_NO_LAN, "sclsIPMIIP4"},
      {{.source = "00"}, SCLS_IPMI_NO_ADDRESS, "sclsIPMIIP5"},
      {{.source = "04"}, SCLS_IPMI_NO_ADDRESS, "sclsIPMIIP5"},
      {{.address = "00 00 00 00"}, SCLS_IPMI_NO_ADDRESS, "sclsIPMIIP5"},
      {{.address = "0a 00"}, SCLS_IPMI_NO_ADDRESS, "sclsIPMIIP5"},
  };
  for (const auto& row : cases) {
    install(row.controller);
    error_ = {};
    char buffer[16] = "";
    uint32_t length = sizeof buffer;
    EXPECT_EQ(row.result, scls_get_IPMI_IP_addr(nullptr, &error_, buffer, &length)) << row.location;
    EXPECT_STREQ(row.location, error_.location);
    if (row.result != 0) continue;
    EXPECT_STREQ("10.0.0.5", buffer);
    EXPECT_EQ(8u, length);
  }
}

TEST_F(ManagementControllerTest, MayBeMissing) {
  char buffer[16];
  uint32_t length = 15;
  EXPECT_EQ(SCLS_IPMI_TOO_SHORT, scls_get_IPMI_IP_addr(nullptr, &error_, buffer, &length));
  EXPECT_EQ(SCLS_IPMI_NO_DEVICE, scls_ipmi_driver_check(&error_));  // there is no program
  EXPECT_EQ(uint32_t(ENOENT), error_.oserr);

  install({});
  EXPECT_EQ(0, scls_ipmi_driver_check(&error_));
  write_file(program_, "#!/bin/sh\nexit 240\n");
  EXPECT_EQ(SCLS_IPMI_NO_DEVICE, scls_ipmi_driver_check(&error_));
  EXPECT_EQ(240u, error_.oserr);

  install({});
  std::filesystem::remove(device_);
  EXPECT_EQ(SCLS_IPMI_NO_DEVICE, scls_ipmi_driver_check(&error_));
}

}  // namespace
}  // namespace qvx
