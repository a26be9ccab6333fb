// An instance whose worker, in a session of its own and with its variables overwritten as by a title, starts
// it anew once, and then writes the result to "result" in its home. The file "state" there names the state
// directory.

#include <unistd.h>

#include <cstring>
#include <filesystem>
#include <fstream>
#include <string>

#include "qvx/scls_container.h"

int main(int, char** words) {
  const auto home = std::filesystem::path(words[0]).parent_path().parent_path();
  std::string state;
  std::ifstream(home / "state") >> state;
  if (state.empty() || ::fork() != 0) return ::pause();
  std::filesystem::remove(home / "state");
  ::setsid();
  for (char** variable = environ; *variable; ++variable) std::memset(*variable, 0, std::strlen(*variable));
  ::setenv("QVX_STATE_DIR", state.c_str(), 1);
  scls_meta_ctx context;
  slosError error;
  scls_meta_ctx_init(&context, &error, 0);
  std::ofstream(home / "result") << scls_process_kill_container(&context, &error, 0, "db1:0", home.c_str())
                                 << std::endl;
}
