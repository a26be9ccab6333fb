#include "platform/home.h"

#include "platform/environment.h"
#include "platform/registry/key_store.h"

namespace qvx {

std::optional<std::string> home_from(const char* variable, size_t most) {
  auto home = env(variable, most);
  if (home || !has_more_rights_than_caller()) return home;
  try {
    StoreSetup setup = store_setup(StoreKind::local);
    if (setup.configured && !setup.home.empty() && setup.home.size() <= most) return std::move(setup.home);
  } catch (const KeyStoreError&) {  // then there is none
  }
  return std::nullopt;
}

}  // namespace qvx
