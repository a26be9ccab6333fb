#pragma once

namespace qvx {

/// The numbers under which traces show a failure of the network, beside errno.
struct NetworkError {
  int first = 0, second = 0;
};

constexpr int kNoListener = 12541, kConnectTimedOut = 12606, kAddressInUse = 12542, kBadAddress = 12533,
              kNoPermission = 12546, kEndOfStream = 12537, kStreamBroken = 12547, kTransport = 12560;

NetworkError network_error(int error);

}  // namespace qvx
