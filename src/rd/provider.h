#pragma once

#include <span>

#include "rd/context.h"

namespace qvx::rd {

struct Identifier;
struct Instance;

/// What a provider keeps for one operation. Its instance holds it until it is destroyed itself.
struct ProviderObject {
  virtual ~ProviderObject() = default;
};

/// A module that carries operations out, for the universes that it serves. One for each context.
class Provider {
 public:
  using Handle = rdp;
  static constexpr char kNull[] = "FILE:rdp ID:provider is null";
  static constexpr char kInvalid[] = "invalid magic value";
  enum class State : uint32_t { before = 0, initializing = 0x91ed, ok = 0xafcb, failed = 0x3820 };
  static constexpr uint32_t kFailedWait = 0xFFFFFFFF;

  explicit Provider(Context& context) : context_(context) {}
  Provider(const Provider&) = delete;
  virtual ~Provider() = default;

  virtual const char* name() const = 0;
  virtual std::span<const char* const> universes() const = 0;
  virtual std::span<const char* const> protocols() const = 0;

  virtual uint32_t initialise() = 0;

  /// Ends all operations.
  virtual void terminate() = 0;

  /// One pass. `wait` holds the last answer; on return, after how many milliseconds the provider wants to be
  /// called again.
  virtual uint32_t work(uint32_t& wait) = 0;
  virtual uint32_t find_domains(uint32_t type, List& domains) = 0;

  /// Checks an identifier, and may bring it into a standard form.
  virtual uint32_t validate(Identifier& identifier, uint32_t operation) = 0;

  /// Begins an operation and leaves its object with the instance.
  virtual uint32_t operate(Identifier& identifier, uint32_t operation, Instance& instance) = 0;
  virtual void release(ProviderObject& object) = 0;

  /// Where the result that is being reported came from, or RDRET_NOTSET.
  virtual uint32_t originator(const ProviderObject& object, uint32_t& source) const = 0;

  /// Names, each with its rdproperty.
  virtual List& properties() = 0;

  /// Whether the universe is one of the provider's, or one that every provider serves.
  bool serves(std::string_view universe) const;
  bool names(std::string_view universe) const;  ///< only the provider's own
  const char* state_name() const;

  rdp* handle = nullptr;
  State state = State::before;
  Errors errors;

 protected:
  Context& context_;
};

using MakeProvider = std::shared_ptr<Provider> (*)(Context&);

/// Makers of all providers. Tests put their own in.
std::vector<MakeProvider>& provider_table();

/// "any", "all" and "service": every provider serves them.
bool is_wildcard(std::string_view universe);

void rdp_addSpecialUniverses(Context& context);
uint32_t rdp_Initialize(Context& context);
void rdp_Terminate(Context& context);
uint32_t rdp_Operate(Context& context, Identifier& identifier, uint32_t operation, Instance& instance);
uint32_t rdp_Work(Context& context, bool& found, uint32_t& wait);
void rdp_Call(Context& context, uint32_t& wait);
uint32_t rdp_FindProvider(Context& context, std::string_view universe, Provider** provider);

}  // namespace qvx::rd
