#include "net/multicast_names.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <memory>

#include "base/exception_layer.h"
#include "net/address.h"
#include "net/failure.h"
#include "platform/text.h"
#include "qvx/clsdnssd.h"
#include "qvx/clsu_debug.h"

namespace qvx::net {
namespace {

constexpr size_t kLongestName = 256;
constexpr uint32_t kTimeLimit = 500'000;  // microseconds
constexpr uint16_t kClassInternet = 1;
constexpr uint16_t kIpv4Record = 1, kIpv6Record = 28;

/// The wrapper throws its errors, so it needs the exception layer; a reference to it for the time of a query.
class Wrapper {
 public:
  explicit Wrapper(const Context& context)
      : layer_(&context.callbacks(), nullptr, context.flags & CLSINET_INIT_THREADED),
        handle_(clsdnssdInitialize(&context.callbacks(), nullptr, nullptr, nullptr, 0)) {}
  ~Wrapper() { clsdnssdTerminate(handle_); }
  clsdnssdctx* get() const { return handle_; }

 private:
  const ExceptionLayer layer_;
  clsdnssdctx* handle_;
};

int write_dump_line(void* context, const char* format, ...) QVX_PRINTF(2, 3);
int write_dump_line(void* context, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const std::string line = vformat(format, arguments);
  va_end(arguments);
  trace(static_cast<const Context*>(context), 5, "%s", line.c_str());
  return int(line.size());
}

/// The code behind an error of the wrapper, whose name ends with the number of its message.
DNSServiceErrorType thrown_code() {
  uint32_t number;
  clskParseEx(clskThrGetEx(), nullptr, nullptr, &number);
  DNSServiceErrorType code = kDNSServiceErr_Unknown;
  while (code > kDNSServiceErr_BadTime && clsdnssdErrorToQuarvex(code) != number) --code;
  return code;
}

}  // namespace

void HostAnswers::failed(DNSServiceErrorType code) {
  std::array<char, sizeof error_->other> text;
  clsdnssdGetErrorMessage(nullptr, code, text.data(), text.size());
  fail(error_, kSystemCall, code, "DNSServiceQueryRecord", "(:CLSINE008:)", "%s", text.data());
  clsinet_TraceSlos(&context_, 1, error_, "(:CLSINE0008:)name query answered with DNSSD error %d", int(code));
  result_ = clsretResolveFail;
}

void HostAnswers::answered(DNSServiceRef, DNSServiceFlags flags, uint32_t interface,
                           DNSServiceErrorType error, const char* name, uint16_t type, uint16_t record_class,
                           uint16_t length, const void* data, uint32_t ttl, void* argument) {
  auto* answers = static_cast<HostAnswers*>(argument);
  const Context& context = answers->context_;
  ++answers->count_;
  trace(&context, 5,
        "Flags: 0x%x Interface: %u Error: %d Name: \"%s\" Type: %u Class: %u RecLen: %u RecData: %p TTL %u",
        flags, interface, int(error), name, type, record_class, length, data, ttl);
  if (length > 0 && context.trace_level >= 5) {
    clsuhexdump(write_dump_line, const_cast<Context*>(&context), "RecData", data, length);
  }
  if (error != kDNSServiceErr_NoError) {
    ++answers->errors_;
    answers->failed(error);
  } else if (!(flags & kDNSServiceFlagsAdd)) {
    trace(&context, 4, "the record was withdrawn");
  } else if (answers->result_ != clsretSuccess && answers->result_ != clsretResolveFail) {
    trace(&context, 4, "query processing encountered error (%u), returning w/o collect", answers->result_);
  } else {
    answers->take(type, record_class, length, data);
  }
}

void HostAnswers::take(uint16_t type, uint16_t record_class, uint16_t length, const void* data) {
  const uint32_t size = type == kIpv4Record ? 4 : 16;
  bool valid = false;
  if (record_class != kClassInternet) {
    trace(&context_, 2, "invalid record class: %u", record_class);
  } else if (type != kIpv4Record && type != kIpv6Record) {
    trace(&context_, 2, "invalid record type: %u", type);
  } else if (length > size) {
    trace(&context_, 4, "Data size: %u is larger than the maximum: %u", length, size);
  } else {
    valid = length == size;
  }
  if (!valid) {
    ++errors_;
    trace(&context_, 1, "(:CLSINE0009:)Ignoring invalid DNSSD answer (Type: %u Class: %u RecLen: %u).", type,
          record_class, length);
    return;
  }
  clsinet_addr address = {};
  address.type = type == kIpv4Record ? CLSINET_IPV4 : CLSINET_IPV6;
  std::memcpy(address.address, data, size);
  if (clsinetDNSSDAddAnswer(address)) {
    trace(&context_, 4, "%u - \"%s\" resolved to %s", node_.count, name_.c_str(), to_text(address).c_str());
  }
}

/// Adds an address that isn't there yet. Callers find an empty entry behind the last one.
bool HostAnswers::clsinetDNSSDAddAnswer(const clsinet_addr& address) {
  const auto end = node_.entries + node_.count;
  const auto is_same = [&](const clsinet_nodeaddr& entry) {
    return entry.address.type == address.type &&
           std::memcmp(entry.address.address, address.address, sizeof address.address) == 0;
  };
  if (node_.count > 0 && std::any_of(node_.entries, end, is_same)) return false;
  try {
    auto* entries = static_cast<clsinet_nodeaddr*>(
        context_.allocate((node_.count + 2) * sizeof *node_.entries, __func__));
    if (node_.entries) {
      std::copy(node_.entries, end, entries);
      release(&context_, node_.entries);
    }
    entries[node_.count].address = address;
    node_ = {node_.count + 1, entries};
    return true;
  } catch (const Failure& failure) {
    trace(&context_, 1, "(:CLSINE0012:)received error %u - quitting add results", failure.code);
    result_ = failure.code;
    drop_addresses();
    return false;
  }
}

void HostAnswers::drop_addresses() {
  if (node_.entries) release(&context_, node_.entries);
  node_ = {};
}

uint32_t HostAnswers::finish() {
  const uint32_t result =
      node_.count == 0 && result_ == clsretSuccess ? uint32_t{clsretResolveFail} : result_;
  if (result != clsretSuccess && result != clsretResolveFail) drop_addresses();
  clsinet_TraceSlos(&context_, 4, error_,
                    "DNSSD Q resolve node name \"%s\" (answered: %d, unique: %d, %d errors, res: %u) query "
                    "result: %u ",
                    name_.c_str(), int(count_), int(node_.count), int(errors_), result_, result);
  return result;
}

uint32_t clsinet_GetDNSSDNodeData(const Context& context, slosError* error, const char* name,
                                  const uint32_t* hint, clsinet_nodedata& node) {
  std::string full_name = name;
  if (full_name.size() > kLongestName) {
    trace(&context, 1, "hostname is too large (%u vs %u max)", unsigned(full_name.size()),
          unsigned(kLongestName));
    return clsretInvalidArgument;
  }
  if (full_name.find('.') == std::string::npos) full_name += ".local";

  trace(&context, 4, "DNSSD Q DNSServiceQueryRecord resolve node name \"%s\" ", full_name.c_str());
  if (hint && *hint != CLSINET_IPV4 && *hint != CLSINET_IPV6) {
    trace(&context, 1, "(:CLSINE0007:)Invalid node name query hint: %u", *hint);
  }
  HostAnswers answers(context, error, full_name, node);
  const Wrapper wrapper(context);
  DNSServiceRef reference = nullptr;
  clskTry {
    const uint16_t type = hint && *hint == CLSINET_IPV6 ? kIpv6Record : kIpv4Record;
    reference = clsdnssdQueryRecord(wrapper.get(), kDNSServiceFlagsReturnCNAME, 0, full_name.c_str(), type,
                                    kClassInternet, HostAnswers::answered, &answers, kTimeLimit);
  }
  clskCatchAll { answers.failed(thrown_code()); }
  clskEndTry;
  if (reference) clsdnssdFreeServiceReference(wrapper.get(), reference);
  return answers.finish();
}

}  // namespace qvx::net
