#include "rd/instance.h"

#include <algorithm>

namespace qvx::rd {
namespace {

using Instances = HandleTable<rdoi, Instance>;

constexpr const char* kOperations[] = {
    "RDOP_INV",           "REGISTER",     "UNREGISTER",   "CONFIRM",
    "FIND_SERVICE_TYPES", "FIND_SERVERS", "FIND_DETAILS", "added a RDOP code in rd but not in rdop_decode"};

bool is_operation(uint32_t operation) { return operation >= RDOP_REGISTER && operation <= RDOP_FIND_DETAILS; }

/// Null when there is no identifier or no such operation, which is recorded.
std::shared_ptr<Instance> make_instance(Context& context, uint32_t operation, rdsi* identifier,
                                        rdoi_callback callback, void* user) {
  constexpr char kFunction[] = "rdoi_Create";
  std::shared_ptr<Instance> instance;
  if (!identifier) {
    context.record(kFunction, RDRET_BAD_SERVICE_INSTANCE);
  } else if (!is_operation(operation)) {
    context.record(kFunction, RDRET_INVALID_OPERATION, int64_t{operation});
  } else {
    instance.reset(new Instance{&context, identifier, callback, user, operation});
    instance->handle = Instances::only().add(instance);
    instance->own =
        &add_element(context, {.type = RDLET_PTR, .user = 2, .pointer = instance->handle}, context.instances);
  }
  context.trace(kFunction, 5, "%p\n", static_cast<void*>(instance ? instance->handle : nullptr));
  return instance;
}

void destroy(Instance& instance) {
  Context& context = *instance.context;
  context.trace("rdoi_Destroy", 5, "%p\n", static_cast<void*>(instance.handle));
  Errors errors = context.take_errors();
  while (!instance.parts.empty()) {
    const Instance::Part part = instance.parts.front();
    instance.parts.erase(instance.parts.begin());
    part.provider->release(*part.object);
  }
  remove(*instance.own);
  destroy(*instance.own);
  context.put_back(std::move(errors));
  Instances::only().remove(instance.handle);
}

uint32_t start(rd_cx* handle, rdsi* identifier, uint32_t operation, rdoi_callback callback, void* user,
               rdoi** out) {
  return entry(handle, 0, true, nullptr, [&](Context& context) -> uint32_t {
    constexpr char kFunction[] = "rd_ProcessOperationRetval";
    *out = nullptr;
    const auto instance = make_instance(context, operation, identifier, callback, user);
    uint32_t result = RDRET_ERR;
    std::string text = "[any]";
    if (instance) {
      const auto asked = look_up<Identifier>(identifier);
      text = asked->text_or(RDSIT_ORIGURL, "[any]");
      result = rdp_Operate(context, *asked, operation, *instance);
      if (result == RDRET_OK) {
        *out = instance->handle;
        return RDRET_OK;
      }
      destroy(*instance);
    }
    if (!is_operation(operation)) context.stop(kFunction, "Invalid operation type: %u\n", operation);
    clskThrRecordCode("ruvo", "RDE", kFunction, kFunction, 55 + operation, 1, CLSK_ZSTR, text.c_str());
    return result;
  });
}

}  // namespace

const char* operation_name(uint32_t operation) {
  return operation < std::size(kOperations) ? kOperations[operation] : "";
}

void forget_instance(Element& element) { destroy(*look_up<Instance>(static_cast<rdoi*>(element.pointer))); }

void Instance::rdoi_SetOperated(Provider& provider, std::shared_ptr<ProviderObject> object) {
  parts.push_back({&provider, std::move(object), RDRET_INUSE});
  operated_time = context->clock();
  context->trace("rdoi_Operated", 5, "%u\n", operated_time);
}

void Instance::rdoi_SetWorked() {
  if (first_work_time == 0) first_work_time = context->clock();
  context->trace("rdoi_Worked", 5, "%u\n", first_work_time);
}

uint32_t Instance::rdoi_Complete(Identifier* found, const Provider* provider, const char* text,
                                 uint32_t new_state, bool no_callback) {
  context->clear_errors();
  context->trace("rdoi_Complete", 5, "called\n");
  const uint32_t old_state = state;
  completed = true;
  last_callback_time = context->clock();
  const auto part = std::find_if(parts.begin(), parts.end(),
                                 [&](const Part& part) { return provider && part.provider == provider; });
  if (part != parts.end()) {
    part->state = new_state;
    const bool others_work =
        std::any_of(parts.begin(), parts.end(), [](const Part& part) { return part.state == RDRET_INUSE; });
    const bool waits = new_state == RDRET_OK && state == RDRET_INUSE && others_work;
    const bool has_failed = state != RDRET_INUSE && state != RDRET_OK;
    if (new_state != RDRET_INUSE && !waits && !has_failed) state = new_state;
  }
  if (old_state != RDRET_INUSE || no_callback || !callback || context->caller_has_left) return RDRET_OK;
  if (in_callback) context->stop("rdoi_Complete", "Callback in callback!?\n");

  struct Calling {
    explicit Calling(bool& flag) : flag(flag) { flag = true; }
    ~Calling() { flag = false; }
    bool& flag;
  };
  uint32_t result;
  {
    const Calling calling(in_callback);
    result = callback(user, handle, found ? found->handle : nullptr, text, state, operation);
  }
  if (result == RDRET_OK) return RDRET_OK;
  state = result;
  if (result == RDRET_INUSE) {
    context->trace("rdoi_Complete", 5, "OI callback returned \"in use\"\n");
  } else {
    context->error_line("rdoi_Complete", "callback for instance failed with error %u.\n", result);
  }
  return result;
}

}  // namespace qvx::rd

