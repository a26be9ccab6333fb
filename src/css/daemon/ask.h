#pragma once

#include <cstdint>
#include <initializer_list>
#include <span>

#include "base/message_format.h"
#include "css/daemon/connection.h"
#include "css/daemon/language.h"

// Plain requests as tables: what is asked, and what the daemon's answers mean.
//
//   constexpr Outcome kPurged[] = {
//       {kDone, CLSSRET_SUCCESS, 1, "clssnsPurge: lease record purged for (%s/%s)\n"},
//       {kNotFound, CLSSRET_NOSTATUS, 1, "clssnsPurge: node to purge not found (%s/%s)\n"},
//       {kOtherStatus, CLSSRET_FAILURE, 1, "clssnsPurge: error %d purging node (%s/%s)\n",
//       Tell::status_first}};
//   constexpr Question kPurge{kPurgeLease, "clssnsPurge: RPC failure, rc %d\n", kPurged};
//
// Texts have %d, %u and %s only.

namespace qvx::css {

constexpr int32_t kOtherStatus = INT32_MIN;         ///< any that no row before has
constexpr int32_t kNegativeStatus = INT32_MIN + 1;  ///< any of these that is negative

/// Arguments of a row's text. What it has no place for is left out.
enum class Tell : uint8_t {
  subject,       ///< what the caller of `ask` gives
  status_first,  ///< the status, then the subject
  status_last
};

struct Outcome {
  int32_t status;
  uint32_t code;  ///< CLSSRET_...
  uint32_t level = 0;
  const char* text = nullptr;  ///< null: nothing is traced
  Tell tell = Tell::subject;
};

/// The code of the first row that fits the status; CLSSRET_COMM when none does. Traces the row's text.
uint32_t code_for(int32_t status, std::span<const Outcome> outcomes,
                  std::initializer_list<MessageArgument> subject = {});

struct Question {
  uint16_t type;
  const char* no_answer;  ///< traced when there is none: the subject, as far as it has places, and the code
  std::span<const Outcome> outcomes;
};

/// Sends a request of the question's type and waits for the reply. Throws Failure when there is none, and
/// when the reply's code is no success.
Reply ask(Connection& connection, const Question& question, Request request,
          std::initializer_list<MessageArgument> subject = {}, Deadline deadline = Deadline::never());

}  // namespace qvx::css
