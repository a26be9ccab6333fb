#include "css/configuration/configuration.h"

#include <cstring>

#include "css/daemon/ask.h"

namespace qvx::css {
namespace {

constexpr uint16_t kFixedSize = 76;

enum class Operation : uint16_t { check = 0, retrieve = 1, push = 2, check_voting_files = 3 };

/// `text` comes behind the data, if there is one.
Request make_request(Operation operation, std::string_view data, const std::string_view* text = nullptr) {
  Request request(kConfigure);
  request.u16(kFixedSize).u16(1).u16(0).u16(uint16_t(operation)).u16(kFixedSize).size(data.size());
  if (text) request.size(kFixedSize + data.size()).size(text->size() + 1);
  request.at(kFixedSize).bytes(data);
  if (text) request.text(*text);
  return request;
}

}  // namespace

std::optional<ConfigBlock> read_callers(const clssscfg* configuration) {
  if (!configuration) return std::nullopt;
  ConfigBlock block;
  void* const place = &block;
  std::memcpy(place, configuration, ConfigBlock::kHeaderSize);
  if (!block.is_sound()) return std::nullopt;
  std::memcpy(place, configuration, block.size());  // a copy may end there
  return block;
}

ConfigBlock fetch_configuration(Connection& daemon) {
  static constexpr Outcome kOutcomes[] = {{kDone, CLSSRET_SUCCESS}, {kOtherStatus, CLSSRET_FAILURE}};
  static constexpr Question kRetrieve{kConfigure, "clsssConfigRetrieve: RPC failure, rc(%d)\n", kOutcomes};

  const Reply reply = ask(daemon, kRetrieve, make_request(Operation::retrieve, {}));
  const uint16_t size = reply.u16(66);
  if (size > sizeof(ConfigBlock)) throw Failure(CLSSRET_FAILURE);
  return read_config_block(reply.bytes(reply.u16(64), size));
}

void clsssConfigPushSend(Connection& daemon, const ConfigBlock& block, uint32_t limit) {
  static constexpr Outcome kOutcomes[] = {
      {kDone, CLSSRET_SUCCESS},
      {kConfigurationRejected, CLSSRET_27, 0, "clsssConfigPushSend: Configuration change rejected."},
      {kNoRight, CLSSRET_NOACCESS, 0,
       "clsssConfigPushSend: User has insufficient privileges to make configuration changes"},
      {kRejected, CLSSRET_8, 0, "clsssConfigPushSend: Operation rejected"},
      {kNotSupported, CLSSRET_NOTSUPPORTED, 0,
       "clsssConfigPushSend: Operation failed due to version incompatability on some node"},
      {kOtherStatus, CLSSRET_FAILURE, 0, "clsssConfigPushSend: Operation failure, status(%d)",
       Tell::status_first}};

  const Deadline deadline = deadline_after(limit);
  const Reply reply = [&] {
    try {
      return daemon.call(make_request(Operation::push, block.bytes()), deadline);
    } catch (const Failure& failure) {
      if (failure.code == CLSSRET_NOMSG && !deadline.is_never())
        CSS_FAIL(CLSSRET_24, "clsssConfigPushSend: RPC timed out, rc(%d), limit(%u ms)", CLSSRET_24, limit);
      CSS_TRACE(0, "clsssConfigPushSend: RPC failure, rc(%d)", int(failure.code));
      throw;
    }
  }();
  must(code_for(reply.status(), kOutcomes));
}

void check_discovery(Connection& daemon, std::string_view discovery, bool for_voting_files) {
  static constexpr Outcome kOutcomes[] = {
      {kDone, CLSSRET_SUCCESS, 0, "clsssDiscoStrCheck: successfully checked the new discovery string\n"},
      {kInvalidDiscovery, CLSSRET_REFUSED, 0, "clsssDiscoStrCheck: the new discovery string is not valid"},
      {kOtherStatus, CLSSRET_FAILURE, 0, "clsssDiscoStrCheck: failure %d operating on voting files\n",
       Tell::status_first}};
  static constexpr Question kCheck{kConfigure, "clsssDiscoStrCheck: RPC failure, rc %d\n", kOutcomes};

  ConfigBlock block;
  try {
    block = fetch_configuration(daemon);
  } catch (const Failure& failure) {
    CSS_FAIL(failure.code, "clsssDiscoStrCheck: failed to retrieve current configuration, return code %d\n",
             int(failure.code));
  }
  block.file_count = 0;
  const std::string_view header = block.bytes().substr(0, ConfigBlock::kHeaderSize);
  const Operation operation = for_voting_files ? Operation::check_voting_files : Operation::check;
  ask(daemon, kCheck, make_request(operation, header, &discovery));
}

}  // namespace qvx::css
