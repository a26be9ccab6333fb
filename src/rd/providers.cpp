#include <algorithm>

#include "platform/immortal.h"
#include "platform/text.h"
#include "rd/dns_sd_provider.h"
#include "rd/identifier.h"
#include "rd/instance.h"
#include "rd/lists.h"
#include "rd/provider.h"
#include "rd/words.h"

namespace qvx::rd {
namespace {

void trace_wildcard(Context& context, const char* function, std::string_view universe) {
  context.trace(function, 4, "wild card match found for universe \"%.*s\".\n", int(universe.size()),
                universe.data());
}

/// The next provider that is ready, or null; `place` is 0 to begin with.
Provider* rdp_GetNextProvider(Context& context, size_t& place) {
  context.trace(__func__, 4, "getting next%s provider\n", " usable");
  while (place < context.providers.size()) {
    Provider& provider = *context.providers[place++];
    const char *const name = provider.name(), *const state = provider.state_name();
    context.trace(__func__, 6, "provider: \"%s\" state: \"%s\"\n", name, state);
    if (provider.state == Provider::State::ok) {
      context.trace(__func__, 6, "found usable provider: \"%s\"\n", name);
      context.trace(__func__, 4, "returning usable provider \"%s\".\n", name);
      return &provider;
    }
    context.trace(__func__, 6, "provider \"%s\" is not usable (state \"%s\") - skipping\n", name, state);
  }
  context.trace(__func__, 6, "no%s provider found.\n", " usable");
  return nullptr;
}

void open(Context& context, const std::shared_ptr<Provider>& provider) {
  constexpr char kFunction[] = "rdp_OpenOne";
  const auto index = static_cast<uint32_t>(context.providers.size());
  provider->handle = HandleTable<rdp, Provider>::only().add(provider);
  context.providers.push_back(provider);
  context.trace(kFunction, 3, "Opening \"%s\" version: %s\n", provider->name(), kVersion.data());
  add_element(context, {.type = RDLET_PTR, .user = index, .pointer = provider->handle},
              context.provider_elements);
  const auto add_names = [&](std::span<const char* const> names, const char* what, List* list) {
    for (const char* name : names) {
      add_element(context,
                  {.type = RDLET_NVPTR, .user = index, .pointer = provider->handle, .pointer_name = name},
                  list);
      context.trace(kFunction, 3, "  added %s '%s'\n", what, name);
    }
  };
  add_names(provider->universes(), "universe", context.universes);
  add_names(provider->protocols(), "protocol", context.protocols);

  provider->state = Provider::State::initializing;
  const bool started = provider->initialise() == RDRET_OK;
  provider->state = started ? Provider::State::ok : Provider::State::failed;
  if (started) return;
  context.trace(kFunction, 0, " setting provider to error state.\n");
  context.trace(kFunction, 4, "provider failed during initialization.\n");
}

/// A provider's answer joins the shortest wait of the ones before it.
uint32_t rdp_GetNextTime(Context& context, const char* name, uint32_t current, uint32_t wanted) {
  context.trace(__func__, 6, "provider \"%s\" wait time: %u. current wait time: %u.\n", name, wanted,
                current);
  if (wanted == 0) context.trace(__func__, 6, "provider \"%s\" wants to be called immediately.\n", name);
  const bool failed = wanted == Provider::kFailedWait;
  if (failed) {
    context.trace(__func__, 6, "provider \"%s\" encountered an error. Setting wait time to %u.\n", name,
                  RD_NO_LIMIT);
  }
  const uint32_t wait = failed ? RD_NO_LIMIT : std::min(current, wanted);
  context.trace(__func__, 6, "new wait time: %u.\n", wait);
  return wait;
}

/// Lets every ready provider work once; the result of the last one. Says whether there was any.
uint32_t work_once(Context& context, const char* function, uint32_t& wait, bool& found) {
  uint32_t shared = wait == RD_NO_LIMIT ? 0 : wait;
  uint32_t result = RDRET_OK;
  wait = RD_NO_LIMIT;
  found = false;
  for (size_t place = 0; Provider* provider = rdp_GetNextProvider(context, place);) {
    const char* const name = provider->name();
    found = true;
    context.trace(function, 6, "calling provider \"%s\"\n", name);
    result = provider->work(shared);
    if (result != RDRET_OK) {
      constexpr char kFailed[] = "work function for \"%s\" failed with %s-%05u.\n";
      context.error_line(function, kFailed, name, "RDE", result);
      context.trace(function, 6, kFailed, name, "RDE", result);
    }
    wait = rdp_GetNextTime(context, name, wait, shared);
  }
  return result;
}

// Made when the library is loaded: a process that is forked while a thread makes it would wait for ever.
Immortal<std::vector<MakeProvider>> providers(1, make_dns_sd_provider);

}  // namespace

const char* Provider::state_name() const {
  switch (state) {
    case State::before:
      return "before initialization";
    case State::initializing:
      return "initializing";
    case State::ok:
      return "OK";
    case State::failed:
      return "failed in initialization";
  }
  stop_process(format("INVALID PROVIDER STATE: 0x%x", static_cast<unsigned>(state)));
}

bool Provider::serves(std::string_view universe) const {
  constexpr char kFunction[] = "rdp_DoesUniverse";
  if (names(universe)) {
    context_.trace(kFunction, 4, "%s: specific universe match succeeded.\n", name());
    return true;
  }
  const bool is_wild = is_wildcard(universe);
  if (is_wild) trace_wildcard(context_, "rdp_MatchWildcard", universe);
  context_.trace(kFunction, 4, "%s: wildcard universe match %s.\n", name(), is_wild ? "succeeded" : "failed");
  return is_wild;
}

bool Provider::names(std::string_view universe) const {
  constexpr char kFunction[] = "rdp_MatchProviderUniverse";
  const std::string text(universe);
  context_.trace(kFunction, 4,
                 "searching for match of universe \"%s\" in supported list of provider \"%s\"\n",
                 text.c_str(), name());
  for (const char* candidate : universes()) {
    context_.trace(kFunction, 6, "matching universe \"%s\" against universe \"%s\" of provider \"%s\"\n",
                   text.c_str(), candidate, name());
    if (!iequals(candidate, universe)) continue;
    context_.trace(kFunction, 4, "found match for universe \"%s\" in universes of provider \"%s\"\n",
                   text.c_str(), name());
    return true;
  }
  context_.trace(kFunction, 4, "no match found for universe \"%s\" in list of provider \"%s\"\n",
                 text.c_str(), name());
  return false;
}

std::vector<MakeProvider>& provider_table() { return *providers; }

bool is_wildcard(std::string_view universe) {
  return iequals(universe, "any") || iequals(universe, "all") || iequals(universe, "service");
}

void rdp_addSpecialUniverses(Context& context) {
  constexpr std::pair<const char*, uint32_t> kSpecial[] = {
      {"service", 0xFFFFFFFF}, {"any", 0xFFFFFFFF}, {"all", 0xFFFFFFFE}};
  for (const auto& [name, user] : kSpecial) {
    add_element(context, {.type = RDLET_NVPTR, .user = user, .pointer_name = name}, context.universes);
  }
}

uint32_t rdp_Initialize(Context& context) {
  for (const MakeProvider make : provider_table()) open(context, make(context));
  if (!context.providers.empty()) return RDRET_OK;
  context.error_line(__func__, "%s", "");
  return context.record(__func__, RDRET_NO_PROVIDERS);
}

void rdp_Terminate(Context& context) {
  for (const auto& provider : context.providers) {
    context.trace(__func__, 6, "Terminating provider \"%s\"\n", provider->name());
    if (provider->state == Provider::State::ok) {
      provider->terminate();
    } else {
      context.trace(__func__, 6, "Provider \"%s\" has no context - skipping\n", provider->name());
    }
    provider->state = Provider::State::before;
    provider->errors.reset();
    HandleTable<rdp, Provider>::only().remove(provider->handle);
  }
  for (List* list : {context.universes, context.protocols, context.provider_elements}) {
    for (Element* element : list->items) element->pointer = nullptr;
  }
}

uint32_t rdp_Operate(Context& context, Identifier& identifier, uint32_t operation, Instance& instance) {
  // A callback's operations don't undo another thread's stop.
  if (!context.working) context.stopped = false;
  if (!context.working && !context.looping) context.loop_stopped = false;
  context.clear_errors();
  const auto& universe = identifier.fields[RDSIT_UNIVERSE];
  uint32_t result = RDRET_OK;
  bool called = false, taken = false;
  for (size_t place = 0; Provider* provider = rdp_GetNextProvider(context, place);) {
    const char* const name = provider->name();
    if (!universe || !provider->serves(*universe)) {
      context.trace(__func__, 6, "provider \"%s\" does not work on universe \"%s\" - skipping\n", name,
                    universe ? universe->c_str() : "");
      continue;
    }
    called = true;
    context.trace(__func__, 3, "validating %s\n", name);
    if (const uint32_t error = provider->validate(identifier, operation)) {
      context.trace(__func__, 3, "%s: validation failed with %s-%05u.\n", name, "RDE", error);
      context.trace(__func__, 6, "validation of provider \"%s\" failed with %s-%05u - skipping\n", name,
                    "RDE", error);
      result = error;
      continue;
    }
    context.trace(__func__, 3, "calling %s\n", name);
    if (const uint32_t error = provider->operate(identifier, operation, instance)) {
      context.trace(__func__, 3, "%s: operate failed with %s-%05u.\n", name, "RDE", error);
      result = error;
      continue;
    }
    taken = true;
  }
  if (taken) return RDRET_OK;
  if (called) return result;
  // Nobody was there to take it on.
  if (!universe) return context.record(__func__, RDRET_NO_UNIVERSE_SPECIFIED);
  if (is_wildcard(*universe)) return context.record(__func__, RDRET_NO_PROVIDERS);
  Provider* none;
  return context.record(__func__, rdp_FindProvider(context, *universe, &none), *universe);
}

uint32_t rdp_Work(Context& context, bool& found, uint32_t& wait) {
  context.clear_errors();
  return work_once(context, __func__, wait, found);
}

void rdp_Call(Context& context, uint32_t& wait) {
  bool found;
  work_once(context, __func__, wait, found);
}

uint32_t rdp_FindProvider(Context& context, std::string_view universe, Provider** provider) {
  constexpr char kFunction[] = "rdp_MatchAvailableUniverses";
  const std::string text(universe);
  *provider = nullptr;
  context.trace(kFunction, 4, "Looking for provider for universe \"%s\"\n", text.c_str());
  if (is_wildcard(universe)) {
    trace_wildcard(context, kFunction, universe);
    return RDRET_OK;
  }
  context.trace(kFunction, 6, "searching for provider which serves universe: \"%s\"\n", text.c_str());
  uint32_t result = RDRET_NO_PROVIDERS_FOR_UNIVERSE;
  for (const auto& candidate : context.providers) {
    if (!candidate->names(universe)) continue;
    if (candidate->state == Provider::State::ok) {
      *provider = candidate.get();
      context.trace(kFunction, 6, "found OK provider: \"%s\"\n", candidate->name());
      context.trace(kFunction, 4, "found provider \"%s\" for universe \"%s\"\n", candidate->name(),
                    text.c_str());
      return RDRET_OK;
    }
    context.trace(kFunction, 6, "provider \"%s\" in \"%s\" state - ignoring\n", candidate->name(),
                  candidate->state_name());
    result = RDRET_UNIVERSE_INIT_FAILED;
  }
  context.trace(kFunction, 4, "no usable providers found for universe \"%s\" returning %s-%05d.\n",
                text.c_str(), "RDE", int(result));
  return result;
}

}  // namespace qvx::rd

