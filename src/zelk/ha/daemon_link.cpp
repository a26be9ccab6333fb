/*
 * Carries records between this process and a daemon over one framed IPC endpoint, within a context
 * and a container of its own. The constructor makes both, connect ties a new endpoint to the
 * container and starts the connection, and wait then turns each completion into one Event. Records
 * on their way stay in sending_ until their completion is seen or the link is closed.
 */
#include "zelk/ha/daemon_link.h"

#include <algorithm>
#include <memory>
#include <utility>

#include "zelk/core/names.h"
#include "zelk/core/trace.h"
#include "zelk/transport/peer.h"

namespace qvx::zelk::ha {
namespace {

void check(const Work& work, uint32_t code, const char* step) {
  if (code != zelkretSuccess) refuse(work, code, "%s", step);
}

void destroy(uint64_t& object) {
  if (object) zelkDestroyF(ZELK_HERE, std::exchange(object, 0), 0);
}

}  // namespace

DaemonLink::DaemonLink(const Work& work) : work_(work) {
  check(work, zelkContextF(ZELK_HERE, &context_, 0), "no context for the daemon link");
  uint64_t container = 0;
  const uint32_t code = zelkContainerF(ZELK_HERE, context_, &container, ZELK_POSTABLE);
  container_ = container;
  // The destructor doesn't run for a constructor that throws, so the context has to go before
  // check throws.
  if (code != zelkretSuccess) destroy(context_);
  check(work, code, "no container for the daemon link");
}

DaemonLink::~DaemonLink() { end(); }

void DaemonLink::end() noexcept {
  close();
  // The member is zero before the container is destroyed, so a later wake finds nothing to post
  // to.
  uint64_t container = container_.exchange(0);
  destroy(container);
  destroy(context_);
}

void DaemonLink::close_copy() const noexcept {
  // Works on a copy of the handle, so context_ itself keeps its value.
  uint64_t context = context_;
  destroy(context);
}

void DaemonLink::close() noexcept {
  destroy(endpoint_);
  is_connected_ = false;
  // Sends under way point into these records, so the endpoint is destroyed first.
  sending_.clear();
}

void DaemonLink::connect(const std::string& address) {
  close();
  check(work_, zelkEndpointF(ZELK_HERE, context_, &endpoint_, "ipc", ZELK_POSTABLE | ZELK_FRAMED),
        "no endpoint for the daemon link");
  check(work_, zelkAssociateF(ZELK_HERE, container_, endpoint_, 0), "no wait for the daemon link");
  ZELK_TRACE(work_, kFieldHaDaemon, 4, "connecting to daemon addr %s", address.c_str());
  uint64_t target = 0;
  check(work_, zelkAddressF(ZELK_HERE, context_, &target, address.c_str(), 0), "no address of the daemon");
  const uint32_t code = zelkConnectF(ZELK_HERE, endpoint_, target, nullptr, 0);
  destroy(target);
  if (code != zelkretSuccess) throw Failure(code, "connection to daemon failed");
}

std::string DaemonLink::text() const {
  const Use use = ObjectTable::find(endpoint_);
  return use ? use.get()->text() : oid_text(endpoint_);
}

uint32_t DaemonLink::send(const DaemonRecord& record) try {
  // A list doesn't move its elements, so the address given to the send holds while others come and
  // go, and sent can find the record by it.
  sending_.push_back(record);
  const uint32_t code =
      zelkSendF(ZELK_HERE, endpoint_, 0, &sending_.back(), sizeof(DaemonRecord), nullptr, 0);
  // A send that didn't start has no completion that would take its record out.
  if (code != zelkretSuccess) sending_.pop_back();
  return code;
} catch (const std::bad_alloc&) {
  return zelkretOutOfMemory;
}

DaemonLink::Event DaemonLink::wait(Deadline deadline) {
  // Nothing that a stranger sends is looked at.
  const uint32_t kinds = is_connected_ ? 0 : ZELK_WAIT_CONNECTS;
  zelkreqinfo record;
  uint32_t count = 0;
  const uint32_t code =
      zelkWaitF(ZELK_HERE, container_, &record, 1, &count, uint32_t(deadline.poll_timeout()), kinds);
  if (code == zelkretTimeout || code == zelkretPosted) return {};
  if (code != zelkretSuccess)
    refuse(work_, code, "failed waiting on container %s", oid_text(container_).c_str());
  switch (record.type) {
    case zelkreqtypeConnect:
      return connected(record.ret);
    case zelkreqtypeSend:
      return sent(record.buf, record.ret);
    case zelkreqtypeRecv:
      return received(record);
    default:
      return {Event::kLost, record.ret};
  }
}

/// Any user can take the daemon's name while it doesn't run.
DaemonLink::Event DaemonLink::connected(uint32_t code) {
  if (code != zelkretSuccess) return {Event::kRefused, code};
  if (!is_trusted_server(endpoint_)) {
    ZELK_TRACE(work_, kFieldHaDaemon, 0, "who listens in the place of the daemon can't be trusted");
    return {Event::kRefused, zelkretConnectionRefused};
  }
  is_connected_ = true;
  return {Event::kConnected};
}

DaemonLink::Event DaemonLink::sent(const void* record, uint32_t code) {
  const auto found =
      std::ranges::find(sending_, record, [](const DaemonRecord& sending) { return &sending; });
  // The record is copied into the event before erase frees it.
  Event event{Event::kSent, code, *found};
  sending_.erase(found);
  return event;
}

DaemonLink::Event DaemonLink::received(const zelkreqinfo& record) {
  if (record.ret != zelkretSuccess) return {Event::kLost, record.ret};
  // The buffer came with the completion and is given back here, even if copying the message
  // throws.
  const std::unique_ptr<void, void (*)(void*)> buffer(
      record.buf, [](void* data) { zelkReleaseBufferF(ZELK_HERE, data, 0); });
  Event event{Event::kReceived};
  event.message.assign(static_cast<const char*>(buffer.get()), record.olen);
  return event;
}

void DaemonLink::wake() const {
  if (const uint64_t container = container_) zelkPostF(ZELK_HERE, container, 0);
}

}  // namespace qvx::zelk::ha
