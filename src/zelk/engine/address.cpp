/*
 * Makes, copies and ends addresses; the name is kept behind the context's lock, so that a text can
 * be made while another thread works on the object.
 */
#include "zelk/engine/address.h"

#include "zelk/core/trace.h"
#include "zelk/engine/attempt.h"
#include "zelk/engine/context.h"

namespace qvx::zelk {

Address::Address(Work& work, std::shared_ptr<Context> context, const Site& site, uint32_t creation_flags)
    : ModuleObject(std::move(context), site), creation_flags(creation_flags) {
  start_stack(work, ModuleType::address);
}

void Address::copy(Work& work, const Address& model) {
  creation_flags = model.creation_flags.load();
  copy_stack(work, model);
  // name() gives the lock back before set_name() takes it, so the name passes through a copy.
  set_name(model.name());
  address_flags = model.address_flags.load();
}

Address::Name Address::name() const {
  const Lock guard = context().guard();
  return name_;
}

void Address::set_name(Name name) {
  const Lock guard = context().guard();
  name_ = std::move(name);
}

bool Address::end(Work& work, uint32_t) {
  ZELK_TRACE(work, kFieldGeneral, 4, "destroying addr %s", text().c_str());
  const Outcome outcome = attempt([&] { run<&Operations::destroy>(work, *this); });
  if (outcome.code)
    ZELK_TRACE_CODE(work, kFieldException, 2, outcome.code, "fail to destroy addr %s", text().c_str());
  // Done whatever the modules report: a failed destroy is traced only.
  return true;
}

}  // namespace qvx::zelk
