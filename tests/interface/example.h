/*
 * Starts an example program as a child and reads its standard output through a pipe, so that a
 * test can wait for each line and kill the program at any point.
 */
#pragma once

#include <fcntl.h>
#include <signal.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <filesystem>
#include <string>
#include <system_error>

#include "support/child.h"

namespace qvx {

/// One of the examples, with what it prints.
class Example {
 public:
  explicit Example(const std::string& name, const char* argument = nullptr)
      : Example(name, argument, pipe()) {}
  Example(const Example&) = delete;
  ~Example() { std::fclose(output_); }

  // Blocks until a line is there; the empty string means the end of the output.
  std::string line() {
    char text[256] = "";
    return std::fgets(text, sizeof text, output_) ? text : "";
  }
  void kill() { child_.kill(SIGKILL); }

 private:
  struct Pipe {
    int read, write;
  };
  static Pipe pipe() {
    int ends[2];
    if (::pipe2(ends, O_CLOEXEC) != 0) throw std::system_error(errno, std::generic_category(), "pipe");
    return {ends[0], ends[1]};
  }
  Example(const std::string& name, const char* argument, Pipe pipe)
      : child_([&] {
          // The copy on standard output lacks O_CLOEXEC, so it alone outlives exec.
          const auto folder = std::filesystem::read_symlink("/proc/self/exe").parent_path() / "examples";
          ::dup2(pipe.write, STDOUT_FILENO);
          ::execl((folder / name).c_str(), name.c_str(), argument, nullptr);
          return 1;
        }),
        output_(::fdopen(pipe.read, "r")) {
    ::close(pipe.write);
  }

  // Comes before output_, as members are initialised in this order: the fork precedes fdopen.
  Child child_;
  FILE* const output_;
};

}  // namespace qvx
