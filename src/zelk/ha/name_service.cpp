/*
 * Makes DaemonClient the name service that the layer gets unless make_name_service is assigned
 * anew.
 */
#include "zelk/ha/name_service.h"

#include "zelk/ha/daemon_client.h"

namespace qvx::zelk::ha {

NameServiceMaker make_name_service = [](const Work& work, const std::string& host, NameService::User& user) {
  return std::make_unique<DaemonClient>(work, host, user);
};

}  // namespace qvx::zelk::ha
