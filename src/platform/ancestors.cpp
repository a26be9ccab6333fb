#include "platform/ancestors.h"

#include <unistd.h>

#include <array>
#include <exception>

#include "platform/fork.h"
#include "platform/process.h"
#include "platform/process_info.h"

namespace qvx {
namespace {

/// The last ones, by their depth.
constinit std::array<pid_t, 16> ancestors{};

pid_t& ancestor(uint32_t depth) { return ancestors[depth % ancestors.size()]; }

constinit ForkHandler at_fork{[] { ancestor(fork_depth()) = ::getpid(); }, [] {}, [] {}};
const bool notes_ancestors = add_fork_handler(at_fork);

}  // namespace

bool has_living_ancestor(uint32_t from) noexcept try {
  for (; from != fork_depth(); ++from) {
    const auto found = Process::find(ancestor(from));
    const bool has_only_its_id = found && start_ticks(found->id()) > start_ticks(::getpid());
    if (found && !has_only_its_id) return true;
  }
  return false;
} catch (const std::exception&) {  // no descriptor to look with
  return true;
}

}  // namespace qvx
