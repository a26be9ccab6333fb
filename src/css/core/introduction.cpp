// How the process gets its connection to the daemon: address, connection, and who is who.

#include "css/core/global.h"
#include "css/daemon/daemon_address.h"
#include "css/daemon/failure.h"
#include "css/daemon/language.h"
#include "css/daemon/node_name.h"
#include "qvx/clsu.h"

namespace qvx::css {
namespace {

constexpr uint32_t kNoCluster = 2;  ///< the node mode of a node without one
constexpr uint16_t kOnlyReadRegistry = 0x200;

std::string own_process_id() {
  char* text = nullptr;
  if (!clsugetpidstring(&text, nullptr)) throw std::bad_alloc();  // nothing else can be missing
  std::string id = text;
  clsuslmfree(nullptr, text);
  return id;
}

Request introduction(const Global& global, const std::string& working_for) {
  constexpr size_t kFixed = 92, kSize = 168;
  constexpr uint16_t kCapabilities[] = {5, 1, 2, 3, 4, 5};  // the first is their number
  const std::string process = own_process_id();
  const uint16_t kind = global.is(CLSSS_AGENT) ? 1 : global.is(CLSSS_MONITOR) ? 2 : 0;
  if (kind) CSS_TRACE(1, "clsssInitNative: Init for %s", kind == 1 ? "agent" : "monitor");

  Request request(kIntroduce);
  request.bytes(working_for).at(72).u32(kFixed).u32(uint32_t(process.size())).u16(kFixed).at(84);
  request.size(kFixed + process.size()).u16(sizeof kCapabilities).u16(kind).at(kFixed).bytes(process);
  for (const uint16_t capability : kCapabilities) request.u16(capability);
  request.at(kSize);
  return request;
}

void check_version(const Reply& answer) {
  const uint8_t major = answer.u8(8), minor = answer.u8(9);
  if (major > 11 || (major == 11 && minor >= 2)) return;
  CSS_FAIL(CLSSRET_NOTSUPPORTED,
           "clsssInitNative: Connected to CSS daemon at a lower version, %d.%d, which is not supported",
           major, minor);
}

}  // namespace

void Global::connect(const std::string& working_for) {
  const std::lock_guard lock(setting_up_);
  CSS_TRACE(3, "clsssInitNative");
  if (is_connected()) {
    constexpr uint16_t kNothing = 0;
    connection_->receive(kNothing, Deadline::after({}));  // fails when the daemon has gone since
    return;
  }
  if (is(CLSSS_EMULATION) && !describes_emulation())
    CSS_FAIL(CLSSRET_FAILURE, "clsssInitNative: Could not create skgxn emulation endpoint");
  const auto address = clssgcfmtipc(0);
  if (!address) CSS_FAIL(CLSSRET_FAILURE, "clsssInitNative: clssgcfmtipc failure");
  auto connection = std::make_unique<Connection>(route().connect(*address));
  introduce(*connection, working_for);
  connection_ = std::move(connection);
  is_connected_.store(true, std::memory_order_release);
}

/// Tells the daemon who this process is, and learns the same of the node.
void Global::introduce(Connection& connection, const std::string& working_for) {
  Request request = introduction(*this, working_for);
  CSS_TRACE(2, "clsssInitNative: sending message type %d size %d con %p", kIntroduce, int(request.size()),
            static_cast<void*>(&connection));
  const Reply answer = connection.call(request.take(), kIntroduced, Deadline::never());
  check_version(answer);
  const uint32_t number = answer.u32(60), mode = answer.u32(72);
  CSS_TRACE(3, "clsssInitNative: init node mode %d", int(node_mode));
  CSS_TRACE(3, "clsssInitNative: node mode %d from cssd", int(mode));
  // They may be known from an attempt that failed later.
  if (node_mode != 0 && node_mode != mode)
    CSS_FAIL(CLSSRET_FAILURE, "clsssInitNative: node mode must be 0, not %d", int(node_mode));
  if (node != kUnknownNode && node != number) throw Failure(CLSSRET_FAILURE);
  node = number;
  node_mode = mode;
  fatal = answer.u32(76);
  if (number != kUnknownNode && mode != kNoCluster) {
    cluster_name = clssnsNameRequest(connection, NameKind::cluster, 0);
    node_group = cluster_name.substr(0, cluster_name.find('\0')) + "_NG";
  }
  if (answer.u16(50) & kOnlyReadRegistry) registry.only_read();
}

}  // namespace qvx::css
