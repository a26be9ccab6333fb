#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <string>

#include "css/core/cluster_networks.h"
#include "css/core/cluster_registry.h"
#include "css/core/late_joins.h"
#include "css/daemon/connection.h"
#include "css/daemon/time_limit.h"
#include "css/manager/vendor.h"
#include "qvx/clsg.h"

namespace qvx::css {

/// A reference to the process's slot table.
struct SlotTableUse {
  SlotTableUse() { clsgInit(); }
  SlotTableUse(const SlotTableUse&) = delete;
  ~SlotTableUse() { clsgTerm(); }
};

/// The diagnostic service with the client's component.
struct Diagnostics {
  Diagnostics();
  Diagnostics(const Diagnostics&) = delete;
  ~Diagnostics();

 private:
  bool is_started_;
};

/// What all contexts of the process share. It hangs in a slot of the process's table as long as one is
/// attached; the first one's flags decide for all.
class Global {
 public:
  static constexpr uint32_t kUnknownNode = 0xffffffff;
  static constexpr uint32_t kNodeLimit = 256;  ///< of a cluster

  explicit Global(uint32_t flags);
  Global(const Global&) = delete;
  ~Global();  // clsss_gterm

  /// The process's state, which is made when there is none. Throws Failure.
  static std::shared_ptr<Global> attach(uint32_t flags);
  /// Undoes `attach`; the last one ends the state. Answers CLSSRET_FAILURE when the slot cannot be locked.
  uint32_t detach();

  bool is(uint32_t flag) const { return flags_ & flag; }  ///< CLSSS_THREADED, CLSSS_AGENT...

  /// Whether the daemon knows this process. What stands below is constant from then on.
  bool is_connected() const { return is_connected_.load(std::memory_order_acquire); }

  /// The connection for requests that no registration makes. Throws Failure: CLSSRET_COMM without one.
  Connection& daemon() const;

  /// A connection for a registration. Throws Failure.
  std::unique_ptr<Connection> connect_further() const;

  /// Connects to the daemon unless that is done, and introduces the process. `working_for`: the id of another
  /// one, or empty. Throws Failure.
  void connect(const std::string& working_for);  // clsssInitNative

  /// Sets the vendor's cluster manager up unless that is done. Throws Failure.
  void use_vendor(slosError* error, const clsssfunctions& functions, void* functions_context);
  /// Null when no context uses the vendor's cluster manager.
  Vendor* vendor() const { return vendor_.load(std::memory_order_acquire); }

  /// Sets how much the connection traces. Throws Failure.
  void trace_connection(uint16_t level);

  /// Cuts all connections to the daemon, which gives back whatever this process has there. Waits end with
  /// CLSSRET_COMM.
  void cut_connections();

  std::atomic<uint32_t> node = kUnknownNode;  ///< number of this node
  std::atomic<uint32_t> node_mode = 0;
  std::atomic<uint32_t> fatal = 0;  ///< other than 0: the node goes down with the daemon
  std::string cluster_name;         ///< as the daemon sent it, often with a zero byte
  std::string node_group;           ///< name of the group of all nodes

  ClusterRegistry registry;
  ClusterNetworks networks;
  LateJoins late_joins;

 private:
  static void after_fork();
  static const bool learns_of_forks_;
  Route& route();
  void introduce(Connection& connection, const std::string& working_for);

  const SlotTableUse table_;
  const Diagnostics diagnostics_;
  const uint32_t flags_;
  std::atomic<uint32_t> contexts_ = 0;
  std::shared_ptr<Global> self_;  ///< while it hangs in the slot

  PatientMutex setting_up_;  ///< held while the process connects or sets the cluster manager up
  std::unique_ptr<Vendor> own_vendor_;
  std::atomic<Vendor*> vendor_ = nullptr;
  std::mutex route_mutex_;  ///< of `route_`: who cuts the connections doesn't wait until there is one
  std::unique_ptr<Route> route_;
  std::unique_ptr<Connection> connection_;
  std::atomic<bool> is_connected_ = false;
};

}  // namespace qvx::css