using namespace qvx;
using namespace qvx::rd;

uint32_t rd_cxFindDomains(rd_cx* handle, uint32_t type, rdl** domains) {
  return entry(handle, 67, false, nullptr, [&](Context& context) -> uint32_t {
    constexpr char kFunction[] = "rdp_FindDomains";
    *domains = nullptr;
    if (type != 1 && type != 2) return context.record(kFunction, RDRET_BAD_DOMAIN_TYPE, int64_t{type});
    List* list = make_list(context, type == 1 ? "browse domains" : "register domains", nullptr, nullptr);
    uint32_t result = RDRET_OK;
    bool found = false;
    for (size_t place = 0; Provider* provider = rdp_GetNextProvider(context, place);) {
      context.trace(kFunction, 4, "Finding domains for \"%s\"\n", provider->name());
      const uint32_t error = provider->find_domains(type, *list);
      if (error == RDRET_OK) {
        found = true;
      } else {
        context.trace(kFunction, 4, "Finding domains for \"%s\" failed with error %d\n", provider->name(),
                      int(error));
        result = error;
      }
    }
    if (found) {
      *domains = list->handle;
      return RDRET_OK;
    }
    destroy(*list);
    return result == RDRET_OK ? result : context.record(kFunction, result);
  });
}

uint32_t rd_cxGetProviderByUniverse(rd_cx* handle, const char* universe, rdp** provider) {
  return entry(handle, 64, true, universe, [&](Context& context) -> uint32_t {
    for (const Element* element : context.universes->items) {
      if (!iequals(element->name(), universe)) continue;
      *provider = static_cast<rdp*>(element->pointer);
      return RDRET_OK;
    }
    return context.record("rdp_GetProviderByUniverse", RDRET_PROVIDER_NOT_FOUND, universe);
  });
}

