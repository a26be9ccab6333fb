/*
 * Runs the conversation with the daemon on a thread of its own, and lets other threads leave work
 * for it. Questions and news go into lists under mutex_, and a wake of the link makes the thread
 * fetch them in send_waiting. The thread passes through connecting, introducing and being known,
 * while the dialogue matches replies to questions. Results for the core go back through
 * User::post, since replies may arrive on the daemon thread. In bootstrap mode questions are
 * answered on the spot, and a lost daemon means a new attempt instead of the end.
 */
#include "zelk/ha/daemon_client.h"

#include <algorithm>

#include "net/address.h"
#include "platform/text.h"
#include "platform/thread.h"
#include "zelk/core/cluster.h"
#include "zelk/core/names.h"
#include "zelk/core/own_thread.h"
#include "zelk/core/process.h"
#include "zelk/core/trace.h"
#include "zelk/engine/attempt.h"
#include "zelk/engine/library.h"

namespace qvx::zelk::ha {
namespace {

// Raises short times to 10 ms, so a setting of 0 can't make the loop in live spin without a pause.
Deadline after(uint32_t milliseconds) {
  constexpr uint32_t kShortest = 10;
  return Deadline::after(std::chrono::milliseconds(std::max(milliseconds, kShortest)));
}

/// The clock as texts show it.
uint32_t tick() {
  // The cast keeps the low 32 bits, so the value starts again from 0 after 2^32 ms, about 49.7
  // days.
  return uint32_t(
      std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now().time_since_epoch()).count());
}

Deadline next_try() { return after(library()->settings.daemon_retry_time); }

}  // namespace

// The thread may call the user before this constructor returns, so the user has to be ready by
// then, and has to outlive this object.
DaemonClient::DaemonClient(const Work& work, std::string host, User& user)
    : work_(work), host_(std::move(host)), user_(user), thread_(start_thread([this] { run(); })) {}

DaemonClient::~DaemonClient() {
  {
    const std::lock_guard lock(mutex_);
    is_stopping_ = true;
  }
  // The flag is set before the wake: the thread leaves its wait, finds the flag in live and
  // finishes. Without the wake it could sleep until its next deadline and hold up the join.
  link_.wake();
  thread_.join();
  ZELK_TRACE(work_, kFieldHa, 0, "daemon thread ready to terminate with state %s", state_);
}

// For any thread --------------------------------------------------------------------------------------------

DaemonRecord DaemonClient::own_record(DaemonRecord::Type type) const {
  DaemonRecord record(type);
  record.set_process(host_, user_.configuration().name);
  return record;
}

void DaemonClient::publish(const std::string& port, Published answer) {
  DaemonRecord question = own_record(DaemonRecord::kCreateName);
  put(question.port, sizeof question.port, port);
  ask(question, [answer = std::move(answer)](const DaemonRecord& reply) { answer(reply.status); });
}

void DaemonClient::resolve(const std::string& host, const std::string& port, Resolved answer) {
  DaemonRecord question(DaemonRecord::kLookupName);
  question.set_process(host, "");
  put(question.port, sizeof question.port, port);
  ask(question, [this, answer = std::move(answer)](const DaemonRecord& reply) {
    std::string name;
    // Copying the configuration or the name may throw; attempt turns that into a code, so the
    // answer below is still given.
    const Outcome outcome = attempt([&] {
      const Configuration own = user_.configuration();
      // A reply made up in bootstrap mode has a status but no name from a daemon, so the own name
      // stands in. On failure the name stays empty.
      if (reply.status == zelkretSuccess) name = own.is_bootstrap ? own.name : reply.name;
    });
    answer(outcome.code ? outcome.code : reply.status, name);  // without memory, too: somebody waits for it
  });
}

