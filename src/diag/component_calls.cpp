#include <algorithm>
#include <new>

#include "diag/components.h"
#include "diag/service.h"

using namespace qvx;

namespace {

/// Makes a change to a component, the default one for null, or to all of them for "allcomp".
template <class Change>
void change(clsdcid* component, Change change) {
  Service* const service = Service::with_components();
  if (!service) return;
  if (!component) component = service->components.standard();
  if (!is_component(component)) return;
  if (component != service->components.all()) return change(*component);
  service->components.for_each(change);
}

void set_switch(clsdcid* component, uint16_t flag, int on) {
  change(component, [=](clsdcid& one) {
    if (on == 1) {
      __atomic_fetch_or(&one.flags, flag, __ATOMIC_RELAXED);
    } else {
      __atomic_fetch_and(&one.flags, uint16_t(~flag), __ATOMIC_RELAXED);
    }
  });
}

}  // namespace

clsdcid* clsdcompreg(const char* description, const char* name, uint64_t buffer_size, uint32_t trace_level,
                     uint32_t log_level, uint64_t caller_value) try {
  Service* const service = Service::with_components();
  if (!service || !name || !*name) return nullptr;
  return service->components.add(description, name, buffer_size, {trace_level, log_level}, caller_value);
} catch (const std::bad_alloc&) {
  return nullptr;
}

void clsdcompunreg(clsdcid*) {}

clsdcid* clsdgetcompid(const char* name) {
  Service* const service = Service::with_components();
  return service && name ? service->components.find(name) : nullptr;
}

clsdcid* clsdallcomp(void) {
  Service* const service = Service::with_components();
  return service ? service->components.all() : nullptr;
}

int32_t clsdget_complist(const char** names, uint32_t* count) {
  Service* const service = Service::with_components();
  if (!service) return -1;
  const uint32_t room = std::exchange(*count, 0);
  service->components.for_each([&](const clsdcid& component) {
    if (*count < room) names[*count] = component.name;
    ++*count;
  });
  return *count > room ? 3 : 0;
}

uint32_t clsdget_regcomp(void) {
  uint32_t count = 0;
  if (Service* const service = Service::with_components()) {
    service->components.for_each([&](const clsdcid&) { ++count; });
  }
  return count;
}

void clsdset_log(clsdcid* component, int on) { set_switch(component, CLSD_COMPONENT_LOG, on); }
void clsdset_trace(clsdcid* component, int on) { set_switch(component, CLSD_COMPONENT_TRACE, on); }
void clsdset_archive(clsdcid* component, int on) { set_switch(component, CLSD_COMPONENT_ARCHIVE, on); }

void clsdset_loglvl(clsdcid* component, uint32_t level) {
  change(component, [=](clsdcid& one) {
    const uint32_t log = load(one.log_level), buffer = load(one.buffer_level);
    const uint32_t distance = buffer > log ? buffer - log : 0;
    store(one.log_level, level);
    store(one.buffer_level, level > UINT32_MAX - distance ? UINT32_MAX : level + distance);
  });
}

void clsdset_buflvl(clsdcid* component, uint32_t level) {
  Service* const service = Service::with_components();
  if (!service) return;
  const clsdcid* const source = component ? component : service->components.standard();
  const uint32_t buffer_level = std::max(load(source->log_level), level);
  change(component, [=](clsdcid& one) { store(one.buffer_level, buffer_level); });
}

void clsdset_tracelvl(clsdcid* component, uint16_t level) {
  change(component, [=](clsdcid& one) { store(one.trace_level, level); });
}

void clsdset_msglvl(uint32_t level) {
  change(nullptr, [=](clsdcid& one) { store(one.log_level, level); });
}

void clsdset_trcbufsize(clsdcid* component, uint32_t size) {
  Service* const service = Service::with_components();
  if (!service) return;
  const uint64_t bytes = trace_buffer_size(size);
  if (component == service->components.all() && !Service::in_settings()) {
    store(component->trace_buffer_size, bytes);
  } else {
    change(component, [=](clsdcid& one) { store(one.trace_buffer_size, bytes); });
  }
}

int32_t clsddefds(void) { return 0; }
int32_t clsdnewstate(void) { return 0; }
void clsdchngstate(void) {}
void clsddmpprc(void) {}
