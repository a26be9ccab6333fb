#include "platform/local_socket.h"

#include <gtest/gtest.h>
#include <sys/socket.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <set>
#include <string>
#include <system_error>

#include "platform/folder.h"
#include "platform/peer_socket.h"
#include "platform/state_dir.h"
#include "platform/unique_fd.h"
#include "support/child.h"
#include "support/refuse_call.h"

namespace qvx {
namespace {

TEST(LocalSocket, NoNameLeadsOutOfTheFolder) {
  const std::string folder = state_dir() + "/sockets/";
  std::set<std::string> paths;
  for (const std::string name : {"a", "A", "", ".", "..", "../a", "/etc/passwd", "a b", "a%20b", "=a"}) {
    const std::string path = local_socket_path(name);
    ASSERT_EQ(path.substr(0, folder.size()), folder);
    EXPECT_EQ(path.find_first_of("/.", folder.size()), path.npos) << path;
    EXPECT_TRUE(paths.insert(path).second) << path;
  }
  EXPECT_NE(local_socket_path(std::string(300, 'x')), local_socket_path(std::string(301, 'x')));
}

TEST(LocalSocket, LeavesNoFileWithoutDescriptors) {
  for (int i = 0; i < 2; ++i) local_socket_path("any");  // makes the folders, and finds them in order
  const std::string folder = state_dir() + "/sockets";
  const auto before = names_in(folder);
  Child server([] {
    const PeerSocket socket = PeerSocket::open_locally(0);
    if (refuse_call(SYS_openat, EMFILE)) SocketFile::bind(socket.get());
    return 0;
  });
  EXPECT_EQ(server.wait(), 0);
  EXPECT_EQ(names_in(folder), before);
}

}  // namespace
}  // namespace qvx
