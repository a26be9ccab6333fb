#include "profile/cache/caches.h"

#include <algorithm>

namespace qvx::profile {

std::string Caches::read(uint32_t type) {
  ProfileCache* const all[] = {&cluster_, &local_, &files_};
  // A cache has none, or can't be opened now and is tried again in three seconds.
  constexpr uint32_t kAskOthers[] = {CLSKIVEO_NO_PROFILE, CLSKIVEO_BAD_PROFILE, CLSKIVEO_PEGRA_NOSRV,
                                     CLSKIVEO_PEGRA_REINIT};
  const std::lock_guard lock(mutex_);
  uint32_t status = CLSKIVEO_ERR;
  for (ProfileCache* const cache : all) {
    try {
      std::string text = cache->read(context_.identity, type);
      return text.substr(0, text.find('\0'));  // files may hold the zero byte, too
    } catch (const Failure& failure) {
      status = failure.status;
    }
    if (std::ranges::find(kAskOthers, status) == std::end(kAskOthers)) break;
  }
  throw Failure(status);
}

}  // namespace qvx::profile