// All errands but kReport become questions. Those whose refusal matters to the core hand it back
// with post, because the core has no lock and the reply may run on the daemon thread.
void DaemonClient::carry_out(Errand errand) {
  switch (errand.type) {
    case Errand::kMonitor: {
      DaemonRecord question(DaemonRecord::kReg);
      question.set_process(errand.host, errand.name);
      // The question already holds its own copies of host and name, so the errand can move into
      // the answer.
      return ask(question, [this, errand = std::move(errand)](const DaemonRecord& reply) {
        if (reply.status == zelkretSuccess) return;
        user_.post([errand](HaCore& core, Millis) { core.could_not_monitor(errand.host, errand.name); });
      });
    }
    case Errand::kPublish:
    case Errand::kUnpublish: {
      DaemonRecord question = own_record(errand.type == Errand::kPublish ? DaemonRecord::kInfPublish
                                                                         : DaemonRecord::kInfUnpublish);
      // Needs at least one interface in the errand, and uses the first alone.
      question.set_interface(errand.interfaces.front());
      return ask(question, [this, errand = std::move(errand)](const DaemonRecord& reply) {
        if (reply.status == zelkretSuccess) return;
        ZELK_TRACE_CODE(work_, kFieldHaDaemon, 2, reply.status, "failed to %s interface %s, hctx %s",
                        errand.type == Errand::kPublish ? "publish" : "unpublish",
                        net::to_text(errand.interfaces.front().address).c_str(), user_.text().c_str());
        // A failed unpublish ends with the trace, while a failed publish also takes the interface
        // out of the core.
        if (errand.type == Errand::kUnpublish) return;
        user_.post([refused = errand.interfaces.front()](HaCore& core, Millis) {
          core.remove_local(refused);  // it's published again when it's next reported
        });
      });
    }
    case Errand::kReport:
      return report(errand);
    case Errand::kDeleteName: {
      DaemonRecord question(DaemonRecord::kDeleteName);
      question.set_process("", user_.configuration().name);
      // For this errand, name is the port to delete; the process name comes from the
      // configuration. The answer does nothing, but the question must be kept so that its
      // acknowledgement finds a match.
      put(question.port, sizeof question.port, errand.name);
      return ask(question, [](const DaemonRecord&) {});
    }
  }
}

void DaemonClient::report(const Errand& errand) {
  // The two lists run in parallel: traffic[i] belongs to interfaces[i], so traffic must be at
  // least as long.
  for (size_t i = 0; i < errand.interfaces.size(); ++i) {
    DaemonRecord record(DaemonRecord::kInfMetrics);
    record.set_interface(errand.interfaces[i]);
    record.round_trips = errand.traffic[i].round_trips;
    record.measured = errand.traffic[i].measured;
    record.sent = errand.traffic[i].sent;
    record.received = errand.traffic[i].received;
    tell(record);
  }
}

void DaemonClient::ask(const DaemonRecord& question, Answer answer) {
  DaemonDialogue::Questions one;
  one.push_back({question, std::move(answer)});
  // In bootstrap mode the answer runs on the caller's thread, before ask returns.
  if (is_bootstrap()) return dialogue_.answer_here(one);
  {
    const std::lock_guard lock(mutex_);
    // has_ended_ is read under the lock that run holds when it sets it and collects the last
    // questions. So a question is either queued in time for run to answer, or stays in the local
    // list and is answered below. The list node was made before the lock, and splice allocates
    // nothing.
    if (!has_ended_) questions_.splice(questions_.end(), one);
  }
  // Answers run without the lock, as one of them may ask again and would otherwise block on
  // mutex_.
  if (!one.empty()) return DaemonDialogue::answer_all(one, zelkretDaemonLost);
  link_.wake();
}

void DaemonClient::tell(const DaemonRecord& record) {
  {
    const std::lock_guard lock(mutex_);
    // News waits for the next send_waiting, which drops it unless the stage is kKnown by then.
    news_.push_back(record);
  }
  link_.wake();
}

// For its own thread ----------------------------------------------------------------------------------------

