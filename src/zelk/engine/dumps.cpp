#include <algorithm>
#include <cstring>

#include "qvx/clsu_debug.h"
#include "zelk/core/names.h"
#include "zelk/engine/attempt.h"
#include "zelk/engine/dump.h"
#include "zelk/engine/entries.h"
#include "zelk/engine/library.h"

// What a dump shows of each kind of object. Fields of things that this library does without are 0 or null.

namespace qvx::zelk {
namespace {

constexpr size_t kMostObjects = 1000;
constexpr const void* kNone = nullptr;

std::string text_of(const Request& request) { return request_text(request); }
template <class Kind>
std::string text_of(const std::shared_ptr<Kind>& object) {
  return object->text();
}
const auto kText = [](const auto& element) { return text_of(element); };

QVX_PRINTF(2, 3) int write_line(void* work, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const std::string line = vformat(format, arguments);
  va_end(arguments);
  dump_line(*static_cast<const Work*>(work), "%s", line.c_str());
  return 0;
}

void dump_bytes(Work& work, const void* data, uint32_t size) {
  clsuhexdump(write_line, &work, "data dump: ", data, size);
}

/// What every dump begins with.
struct Header {
  const char *kind, *magic;
  uint64_t id;
  const Context* context;
  std::string container;
  uint32_t users;
  Site made_at;
  uint32_t flags;
};

void dump_header(const Work& work, const Header& header) {
  dump_line(work, "-- OBJECT zelkObject --");
  dump_line(work, "magic     : %s", magic_text(header.magic).c_str());
  dump_line(work, "objMagic  : %s", magic_text("zelkObjs").c_str());
  dump_line(work, "type      : %s", header.kind);
  dump_line(work, "oid       : %s", oid_text(header.id).c_str());
  dump_line(work, "ctx       : %s", header.context ? header.context->text().c_str() : "null");
  dump_line(work, "cont      : %s", header.container.c_str());
  dump_line(work, "refCnt    : %u", header.users);
  dump_line(work, "func      : %s", shown(header.made_at.func));
  dump_line(work, "file      : %s", shown(header.made_at.file));
  dump_line(work, "line      : %u", header.made_at.line);
  dump_line(work, "flags     : 0x%x", header.flags);
}

/// The lines around a dump, also when it fails.
template <class Body>
void dump_framed(const Work& work, const void* object, uint64_t id, uint32_t type, const Body& body) {
  const std::string stars(88, '*'), fewer(63, '*');
  const std::string type_name = type_text(type);
  dump_line(work, "%s", stars.c_str());
  dump_line(work, "    Object Dump from %s for %p [%s] - %s", shown(work.caller.func), object,
            oid_text(id).c_str(), type_name.c_str());
  dump_line(work, "%s", stars.c_str());
  const auto close = [&] {
    dump_line(work, "%s", fewer.c_str());
    dump_line(work, "    Completed Object Dump for %p - %s                          ", object,
              type_name.c_str());
    dump_line(work, "%s", fewer.c_str());
  };
  try {
    body();
  } catch (...) {
    close();
    throw;
  }
  close();
}

const char* module_name(const Module* module) { return module ? module->row.name : "(null)"; }

void dump_request_fields(Work& work, const Request& request, uint32_t flags) {
  constexpr const char* kTypes[] = {"zelkRequestTypeInvalid", "zelkRequestTypeConnect",
                                    "zelkRequestTypeAccept",  "zelkRequestTypeSend",
                                    "zelkRequestTypeRecv",    "zelkRequestTypeAcceptLink"};
  const auto type = uint32_t(request.type);
  dump_line(work, "-- OBJECT zelkRequest --");
  dump_line(work, "type           : %s (%u)", kTypes[type], type);
  dump_line(work, "endp           : %s", request.endpoint.text().c_str());
  dump_line(work, "ret            : %s", code_text(request.code).c_str());
  dump_line(work, "pending module :  %s", module_name(request.holder));
  dump_line(work, "top module     : %s", module_name(request.top));
  dump_line(work, "callback       : %p", kNone);
  dump_line(work, "callback module: %s", "(null)");
  dump_line(work, "cookie         : %p", request.cookie);
  dump_line(work, "flags          : 0x%x", request.shown_flags());
  const std::string address = request.address ? request.address->text() : "null";
  switch (request.type) {
    case RequestType::accept:
      dump_line(work, "-- OBJECT zelkAcceptRequest --");
      dump_line(work, "new endpoint   : %s", request.accepted ? request.accepted->text().c_str() : "null");
      dump_line(work, "linked req     : %s", "null");
      return;
    case RequestType::accept_link:
      dump_line(work, "-- OBJECT zelkAcceptLinkRequest --");
      dump_line(work, "linkReq : %p", kNone);
      dump_line(work, "item    : %p", kNone);
      return;
    case RequestType::receive:
      dump_line(work, "-- OBJECT zelkReceiveRequest --");
      dump_line(work, "name     : %s", request.name);
      dump_line(work, "data     : %p", static_cast<const void*>(request.bytes()));
      dump_line(work, "len      : %u", request.room_for_bytes());
      dump_line(work, "olen     : %u", request.moved);
      dump_line(work, "off      : %u", request.taken);
      if (flags & kDumpData && request.bytes() && !request.has_failed())
        dump_bytes(work, request.bytes(), uint32_t(request.bytes_there().size()));
      return;
    case RequestType::send:
      dump_line(work, "-- OBJECT zelkSendRequest --");
      dump_line(work, "addr     : %s", address.c_str());
      dump_line(work, "data     : %p", static_cast<const void*>(request.data));
      dump_line(work, "len      : %u", request.length);
      dump_line(work, "olen     : %u", request.moved);
      dump_line(work, "cookie   : %p", request.cookie);
      if (flags & kDumpData && request.data && !request.has_failed())
        dump_bytes(work, request.data, request.moved);
      return;
    case RequestType::connect:
      dump_line(work, "-- OBJECT zelkConnectRequest --");
      dump_line(work, "addr    : %s", address.c_str());
      dump_line(work, "cookie  : %p", request.cookie);
      return;
  }
}

/// Dumps a constant table in the form of an object, which readers of dumps expect.
template <class Body>
void dump_table(const Work& work, const void* table, const char* kind, const char* magic, const Body& body) {
  dump_framed(work, table, 0, zelktypeObject, [&] {
    dump_header(work, {kind, magic, 0, nullptr, "null", 0, {}, 0});
    body();
  });
}

/// `rows`: those of one module.
void dump_module(const Work& work, std::span<const ModuleRow* const> rows) {
  const ModuleRow& last = *rows.back();
  const void* const first = rows.front();
  dump_line(work, "----- OBJECT zelkModule %p -----", first);
  dump_line(work, "name         : %s", last.module);
  dump_line(work, "modInfo      : %p", first);
  dump_line(work, "----- Module Info %p -----", first);
  dump_line(work, "mod name     : %s", last.module);
  dump_line(work, "hdr magic    : %s", magic_text("zelkMohd").c_str());
  dump_line(work, "hdr version  : %u", 0x0b100000u);
  dump_line(work, "mod ref      : %p", first);
  dump_line(work, "numTypes     : %u", uint32_t(rows.size()));
  dump_line(work, "cookie       : %s", oid_text(0).c_str());
  dump_line(work, "typeInfo     : %p", first);
  for (size_t i = 0; i < rows.size(); ++i) {
    dump_line(work, "---- Module Type Info [%d] %p ----", int(i), static_cast<const void*>(rows[i]));
    dump_line(work, "type name     : %s", rows[i]->name);
    dump_line(work, "mod type     : %s", module_type_text(uint32_t(rows[i]->type)).c_str());
    dump_line(work, "numAttr      : %u", uint32_t(rows[i]->attributes.size()));
    dump_line(work, "len          : %u", 0u);
    dump_line(work, "info ref     : %p", first);
  }
  if (last.dump_module) last.dump_module(work);
}

}  // namespace

void Object::dump(Work& work, uint32_t) {
  dump_header(work, {kind().name, kind().magic, id, &context(), holder_text(), ObjectTable::users(*this),
                     made_at, flags});
}

void ModuleObject::dump(Work& work, uint32_t dump_flags) {
  Object::dump(work, dump_flags);
  dump_line(work, "-- OBJECT zelkModuleObject --");
  dump_line(work, "stack: %s", stack_text().c_str());
  zelkobj_dump(work, top(), dump_flags);
}

void Context::dump(Work& work, uint32_t dump_flags) {
  ModuleObject::dump(work, dump_flags);
  const Counts now = counts();
  dump_line(work, "-- OBJECT zelkContex -- ");
  dump_line(work, "traceLevel    :  %d", library->trace_level());
  dump_line(work, "fieldLevel    :  %u", library->field_mask());
  dump_line(work, "numWait       :  %u", now.waiting);
  dump_line(work, "numWaitObj    :  %u", wait_num.load());
  dump_line(work, "growthWaitObj :  %u", wait_growth.load());
  dump_line(work, "numAccess     :  %u", now.threads);
  const auto started = qvx::zelk::library();
  dump_line(work, "ha context id :  %s", oid_text(started ? started->high_availability.load() : 0).c_str());
  dump_line(work, "flags         :  0x%x", context_flags.load());
  const auto all = objects();
  const decltype(all) none;
  dump_list(work, "dead endp", none, kMostDumped, kText);
  dump_list(work, "pending endp", none, kMostDumped, kText);
  dump_list(work, "zombie endp", none, kMostDumped, kText);
  dump_list(work, "object list", all, dump_flags & kDumpAll ? kMostDumped : kMostObjects, kText);
  dump_list(work, "ready list", none, kMostObjects, kText);
  dump_whole_list(work, "object list", all, kMostObjects, dump_flags, [&](const auto& object) {
    const Locked hold(work, *object);
    zelkInternalDump(work, *object, dump_flags);
  });
}

void Endpoint::dump(Work& work, uint32_t dump_flags) {
  ModuleObject::dump(work, dump_flags);
  dump_line(work, "-- OBJECT zelkEndpoint --");
  dump_line(work, "local Address  : %s", local_address->text().c_str());
  dump_line(work, "remote Address : %s", remote_address->text().c_str());
  dump_line(work, "cookie         : %p", cookie);
  dump_line(work, "numAccept      : %u", outstanding_accepts);
  dump_line(work, "maxAccept      : %u", settings.most_accepts);
  dump_line(work, "minAccept      : %u", settings.least_accepts);
  dump_line(work, "numRecv        : %u", outstanding_receives);
  dump_line(work, "maxRecv        : %u", settings.most_receives);
  dump_line(work, "minRecv        : %u", settings.least_receives);
  dump_line(work, "bufferSize     : %u", settings.buffer_size);
  dump_line(work, "pidPeer        : %u", peer_process.load());
  dump_line(work, "child          : %p", kNone);
  dump_line(work, "sendp          : %p", kNone);
  dump_line(work, "wobj           : %p", kNone);
  dump_line(work, "ready          : %d", shown_counts().has_something);
  dump_line(work, "readyLink      : %d", 1);
  dump_line(work, "flags          : 0x%x", endpoint_flags.load());
  dump_line(work, "usrFlags       : 0x%x", creation_flags);
  dump_line(work, "timeout.syncSend : %u", settings.send_time);
  dump_line(work, "timeout.syncRecv : %u", settings.receive_time);
  dump_line(work, "timeout.syncConnect : %u", settings.connect_time);
  dump_line(work, "timeout.syncAccept : %u", settings.accept_time);

  std::vector<const Request*> done;
  for (const Requests* const list :
       {&done_, &awaited_, &finished_[0], &finished_[1], &finished_[2], &finished_[3]}) {
    for (const Request& request : *list) done.push_back(&request);
  }
  const auto done_text = [](const Request* request) { return request_text(*request); };
  const Requests none;
  dump_list(work, "pendReqList", pending_, kMostDumped, kText);
  dump_list(work, "readyReqList", ready_, kMostDumped, kText);
  dump_list(work, "doneReqList", done, kMostDumped, done_text);
  dump_list(work, "deadReqList", none, kMostDumped, kText);
  dump_list(work, "transferList", std::vector<int>(shown_counts().entrusted), kMostDumped, [](int) {
    return format("%p { cookie %p, data %p, endp %p, req %p, reqType %s ret %s, len %u }", kNone, kNone,
                  kNone, kNone, kNone, "(uknown)", code_text(0).c_str(), 0u);
  });

  const size_t kept = std::min<size_t>(packet_count_, packets_.size());
  dump_line(work, "dumping %d zelkPacketInfo entries", int(kept));
  for (size_t i = 0; i < kept; ++i)
    dump_line(work, "%s", packets_[(packet_count_ - kept + i) % packets_.size()].text(work).c_str());

  const auto in_full = [&](const Request& request) { dump_request(work, request, dump_flags); };
  dump_whole_list(work, "pendReqList", pending_, kMostDumped, dump_flags, in_full);
  dump_whole_list(work, "readyReqList", ready_, kMostDumped, dump_flags, in_full);
  dump_whole_list(work, "doneReqList", done, kMostDumped, dump_flags,
                  [&](const Request* request) { in_full(*request); });
  if (!(dump_flags & kDumpAll) || work.flags & Work::kDumpsObjects) return;
  for (Address* const address : {local_address.get(), remote_address.get()}) {
    const Locked hold(work, *address);
    zelkInternalDump(work, *address, dump_flags);
  }
}

void Endpoint::add_packet(const Work& work, const PacketInfo& packet) {
  if (!PacketInfo::is_traced(work) || is_dying()) return;
  if (packets_.empty()) packets_.resize(context().most_packet_infos);
  packets_[packet_count_++ % packets_.size()] = packet;
}

void Address::dump(Work& work, uint32_t dump_flags) {
  ModuleObject::dump(work, dump_flags);
  const Name known = name();
  dump_line(work, "-- OBJECT zelkAddress --");
  dump_line(work, "type      : %s", known.type.c_str());
  dump_line(work, "host      : %s", known.host.c_str());
  dump_line(work, "port      : %s", known.port.c_str());
  dump_line(work, "flags     : 0x%x", address_flags.load());
  dump_line(work, "usrFlags  : 0x%x", creation_flags.load());
}

void Container::dump(Work& work, uint32_t dump_flags) {
  ModuleObject::dump(work, dump_flags);
  dump_line(work, "-- OBJECT zelkContainer --");
  dump_line(work, "flags     : 0x%x", may_be_posted() ? 1u : 0u);
  dump_line(work, "usrFlags  : 0x%x", creation_flags);
  const auto all = members();
  dump_list(work, "contained list", all, kMostDumped, kText);
  dump_whole_list(work, "contained list", all, kMostDumped, dump_flags, [&](const auto& member) {
    const Locked hold(work, *member);
    zelkInternalDump(work, *member, dump_flags);
  });
}

void BufferObject::dump(Work& work, uint32_t dump_flags) {
  Object::dump(work, dump_flags);
  dump_line(work, "-- OBJECT zelkBuffer --");
  dump_line(work, "len      : %u", buffer_.size());
  dump_line(work, "usedLen  : %u", used());
  dump_line(work, "data     : %p", data());
  if (dump_flags & kDumpData) dump_bytes(work, data(), used() ? used() : buffer_.size());
}

void dump_request(Work& work, const Request& request, uint32_t flags) {
  dump_framed(work, &request, request.number, zelktypeRequest, [&] {
    constexpr const char* kMagics[] = {"zelkReqs", "zelkConn", "zelkAcpt",
                                       "zelkSend", "zelkRecv", "zelkAcLk"};
    dump_header(work, {kind_name(request.type),
                       kMagics[uint32_t(request.type)],
                       request.number,
                       &request.endpoint.context(),
                       "null",
                       0,
                       {},
                       0});
    dump_request_fields(work, request, flags);
  });
}

void dump_for_topic(Work& work, Topic topic, const Request& request) noexcept {
  if (work.library->wants_topic(topic)) attempt([&] { dump_request(work, request, kDumpData); });
}

void zelkobj_dump(Work& work, Module* module, uint32_t flags) {
  while (module && !module->row.operations.dump.run) module = module->below;
  if (!module) return;
  dump_line(work, "++ MODULE %s (%p) (%p) ++", module->row.name, static_cast<const void*>(module->data.get()),
            module->row.settings);
  module->row.operations.dump.run(work, *module, flags);
}

void dump_modules(const Work& work) {
  const auto rows = modules();
  std::vector<std::span<const ModuleRow* const>> each;
  for (auto rest = rows; !rest.empty();) {
    const auto is_other = [&](const ModuleRow* row) {
      return std::strcmp(row->module, rest.front()->module);
    };
    const auto size = size_t(std::ranges::find_if(rest, is_other) - rest.begin());
    each.push_back(rest.first(size));
    rest = rest.subspan(size);
  }
  dump_table(work, rows.data(), "zelkManager", "zelkMngr", [&] {
    dump_line(work, "-- OBJECT zelkManager --");
    dump_line(work, "zelkctx      : %p", kNone);
    dump_line(work, "numMods      : %u", uint32_t(each.size()));
    dump_line(work, "maxMods      : %u", uint32_t(each.size()));
    dump_line(work, "modtable     : %p", static_cast<const void*>(rows.data()));
    for (const auto module : each)
      dump_table(work, module.front(), "zelkModule", "zelkModu", [&] { dump_module(work, module); });
  });
}

void zelkInternalDump(Work& work, Object& object, uint32_t flags) {
  dump_framed(work, &object, object.id, object.kind().type, [&] { object.dump(work, flags); });
}

}  // namespace qvx::zelk
