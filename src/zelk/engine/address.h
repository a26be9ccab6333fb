#pragma once

#include "zelk/engine/module.h"

namespace qvx::zelk {

/// A place to bind to or to connect to: "type://host:port".
class Address final : public ModuleObject {
 public:
  static constexpr const char* kName = "zelkAddress";

  enum Flag : uint32_t { kResolved = 1, kStale = 2 };

  struct Name {
    std::string type, host, port;
  };

  Address(Work& work, std::shared_ptr<Context> context, const Site& site, uint32_t creation_flags);

  const ObjectKind& kind() const override;
  std::string text() const override;
  void dump(Work& work, uint32_t dump_flags) override;

  /// Becomes what a resolved address is, at once.
  void copy(Work& work, const Address& model);

  /// Texts for traces read the name without the object's lock, so it has the context's.
  Name name() const;
  void set_name(Name name);

  /// Resolved: the name can't be set any more. Stale: a module below knows a newer one.
  std::atomic<uint32_t> address_flags{0};
  std::atomic<uint32_t> creation_flags;

 private:
  bool end(Work& work, uint32_t destroy_flags) override;

  Name name_;
};

}  // namespace qvx::zelk