void DaemonClient::run() noexcept {
  const OwnThread mark;
  ZELK_TRACE(work_, kFieldHaDaemon, 0, "starting daemon thread hctx %s", user_.text().c_str());
  try {
    live();
    ZELK_TRACE(work_, kFieldHaDaemon, 0, "daemon thread exiting by request hctx %s", user_.text().c_str());
  } catch (const std::exception& error) {
    // Reached by what live lets through, such as a refused connection outside bootstrap mode. A
    // daemon lost later ends live without an exception, so state_ then keeps its first value.
    state_ = "zelkhaThreadStateFailed";
    ZELK_TRACE(work_, kFieldHaDaemon, 0, "terminating daemon thread due to exception: %s", error.what());
    user_.daemon_lost();
  }
  ZELK_TRACE(work_, kFieldHaDaemon, 3, "cleaning daemon thread hctx %s", user_.text().c_str());
  link_.end();        // the layer may stay for long
  finder_ = nullptr;  // may have started the library, in this thread's name
  {
    const std::lock_guard lock(mutex_);
    // Set together with the last collection of questions: from here on ask answers new ones
    // itself, as nobody would fetch them.
    has_ended_ = true;
    unasked_.splice(unasked_.end(), questions_);
  }
  dialogue_.give_up();
  // Outside the lock, since these answers may call ask, which takes it.
  DaemonDialogue::answer_all(unasked_, zelkretDaemonLost);
  ZELK_TRACE(work_, kFieldHaDaemon, 0, "daemon thread exiting state %s", state_);
}

void DaemonClient::live() {
  if (is_bootstrap()) {
    const auto cluster = zelklibGetClusterGuid(work_);
    // Leaves by an exception that goes past the loop below to run, so bootstrap mode without a
    // cluster id ends the thread.
    if (!cluster) refuse(work_, zelkretFail, "failed to get cluster GUID %u", uint32_t(zelkretFail));
    cluster_ = *cluster;
    ZELK_TRACE(work_, kFieldHaDaemon, 4, "skipping daemon connect in bootstrap mode");
    user_.post([cluster = cluster_](HaCore& core, Millis) { core.home().cluster = cluster; });
  }
  while (stage_ != Stage::kLost && !is_stopping()) {
    try {
      work();
    } catch (const std::exception& error) {
      // Outside bootstrap mode a failure in one pass ends the thread; in it, the connection is
      // dropped and the loop goes on.
      if (!is_bootstrap()) throw;
      ZELK_TRACE(work_, kFieldHaDaemon, 4, "looking for the daemon again: %s", error.what());
      begin_anew();
    }
  }
  if (stage_ != Stage::kLost) send_waiting();  // the names that end with the layer
}

bool DaemonClient::is_stopping() {
  const std::lock_guard lock(mutex_);
  return is_stopping_;
}

void DaemonClient::begin_anew() {
  link_.close();
  dialogue_.answer_asked_here();
  stage_ = Stage::kNone;
  // Puts the next attempt off, so that a daemon that isn't there is not called again at once.
  next_try_ = next_try();
}

void DaemonClient::work() {
  if (next_try_.passed()) find_daemon();
  if (next_look_.passed()) find_interfaces();
  send_waiting();
  // Sleeps until the nearer deadline: with a try due in 200 ms and a look due in 5000 ms, for 200
  // ms at most. An event or a wake ends the wait sooner. Both deadlines start out passed, so the
  // first pass does everything at once.
  handle(link_.wait(std::min(next_try_, next_look_)));
}

void DaemonClient::find_daemon() {
  // Moved on in every stage, even where nothing is done, or a passed deadline would keep the wait
  // at zero.
  next_try_ = next_try();
  if (stage_ == Stage::kNone) {
    link_.connect(zelklibGetDaemonAddress());
    if (is_bootstrap())
      ZELK_TRACE(work_, kFieldHaDaemon, 4, "Bootstrap connects to daemon endp %s, hctx %s, lastBSTime %u",
                 link_.text().c_str(), user_.text().c_str(), tick());
    stage_ = Stage::kConnecting;
  } else if (stage_ == Stage::kConnected && !was_introduced_) {
    introduce();
  }
}

