// Reports the last records of processes that failed, on this host and on others.

#include <fcntl.h>

#include <array>
#include <atomic>
#include <optional>
#include <thread>

#include "base/exception_layer.h"
#include "diag/cluster_identity.h"
#include "diag/last_gasp_reporter.h"
#include "diag/line_prefix.h"
#include "diag/monitor_trace.h"
#include "diag/report_limit.h"
#include "osd/error.h"
#include "platform/datagram.h"
#include "platform/handle_table.h"
#include "platform/poller.h"
#include "platform/regular_file.h"
#include "platform/text.h"
#include "platform/thread.h"
#include "qvx/clsd_alert.h"
#include "qvx/clslg.h"
#include "qvx/clsu.h"
#include "qvx/clsu_slos.h"
#include "qvx/scls_file.h"
#include "qvx/sclslg.h"

using namespace qvx;

namespace {

// listen() binds this port and clslgGetPort() hands it out, so both stay in step through this one
// constant.
constexpr uint16_t kPort = 39748;
// Bounds both a file's read and a datagram's buffer. The parser refuses a longer length too, so a
// change here needs one there.
constexpr size_t kLongestRecord = 4096;
constexpr int kRoom = 4'000'000;  // bytes for the records of a node's processes, which come all at once
constexpr std::chrono::days kOldestFile{3};
constexpr std::chrono::minutes kLongestWait{1};

/// Raises alert `number` about a file or folder, followed by what the operating system said.
void raise(int32_t number, const std::string& place, const slosError& error) {
  // The place goes first; each line of the formatted error then follows as an alert 8008 of its
  // own.
  clsd_alertprintft(number, place.c_str());
  const auto add_line = [](void*, const char* line) { clsd_alertprintf(8008, line); };
  clsuSlosFormatUserCB(&error, nullptr, nullptr, nullptr, add_line, nullptr);
}

/// The files in a folder of last gasps.
class RecordFiles {
 public:
  // When the folder can't be opened, the alert is raised here and is_open_ stays false: next()
  // then ends at once and the destructor closes no list, while the context is destroyed in either
  // case.
  explicit RecordFiles(std::string location) : location_(std::move(location)) {
    scls_meta_ctx_init(&context_, &error_, 0);
    is_open_ = scls_filelist_open(&context_, &error_, 0, location_.c_str(), nullptr, "lgl", &list_) == 0;
    if (!is_open_) raise(8001, location_, error_);
  }
  // A copy would close the same list a second time.
  RecordFiles(const RecordFiles&) = delete;
  ~RecordFiles() {
    if (is_open_ && scls_filelist_close(&context_, &error_, 0, &list_) != 0) raise(8007, location_, error_);
    scls_meta_ctx_destroy(&context_, &error_);
  }

  // The end of the list and a failure both give nothing, so a caller's loop ends either way; only
  // the failure raises an alert.
  std::optional<std::string> next() {
    if (!is_open_) return std::nullopt;
    std::array<char, 520> path;
    const int result = scls_filelist_getentry(&context_, &error_, 0, path.data(), &list_);
    if (result == SCLS_SUCCESS) return path.data();
    if (result != SCLS_NO_MORE) raise(8002, location_, error_);
    return std::nullopt;
  }

 private:
  std::string location_;
  scls_meta_ctx context_{};
  scls_filelist list_{};
  slosError error_{};
  bool is_open_ = false;
};

/// The beginning of a file; nothing when that fails, which is told.
std::optional<std::string> read_record(const std::string& path) {
  // Takes errno as the failed call left it, so it has to be called before anything else that could
  // change errno.
  const auto complain = [&path](int32_t alert, const char* operation) {
    slosError error{};
    fail(&error, kSystemCall, errno, operation, "clslgfscan");
    raise(alert, path, error);
  };
  const UniqueFd file = open_regular_file(AT_FDCWD, path.c_str(), O_RDONLY);
  if (!file) return complain(8006, "open"), std::nullopt;
  std::string bytes(kLongestRecord, '\0');
  // One read, repeated only when a signal interrupts it. Of a file with 6000 bytes, the first 4096
  // are taken.
  const ssize_t size = TEMP_FAILURE_RETRY(::read(file.get(), bytes.data(), bytes.size()));
  if (size < 0) return complain(8004, "read"), std::nullopt;
  // An empty file gives an empty string and not nothing; scan() tells the two apart.
  bytes.resize(size_t(size));
  return bytes;
}

class LastGaspMonitor {
 public:
  explicit LastGaspMonitor(const clscb* callbacks)
      : layer_(callbacks),
        trace_(callbacks),
        cluster_(callbacks, trace_),
        thread_(start_thread([this] { run(); })) {}
  LastGaspMonitor(const LastGaspMonitor&) = delete;
  ~LastGaspMonitor() {
    // The flag has to be set before the wake: a thread woken first could still find it false and
    // wait for up to another minute, and join() would wait with it.
    is_stopping_ = true;
    poller_.wake();
    thread_.join();
  }

