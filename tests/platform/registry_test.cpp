#include "qvx/registry.h"

#include <gtest/gtest.h>

#include <cstdlib>

#include "support/closing_daemon.h"

namespace qvx {
namespace {

TEST(RegistryTest, WritesReadsAndRemovesKeys) {
  qvx_registry* registry = nullptr;
  ASSERT_EQ(0u, qvx_registry_open(0x30000, &registry, nullptr, 0));
  EXPECT_EQ(0u, qvx_registry_write(registry, "VOREL.CUR.web.STATE", QVX_REGISTRY_TEXT, ":ONLINE", 7));

  EXPECT_EQ(8u, qvx_registry_write(registry, "VOREL.CUR.web.STATE", 4, "x", 1));

  char value[8] = "";
  uint32_t type = 0;
  uint32_t length = 6;
  EXPECT_EQ(9u, qvx_registry_read(registry, "VOREL.CUR.web.STATE", &type, value, &length));
  EXPECT_EQ(7u, length);
  length = sizeof value;
  EXPECT_EQ(0u, qvx_registry_read(registry, "VOREL.CUR.web.STATE", &type, value, &length));
  EXPECT_STREQ(":ONLINE", value);
  EXPECT_EQ(uint32_t(QVX_REGISTRY_TEXT), type);

  EXPECT_EQ(0u, qvx_registry_remove(registry, "VOREL.CUR"));
  EXPECT_EQ(4u, qvx_registry_read(registry, "VOREL.CUR.web.STATE", &type, value, &length));
  EXPECT_EQ(0u, qvx_registry_close(registry));
  EXPECT_EQ(8u, qvx_registry_close(registry));
  EXPECT_EQ(8u, qvx_registry_remove(registry, "VOREL"));
}

TEST(RegistryTest, StaysOpenInADaemonThatClosesAllDescriptors) {
  qvx_registry* registry = nullptr;
  ASSERT_EQ(0u, qvx_registry_open(0x30000, &registry, nullptr, 0));
  EXPECT_EQ(0u, qvx_registry_write(registry, "VOREL.key", QVX_REGISTRY_TEXT, "old", 3));
  serve_with_own_files([&] {
    char value[8] = "";
    uint32_t type = 0, length = sizeof value;
    EXPECT_EQ(0u, qvx_registry_read(registry, "VOREL.key", &type, value, &length));
    EXPECT_STREQ("old", value);
    EXPECT_EQ(0u, qvx_registry_write(registry, "VOREL.key", QVX_REGISTRY_TEXT, "new", 3));
    EXPECT_EQ(0u, qvx_registry_close(registry));
  });
  EXPECT_EQ(0u, qvx_registry_close(registry));
}

TEST(RegistryTest, SaysWhyItCannotBeOpened) {
  ::setenv("QVX_STATE_DIR", "/proc/nowhere/below", 1);
  qvx_registry* registry = nullptr;
  char text[64] = "";
  EXPECT_EQ(20u, qvx_registry_open(3, &registry, text, sizeof text));
  EXPECT_EQ(nullptr, registry);
  EXPECT_STREQ("there is no /proc/nowhere/below", text);
}

}  // namespace
}  // namespace qvx