uint32_t rd_cxValidateUniverse(rd_cx* handle, const rdtext* universe, uint32_t record) {
  return with<Context>(handle, [&](Context& context) {
    const std::string text(universe->text, universe->length);
    context.clear_errors();
    Provider* provider;
    const uint32_t result = rdp_FindProvider(context, text, &provider);
    if (record != 1 || result == RDRET_OK) return result;
    if (!(context.flags & RD_THROW)) return context.record("rd_cxValidateUniverse", result, text);
    return context.rd_vProcessRetval(result, true, result, text.c_str());
  });
}

uint32_t rdp_GetPropertyList(rdp* handle, rdl** properties) {
  return with<Provider>(handle, [&](Provider& provider) {
    *properties = provider.properties().handle;
    return uint32_t{RDRET_OK};
  });
}

uint32_t rdp_GetProperty(rdp* handle, const char* name, char** value) {
  *value = nullptr;
  return with<Provider>(handle, [&](Provider& provider) {
    const List& list = provider.properties();
    for (const Element* element : list.items) {
      if (!iequals(element->name(), name)) continue;
      *value = list.context->copy(static_cast<const rdproperty*>(element->pointer)->value);
      break;
    }
    return uint32_t{RDRET_OK};
  });
}

uint32_t rd_cxProviderValidateProtocol(rd_cx* handle, const char* protocol, const char* const* supported) {
  if (!protocol) return RDRET_OK;
  std::string names;
  for (; *supported; ++supported) {
    if (iequals(protocol, *supported)) return RDRET_OK;
    names += (names.empty() ? "\"" : " \"") + std::string(*supported) + "\"";
  }
  return with<Context>(handle, [&](Context& context) {
    return context.record("rd_cxProviderValidateProtocol", RDRET_ADDRESS_BAD_PROTOCOL, protocol, names);
  });
}
