/*
 * Computes digests at awkward moments: during the exit of the process, and with an OpenSSL error
 * of the caller's still queued.
 */
#include "platform/keys/digest.h"

#include <gtest/gtest.h>
#include <openssl/err.h>

#include <cstdlib>

#include "support/child.h"

namespace qvx {
namespace {

TEST(Digest_, ServesStaticObjectsThatEndWithTheProcess) {
  Child child([] {
    static const struct Last {
      // Statics are destroyed in reverse order, so this runs after the end of whatever the first
      // digest below set up. `_Exit` replaces the code 1 with 7 if a digest still has its 20
      // bytes.
      ~Last() { std::_Exit(digest(Digest::sha1, "x").size() == 20 ? 7 : 1); }
    } last;
    digest(Digest::sha1, "the first use comes after the object");
    std::exit(1);
    return 1;
  });
  EXPECT_EQ(child.wait(), 7);
}

TEST(Digest_, LeavesTheErrorsOfTheCallersOwnCalls) {
  ERR_raise(ERR_LIB_USER, 1);
  digest(Digest::sha1, "x");
  EXPECT_NE(ERR_get_error(), 0u);
}

}  // namespace
}  // namespace qvx
