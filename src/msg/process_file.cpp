#include "msg/process_file.h"

#include <sched.h>

#include <cstdlib>
#include <exception>
#include <new>
#include <system_error>
#include <thread>

#include "msg/trace.h"
#include "platform/home.h"
#include "platform/thread.h"
#include "platform/whole_file.h"
#include "qvx/clsp.h"
#include "qvx/clsu.h"

namespace qvx {
namespace {

/// What stands in a process file from before may be a stranger's id by now.
void name_nobody(const std::string& directory, const std::string& file) try {
  if (clsp_writeText(file.c_str(), "") != 0) remove_file(directory, file.substr(file.rfind('/') + 1));
} catch (const std::exception&) {
  // Who may change neither the file nor its folder can't help it.
}

bool write_or_name_nobody(const std::string& directory, const std::string& file, const std::string& id) {
  if (clsp_writeText(file.c_str(), id.c_str()) == 0) return true;
  name_nobody(directory, file);
  return false;
}

/// Calls it where no lock of the process is lost: who closes a file gives up all that the process has there
/// by fcntl() or lockf(), which belong to its table of descriptors. Many daemons lock their process file.
template <class Work>
bool with_own_descriptors(const Work& work) {
  bool result = false;
  std::thread thread;
  try {
    thread = start_thread([&] {
      ::unshare(CLONE_FILES);  // a container may refuse that
      result = work();
    });
  } catch (const std::system_error&) {
    return work();
  }
  thread.join();
  return result;
}

}  // namespace

bool write_process_file(const std::string& name) {
  char* text = nullptr;
  if (!clsugetpidstring(&text, nullptr)) throw std::bad_alloc();  // nothing else can be missing
  const std::string id = text;
  std::free(text);
  const auto home = home_from("QVX_VOREL_HOME", 255);
  if (!home) {
    MSG_TRACE(0, "Error0 %d writing PID [%s] for the home [%s] ", 0, id.c_str(), "");
    return false;
  }
  char host[255] = "", directory[255] = "", file[512];
  if (!clsuhost(host, sizeof host, nullptr)) {
    MSG_TRACE(0, "Error1 writing PID [%s] for the host [%s] ", id.c_str(), host);
    return false;
  }
  if (const uint32_t result =
          clsp_addToPath(directory, sizeof directory, home->c_str(), name.c_str(), "init", nullptr)) {
    MSG_TRACE(0, "Error2 %d writing PID [%s] to the file [%s] ", int(result), id.c_str(), directory);
    return false;
  }
  if (const uint32_t result = clsp_createFile(directory, host, "pid")) {
    MSG_TRACE(0, "Error3 %d writing PID [%s] to the file [%s] ", int(result), id.c_str(), directory);
    return false;
  }
  if (const uint32_t result = clsp_getFile(file, sizeof file, directory, host, "pid")) {
    MSG_TRACE(0, "Error4 %d writing PID [%s] to the file [%s] ", int(result), id.c_str(), directory);
    return false;
  }
  MSG_TRACE(0, "Writing PID [%s] to the file [%s] ", id.c_str(), file);
  return with_own_descriptors([&] { return write_or_name_nobody(directory, file, id); });
}

}  // namespace qvx
