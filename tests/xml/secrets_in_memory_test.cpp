#include <fcntl.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstring>
#include <fstream>

#include "platform/unique_fd.h"
#include "qvx/clswwlm.h"
#include "support/child.h"

using namespace qvx;

namespace {

constexpr size_t kSize = 400;

/// The secret, which both processes can make without a copy of it.
void fill(char* text) {
  uint32_t number = 7;
  for (size_t i = 0; i < kSize; ++i) {
    number = number * 1103515245 + 12345;
    text[i] = char('a' + (number >> 16) % 26);
  }
}

/// Where in the memory of a process a text is found.
std::string places_of(std::string_view text, pid_t process) {
  const std::string folder = "/proc/" + std::to_string(process);
  const UniqueFd memory(::open((folder + "/mem").c_str(), O_RDONLY | O_CLOEXEC));
  std::ifstream maps(folder + "/maps");
  std::string places, bytes;
  for (std::string line; std::getline(maps, line);) {
    uint64_t begin, end;
    char rights[5];
    if (std::sscanf(line.c_str(), "%lx-%lx %4s", &begin, &end, rights) != 3 || rights[1] != 'w') continue;
    constexpr uint64_t kMost = 256 << 20;  // the sanitizers map far more than they use
    if (end - begin > kMost) continue;
    bytes.resize(end - begin);
    const ssize_t got = ::pread(memory.get(), bytes.data(), bytes.size(), off_t(begin));
    if (got > 0 && std::string_view(bytes.data(), size_t(got)).find(text) != bytes.npos) {
      places += line + "\n";
    }
  }
  return places;
}

/// Stores and reads the secret. Answers 0 when all went well.
uint32_t use_secret(bool cleans) {
  static char secret[kSize + 1], again[kSize];
  fill(secret);
  clswctx* context;
  uint32_t length = kSize;
  uint32_t result = clsw_Initialize(&context, nullptr, nullptr, 0, CLSW_CLUSTER | CLSW_OWN_SECURITY);
  result |= clswwlm_ManageWallet(context, "DOLMARUSER", nullptr, "alias", secret, 0, CLSW_CREATE, nullptr, 0);
  result |= clswwlm_QueryWallet(context, "DOLMARUSER", nullptr, "alias", again, &length, CLSWWLM_GIVE_SECRET,
                                nullptr, 0);
  result |= clsw_Terminate(context, 0);
  if (std::memcmp(secret, again, kSize) != 0) result = 1;
  if (cleans) ::explicit_bzero(secret, kSize);
  ::explicit_bzero(again, kSize);
  return result;
}

std::string left_after_use(bool cleans) {
  Child child([&] {
    const uint32_t result = use_secret(cleans);
    ::raise(SIGSTOP);
    return int(result);
  });
  int status;
  ::waitpid(child.pid(), &status, WUNTRACED);
  char secret[kSize];
  fill(secret);
  // Memory that was released loses its beginning.
  const std::string places = places_of({secret + 100, 32}, child.pid());
  child.kill(SIGCONT);
  EXPECT_EQ(child.wait(), 0);
  return places;
}

TEST(SecretOfAWallet, IsNotLeftInMemory) {
  EXPECT_EQ(left_after_use(true), "");
  EXPECT_NE(left_after_use(false), "");  // it would be found
}

}  // namespace
