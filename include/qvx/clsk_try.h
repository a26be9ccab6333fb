#ifndef QVX_CLSK_TRY_H
#define QVX_CLSK_TRY_H

// Try statements, in C++ only:
//
//   clskTryFinally {
//     work();
//   }
//   clskCatchCode("ruvo", "CLSU", 5) { recover(); }
//   clskCatchAll { clskRethrow; }
//   clskFinally { report_end(); }
//   clskEndTryFinally;
//
// Without a finally block the statement is clskTry ... clskEndTry. The first clause that fits takes the
// error; its records leave the thread's error stack when the statement ends. An error that isn't taken, and
// one that is thrown in a clause or in the finally block, goes on to the enclosing statement.
//
// Errors travel as C++ exceptions, so destructors run on the way. A `catch (...)` between a throw and its try
// statement must end in `throw;`. Leaving a statement by return, break, continue or goto ends the process,
// and a co_await inside of one may do so, too.
//
// Other C++ exceptions (std::bad_alloc) pass through a statement without running any of its clauses, nor its
// finally block: what must be released in any case belongs into a destructor.

#include "qvx/clsk_err.h"

enum {
  CLSK_HAS_FINALLY = 1,  ///< the statement has a finally block
  CLSK_THROWN = 2,       ///< an error was delivered to it
  CLSK_CAUGHT = 4,       ///< a clause took the error
  CLSK_IN_FINALLY = 8,   ///< the finally block has started
  CLSK_RETHROW = 16,     ///< the error goes on when the statement ends
  CLSK_END = 32,         ///< the statement is being left
};

/// One try statement that is being run. The fields belong to the macros below.
typedef struct clskFrame {
  char magic[8];
  clskThr* thr;
  const char* func;
  const char* loc;
  struct clskFrame* prev;  ///< the enclosing one of the same thread
  const clskFac* fac;      ///< where the delivered error comes from
  uint32_t ecode;
  uint32_t mark;  ///< how many records the thread's error stack keeps when the error is taken
  uint32_t flags;
  uint32_t error;    ///< which record of the stack it was given, counted from the oldest; 0 for none
  uint32_t awaited;  ///< an error is on its way here
} clskFrame;

/// Enters a try statement. The second argument isn't used any more; pass null.
QVX_API void clskNewFunc(clskFrame* frame, clskThr** cache, const char* function, const char* location);

/// Whether an error was delivered to the frame.
QVX_API int clskExThrown(const clskFrame* frame);

// Catch tests: 1 when the clause takes the error. Code 0 stands for any code. A name fits every named error
// that begins with it; none fits an error whose own name has more than 79 characters.
QVX_API int clskExCatchAll(clskFrame* frame);
QVX_API int clskExCodeMatch(clskFrame* frame, const char* product, const char* facility, int code);
QVX_API int clskExCatchMatch(clskFrame* frame, const char* name);

/// Whether the finally block is to run now.
QVX_API int clskExFinally(clskFrame* frame);

/// Passes the frame's error on, through its finally block if there is one.
QVX_API void clskRethrower(clskFrame* frame) __attribute__((noreturn));

/// Leaves a try statement. Doesn't return when an error is still to go on.
QVX_API void clskDelFunc(clskFrame* frame);

/// A C++ exception has reached the frame. Returns 1 when it brings the frame its error, else 0: then the
/// frame is left and the exception must go on.
QVX_API int clskExArrived(clskFrame* frame);

/// Ends the process: the frame went out of scope without clskDelFunc.
QVX_API void clskExLeft(clskFrame* frame) __attribute__((noreturn));

/// Ends the process with a panic report.
QVX_API void clskGoPanic(const char* text, const char* function, const char* location)
    __attribute__((noreturn));

/// Writes the name of a coded error, "clskec:product:facility:code", cut to the buffer, and returns the
/// buffer. Without a code (0) the name ends with the facility.
QVX_API char* clskMakeExBuf(const char* product, const char* facility, int code, char* buffer, uint64_t size);

/// Takes such a name apart and returns the code. Each text may be null and else has room for 80 characters
/// with the zero byte. Another name gives empty texts and 0.
QVX_API uint32_t clskParseEx(const char* name, char* product, char* facility, uint32_t* code);

#ifdef __cplusplus

/// Keeps a frame on the thread's chain as long as its try statement runs.
class clskTryScope {
 public:
  clskTryScope(uint32_t flags, const char* function, const char* location) {
    clskNewFunc(&frame_, nullptr, function, location);
    frame_.flags |= flags;
  }
  clskTryScope(const clskTryScope&) = delete;
  clskTryScope& operator=(const clskTryScope&) = delete;
  ~clskTryScope() {
    if (!(frame_.flags & CLSK_END)) clskExLeft(&frame_);
  }

  operator clskFrame*() { return &frame_; }
  bool thrown() const { return frame_.flags & CLSK_THROWN; }

  /// For a handler: returns when the exception brings the frame its error, else passes the exception on.
  void receive() {
    if (!clskExArrived(&frame_)) throw;
  }

 private:
  clskFrame frame_;
};

#define CLSK_TEXT_(x) #x
#define CLSK_TEXT(x) CLSK_TEXT_(x)

// A delivered error starts the statement again, now past its body.
#define CLSK_OPEN(has_finally)                                                                   \
  {                                                                                              \
    __label__ clsk_again;                                                                        \
    constexpr bool clsk_finally = has_finally;                                                   \
    clskTryScope clsk_frame(clsk_finally ? CLSK_HAS_FINALLY : 0, __func__, CLSK_TEXT(__LINE__)); \
  clsk_again:                                                                                    \
    try {                                                                                        \
      if (!clsk_frame.thrown()) {
#define CLSK_CLOSE         \
  }                        \
  }                        \
  catch (...) {            \
    clsk_frame.receive();  \
    goto clsk_again;       \
  }                        \
  clskDelFunc(clsk_frame); \
  }

#define clskTry CLSK_OPEN(false)
#define clskTryFinally CLSK_OPEN(true)
#define clskCatchAll \
  }                  \
  else if (clskExCatchAll(clsk_frame)) {
#define clskCatchCode(product, facility, code) \
  }                                            \
  else if (clskExCodeMatch(clsk_frame, product, facility, code)) {
#define clskCatchName(name) \
  }                         \
  else if (clskExCatchMatch(clsk_frame, name)) {
#define clskRethrow clskRethrower(clsk_frame)
#define clskFinally \
  }                 \
  if (clskExFinally(clsk_frame)) {
#define clskEndTry                                                 \
  static_assert(!clsk_finally, "clskEndTry after clskTryFinally"); \
  CLSK_CLOSE
#define clskEndTryFinally                                         \
  static_assert(clsk_finally, "clskEndTryFinally after clskTry"); \
  CLSK_CLOSE

#endif
#endif
