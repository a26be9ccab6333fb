#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <array>
#include <csignal>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <string>
#include <thread>

#include "platform/environment.h"
#include "platform/registry/key_store.h"
#include "platform/state_dir.h"
#include "qvx/clse.h"
#include "qvx/clsp.h"
#include "qvx/clsu.h"
#include "qvx/clsupropmap.h"
#include "support/kill_at_call.h"
#include "support/strangers_mount.h"
#include "support/temp_dir.h"

namespace qvx {
namespace {

TEST(SmallTools, BasePortTakesNumbersOnly) {
  EXPECT_EQ(clsutcpbase(), 61000u);
  set_env("QVX_VOREL_BASEPORT", "61500");
  EXPECT_EQ(clsutcpbase(), 61500u);
  set_env("QVX_VOREL_BASEPORT", "6x");
  EXPECT_EQ(clsutcpbase(), 61000u);
}

TEST(SmallTools, HostNamesAreShortAndLowerCase) {
  set_env("QVX_EMULATED_HOST", "VHost.a");
  set_env("QVX_ENVIRON_OPTS", "TRUE");
  char name[64];
  size_t length = 0;
  ASSERT_EQ(clsuhost(name, sizeof name, &length), 1);
  EXPECT_STRNE(name, "vhost");
  set_env("QVX_NODE_EMULATION", "True");
  ASSERT_EQ(clsuhost(name, sizeof name, &length), 1);
  EXPECT_STREQ(name, "vhost");
  EXPECT_EQ(length, 5u);
  for (const auto& [given, expected] :
       {std::pair("Host.Domain", "host"), std::pair("10.0.0.1", "10.0.0.1")}) {
    std::strcpy(name, given);
    clsublesshost(name);
    EXPECT_STREQ(name, expected);
  }
}

TEST(SmallTools, DevelopmentSettingsCountInDevelopmentOnly) {
  set_env("SETTING", "value");
  char text[6];
  size_t size = sizeof text;
  EXPECT_EQ(clsuGetDevEnv("SETTING", text, &size), 0);
  EXPECT_EQ(size, 1u);
  EXPECT_STREQ(text, "");
  set_env("RUVO_DEVELOPMENT_ENVIRONMENT", "True");
  size = sizeof text;
  EXPECT_EQ(clsuGetDevEnv("SETTING", text, &size), 1);
  EXPECT_EQ(size, 6u);
  EXPECT_STREQ(text, "value");
  size = 5;
  EXPECT_EQ(clsuGetDevEnv("SETTING", text, &size), 0) << "a cut value is none";
}

TEST(SmallTools, ProcessIdAsObjectAndText) {
  scls_pid* pid = nullptr;
  char* text = nullptr;
  size_t length = 0;
  ASSERT_EQ(clsugetpidandpidstring(&pid, &text, &length), 1);
  EXPECT_EQ(text, std::to_string(::getpid()));
  EXPECT_EQ(length, std::strlen(text));
  std::free(pid);
  std::free(text);
}

TEST(SmallTools, ConfigurationTypeOfTheNode) {
  int registry = 0;
  uint32_t type = 0;
  EXPECT_EQ(clsugetconf(nullptr, nullptr, &type), 3);
  EXPECT_EQ(clsugetconf(&registry, nullptr, nullptr), 3);
  EXPECT_EQ(clsugetconf(&registry, nullptr, &type), 0);
  EXPECT_EQ(type, 2u);
  struct {
    const char* key;
    const char* value;
    uint32_t type;
  } const steps[] = {
      {"local\\home", "/opt", 3}, {"cluster\\local_only", "1", 3}, {"cluster\\local_only", "0", 4}};
  for (const auto& step : steps) {
    KeyStore::machine().set(std::string("SOFTWARE\\QUARVEX\\registry\\") + step.key,
                            KeyValue::text(step.value));
    EXPECT_EQ(clsugetconf(&registry, nullptr, &type), 0);
    EXPECT_EQ(type, step.type) << step.key << " " << step.value;
  }
}

TEST(SmallTools, KeysSurviveEscaping) {
  for (const auto& [name, escaped] :
       {std::pair("a.b|c", "a|db||c"), std::pair("a|d", "a||d"), std::pair("", "")}) {
    char text[32], back[32];
    size_t size = 0;
    EXPECT_EQ(clsuencodekey(name, nullptr, &size), 0);
    EXPECT_EQ(size, std::strlen(escaped) + 1);
    EXPECT_EQ(clsuencodekey(name, text, &size), 1);
    EXPECT_STREQ(text, escaped);
    size = sizeof back;
    EXPECT_EQ(clsudecodekey(text, back, &size), 1);
    EXPECT_STREQ(back, name);
  }
}

TEST(SmallTools, HexadecimalTexts) {
  struct {
    const char* text;
    const char* skip;
    int result;
    size_t count;
  } const cases[] = {{"0a1B", nullptr, 1, 2},   {"0a1", nullptr, 0, 0}, {"0a:1b", ":", 1, 2},
                     {"0a1b2c", nullptr, 1, 3}, {"0a", "b", 0, 0},      {"0ax1", nullptr, 0, 1}};
  for (const auto& row : cases) {
    uint8_t bytes[2] = {};
    size_t count = sizeof bytes;
    EXPECT_EQ(clsuchar2hex(row.text, bytes, &count, row.skip), row.result) << row.text;
    EXPECT_EQ(count, row.count) << row.text;
  }
  const uint8_t bytes[] = {0xab, 0x01};
  char text[5];
  size_t size = 4;
  EXPECT_EQ(clsuhex2char(bytes, 2, text, &size), 0);
  size = 5;
  EXPECT_EQ(clsuhex2char(bytes, 2, text, &size), 1);
  EXPECT_STREQ(text, "ab01");
  uint8_t guid[16];
  EXPECT_EQ(clsuGenerateGUID(guid, 15), 0);
  ASSERT_EQ(clsuGenerateGUID(guid, 16), 1);
  EXPECT_EQ(guid[6] >> 4, 4);
  EXPECT_EQ(guid[8] >> 6, 2);
}

TEST(PropertyMap, KeepsCountAndHighestMember) {
  clsupropmap map, other;
  clsupropmap_initialize(&map, 8, CLSUPROPMAP_THREAD_SAFE);
  for (const uint16_t number : {3, 1, 2, 8, 8, 9}) clsupropmap_op_property(&map, number, 1);
  uint16_t list[10];
  clsupropmap_to_proplist(&map, list);
  EXPECT_EQ(std::vector<uint16_t>(list, list + 5), (std::vector<uint16_t>{4, 1, 2, 3, 8}));
  char text[8];
  EXPECT_EQ(clsupropmap_to_str(&map, text, sizeof text), 0)
      << "8 bytes hold 1,2,3, but the last one needs a comma too";
  clsupropmap_op_property(&map, 8, 0);
  EXPECT_EQ(map.highest, 3);
  EXPECT_EQ(clsupropmap_to_str(&map, text, sizeof text), 1);
  EXPECT_STREQ(text, "1,2,3");

  clsupropmap_initialize(&other, 2, 0);
  EXPECT_EQ(clsuproplist_to_propmap(list, &other), 4);
  EXPECT_EQ(other.count, 2);
  EXPECT_EQ(clsupropmap_has_properties(&map, &other), 1);
  EXPECT_EQ(clsupropmap_has_properties(&other, &map), 0);
  clsupropmap_copy(&map, &other);
  EXPECT_EQ(other.highest, 2);
  clsupropmap_uninitialize(&other);
  clsupropmap_uninitialize(&map);
}

TEST(TextFiles, NamesAndContents) {
  const TempDir dir;
  char path[300], text[4] = "###";
  EXPECT_EQ(clsp_addToPath(path, sizeof path, "/a", "log", "x", nullptr), 0u);
  EXPECT_STREQ(path, "/a/log/x/");
  EXPECT_EQ(clsp_addToPath(path, sizeof path, "/a", "/log", nullptr), 0u);
  EXPECT_STREQ(path, "/a/log/");
  EXPECT_EQ(clsp_getFile(path, sizeof path, "/a", "/etc/name", nullptr), 0u);
  EXPECT_STREQ(path, "/a/etc/name");
  EXPECT_EQ(clsp_getFile(path, sizeof path, dir.path().c_str(), "name", "ini"), 0u);
  EXPECT_EQ(path, dir.file("name.ini"));
  EXPECT_EQ(clsp_fileExists(path), CLSP_NO_FILE);
  EXPECT_EQ(clsp_createFile(dir.path().c_str(), "name", "ini"), 0u);
  EXPECT_EQ(clsp_fileExists(path), 0u);
  EXPECT_EQ(clsp_writeText(path, "abcdef"), 0u);
  EXPECT_EQ(clsp_createFile(dir.path().c_str(), "name", "ini"), 0u);
  EXPECT_EQ(clsp_readText(path, text, 3), 0u);
  EXPECT_STREQ(text, "abc");
  EXPECT_EQ(clsp_readText(dir.file("none").c_str(), text, 3), CLSP_FAILED);
  EXPECT_EQ(clsp_createFile("/proc/self", "exe", nullptr), 0u) << "exists, and cannot be written";
  testing::internal::CaptureStdout();
  EXPECT_EQ(clsp_getFile(path, 5, "/a", "name", "ini"), CLSP_FAILED);
  EXPECT_EQ(testing::internal::GetCapturedStdout().find("category: -1, operation: "), 0u);
  EXPECT_EQ(clsp_createDir(dir.path().c_str()), 0u);
  EXPECT_EQ(clsp_createDir(dir.file("no/such").c_str()), CLSP_FAILED);
  EXPECT_EQ(clsp_createDir(dir.file("name.ini").c_str()), CLSP_FAILED) << "a file has the name";
  EXPECT_EQ(clsp_createFile("/", "proc", nullptr), CLSP_FAILED) << "a folder has it";
}

/// A daemon locks its process file, and others read it at any moment.
TEST(TextFiles, StayTheSameWhenTheyAreWritten) {
  const TempDir dir;
  const std::string path = dir.file("text");
  const std::array<std::string, 3> texts{"31245", "977", "1048576"};
  write_file(path, texts.front());
  std::filesystem::create_hard_link(path, dir.file("further name"));
  const UniqueFd file(::open(path.c_str(), O_RDONLY | O_CLOEXEC));
  ASSERT_EQ(::flock(file.get(), LOCK_EX), 0);

  const auto write = [&] {
    for (const std::string& text : texts) clsp_writeText(path.c_str(), text.c_str());
  };
  act_at_calls(write, [&](uint32_t) {
    const std::string found = read_file(path);
    EXPECT_THAT(texts, testing::Contains(found.c_str())) << "a stranger's id";
    EXPECT_EQ(read_file(dir.file("further name")), found);
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(dir.path()), {}), 2);
  });
  EXPECT_EQ(read_file(path), texts.back());
  const UniqueFd second(::open(path.c_str(), O_RDONLY | O_CLOEXEC));
  EXPECT_NE(::flock(second.get(), LOCK_EX | LOCK_NB), 0) << "a second daemon gets the lock";
}

