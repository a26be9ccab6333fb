#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

#include "zelk/ha/paths.h"

namespace qvx::zelk::ha {

/// All that this host's daemon and its clients say to each other: a message is one record, which lies in
/// memory as it travels. Fields that a type doesn't use are zero.
struct DaemonRecord {
  enum Type : uint32_t {
    kEstablish = 1,  ///< who the client is
    kEstablishAck = 2,
    kCreateName = 5,  ///< the client has a port
    kCreateNameAck = 6,
    kLookupName = 7,  ///< which process of a host has a port?
    kLookupNameAck = 8,
    kReg = 9,  ///< tell the interfaces of a process, now and whenever they change
    kRegAck = 10,
    kInfUpdate = 11,
    kInfPublish = 12,  ///< the client uses an interface
    kInfPubAck = 13,   ///< also for kInfUnpublish
    kInfUnpublish = 16,
    kDeleteName = 18,
    kDeleteNameAck = 19,
    kHAInvalidate = 20,      ///< a process is gone
    kInfMetrics = 21,        ///< the traffic of an interface
    kInterfaceRequest = 22,  ///< tell the interfaces of this host
  };

  static constexpr uint32_t kRemoteInterface = 2;  ///< flag of an interface: it is another host's

  DaemonRecord() = default;
  explicit DaemonRecord(Type type) : type(type) {}

  /// Texts are cut to what fits.
  void set_process(std::string_view its_host, std::string_view its_name);
  void set_interface(const Interface& what);
  Interface interface() const { return {address, subnet, mask, interface_name, mac}; }

  uint32_t version = 1;
  uint32_t length = 1032;
  uint32_t type = 0;
  uint32_t reserved_1 = 0;
  uint64_t cookie = 0;  ///< of a question, and of its answer
  uint32_t status = 0;  ///< zelkret
  char port[64] = "";
  char name[128] = "";
  char cluster[49] = "";
  char process_name[64] = "";
  char process_id[64] = "";
  char reserved_2[3] = "";
  uint64_t name_id = 0;
  char host[128] = "";
  uint32_t interface_flags = 0;
  Address address{}, mask{}, subnet{};
  char interface_name[128] = "";
  char mac[256] = "";
  uint32_t state = 0;  ///< of an interface: 0 when it is gone; kHAInvalidate: why the daemon failed
  uint32_t round_trips = 0;
  uint32_t reserved_3 = 0;
  uint32_t measured = 0, sent = 0, received = 0;
};
static_assert(sizeof(DaemonRecord) == 1032);
static_assert(offsetof(DaemonRecord, name) == 92 && offsetof(DaemonRecord, name_id) == 400);
static_assert(offsetof(DaemonRecord, address) == 540 && offsetof(DaemonRecord, state) == 1008);

/// Whether a record that was received is one of this version and all of its texts have an end.
bool is_sound(const DaemonRecord& record);

}  // namespace qvx::zelk::ha
