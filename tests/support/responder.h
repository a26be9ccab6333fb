#pragma once

#include <memory>
#include <string>

#include "support/child.h"
#include "support/temp_dir.h"

namespace qvx {

/// A DNS-SD responder and its bus in namespaces of the test's own, with the host name "node1". Needs root:
///
///   const auto responder = Responder::make();
///   if (!responder) GTEST_SKIP() << "only root can have a responder of its own";
class Responder {
 public:
  static std::unique_ptr<Responder> make(const std::string& domain = "local");

  /// The same for a host of that name in the network that this process is in.
  static std::unique_ptr<Responder> make_here(const std::string& host, const std::string& domain = "local");

  void start();  ///< returns when it answers
  void stop();
  void hang();  ///< until it goes on
  void hang_with_bus();
  void go_on();
  void stop_with_bus();

 private:
  Responder(const std::string& host, const std::string& domain);

  TempDir folder_;
  std::unique_ptr<Child> bus_, daemon_;
};

}  // namespace qvx
