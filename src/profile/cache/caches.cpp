#include "profile/cache/caches.h"

#include "profile/core/trace.h"

namespace qvx::profile {

void Caches::open() {
  const std::lock_guard lock(mutex_);
  open_once();
}

void Caches::open_once() {
  if (!caches_.empty()) return;
  std::vector<std::unique_ptr<ProfileCache>> opened;
  for (const Registry registry : {Registry::cluster, Registry::local}) {
    auto cache = std::make_unique<RegistryCache>(context_, registry);
    const uint32_t status = cache->open();
    if (status == CLSKIVEO_IO) throw Failure(status);  // it may hold profiles: the next call tries again
    if (status == CLSKIVEO_OK || status == CLSKIVEO_PEGRA_NOSRV) {
      opened.push_back(std::move(cache));
    } else {
      KIVEO_TRACE_RESULT(context_, 0, status, "Error initializing Kiveo profile cache provider (%s).",
                         registry == Registry::cluster ? "SCP-PEGRA" : "LCP-NIVET");
    }
  }
  opened.push_back(std::make_unique<FileCache>(context_));
  caches_ = std::move(opened);  // all or none, or the next read would miss some
}

std::string Caches::read(uint32_t type) {
  const std::lock_guard lock(mutex_);
  open_once();
  uint32_t status = CLSKIVEO_ERR;
  for (const auto& cache : caches_) {
    try {
      std::string text = cache->read(context_.identity, type);
      return text.substr(0, text.find('\0'));  // files may hold the zero byte, too
    } catch (const Failure& failure) {
      status = failure.status;
    }
    const bool may_be_elsewhere =
        status == CLSKIVEO_NO_PROFILE || status == CLSKIVEO_BAD_PROFILE || status == CLSKIVEO_PEGRA_NOSRV;
    if (!may_be_elsewhere) break;
  }
  throw Failure(status);
}

}  // namespace qvx::profile
