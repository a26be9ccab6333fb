/*
 * Answers one system call number with an errno through a seccomp filter, which can't be removed
 * again.
 */
#include "support/refuse_call.h"

#include <linux/filter.h>
#include <linux/seccomp.h>
#include <sys/prctl.h>

#include <cstddef>
#include <iterator>

namespace qvx {

bool refuse_call(uint32_t call, uint32_t error, std::optional<uint32_t> first_argument) {
  // A jump names how many steps to skip: another call number skips 3 and lands on ALLOW. Without a
  // first argument the test is `>= 0`, which each value passes.
  sock_filter steps[] = {
      BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, nr)),
      BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, call, 0, 3),
      BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, args)),
      BPF_JUMP(BPF_JMP | (first_argument ? BPF_JEQ : BPF_JGE) | BPF_K, first_argument.value_or(0), 0, 1),
      BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ERRNO | error),
      BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW),
  };
  const sock_fprog program{std::size(steps), steps};
  // Without it, only a privileged process may install a filter.
  return ::prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0) == 0 &&
         ::prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &program) == 0;
}

}  // namespace qvx
