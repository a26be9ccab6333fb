#pragma once

#include "rd/identifier.h"
#include "rd/provider.h"

namespace qvx::rd {

/// What stands behind an rdoi.
struct Instance {
  using Handle = rdoi;
  static constexpr char kNull[] = "FILE:rdoi LINE:146 ID:OI is null";
  static constexpr char kInvalid[] = "OI is corrupt.";

  /// What a provider does for the operation.
  struct Part {
    Provider* provider;
    std::shared_ptr<ProviderObject> object;
    uint32_t state;
  };

  /// A provider takes the operation on.
  void rdoi_SetOperated(Provider& provider, std::shared_ptr<ProviderObject> object);
  void rdoi_SetWorked();

  /// Reports a result. Without `provider` the state stays as it is. The answer is the callback's.
  uint32_t rdoi_Complete(Identifier* found, const Provider* provider, const char* text, uint32_t new_state,
                         bool no_callback);

  Context* context;
  rdsi* identifier;
  rdoi_callback callback;
  void* user;
  uint32_t operation;
  rdoi* handle = nullptr;
  Element* own = nullptr;  // in the context's list of instances
  std::vector<Part> parts = {};
  uint32_t state = RDRET_INUSE;
  bool in_callback = false, completed = false;
  uint32_t operated_time = 0, first_work_time = 0, last_callback_time = 0, time_to_live = 0;
};

const char* operation_name(uint32_t operation);

/// Ends an instance, given by its element, whatever it is doing.
void forget_instance(Element& element);

}  // namespace qvx::rd