void DaemonClient::introduce() {
  DaemonRecord record(DaemonRecord::kEstablish);
  put(record.cluster, sizeof record.cluster, cluster_);
  put(record.process_name, sizeof record.process_name, zelklibGetProcessName());
  put(record.process_id, sizeof record.process_id, zelklibGetProcessPid());
  ZELK_TRACE(work_, kFieldHaDaemon, 4, "sending establishment msg to daemon endp %s, hctx %s",
             link_.text().c_str(), user_.text().c_str());
  // If the send is refused, the stage stays at kConnected and find_daemon tries again after the
  // retry time. Otherwise it moves on to kKnown when the link reports the record as sent.
  if (link_.send(record) == zelkretSuccess) stage_ = Stage::kIntroducing;
}

/// The daemon tells them when it's asked and whenever they change. Until it can, bootstrap mode looks itself.
void DaemonClient::find_interfaces() {
  next_look_ = next_try();  // soon again, should the next line find no memory
  next_look_ = after(user_.configuration().timers.interface_update);
  if (stage_ == Stage::kKnown) {
    // Whether to ask depends on the state of the core, so the check is posted there. tell then
    // brings the record back to this thread as news.
    user_.post([this](HaCore& core, Millis) {
      if (!core.should_ask_for_interfaces()) return;
      DaemonRecord record(DaemonRecord::kInterfaceRequest);
      record.set_process(host_, "");
      tell(record);
    });
  } else if (is_bootstrap()) {
    // Made at the first look and kept for later ones. Each look posts all interfaces it finds,
    // including those found before.
    if (!finder_) finder_ = make_interface_finder(work_);
    for (const Interface& interface : finder_())
      user_.post([interface](HaCore& core, Millis) { core.add_local(interface); });
  }
}

void DaemonClient::send_waiting() {
  std::list<DaemonRecord> news;
  {
    const std::lock_guard lock(mutex_);
    news.swap(news_);
    // Questions wait for the daemon's acknowledgement of the introduction, while news needs only
    // kKnown, which comes once the introduction is sent. Until then questions stay in questions_,
    // in their order.
    if (dialogue_.is_established() || is_bootstrap()) unasked_.splice(unasked_.end(), questions_);
  }
  // In any other stage the news taken above is dropped when this method returns.
  if (stage_ == Stage::kKnown) {
    send_news(news);
  } else if (is_bootstrap() && !news.empty()) {
    ZELK_TRACE(work_, kFieldHaDaemon, 4, "Local inf metrics request for req %p, hctx %s", nullptr,
               user_.text().c_str());
  }
  // What was asked before bootstrap mode began
  if (is_bootstrap()) dialogue_.answer_here(unasked_);
  while (!unasked_.empty()) {
    // ask moves the first question into the dialogue, so the loop comes to its end even when sends
    // fail.
    const DaemonRecord& record = dialogue_.ask(unasked_);
    // The cookie is passed by value, which matters because could_not_send destroys the question
    // that record refers to.
    if (const uint32_t code = link_.send(record)) dialogue_.could_not_send(record.cookie, code);
  }
}

