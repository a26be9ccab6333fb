/*
 * Keeps a last message ready for a process that is about to end, so that it can be sent over the
 * network and written to a file with little left to do. Init checks the arguments, maps the memory
 * and prepares both ways out; Write works once for each context; Term closes both and gives the
 * memory back. The three share one LastGasp object, which they reach through the context and its
 * magic number. The location of the files can also be asked for without a context.
 */
#include <sys/mman.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <new>
#include <optional>
#include <string>

#include "osd/error.h"
#include "osd/last_gasp_file.h"
#include "osd/last_gasp_network.h"
#include "osd/last_gasp_record.h"
#include "platform/environment.h"
#include "platform/local_time.h"
#include "platform/regular_file.h"
#include "platform/text.h"
#include "qvx/sclslg.h"

namespace qvx {
namespace {

// Marks a context that Init has filled. It is cleared together with the pointer, so later calls
// find nothing to use.
constexpr uint32_t kMagic = 0x09192939;
constexpr uint32_t kReady = 0, kPartly = 1, kFailed = 2;

/// All that the last write touches. It lies in mapped memory of its own, behind the pages of the record, so
/// that it stands also when the heap is damaged; nothing there is ever destroyed, only released.
struct LastGasp {
  LastGasp(char* memory, size_t page_size, const LastGaspSource& source, const std::string& file_path)
      : record(memory, source), size(page_size) {
    put(path, sizeof path, file_path);
  }

  LastGaspRecord record;
  size_t size;  // of what the file gets: whole pages
  LocalTime local_time;
  LastGaspFile file;
  LastGaspNetwork network;
  // Room for the 255 characters that check() allows for folder, identifier and host, six more for
  // "/", "_" and ".lgl", and the terminating null.
  char path[262];
  bool is_written = false;
};

size_t page_size() { return size_t(::sysconf(_SC_PAGESIZE)); }

// One page for the record, then whole pages for the object. With pages of 4096 bytes, an object of
// 5000 would take two, 12288 bytes in all. Mapping and release both rely on this result.
size_t mapped_size() {
  const size_t page = page_size();
  return page + (sizeof(LastGasp) + page - 1) / page * page;
}

std::optional<std::string> location_of(std::string_view host) {
  const auto home = env("QUARVEX_HOME", 260);
  // A slash in the host would add folder levels of its own to the path.
  if (!home || host.find('/') != host.npos) return std::nullopt;
  return *home + "/log/" + lower(host) + "/lastgasp";
}

struct Setup {
  LastGaspSource source;
  uint16_t port;
  std::string path;
};

/// Nothing when the arguments are of no use; the complaints say why.
std::optional<Setup> check(const char* identifier, uint32_t flags, const char* host, const char* cluster_name,
                           const char* cluster_guid, uint32_t port, ErrorLines& complaints) {
  constexpr size_t kMostIdentifier = 8, kMostHost = 63, kMostName = 15, kMostGuid = 32, kMostPath = 255;
  const auto text = [](const char* argument) { return std::string_view(argument ? argument : ""); };
  // The port is narrowed before it is checked: 70000 would become 4464, but the range check below
  // refuses it by its full value.
  Setup setup{{text(cluster_name), text(cluster_guid), text(host), text(identifier)}, uint16_t(port), ""};
  auto& [name, guid, short_host, id] = setup.source;
  // "db1.site" is shortened to "db1" for the record and the file name, while the folder is named
  // after the full host. A host such as ".site" leaves nothing and is refused below.
  short_host = short_host.substr(0, short_host.find('.')).substr(0, kMostHost);

  if (id.empty() || id.size() > kMostIdentifier) {
    complaints.add("Last Gasp initialization identifier length (%u) invalid\n", unsigned(id.size()));
  } else if (flags != 0) {
    complaints.add("Last Gasp initialization flags (%08X) invalid\n", flags);
  } else if (port == 0 || port > UINT16_MAX) {
    complaints.add("Last Gasp initialization UDP port (%u) invalid\n", port);
  } else if (text(host).empty()) {
    complaints.add("Last Gasp initialization hostname length (%u) invalid\n", 0u);
  } else if (short_host.empty()) {
    complaints.add("Last Gasp initialization hostname syntax error\n");
  }
  // The complaints so far are fatal. The two that follow, on cluster name and GUID, only empty the
  // value and let the setup go on.
  if (complaints.count() > 0) return std::nullopt;

  if (name.size() > kMostName) {
    complaints.add("Last Gasp initialization invalid cluster name length %u\n", unsigned(name.size()));
    name = "";
  }
  if (guid.size() > kMostGuid) {
    complaints.add("Last Gasp initialization invalid cluster GUID length %u\n", unsigned(guid.size()));
    guid = "";
  }
  const auto location = location_of(host);
  if (!location || location->size() >= 260) {
    complaints.add("Last Gasp initialization failed to get location\n");
    return std::nullopt;
  }
  open_or_make_folder(location->c_str());  // if that fails, so does opening the file
  if (location->size() + id.size() + short_host.size() > kMostPath) {
    complaints.add("Last Gasp initialization location length (%u) invalid\n", unsigned(location->size()));
    return std::nullopt;
  }
  // The identifier "abc" on "db1.site" gives a path that ends in
  // log/db1.site/lastgasp/abc_db1.lgl.
  setup.path = *location + "/" + std::string(id) + "_" + std::string(short_host) + ".lgl";
  return setup;
}

LastGasp* usable(const sclslgctx* context) {
  return context && context->magic == kMagic ? static_cast<LastGasp*>(context->inside) : nullptr;
}

// The object lies one page behind the start of the mapping, hence the step back. It is gone
// afterwards, so nothing may use it after this call.
void release(sclslgctx* context) {
  ::munmap(static_cast<char*>(context->inside) - page_size(), mapped_size());
  *context = {};
}

}  // namespace
}  // namespace qvx

