#include <cstring>

#include "platform/text.h"
#include "zelk/calls/ha_call.h"

// Attributes of the high-availability layer, and its groups.

using namespace qvx::zelk;
using namespace qvx::zelk::ha;

namespace {

std::string read_attribute(const Work& work, const HaContext& layer, const Object& object,
                           const std::string& name) {
  if (&object == &layer) return attribute(work, layer.configuration(), name, layer.text());
  if (const auto* const endpoint = dynamic_cast<const HaEndpoint*>(&object))
    return attribute(work, layer.host, endpoint->names(), name);
  refuse(work, zelkretFail, "Unrecognized object type %s", object.kind().name);
}

}  // namespace

uint32_t zelkhaSetAttributeStringF(const char* func, const char* file, uint32_t line, uint64_t hctx,
                                   uint64_t obj, const char* name, const char* val, uint32_t len,
                                   uint32_t flags) {
  Call call(__func__, func, file, line, flags);
  Found<HaContext> layer(hctx);
  Found<Object> object(obj);
  return run(
      call, layer, object,
      [&] {
        HA_STARTED(call, "hctx %p, obj %p, name '%s', val %p, len %u", layer.pointer(), object.pointer(),
                   shown(name), static_cast<const void*>(val), len);
        if (object.pointer() != layer.pointer()) {
          read_attribute(call.work, *layer, *object, given(name));  // there may be no such thing
          refuse(call, zelkretFail, "Unrecognized attribute '%s', hctx '%s'", shown(name),
                 layer.text().c_str());
        }
        layer->set_attribute(call.work, given(name), val ? std::string(val, strnlen(val, len)) : "");
      },
      [&] {
        HA_FAILED(call, "failed to setAttribute ctx %s, obj %s, name '%s' flags 0x%x", layer.text().c_str(),
                  object.text().c_str(), shown(name), flags);
      });
}

uint32_t zelkhaGetAttributeStringF(const char* func, const char* file, uint32_t line, uint64_t hctx,
                                   uint64_t obj, const char* name, char* val, uint32_t len, uint32_t* olen,
                                   uint32_t flags) {
  Call call(__func__, func, file, line, flags);
  Found<HaContext> layer(hctx);
  Found<Object> object(obj);
  if (olen) *olen = 0;
  if (val && len > 0) *val = '\0';
  return run(
      call, layer, object,
      [&] {
        HA_STARTED(call, "hctx %p, obj %p, name '%s', val %p, len %u, olen %p", layer.pointer(),
                   object.pointer(), shown(name), static_cast<void*>(val), len, static_cast<void*>(olen));
        const std::string text = read_attribute(call.work, *layer, *object, given(name));
        if (olen) *olen = uint32_t(text.size() + 1);
        if (olen && *olen > len) refuse(call, zelkretMoreData, "not enough buffer for '%s'", shown(name));
        if (val && len > 0) qvx::put(val, len, text);
      },
      [&] {
        HA_FAILED(call, "failed to getAttribute ctx %s, obj %s, name '%s' flags 0x%x", layer.text().c_str(),
                  object.text().c_str(), shown(name), flags);
      });
}

uint32_t zelkhaGroupCreateF(const char* func, const char* file, uint32_t line, uint64_t hctx,
                            uint64_t* hgroup, uint32_t flags) {
  Call call(__func__, func, file, line, flags);
  Found<HaContext> layer(hctx);
  if (hgroup) *hgroup = 0;
  return run(
      call, layer,
      [&] {
        HA_STARTED(call, "hctx %p, flags 0x%x", layer.pointer(), flags);
        check_place(call, hgroup, "NULL hgid not allowed");
        const auto group = std::make_shared<HaGroup>(layer.shared(), call.work.caller);
        group->enter(call.work);
        *hgroup = group->id;
        HA_TRACE(call, 4, "created new ha group %s hgid %u", group->text().c_str(), uint32_t(group->id));
      },
      [&] {
        HA_FAILED(call, "failed to create a new ha group ctx %s, flags 0x%x", layer.text().c_str(), flags);
      });
}

uint32_t zelkhaGroupDestroyF(const char* func, const char* file, uint32_t line, uint64_t hctx,
                             uint64_t hgroup, uint32_t flags) {
  Call call(__func__, func, file, line, flags);
  Found<HaContext> layer(hctx);
  Found<HaGroup> group(hgroup);
  return run(
      call, layer, group,
      [&] {
        HA_STARTED(call, "hctx %p, hgroup %p, flags 0x%x", layer.pointer(), group.pointer(), flags);
        const Locked hold(call.work, *group, call.site(__LINE__));
        zelkInternalDestroy(call.work, *group, flags);
      },
      [&] {
        HA_FAILED(call, "failed to Destroy group ctx %s, group %s, flags 0x%x", layer.text().c_str(),
                  group.text().c_str(), flags);
      });
}

uint32_t zelkhaGroupAssociateF(const char* func, const char* file, uint32_t line, uint64_t hctx,
                               uint64_t hgroup, uint64_t hendp, uint32_t flags) {
  Call call(__func__, func, file, line, flags);
  Found<HaContext> layer(hctx);
  Found<HaEndpoint> endpoint(hendp);
  Found<HaGroup> group(hgroup);
  return run(
      call, layer, endpoint,
      [&] {
        group.look_up(call);
        HA_STARTED(call, "hctx %p, hgroup %p, hendp %p, flags 0x%x", layer.pointer(), group.pointer(),
                   endpoint.pointer(), flags);
        endpoint->join(call.work, group.shared());
        HA_TRACE(call, 4, "Associated hendp %s with hagroup %s", endpoint.text().c_str(),
                 group.text().c_str());
      },
      [&] {
        HA_FAILED(call, "failed to Associate endpoint ctx %s, group %s, endp %s, flags 0x%x",
                  layer.text().c_str(), group.text().c_str(), endpoint.text().c_str(), flags);
      });
}

uint32_t zelkhaGroupDissociateF(const char* func, const char* file, uint32_t line, uint64_t hctx,
                                uint64_t hendp, uint32_t flags) {
  Call call(__func__, func, file, line, flags);
  Found<HaContext> layer(hctx);
  Found<HaEndpoint> endpoint(hendp);
  return run(
      call, layer, endpoint,
      [&] {
        HA_STARTED(call, "hctx %p, hendp %p, flags 0x%x", layer.pointer(), endpoint.pointer(), flags);
        if (!endpoint->is_member()) {
          refuse(call, zelkretFail, "hendp %s not associated with any hagroup", endpoint.text().c_str());
        }
        endpoint->close(call.work, 0);
      },
      [&] {
        HA_FAILED(call, "failed to Dissociate endpoint ctx %s, endp %s, flags 0x%x", layer.text().c_str(),
                  endpoint.text().c_str(), flags);
      });
}
