/*
 * Runs ordinary sequences of thread, lock, exception and message calls while memory is short. A
 * call wrapped in worked() may succeed or fail with the one code named beside it, and the steps
 * that need its result run only after success. Calls checked by a plain expectation have to
 * succeed whenever the process goes on. Where MayEnd::by_abort is given, ending the process is
 * also accepted; the message records do without it.
 */
#include <gtest/gtest.h>

#include <cstdlib>

#include "qvx/cls_thr.h"
#include "qvx/clsem_gen.h"
#include "qvx/clsg.h"
#include "qvx/clsk.h"
#include "qvx/clst.h"
#include "qvx/clsu_message.h"
#include "qvx/clsu_slos.h"
#include "support/short_of_memory.h"

namespace qvx {
namespace {

// Drops the reports of problems, since the status alone is judged here.
void ignore(void*, const char*) {}

TEST(NoMemory, Threads) {
  run_short_of_memory(
      [] {
        clsgInit();
        cls_thrInitctx();
        cls_thrhandle handle;
        int ran = 0;
        const auto body = [](void* ran) -> void* { return *static_cast<int*>(ran) = 1, nullptr; };
        // The thread writes to ran on this stack, so it is joined before the value is read and
        // before the function ends. A failed spawn leaves nothing to join.
        if (worked(cls_thrSpawn(body, &ran, nullptr, &handle), 12)) {
          EXPECT_EQ(cls_thrJoin(&handle), 0);
          EXPECT_EQ(ran, 1);
        }
        clstXLock* lock;
        // After a failed init there is no lock to destroy. After a failed get the lock is not
        // owned, so the release is skipped, but it still has to be destroyed.
        if (worked(clstXLockInit(&ran, &lock), CLST_FAILED)) {
          if (worked(clstXLockGet(lock), CLST_FAILED)) {
            EXPECT_EQ(clstXLockRelease(lock, 0), 0);
          }
          EXPECT_EQ(clstXLockDestroy(lock), 0);
        }
        clsgTerm();
      },
      MayEnd::by_abort);
}

TEST(NoMemory, Exceptions) {
  run_short_of_memory(
      [] {
        clskInit(0, nullptr, nullptr);
        bool caught = false;
        // No failure is tolerated here: if the process survives, the error must arrive under its
        // own name, or the clause does not run and caught stays false.
        clskTry {
          clskThrowPrintf("RUVO:TEST:ERR:ONE", nullptr, 1, "module", "1", "%s", "a text of some length");
        }
        clskCatchName("RUVO:TEST:ERR:ONE") { caught = true; }
        clskEndTry;
        EXPECT_TRUE(caught);
        clskErr* const errors = clskErrCreate();
        clskErrRecordCode(errors, "ruvo", "TEST", "", "", 5, 1, CLSK_ZSTR, "text");
        EXPECT_EQ(clskErrGetEcode(errors), 5u);
        // Both results belong to the caller and go back through clskFree.
        clskFree(clskErrGetFormatted(errors));
        clskFree(clskErrGetExt(errors, 1));
        clskErrDelete(errors);
        clskTerm();
      },
      MayEnd::by_abort);
}

TEST(NoMemory, Messages) {
  run_short_of_memory(
      [] {
        clskInit(0, nullptr, nullptr);
        clsemcx* catalogue = nullptr;
        clsem_init(&catalogue, nullptr, CLSEM_THREADED, 0, nullptr, nullptr);
        clsem_setProcName(catalogue, "a process with quite a long name");
        char text[300];
        // The generators may not report a lack of memory: the result has to be 0 unless the
        // process ends.
        EXPECT_EQ(clsem_fmtPrintfGen(catalogue, nullptr, "yyyy Proc Msgid ", 0, text, sizeof text, nullptr,
                                     nullptr, nullptr, "%s", "a text"),
                  0u);
        EXPECT_EQ(clsem_nlsLSFEnum(catalogue, nullptr, 1, 0, nullptr, nullptr, "VOREL", "VOREL", 184, 0,
                                   nullptr, text, sizeof text, nullptr, nullptr, nullptr, CLSEM_END),
                  0u);
        clsem_term(catalogue);
        clskTerm();
      },
      MayEnd::by_abort);
}

TEST(NoMemory, MessageRecords) {
  run_short_of_memory([] {
    void* record = nullptr;
    const bool made = clsuCreateNLSDataBuf(227, nullptr, nullptr, ignore, nullptr, &record, CLSU_MESSAGE_TEXT,
                                           "a name that is long enough", 0);
    // Success is 1 for these functions but 0 for worked(), hence the negation. Without a record
    // there is nothing to format or destroy.
    if (!worked(!made, 1)) return;
    char text[300];
    uint32_t size = sizeof text;
    // The answer is not used, because the record has to be destroyed whether or not it could be
    // formatted.
    worked(!clsuFormatNLSMsgData(record, text, &size, nullptr, nullptr, nullptr, ignore, nullptr), 1);
    clsuDestroyNLSMsgData(record);
  });
}

}  // namespace
}  // namespace qvx
