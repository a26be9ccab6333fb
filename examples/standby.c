// One of several programs that do the same work: `standby GROUP`. The first one that is started works, the
// others stand by; when it ends, however that happens, the next one takes over. Needs the
// synchronization-services daemon, or examples/cluster_daemon.cpp.

#include <stdio.h>

#include "qvx/clssgs.h"
#include "qvx/clssls.h"
#include "qvx/clsu.h"

enum { MOST_MEMBERS = 512 };

static int fail(const char* what, uint32_t code) {
  fprintf(stderr, "%s: code %u\n", what, code);
  return 1;
}

/// Prints who is in the group, now and after each change.
static uint32_t follow(clssgsgrp* group) {
  uint8_t members[MOST_MEMBERS / 8] = {0};
  uint8_t* map = members;
  clssgsstatus status;
  uint32_t event, code, limit = 0;  // the first call tells what is known without waiting
  while ((code = clssgsgrpstat(NULL, &event, group, &map, limit, NULL, NULL, 0, &status)) == 0) {
    printf("%u members:", status.members);
    for (int member = 0; member < MOST_MEMBERS; ++member) {
      if (members[member / 8] >> member % 8 & 1) printf(" %d", member);
    }
    puts("");
    limit = CLSSGS_NO_LIMIT;
  }
  return code;
}

int main(int argc, char** argv) {
  const uint16_t version[2] = {2, 1};
  const clsssinitrec record = {.allocate = clsuslmmalloc, .release = clsuslmfree};
  clsssctx* context;
  clssgsgrp* group;
  uint32_t member = CLSSGS_ANY_MEMBER, size = 0;
  if (argc != 2) return fail("usage: standby GROUP", 0);
  setvbuf(stdout, NULL, _IOLBF, 0);

  uint32_t code = clsssinit(NULL, &context, version, &record, CLSSS_CONNECT);
  if (code) return fail("The daemon does not answer", code);
  code = clssgsreg(NULL, context, &group, argv[1], &member, NULL, 0, NULL, 0, &size, 0);
  if (code == 0) {
    printf("Member %u stands by\n", member);
    code = clsslsmutexlock(NULL, context, argv[1]);  // held until the process ends
  }
  if (code == 0) {
    printf("Member %u works\n", member);
    code = follow(group);
  }
  clsssterm(NULL, context);  // leaves the group and gives the lock back
  return fail(argv[1], code);
}
