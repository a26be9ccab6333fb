#pragma once

#include <optional>

#include "platform/registry/key_store.h"
#include "profile/core/context.h"

namespace qvx::profile {

/// What a registry's refusal means here.
uint32_t status_of_registry(const KeyStoreError& error);

void trace_registry_error(const Context& context, const KeyStore* store, const KeyStoreError* error,
                          const char* call, const char* key);

enum class Registry { cluster, local };

/// A registry that may be out of reach for a while. It is tried again when it's used, at most every three
/// seconds.
class RegistryClient {
 public:
  RegistryClient(const Context& context, Registry registry) : context_(context), registry_(registry) {}

  /// Opens the registry, or answers why that cannot be done now.
  uint32_t open();

  /// Does the work on the registry, which is opened again if need be. Throws Failure; `call` and `key` go to
  /// the trace.
  template <class Work>
  auto use(const char* call, const char* key, const Work& work) {
    for (bool is_first = true;; is_first = false) {
      try {
        return work(store());
      } catch (const KeyStoreError& error) {
        if (is_first && error.trouble() == KeyTrouble::handle_gone) {
          must(open());
          continue;
        }
        trace_registry_error(context_, &*store_, &error, call, key);
        throw Failure(status_of_registry(error));
      }
    }
  }

  const char* name() const { return registry_ == Registry::local ? "NIVET" : "PEGRA"; }

 private:
  const KeyStore& store();

  const Context& context_;
  const Registry registry_;
  std::optional<KeyStore> store_;
  std::optional<uint32_t> last_attempt_;
};

}  // namespace qvx::profile
