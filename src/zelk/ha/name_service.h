#pragma once

#include <functional>
#include <memory>
#include <string>

#include "zelk/ha/configuration.h"
#include "zelk/ha/worker.h"

namespace qvx::zelk::ha {

/// Where the names of ports are known beyond this process, and where its interfaces come from: the link to
/// the daemon of this host. In bootstrap mode it answers by itself. Made when the worker runs, and destroyed
/// after the worker has ended; by then every question has its answer.
class NameService {
 public:
  /// The layer that it serves. All calls may come from any thread, with no lock held.
  class User {
   public:
    virtual ~User() = default;

    /// As it is now: callers may change everything but the name at any time.
    virtual Configuration configuration() const = 0;
    virtual bool is_bootstrap() const noexcept = 0;  ///< the same without memory

    /// Has the worker do something with the core: tell it the cluster's id (`home().cluster`, before the
    /// first interface), interfaces, and what the daemon says of peers. False when the worker has ended.
    virtual bool post(Worker::Job job) = 0;

    /// The daemon is gone, and the layer can't live without it: it ends, and whoever waits learns the code
    /// zelkretDaemonLost. Returns at once.
    virtual void daemon_lost() noexcept = 0;

    virtual std::string text() const { return {}; }  ///< how traces call it
  };

  virtual ~NameService() = default;

  // For any thread, with no lock held; nothing of this waits. An answer (zelkret) comes once, from any
  // thread, perhaps before the call returns. When the service ends, it is zelkretDaemonLost.
  using Published = std::function<void(uint32_t code)>;
  using Resolved = std::function<void(uint32_t code, const std::string& name)>;

  /// Makes known that this process has the port.
  virtual void publish(const std::string& port, Published answer) = 0;

  /// Asks for the name of the process that has a port on a host.
  virtual void resolve(const std::string& host, const std::string& port, Resolved answer) = 0;

  virtual void carry_out(Errand errand) = 0;

  /// For a forked process, with no lock held: closes its copies of what its parent's service has open. The
  /// daemon would believe that the parent lives as long as this process does.
  virtual void close_copies() noexcept {}
};

/// Makes the name service of a process. A `Failure` means that the layer can't start. Tests put another one
/// in its place.
using NameServiceMaker = std::function<std::unique_ptr<NameService>(const Work& work, const std::string& host,
                                                                    NameService::User&)>;
extern NameServiceMaker make_name_service;

}  // namespace qvx::zelk::ha
