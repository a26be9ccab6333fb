#pragma once

#include "profile/core/calls.h"

namespace qvx::profile {

/// What callers hold of a provider: a handle, and the operations of its kind. `Provider` is the interface;
/// each kind of it has a `kTag`, by which a wrong handle is reported.
template <class Handle, class Provider>
class ProviderHandle {
 public:
  /// A provider of that kind, kept alive; any other ends the process.
  template <class Kind>
  static std::pair<std::shared_ptr<ProviderHandle>, Kind*> look_up(const Handle* handle) {
    constexpr uint32_t kAlive = 0xc0debeef;
    auto found = HandleTable<Handle, ProviderHandle>::only().find(handle);
    auto* const provider = found ? dynamic_cast<Kind*>(found->provider_.get()) : nullptr;
    clsuassertmsg(provider != nullptr, "invalid %s context tag %x-%x", Provider::kName, kAlive, Kind::kTag);
    return {std::move(found), provider};
  }

  /// Does the work of an exported function or operation on a provider and its context.
  template <class Kind, class Work>
  static uint32_t use(const Handle* handle, const char* function, const Work& work) {
    const auto found = look_up<Kind>(handle);
    const Context& context = *found.first->context_;
    return traced(context, function, [&] { return work(*found.second, context); });
  }

  /// An operation without effect: providers trace as their context does.
  template <class Kind>
  static uint32_t set_trace_level(Handle* handle, uint32_t) {
    look_up<Kind>(handle);
    return CLSKIVEO_OK;
  }

  template <class Kind>
  static uint32_t end(Handle* handle) {
    look_up<Kind>(handle);
    HandleTable<Handle, ProviderHandle>::only().remove(handle);
    return CLSKIVEO_OK;
  }

  /// Hands out a provider that `make` makes, and its operations. One that cannot be used yet (`later`) is
  /// handed out too.
  template <class Operations, class Make>
  static uint32_t open(clskiveocx* owner, const char* function, const Operations& kind_operations,
                       uint32_t later, const Operations** operations, Handle** handle, const Make& make) {
    *operations = nullptr;
    *handle = nullptr;
    const auto context = profile::look_up<Context>(owner);
    return traced(*context, function, [&] {
      auto provider = make(*context);
      const uint32_t status = provider->open();
      if (status != later) must(status);
      *handle = HandleTable<Handle, ProviderHandle>::only().add(
          std::make_shared<ProviderHandle>(context, std::move(provider)));
      *operations = &kind_operations;
      return status;
    });
  }

  ProviderHandle(std::shared_ptr<Context> context, std::unique_ptr<Provider> provider)
      : context_(std::move(context)), provider_(std::move(provider)) {}

 private:
  const std::shared_ptr<Context> context_;
  const std::unique_ptr<Provider> provider_;
};

}  // namespace qvx::profile