 private:
  void run() noexcept;
  void watch();
  void scan(const char* host);
  std::optional<Socket> listen();
  void take_datagrams(Socket& socket);
  void begin_minute();

  const ExceptionLayer layer_;
  const MonitorTrace trace_;
  ClusterIdentity cluster_;
  Poller poller_;
  std::atomic<bool> is_stopping_ = false;
  LastGaspReporter reporter_;
  ReportLimit limit_;
  bool is_this_host_shut_out_ = false;
  std::thread thread_;  // the last one: it uses all of them
};

void LastGaspMonitor::run() noexcept {
  trace_.write(0, "Last Gasp Monitor thread started");
  // An exception that left this noexcept function would end the whole process. Caught here, it
  // ends only the monitoring.
  try {
    watch();
    trace_.write(0, "Last Gasp Monitor thread exiting");
  } catch (const std::exception& failure) {
    trace_.write(1, "Fatal during wait ret %s (%u), thread terminating", failure.what(), 1u);
    trace_.write(0, "Last Gasp Monitor Thread terminated with exception %u", 1u);
  }
}

// Works through the files on disk first, then listens until the destructor sets the flag. Without
// a host name, the scan still runs, with a null host.
void LastGaspMonitor::watch() {
  std::array<char, 256> host;
  const bool has_name = clsuhost(host.data(), host.size(), nullptr);
  if (!has_name) clsd_alertprintft(8000);
  scan(has_name ? host.data() : nullptr);

  std::optional<Socket> socket = listen();
  while (!is_stopping_) {
    std::array<Poller::Event, 1> event;
    // The wait ends after a minute at the latest, so that the limits start afresh and left-out
    // records are told even when no datagram comes.
    if (poller_.wait(event, Deadline::after(kLongestWait)) > 0) take_datagrams(*socket);
    if (!limit_.minute_is_over()) continue;
    begin_minute();
    // Only take_datagrams() sets the flag, and it needs a socket, so there is one here whenever
    // the flag is true. The exchange clears it, so this host is let in again once for each time it
    // was shut out.
    if (std::exchange(is_this_host_shut_out_, false)) ReportLimit::hear_this_host(*socket);
  }
  // Tells what was left out in the last minute, which the loop didn't see to its end.
  begin_minute();
  trace_.write(0, "Last Gasp Monitor thread requested to terminate");
}

/// Reports what processes of this host have left on disk.
void LastGaspMonitor::scan(const char* host) {
  slosError error{};
  std::array<char, 520> location;
  // Without a host name the folder is looked up under a fixed substitute. The filter further down
  // then gets an empty host, which matches the records of any host.
  if (sclslgGetLocation(&error, location.data(), location.size(), host ? host : "_no_host_") != 0)
    return raise(8016, "", error);
  trace_.write(0, "processing Last Gasp disk location %s", location.data());

  int files = 0, reported = 0, errors = 0;
  RecordFiles list(location.data());
  // The flag is tested before each file, so a long folder doesn't hold up the destructor for more
  // than the file in work.
  for (auto path = list.next(); path && !is_stopping_; path = list.next()) {
    ++files;
    const auto bytes = read_record(*path);
    if (!bytes) {
      ++errors;
      continue;
    }
    // Too short for the five characters that the next test and the parser look at. Such a file has
    // an alert of its own and counts among the files, but not among the errors.
    if (bytes->size() < 5) {
      clsd_alertprintft(8003, path->c_str());
      continue;
    }
    if (bytes->starts_with("     ")) continue;  // its process still runs, or ended well
    // No cluster is given, so records of any cluster pass. What is older than three days is passed
    // over and counts only as a file: files may exceed reported and errors together.
    const auto [outcome, stage] = reporter_.take(*bytes, {.host = host ? host : "", .oldest = kOldestFile});
    if (outcome == LastGaspReporter::Outcome::reported) ++reported;
    if (outcome == LastGaspReporter::Outcome::no_record || outcome == LastGaspReporter::Outcome::malformed) {
      ++errors;
      clsd_alertprintft(8009, path->c_str(), int(bytes->size()), stage);
    }
  }
  if (files > 0) clsd_alertprintft(8017, location.data(), files, reported, errors);
}

/// Other processes may listen too; each of them hears every datagram.
std::optional<Socket> LastGaspMonitor::listen() try {
  sockaddr_in any{};
  any.sin_family = AF_INET;
  any.sin_port = htons(kPort);
  Socket socket = Socket::open(SOCK_DGRAM);
  // Has to come before bind(), which would otherwise fail while another process has the port.
  socket.set_option(SOL_SOCKET, SO_REUSEADDR, 1);
  socket.make_room(kRoom);
  socket.bind(any);
  poller_.watch(socket.fd(), 0, true, false);
  trace_.write(0, "monitoring new interface %s", "0.0.0.0");
  return socket;
} catch (const std::system_error& failure) {
  // Not fatal: the thread goes on without a socket until it is told to stop.
  trace_.write(2, "failed to add interface 0.0.0.0, cret %s (%u), skipping", failure.what(),
               unsigned(failure.code().value()));
  return std::nullopt;
}

// Empties the socket without waiting: the deadline is now, so the first empty receive returns to
// watch(). It also returns when the minute is over, since a steady stream of datagrams would
// otherwise keep watch() from starting the next one.
void LastGaspMonitor::take_datagrams(Socket& socket) {
  std::array<char, kLongestRecord> buffer;
  while (!is_stopping_ && !limit_.minute_is_over()) {
    const auto datagram = receive_datagram(socket, buffer, Deadline::after(std::chrono::milliseconds(0)));
    if (!datagram) return;
    const in_addr sender = datagram->sender.sin_addr;
    const bool is_allowed = limit_.allows(sender);
    // Looked at even when this sender is allowed. The exchange makes sure that this host is shut
    // out once and not again for each further datagram, until watch() clears the flag.
    if (limit_.is_flooded() && !std::exchange(is_this_host_shut_out_, true))
      limit_.shut_out_this_host(socket);
    if (!is_allowed) continue;
    const auto [outcome, stage] = reporter_.take(datagram->bytes, cluster_.filter());
    const bool is_malformed = outcome == LastGaspReporter::Outcome::malformed;
    // Datagrams that aren't records at all raise no alert, unlike files in scan(): they are
    // dropped silently.
    if (is_malformed) clsd_alertprintft(8010, int(datagram->bytes.size()), stage);
    // What made the log grow is charged to its sender, and a malformed record did so with its
    // alert. Records passed over cost nothing.
    if (is_malformed || outcome == LastGaspReporter::Outcome::reported)
      limit_.add_report(sender, datagram->bytes.size());
  }
}

void LastGaspMonitor::begin_minute() {
  if (const uint32_t left_out = limit_.begin_minute()) clsd_alertprintft(8018, left_out);
}

using Monitors = HandleTable<clslgctx, LastGaspMonitor>;

}  // namespace

// Returns 0 with a new handle in *context, or 1. No exception of the two kinds caught below
// reaches the caller, and *context is only written when the monitor has been added.
uint32_t clslg_init(clslgctx** context, const clscb* callbacks, uint32_t) try {
  if (!context) {
    print_stamped("cannot initialize NULL ctx");
    return 1;
  }
  Monitors::only().keep_from_children();  // whose parent has the thread
  *context = Monitors::only().add(std::make_shared<LastGaspMonitor>(callbacks));
  return 0;
} catch (const std::system_error& failure) {
  print_stamped(format("failed to spawn monitor, sret %d", failure.code().value()));
  return 1;
} catch (const std::bad_alloc&) {
  return 1;
}

// Gives 0 for any handle.
uint32_t clslg_term(clslgctx* context) {
  Monitors::only().remove(context);
  return 0;
}

uint32_t clslgGetPort() { return kPort; }
