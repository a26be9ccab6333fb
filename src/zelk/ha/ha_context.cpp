/*
 * Runs an HA layer from its start to its end and turns calls into requests that are answered
 * later. enroll brings stage_ from kNew by kStarting to kRunning or kFailed, and shut_down brings
 * it by kEnding to kEnded. A request that wants an answer is entered in open_ and given to the
 * worker, which asks the name service if need be; finish then tells a waiting caller or the
 * endpoint. The worker's events come in through take. Entry points settle first whether the
 * process has been forked.
 */
#include "zelk/ha/ha_context.h"

#include <algorithm>

#include "platform/random.h"
#include "platform/short_name.h"
#include "platform/text.h"
#include "zelk/core/names.h"
#include "zelk/core/own_thread.h"
#include "zelk/core/process.h"
#include "zelk/core/trace.h"
#include "zelk/engine/attempt.h"
#include "zelk/engine/context.h"
#include "zelk/engine/dump.h"
#include "zelk/ha/texts.h"

namespace qvx::zelk::ha {
namespace {

constexpr uint32_t kInvalidLayer = 42;  ///< the code has no name
// With a daemon, names travel in fields of 128 bytes in a DaemonRecord, one of which is for the
// closing zero.
constexpr size_t kMostName = 255, kMostNameWithDaemon = 127;
constexpr uint32_t kMostCounted = 100;  ///< in dumps

constexpr const char *kWorker = "work", *kDaemon = "daemon";  ///< the threads, in traces

const void* pointer(RequestId request) { return reinterpret_cast<const void*>(request); }

void trace_completed(const Work& work, const char* thread, RequestId request, uint32_t code,
                     EndpointId endpoint) {
  ZELK_TRACE(work, kFieldHa, 5, "completed %s req %p, ret %s, hendp %s", thread, pointer(request),
             code_text(code).c_str(), oid_text(endpoint).c_str());
}

}  // namespace

HaContext::HaContext(std::shared_ptr<Context> context, const Site& site, Configuration configuration,
                     uint32_t user_flags)
    : Object(std::move(context), site),
      host(zelklibGetHostName()),
      user_flags_(user_flags),
      configuration_(std::move(configuration)) {}

// ---- Start and end

void HaContext::enroll(const Work& work, const std::string& name) {
  // Comes before the lock: in a forked process the copied mutex may be held by a thread that
  // exists only in the parent.
  settle_after_fork();
  std::unique_lock lock(stage_mutex_);
  if (stage_ == kStarting) {
    ZELK_TRACE(work, kFieldHa, 2, "other thread is initalizing the haconext and waiting for it to complete");
  }
  // One caller starts the layer, and those that come meanwhile wait here for its outcome.
  stage_changed_.wait(lock, [&] { return stage_ != kStarting; });
  if (stage_ == kRunning) {
    lock.unlock();
    ZELK_TRACE(work, kFieldHa, 4, "skipping additional register attempt name '%s', hctx %s", name.c_str(),
               text().c_str());
    return;
  }
  if (stage_ == kLeftToParent) refuse_as_ended(work);
  if (stage_ == kFailed)
    refuse(work, kInvalidLayer, "Invalid haContext, Please initiate shutdown of HA layer");
  if (stage_ != kNew) {
    refuse(work, zelkretInvalidObject, "HA context object destroyed even before we initalize it");
  }
  // Called for its check alone. A name that is too long is refused while the stage is still kNew,
  // so another enroll may try again. This takes LayerLock within stage_mutex_, so whoever holds
  // LayerLock must not wait for that mutex.
  fitted(work, {{}, name.empty() ? configuration().name : name, {}});
  // Set under the lock, so that just one caller gets past it. The lock is then released, since
  // others have to be able to wait while the threads start.
  stage_ = kStarting;
  lock.unlock();
  try {
    start(work, name);
  } catch (...) {
    // Wakes those who wait, too. While the stage is kFailed, enroll refuses with code 42.
    set_stage(kFailed);
    throw;
  }
  set_stage(kRunning);
  // set_attribute passes nothing on before the stage is kRunning. What was changed after start
  // took its copy reaches the worker by this.
  pass_on_configuration();
}

void HaContext::start(const Work& work, const std::string& name) {
  ZELK_TRACE(work, kFieldHa, 0, "Initializing HA ZELK");
  const OwnThread mark;  // whoever ends the library waits for this call
  const std::string new_name = unique_name(random_number<uint32_t>(), random_number<uint32_t>());
  {
    const LayerLock lock;
    if (!name.empty()) configuration_.name = name;
    // Remembers that nobody chose the name, for configuration_for_next to leave it out.
    has_made_name_ = configuration_.name.empty();
    if (has_made_name_) configuration_.name = new_name;
  }
  // From here on start works with one copy, so a setting changed meanwhile can't give the worker a
  // mixture.
  const Configuration configuration = this->configuration();
  // Stands after the block above because no lock may be held for find_gathering. With a daemon
  // there is nobody to gather.
  gathering_ = configuration.is_bootstrap ? find_gathering(work) : Gathering();
  const Work own_work(*context().library);
  try {
    // daemon_lost uses worker_ without a check, so the worker has to exist before the name service
    // is given this object.
    worker_ = std::make_unique<Worker>(own_work, Worker::Identity{host, configuration.name, ""},
                                       configuration.is_bootstrap, paced(configuration.timers), gathering_,
                                       static_cast<WorkerOwner&>(*this));
  } catch (const std::system_error& failure) {
    refuse(work, zelkretFail, "failed to spawn worker thread, sret %u", uint32_t(failure.code().value()));
  }
  ZELK_TRACE(work, kFieldHa, 3, "worker thread spawned");
  try {
    names_ = make_name_service(own_work, host, *this);
    // Set after names_, since carry_out takes it as leave to use the name service.
    has_names_ = true;
    // Errands that came before there was a name service lie in errands_. This runs them even if no
    // other errand follows.
    worker_->post([this](HaCore&, Millis) { run_errands(); });
  } catch (const std::system_error& failure) {
    // The worker already runs by now, so it is stopped before the failure goes to the caller.
    worker_->stop(zelkretConnectionLost);
    refuse(work, zelkretFail, "failed to spawn daemon thread, sret %u", uint32_t(failure.code().value()));
  } catch (...) {
    worker_->stop(zelkretConnectionLost);
    throw;
  }
  ZELK_TRACE(work, kFieldHa, 3, "daemon thread spawned");
}

void HaContext::shut_down(Work& work) {
  // end turns this refusal into false.
  if (OwnThread::is_current()) refuse(work, zelkretNotSupported, "a callback can't end the HA layer");
  settle_after_fork();
  {
    std::unique_lock lock(stage_mutex_);
    // A start under way is still setting worker_ and names_, so its outcome is awaited first.
    stage_changed_.wait(lock, [&] { return stage_ != kStarting; });
    // Just one call does the work. Another that finds it begun returns when the stage is kEnded,
    // not before.
    if (stage_ >= kEnding) return stage_changed_.wait(lock, [&] { return stage_ == kEnded; });
    stage_ = kEnding;
  }
  // Tasks posted to the worker use names_, so the worker stops before the name service goes. There
  // is no worker if the layer hasn't been started.
  if (worker_) worker_->stop(zelkretConnectionLost);
  names_ = nullptr;
  // The walk goes from id to id, so a member may leave while it is retired, and one that is gone
  // already is passed over.
  for (uint64_t member = members.after(0); member != 0; member = members.after(member)) {
    const Use use = ObjectTable::find(member);
    if (!use) continue;
    const Locked hold(work, *use.get());
    use.get()->retire(work, 0);
  }
  set_stage(kEnded);
  // A context that isn't dying stays as an object, with its stage at kEnded.
  if (!is_dying()) return;
  const Lock guard = context().guard();
  flags |= Object::kEnded;
  Errands::visit(shared_from_this());
}

bool HaContext::has_failed() {
  // is_running settles a fork first, so the stage read after it is that of this process. A running
  // layer has failed when its worker is ending.
  return is_running() ? worker_->is_ending() : stage_ == kFailed || stage_ == kLeftToParent;
}

/// A forked process has no part in the layer: the threads are its parent's, with all that they may have been
/// changing just then.
void HaContext::settle_after_fork() {
  if (process_ == fork_depth()) return;
  // The copies are closed after LayerLock is released. Only the call that did the settling can get
  // the parent's name service, so they are closed once.
  if (NameService* const parents = leave_threads_to_parent()) parents->close_copies();
}

/// Answers the parent's name service, or null.
NameService* HaContext::leave_threads_to_parent() {
  const LayerLock lock;
  // Looked at again under the lock, since another thread may have settled it in between.
  if (process_ == fork_depth()) return nullptr;
  // Taken now, because names_ is left behind below and no longer leads to it.
  NameService* const names = names_.get();
  // These three are left behind at any stage, since a thread of the parent may have been using
  // them when it forked.
  leave_to_parent(stage_mutex_);
  leave_to_parent(stage_changed_);
  leave_to_parent(open_);
  // A layer that is still kNew has no threads to leave, and stays so: the forked process may start
  // it for itself.
  if (stage_ != kNew && stage_ != kEnded) {
    // Has to come before worker_ is left behind, since the sockets are reached through it.
    if (worker_) worker_->close_sockets();
    leave_to_parent(worker_);
    leave_to_parent(names_);
    is_daemon_lost_ = true;
    stage_ = kLeftToParent;
  }
  // Comes last, because settle_after_fork compares it without the lock: whoever sees the new depth
  // goes on to use the rest.
  process_ = fork_depth();
  return names;
}

bool HaContext::is_running() {
  settle_after_fork();
  return stage_ == kRunning;
}

Worker* HaContext::worker() {
  settle_after_fork();
  return worker_.get();
}

/// A callback can't end the layer. Then the library does that with its own end.
bool HaContext::end(Work& work, uint32_t) {
  return attempt([&] { shut_down(work); }).code == zelkretSuccess;
}

void HaContext::set_stage(Stage stage) {
  const std::lock_guard lock(stage_mutex_);
  stage_ = stage;
  // Wakes all, since enroll and shut_down wait on the same condition for different stages.
  stage_changed_.notify_all();
}

void HaContext::daemon_lost() noexcept {
  // Set before the worker ends, because worker_ended chooses its code by it.
  is_daemon_lost_ = true;
  worker_->end(zelkretDaemonLost);
}

// ---- Settings

Configuration HaContext::configuration() const {
  const LayerLock lock;
  return configuration_;
}

Configuration HaContext::configuration_for_next() const {
  const LayerLock lock;
  Configuration next = configuration_;
  // Without a name, start makes a new one, so two contexts don't share a made name.
  if (has_made_name_) next.name.clear();
  return next;
}

bool HaContext::is_bootstrap() const noexcept {
  const LayerLock lock;
  return configuration_.is_bootstrap;
}

void HaContext::set_attribute(const Work& work, const std::string& name, const std::string& value) {
  // Tried on a copy and without LayerLock, which text() takes by way of configuration(). A refusal
  // leaves the real settings as they were.
  Configuration tried = configuration();
  ha::set_attribute(work, tried, name, value, text());  // may be refused, which is traced
  {
    const LayerLock lock;
    // Applied to the settings themselves instead of storing the copy, which would undo what
    // another thread has changed since it was taken.
    ha::set_attribute(work, configuration_, name, value);
  }
  if (is_running()) pass_on_configuration();
}

void HaContext::pass_on_configuration() {
  worker_->post([this](HaCore& core, Millis) {
    // Read when the task runs, not when it is posted, so the last of several tasks brings the
    // newest settings, whatever the order of posting.
    const Configuration now = configuration();
    core.home().name = now.name;
    core.home().is_bootstrap = now.is_bootstrap;
    core.home().timers = paced(now.timers);
  });
}

// ---- Requests

std::shared_ptr<HaEndpoint> HaContext::make_endpoint(Work& work, const Site& site, HaOwner owner,
                                                     uint32_t flags) {
  if (!is_running()) enroll(work);
  const EndpointLimits limits = configuration().timers;
  const auto endpoint = std::make_shared<HaEndpoint>(shared(), site, limits, owner, flags);
  // The request carries the endpoint's id, and take looks the endpoint up by it, so it is entered
  // before the worker hears of it.
  endpoint->enter(work);
  try {
    submit(work, {Request::kEnter, endpoint->id, 0, {}, {}, {}, limits});
  } catch (...) {
    // The worker didn't take it, so entering it is undone.
    endpoint->discard(work);
    throw;
  }
  ZELK_TRACE(work, kFieldHa, 4, "created new ha endp %s", endpoint->text().c_str());
  return endpoint;
}

/// What is cut would be the name of somebody else.
Destination HaContext::fitted(const Work& work, Destination whose) const {
  // A host name of 200 characters passes in bootstrap mode, where 255 are allowed, and is refused
  // with a daemon, where 127 are.
  const size_t most = is_bootstrap() ? kMostName : kMostNameWithDaemon;
  if (whose.host.size() > most || whose.name.size() > most)
    refuse(work, zelkretBadArg, "name too long, host '%s', haName '%s', port '%s', hctx %s",
           whose.host.c_str(), whose.name.c_str(), whose.port.c_str(), text().c_str());
  // A long port is shortened, not refused, so callers have to go on with the port returned here,
  // as resolve does.
  whose.port = short_name(whose.port, kMostPort);
  return whose;
}

std::string HaContext::resolve(const Work& work, const std::string& peer_host, const std::string& given) {
  // Waits for the name service's answer, so it is refused in a callback. Unlike monitor it doesn't
  // start the layer: without a worker the request is refused.
  const std::string port = fitted(work, {peer_host, {}, given}).port;
  std::string name;
  const uint32_t code = ask(
      work,
      [=](NameService& names, const NameService::Resolved& answer) {
        names.resolve(peer_host, port, answer);
      },
      &name);
  if (code) {
    refuse(work, code, "failed to resolve ret %s, host '%s', port '%s', hctx %s", code_text(code).c_str(),
           peer_host.c_str(), port.c_str(), text().c_str());
  }
  ZELK_TRACE(work, kFieldHa, 4, "resolved host '%s', port '%s' to haName '%s', hctx %s", peer_host.c_str(),
             port.c_str(), name.c_str(), text().c_str());
  return name;
}

void HaContext::monitor(const Work& work, const std::string& peer_host, const std::string& name) {
  // Checked before enroll, so a name that doesn't fit won't start the layer. The result isn't
  // needed.
  fitted(work, {peer_host, name, {}});
  if (!is_running()) enroll(work);
  // Nobody waits for the outcome; the caller learns only whether the worker took the task.
  const bool is_posted = worker_->post([=](HaCore& core, Millis now) { core.monitor(peer_host, name, now); });
  if (!is_posted) refuse_as_ended(work);
  ZELK_TRACE(work, kFieldHa, 4, "initiated monitor request host '%s', haName '%s', hctx %s",
             peer_host.c_str(), name.c_str(), text().c_str());
}

void HaContext::abandon(EndpointId endpoint) noexcept {
  // A failure to submit can't leave a noexcept method. take calls this again when an event comes
  // for an endpoint whose object is gone.
  if (worker()) attempt([&] { worker_->submit({Request::kClose, endpoint}); });
}

void HaContext::submit(const Work& work, Request request) {
  // Nothing is entered in open_, so the caller learns only whether the worker took the request.
  if (!worker() || !worker_->submit(std::move(request))) refuse_as_ended(work);
}

void HaContext::submit(const Work& work, Request request, const OpenRequests::Asker& asker) {
  start_request(work, kWorker, asker, [&](RequestId id) {
    // The id exists only once start_request has entered the asker, so it is filled in just before
    // the worker gets the request.
    request.id = id;
    return worker_->submit(std::move(request));
  });
}

uint32_t HaContext::submit_and_wait(const Work& work, Request request) {
  return wait(work, kWorker,
              [&](const OpenRequests::Asker& asker) { submit(work, std::move(request), asker); });
}

uint32_t HaContext::ask(const Work& work, const Question& question, std::string* name) {
  const auto start = [&](RequestId id) {
    const NameService::Resolved answer = [this, id](uint32_t code, const std::string& found) {
      // Whoever takes the entry out of open_ tells the asker. A second answer, or one after
      // worker_ended, finds nothing and is dropped.
      if (const auto asker = open_.take(id)) finish(kDaemon, id, *asker, code, found);
    };
    return worker_->post([this, question, answer](HaCore&, Millis) {
      // The question is put on the worker's thread. If it throws, it is answered here with the
      // failure's code, or the caller would go on waiting.
      const Outcome outcome = attempt([&] { question(*names_, answer); });
      if (outcome.code) answer(outcome.code, {});
    });
  };
  return wait(
      work, kDaemon, [&](const OpenRequests::Asker& asker) { start_request(work, kDaemon, asker, start); },
      name);
}

/// Enters a request and starts it. When there is no worker any more, whoever finds the request still open
/// tells that: this call, or the worker's end.
template <class Start>
void HaContext::start_request(const Work& work, const char* thread, const OpenRequests::Asker& asker,
                              const Start& start) {
  if (!worker()) refuse_as_ended(work, 0, asker.type);
  // Entered before the start, because the answer may come before start returns.
  const RequestId id = open_.put(asker);
  if (asker.answer) asker.answer->request = id;
  ZELK_TRACE(work, kFieldHa, 5, "started client request %p, hendp %s", pointer(id),
             oid_text(asker.endpoint).c_str());
  ZELK_TRACE(work, kFieldHa, 5, "started %s req %p hendp %s", thread, pointer(id),
             oid_text(asker.endpoint).c_str());
  bool is_started;
  try {
    is_started = start(id);
  } catch (...) {
    // The caller learns of this by the exception, so the entry goes, and worker_ended won't tell
    // it again.
    open_.take(id);
    throw;
  }
  if (is_started) {
    // Where somebody waits, wait traces the completion with the real code.
    if (!asker.answer) trace_completed(work, thread, id, zelkretSuccess, asker.endpoint);
    return;
  }
  // Whoever closes an endpoint is told after all else that the worker still tells.
  const bool is_last = asker.type == zelkhaRequestTypeEndpClose;
  // If the entry is gone, worker_ended has answered the asker, and a refusal would tell it twice.
  // The call then returns as if the request had been started.
  if (is_last ? open_.take_after_end(id) : open_.take(id)) refuse_as_ended(work, id, asker.type);
}

void HaContext::refuse_as_ended(const Work& work, RequestId request, uint32_t type) const {
  refuse(work, zelkretDaemonLost, "request failed due to failure in ha threads req %p,req type %d, hctx %s",
         pointer(request), int(type), text().c_str());
}

template <class Start>
uint32_t HaContext::wait(const Work& work, const char* thread, const Start& start, std::string* name) {
  // The answer may have to come from the very thread that a callback would block.
  if (OwnThread::is_current()) refuse(work, zelkretNotSupported, "a callback can't wait for the HA layer");
  Answer answer;
  // Fetched before the start, since finish moves the promise out of the answer, perhaps before
  // start returns.
  std::future<uint32_t> code = answer.code.get_future();
  start({0, 0, 0, &answer});
  {
    const LongWait wait;
    code.wait();
  }
  const uint32_t result = code.get();
  trace_completed(work, thread, answer.request, result, 0);
  // finish writes the name before it fulfils the promise, so it can be read here without a lock.
  if (name) *name = std::move(answer.name);
  return result;
}

void HaContext::finish(const char* thread, RequestId request, const OpenRequests::Asker& asker, uint32_t code,
                       const std::string& name) {
  Work work(*context().library);
  if (Answer* const answer = asker.answer) {
    ZELK_TRACE(work, kFieldHa, 4, "%s completing req %p, hctx %s", thread, pointer(request), text().c_str());
    // If there is no memory for the name, the caller gets that code, not a success with an empty
    // name. It has to be answered in either case.
    const Outcome outcome = attempt([&] { answer->name = name; });
    std::promise<uint32_t> promise = std::move(answer->code);  // the answer goes as soon as its owner is told
    return promise.set_value(outcome.code ? outcome.code : code);
  }
  // The endpoint may be gone by now. Then nobody is told, and only the trace below remains.
  if (const Use use = ObjectTable::find(asker.endpoint)) {
    auto& endpoint = static_cast<HaEndpoint&>(*use.get());
    if (work.library->wants(kFieldHa, 4) && endpoint.has_callback())
      ZELK_TRACE(work, kFieldHa, 4, "%s triggering client callback for req %p, hctx %s, hendp %s", thread,
                 pointer(request), text().c_str(), endpoint.text().c_str());
    endpoint.finish(work, asker.type, asker.cookie, code);
  }
  ZELK_TRACE(work, kFieldHa, 4, "%s completing async client req %p, hctx %s", thread, pointer(request),
             text().c_str());
}

// ---- The worker's

void HaContext::take(const Event& event) {
  const Use use = ObjectTable::find(event.endpoint);
  auto* const endpoint = static_cast<HaEndpoint*>(use.get());
  const Endpoint* const inner = worker_->core().find(event.endpoint);
  // Done before anybody is told, so a callback already finds the endpoint connected.
  if (event.type == Event::kConnect && event.code == zelkretSuccess && endpoint && inner)
    endpoint->set_connected(*inner);
  // An event that answers a request goes to its asker through finish and ends here. The entry
  // leaves open_ after the asker has been told.
  if (event.request != 0) {
    if (const auto asker = open_.find(event.request)) finish(kWorker, event.request, *asker, event.code);
    open_.take(event.request);
    return;
  }
  Work work(*context().library);
  if (event.type == Event::kAccept) return offer(work, endpoint, event);
  if (event.type == Event::kClosed) {
    // An endpoint that its owner has closed needs nothing more.
    if (endpoint && !endpoint->is_closed()) endpoint->discard(work);
    return;
  }
  if (!endpoint) return abandon(event.endpoint);  // in case that there was no memory to do it before
  // Received data is passed on even then. Other events of an endpoint whose group was destroyed
  // are only traced, a send as such and the rest as a disconnect.
  const auto dead_group = event.type == Event::kReceive ? nullptr : endpoint->destroyed_group();
  if (dead_group) {
    const MessageType type = event.type == Event::kSend ? MessageType::send : MessageType::disconnect;
    ZELK_TRACE(work, kFieldHaUpper, 4, "discarding request on destroyed hgroup %s, hendp %s umsg %s",
               dead_group->text().c_str(), endpoint->text().c_str(),
               message_type_text(uint32_t(type)).c_str());
    return;
  }

  zelkhaCbInfo info{};
  put(info.addr, sizeof info.addr, event.sender);
  // Passed on unchanged, so the values of the event types have to agree with the request types
  // that callbacks know.
  info.reqType = event.type;
  info.ret = event.code;
  info.len = uint32_t(event.data().size());
  // Points into the event, so it holds no longer than the event does.
  info.data = event.data().data();
  info.checksum = event.checksum;
  info.seq = event.sequence;
  endpoint->tell(work, 0, info);
}

/// Tells a listener of a connection. If nobody wants it, the peer learns that.
void HaContext::offer(Work& work, HaEndpoint* listener, const Event& event) {
  const Use use = ObjectTable::find(event.accepted);
  if (!use) return;
  auto& accepted = static_cast<HaEndpoint&>(*use.get());
  // Set before the listener is told, since its callback may use the accepted endpoint at once.
  if (const Endpoint* const inner = worker_->core().find(event.accepted)) accepted.set_connected(*inner);
  zelkhaCbInfo info{};
  info.reqType = zelkhaRequestTypeAccept;
  info.endpId = accepted.id;
  info.checksum = event.checksum;
  // The connection is unwanted if the listener is gone, has no group for connections, or its tell
  // answers false.
  const bool is_wanted = listener && listener->group_for_connections() && listener->tell(work, 0, info);
  if (!is_wanted) accepted.discard(work);
}

EndpointId HaContext::accept(EndpointId listener) {
  Work work(*context().library);
  std::shared_ptr<HaEndpoint> accepted;
  const Outcome outcome = attempt([&] {
    const Use use = ObjectTable::find(listener);
    const auto* const endpoint = static_cast<const HaEndpoint*>(use.get());
    const auto group = endpoint ? endpoint->group_for_connections() : nullptr;
    if (!group) return;
    accepted = std::make_shared<HaEndpoint>(shared(), Site::here(), configuration().timers);
    accepted->enter(work);
    // Joins the listener's group that was found above.
    accepted->join(work, group);
  });
  // Without a group, or if making the endpoint failed, the answer is 0. An endpoint that was made
  // but couldn't enter or join is discarded, and the answer is 0 as well.
  if (!accepted || !outcome.code) return accepted ? accepted->id : 0;
  accepted->discard(work);
  return 0;
}

void HaContext::carry_out(const Errand& errand) {
  if (!has_names_) return errands_.push_back(errand);
  // The task posted by start may not have run yet. What was put aside goes first, so errands keep
  // their order.
  run_errands();
  names_->carry_out(errand);
}

void HaContext::run_errands() {
  // An errand leaves the queue only after it was carried out, so one that throws is still the
  // first.
  for (; !errands_.empty(); errands_.pop_front()) names_->carry_out(errands_.front());
}

void HaContext::worker_ended() {
  // Requests left open get this code, except those that close an endpoint, which get
  // zelkretDaemonLost in either case.
  const uint32_t code = is_daemon_lost_ ? zelkretDaemonLost : zelkretProtocolFailed;
  open_.end([&](RequestId request, const OpenRequests::Asker& asker) {
    const bool is_close = asker.type == zelkhaRequestTypeEndpClose;
    // Each is tried by itself, so a failure with one doesn't keep the others from being told.
    attempt([&] { finish(kWorker, request, asker, is_close ? uint32_t(zelkretDaemonLost) : code); });
  });
}

// ---- Texts

const ObjectKind& HaContext::kind() const {
  static constexpr ObjectKind kKind{kName, "zelkHCtx", zelktypeContext};
  return kKind;
}

uint32_t HaContext::flags_word() const {
  constexpr uint32_t kRegistered = 1, kBootstrap = 2, kDaemonLost = 8, kBroadcast = 0x20, kMulticast = 0x40,
                     kInvalid = 0x4000, kRegistering = 0x8000;
  // A running bootstrap layer with broadcast and multicast gives 1 + 2 + 0x20 + 0x40 = 0x63, and
  // one that is starting has 0x4000 + 0x8000 = 0xc000 set.
  uint32_t word = stage_ == kRunning ? kRegistered : 0;
  if (stage_ == kStarting) word |= kInvalid | kRegistering;
  if (stage_ == kFailed) word |= kInvalid;
  if (configuration().is_bootstrap) word |= kBootstrap;
  if (is_daemon_lost_) word |= kDaemonLost;
  // start fills in gathering_ before it makes the worker, so it is read only when there is one.
  if (started_worker() && gathering_.uses_broadcast) word |= kBroadcast;
  if (started_worker() && !gathering_.groups.empty()) word |= kMulticast;
  return word;
}

std::string HaContext::text() const {
  // Null before the layer has a worker; the id is then empty and the counts are 0.
  const Worker* const worker = started_worker();
  return format(
      "%p [%s] { %s : host '%s', name '%s', luid '%s', numNode %u, numInf %u, usrFlags 0x%x, flags 0x%x }",
      static_cast<const void*>(this), oid_text(id).c_str(), kName, host.c_str(), configuration().name.c_str(),
      worker ? id_text(worker->own_id()).c_str() : "",
      worker ? std::min(worker->counts().peers.load(), kMostCounted) : 0,
      worker ? worker->counts().interfaces.load() : 0, user_flags_, flags_word());
}

void HaContext::dump(Work& work, uint32_t dump_flags) {
  Object::dump(work, dump_flags);
  // Stands in for the counts when there is no worker. It is static, so the reference below holds.
  static const Worker::Counts none;
  const Worker* const worker = started_worker();
  const Worker::Counts& counts = worker ? worker->counts() : none;
  dump_line(work, "-- OBJECT zelkhaContext --");
  dump_line(work, "host       : %s", host.c_str());
  dump_line(work, "name       : %s", configuration().name.c_str());
  // Capped like the number of nodes: 250 endpoints are shown as 100. The number of interfaces
  // isn't capped.
  const uint32_t endpoints = std::min(counts.endpoints.load(), kMostCounted);
  dump_line(work, "numNode    : %u", std::min(counts.peers.load(), kMostCounted));
  dump_line(work, "numInf     : %u", counts.interfaces.load());
  dump_line(work, "numEndp    : %u", endpoints);
  dump_line(work, "numDeadEndp: 0");  // a closed endpoint goes at once
  // An endpoint has at most one connection, so the same number serves for both.
  dump_line(work, "numConn    : %u", endpoints);
  dump_line(work, "dying      : %s", stage_ >= kEnding ? "true" : "false");
  dump_line(work, "infUpdated: false");  // news of interfaces is taken at once
  dump_line(work, "usrFlags   : 0x%x", user_flags_);
  dump_line(work, "flags      : 0x%x", flags_word());
}

}  // namespace qvx::zelk::ha