void DaemonClient::send_news(std::list<DaemonRecord>& news) {
  // All metrics records of one round share this cookie, so traces can tell which belong together;
  // other news keeps its own.
  const uint64_t report = dialogue_.new_cookie();
  const std::string layer = user_.text();
  uint32_t reported = 0, reports = 0;
  for (DaemonRecord& record : news) {
    if (link_.is_stuck()) return;  // or the memory would fill with old news
    const bool is_report = record.type == DaemonRecord::kInfMetrics;
    if (is_report) record.cookie = report;
    const uint32_t code = link_.send(record);
    if (is_report) {
      ++reports;
      reported += code == zelkretSuccess;
    }
    if (code != zelkretSuccess && is_report) {
      // Counts from zero: when the third report fails, reports is already 3 and the trace says 2.
      ZELK_TRACE_CODE(work_, kFieldHaDaemon, 2, code, "failed to send inf metrics req %p, inf %u, hctx %s",
                      reinterpret_cast<void*>(report), reports - 1, layer.c_str());
    } else if (code != zelkretSuccess) {
      ZELK_TRACE_CODE(work_, kFieldHaDaemon, 2, code, "failed to send inf req, hctx %s", layer.c_str());
    } else if (!is_report) {
      ZELK_TRACE(work_, kFieldHaDaemon, 0, "sent local interfaceRequest,  hctx %s to zelkd", layer.c_str());
    }
  }
  // If the second of three reports fails, this says "2 of 3". A failed send doesn't keep the rest
  // from being tried.
  if (reports > 0)
    ZELK_TRACE(work_, kFieldHaDaemon, 4, "sent inf metrics request for req %p, numInf %u of %u, hctx %s",
               reinterpret_cast<void*>(report), reported, reports, layer.c_str());
}

void DaemonClient::handle(const DaemonLink::Event& event) {
  switch (event.type) {
    case DaemonLink::Event::kNothing:
      return;
    case DaemonLink::Event::kConnected:
      ZELK_TRACE(work_, kFieldHaDaemon, 4, "connection to daemon established endp %s, hctx %s",
                 link_.text().c_str(), user_.text().c_str());
      stage_ = Stage::kConnected;
      // Due at once, so the next pass introduces this process without waiting out the retry time.
      next_try_ = Deadline::after({});
      return;
    case DaemonLink::Event::kSent:
      return sent(event.sent, event.code);
    case DaemonLink::Event::kReceived:
      return dialogue_.received(event.message);
    case DaemonLink::Event::kRefused:
      if (is_bootstrap()) return begin_anew();  // there need not be a daemon
      // Throws, so control doesn't run on into kLost; run catches it and tells the user there.
      refuse(work_, event.code, "connection to daemon failed for endp %s, hctx %s", link_.text().c_str(),
             user_.text().c_str());
    case DaemonLink::Event::kLost:
      ZELK_TRACE_CODE(work_, kFieldHaDaemon, 2, event.code, "daemon has disconnected endp %s, hctx %s",
                      link_.text().c_str(), user_.text().c_str());
      if (is_bootstrap()) return begin_anew();
      // Ends the loop in live and also keeps it from a last send_waiting over a dead link.
      stage_ = Stage::kLost;
      user_.daemon_lost();
  }
}

void DaemonClient::sent(const DaemonRecord& record, uint32_t code) {
  if (code != zelkretSuccess) {
    ZELK_TRACE(work_, kFieldHaDaemon, 2, "send %u failed for daemon ret %s, hctx %s", record.type,
               code_text(code).c_str(), user_.text().c_str());
    dialogue_.could_not_send(record.cookie, code);
    // Any failed send during the introduction takes the stage back, and find_daemon then sends the
    // introduction again.
    if (stage_ == Stage::kIntroducing) stage_ = Stage::kConnected;
  } else if (record.type == DaemonRecord::kEstablish) {
    ZELK_TRACE(work_, kFieldHaDaemon, 4, "sent establish message to daemon hctx %s", user_.text().c_str());
    stage_ = Stage::kKnown;
    was_introduced_ = true;
    // Due at once, so the daemon can be asked for interfaces as soon as it knows this process.
    next_look_ = Deadline::after({});
  } else {
    ZELK_TRACE(work_, kFieldHaDaemon, 4, "sent %u message to daemon hctx %s", record.type,
               user_.text().c_str());
  }
}

}  // namespace qvx::zelk::ha
