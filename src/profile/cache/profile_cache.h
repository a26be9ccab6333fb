#pragma once

#include <memory>
#include <string>

#include "profile/core/registry_client.h"
#include "qvx/clskiveo_cache.h"

namespace qvx::profile {

/// Keeps the current and the pending profile (CLSKIVEO_CURRENT, CLSKIVEO_PENDING) of each identity. Calls
/// throw Failure, with CLSKIVEO_NO_PROFILE when there is none.
class ProfileCache {
 public:
  static constexpr char kName[] = "clskiveoc";
  virtual ~ProfileCache() = default;

  /// Says whether the cache can be used: if CLSKIVEO_PEGRA_NOSRV, not yet.
  virtual uint32_t open() { return CLSKIVEO_OK; }

  virtual void write(uint32_t identity, uint32_t type, std::string_view text) = 0;
  virtual std::string read(uint32_t identity, uint32_t type) = 0;
  virtual void remove(uint32_t identity, uint32_t type) = 0;
};

/// "peer" or "pa"; null for an identity that has no profiles of its own.
const char* profile_folder(uint32_t identity);

/// Keeps files. Without a directory they lie below the home, those of each identity apart.
class FileCache : public ProfileCache {
 public:
  static constexpr uint32_t kTag = 0xf00dcccc;

  explicit FileCache(const Context& context, std::string directory = {})
      : context_(context), directory_(std::move(directory)) {}

  void write(uint32_t identity, uint32_t type, std::string_view text) override;
  std::string read(uint32_t identity, uint32_t type) override;
  void remove(uint32_t identity, uint32_t type) override;

  std::string directory(uint32_t identity) const;

 private:
  const Context& context_;
  const std::string directory_;
};

class RegistryCache : public ProfileCache {
 public:
  static constexpr uint32_t kTag = 0xf00ddddd;

  RegistryCache(const Context& context, Registry registry) : context_(context), client_(context, registry) {}

  uint32_t open() override { return client_.open(); }
  void write(uint32_t identity, uint32_t type, std::string_view text) override;
  std::string read(uint32_t identity, uint32_t type) override;
  void remove(uint32_t identity, uint32_t type) override;

 private:
  const Context& context_;
  RegistryClient client_;
};

}  // namespace qvx::profile