using namespace qvx;
using namespace qvx::rd;

uint32_t rd_cxRegister(rd_cx* context, rdsi* identifier, uint32_t operation, rdoi_callback callback,
                       void* user, rdoi** instance) {
  look_up<Context>(context)->trace(__func__, 6, "  Op: %u\n", operation);
  return start(context, identifier, operation, callback, user, instance);
}

uint32_t rd_cxFind(rd_cx* context, uint32_t operation, rdsi* identifier, rdoi_callback callback, void* user,
                   rdoi** instance) {
  const auto living = look_up<Context>(context);
  rdsi_check(identifier);
  living->trace(__func__, 3, "Operation: %s\n", operation_name(operation));
  if (living->trace_level() >= 6) rdsi_Show(identifier);
  return start(context, identifier, operation, callback, user, instance);
}

const char* rd_cxGetOpStr(rd_cx* handle, uint32_t operation) {
  look_up<Context>(handle);
  return operation_name(operation);
}

uint32_t rdoi_Destroy(rdoi* handle) {
  if (!handle) return RDRET_OK;
  return with<Instance>(handle, [&](Instance& instance) -> uint32_t {
    if (instance.in_callback) {
      instance.context->error_line("rdoi_Destroy", " ** Destroy from Callback !? ** OI %p\n",
                                   static_cast<void*>(handle));
      return RDRET_INUSE;
    }
    destroy(instance);
    return RDRET_OK;
  });
}

rdoi* rdoi_Create(rd_cx* handle, uint32_t operation, rdsi* identifier, rdoi_callback callback, void* user) {
  return with<Context>(handle, [&](Context& context) {
    const auto instance = make_instance(context, operation, identifier, callback, user);
    return instance ? instance->handle : nullptr;
  });
}

uint32_t rdoi_SetWorked(rdoi* handle, uint32_t) {
  look_up<Instance>(handle)->rdoi_SetWorked();
  return RDRET_OK;
}

uint32_t rdoi_Complete(rdoi* handle, rdsi* found, rdp* provider, const char* text, uint32_t new_state,
                       uint32_t no_callback) {
  return with<Instance>(handle, [&](Instance& instance) {
    const auto result = found ? look_up<Identifier>(found) : nullptr;
    const auto reporter = HandleTable<rdp, Provider>::only().find(provider);
    return instance.rdoi_Complete(result.get(), reporter.get(), text, new_state, no_callback);
  });
}

