/*
 * Runs the signing example as a user would, through a shell in a temporary folder. Each step needs
 * the files of the one before it: openssl makes a key and a certificate, the program keeps them,
 * signs with them, and then verifies its own output.
 */
#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>

#include "support/temp_dir.h"

namespace qvx {
namespace {

/// The example does what its first lines say.
TEST(SignedDocument, ShowsHowToSign) {
  if (std::system("openssl version >/dev/null 2>&1") != 0) GTEST_SKIP() << "no openssl program";
  const TempDir folder;
  // The shell changes into the folder first, so the program's path is taken from the running
  // test's absolute one.
  const std::string program =
      std::filesystem::read_symlink("/proc/self/exe").parent_path() / "examples/signed_document";
  const auto run = [&](const std::string& command) {
    return std::system(("cd " + folder.path() + " && " + command + " 2>errors").c_str());
  };
  write_file(folder.file("document.xml"), "<a><b c='1'>text</b></a>");
  ASSERT_EQ(run("openssl req -x509 -newkey rsa:2048 -nodes -subj /CN=me -keyout key.pem -outform DER -out "
                "certificate.der"),
            0);
  ASSERT_EQ(run("openssl pkcs8 -topk8 -nocrypt -in key.pem -outform DER -out key.der"), 0);
  EXPECT_NE(run(program + " sign <document.xml >signed.xml"), 0);  // there is no key yet
  ASSERT_EQ(run(program + " keep key.der certificate.der"), 0) << read_file(folder.file("errors"));
  ASSERT_EQ(run(program + " sign <document.xml >signed.xml"), 0) << read_file(folder.file("errors"));
  EXPECT_EQ(run(program + " verify <signed.xml >answer"), 0);
  EXPECT_EQ(read_file(folder.file("answer")), "valid\n");
  // A pipeline ends with the status of its last command, here the program's.
  EXPECT_NE(run("sed s/text/Text/ signed.xml | " + program + " verify"), 0);
}

}  // namespace
}  // namespace qvx
