/*
 * Tests the question for a secret on a pseudo-terminal: the test holds the keyboard's side, and a
 * child in a session of its own asks on the other. What the child's side prints comes back as the
 * screen, and the child's exit code tells how the question ended.
 */
#include "platform/terminal.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <stdlib.h>
#include <termios.h>
#include <unistd.h>

#include <system_error>

#include "platform/unique_fd.h"
#include "support/child.h"

namespace qvx {
namespace {

/// Types on a new terminal as soon as there is a prompt. Answers how the child ended that asked for "tiger",
/// and fills `screen`.
int type(const std::string& keys, std::string& screen) {
  const UniqueFd keyboard(::posix_openpt(O_RDWR | O_NOCTTY | O_CLOEXEC));
  ::grantpt(keyboard.get());
  ::unlockpt(keyboard.get());
  const std::string name = ::ptsname(keyboard.get());
  Child child([&] {
    ::setsid();
    const int terminal = ::open(name.c_str(), O_RDWR);  // becomes that of the new session
    termios before, after;
    ::tcgetattr(terminal, &before);
    int result = 1;
    try {
      // 0 is the right secret and 2 another one; an exception gives its error number, and settings
      // that weren't restored give 3.
      result = view(ask_secret("Secret: ")) == "tiger" ? 0 : 2;
    } catch (const std::system_error& error) {
      result = error.code().value();
    }
    ::tcgetattr(terminal, &after);
    return before.c_lflag == after.c_lflag ? result : 3;
  });
  char text[100];
  // Reading fails once the child has gone and its side is closed, which ends the loop.
  for (ssize_t got; (got = ::read(keyboard.get(), text, sizeof text)) > 0;) {
    screen.append(text, size_t(got));
    // Keys sent before the prompt could still be echoed, so they wait until the screen shows
    // exactly that.
    if (screen == "Secret: " && ::write(keyboard.get(), keys.data(), keys.size()) < 0) return -1;
  }
  return child.wait();
}

TEST(Terminal, HidesWhatIsTyped) {
  if (!UniqueFd(::posix_openpt(O_RDWR | O_NOCTTY | O_CLOEXEC)))
    GTEST_SKIP() << "there are no pseudo-terminals";
  // In the second row DEL takes back the "r" of "tigr", and "tig" with "er" makes "tiger". The
  // last two rows press Ctrl-C, and Ctrl-D on an empty line.
  const struct {
    const char* keys;
    int result;
    const char* screen;
  } cases[] = {{"tiger\n", 0, "Secret: \r\n"},
               {"tigr\x7f"
                "er\n",
                0, "Secret: \r\n"},
               {"tiger\x03", ECANCELED, "Secret: "},
               {"\x04", ENODATA, "Secret: "}};
  for (const auto& row : cases) {
    std::string screen;
    EXPECT_EQ(type(row.keys, screen), row.result) << row.keys;
    EXPECT_EQ(screen, row.screen);
  }
}

TEST(Terminal, MayBeMissing) {
  // A new session has no terminal until it opens one, so there is nowhere to ask.
  EXPECT_EQ(Child([] {
              ::setsid();
              try {
                ask_secret("Secret: ");
                return 0;
              } catch (const std::system_error& error) {
                return error.code().value();
              }
            }).wait(),
            ENXIO);
}

}  // namespace
}  // namespace qvx
