/*
 * Keeps the questions that are on their way to the daemon and brings each reply to the one it
 * belongs to. ask moves a question into asked_ and gives it a cookie; received checks an incoming
 * message, and take finds the question by that cookie and calls its answer. Some records come
 * without a question, and their changes are posted to the core. A table pairs each type of
 * question with its acknowledgement and the texts for traces. A question leaves its list before
 * its answer runs, so an answer may ask again.
 */
#include "zelk/ha/daemon_dialogue.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "platform/text.h"
#include "zelk/core/names.h"
#include "zelk/core/trace.h"

namespace qvx::zelk::ha {
namespace {

/// A question, its answer, and what traces say of them. Names in braces are filled in.
struct Exchange {
  uint32_t question, answer;
  // answered_here may be left out, and then the trace of a local answer is empty.
  const char *asked, *not_asked, *answered_here = "", *completed, *unsound, *unasked;
};
// Each type that is asked needs a row here, as ask and answer_here use the row they find without a
// check for null. Publishing and unpublishing an interface share one acknowledgement.
constexpr Exchange kExchanges[] = {
    {.question = DaemonRecord::kCreateName,
     .answer = DaemonRecord::kCreateNameAck,
     .asked = "sent publish request for req {req}, port '{port}', hctx {hctx}",
     .not_asked = "failed to publish for req {req}, hctx {hctx}",
     .answered_here = "Local pubilsh request for req {req}, port '{port}', hctx {hctx}",
     .completed = "completed create name req {req}, port '{port}', haName '{haName}', hctx {hctx}",
     .unsound = "publish ack failure daemon comms hctx {hctx}",
     .unasked = "publish completion with invalid client req {req}, hctx {hctx}"},
    {.question = DaemonRecord::kLookupName,
     .answer = DaemonRecord::kLookupNameAck,
     .asked = "sent lookup name req {req}, host '{host}', port '{port}', hctx {hctx}",
     .not_asked = "failed to lookup name for req {req}, hctx {hctx}",
     .answered_here = "Local resolve name {req}, host '{host}', port '{port}', hctx {hctx}",
     .completed = "completed lookup Name req {req}, port '{port}', haName '{haName}', hctx {hctx}",
     .unsound = "lookup name ack failure daemon comms hctx {hctx}",
     .unasked = "lookupname completion with invalid client req {req}, hctx {hctx}"},
    {.question = DaemonRecord::kReg,
     .answer = DaemonRecord::kRegAck,
     .asked = "sent monitor request for req {req}, haName '{haName}', hctx {hctx}",
     .not_asked = "failed to send monitor for req {req}, hctx {hctx}",
     .answered_here = "Local monitor for req {req}, haName '{haName}', hctx {hctx}",
     .completed = "completed reg req {req}, haName '{haName}', hctx {hctx}",
     .unsound = "registrer ack failure daemon comms hctx {hctx}",
     .unasked = "reg completion with invalid client req {req}, hctx {hctx}"},
    {.question = DaemonRecord::kInfPublish,
     .answer = DaemonRecord::kInfPubAck,
     .asked = "sent inf publish request for req {req}, hctx {hctx}",
     .not_asked = "failed to publish for req {req}, hctx {hctx}",
     .answered_here = "Local inf publish request for req {req}, hctx {hctx}",
     .completed = "completed inf pub req {req}, haName '{haName}', hctx {hctx}",
     .unsound = "interface registrer ack failure daemon comms hctx {hctx}",
     .unasked = "inf reg completion with invalid client req {req}, hctx {hctx}"},
    {.question = DaemonRecord::kInfUnpublish,
     .answer = DaemonRecord::kInfPubAck,
     .asked = "sent inf unpublish request for req {req}, hctx {hctx}",
     .not_asked = "failed to unpublish for req {req}, hctx {hctx}",
     .completed = "completed inf pub req {req}, haName '{haName}', hctx {hctx}",
     .unsound = "interface registrer ack failure daemon comms hctx {hctx}",
     .unasked = "inf reg completion with invalid client req {req}, hctx {hctx}"},
    {.question = DaemonRecord::kDeleteName,
     .answer = DaemonRecord::kDeleteNameAck,
     .asked = "sent delete  name req {req},  port '{port}', hctx {hctx}",
     .not_asked = "failed to delete name for req {req}, hctx {hctx}",
     .answered_here = "Completed Local delete Name request for req {req}, hctx {hctx}",
     .completed = "completed delete name req {req}, port '{port}', hctx {hctx}, status {status}",
     .unsound = "delete name ack failure daemon comms hctx {hctx}",
     .unasked = "delete name completion with invalid client req {req}, hctx {hctx}"},
};

// Searches the column that side names and gives the first match, or null. For kInfPubAck in the
// answer column that is the row of kInfPublish, though kInfUnpublish has the same answer.
const Exchange* find_exchange(uint32_t Exchange::*side, uint32_t type) {
  const auto found = std::ranges::find(kExchanges, type, side);
  return found == std::end(kExchanges) ? nullptr : found;
}

}  // namespace

std::string DaemonDialogue::text(std::string text, const DaemonRecord& record) const {
  const std::pair<const char*, std::string> values[] = {
      {"{req}", format("%p", reinterpret_cast<void*>(record.cookie))},
      {"{port}", record.port},
      {"{host}", record.host},
      {"{haName}", record.name},
      {"{status}", std::to_string(record.status)},
      {"{hctx}", user_.text()}};
  for (const auto& [place, value] : values) {
    // Replaces the first occurrence of each place, so a text should name each one once. Places a
    // text lacks are skipped.
    if (const size_t at = text.find(place); at != text.npos) text.replace(at, std::strlen(place), value);
  }
  return text;
}

void DaemonDialogue::check(const DaemonRecord& record, const char* refusal) const {
  // Fills in an empty record, as the fields of an unsound one can't be relied on; these texts need
  // {hctx} alone. The result goes through "%s", so a percent sign in it isn't taken for a format.
  if (!is_sound(record)) refuse(work_, zelkretFail, "%s", text(refusal, {}).c_str());
}

/// One that fails, since it finds no memory, doesn't keep the others from theirs.
void DaemonDialogue::answer(Questions& questions, Questions::iterator question, const DaemonRecord& reply) {
  Questions answered;  // which may ask the next one
  // Takes the question out of its list first: whatever the answer does to that list, this question
  // stays alive until the call is over and is not answered twice.
  answered.splice(answered.end(), questions, question);
  try {
    answered.front().answer(reply);
  } catch (const std::exception&) {
  }
}

void DaemonDialogue::answer_all(Questions& questions, uint32_t code) {
  DaemonRecord reply;
  // The reply carries the code and otherwise what a new record holds, so answers must not expect a
  // name from it.
  reply.status = code;
  while (!questions.empty()) answer(questions, questions.begin(), reply);
}

const DaemonRecord& DaemonDialogue::ask(Questions& questions) {
  // The list must not be empty. Splicing moves the node without copying it, so the reference
  // returned stays valid until the question is answered.
  asked_.splice(asked_.end(), questions, questions.begin());
  DaemonRecord& record = asked_.back().record;
  // Set on the kept record before it is returned for sending, so the cookie that goes out is the
  // one find will look for.
  record.cookie = new_cookie();
  ZELK_TRACE(work_, kFieldHaDaemon, 4, "%s",
             text(find_exchange(&Exchange::question, record.type)->asked, record).c_str());
  return record;
}

void DaemonDialogue::answer_here(Questions& questions) const {
  // Traces all questions before any is answered, since answer_all empties the list.
  for (const Question& question : questions) {
    const Exchange& exchange = *find_exchange(&Exchange::question, question.record.type);
    ZELK_TRACE(work_, kFieldHaDaemon, 4, "%s", text(exchange.answered_here, question.record).c_str());
  }
  answer_all(questions, zelkretSuccess);
}

DaemonDialogue::Questions::iterator DaemonDialogue::find(uint64_t cookie) {
  return std::ranges::find(asked_, cookie, [](const Question& question) { return question.record.cookie; });
}

void DaemonDialogue::could_not_send(uint64_t cookie, uint32_t code) {
  const auto question = find(cookie);
  // The cookie may belong to news, or to a question answered in the meantime; then there is nobody
  // to tell.
  if (question == asked_.end()) return;
  const DaemonRecord& asked = question->record;
  // Must come before answer, which destroys the record that asked refers to.
  ZELK_TRACE_CODE(work_, kFieldHaDaemon, 2, code, "%s",
                  text(find_exchange(&Exchange::question, asked.type)->not_asked, asked).c_str());
  DaemonRecord reply;
  reply.status = code;
  answer(asked_, question, reply);
}

void DaemonDialogue::received(std::string_view message) {
  DaemonRecord record;
  try {
    // The size must match exactly, or the copy below would read past a short message.
    if (message.size() != sizeof record)
      refuse(work_, zelkretFail, "dropping daemon request of %u bytes, hctx %s", unsigned(message.size()),
             user_.text().c_str());
    // Copied instead of cast, since the bytes of a message need not be aligned for a record.
    std::memcpy(&record, message.data(), sizeof record);
    take(record);
  } catch (const Failure& failure) {
    // A refused message is dropped and the connection stays. A question it was meant for remains
    // open. Other exceptions, such as std::bad_alloc, go on to the caller.
    ZELK_TRACE_CODE(work_, kFieldHaDaemon, 2, failure.code, "exception processing requset type %u, hctx %s",
                    record.type, user_.text().c_str());
  }
}

void DaemonDialogue::take(const DaemonRecord& record) {
  ZELK_TRACE(work_, kFieldHaDaemon, 5, "recv data from daemon type %u, hctx %s", record.type,
             user_.text().c_str());
  if (record.type == DaemonRecord::kEstablishAck) return establish(record);
  if (record.type == DaemonRecord::kInfUpdate) return update_interface(record);
  if (record.type == DaemonRecord::kHAInvalidate) return invalidate(record);
  // Everything that isn't handled above has to be an acknowledgement from the table.
  const Exchange* const exchange = find_exchange(&Exchange::answer, record.type);
  if (!exchange)
    refuse(work_, zelkretFail, "dropping unrecognized daemon request %u, hctx %s", record.type,
           user_.text().c_str());
  check(record, exchange->unsound);

  const auto question = find(record.cookie);
  // The cookie alone isn't enough: a kRegAck with the cookie of a lookup is refused too, and the
  // lookup keeps waiting. The types are compared by the row of the question, so either interface
  // question accepts kInfPubAck.
  if (question == asked_.end() ||
      find_exchange(&Exchange::question, question->record.type)->answer != record.type)
    refuse(work_, zelkretFail, "%s", text(exchange->unasked, record).c_str());
  DaemonRecord& asked = question->record;
  asked.status = record.status;
  // A lookup is asked without a process name, so the trace below needs the one from the reply.
  // Other questions keep the name they were asked with.
  if (record.type == DaemonRecord::kLookupNameAck) put(asked.name, sizeof asked.name, record.name);
  ZELK_TRACE(work_, kFieldHaDaemon, 4, "%s", text(exchange->completed, asked).c_str());
  // Passes the reply itself, not the question. It comes last, because asked is gone afterwards.
  answer(asked_, question, record);
}

void DaemonDialogue::establish(const DaemonRecord& record) {
  check(record, "failed to establish daemon comms hctx {hctx}");
  // The cluster id is copied into the function, as record lives only until received returns and
  // the core may run this later.
  user_.post(
      [cluster = std::string(record.cluster)](HaCore& core, Millis) { core.home().cluster = cluster; });
  // From now on send_waiting hands over the questions held back so far. The cluster id has been
  // posted by then.
  is_established_ = true;
  ZELK_TRACE(work_, kFieldHaDaemon, 4, "established communications with daemon hctx %s",
             user_.text().c_str());
}

void DaemonDialogue::update_interface(const DaemonRecord& record) {
  check(record, "interface update failed daemon comms hctx {hctx}");
  if (record.status)
    refuse(work_, record.status, "interface update msg failure, hctx %s", user_.text().c_str());
  // Takes the whole record by value, for it may run after received has returned.
  user_.post([record](HaCore& core, Millis now) {
    const Interface what = record.interface();
    // The flag chooses between a peer's interface and one of this host, and state between adding
    // and removing. With the flag set and state 0, remove_remote is called; without the flag and
    // with state 1, add_local.
    if (record.interface_flags & DaemonRecord::kRemoteInterface) {
      record.state ? core.add_remote(record.host, record.name, what, now)
                   : core.remove_remote(record.host, record.name, what);
    } else {
      record.state ? core.add_local(what) : core.remove_local(what);
    }
  });
  ZELK_TRACE(work_, kFieldHaDaemon, 4, "completed interface update host '%s', haName '%s', hctx %s",
             record.host, record.name, user_.text().c_str());
}

void DaemonDialogue::invalidate(const DaemonRecord& record) {
  check(record, "invalid ha name invalidate request hctx {hctx}");
  if (record.status)
    refuse(work_, record.status, "ha name invalidate request error ret %s, hctx %s",
           code_text(record.state).c_str(), user_.text().c_str());
  // A node the core doesn't know is no error here: HaCore::invalidate traces it and does nothing
  // else.
  user_.post([record](HaCore& core, Millis now) { core.invalidate(record.host, record.name, now); });
}

}  // namespace qvx::zelk::ha