using namespace qvx;

uint32_t sclslgInit(sclslgctx* context, const char* identifier, uint32_t flags, const char* host,
                    const char* cluster_name, const char* cluster_guid, uint32_t port, char* messages,
                    uint32_t size, uint32_t* length) try {
  if (!context) return kFailed;
  *context = {};
  if (!messages || size == 0 || !length) return kFailed;
  ErrorLines complaints(messages, size, length);
  const auto setup = check(identifier, flags, host, cluster_name, cluster_guid, port, complaints);
  if (!setup) return kFailed;

  // MAP_POPULATE brings the pages in now, so the last write need not wait for the system to supply
  // them.
  void* const memory = ::mmap(nullptr, mapped_size(), PROT_READ | PROT_WRITE,
                              MAP_PRIVATE | MAP_ANONYMOUS | MAP_POPULATE, -1, 0);
  if (memory == MAP_FAILED) {
    complaints.add(
        "Last Gasp initialization VirtualAlloc Failed  %u bytes for message buffer, VirtualAlloc failed with "
        "errno %d (%s)\n",
        unsigned(mapped_size()), errno, ::strerrordesc_np(errno));
    return kFailed;
  }
  char* const record = static_cast<char*>(memory);
  auto* const gasp = new (record + page_size()) LastGasp(record, page_size(), setup->source, setup->path);
  *context = {kMagic, gasp};

  const bool has_file = gasp->file.prepare(gasp->path, gasp->size, complaints);
  // Counted after the file is prepared, so complaints about the cluster name or GUID don't lower
  // the result; a complaint from the network does, even if it is usable.
  const uint32_t before = complaints.count();
  const bool has_network = gasp->network.prepare(setup->port, complaints);
  if (has_file && has_network && complaints.count() == before) return kReady;
  if (has_file || has_network) return kPartly;
  release(context);
  return kFailed;
} catch (const std::bad_alloc&) {
  return kFailed;
}

uint32_t sclslgWrite(sclslgctx* context, uint32_t limit, uint32_t flags, const char* text,
                     uint32_t text_length, const void* extra, uint32_t extra_length) {
  LastGasp* const gasp = usable(context);
  if (!gasp || gasp->is_written || flags != 0 || !text || text_length == 0) return kFailed;
  // Set before the work begins, so a call that interrupts this one, say from a signal handler,
  // fails at once and does not start over.
  gasp->is_written = true;
  // The limit is divided by 1000 to get milliseconds: 2500 gives 2, and 500 is raised to 1. A
  // limit of 0 waits without end.
  const Deadline deadline =
      limit == 0 ? Deadline::never() : Deadline::after(std::chrono::milliseconds(std::max(limit / 1000, 1u)));
  // The record must be complete before this point ends, because network and file both take it from
  // the same memory.
  gasp->record.finish(gasp->local_time.now(), {text, text_length},
                      {static_cast<const char*>(extra), extra ? extra_length : 0});

  const bool is_sent =
      gasp->network.is_ready() && gasp->network.send(gasp->record.data(), LastGaspRecord::kCapacity) > 0;
  // The file comes after the network, so a slow disk cannot hold up the sending.
  if (gasp->file.is_ready()) gasp->file.start_writing(gasp->record.data());
  const auto outcome = gasp->file.wait(deadline);
  if (is_sent || outcome == LastGaspFile::Outcome::written) return kReady;
  // One way out is enough for success. Without it, a file that failed gives kFailed, and one still
  // being written at the deadline gives kPartly.
  return outcome == LastGaspFile::Outcome::failed ? kFailed : kPartly;
}

uint32_t sclslgTerm(sclslgctx* context, uint32_t flags, char* messages, uint32_t size, uint32_t* length) {
  if (!messages || size == 0 || !length) return kFailed;
  ErrorLines complaints(messages, size, length);
  LastGasp* const gasp = usable(context);
  if (!gasp) {
    complaints.add("Last Gasp termination invalid context at %p\n", static_cast<void*>(context));
    return kFailed;
  }
  // Wrong flags are complained of but don't stop the termination.
  if (flags != 0) complaints.add("Last Gasp termination flags (%08X) invalid\n", flags);
  const bool is_free = !gasp->file.is_ready() || gasp->file.close(complaints);
  // Closed before the release, since the network object lies in the mapped memory too.
  if (gasp->network.is_ready()) gasp->network.close(complaints);
  if (is_free) {
    release(context);
  } else {
    *context = {};  // the disk hangs: what its thread uses stays behind
  }
  return complaints.count() > 0 ? kPartly : kReady;
}

uint32_t sclslgGetLocation(slosError* error, char* location, uint32_t size, const char* host) try {
  const auto folder = location_of(host ? host : "");
  if (!folder) return kFailed;
  // A folder that cannot be made is put in the error record, but the location is still handed out
  // if it fits.
  if (!open_or_make_folder(folder->c_str())) {
    fail(error, kSystemCall, errno, "CreateDirectory", "SCLS01234", "CreateDirectory Failed");
  }
  if (location && put(location, size, *folder)) return kReady;
  fail(error, kMisuse, 0, "badarg", "SCLS01235", "Insufficient buffer for Last Gasp location");
  return kFailed;
} catch (const std::bad_alloc&) {
  no_memory(error);
  return kFailed;
}
