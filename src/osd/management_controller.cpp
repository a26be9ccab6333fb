#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <csignal>

#include "osd/error.h"
#include "platform/error.h"
#include "platform/host_paths.h"
#include "platform/program.h"
#include "platform/text.h"
#include "qvx/scls_node.h"

using namespace qvx;

namespace {

constexpr int32_t kController = 1234;  // category of its failures
constexpr std::chrono::seconds kLongestAnswer{30};

using Bytes = std::vector<uint8_t>;

struct Answer {
  int failure;  // 0, or the number of an error
  Bytes data;

  /// The bytes from `first` on; nothing when there are not as many.
  Bytes part(size_t first, size_t count) const {
    if (failure || data.size() < first + count) return {};
    return {data.begin() + ptrdiff_t(first), data.begin() + ptrdiff_t(first + count)};
  }
};

/// The bytes behind "respData[len=2]: 01 ff"; nothing when there is no such line.
std::optional<Bytes> bytes_in(std::string_view output) {
  const size_t line = output.find("respData[len=");
  const size_t start = line == output.npos ? line : output.find("]: ", line);
  if (start == output.npos) return std::nullopt;
  std::string_view rest = output.substr(start + 3);
  rest = rest.substr(0, rest.find_first_of("\r\n"));
  Bytes bytes;
  while (!rest.empty()) {
    const std::string_view word = take_field(rest, ' ');
    if (word.empty()) continue;
    const auto byte = to_number<uint8_t>(word, 16);
    if (!byte) return std::nullopt;
    bytes.push_back(*byte);
  }
  return bytes;
}

/// The exit code; 0 also when nobody knows it, since the caller ignores its children's ends.
int wait_for(Process& process) try {
  if (!process.ends_before(Deadline::after(kLongestAnswer))) process.send(SIGKILL);
  return process.wait();
} catch (const std::system_error& failure) {
  if (failure.code().value() != ECHILD) throw;
  return 0;
}

/// Runs the program, and returns its exit code and what it printed.
std::pair<int, std::string> run(const std::vector<std::string>& arguments) {
  const UniqueFd file(::memfd_create("answer", MFD_CLOEXEC));
  if (!file) throw_system_error("memfd_create");
  Program program{.path = host_paths.management_program, .arguments = arguments};
  program.output = file.get();
  Process process = program.start();
  const int code = wait_for(process);
  std::string output(4096, '\0');
  output.resize(size_t(std::max<ssize_t>(0, ::pread(file.get(), output.data(), output.size(), 0))));
  return {code, output};
}

/// Sends the management controller a command of IPMI.
Answer ask(uint8_t function, uint8_t command, const Bytes& data = {}) try {
  // Without a driver the program would try the hardware itself.
  if (::access(host_paths.management_device, F_OK) != 0) return {errno, {}};
  std::vector<std::string> arguments{"cmd", "00", "20", format("%02x", function << 2),
                                     format("%02x", command)};
  for (const uint8_t byte : data) arguments.push_back(format("%02x", byte));
  const auto [code, output] = run(arguments);
  if (code != 0) return {code, {}};
  auto bytes = bytes_in(output);
  return bytes ? Answer{0, std::move(*bytes)} : Answer{EPROTO, {}};
} catch (const std::system_error& failure) {
  return {failure.code().value(), {}};
}

constexpr uint8_t kApplication = 0x06, kTransport = 0x0c;

/// The controller's version is in the fifth byte.
Answer device_id() {
  Answer answer = ask(kApplication, 0x01);
  if (!answer.failure && answer.data.size() < 5) answer.failure = EPROTO;
  return answer;
}

/// A setting of a LAN channel. Its first byte is a revision.
Answer lan_setting(uint8_t channel, uint8_t number) { return ask(kTransport, 0x02, {channel, number, 0, 0}); }
constexpr uint8_t kAddress = 3, kAddressSource = 4, kMac = 5;

/// The first LAN channel that has a hardware address, else the first one.
std::optional<uint8_t> lan_channel() {
  constexpr uint8_t kLastChannel = 11, kLan = 4;
  std::optional<uint8_t> first;
  for (uint8_t channel = 1; channel <= kLastChannel; ++channel) {
    const Bytes medium = ask(kApplication, 0x42, {channel}).part(1, 1);
    if (medium.empty() || (medium[0] & 0x7f) != kLan) continue;
    if (!first) first = channel;
    const Bytes mac = lan_setting(channel, kMac).part(1, 6);
    if (std::any_of(mac.begin(), mac.end(), [](uint8_t byte) { return byte != 0; })) return channel;
  }
  return first;
}

}  // namespace

int scls_ipmi_driver_check(slosError* error) try {
  const Answer id = device_id();
  if (!id.failure) return SCLS_IPMI_OK;
  fail(error, kController, id.failure, "GetDeviceID", "IpmiDrvrChk", "Could not obtain IPMI device ID");
  return SCLS_IPMI_NO_DEVICE;
} catch (const std::bad_alloc&) {
  no_memory(error);
  return SCLS_IPMI_NO_DEVICE;
}

int scls_get_IPMI_IP_addr(scls_meta_ctx*, slosError* error, char* buffer, uint32_t* length) try {
  if (!buffer || !length || *length < 16) {
    fail(error, kMisuse, 0, "sclsIPMIIP1", "buffer check", "No buffer or insufficient output buffer space");
    return SCLS_IPMI_TOO_SHORT;
  }
  const Answer id = device_id();
  if (id.failure) {
    fail(error, kController, id.failure, "GetDeviceID", "sclsIPMIIP2",
         "Could not open IPMI device or get ID");
    return SCLS_IPMI_NO_DEVICE;
  }
  const int major = id.data[4] & 0x0f, minor = id.data[4] >> 4;
  if (major == 0 || (major == 1 && minor < 5)) {
    fail(error, kController, 0, "GetDeviceID", "sclsIPMIIP3", "IPMI device does not support IPMI over LAN");
    return SCLS_IPMI_NO_LAN;
  }
  const auto channel = lan_channel();
  if (!channel) {
    fail(error, kController, -2, "GetBmcEthDevice", "sclsIPMIIP4", "Could not identify the LAN channel");
    return SCLS_IPMI_NO_LAN;
  }
  Answer last = lan_setting(*channel, kAddressSource);
  const Bytes source = last.part(1, 1);
  if (!source.empty() && (source[0] & 0x0f) >= 1 && (source[0] & 0x0f) <= 3) {
    last = lan_setting(*channel, kAddress);
    const Bytes address = last.part(1, 4);
    if (!address.empty() && address[0] != 0) {
      const std::string text = format("%d.%d.%d.%d", address[0], address[1], address[2], address[3]);
      put(buffer, *length, text);
      *length = uint32_t(text.size());
      return SCLS_IPMI_OK;
    }
  }
  fail(error, kController, last.failure, "GetLanEntry", "sclsIPMIIP5",
       "BMC IP addr bad format or unreliable source");
  return SCLS_IPMI_NO_ADDRESS;
} catch (const std::bad_alloc&) {
  no_memory(error);
  return SCLS_IPMI_NO_DEVICE;
}