uint32_t rdoi_SetTTL(rdoi* handle, uint32_t milliseconds) {
  look_up<Instance>(handle)->time_to_live = milliseconds;
  return RDRET_OK;
}
uint32_t rdoi_GetTTL(rdoi* handle, uint32_t* milliseconds) {
  *milliseconds = look_up<Instance>(handle)->time_to_live;
  return RDRET_OK;
}
uint32_t rdoi_GetCreateTime(rdoi* handle, uint32_t* tick) {
  *tick = look_up<Instance>(handle)->operated_time;
  return RDRET_OK;
}
uint32_t rdoi_GetFirstWorkTime(rdoi* handle, uint32_t* tick) {
  *tick = look_up<Instance>(handle)->first_work_time;
  return RDRET_OK;
}
uint32_t rdoi_GetLastCallbackTime(rdoi* handle, uint32_t* tick) {
  *tick = look_up<Instance>(handle)->last_callback_time;
  return RDRET_OK;
}
uint32_t rdoi_GetOp(rdoi* handle, uint32_t* operation) {
  *operation = look_up<Instance>(handle)->operation;
  return RDRET_OK;
}
uint32_t rdoi_GetState(rdoi* handle, uint32_t* state) {
  *state = look_up<Instance>(handle)->state;
  return RDRET_OK;
}
uint32_t rdoi_GetUsrp(rdoi* handle, void** user) {
  *user = look_up<Instance>(handle)->user;
  return RDRET_OK;
}
uint32_t rdoi_GetSI(rdoi* handle, rdsi** identifier) {
  *identifier = look_up<Instance>(handle)->identifier;
  return RDRET_OK;
}
uint32_t rdoi_GetCtx(rdoi* handle, rd_cx** context) {
  *context = look_up<Instance>(handle)->context->handle;
  return RDRET_OK;
}

uint32_t rdoi_IsExpired(rdoi* handle, uint32_t* expired) {
  const auto instance = look_up<Instance>(handle);
  const uint32_t life = instance->time_to_live;
  uint32_t now = 0, end = 0;
  *expired = 0;
  if (life != 0 && instance->first_work_time != 0) {
    const uint32_t last = instance->last_callback_time;
    now = instance->context->clock();
    end = (last != 0 ? last : instance->first_work_time) + life;
    *expired = end - now > life;
  }
  instance->context->trace(__func__, 5, "called, oi expired=%u ttl=%u end=%u cur=%u lastcb=%u\n", *expired,
                           life, end, now, instance->last_callback_time);
  return RDRET_OK;
}

uint32_t rdoi_ServerFound(rdoi* handle) {
  return with<Instance>(handle, [](Instance& instance) -> uint32_t {
    constexpr char kFunction[] = "rdoi_ServerFound";
    Context& context = *instance.context;
    context.trace(kFunction, 6, "completion flag: %u.\n", instance.completed);
    if (instance.completed) {
      context.trace(kFunction, 6, "server was found.\n");
      return RDRET_OK;
    }
    context.trace(kFunction, 6, "server was not found - returning %s-%d\n", "RDE", RDRET_NO_SERVER_FOUND);
    return context.record(kFunction, RDRET_NO_SERVER_FOUND);
  });
}

uint32_t rdoi_GetSourceId(rdoi* handle, uint32_t* source) {
  if (!handle || !source) return RDRET_OK;
  *source = 0xFFFFFFFF;
  return with<Instance>(handle, [&](Instance& instance) {
    constexpr char kFunction[] = "rdoi_GetSourceId";
    void* const address = handle;
    uint32_t result = RDRET_NOTSET;
    if (!instance.in_callback) {
      instance.context->error_line(kFunction, " ** No source outside callback ** OI %p\n", address);
    } else {
      for (size_t i = 0; i < instance.parts.size() && result == RDRET_NOTSET; ++i) {
        result = instance.parts[i].provider->originator(*instance.parts[i].object, *source);
      }
    }
    instance.context->trace(kFunction, 5, "rd OI: %p rv=%s origin=%u\n", address, rdret_ToString(result),
                            *source);
    return result;
  });
}

uint32_t rdoi_Show(rdoi* handle) {
  const auto instance = look_up<Instance>(handle);
  instance->context->trace(__func__, 6, "\nrd OI: %p op=%s state=%s incb=%s\n", static_cast<void*>(handle),
                           operation_name(instance->operation), rdret_ToString(instance->state),
                           instance->in_callback ? "yes" : "no");
  instance->context->trace(__func__, 6, "Showing provider POIs...\n");
  for (const Instance::Part& part : instance->parts) {
    instance->context->trace(__func__, 6, "    %s: %p %s\n", part.provider->name(),
                             static_cast<void*>(part.object.get()), rdret_ToString(part.state));
  }
  return RDRET_OK;
}
