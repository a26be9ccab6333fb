#include <fcntl.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <fstream>

#include "platform/unique_fd.h"
#include "qvx/clswwlm.h"
#include "qvx/clsxsec.h"
#include "support/child.h"
#include "support/test_identity.h"

using namespace qvx;

namespace {

/// Part of a secret, with all its bits turned so that it isn't found itself. A process shares it with the
/// test.
struct Sought {
  void set(const char* secret) {
    for (size_t i = 0; i < sizeof turned; ++i) turned[i] = char(~secret[i]);
  }
  std::string text() const {
    std::string text(turned, sizeof turned);
    for (char& c : text) c = char(~c);
    return text;
  }

  char turned[32];
};

/// Where in the memory of a process a text is found. Numbers may lie there with their last byte first.
std::string places_of(const std::string& text, pid_t process) {
  const std::string reversed(text.rbegin(), text.rend()), folder = "/proc/" + std::to_string(process);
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
    bytes.resize(size_t(std::max<ssize_t>(got, 0)));
    if (bytes.find(text) != bytes.npos || bytes.find(reversed) != bytes.npos) places += line + "\n";
  }
  return places;
}

/// What is left of a secret in a process that did some work and cleaned up after itself.
std::string left_after(const std::function<void(Sought&)>& work) {
  void* const shared =
      ::mmap(nullptr, sizeof(Sought), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
  auto& sought = *new (shared) Sought;
  Child child([&] {
    work(sought);
    ::raise(SIGSTOP);
    return int(testing::Test::HasFailure());
  });
  int status;
  ::waitpid(child.pid(), &status, WUNTRACED);
  const std::string places = places_of(sought.text(), child.pid());
  child.kill(SIGCONT);
  EXPECT_EQ(child.wait(), 0);
  ::munmap(shared, sizeof(Sought));
  return places;
}

constexpr size_t kPart = 100;  // memory that was released loses its beginning

void keep_secret(Sought& sought, bool cleans) {
  static char secret[400], again[400];
  uint32_t number = 7;
  for (char& c : secret) c = char('a' + ((number = number * 1103515245 + 12345) >> 16) % 26);
  secret[sizeof secret - 1] = '\0';
  sought.set(secret + kPart);
  clswctx* context;
  ASSERT_EQ(clsw_Initialize(&context, nullptr, nullptr, 0, CLSW_CLUSTER | CLSW_OWN_SECURITY), 0u);
  uint32_t length = sizeof again;
  EXPECT_EQ(clswwlm_ManageWallet(context, "DOLMARUSER", nullptr, "alias", secret, 0, CLSW_CREATE, nullptr, 0),
            0u);
  EXPECT_EQ(clswwlm_QueryWallet(context, "DOLMARUSER", nullptr, "alias", again, &length, CLSWWLM_GIVE_SECRET,
                                nullptr, 0),
            0u);
  EXPECT_STREQ(secret, again);
  clsw_Terminate(context, 0);
  if (cleans) ::explicit_bzero(secret, sizeof secret);
  ::explicit_bzero(again, sizeof again);
}

TEST(Memory, KeepsNoSecretOfAWallet) {
  EXPECT_EQ(left_after([](Sought& sought) { keep_secret(sought, true); }), "");
  EXPECT_NE(left_after([](Sought& sought) { keep_secret(sought, false); }), "");  // it would be found
}

TEST(Memory, KeepsNoPrivateKey) {
  EXPECT_EQ(left_after([](Sought& sought) {
              TestIdentity peer("Kiveo_peer");
              std::string &key = peer.private_key, &certificate = peer.certificate;
              sought.set(key.data() + key.size() / 2);

              clsxsecctx* context;
              clsxsec_Init(clskgcbGetDefaultCallbacks(), 0, 0, nullptr, &context);
              clsxsecCK record{}, copy{};
              record.kind = CLSXSEC_RSA_PRIVATE;
              record.data = key.data();
              record.length = uint32_t(key.size());
              EXPECT_EQ(clsxsec_CopyCK(nullptr, nullptr, &record, &copy, nullptr, nullptr), 0u);
              EXPECT_EQ(clsxsec_SetCtxCK(context, &copy), 0u);
              char signature[256];
              uint32_t length;
              EXPECT_EQ(clsxsec_CtxCKSign(context, "data", 4, signature, sizeof signature, &length), 0u);
              clsxsec_DisposeCK(nullptr, nullptr, &copy, nullptr, nullptr);
              clsxsec_Term(&context);

              qvx_wallet *wallet = qvx_wallet_create(), *opened;
              EXPECT_EQ(qvx_wallet_put_key(wallet, key.data(), uint32_t(key.size()), certificate.data(),
                                           uint32_t(certificate.size())),
                        0u);
              void* image;
              EXPECT_EQ(qvx_wallet_image(wallet, nullptr, &image, &length), 0u);
              EXPECT_EQ(qvx_wallet_open(image, length, nullptr, &opened), 0u);
              std::free(image);
              qvx_wallet_close(wallet);
              qvx_wallet_close(opened);
              ::explicit_bzero(key.data(), key.size());
            }),
            "");
}

}  // namespace
