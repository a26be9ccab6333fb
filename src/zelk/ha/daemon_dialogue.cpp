#include "zelk/ha/daemon_dialogue.h"

#include <algorithm>
#include <cstring>

#include "zelk/core/names.h"
#include "zelk/core/trace.h"

namespace qvx::zelk::ha {
namespace {

/// A question, its answer, and the traces of both.
struct Exchange {
  uint32_t question, answer;
  const char *asks, *completed, *unsound, *unasked;
};
constexpr Exchange kExchanges[] = {
    {DaemonRecord::kCreateName, DaemonRecord::kCreateNameAck, "sent publish request for",
     "completed create name", "publish ack failure daemon comms", "publish completion with invalid client"},
    {DaemonRecord::kLookupName, DaemonRecord::kLookupNameAck, "sent lookup name", "completed lookup Name",
     "lookup name ack failure daemon comms", "lookupname completion with invalid client"},
    {DaemonRecord::kReg, DaemonRecord::kRegAck, "sent monitor request for", "completed reg",
     "registrer ack failure daemon comms", "reg completion with invalid client"},
    {DaemonRecord::kInfPublish, DaemonRecord::kInfPubAck, "sent inf publish request for", "completed inf pub",
     "interface registrer ack failure daemon comms", "inf reg completion with invalid client"},
    {DaemonRecord::kInfUnpublish, DaemonRecord::kInfPubAck, "sent inf unpublish request for",
     "completed inf pub", "interface registrer ack failure daemon comms",
     "inf reg completion with invalid client"},
    {DaemonRecord::kDeleteName, DaemonRecord::kDeleteNameAck, "sent delete  name", "completed delete name",
     "delete name ack failure daemon comms", "delete name completion with invalid client"},
};

const Exchange* find_exchange(uint32_t Exchange::*side, uint32_t type) {
  const auto found = std::ranges::find(kExchanges, type, side);
  return found == std::end(kExchanges) ? nullptr : found;
}

void check(const Work& work, const DaemonRecord& record, const char* refusal) {
  if (!is_sound(record)) refuse(work, zelkretFail, "%s", refusal);
}

}  // namespace

/// One that fails, since it finds no memory, doesn't keep the others from theirs.
void DaemonDialogue::answer(Questions& questions, Questions::iterator question, const DaemonRecord& reply) {
  Questions answered;  // which may ask the next one
  answered.splice(answered.end(), questions, question);
  try {
    answered.front().answer(reply);
  } catch (const std::exception&) {
  }
}

void DaemonDialogue::answer_all(Questions& questions, uint32_t code) {
  DaemonRecord reply;
  reply.status = code;
  while (!questions.empty()) answer(questions, questions.begin(), reply);
}

const DaemonRecord& DaemonDialogue::ask(Questions& questions) {
  asked_.splice(asked_.end(), questions, questions.begin());
  DaemonRecord& record = asked_.back().record;
  record.cookie = new_cookie();
  ZELK_TRACE(work_, kFieldHaDaemon, 4, "%s req %llu, host '%s', haName '%s', port '%s'",
             find_exchange(&Exchange::question, record.type)->asks,
             static_cast<unsigned long long>(record.cookie), record.host, record.name, record.port);
  return record;
}

DaemonDialogue::Questions::iterator DaemonDialogue::find(uint64_t cookie) {
  return std::ranges::find(asked_, cookie, [](const Question& question) { return question.record.cookie; });
}

void DaemonDialogue::could_not_send(uint64_t cookie, uint32_t code) {
  const auto question = find(cookie);
  if (question == asked_.end()) return;
  DaemonRecord reply;
  reply.status = code;
  answer(asked_, question, reply);
}

void DaemonDialogue::received(std::string_view message) {
  DaemonRecord record;
  try {
    if (message.size() != sizeof record)
      refuse(work_, zelkretFail, "dropping daemon request of %u bytes", unsigned(message.size()));
    std::memcpy(&record, message.data(), sizeof record);
    take(record);
  } catch (const Failure& failure) {
    ZELK_TRACE_CODE(work_, kFieldHaDaemon, 2, failure.code, "exception processing requset type %u",
                    record.type);
  }
}

void DaemonDialogue::take(const DaemonRecord& record) {
  ZELK_TRACE(work_, kFieldHaDaemon, 5, "recv data from daemon type %u", record.type);
  if (record.type == DaemonRecord::kEstablishAck) return establish(record);
  if (record.type == DaemonRecord::kInfUpdate) return update_interface(record);
  if (record.type == DaemonRecord::kHAInvalidate) return invalidate(record);
  const Exchange* const exchange = find_exchange(&Exchange::answer, record.type);
  if (!exchange) refuse(work_, zelkretFail, "dropping unrecognized daemon request %u", record.type);
  check(work_, record, exchange->unsound);

  const auto question = find(record.cookie);
  const auto cookie = static_cast<unsigned long long>(record.cookie);
  if (question == asked_.end() ||
      find_exchange(&Exchange::question, question->record.type)->answer != record.type)
    refuse(work_, zelkretFail, "%s req %llu", exchange->unasked, cookie);
  const DaemonRecord& asked = question->record;
  ZELK_TRACE_CODE(work_, kFieldHaDaemon, record.status ? 2 : 4, record.status,
                  "%s req %llu, port '%s', haName '%s'", exchange->completed, cookie, asked.port, asked.name);
  answer(asked_, question, record);
}

void DaemonDialogue::establish(const DaemonRecord& record) {
  check(work_, record, "failed to establish daemon comms");
  user_.post(
      [cluster = std::string(record.cluster)](HaCore& core, Millis) { core.home().cluster = cluster; });
  is_established_ = true;
  ZELK_TRACE(work_, kFieldHaDaemon, 4, "established communications with daemon");
}

void DaemonDialogue::update_interface(const DaemonRecord& record) {
  check(work_, record, "interface update failed daemon comms");
  if (record.status) refuse(work_, record.status, "interface update msg failure");
  user_.post([record](HaCore& core, Millis now) {
    const Interface what = record.interface();
    if (record.interface_flags & DaemonRecord::kRemoteInterface) {
      record.state ? core.add_remote(record.host, record.name, what, now)
                   : core.remove_remote(record.host, record.name, what);
    } else {
      record.state ? core.add_local(what) : core.remove_local(what);
    }
  });
  ZELK_TRACE(work_, kFieldHaDaemon, 4, "completed interface update host '%s', haName '%s'", record.host,
             record.name);
}

void DaemonDialogue::invalidate(const DaemonRecord& record) {
  check(work_, record, "invalid ha name invalidate request");
  if (record.status)
    refuse(work_, record.status, "ha name invalidate request error ret %s", code_text(record.state).c_str());
  user_.post([record](HaCore& core, Millis now) { core.invalidate(record.host, record.name, now); });
}

}  // namespace qvx::zelk::ha
