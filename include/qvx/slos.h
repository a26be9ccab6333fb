#ifndef QVX_SLOS_H
#define QVX_SLOS_H

#include <stdint.h>

/// What an operating-system call that failed reports: the last failure of the operation that was given the
/// record. Texts are terminated and cut to their fields.
typedef struct slosError {
  int32_t category;    ///< 0 no error, -1 misuse (no number), any other value a failure of that category
  char operation[33];  ///< the call that failed, or a short class such as "badarg"
  char location[13];   ///< where: a short word with a number
  char other[161];     ///< free text
  uint32_t oserr;      ///< errno
} slosError;

#endif
