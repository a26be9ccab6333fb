#include "platform/terminal.h"

#include <fcntl.h>
#include <termios.h>
#include <unistd.h>

#include <cstring>

#include "platform/error.h"
#include "platform/unique_fd.h"

namespace qvx {

namespace {

/// Hides what is typed. The keys that would end the process, and leave the terminal like this, end the line.
class Quiet {
 public:
  explicit Quiet(int terminal) : terminal_(terminal) {
    if (::tcgetattr(terminal, &before_) != 0) throw_system_error("ask on the terminal");
    termios quiet = before_;
    quiet.c_lflag &= ~tcflag_t(ECHO | ISIG);
    quiet.c_cc[VEOL] = before_.c_cc[VINTR];
    quiet.c_cc[VEOL2] = before_.c_cc[VQUIT];
    if (::tcsetattr(terminal, TCSAFLUSH, &quiet) != 0) throw_system_error("ask on the terminal");
  }
  ~Quiet() { ::tcsetattr(terminal_, TCSAFLUSH, &before_); }
  Quiet(const Quiet&) = delete;
  Quiet& operator=(const Quiet&) = delete;

  bool gives_up(char key) const {
    return cc_t(key) == before_.c_cc[VINTR] || cc_t(key) == before_.c_cc[VQUIT];
  }

 private:
  const int terminal_;
  termios before_;
};

void write_text(int terminal, const char* text) {
  if (::write(terminal, text, std::strlen(text)) < 0) throw_system_error("ask on the terminal");
}

}  // namespace

Secret ask_secret(const char* prompt) {
  const UniqueFd terminal(::open("/dev/tty", O_RDWR | O_NOCTTY | O_CLOEXEC));
  if (!terminal) throw_system_error("open the terminal");
  const Quiet quiet(terminal.get());
  write_text(terminal.get(), prompt);
  Secret line;
  for (char c;;) {
    const ssize_t got = ::read(terminal.get(), &c, 1);
    if (got < 0 && errno == EINTR) continue;
    if (got <= 0) throw_system_error("read from the terminal", got < 0 ? errno : ENODATA);
    if (quiet.gives_up(c)) throw_system_error("read from the terminal", ECANCELED);
    if (c == '\n') break;
    line.push_back(c);
  }
  write_text(terminal.get(), "\n");
  return line;
}

}  // namespace qvx