/// Two daemons may start at once. A mixture of their ids is a stranger's.
TEST(TextFiles, HoldOneOfTheTextsThatWereWrittenAtOnce) {
  const TempDir dir;
  const std::string path = dir.file("text");
  for (int i = 0; i < 300; ++i) {
    const auto write = [&](const char* text) { return int(clsp_writeText(path.c_str(), text)); };
    std::jthread one([&] { EXPECT_EQ(write("31245"), 0); }), other([&] { EXPECT_EQ(write("977"), 0); });
    one.join();
    other.join();
    ASSERT_THAT(read_file(path), testing::AnyOf("31245", "977"));
  }
}

/// As file servers do for clients that read a file.
TEST(TextFiles, AreWrittenWhenALeaseIsGivenBack) {
  const TempDir dir;
  const std::string path = dir.file("text");
  write_file(path, "old");
  ::signal(SIGIO, SIG_IGN);
  const UniqueFd file(::open(path.c_str(), O_RDONLY | O_CLOEXEC));
  ASSERT_EQ(::fcntl(file.get(), F_SETLEASE, F_RDLCK), 0);
  const std::jthread server([&file] {
    while (::fcntl(file.get(), F_GETLEASE) == F_RDLCK) ::usleep(1000);
    ::fcntl(file.get(), F_SETLEASE, F_UNLCK);
  });
  EXPECT_EQ(clsp_writeText(path.c_str(), "new"), 0u);
  EXPECT_EQ(read_file(path), "new");
}

