#include "css/synchronization_daemon.h"

#include <gtest/gtest.h>

#include <cstdlib>

#include "qvx/zelk.h"
#include "qvx/zelk_attribute.h"
#include "support/short_of_memory.h"

namespace qvx::css {
namespace {

constexpr uint32_t kFlags = ZELK_SHARED | ZELK_AUTHENTICATED | ZELK_POSTABLE;

void must_work(uint32_t result, const char* what) {
  if (result != 0) throw std::runtime_error(std::string(what) + ": " + zelkretTranslate(result));
}

std::string grant() { return Bytes::reply(2, 60).u32(56, 1); }

}  // namespace

SynchronizationDaemon::SynchronizationDaemon() {
  must_work(zelkInitializeF(ZELK_HERE, nullptr, ZELK_THREADED), "zelkInitializeF");
  must_work(zelkContextF(ZELK_HERE, &context_, 0), "zelkContextF");
  const char* const name = "clsc://(ADDRESS=(PROTOCOL=tcp)(HOST=127.0.0.1))";
  must_work(zelkEndpointF(ZELK_HERE, context_, &listener_, name, kFlags), "zelkEndpointF");
  must_work(zelkListenF(ZELK_HERE, listener_, 0), "zelkListenF");
  char port[16] = "";
  must_work(zelkGetAttributeStringF(ZELK_HERE, listener_, "port", port, sizeof port, nullptr, 0), "port");
  ::setenv("QVX_VOREL_BASEPORT", std::to_string(std::stoi(port) - 100).c_str(), 1);
  must_work(zelkContainerF(ZELK_HERE, context_, &all_, ZELK_POSTABLE), "zelkContainerF");
  must_work(zelkAssociateF(ZELK_HERE, all_, listener_, 0), "zelkAssociateF");
  thread_ = std::thread([this] { serve(); });
}

SynchronizationDaemon::~SynchronizationDaemon() {
  is_stopping_ = true;
  zelkPostF(ZELK_HERE, all_, 0);
  thread_.join();
  zelkDestroyF(ZELK_HERE, context_, ZELK_DESTROY_MEMBERS);
  zelkShutdownF(ZELK_HERE, 0);
}

void SynchronizationDaemon::serve() {
  const EnoughMemory enough;
  while (!is_stopping_) {
    zelkreqinfo event{};
    uint32_t count = 0;
    if (zelkWaitF(ZELK_HERE, all_, &event, 1, &count, ZELK_INFINITE, 0) != zelkretSuccess || count == 0)
      continue;
    if (event.type == zelkreqtypeAccept && event.ret == zelkretSuccess) {
      ++endpoints_;
      must_work(zelkAssociateF(ZELK_HERE, all_, event.endpA, 0), "zelkAssociateF");
    } else if (event.type == zelkreqtypeRecv && event.ret == zelkretSuccess) {
      answer(event.endp, {static_cast<const char*>(event.buf), event.olen});
      zelkReleaseBufferF(ZELK_HERE, event.buf, 0);
    } else if (event.ret != zelkretSuccess && event.endp != listener_) {
      zelkDestroyF(ZELK_HERE, event.endp, 0);
    }
  }
}

void SynchronizationDaemon::answer(uint64_t endpoint, std::string message) {
  uint16_t type = 0;
  uint32_t kind = 0;
  std::memcpy(&type, message.data() + 4, sizeof type);
  if (message.size() >= 60) std::memcpy(&kind, message.data() + 56, sizeof kind);
  const auto found = answers_.find(type);
  if (found == answers_.end()) return;
  members_ += (type == 6) - (type == 7);
  std::vector<std::string> replies = found->second({0, type, std::move(message)});
  if (type == 6 && kind == 3) replies.push_back(grant());
  for (std::string& reply : replies) {
    EXPECT_EQ(zelkSendSyncF(ZELK_HERE, endpoint, 0, reply.data(), uint32_t(reply.size()), nullptr, 0), 0u);
  }
  if (type == 7) zelkDestroyF(ZELK_HERE, endpoint, 0);  // the client's end is gone without a word
}

}  // namespace qvx::css
