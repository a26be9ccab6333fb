#include "css/nodes/node_identity.h"

#include <fcntl.h>
#include <unistd.h>

#include <memory>
#include <optional>
#include <string>

#include "css/core/context.h"
#include "css/daemon/calls.h"
#include "css/nodes/node_lookup.h"
#include "platform/environment.h"
#include "platform/regular_file.h"
#include "platform/text.h"
#include "qvx/clsu.h"
#include "qvx/clsz.h"
#include "qvx/zelk.h"

namespace qvx::css {
namespace {

constexpr int kSlot = 8;
constexpr uint32_t kUnknown = 0xffffffff;

/// What the slot holds from the first success on, to the end of the process.
struct Identity {
  std::string name;
  uint32_t number;
};

/// Runs the communication library for threads, unless the program has started it without: what other threads
/// begin meanwhile may need that, and would be refused.
struct ThreadedLibrary {
  ThreadedLibrary() : is_started(zelkInitializeF(ZELK_HERE, nullptr, ZELK_THREADED) == zelkretSuccess) {}
  ThreadedLibrary(const ThreadedLibrary&) = delete;
  ~ThreadedLibrary() {
    if (is_started) zelkShutdownF(ZELK_HERE, 0);
  }

  const Diagnostics diagnostics;  // first: the library would begin a log for each process
  const bool is_started;
};

Identity ask_daemon() {
  const ThreadedLibrary library;
  clsssfunctions functions{};
  functions.print = functions.trace = write_identity_trace;
  const uint32_t flags = CLSSS_MAY_CONNECT | CLSSS_READ_REGISTRY | (library.is_started ? CLSSS_THREADED : 0);
  const auto context = std::make_shared<Context>(own_record(&functions), flags);
  context->connect();
  const uint32_t number = number_of_this_node(*context->global);
  const std::string name = name_of_node(*context->global, NameKind::node, number);
  return {name.substr(0, name.find('.')), number};
}

/// Keeps an identity for the process, unless another thread was faster.
const Identity* keep(std::unique_ptr<Identity> found) {
  if (!clsgLock(kSlot)) throw Failure(CLSSRET_FAILURE);
  const auto earlier = static_cast<const Identity*>(clsgGet(kSlot));
  if (!earlier) clsgSet(kSlot, found.get());
  clsgUnlock(kSlot);
  if (earlier) return earlier;
  clsgInit();  // for good: the table keeps the identity
  return found.release();
}

/// Does something with the node's identity.
template <class Work>
uint32_t with_identity(const Work& work) {
  const uint32_t code = code_of([&]() -> uint32_t {
    const SlotTableUse table;
    auto identity = static_cast<const Identity*>(clsgGet(kSlot));
    if (!identity) identity = keep(std::make_unique<Identity>(ask_daemon()));
    return work(*identity) ? CLSSRET_SUCCESS : CLSSRET_TOOSMALL;
  });
  return code == CLSSRET_SUCCESS ? 0 : kUnknown;
}

}  // namespace

int write_identity_trace(void*, const char* format, ...) try {
  constexpr size_t kLongest = 511;
  const auto home = env("QVX_VOREL_HOME");
  char host[256];
  if (!home || !clsuhost(host, sizeof host, nullptr)) return 0;
  const DateStamp now = local_now();
  std::string line = qvx::format("%04d-%02d-%02d %02d:%02d:%02d.%03d: ", now.year, now.month, now.day,
                                 now.hour, now.minute, now.second, now.millisecond);
  va_list arguments;
  va_start(arguments, format);
  line += vformat(format, arguments);
  va_end(arguments);
  line.resize(std::min(line.size(), kLongest));
  const std::string path = *home + "/log/clsz_" + host + ".trc";
  const UniqueFd file =
      open_regular_file(AT_FDCWD, path.c_str(), O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC, 0644);
  return file ? int(::write(file.get(), line.data(), line.size())) : 0;
} catch (const std::bad_alloc&) {
  return 0;
}

}  // namespace qvx::css

using namespace qvx;
using namespace qvx::css;

uint32_t clsz_Init() {
  return with_identity([](const Identity&) { return true; });
}

uint32_t clsz_getnodenm(char* name, uint32_t size) {
  if (!name || size == 0) return kUnknown;
  *name = '\0';
  return with_identity([&](const Identity& identity) {
    return identity.name.size() < size && put(name, size, identity.name);
  });
}

uint32_t clsz_getnodenum(uint32_t* number) {
  if (!number) return kUnknown;
  return with_identity([&](const Identity& identity) {
    *number = identity.number;
    return true;
  });
}
