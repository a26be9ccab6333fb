#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <string>

#include "diag/base_port.h"
#include "msg/connect.h"
#include "resapi/status_exchange.h"

using namespace qvx;

namespace {

constexpr uint32_t kFailed = 1;

/// The tool's side of one exchange, which is over when it goes out of scope.
class Exchange {
 public:
  explicit Exchange(vorel_qstatctx* query) { state_.query = query; }
  Exchange(const Exchange&) = delete;
  ~Exchange() {
    if (state_.connection) clscdisc(state_.connection);
    if (state_.block) clscugblmterm(state_.block);
    if (state_.context) clscterm(state_.context);
    std::free(state_.message);
  }

  bool connect() {
    constexpr uint32_t kPlain = 1;
    constexpr int kDaemonUnreachable = 184;
    if (clscinit(nullptr, nullptr, &state_.context, kPlain) != CLSC_DONE) return false;
    if (const uint32_t status = clscugblmini(state_.context, &state_.block, 0); status != CLSC_DONE) {
      vorel_qstat_eprintf(state_.query, "error initializing ugblm, clscugblmini %d\n", int(status));
      return false;
    }
    char address[1024];
    vorel_qstat_connstr(nullptr, nullptr, address);
    std::shared_ptr<Handle> handle;
    if (qvx::connect(blocks().find(state_.block), address, nullptr, kOnlyTrusted, {},
                     Deadline::after(longest_busy), handle) == CLSC_DONE) {
      state_.connection = handle->number;
      return true;
    }
    vorel_qstat_eprintf(state_.query, "error connecting to VORELD at [%s] clsccon %d\n", address,
                        kDaemonUnreachable);
    return false;
  }

  bool send(uint32_t count, const char* const* arguments) {
    if (!build_request(&state_, count, arguments)) return false;
    return vorel_qstat_sendreq(&state_) == CLSC_DONE;
  }

  /// The status of the reply, after its lines went to `output`.
  uint32_t receive(vorel_qstat_output output, void* argument) {
    vorel_qstatmsg header;
    void* message = nullptr;
    const uint32_t result = vorel_qstat_getmsg(&state_, &header, VOREL_QSTAT_REPLY, 0, &message);
    const std::unique_ptr<void, decltype(&std::free)> owner(message, std::free);
    if (result != 0) return kFailed;
    std::string_view text(static_cast<const char*>(message) + sizeof header, header.variable_length);
    while (!text.empty()) {
      const std::string line(text.substr(0, std::min(text.find('\n'), text.size() - 1) + 1));
      output(argument, 0, line.c_str(), uint32_t(line.size()));
      text.remove_prefix(line.size());
    }
    return header.status;
  }

 private:
  vorel_qstatconctx state_ = {};
};

}  // namespace

uint32_t vorel_qstat(vorel_qstatctx* query, uint32_t count, const char* const* arguments,
                     vorel_qstat_output output, void* argument) {
  if (!query->output) query->output = vorel_qstat_defout;
  try {
    Exchange exchange(query);
    return exchange.connect() && exchange.send(count, arguments) ? exchange.receive(output, argument)
                                                                 : kFailed;
  } catch (const std::bad_alloc&) {
    return kFailed;
  }
}

int vorelqstatmai(int count, char** arguments) {
  vorel_qstatctx query;
  vorel_qstat_init(&query, nullptr);
  const uint32_t status = vorel_qstat(&query, uint32_t(count), arguments, vorel_qstat_defout, nullptr);
  vorel_qstat_term(&query);
  const bool is_printed = std::fflush(stdout) == 0 && !std::ferror(stdout);
  if (!is_printed) std::fputs("The answer could not be written\n", stderr);
  return status == 0 && !is_printed ? int(kFailed) : int(status);
}

int32_t vorel_qstat_connstr(const void*, const void*, char* address) {
  return std::sprintf(address, "(ADDRESS=(PROTOCOL=tcp)(HOST=127.0.0.1)(PORT=%d))", local_port(1));
}
