/*
 * Fills in the process and interface fields of a daemon record, and checks a received one before
 * its texts are read as C strings.
 */
#include "zelk/ha/daemon_record.h"

#include <cstring>

#include "platform/text.h"

namespace qvx::zelk::ha {
namespace {

template <size_t size>
bool has_end(const char (&text)[size]) {
  // The search stays within the array: 64 characters without a zero in a port are noticed, not
  // read past.
  return std::memchr(text, 0, size) != nullptr;
}

}  // namespace

void DaemonRecord::set_process(std::string_view its_host, std::string_view its_name) {
  put(host, sizeof host, its_host);
  put(name, sizeof name, its_name);
}

void DaemonRecord::set_interface(const Interface& what) {
  address = what.address;
  mask = what.mask;
  subnet = what.subnet;
}

bool is_sound(const DaemonRecord& record) {
  // A default record has the expected version and length, 1 and 1032.
  const DaemonRecord ours;
  return record.version == ours.version && record.length == ours.length && has_end(record.port) &&
         has_end(record.name) && has_end(record.cluster) && has_end(record.process_name) &&
         has_end(record.process_id) && has_end(record.host) && has_end(record.interface_name) &&
         has_end(record.mac);
}

}  // namespace qvx::zelk::ha
