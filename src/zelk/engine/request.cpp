#include "zelk/engine/request.h"

#include <algorithm>

#include "platform/text.h"
#include "zelk/core/failure.h"
#include "zelk/core/names.h"
#include "zelk/core/trace.h"
#include "zelk/engine/endpoint.h"

namespace qvx::zelk {

uint32_t Request::kind() const {
  switch (type) {
    case RequestType::send:
      return ZELK_WAIT_SENDS;
    case RequestType::receive:
      return ZELK_WAIT_RECEIVES;
    case RequestType::connect:
      return ZELK_WAIT_CONNECTS;
    case RequestType::accept:
      return ZELK_WAIT_ACCEPTS;
    case RequestType::accept_link:
      return 0;
  }
  return 0;
}

void Request::add_header(std::string_view header) {
  if (header.size() > headers_.size() - header_size)
    throw Failure(zelkretProtocolFailed, "too many modules add headers");
  header_size += uint32_t(header.size());
  header.copy(headers_.end() - header_size, header.size());
}

uint32_t Request::shown_flags() const {
  constexpr uint32_t kShown[] = {0, 1, 2, 4, 4};
  return kShown[uint32_t(state)] | (is_internal() ? 0x20 : 0);
}

void Asker::Answer::operator()(Work& work, Endpoint& endpoint) const {
  Request* const asking = endpoint.find_request(number);
  if (!asking) return;
  asking->moved = moved;
  zelkRequestMarkReadyF(work, *asking, code, error);
}

Asker::Asker(const Request& request) : endpoint_(request.endpoint.id) {
  action_.emplace_back(Answer{request.number});
}

void Asker::answer(uint32_t code, int error, uint32_t moved) noexcept {
  if (action_.empty()) return;
  auto& prepared = *action_.front().target<Answer>();
  prepared = {prepared.number, code, error, moved};
  if (const Use use = ObjectTable::find(endpoint_)) static_cast<Endpoint&>(*use.get()).entrust(action_);
  action_.clear();
}

std::vector<const Request*> RequestQueue::all() const {
  std::vector<const Request*> requests;
  for (const Request* next = first_; next; next = next->next_) requests.push_back(next);
  return requests;
}

void RequestQueue::push_back(Request& request) {
  remove(request);
  request.queue_ = this;
  request.previous_ = last_;
  (last_ ? last_->next_ : first_) = &request;
  last_ = &request;
}

void RequestQueue::remove(Request& request) {
  RequestQueue* const queue = std::exchange(request.queue_, nullptr);
  if (!queue) return;
  (request.previous_ ? request.previous_->next_ : queue->first_) = request.next_;
  (request.next_ ? request.next_->previous_ : queue->last_) = request.previous_;
  request.previous_ = request.next_ = nullptr;
}

void zelkRequestMarkPendingF(Work& work, Module& module, Request& request) {
  ZELK_TRACE(work, kFieldGeneral, 5, "marking request pending req %s", request_text(request).c_str());
  Endpoint& endpoint = request.endpoint;
  request.holder = &module;
  endpoint.move(request, Request::State::pending, endpoint.pending_);
}

void zelkRequestMarkReadyF(Work& work, Request& request, uint32_t code, int error) {
  Endpoint& endpoint = request.endpoint;
  request.code = code;
  request.error = error;
  endpoint.move(request, Request::State::ready, endpoint.ready_);
  ZELK_TRACE(work, kFieldGeneral, 5, "marking request ready req %s", request_text(request).c_str());
}

void zelkRequestMarkDoneF(Work& work, Request& request) {
  Endpoint& endpoint = request.endpoint;
  endpoint.move(request, Request::State::done, endpoint.done_);
  ZELK_TRACE(work, kFieldGeneral, 5, "marking request done req %s", request_text(request).c_str());
}

}  // namespace qvx::zelk
