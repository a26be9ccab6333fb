#include "platform/text.h"
#include "zelk/core/names.h"
#include "zelk/modules/clsc.h"

namespace qvx::zelk {
namespace {

constexpr size_t kMostName = 1024;

/// Takes the values out of "(ADDRESS=(PROTOCOL=tcp)(HOST=h)(PORT=p))", in whatever order they stand.
class Values {
 public:
  Values(const Work& work, std::string_view name) : work_(work), name_(name), lower_(lower(name)) {}

  bool has(const char* key) const { return lower_.find(key) != lower_.npos; }

  /// What stands between `key` and its closing brace; nothing without that key.
  std::optional<std::string> take(const std::string& key) {
    size_t found = lower_.find(key + "=", at_);
    if (found == lower_.npos) found = lower_.find(key + "=");
    if (found == lower_.npos) return std::nullopt;
    const size_t begin = found + key.size() + 1, end = lower_.find(')', begin);
    if (end == lower_.npos) {
      refuse(work_, zelkretFail, "cannot find closing %s brace in CLSC string '%s'", key.c_str(),
             name_.c_str());
    }
    at_ = end + 1;
    return name_.substr(begin, end - begin);
  }

 private:
  const Work& work_;
  const std::string name_, lower_;
  size_t at_ = 0;
};

}  // namespace

std::string zelkmodClscFormatId(const ClscId& id) {
  return format("%08x-%08x-%u", id.uid, id.peer_uid, id.process);
}

std::string zelkmodClscAddressToNative(const Work& work, std::string_view given) {
  const std::string name(given);
  if (name.size() >= kMostName) {
    refuse(work, zelkretFail, "name length too long to convert name '%s', len %u", name.c_str(),
           uint32_t(name.size()));
  }
  if (name.empty() || iequals(name, "clsc")) return std::string(kClscTransport);

  Values values(work, name);
  if (!values.has("address="))
    refuse(work, zelkretFail, "cannot find address in CLSC string '%s'", name.c_str());
  const auto protocol = values.take("protocol");
  if (!protocol) refuse(work, zelkretFail, "cannot find protocol in CLSC string '%s'", name.c_str());
  if (iequals(*protocol, "tcp")) {
    const std::string host = lower(values.take("host").value_or(""));
    return join_address(kClscTransport, host, lower(values.take("port").value_or("")));
  }
  if (iequals(*protocol, "ipc")) {
    if (const auto key = values.take("key")) return join_address("clsc_ipc", *key, "");
    refuse(work, zelkretFail, "cannot find key in CLSC string '%s'", name.c_str());
  }
  refuse(work, zelkretFail, "unrecognized protocol '%s', name '%s'", protocol->c_str(), name.c_str());
}

std::string zelkmodClscAddressFromParts(const Work& work, std::string_view type, std::string_view host,
                                        std::string_view port, const ClscId& id, size_t room) {
  const std::string h(host), p(port), who = zelkmodClscFormatId(id);
  std::string name;
  if (iequals(type, kClscTransport)) {
    name = format("clsc://(ADDRESS=(PROTOCOL=tcp)(HOST=%s)(PORT=%s)(ZELKID=%s))", h.c_str(), p.c_str(),
                  who.c_str());
  } else if (iequals(type, "clsc_ipc")) {
    name = format("clsc://(ADDRESS=(PROTOCOL=ipc)(KEY=%s)(ZELKID=%s))", h.c_str(), who.c_str());
  } else {
    refuse(work, zelkretFail, "unrecognized conversion type %s, host %s, port %s", std::string(type).c_str(),
           h.c_str(), p.c_str());
  }
  if (name.size() < room) return name;
  refuse(work, zelkretFail, "name buffer too small to hold conversion len %u, need %u", uint32_t(room),
         uint32_t(name.size()));
}

void zelkmodClscSplitName(Work& work, Module& module, const char* rest, const char*, NameParts& parts) {
  const std::string native = zelkmodClscAddressToNative(work, rest ? rest : "");
  const auto [type, inner] = split_type_name(work, native.c_str());
  pass_down<&Operations::split_name>(work, module, std::string(inner).c_str(), type.c_str(), parts);
}

}  // namespace qvx::zelk