TEST(TextFiles, KeepTheOldTextWhenThereIsNoRoom) {
  if (!enter_mount_namespace()) GTEST_SKIP() << "only root can mount";
  const TempDir dir;
  const std::string path = dir.file("text"), text(50'000, 'a');
  ASSERT_EQ(::mount("small", dir.path().c_str(), "tmpfs", 0, "size=96k"), 0);
  EXPECT_EQ(clsp_writeText(path.c_str(), text.c_str()), 0u);
  EXPECT_EQ(clsp_writeText(path.c_str(), std::string(200'000, 'c').c_str()), CLSP_FAILED);
  EXPECT_EQ(read_file(path), text);
  ::umount(dir.path().c_str());

  ASSERT_EQ(::mount("no", dir.path().c_str(), "ramfs", 0, nullptr), 0) << "it reserves no room";
  for (const char* const next : {"old", "new text"}) EXPECT_EQ(clsp_writeText(path.c_str(), next), 0u);
  EXPECT_EQ(read_file(path), "new text");
  ::umount(dir.path().c_str());
}

/// As containers have single files of their host's.
TEST(TextFiles, AreWrittenWhereTheyAreMounted) {
  if (!enter_mount_namespace()) GTEST_SKIP() << "only root can mount";
  const TempDir dir;
  const std::string path = dir.file("mounted"), behind = dir.file("behind");
  for (const std::string& file : {path, behind}) write_file(file, "old text");
  ASSERT_EQ(::mount(behind.c_str(), path.c_str(), nullptr, MS_BIND, nullptr), 0);
  EXPECT_EQ(clsp_writeText(path.c_str(), "new"), 0u);
  EXPECT_EQ(read_file(behind), "new");
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(dir.path()), {}), 2) << "something is left";
  ::umount(path.c_str());
}

TEST(TextFiles, LinesOfStandardInputAreWholeWhateverTheirLength) {
  const TempDir dir;
  const std::string longer(1000, 'x');
  write_file(dir.file("in"), longer + "\nb\n.\nc\n");
  ASSERT_TRUE(std::freopen(dir.file("in").c_str(), "r", stdin));
  char text[2000];
  EXPECT_EQ(clsp_readStdin(text, sizeof text), 0u);
  EXPECT_EQ(text, longer + "\1b\1");
}

TEST(Homes, ComeFromTheEnvironmentOrTheNodesSetup) {
  clseCtx context;
  clse_init(&context);
  char home[32];
  size_t size = sizeof home;
  EXPECT_EQ(clse_get_vorel_home(&context, home, &size), CLSE_NOT_SET);
  set_env("QVX_VOREL_HOME", "0123456789");
  size = 10;
  EXPECT_EQ(clse_get_vorel_home(&context, home, &size), CLSE_TOO_SMALL);
  size = 11;
  EXPECT_EQ(clse_get_vorel_home(&context, home, &size), CLSE_SUCCESS);
  EXPECT_STREQ(home, "0123456789");
  EXPECT_EQ(clse_init_home_env(&context), CLSE_SUCCESS);
  EXPECT_EQ(env("QUARVEX_HOME"), "0123456789");

  char host[256], place[600];
  clsuhost(host, sizeof host, nullptr);
  uint32_t room = sizeof place;
  EXPECT_EQ(clse_get_auth_loc(nullptr, nullptr, "SYSTEM.auth", "css", place, &room), CLSE_SUCCESS);
  const std::string usual = "0123456789/auth/css/" + std::string(host);
  EXPECT_EQ(place, usual);
  qvx_registry* registry = nullptr;
  char text[1024];
  ASSERT_EQ(qvx_registry_open(0x70000, &registry, text, sizeof text), 0u) << text;
  for (const std::string& no_key : {std::string(), std::string("a..b"), std::string(300, 'a')}) {
    for (qvx_registry* const given : {registry, static_cast<qvx_registry*>(nullptr)}) {
      EXPECT_EQ(clse_get_auth_loc(nullptr, given, no_key.c_str(), "css", place, &room), CLSE_SUCCESS);
      EXPECT_EQ(place, usual) << no_key;
    }
  }
  qvx_registry_close(registry);
  for (const KeyValue& value : {KeyValue::text("/a/text"), KeyValue::bytes("/bytes")}) {
    KeyStore(0x70000).set("SYSTEM.auth", value);
    EXPECT_EQ(clse_get_auth_loc(nullptr, nullptr, "SYSTEM.auth", "css", place, &room), CLSE_SUCCESS);
    EXPECT_EQ(place, value.data);
  }
  // Whoever can't use the place that is configured must not take another one.
  room = 6;
  EXPECT_EQ(clse_get_auth_loc(nullptr, nullptr, "SYSTEM.auth", "css", place, &room), CLSE_TOO_SMALL);
  EXPECT_STREQ(place, "");
  room = sizeof place;
  const std::string importing = state_dir() + "/registry/local/.importing";
  write_file(importing, "");
  EXPECT_EQ(clse_get_auth_loc(nullptr, nullptr, "SYSTEM.auth", "css", place, &room), CLSE_NOT_SET);
  EXPECT_STREQ(place, "");
  std::filesystem::remove(importing);

  unset_env("QVX_VOREL_HOME");
  KeyStore::machine().set("SOFTWARE\\QUARVEX\\registry\\local\\home", KeyValue::text("/opt/quarvex"));
  size = 5;
  EXPECT_EQ(clse_get_vorel_home(&context, home, &size), CLSE_TOO_SMALL);
  EXPECT_EQ(size, 13u);
  char message[5];
  size = sizeof message;
  EXPECT_EQ(clse_get_error_message(&context, message, &size), CLSE_TOO_SMALL);
  EXPECT_STREQ(message, "CLSE");
  clse_close(&context);
}

}  // namespace
}  // namespace qvx
